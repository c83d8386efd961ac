#include "service/database_key.h"

#include <cctype>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "common/crypto/encoding.h"
#include "common/file.h"

using namespace quorvex;

namespace {

bool isPlain(const std::string& database) {
  std::string start(15, '\0');
  std::ifstream(database, std::ios::binary).read(start.data(), start.size());
  return start == "SQLite format 3";
}

}  // namespace

std::string databaseKey(const std::string& database) {
  if (isPlain(database))
    throw std::runtime_error("system.conf sets enable_database_encryption, but " + database +
                             " is not encrypted");
  const std::string file = "database.key";
  const bool missing = !std::filesystem::exists(file);
  // A new key would open nothing, and stand where the lost one must be put back.
  if (missing && std::filesystem::exists(database))
    throw std::runtime_error(file + " of " + database + " is missing");
  if (missing) writeFile(file, crypto::convertByteToChar(crypto::randomBytes(32)) + "\n", 0600);
  std::string digits = readFile(file);
  while (!digits.empty() && std::isspace(static_cast<unsigned char>(digits.back()))) digits.pop_back();
  const bool sound =
      digits.size() == 64 && digits.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
  if (!sound) throw std::runtime_error(file + " does not hold 64 hexadecimal digits");
  return "x'" + digits + "'";
}
