#include "common/web_response_code.h"

#include <map>

namespace quorvex::webservice {
namespace {

const std::map<int, const char*>& messages() {
  static const std::map<int, const char*> table{
      {0, "Success"},
      {1, "Request is successful, but partially"},
      {2, "User has already logged in"},
      {3, "Device has confugration which server can not be parsed."},
      {4, "Synced Web Request is not respond in timeout period"},
      {10, "Login is required"},
      {11, "Session is invalid for timeout"},
      {20, "Request is forbidden because have no permission"},
      {30, "Parameter(s) is(are) not valid on URI. "},
      {101, "Failed to login for invalid username or password"},
      {102, "Request method is not allowed"},
      {103, "Request is not supported"},
      {104, "Invalid json format"},
      {105, "Invalid query parameter"},
      {106, "Impossible to update or delete predefined items."},
      {201, "User can not be found with id"},
      {202, "User who has same id alreay exists"},
      {203, "Fingerprint template duplicated with other user"},
      {204, "User group that has same name already exists"},
      {205, "Admin could not be deleted."},
      {206, "Admin could not have other permission."},
      {207, "ID could not be changed."},
      {208, "Login Id already exists."},
      {210, "User full in device."},
      {300, "Device that has same name already exists"},
      {301, "Device can not be found with id"},
      {302, "Device(s) what is(are) included in an Access Group can not enable full access."},
      {303, "The number of device operators can not be up to 10. "},
      {304, "Failed to add device."},
      {400, "Card can not be found with id"},
      {401, "Card that has same id already exists"},
      {500, "Device Group doesn't exist"},
      {600, "User Group doesn't exist."},
      {601, "Door doesn't exist."},
      {604, "Schedule doesn't exist. "},
      {605, "Access Level doesn't exist."},
      {607, "Door Group doesn't exist."},
      {650, "Access Group can not have Device(s) what is(are) set Full Access enabled."},
      {651, "The number of Access Groups can not be up to 16."},
      {652, "The name is duplicated."},
      {700, "Failed to parse json data."},
      {701, "Failed to parse json data by internal server error."},
      {800, "Failed to execute Database query."},
      {1000, "Something wrong with server"},
      {1001, "Device is not connected to quorvex"},
      {1002, "Device is connected, but not accepted"},
      {1003, "Device is not respond in timeout period"},
      {1020, "Quorvex Server is Busy, Please try later"},
      {1021, "Quorvex update version is not exist"},
      {1022, "Launcher is not respond in timeout period"},
      {1024, "Web Request can not be found with task-id"},
      {1100, "Authentication WebSocket are missing"},
      {1101, "Invalid session id"},
      {65637, "The max number of access groups is exceeded. "},
      {65638, "Invalid Parameters"},
      {65639, "Unknown Operation"},
      {65640, "Internal Error"},
      {65641, "Login ID does not exist."},
      {65642, "Password does not exist."},
      {65643, "A child user group can not have multiple parent."},
      {65645, "Device group name is duplicated."},
      {65646, "User group name is duplicated."},
      {65647, "Parent user group does not exist."},
      {65648, "Paret user group is empty."},
      {65649, "There are no one to be updated."},
      {65650, "Invalid Template"},
      {66637, "failed to make SQL query(s)."},
      {66638, "failed to execute SQL Query(s)."},
      {66639, "Failed to database server "},
      {66640, "Database configuration does not exist or invalid "},
      {66641, "Database internal error "},
      {66642, "Failed to check validation of value "},
  };
  return table;
}

}  // namespace

const char* WebResponseCode::message(int code) {
  const auto found = messages().find(code);
  return found == messages().end() ? "not defined" : found->second;
}

int WebResponseCode::httpStatus(int code) {
  if (code == 196608) return 500;  // a statement that the engine does not understand
  if (code & 0x10000) code &= 0xFFFF;
  if (code >= 1000) return 500;
  if (code >= 100) return 400;
  if (code >= 20) return 403;
  return code < 10 ? 200 : 401;
}

}  // namespace quorvex::webservice
