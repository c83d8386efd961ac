#include "rest/event_handler.h"

#include "database/log_helper.h"
#include "rest/report.h"
#include "rest/resource.h"
#include "rest/web_session.h"

using namespace rest;
using namespace quorvex::database;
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
  return [&query](const auto& entity, ptree& row) { entity.save(row, query.getColumns()); };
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

}  // namespace

void EventHandler::assignMapper() {
  assign("/api/events/start", switchLiveEvents(TASK_START_MONITORING));
  assign("/api/events/stop", switchLiveEvents(TASK_STOP_MONITORING));
  assign("/api/events/update", postTask(TASK_UPLOAD_LOG));
  assign("/api/events/report", {reportOf(searchEvents, "report/event_report_view.json")});
  assign("/api/alerts/report", {reportOf(searchAlerts)});
  assign("/api/events", {102, listEvents, 102, 102, 102});
  assign("/api/events/search", anyMethod(searchOf(searchEvents)));
}
