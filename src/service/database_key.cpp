#include "service/database_key.h"

#include <cctype>
#include <filesystem>
#include <stdexcept>

#include "common/crypto/encoding.h"
#include "common/file.h"

using namespace quorvex;

static const std::string file = "database.key";

std::string databaseKey(const std::string& database) {
  // A new key would open nothing, and stand where the lost one must be put back.
  if (!std::filesystem::exists(file) && std::filesystem::exists(database))
    throw std::runtime_error(file + " of " + database + " is missing");
  return newDatabaseKey();
}

std::string newDatabaseKey() {
  if (!std::filesystem::exists(file))
    writeFile(file, crypto::convertByteToChar(crypto::randomBytes(32)) + "\n", 0600);
  std::string digits = readFile(file);
  while (!digits.empty() && std::isspace(static_cast<unsigned char>(digits.back()))) digits.pop_back();
  const bool sound =
      digits.size() == 64 && digits.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
  if (!sound) throw std::runtime_error(file + " does not hold 64 hexadecimal digits");
  return "x'" + digits + "'";
}
