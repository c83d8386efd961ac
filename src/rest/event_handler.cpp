#include "rest/event_handler.h"

#include "database/log_helper.h"
#include "rest/resource.h"
#include "rest/web_session.h"

using namespace rest;
using namespace quorvex::database;
using quorvex::data::LogEvent;
using quorvex::data::Query;

namespace {

void listEvents(WebRequest& request) {
  const ListQuery query = getListQuery(request);
  int total = 0;
  const auto events = LogHelper::getEvents(connection(), query.terms, query.offset, query.limit, total);
  answerList(request, "Event", total, events, inFull, Keep);
}

void searchEvents(WebRequest& request) {
  const Query query = loadQuery(request);
  int total = 0;
  const auto events = LogHelper::getEvents(connection(), query, total);
  const auto asWanted = [&](const LogEvent& event, ptree& row) { event.save(row, query.getColumns()); };
  answerList(request, "Event", total, events, asWanted, Keep);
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
  assign("/api/events", {102, listEvents, 102, 102, 102});
  assign("/api/events/search", anyMethod(searchEvents));
}
