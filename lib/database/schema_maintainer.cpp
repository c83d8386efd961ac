#include "database/schema_maintainer.h"

#include <fstream>
#include <iterator>

#include "common/crypto/symmetric.h"
#include "common/logger.h"
#include "database/statement.h"
#include "database/transaction.h"
#include "database/upgrades.h"

namespace quorvex::database {

bool SchemaMaintainer::create() {
  std::ifstream file("data.dat", std::ios::binary);
  if (!file) {
    log(Error, "SYS") << "file not found : data.dat";
    return false;
  }
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  try {
    Transaction transaction(connection_);
    connection_->execute(crypto::symmetric::decryptAES(bytes, {}));  // its key is all zeros
    getCurrentVersion();  // throws when the end of the file is missing
    return transaction.finish();
  } catch (const std::exception& e) {
    log(Error, "SYS") << "failed to read database batch file : " << e.what();
    return false;
  }
}

bool SchemaMaintainer::update() {
  if (!isOutOfDate()) return true;
  try {
    Transaction transaction(connection_);
    const int version = getCurrentVersion();
    for (const Upgrade& upgrade : upgrades())
      if (upgrade.version > version && !isDone(upgrade)) connection_->execute(upgrade.sql);
    const int newest = upgrades().back().version;
    return transaction.finish(
        (Statement(connection_) << "UPDATE T_SYSCFG SET VAL = " << newest << " WHERE SYSCFGUID = 1000")
            .run());
  } catch (const std::exception& e) {
    log(Error, "SYS") << "failed to update DB schema : " << e.what();
    return false;
  }
}

bool SchemaMaintainer::isDone(const Upgrade& upgrade) {
  return !upgrade.unless.empty() && (Statement(connection_) << Sql{upgrade.unless}).exists();
}

int SchemaMaintainer::getCurrentVersion() {
  std::optional<Row> row;
  try {
    row = (Statement(connection_) << "SELECT VAL FROM T_SYSCFG WHERE SYSCFGUID = 1000").first();
  } catch (const DatabaseException& e) {
    throw DatabaseException(66637, e.details());
  }
  if (!row) throw DatabaseException(66638);
  return row->get<int>(0);
}

bool SchemaMaintainer::isOutOfDate() {
  return getCurrentVersion() < upgrades().back().version;
}

}  // namespace quorvex::database
