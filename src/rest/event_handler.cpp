#include "rest/event_handler.h"

#include "database/log_helper.h"
#include "rest/report.h"
#include "rest/resource.h"
#include "rest/web_session.h"

using namespace rest;
using namespace quorvex::database;
using quorvex::data::Alert;
using quorvex::data::EventType;
using quorvex::data::LogEvent;
using quorvex::data::Query;

namespace {

void listEvents(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto events = LogHelper::getEvents(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "Event", total, events, inFull, Keep);
}

// Rows with the columns that the query asks for.
auto columnsOf(const Query& query) {
  return [columns = query.getColumns()](const auto& entity, ptree& row) { entity.save(row, columns); };
}

void searchEvents(WebRequest& request, const Query& query) {
  int total = 0;
  const auto events = LogHelper::getEvents(connection(), query, total);
  answerList(request, "Event", total, events, columnsOf(query), Keep);
}

void searchAlerts(WebRequest& request, const Query& query) {
  int total = 0;
  const auto alerts = LogHelper::getAlerts(connection(), query, total);
  answerList(request, "Alert", total, alerts, columnsOf(query));
}

// Switches the live events of the browser's WebSocket on or off.
Methods switchLiveEvents(int command) {
  return postOnly([command](WebRequest& request) {
    ptree session;
    session.put("Session.id", request.session->id());
    attach(request, command, std::move(session));
  });
}

// Whoever acknowledges an alert is noted, and nobody else.
bool acknowledge(const WebRequest& request, Alert& alert) {
  alert.setValue(Alert::_ACK_USER, quorvex::data::Value(operatorOf(request)));
  return LogHelper::updateAlert(connection(), alert);
}

void acknowledgeMany(WebRequest& request) {
  const auto alerts = loadEach<Alert>(request, "Alert");
  std::vector<Alert> acknowledged;
  for (Alert alert : alerts)
    if (acknowledge(request, alert)) acknowledged.push_back(alert);
  answerDone(request, "Alert", alerts.size(), acknowledged, 150);
}

void acknowledgeOne(WebRequest& request) {
  auto alert = load<Alert>(request, "Alert", 702);
  alert.getLogEvent().setValue(LogEvent::_ID, toNumber(getIdFromUri(request)));
  require(acknowledge(request, alert), 800);
}

// --- Which events raise alerts

void listEventTypes(WebRequest& request) {
  const auto types = LogHelper::getEventTypes(connection());
  answerList(request, "EventType", types.size(), types);
}

bool update(EventType& type, std::int64_t code) {
  type.setValue(EventType::_CODE, code);
  return LogHelper::UpdateEventType(connection(), type);
}

void updateEventTypes(WebRequest& request) {
  if (getId(request).empty()) return;
  auto type = load<EventType>(request, "EventType", 702);
  const Numbers codes = toNumbers(getId(request));
  Numbers updated;
  for (const std::int64_t code : codes)
    if (LogHelper::isExistEventType(connection(), code) && update(type, code)) updated.push_back(code);
  answerDone(request, "EventType", codes.size(), updated, 150,
             [](std::int64_t code, ptree& row) { row.put("code", code); });
}

void updateEventType(WebRequest& request) {
  auto type = load<EventType>(request, "EventType", 702);
  if (!update(type, toNumber(request.id))) throw Refusal(800);
}

}  // namespace

void EventHandler::assignMapper() {
  assign("/api/events/start", switchLiveEvents(TASK_START_MONITORING));
  assign("/api/events/stop", switchLiveEvents(TASK_STOP_MONITORING));
  assign("/api/events/update", postTask(TASK_UPLOAD_LOG));
  assign("/api/events/report", {reportOf(searchEvents, "report/event_report_view.json")});
  assign("/api/alerts/report", {reportOf(searchAlerts)});
  assign("/api/events", getOnly(listEvents));
  assign("/api/events/search", anyMethod(searchOf(searchEvents)));
  assign("/api/alerts", {102, 0, acknowledgeMany, 102, 102});  // the search lists them
  assign("/api/alerts/search", anyMethod(searchOf(searchAlerts)));
  assign("/api/alerts/\\w+", {102, 102, acknowledgeOne, 102, 102});
  assign("/api/event_types", {0, listEventTypes, updateEventTypes, 0, 0});
  assign("/api/event_types/\\d+", {102, 102, updateEventType, 102, 102});
}
