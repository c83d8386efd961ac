#include "database/database_copy.h"

#include <sys/stat.h>

#include <fstream>
#include <thread>

#include "support/store_test.h"

using namespace quorvex::database;

namespace {

namespace fs = std::filesystem;

const std::string key = "x'" + std::string(64, 'a') + "'";

class DatabaseCopyTest : public StoreTest {
 protected:
  DatabaseCopyTest() {
    con->execute(
        "CREATE TABLE NAMES (NM TEXT); INSERT INTO NAMES VALUES ('first');"
        "CREATE TABLE FILL AS WITH RECURSIVE N(I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N WHERE I < 20000)"
        " SELECT I, hex(randomblob(100)) AS TXT FROM N;"
        "CREATE INDEX IX_FILL ON FILL (TXT)");
  }

  // Whether the file is sound, and how many rows it has; "" when the key is not its own.
  static std::string look(const std::string& path, const std::string& key) {
    Connection connection(path, key, true, false);
    if (!connection.open()) return "";
    return (Statement(&connection) << "PRAGMA integrity_check").value<std::string>() + " " +
           std::to_string((Statement(&connection) << "SELECT COUNT(*) FROM FILL").value<int>());
  }

  static int mode(const std::string& path) {
    struct stat file {};
    return stat(path.c_str(), &file) == 0 ? file.st_mode & 0777 : 0;
  }

  const std::string site = folder / "site.db", copy = folder / "copy";
  const Stopped never = [] { return false; };
};

TEST_F(DatabaseCopyTest, CopiesOneMomentInEveryMode) {
  std::ofstream(copy) << "an earlier copy";
  int looks = 0;
  const Stopped writing = [&] {  // others go on
    ++looks;
    con->execute("INSERT INTO NAMES VALUES ('later'); INSERT INTO FILL VALUES (0, '')");
    return false;
  };
  copyDatabase({site, ""}, copy, writing);
  EXPECT_GT(looks, 1);
  EXPECT_EQ(look(copy, ""), "ok 20000");
  EXPECT_EQ(mode(copy), 0600);

  const std::string before = look(site, "");
  exportDatabase({site, ""}, {copy, key}, writing);
  EXPECT_EQ(look(copy, key), before);
  EXPECT_EQ(look(copy, ""), "");
  copyDatabase({copy, key}, folder / "second", never);
  EXPECT_EQ(look(folder / "second", key), before);
  exportDatabase({copy, key}, {folder / "third", ""}, never);
  EXPECT_EQ(look(folder / "third", ""), before);
  EXPECT_EQ(mode(folder / "third"), 0600);
}

TEST_F(DatabaseCopyTest, AFailureLeavesTheEarlierCopyAndNothingElse) {
  std::ofstream(copy) << "an earlier copy";
  const auto files = [&] { return std::distance(fs::directory_iterator(folder.path()), {}); };
  const auto before = files();
  const Stopped stopped = [] { return true; };
  EXPECT_THROW(copyDatabase({site, ""}, copy, stopped), std::exception);
  EXPECT_THROW(exportDatabase({site, ""}, {copy, key}, stopped), std::exception);
  EXPECT_THROW(copyDatabase({site, ""}, folder / "missing/copy", never), std::exception);
  EXPECT_THROW(copyDatabase({site, key}, copy, never), std::exception);
  EXPECT_EQ(fs::file_size(copy), 15);
  EXPECT_EQ(files(), before);
}

}  // namespace
