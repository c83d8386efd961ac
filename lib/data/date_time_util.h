#pragma once

#include <boost/date_time/posix_time/posix_time_types.hpp>
#include <string>

namespace quorvex::data {

using boost::posix_time::ptime;

// Times carry no zone: all three forms of a time hold the same wall-clock reading.
class DateTimeUtil {
 public:
  // YYYY-MM-DD HH:MM:SS, as in the database; empty for what is no time. A text that is neither empty nor a
  // time throws a std::exception.
  static std::string toSimpleString(const ptime& time);
  static ptime fromSimpleString(const std::string& text);

  static std::string getCurrentTimeString();  // local
  static std::string getCurrentUTCString();

  // YYYY-MM-DDTHH:MM:SS.00Z, as in JSON. Texts may have an offset instead of the "Z": the time is then UTC. A
  // text too short for a time or without a "T" is no time; other nonsense throws a std::exception.
  static std::string toRfc3339String(const ptime& time);
  static ptime fromRfc3339String(const std::string& text);

  // Seconds since 1970, as terminals count.
  static long long toPosix64(const ptime& time);
  static long long toPosix64(const std::string& rfc3339);
  static ptime fromPosix64(long long seconds);  // no time beyond the years 1400 to 9999
};

}  // namespace quorvex::data
