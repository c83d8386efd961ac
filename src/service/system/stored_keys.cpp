#include "service/system/stored_keys.h"

#include <filesystem>
#include <sstream>
#include <stdexcept>

#include "common/configuration.h"
#include "common/crypto/encoding.h"
#include "common/file.h"
#include "common/logger.h"
#include "data/common_util.h"
#include "database/sys_helper.h"
#include "database/user_helper.h"

using namespace quorvex::database;
using quorvex::data::CommonUtil;
using quorvex::data::User;
namespace keys = quorvex::crypto::keys;

namespace {

constexpr char administrator[] = "1";

std::string randomText(std::size_t length, const std::string& alphabet) {
  const std::size_t fair =
      256 / alphabet.size() * alphabet.size();  // above it some letters would come more often
  std::string text;
  while (text.size() < length) {
    const unsigned char byte = quorvex::crypto::randomBytes(1)[0];
    if (byte < fair) text += alphabet[byte % alphabet.size()];
  }
  return text;
}

std::string printable() {
  std::string all;
  for (char c = '!'; c <= '~'; ++c) all += c;
  return all;
}

keys::KeyArray storedKey(Connection* connection, int id) {
  std::string token = SysHelper::getEncryptionToken(connection, id);
  if (token.empty()) {
    token = keys::encryptKey(randomText(31, printable()));
    if (!SysHelper::createEncryptionToken(connection, id, token))
      throw std::runtime_error("failed to store an encryption token");
  }
  return keys::generateKeyFromEncToken(token);
}

// A file that is there stays, and what it says becomes true: a start that was killed has left it, or it is
// another database's, which may come back.
std::string firstPassword(const std::string& login) {
  const std::string file = "first_login";
  if (!std::filesystem::exists(file)) {
    const std::string alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    quorvex::writeFile(file, login + ' ' + randomText(16, alphabet) + '\n', 0600);
  }
  std::istringstream words(quorvex::readFile(file));
  std::string name, password;
  if (!(words >> name >> password)) throw std::runtime_error(file + " holds no password");
  return password;
}

}  // namespace

void loadStoredKeys(Connection* connection) {
  CommonUtil::_ENCRYPT_KEY = storedKey(connection, 2000);
  CommonUtil::_HASH_KEY = storedKey(connection, 3000);
  CommonUtil::_DEVICE_HASH_KEY = quorvex::Configuration::instance().terminalPinKey();
}

void makeFirstLogin(Connection* connection) {
  const auto user = UserHelper::getUser(connection, administrator);
  if (!user || user->isSet(User::_PASSWORD)) return;
  const std::string password = firstPassword(user->getValueString(User::_LOGIN_ID));
  User change;
  change.setValue(User::_PASSWORD, quorvex::data::Value(password));
  if (!UserHelper::editUsers(connection, {administrator}, change, ""))
    throw std::runtime_error("failed to store the first password");
  log(Info, "SYS") << "the file first_login says how to log in";
}
