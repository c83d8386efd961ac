#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace quorvex::database {

// An empty key means a plain file.
struct DatabaseFile {
  std::string path, key;
};

// The bytes that a copy needs; 0 for a missing file.
std::uintmax_t databaseSize(const std::string& path);

// Both copy a whole database as it is at one moment, while others go on writing to it. The copy is written
// beside its place, for nobody else to read, and takes it when it is whole and on the disk. Whatever keeps it
// from that is thrown and leaves what was there: no room on the disk, the engine's refusal, or `stopped`,
// which is asked many times a second.
using Stopped = std::function<bool()>;
void copyDatabase(const DatabaseFile& from, const std::string& target, const Stopped& stopped);
// Under another key, or from plain to encrypted and back. Much slower. Without `stopped` nobody stores
// changes any more, and it may take the room that is kept for them.
void exportDatabase(const DatabaseFile& from, const DatabaseFile& target, const Stopped& stopped);

// Before a database file is opened it is made to fit the setting of the encryption: one that does not gives
// way to its export, which is named like it with ".enc" behind. So the setting alone decides, and a switch is
// done once that is written. What else a killed process has left is deleted. False when the file does not fit
// and has no export.
bool settleDatabase(const std::string& path, bool encrypted);

// Throws SqliteException when the engine cannot say what tables it has.
void requireReadable(const DatabaseFile& file);

// Gives a database another name, with this behind it, where no earlier one stands. Returns that name.
std::string setAside(const std::string& path, const std::string& ending);

}  // namespace quorvex::database
