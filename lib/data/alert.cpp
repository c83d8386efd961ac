#include "data/alert.h"

#include <algorithm>

#include "data/query.h"
#include "data/search_clause.h"

namespace quorvex::data {
namespace {

const Field* alertField(const std::string& column) {
  const std::string event = "event_id.";
  if (column.compare(0, event.size(), event) != 0) return searchField(Alert::fields(), column);
  return searchField(LogEvent::fields(), column.substr(event.size()));
}

}  // namespace

const Fields& Alert::fields() {
  static const Fields fields{
      {_EVENT_ID, "EVTLGUID", Reference, "event_id", Short, part<&Alert::event_>(LogEvent::_ID)},
      {_ACK_DATETIME, "ACKDT", Time, "ack_datetime"},
      {_ACK_MESSAGE, "ACKMSG", Text, "ack_message"},
      {_ACK_ACTION, "ACKACT", Int32, "status"},
      {_ACK_USER, "ACKUSRID", Text, "ack_user_id.user_id"},
      {_ACK_USER_NAME, "ACKUSRNM", Text, "ack_user_id.name", Joined}};
  return fields;
}

bool Alert::written(int index) const {
  return (index != _ACK_USER && index != _ACK_USER_NAME) || !getValueString(_ACK_USER).empty();
}

// The columns of the event are named as the event names them. A user's name comes with his id.
void Alert::save(ptree& tree, const std::vector<std::string>& columns) const {
  if (columns.empty()) return save(tree);
  if (event_.isSet(LogEvent::_ID)) event_.save(tree.put_child("event_id", ptree()), columns);
  write(tree, [&](const Field& field) {
    const std::string& key = fields().at(field.index == _ACK_USER_NAME ? _ACK_USER : field.index)->json;
    return field.index != _EVENT_ID && std::find(columns.begin(), columns.end(), key) != columns.end();
  });
}

std::string Alert::getQueryFromCondition(const Condition& condition, std::vector<std::string>& bound) {
  return renderCondition(alertField(condition.getColumn()), condition, bound);
}

std::string Alert::getQueryFromSortOrder(const SortOrder& order) {
  return renderOrder(alertField(order.getColumn()), order);
}

const Fields& AlertStatistic::fields() {
  static const Fields fields{{_GROUP_ID, "GROUPID", Text, "summary_group_id", NoSave},
                             {_EVT, "EVT", Int32, "event_type_id.code"},
                             {_EVTNM, "EVTNM", Text, "event_type_id.name"},
                             {_COUNT, "ALERT_COUNT", Int32, "count"},
                             {_TOTAL_COUNT, "TOTAL_COUNT", Int32, "total_count"}};
  return fields;
}

const Fields& AlertStatisticSummary::fields() {
  static const Fields fields{{_ID, "", Text, "id", Always},
                             {_COUNT, "", Int32, "count", Always},
                             {_ROWS, "", Relation, "top3_event", 0, part<&AlertStatisticSummary::rows_>()}};
  return fields;
}

}  // namespace quorvex::data
