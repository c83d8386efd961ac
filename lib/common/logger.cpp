#include "common/logger.h"

#include <sys/stat.h>

#include <atomic>
#include <boost/core/null_deleter.hpp>
#include <boost/log/attributes/clock.hpp>
#include <boost/log/core.hpp>
#include <boost/log/expressions.hpp>
#include <boost/log/expressions/formatters/date_time.hpp>
#include <boost/log/sinks/sync_frontend.hpp>
#include <boost/log/sinks/text_file_backend.hpp>
#include <boost/log/sinks/text_ostream_backend.hpp>
#include <boost/log/sources/record_ostream.hpp>
#include <boost/log/sources/severity_channel_logger.hpp>
#include <boost/log/support/date_time.hpp>
#include <boost/make_shared.hpp>
#include <cstdlib>
#include <ctime>
#include <iostream>
#include <map>
#include <mutex>
#include <vector>

#include "common/json_file.h"

namespace expr = boost::log::expressions;
namespace sinks = boost::log::sinks;
namespace keywords = boost::log::keywords;

BOOST_LOG_ATTRIBUTE_KEYWORD(severityOf, "Severity", severity_level)
BOOST_LOG_ATTRIBUTE_KEYWORD(channelOf, "Channel", std::string)

std::ostream& operator<<(std::ostream& out, severity_level severity) {
  if (severity >= Trace && severity <= Error) return out << "TDIWE"[severity];
  return out << static_cast<int>(severity);
}

namespace {

// In bytes. The log must not fill the card, where nothing could be stored any more.
constexpr std::uintmax_t allFiles = 200'000'000, fullFile = 10'000'000, leftFree = 25'000'000;

// A line passes when its channel's threshold or the level of the whole sink is met.
struct Filter {
  std::map<std::string, int> thresholds;
  int level = Warning;

  bool passes(severity_level severity, const std::string& channel) const {
    if (severity >= level) return true;
    const auto found = thresholds.find(channel);
    return found != thresholds.end() && severity >= found->second;
  }
};

// "SYS:2,NET:2". Entries without a colon or a whole number are skipped.
void parseFilter(const std::string& text, Filter& filter) {
  std::istringstream entries(text);
  for (std::string entry; std::getline(entries, entry, ',');) {
    const std::size_t colon = entry.find(':');
    if (colon == std::string::npos) continue;
    std::istringstream number(entry.substr(colon + 1));
    if (int threshold; number >> threshold && (number >> std::ws).eof())
      filter.thresholds[entry.substr(0, colon)] = threshold;
  }
}

struct Sink {
  Filter filter;
  boost::shared_ptr<sinks::sink> sink;
};
using Sinks = std::vector<Sink>;

template <class Backend>
Sink makeSink(const boost::shared_ptr<Backend>& backend, const Filter& filter) {
  auto sink = boost::make_shared<sinks::synchronous_sink<Backend>>(backend);
  sink->set_formatter(
      expr::stream << expr::format_date_time<boost::posix_time::ptime>("TimeStamp", "%y/%m/%d %H:%M:%S.%f")
                   << ' ' << severityOf << " <" << channelOf << "> " << expr::smessage);
  sink->set_filter([filter](const boost::log::attribute_value_set& record) {
    const auto severity = record[severityOf];
    const auto channel = record[channelOf];
    return severity && channel && filter.passes(*severity, *channel);
  });
  return {filter, sink};
}

Sink consoleSink(const Filter& filter) {
  auto backend = boost::make_shared<sinks::text_ostream_backend>();
  backend->add_stream(boost::shared_ptr<std::ostream>(&std::clog, boost::null_deleter()));
  return makeSink(backend, filter);
}

// The file with which a restart goes on. It ends before 10 MB, since a line that does not fit begins the
// next.
bool isFirstOfDayFull() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  char name[64];
  std::strftime(name, sizeof name, "logs/quorvex_%Y-%m-%d_0.log", localtime_r(&now, &local));
  struct stat file {};
  constexpr std::uintmax_t longLine = 100'000;
  return stat(name, &file) == 0 && file.st_size + longLine > fullFile;
}

// A new file each day, and whenever one is full. A restart goes on with the first of the day or, when that is
// full, behind the last one.
Sink fileSink(const Filter& filter) {
  mkdir("logs", 0700);  // the files tell of people; should it fail, the first line will say so
  auto backend = boost::make_shared<sinks::text_file_backend>(
      keywords::file_name = "logs/quorvex_%Y-%m-%d_%N.log",
      keywords::open_mode = std::ios::out | std::ios::app, keywords::rotation_size = fullFile,
      keywords::time_based_rotation = sinks::file::rotation_at_time_point(0, 0, 0),
      keywords::auto_flush = true);
  try {
    // Old files go when one is full or the day ends, so there must be room for the one that is written.
    backend->set_file_collector(sinks::file::make_collector(keywords::target = "logs",
                                                            keywords::max_size = allFiles - fullFile,
                                                            keywords::min_free_space = leftFree));
    backend->scan_for_files(sinks::file::scan_matching, isFirstOfDayFull());
  } catch (const std::exception& e) {  // the doors need no log
    log(Warning, "SYS") << "old log files stay: " << e.what();
  }
  return makeSink(backend, filter);
}

// The sinks in force. Until the first initLog, warnings and errors go to standard error.
class Sinking {
 public:
  static Sinking& instance() {
    static Sinking* const sinking = new Sinking;  // threads may log until the very end
    return *sinking;
  }

  bool wanted(severity_level severity, const char* channel) const {
    const auto sinks = std::atomic_load(&sinks_);
    for (const Sink& sink : *sinks)
      if (sink.filter.passes(severity, channel)) return true;
    return false;
  }

  void write(severity_level severity, const char* channel, const std::string& text) {
    const std::lock_guard<std::mutex> lock(mutex_);
    if (ended_) return;
    BOOST_LOG_CHANNEL_SEV(logger_, std::string(channel), severity) << text;
    // Registered after the first line, this runs before the library's own objects are destroyed.
    [[maybe_unused]] static const int registered = std::atexit([] { instance().end(); });
  }

  void replace(Sinks sinks) {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto core = boost::log::core::get();
    const auto fresh = std::make_shared<const Sinks>(std::move(sinks));
    for (const Sink& sink : *fresh) core->add_sink(sink.sink);
    // Without a sink, a line under way would go to standard output, where the launcher listens.
    core->set_logging_enabled(!fresh->empty());
    const auto old = std::atomic_exchange(&sinks_, fresh);
    for (const Sink& sink : *old) core->remove_sink(sink.sink);
    reported_ = false;
  }

 private:
  void end() {
    const std::lock_guard<std::mutex> lock(mutex_);
    ended_ = true;
  }

  Sinking() {
    const auto core = boost::log::core::get();
    core->add_global_attribute("TimeStamp", boost::log::attributes::local_clock());
    // A full disk must not stop the doors: say it once and go on.
    core->set_exception_handler([this] {
      if (reported_.exchange(true)) return;
      try {
        throw;
      } catch (const std::exception& e) {
        std::cerr << "cannot write the log: " << e.what() << std::endl;
      }
    });
    replace({consoleSink(Filter{})});
  }

  boost::log::sources::severity_channel_logger<severity_level> logger_;
  std::mutex mutex_;    // one line or one replacement at a time: a line whose sink goes under it is lost
  bool ended_ = false;  // the process is ending, and threads that still run log no more
  std::shared_ptr<const Sinks> sinks_ = std::make_shared<const Sinks>();
  std::atomic<bool> reported_{false};
};

void setDefault(quorvex::ptree& tree) {
  for (const std::string sink : {"console", "file"}) {
    tree.put(sink + ".enable", sink == "file");
    tree.put(sink + ".filter", "SYS:2,NET:2,WEB:2");
    tree.put(sink + ".level", 3);
  }
}

quorvex::ptree load(const std::string& file) {
  try {
    return quorvex::readJsonFile(file);
  } catch (const std::exception& e) {
    log(Warning, "SYS") << "failed to load log config: " << e.what();
  }
  quorvex::ptree tree;
  setDefault(tree);
  try {
    quorvex::writeJsonFile(file, tree);
  } catch (const std::exception& e) {
    log(Warning, "SYS") << "failed to save log config: " << e.what();
  }
  return tree;
}

Filter readFilter(const quorvex::ptree& tree, const std::string& sink) {
  Filter filter;
  parseFilter(tree.get(sink + ".filter", ""), filter);
  filter.level = tree.get(sink + ".level", 2);
  return filter;
}

}  // namespace

LogLine::LogLine(severity_level severity, const char* channel) : severity_(severity), channel_(channel) {
  if (Sinking::instance().wanted(severity, channel)) text_ = std::make_unique<std::ostringstream>();
}

LogLine::~LogLine() {
  if (!text_) return;
  Sinking::instance().write(severity_, channel_, text_->str());
}

namespace quorvex {

void Logger::initLog(const std::string& file) {
  const ptree tree = load(file);
  Sinks sinks;
  if (tree.get("console.enable", false)) sinks.push_back(consoleSink(readFilter(tree, "console")));
  if (tree.get("file.enable", false)) sinks.push_back(fileSink(readFilter(tree, "file")));
  Sinking::instance().replace(std::move(sinks));
}

}  // namespace quorvex
