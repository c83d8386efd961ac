#include <numeric>

#include "common/crypto/encoding.h"
#include "common/crypto/symmetric.h"
#include "data/common_util.h"
#include "data/device.h"
#include "database/alarm_helper.h"
#include "database/due_settings.h"
#include "database/entity_row.h"
#include "database/last_error.h"
#include "database/transaction.h"

namespace quorvex::database {
namespace {

using data::AlarmEmail;
using data::AlarmMessage;
using data::AlarmSmtp;
using data::AlarmSound;
using data::CommonUtil;
using data::OutputSignal;

template <class T>
const char* table;
template <>
const char* table<OutputSignal> = "T_OUPSIG";
template <>
const char* table<AlarmMessage> = "T_ALMMSG";
template <>
const char* table<AlarmSound> = "T_ALMSNDSET";
template <>
const char* table<AlarmSmtp> = "T_ALMSMTPSET";
template <>
const char* table<AlarmEmail> = "T_ALMEML";

// What a list has of each.
template <class T>
const char* columns = "*";
// The sounds of the first 32 MB: all of them may be more than the memory of a board.
template <>
const char* columns<AlarmSound> =
    "ALMSNDUID, NM, DSCR, MIMTYP, SZ, CHS, CASE WHEN (SELECT SUM(B.SZ) FROM T_ALMSNDSET B"
    " WHERE B.ALMSNDUID <= T_ALMSNDSET.ALMSNDUID) <= 33554432 THEN DAT END AS DAT";

template <class T>
const char* key() {
  return T::fields().at(T::_ID)->column;
}

// Passwords are stored as this mark and the base64 of a random block and the password, enciphered together.
// One without the mark is still in clear.
const std::string enciphered = "aes:";
constexpr std::size_t randomBlock = 16;

std::string encipher(const std::string& password) {
  return enciphered + crypto::base64_encode(crypto::symmetric::encryptAES(
                          crypto::randomBytes(randomBlock) + password, CommonUtil::_ENCRYPT_KEY));
}

std::string decipher(const std::string& stored) {
  if (stored.compare(0, enciphered.size(), enciphered) != 0) return stored;
  const std::string text = crypto::symmetric::decryptAES(
      crypto::base64_decode(stored.substr(enciphered.size())), CommonUtil::_ENCRYPT_KEY);
  return text.size() < randomBlock ? ""
                                   : text.substr(randomBlock, text.find('\0', randomBlock) - randomBlock);
}

// From the form in which a browser sends it to the stored one.
template <class T>
void prepare(T&) {}

void prepare(AlarmSound& sound) {
  sound.reset(AlarmSound::_SZ);
  sound.reset(AlarmSound::_CHKSUM);
  if (!sound.isSet(AlarmSound::_DAT)) return;
  const std::string bytes = crypto::base64_decode(sound.getValueString(AlarmSound::_DAT));
  const auto add = [](int sum, unsigned char byte) { return sum + byte; };
  sound.setValue(AlarmSound::_SZ, bytes.size());
  sound.setValue(AlarmSound::_CHKSUM, std::accumulate(bytes.begin(), bytes.end(), 0, add));
}

void prepare(AlarmSmtp& smtp) {
  const std::string password = smtp.getValueString(AlarmSmtp::_SMTPPW);
  if (!password.empty()) smtp.setValue(AlarmSmtp::_SMTPPW, data::Value(encipher(password)));
}

template <class T>
T settingOf(const Row& row) {
  return entityOf<T>(row);
}
template <>
AlarmSmtp settingOf(const Row& row) {
  auto smtp = entityOf<AlarmSmtp>(row);
  if (smtp.isSet(AlarmSmtp::_SMTPPW))
    smtp.setValue(AlarmSmtp::_SMTPPW, data::Value(decipher(smtp.getValueString(AlarmSmtp::_SMTPPW))));
  return smtp;
}

// Terminals keep a signal with each door and each action of their own that gives it.
template <class T>
bool renewCopies(Connection*, const T&) {
  return true;
}

bool renewCopies(Connection* connection, const OutputSignal& signal) {
  const std::int64_t id = signal.getValueInt(OutputSignal::_ID);
  Statement doors(connection), devices(connection);
  doors << "UPDATE T_DR SET " << Columns().nextVersion("T_DR")
        << " WHERE DEL = 'N' AND DRUID IN (SELECT DRUID FROM T_DRTRGACT WHERE OUPSIGUID = " << id << ")";
  devices << "DEVID IN (SELECT DEVID FROM T_TRGACT WHERE OUPSIGUID = " << id << ")";
  return doors.run() && addDueSettings(connection, devices, data::Device::TriggerBlock, "");
}

}  // namespace

template <class T>
bool AlarmSettings<T>::insert(Connection* connection, T& setting) {
  const LastErrorHelper errors;
  setting.reset(T::_ID);
  T stored = setting;
  prepare(stored);
  if (!Columns(stored).set(key<T>(), Cell()).insert(connection, table<T>)) return false;
  setting.setValue(T::_ID, lastInsertId(connection));
  return true;
}

template <class T>
bool AlarmSettings<T>::update(Connection* connection, T setting) {
  const LastErrorHelper errors;
  prepare(setting);
  Transaction transaction(connection);
  Statement update(connection);
  update << "UPDATE " << Sql{table<T>} << " SET " << Columns(setting) << " WHERE " << Sql{key<T>()} << " = "
         << setting.getValueInt(T::_ID);
  // An owner that is named is a condition.
  if constexpr (std::is_same_v<T, AlarmEmail>)
    if (setting.isSet(AlarmEmail::_ALM_ID))
      update << " AND ALMUID = " << setting.getValueInt(AlarmEmail::_ALM_ID);
  return transaction.finish(update.run() && renewCopies(connection, setting));
}

template <class T>
bool AlarmSettings<T>::remove(Connection* connection, const Ids& ids) {
  const LastErrorHelper errors;
  Statement remove(connection);
  remove << "DELETE FROM " << Sql{table<T>} << " WHERE " << Sql{key<T>()} << " IN " << ids;
  return remove.run();
}

template <class T>
std::vector<T> AlarmSettings<T>::all(Connection* connection) {
  const LastErrorHelper errors;
  std::vector<T> settings;
  Statement query(connection);
  query << "SELECT " << Sql{columns<T>} << " FROM " << Sql{table<T>} << " ORDER BY " << Sql{key<T>()};
  query.each([&](const Row& row) { settings.push_back(settingOf<T>(row)); });
  return settings;
}

template <class T>
T AlarmSettings<T>::one(Connection* connection, std::int64_t id) {
  const LastErrorHelper errors;
  Statement query(connection);
  query << "SELECT * FROM " << Sql{table<T>} << " WHERE " << Sql{key<T>()} << " = " << id;
  const std::optional<Row> row = query.first();
  return row ? settingOf<T>(*row) : T();
}

template class AlarmSettings<OutputSignal>;
template class AlarmSettings<AlarmMessage>;
template class AlarmSettings<AlarmSound>;
template class AlarmSettings<AlarmSmtp>;
template class AlarmSettings<AlarmEmail>;

}  // namespace quorvex::database
