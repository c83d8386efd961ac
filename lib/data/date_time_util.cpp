#include "data/date_time_util.h"

#include <boost/date_time/posix_time/posix_time.hpp>
#include <boost/lexical_cast.hpp>
#include <stdexcept>
#include <string_view>

namespace quorvex::data {
namespace {

using boost::posix_time::time_duration;

const ptime epoch(boost::gregorian::date(1970, 1, 1));
const ptime first(boost::posix_time::min_date_time), last(boost::posix_time::max_date_time);

// Lists are full of times in this form, and the general reader and printf take long. A zero stands for a
// digit.
constexpr std::string_view isoForm = "0000-00-00 00:00:00";

std::string isoText(const ptime& time, char separator) {  // without the fraction
  const auto day = time.date().year_month_day();
  const time_duration clock = time.time_of_day();
  int numbers[] = {int(day.year),      int(day.month),       int(day.day),
                   int(clock.hours()), int(clock.minutes()), int(clock.seconds())};
  std::string text(isoForm);
  int* number = numbers + 5;
  for (std::size_t at = text.size(); at-- > 0;) {
    if (text[at] != '0') {
      --number;
    } else {
      text[at] += *number % 10;
      *number /= 10;
    }
  }
  text[10] = separator;
  return text;
}

ptime fromIsoText(const std::string& text) {  // no time for a text of another form
  if (text.size() != isoForm.size() && (text.size() != isoForm.size() + 3 || text.substr(19) != ".00"))
    return ptime();
  int numbers[6] = {};
  int* number = numbers;
  for (std::size_t at = 0; at < isoForm.size(); ++at) {
    const bool digit = text[at] >= '0' && text[at] <= '9';
    if (isoForm[at] == '0' ? !digit : text[at] != isoForm[at]) return ptime();
    if (digit)
      *number = *number * 10 + text[at] - '0';
    else
      ++number;
  }
  return ptime(boost::gregorian::date(numbers[0], numbers[1], numbers[2]),
               time_duration(numbers[3], numbers[4], numbers[5]));
}

ptime checked(const ptime& time) {
  if (time < first || time > last) throw std::out_of_range("time is out of range");
  return time;
}

}  // namespace

std::string DateTimeUtil::toSimpleString(const ptime& time) {
  return time.is_special() ? "" : isoText(time, ' ');
}

ptime DateTimeUtil::fromSimpleString(const std::string& text) {
  if (text.empty()) return ptime();
  const ptime time = fromIsoText(text);
  return checked(time.is_special() ? boost::posix_time::time_from_string(text) : time);
}

std::string DateTimeUtil::getCurrentTimeString() {
  return toSimpleString(boost::posix_time::microsec_clock::local_time());
}

std::string DateTimeUtil::getCurrentUTCString() {
  return toSimpleString(boost::posix_time::microsec_clock::universal_time());
}

std::string DateTimeUtil::toRfc3339String(const ptime& time) {
  return (time.is_special() ? to_iso_extended_string(time) : isoText(time, 'T')) + ".00Z";
}

ptime DateTimeUtil::fromRfc3339String(const std::string& text) {
  const std::size_t t = text.find('T');
  if (text.size() < 19 || t == text.npos) return ptime();
  const std::size_t zone = text.find_first_of("Z+-", t);
  if (zone == text.npos) throw std::runtime_error("time without a zone");
  const ptime time = fromSimpleString(text.substr(0, t) + ' ' + text.substr(t + 1, zone - t - 1));
  if (text[zone] == 'Z') return time;

  const std::size_t colon = text.find(':', zone);
  if (colon == text.npos) throw std::runtime_error("invalid time offset");
  const time_duration offset(boost::lexical_cast<int>(text.substr(zone + 1, colon - zone - 1)),
                             boost::lexical_cast<int>(text.substr(colon + 1)), 0);
  return checked(text[zone] == '+' ? time - offset : time + offset);
}

long long DateTimeUtil::toPosix64(const ptime& time) {
  // What no time gives lies beyond every real time.
  constexpr long long never = 9223372036854;
  if (time.is_special()) return time.is_neg_infinity() ? -never : never;
  return (time - epoch).total_microseconds() / 1000000;
}

long long DateTimeUtil::toPosix64(const std::string& rfc3339) {
  return toPosix64(fromRfc3339String(rfc3339));
}

ptime DateTimeUtil::fromPosix64(long long seconds) {
  if (seconds < toPosix64(first) || seconds > toPosix64(last)) return ptime();
  return epoch + boost::posix_time::seconds(seconds);
}

}  // namespace quorvex::data
