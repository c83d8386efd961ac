#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "common/json_file.h"

// The high byte names the service that takes the command.
enum TaskCommand {
  // Device service
  TASK_UPDATE_DEVICE = 0x101,
  TASK_UDP_DISCOVER = 0x102,
  TASK_UDP_RESET = 0x103,
  TASK_UDP_GET_CONFIG = 0x104,
  TASK_UDP_SET_CONFIG = 0x105,
  TASK_TCP_DISCOVER = 0x106,
  TASK_TCP_GET_CONFIG = 0x107,
  TASK_TCP_SET_CONFIG = 0x108,
  TASK_SCAN_CARD = 0x109,
  TASK_ERASE_CARD = 0x10A,
  TASK_WRITE_CARD = 0x10B,
  TASK_SCAN_FINGERPRINT = 0x10C,
  TASK_VERIFY_FINGERPRINT = 0x10D,
  TASK_CONNECT_DEVICE = 0x10E,
  TASK_DISCONNECT_DEVICE = 0x10F,
  TASK_RESTORE_CONNECTION = 0x110,
  TASK_REGISTER_DEVICE = 0x111,
  TASK_UNREGISTER_DEVICE = 0x112,
  TASK_GET_WAITING_DEVICES = 0x113,
  TASK_DISCOVER_DEVICES = 0x114,
  TASK_DISCOVER_SLAVES = 0x115,
  TASK_GET_CONFIG = 0x116,
  TASK_SET_CONFIG = 0x117,
  TASK_SYNC_ALL = 0x118,
  TASK_SYNC_USER = 0x119,
  TASK_SYNC_ACCESS_GROUP = 0x11A,
  TASK_SYNC_USER_ACCESS_GROUP = 0x11B,
  TASK_SYNC_ACCESS_LEVEL = 0x11C,
  TASK_SYNC_DOOR = 0x11D,
  TASK_SYNC_SCHEDULE = 0x11E,
  TASK_SYNC_HOLIDAY_GROUP = 0x11F,
  TASK_SYNC_BLACKLIST = 0x120,
  TASK_UPLOAD_LOG = 0x121,
  TASK_START_LOG_MONITORING = 0x122,
  TASK_GET_DEVICE_TIME = 0x124,
  TASK_SET_DEVICE_TIME = 0x125,
  TASK_UPDATE_FIRMWARE = 0x126,
  TASK_UPDATE_RESOURCE = 0x127,
  TASK_RESET_DEVICE = 0x128,
  TASK_RESET_DEVICE_CONFIG = 0x129,
  TASK_FACTORY_RESET_DEVICE = 0x12B,
  TASK_GET_ACCESS_GROUP = 0x12C,
  TASK_GET_ACCESS_LEVEL = 0x12D,
  TASK_GET_SCHEDULE = 0x12E,
  TASK_GET_HOLIDAY_GROUP = 0x12F,
  TASK_GET_DOOR = 0x131,
  TASK_GET_ALL = 0x132,
  TASK_DELETE_ACCESS_GROUP = 0x133,
  TASK_DELETE_ACCESS_LEVEL = 0x134,
  TASK_DELETE_SCHEDULE = 0x135,
  TASK_DELETE_HOLIDAY_GROUP = 0x136,
  TASK_DELETE_DOOR = 0x138,
  TASK_DELETE_ALL = 0x139,
  TASK_GET_DOOR_STATUS = 0x13A,
  TASK_SET_DOOR = 0x13C,
  TASK_OPEN_DOOR = 0x13D,
  TASK_LOCK_DOOR = 0x13E,
  TASK_UNLOCK_DOOR = 0x13F,
  TASK_CLEAR_DOOR_ALARM = 0x140,
  TASK_CLEAR_APB = 0x141,
  TASK_GET_DEVICE_USERS = 0x142,
  TASK_DELETE_DEVICE_USERS = 0x143,
  TASK_IMPORT_USERS_FROM_DEVICE = 0x144,
  TASK_EXPORT_USERS_TO_DEVICE = 0x145,
  TASK_KEEP_ALIVE = 0x146,
  TASK_SET_FIRE_ALARM = 0x147,
  TASK_RUN_ACTION = 0x148,
  TASK_FINGERPRINT_FORMAT_CHANGED = 0x149,
  TASK_REFRESH_DEVICE_STATUS = 0x14A,

  // WebSocket service
  TASK_NOTIFY_ALERT = 0x201,
  TASK_NOTIFY_TRIGGER_ACTION = 0x202,
  TASK_NOTIFY_EVENT = 0x203,
  TASK_NOTIFY_DEVICE_STATUS = 0x204,
  TASK_BROADCAST = 0x205,
  TASK_START_MONITORING = 0x206,
  TASK_STOP_MONITORING = 0x207,
  TASK_PENDING_RESPONSE = 0x208,

  // System service
  TASK_BACKUP_DB = 0x402,
  TASK_CHECK_UPDATE = 0x403,
  TASK_CHECK_AUTO_UPDATE = 0x404,
  TASK_START_UPDATE = 0x405,
  TASK_ACCEPT_UPDATE = 0x406,
  TASK_EXECUTE_TRIGGER_ACTION = 0x407,
  TASK_ENCRYPT_DB = 0x409,
  TASK_IMPORT_USERS_FROM_CSV = 0x40A,
  TASK_EXPORT_USERS_TO_CSV = 0x40B,
  TASK_GENERATE_REPORT = 0x40C,
};

// Those that send terminals what they lack.
constexpr bool isSynchronisation(int command) {
  return command >= TASK_SYNC_ALL && command <= TASK_SYNC_BLACKLIST;
}

// The rows that a diagnosis has of what terminals should hold, and of what they hold. Every ten entries
// inside a row count as one row more.
constexpr std::size_t mostCompared = 2000;
std::size_t countCompared(const quorvex::ptree& rows);
// Leaves out the last rows when there is no room for them, and returns the room that is left.
std::size_t fitCompared(quorvex::ptree& rows, std::size_t room);

class ServiceTask;
using ServiceTaskPtr = std::shared_ptr<ServiceTask>;

// The unit of work between services. One thread at a time works on it: the requester's until it posts the
// task, then the other service's until it posts the answer.
class ServiceTask {
 public:
  explicit ServiceTask(int command = 0);
  static ServiceTaskPtr createTask(int command, quorvex::ptree parameter = {});

  int sequence() const { return sequence_; }  // unique in this process
  int command() const { return command_; }
  int requester() const { return requester_; }  // the service that the answer goes to; 0: nobody wants one
  int responder() const { return responder_; }
  bool sync() const { return sync_; }  // the requester waits
  int responseCode() const { return responseCode_; }
  const quorvex::ptree& parameter() const { return parameter_; }
  const quorvex::ptree& result() const { return result_; }

  void setRequester(int service) { requester_ = service; }
  void setResponder(int service) { responder_ = service; }
  void setSync(bool sync) { sync_ = sync; }
  void setResponseCode(int code) { responseCode_ = code; }
  void setParameter(quorvex::ptree&& tree) { parameter_.swap(tree); }
  void setResult(quorvex::ptree tree) {
    result_.swap(tree);
    usersOf_.clear();
    doors_.clear();
  }

  // Puts the tree's objects into the result, in place of what is there under their keys. Plain values are
  // left out.
  void addResult(const quorvex::ptree& tree);
  // The same for what a terminal answered to a command of its protocol: each answer is kept beside the
  // earlier ones, in "ACInfoInDevice" under the name of its kind. The users of a terminal come in pieces,
  // which join.
  void addResult(std::uint16_t terminalCommand, std::uint32_t device, const quorvex::ptree& tree);
  std::size_t dropUsers();  // of all terminals; returns as how many rows they counted
  void appendResult(const std::string& path, const quorvex::ptree& rows);  // to the list there
  // Puts them into "DoorStatusCollection", in the order of the doors' ids. Of each door the latest stays.
  void addDoorStatuses(const quorvex::ptree& rows);
  // Appends the tree's "rows" to those under the key. "total" becomes the given one, or without it their
  // number.
  void addResultRows(const std::string& key, const quorvex::ptree& tree, int total);

  std::string str() const;  // one line for the log

 private:
  const int sequence_;
  const int command_;
  int requester_ = 0;
  int responder_ = 0;
  int responseCode_ = 0;
  bool sync_ = false;
  quorvex::ptree parameter_;
  quorvex::ptree result_;
  std::map<std::uint32_t, quorvex::ptree*> usersOf_;         // each terminal's rows in "ACInfoInDevice"
  std::map<std::uint32_t, quorvex::ptree::iterator> doors_;  // each door's row in "DoorStatusCollection"
};
