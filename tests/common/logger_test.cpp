#include "common/logger.h"

#include <gmock/gmock.h>

#include <thread>

#include "common/file.h"
#include "common/json_file.h"
#include "in_scratch_folder.h"

using std::string;
using testing::MatchesRegex;

// Each line of the log is written at once, so a test reads what its statements left.
class LoggerTest : public InScratchFolder {
 protected:
  ~LoggerTest() override { configure("{}"); }  // let go of the folder's log file

  static void configure(const string& json) {
    write("log.conf", json);
    quorvex::Logger::initLog();
  }

  // What stands behind the time stamps, and clears the file.
  static string logged() {
    string text;
    if (!std::filesystem::exists("logs")) return text;
    for (const auto& file : std::filesystem::directory_iterator("logs")) {
      std::ifstream in(file.path());
      for (string line; std::getline(in, line);) text += line.substr(25) + "\n";
      std::filesystem::resize_file(file.path(), 0);
    }
    return text;
  }
};

void logEverything() {
  for (const char* channel : {"SYS", "NET", "WSS", "DBG"})
    for (const severity_level severity : {Trace, Debug, Info, Warning, Error})
      log(severity, channel) << channel << severity;
}

TEST_F(LoggerTest, WithoutAFileTheDefaultsAreWrittenAndHold) {
  for (const char* broken : {"", "{\"file\": "}) {
    configure(R"({"console": {"enable": "true"}})");  // as before the first initLog
    std::filesystem::remove("log.conf");
    if (*broken) write("log.conf", broken);
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    quorvex::Logger::initLog();
    logEverything();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");  // the launcher reads it
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                MatchesRegex(".* W <SYS> failed to load log config: .*\n"));
    EXPECT_EQ(logged(),
              "I <SYS> SYSI\nW <SYS> SYSW\nE <SYS> SYSE\nI <NET> NETI\nW <NET> NETW\nE <NET> NETE\n"
              "W <WSS> WSSW\nE <WSS> WSSE\nW <DBG> DBGW\nE <DBG> DBGE\n");
    const string sink = R"("filter":"SYS:2,NET:2,WEB:2","level":"3"})";
    EXPECT_EQ(quorvex::writeJson(quorvex::readJsonFile("log.conf"), false),
              R"({"console":{"enable":"false",)" + sink + R"(,"file":{"enable":"true",)" + sink + "}\n");
  }
}

TEST_F(LoggerTest, ALineHasItsTimeSeverityAndChannel) {
  configure(R"({"console": {"enable": "true"}})");
  testing::internal::CaptureStderr();
  log(Debug, "SYS") << "unwanted";
  log(Warning, "SYS") << "start " << 7 << " doors";
  log(static_cast<severity_level>(7), "NET") << "odd";
  const string d = "[0-9][0-9]",
               time = d + "/" + d + "/" + d + " " + d + ":" + d + ":" + d + "\\." + d + d + d;
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              MatchesRegex(time + " W <SYS> start 7 doors\n" + time + " 7 <NET> odd\n"));
}

TEST_F(LoggerTest, ChannelsPassByTheirThresholdOrTheLevel) {
  const struct {
    const char *filter, *level, *passed;
  } cases[] = {
      {"SYS:4", "3", "SYSW SYSE NETW NETE WSSW WSSE DBGW DBGE "},  // the level alone suffices
      {"SYS:3,SYS:1", "9", "SYSD SYSI SYSW SYSE "},                // the later one wins
      {",,SYS,DBG:x,DBG:2x, NET:0,WSS: 4", "9", "WSSE "},          // blanks belong to a channel
      {"", "x", "SYSI SYSW SYSE NETI NETW NETE WSSI WSSW WSSE DBGI DBGW DBGE "},
  };
  for (const auto& row : cases) {
    configure(string(R"({"file": {"enable": "true", "filter": ")") + row.filter + R"(", "level": ")" +
              row.level + "\"}}");
    logEverything();
    string passed;
    std::istringstream lines(logged());
    for (string line; std::getline(lines, line);) passed += line.substr(8) + " ";
    EXPECT_EQ(passed, row.passed) << row.filter;
  }
}

TEST_F(LoggerTest, AReloadLosesAndRepeatsNothing) {
  const string on = R"({"file": {"enable": "true"}})";
  configure(on);
  log(Error, "SYS") << "one";
  configure(R"({"file": {"enable": "false"}})");
  testing::internal::CaptureStdout();
  log(Error, "SYS") << "two";
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
  configure(on);
  log(Error, "SYS") << "three";
  EXPECT_EQ(logged(), "E <SYS> one\nE <SYS> three\n");

  std::thread busy([] {
    for (int i = 0; i < 2000; ++i) log(Error, "NET") << "line";
  });
  for (int i = 0; i < 20; ++i) quorvex::Logger::initLog();
  busy.join();
  const string text = logged();
  EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 2000);
}

TEST_F(LoggerTest, OldFilesMakeRoomForNewOnes) {
  std::filesystem::create_directory("logs");
  for (int day = 1; day <= 30; ++day) {
    const string file =
        "logs/quorvex_2020-01-" + string(day < 10 ? "0" : "") + std::to_string(day) + "_0.log";
    write(file, "");
    std::filesystem::resize_file(file, 9'000'000);
    std::filesystem::last_write_time(
        file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(24 * (40 - day)));
  }
  const auto bytes = [] {
    std::uintmax_t sum = 0;
    for (const auto& file : std::filesystem::directory_iterator("logs")) sum += file.file_size();
    return sum;
  };
  for (int run = 0; run < 2; ++run) {
    configure(R"({"file": {"enable": "true"}})");  // as at a start
    for (int i = 0; i < 25; ++i) log(Error, "SYS") << string(1'000'000, 'x');
    EXPECT_LT(bytes(), 200'000'000u);
    EXPECT_FALSE(std::filesystem::exists("logs/quorvex_2020-01-01_0.log"));
    EXPECT_TRUE(std::filesystem::exists("logs/quorvex_2020-01-30_0.log"));
  }
}

TEST_F(LoggerTest, ARestartWritesBehindAllThatIsThere) {
  const auto fileWith = [](const string& line) {
    for (const auto& file : std::filesystem::directory_iterator("logs"))
      if (const string text = quorvex::readFile(file.path()); text.find(line) != string::npos) {
        const string name = file.path().filename();
        return name.substr(name.rfind('_'));
      }
    return string("none");
  };
  const string on = R"({"file": {"enable": "true"}})";
  configure(on);
  log(Error, "SYS") << "first run";
  configure(on);
  log(Error, "SYS") << "second run";
  EXPECT_EQ(fileWith("second run"), "_0.log");
  for (int i = 0; i < 500; ++i) log(Error, "SYS") << string(50'000, 'x');
  configure(on);
  log(Error, "SYS") << "third run";
  EXPECT_EQ(fileWith("third run"), "_3.log");
}

TEST_F(LoggerTest, AFolderThatCannotBeMadeStopsNothing) {
  configure("{}");
  write("logs", "");
  testing::internal::CaptureStderr();
  configure(R"({"file": {"enable": "true"}})");
  log(Error, "SYS") << "lost";
  log(Error, "SYS") << "lost, too";
  EXPECT_THAT(testing::internal::GetCapturedStderr(), MatchesRegex("cannot write the log: .*\n"));
}

TEST_F(LoggerTest, ThreadsMayLogWhileTheProcessEnds) {
  configure(R"({"file": {"enable": "true"}})");
  const auto endWhileLogging = [] {
    log(Error, "SYS") << "end";
    for (int i = 0; i < 4; ++i)
      std::thread([] {
        for (;;) log(Error, "NET") << "line";
      }).detach();
    std::this_thread::yield();
    std::exit(0);
  };
  for (int round = 0; round < 20; ++round) EXPECT_EXIT(endWhileLogging(), testing::ExitedWithCode(0), "^$");
}
