#pragma once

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
