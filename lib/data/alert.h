#pragma once

#include "data/event.h"

namespace quorvex::data {

// An event that operators have to acknowledge. Status 0 means that nobody has yet.
class Alert : public EntityOf<Alert> {
 public:
  enum : int { _EVENT_ID, _ACK_ACTION, _ACK_MESSAGE, _ACK_DATETIME, _ACK_USER, _ACK_USER_NAME };
  static const Fields& fields();

  using Entity::save;
  void save(ptree& tree, const std::vector<std::string>& columns) const;  // without columns all of them

  static std::string getQueryFromCondition(const Condition& condition, std::vector<std::string>& bound);
  static std::string getQueryFromSortOrder(const SortOrder& order);

  LogEvent& getLogEvent() { return event_; }

 protected:
  bool written(int index) const override;

 private:
  LogEvent event_;
};
using AlertPtr = std::shared_ptr<Alert>;

// How many alerts events of one type have raised within a day, week or month.
class AlertStatistic : public EntityOf<AlertStatistic> {
 public:
  enum : int { _GROUP_ID, _EVT, _EVTNM, _COUNT, _TOTAL_COUNT };
  static const Fields& fields();
};

// All alerts of that time, and the types that raised the most.
class AlertStatisticSummary : public EntityOf<AlertStatisticSummary> {
 public:
  enum : int { _ID, _COUNT, _ROWS };
  static const Fields& fields();

  std::vector<AlertStatistic>& getRows() { return rows_; }

 private:
  std::vector<AlertStatistic> rows_;
};
using AlertStatisticSummaryPtr = std::shared_ptr<AlertStatisticSummary>;

}  // namespace quorvex::data
