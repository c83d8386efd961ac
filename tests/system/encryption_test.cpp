#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "common/file.h"
#include "database/database_copy.h"
#include "database/statement.h"
#include "service/database_key.h"
#include "service/system/database_tasks.h"
#include "support/site_test.h"

using namespace quorvex;
using database::connection;
using database::ConnectionManager;
using database::Statement;

namespace {

int callsLeft = -1;  // to live, in a process that is to be killed

void countCall(const char* path) {
  if (access(path, F_OK) == 0 && callsLeft >= 0 && callsLeft-- == 0) raise(SIGKILL);
}

}  // namespace

// What changes the name of a file goes through here, also from within the libraries.
extern "C" {
int rename(const char* from, const char* to) noexcept {
  countCall(from);
  return renameat(AT_FDCWD, from, AT_FDCWD, to);
}
int link(const char* from, const char* to) noexcept {
  countCall(from);
  return linkat(AT_FDCWD, from, AT_FDCWD, to, 0);
}
int unlink(const char* path) noexcept {
  countCall(path);
  return unlinkat(AT_FDCWD, path, 0);
}
int remove(const char* path) noexcept {
  countCall(path);
  const int result = unlinkat(AT_FDCWD, path, 0);
  return result != 0 && errno == EISDIR ? rmdir(path) : result;
}
}

namespace {

namespace fs = std::filesystem;

bool isEncrypted() {
  return Configuration::instance().isDatabaseEncryptionEnabled();
}

// As the server does it.
void openSite() {
  Configuration::instance().load();
  ConnectionManager::get()->init(ConnectionManager::sqlite, "site.db", prepareDatabase());
}

int request(int on) {
  ServiceTask task(TASK_ENCRYPT_DB);
  task.setParameter(parseJson(R"({"enable_database_encryption": )" + std::to_string(on) + "}"));
  encryptDatabase(task);
  return task.responseCode();
}

using EncryptionTest = SiteTest;

// Switches the encryption in a process that dies before its given call. True when it lived; `told` is whether
// somebody was told that his change is stored.
bool switchAndDie(int on, int calls, bool& told) {
  int answer[2];
  EXPECT_EQ(pipe(answer), 0);
  const pid_t server = fork();
  if (server == 0) {
    openSite();
    callsLeft = calls;
    if (request(on) != 0 || request(on) != 1020) _exit(1);
    connection()->execute("INSERT INTO NAMES VALUES ('late')");
    if (write(answer[1], "", 1) != 1) _exit(1);
    ConnectionManager::get()->clear();
    finishEncryption();
    _exit(0);
  }
  close(answer[1]);
  char byte;
  told = read(answer[0], &byte, 1) == 1;
  close(answer[0]);
  int status = 0;
  waitpid(server, &status, 0);
  EXPECT_TRUE(status == 0 || WIFSIGNALED(status)) << status;
  return status == 0;
}

// Doors need no old events.
TEST_F(EncryptionTest, AnArchiveThatCannotBeReadGivesWay) {
  Configuration::instance().setDatabaseConnectionString("site.db");
  connection()->execute("CREATE TABLE backup.OLD AS SELECT hex(zeroblob(10000)) AS TXT");
  ConnectionManager::get()->clear();
  const auto never = [] { return false; };
  const std::string sound = readFile("site.db.log.bk");
  database::exportDatabase({"site.db.log.bk", ""}, {"foreign", "x'" + std::string(64, 'a') + "'"}, never);
  std::vector<std::string> damaged{"no database", sound.substr(0, 200) + std::string(5000, 'x'),
                                   sound.substr(0, 3000), readFile("foreign")};
  int kept = 0;
  for (const bool encrypted : {false, true}) {
    if (encrypted) {
      database::exportDatabase({"site.db", ""}, {"site.db.enc", newDatabaseKey()}, never);
      Configuration::instance().setEnableDatabaseEncryption(true);
      damaged.push_back(std::string(sound).replace(4096, 4096, 4096, 'x'));  // only its events
    }
    for (const std::string& archive : damaged) {
      SCOPED_TRACE(++kept);
      writeFile("site.db.log.bk", archive);
      openSite();
      EXPECT_FALSE((Statement(connection()) << "SELECT 1 FROM backup.sqlite_master").exists());
      EXPECT_EQ(readFile("site.db.log.bk.bad" + (kept > 1 ? std::to_string(kept) : "")), archive);
      ConnectionManager::get()->clear();
    }
  }
}

TEST_F(EncryptionTest, ASwitchThatFailsLeavesTheBackup) {
  Configuration::instance().setDatabaseConnectionString("site.db");
  writeFile("site.db.bk", "last night's", 0600);
  fs::create_directory("site.db.log.bk.enc");  // where the second export belongs
  EXPECT_EQ(request(1), 1000);
  EXPECT_EQ(readFile("site.db.bk"), "last night's");
}

// What is exported first becomes the backup, and all is exported again when the server stops.
TEST_F(EncryptionTest, ASwitchThatTheDiskCannotHoldTwiceLeavesTheSite) {
  connection()->execute("CREATE TABLE NAMES (NM TEXT); INSERT INTO NAMES VALUES (zeroblob(20000000))");
  ConnectionManager::get()->clear();
  fs::create_directory("disk");
  ASSERT_EQ(mount("none", "disk", "tmpfs", 0, "size=105000000"), 0);
  fs::copy("site.db", "disk");
  fs::current_path("disk");
  Configuration::instance().setDatabaseConnectionString("site.db");
  const std::string lastNights(8'000'000, 'x');
  writeFile("site.db.bk", lastNights);
  openSite();
  EXPECT_EQ(request(1), 1000);
  EXPECT_TRUE(readFile("site.db.bk") == lastNights);
  for (const char* file : {"site.db.enc", "site.db.log.bk.enc"}) EXPECT_FALSE(fs::exists(file));
  ConnectionManager::get()->clear();

  // Where there is just room enough once the former backup has gone, it is done.
  const pid_t server = fork();
  if (server == 0) {
    openSite();
    for (int size = 112'000'000; request(1) != 0; size += 100'000)
      if (mount("none", ".", "tmpfs", MS_REMOUNT, ("size=" + std::to_string(size)).c_str()) != 0) _exit(1);
    ConnectionManager::get()->clear();
    finishEncryption();
    _exit(0);
  }
  int status = -1;
  waitpid(server, &status, 0);
  EXPECT_EQ(status, 0);
  openSite();
  EXPECT_TRUE(isEncrypted());
  ConnectionManager::get()->clear();
  fs::current_path("..");
  umount("disk");
}

TEST_F(EncryptionTest, ASwitchThatIsKilledAnywhereLeavesTheWholeSite) {
  Configuration::instance().setDatabaseConnectionString("site.db");
  connection()->execute(
      "CREATE TABLE NAMES (NM TEXT); CREATE TABLE backup.OLD (NM TEXT); INSERT INTO OLD VALUES ('old');"
      // A month that cannot be archived, which is no reason to refuse, and a newer one.
      "INSERT INTO T_LGTBIDX (LGTABLENM, STTDT, ENDDT) VALUES ('damaged', '2010-01-01', '2010-01-31'),"
      " ('T_LG201002', '2010-02-01', '2010-02-28')");
  ConnectionManager::get()->clear();
  for (const int on : {1, 0}) {
    fs::remove_all("before");
    fs::create_directory("before");
    for (const char* file : {"site.db", "site.db.log.bk", "system.conf"}) fs::copy(file, "before");
    bool lived = false;
    for (int calls = 0; !lived && !HasFailure(); ++calls) {
      SCOPED_TRACE("switched to " + std::to_string(on) + ", killed before call " + std::to_string(calls));
      for (const char* file : {"site.db-wal", "site.db-shm", "site.db.log.bk-wal", "site.db.log.bk-shm"})
        fs::remove(file);
      fs::copy("before", ".", fs::copy_options::recursive | fs::copy_options::overwrite_existing);
      bool told = false;
      lived = switchAndDie(on, calls, told);
      openSite();
      EXPECT_EQ((Statement(connection()) << "PRAGMA integrity_check").value<std::string>(), "ok");
      EXPECT_EQ((Statement(connection()) << "SELECT NM FROM OLD").value<std::string>(), "old");
      const int late = (Statement(connection()) << "SELECT COUNT(*) FROM NAMES").value<int>();
      EXPECT_GE(late, (on ? 0 : 1) + told);
      ConnectionManager::get()->clear();
      for (const auto& file : fs::directory_iterator("."))
        EXPECT_TRUE(file.path().extension() != ".enc" && file.path() != "./unfinished_copy") << file;
    }
    EXPECT_EQ(isEncrypted(), on == 1);
    for (const char* file : {"site.db", "site.db.log.bk", "site.db.bk"})
      EXPECT_EQ(readFile(file).substr(0, 15) == "SQLite format 3", on == 0) << file;

    // Only the archive is older than the switch.
    fs::copy("before/site.db.log.bk", "site.db.log.bk", fs::copy_options::overwrite_existing);
    openSite();
    EXPECT_EQ((Statement(connection()) << "SELECT NM FROM OLD").value<std::string>(), "old");
    ConnectionManager::get()->clear();
  }
}

}  // namespace
