#include "data/schedule.h"

#include "support/entity_cases.h"

namespace quorvex::data {
namespace {

std::string named(const char* key, std::size_t letters) {
  return std::string("{\"") + key + "\":\"" + std::string(letters, 'a') + "\"}";
}

}  // namespace

TEST(Schedule, EverythingSurvivesLoadAndSave) {
  expectCases<Schedule>(
      {{R"({"id":"2","name":"Shifts","description":"d","use_daily_iteration":"true",)"
        R"("start_date":"2015-03-04T00:00:00.00Z","days_of_iteration":"2","daily_schedules":[)"
        R"({"id":"7","day_index":"0","time_segments":[{"start_time":"0","end_time":"540"},)"
        R"({"start_time":"1320","end_time":"1439"}]},{"id":"8","day_index":"1"}],"holiday_schedules":[)"
        R"({"holiday_group_id":{"id":"1","name":"Public","description":"e","holidays":[{"id":"0",)"
        R"("name":"New Year","repeat_interval":"3","repeat_type":"3","start_date":"2015-01-01T00:00:00.00Z",)"
        R"("month":"1","week":"0","day_of_week":"4","day":"1","duration":"1"}]},)"
        R"("time_segments":[{"id":"5","start_time":"600","end_time":"540"}]}]})"}});
}

TEST(Schedule, OddForms) {
  expectCases<Schedule>({
      {R"({"id":"5"})"},
      {R"({"id":"5","use_daily_iteration":"Y","start_date":"2015-03-04","days_of_iteration":"x"})",
       R"({"id":"5"})"},
      {R"({"id":"5","daily_schedules":[],"holiday_schedules":[{"holiday_group_id":"3"}]})", R"({"id":"5"})"},
      {R"({"id":"5","daily_schedules":[{"day_index":"3","time_segments":[{}]}]})",
       R"({"id":"5","daily_schedules":[{"id":"0","day_index":"3"}]})"},
      {named("name", 49), "invalid length of name"},
      {named("description", 2049), "invalid length of description"},
  });
  expectCases<HolidayGroup>({
      {R"({"id":"3"})", R"({"id":"3","name":""})"},
      {named("name", 49), "code 131094"},
      {named("description", 2049), "code 131093"},
      {"{\"holidays\":[" + named("name", 49) + "]}", "invalid length of name"},
  });
}

}  // namespace quorvex::data
