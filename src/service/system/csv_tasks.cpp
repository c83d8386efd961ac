#include "service/system/csv_tasks.h"

#include <algorithm>
#include <filesystem>

#include "common/configuration.h"
#include "common/file.h"
#include "common/logger.h"
#include "data/user_csv.h"
#include "data/utf8.h"
#include "database/audit_helper.h"
#include "database/connection_manager.h"
#include "database/last_error.h"
#include "database/transaction.h"
#include "database/user_group_helper.h"
#include "database/user_helper.h"
#include "service/service_manager.h"

namespace fs = std::filesystem;
using namespace quorvex;
using namespace quorvex::database;
using data::User;
using data::UserCsv;

namespace {

const std::string downloads = UserCsv::directory;
const std::string administrator = "1";  // neither comes nor goes
constexpr std::size_t portion = 100;    // so many users are read, and stored or written, at a time

void endWithServer() {
  if (Configuration::stopServer()) throw std::runtime_error("the server is stopping");
}

void sendToTerminals() {
  const Configuration& settings = Configuration::instance();
  log(Debug, "SYS") << "send sync task";
  if (settings.userSyncMethod() != 0) post(TASK_SYNC_USER);
  if (!settings.sendsUsers()) post(TASK_SYNC_ACCESS_GROUP);  // with the groups, terminals learn who may pass
}

// Takes the rows of one file into the database.
class Import {
 public:
  Import(CsvParser& file, const ptree& columns, const std::string& operatorId)
      : file_(file), csv_(columns), operator_(operatorId) {
    csv_.readHeader(file.get_column_names());
  }

  bool run() {  // false when rows were refused
    while (file_.hasMore()) {
      endWithServer();
      const std::vector<Row> rows = read();
      if (!rows.empty()) {
        store(rows);
        letOthersWrite(connection());
      }
      linesDone_ = line_;
    }
    return refused_ == 0;
  }
  int linesDone() const { return linesDone_; }

 private:
  struct Row {
    int line;
    User user;
  };

  // Before the transaction, which holds up all who want to write.
  std::vector<Row> read() {
    std::vector<Row> rows;
    for (std::size_t i = 0; i < portion && file_.hasMore(); ++i) {
      ++line_;
      try {
        const std::vector<std::string> cells = file_.get_row();
        if (cells.size() != file_.get_column_names().size()) throw std::runtime_error("it has other columns");
        std::string leftOut;
        const User user = csv_.read(cells, leftOut);
        if (!leftOut.empty()) refuse(line_, std::runtime_error("only its " + leftOut));
        if (user.getValueString(User::_USER_ID) != administrator) rows.push_back({line_, user});
      } catch (const std::exception& e) {
        refuse(line_, e);
      }
    }
    return rows;
  }

  // A refused row undoes itself alone.
  void store(const std::vector<Row>& rows) {
    Transaction transaction(connection());
    std::string stored;
    for (const Row& row : rows) {
      try {
        store(row.user);
        stored += (stored.empty() ? "" : ",") + row.user.getValueString(User::_USER_ID);
      } catch (const std::exception& e) {
        refuse(row.line, e);
      }
      // On a full disk the engine takes back the rows before this one, too.
      if (!connection()->inTransaction()) throw DatabaseException(DatabaseException::_TRANSACTION_END_ERROR);
    }
    const bool audited = stored.empty() || operator_.empty() ||
                         AuditHelper::create(connection(), operator_, AuditHelper::Created, "User", stored);
    if (!transaction.finish(audited)) throw DatabaseException(DatabaseException::_TRANSACTION_END_ERROR);
  }

  void store(User user) {
    const std::string id = user.getValueString(User::_USER_ID);
    if (id.empty()) throw std::runtime_error("it has no user_id");
    bool done;
    if (UserHelper::stillExist(connection(), id)) {
      if (UserHelper::getEditableUserIds(connection(), {id}, operator_).empty())
        throw std::runtime_error("user " + id + " is above the operator");
      done = UserHelper::editUsers(connection(), {id}, user, operator_, UserHelper::Listed);
    } else {
      user.setValue(User::_USER_GROUP_ID, UserGroupHelper::getDefaultUserGroupId(connection()));
      done = UserHelper::enrollBulkUser(connection(), user);
    }
    if (!done) throw std::runtime_error(LastError::getInstance()->message());
  }

  // A file may have millions of lines that are none, and the log has room for much less.
  void refuse(int line, const std::exception& why) {
    constexpr int mostTold = 1000;
    constexpr std::size_t longestReason = 200;
    if (++refused_ > mostTold) return;
    const auto* const coded = dynamic_cast<const DatabaseException*>(&why);
    std::string reason = coded ? "code " + std::to_string(coded->errorCode()) : why.what();
    if (reason.empty()) reason = "it is no user";
    data::cutUtf8(reason, longestReason);
    log(Warning, "SYS") << "line " << line << " of the users' file is refused: " << reason;
    if (refused_ == mostTold) log(Warning, "SYS") << "further lines that are refused are not told";
  }

  CsvParser& file_;
  UserCsv csv_;
  const std::string operator_;
  int line_ = 1, linesDone_ = 1;  // read last, and stored or refused; the header is the first
  int refused_ = 0;
};

UserHelper::Uids chosenUsers(const ptree& parameter) {
  UserHelper::Ids ids = UserHelper::getUserIds(connection(), parameter);
  ids.erase(std::remove(ids.begin(), ids.end(), administrator), ids.end());
  return UserHelper::uidsOf(connection(), ids);
}

void write(const User& user, const UserCsv& csv, csv::ofstream& out) {
  try {
    csv.write(user, out);
  } catch (const std::exception& e) {
    throw std::runtime_error("user " + user.getValueString(User::_USER_ID) +
                             " cannot be written: " + e.what());
  }
}

void writeUsers(const std::string& file, const UserCsv& csv, const UserHelper::Uids& uids) {
  csv::ofstream out(file);
  csv.writeHeader(out);
  for (auto begin = uids.begin(); begin != uids.end();) {
    endWithServer();
    const auto end = begin + std::min<std::size_t>(portion, uids.end() - begin);
    for (const data::UserPtr& user : UserHelper::read(connection(), {begin, end}, 0)) write(*user, csv, out);
    begin = end;
  }
  if (!out.close()) throw std::runtime_error("cannot write " + file);
}

}  // namespace

void importUsers(ServiceTask& task) {
  const ptree& parameter = task.parameter();
  const std::string name = parameter.get("csv_filename", "");
  if (!isPlainName(name)) return task.setResponseCode(105);
  CsvParser file;
  file.linesToSkip = 1;
  file.charset = Configuration::instance().getUserCsvCharSet();
  csv::requireCharset(file.charset);
  if (!file.init(downloads + name) || file.get_column_names().empty()) {
    std::error_code isMissing;
    fs::remove(downloads + name, isMissing);
    return task.setResponseCode(211);
  }

  file.set_enclosed_char('"');
  Import import(file, parameter.get_child("columns"), parameter.get("operator_id", ""));
  try {
    task.setResponseCode(import.run() ? 0 : 1);
  } catch (const std::exception&) {
    log(Error, "SYS") << "the import of " << name << " ends after line " << import.linesDone();
    sendToTerminals();  // what is stored stays
    throw;
  }
  sendToTerminals();
  fs::remove(downloads + name);
}

void exportUsers(ServiceTask& task) {
  const ptree& parameter = task.parameter();
  const std::string name = parameter.get("csv_filename", "");
  if (!isPlainName(name)) return task.setResponseCode(105);
  const ptree& columns = parameter.get_child("columns");
  const std::string charset = Configuration::instance().getUserCsvCharSet();
  csv::requireCharset(charset);
  const UserCsv csv(columns, charset);

  fs::create_directories(downloads);
  // Another export may write a file of the same name just now.
  const std::string unfinished = downloads + name + "." + std::to_string(task.sequence()) + ".new";
  writeFile(unfinished, "", 0644);  // the front web server reads it as nobody
  try {
    writeUsers(unfinished, csv, chosenUsers(parameter));
    fs::rename(unfinished, downloads + name);
  } catch (const std::exception&) {
    fs::remove(unfinished);
    throw;
  }
  ptree result;
  result.put("CsvOption.filename", name);
  result.put_child("CsvOption.columns", columns);
  task.setResult(result);
}
