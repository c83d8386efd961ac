#pragma once

#include <algorithm>
#include <vector>

namespace quorvex::database {

class Connection;

// A change of several statements: all of them or nothing. Inside a caller's transaction it is a savepoint, so
// that the caller can go on after a part that failed.
//
//   Transaction transaction(connection);
//   return transaction.finish(first.run() && second.run());
class Transaction {
 public:
  explicit Transaction(Connection* connection);  // throws DatabaseException
  ~Transaction();                                // rolls back what is not finished
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;

  // Commits or, when ok is false, rolls back. Returns ok; throws when the commit fails.
  bool finish(bool ok = true);

 private:
  Connection* const connection_;
  const bool inner_;
  bool open_ = true;
};

// For a thread that writes for long, between two transactions. Nothing inside a caller's.
void letOthersWrite(Connection* connection);

// A change of many rows, in portions that are each a transaction, so that others can write in between. Ends
// with the first portion that fails; those before it stay. Inside a caller's transaction all are parts of
// that.
//
//   return inPortions(connection, ids, [&](const Ids& portion) { return remove(connection, portion); });
template <class T, class Change>
bool inPortions(Connection* connection, const std::vector<T>& rows, Change change) {
  constexpr std::size_t most = 1000;
  for (std::size_t begin = 0; begin < rows.size(); begin += most) {
    if (begin > 0) letOthersWrite(connection);
    const std::size_t end = std::min(begin + most, rows.size());
    Transaction transaction(connection);
    if (!transaction.finish(change(std::vector<T>(rows.begin() + begin, rows.begin() + end)))) return false;
  }
  return true;
}

// Several queries that see the database at one moment, whatever other threads write. Until it ends, the
// thread must not write itself.
class Snapshot {
 public:
  explicit Snapshot(Connection* connection);  // throws DatabaseException
  Snapshot(Snapshot&& other) noexcept;
  ~Snapshot();

 private:
  Connection* connection_;  // null inside a caller's transaction
};

}  // namespace quorvex::database
