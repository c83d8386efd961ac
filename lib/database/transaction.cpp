#include "database/transaction.h"

#include <chrono>
#include <thread>
#include <utility>

#include "common/logger.h"
#include "database/connection.h"
#include "database/database_exception.h"
#include "database/statement.h"

namespace quorvex::database {
namespace {

// Savepoints of one name nest like a stack.
void savepoint(Connection* connection, const char* sql, int failure) {
  try {
    connection->execute(sql);
  } catch (const SqliteException& e) {
    log(Error, "SYS") << e.what();
    throw DatabaseException(failure, e.what());
  }
}

Connection* required(Connection* connection) {
  if (!connection) throw DatabaseException(65638);
  return connection;
}

}  // namespace

Transaction::Transaction(Connection* connection)
    : connection_(required(connection)), inner_(connection->inTransaction()) {
  if (inner_)
    savepoint(connection_, "SAVEPOINT inner_change", DatabaseException::_TRANSACTION_BEGIN_ERROR);
  else
    connection_->beginTransaction();
}

Transaction::~Transaction() {
  if (!open_) return;
  try {
    finish(false);
  } catch (const DatabaseException&) {
    // Logged where it was thrown; the engine has already rolled back, or will when the connection closes.
  }
}

bool Transaction::finish(bool ok) {
  open_ = false;
  if (inner_)
    savepoint(connection_, ok ? "RELEASE inner_change" : "ROLLBACK TO inner_change; RELEASE inner_change",
              DatabaseException::_TRANSACTION_END_ERROR);
  else
    connection_->commitTransaction(ok);
  return ok;
}

// Those who wait look every millisecond whether they can.
void letOthersWrite(Connection* connection) {
  if (!connection->inTransaction()) std::this_thread::sleep_for(std::chrono::milliseconds(2));
}

Snapshot::Snapshot(Connection* connection)
    : connection_(required(connection)->inTransaction() ? nullptr : connection) {
  if (connection_ && !(Statement(connection_) << "BEGIN").run())
    throw DatabaseException(DatabaseException::_TRANSACTION_BEGIN_ERROR);
}

Snapshot::Snapshot(Snapshot&& other) noexcept : connection_(std::exchange(other.connection_, nullptr)) {}

Snapshot::~Snapshot() {
  if (!connection_) return;
  try {
    connection_->commitTransaction(true);
  } catch (const DatabaseException&) {
    // Logged where it was thrown, and rolled back.
  }
}

}  // namespace quorvex::database
