#pragma once

#include "common/json_file.h"
#include "database/connection.h"

namespace quorvex::database {

// The record of what operators do, which only grows. Operators are named by their user ids, even when
// they have been deleted; nothing is written for one who was never there.
class AuditHelper {
 public:
  // Log-on and log-off of one session bear the same digest of its id. The id itself is a secret.
  [[nodiscard]] static bool createLogOn(Connection* connection, const std::string& userId,
                                        const std::string& sessionId);
  [[nodiscard]] static bool createLogOff(Connection* connection, const std::string& userId,
                                         const std::string& sessionId);

  enum Change : char { Created = 'C', Updated = 'U', Deleted = 'D' };
  // What happened to things of the kind `target`. `ids` stands as it came from the browser.
  [[nodiscard]] static bool create(Connection* connection, const std::string& userId, Change change,
                                   const std::string& target, const std::string& ids);
  // The same with the request's body, whose root key is the target. The names below it are recorded too.
  [[nodiscard]] static bool create(Connection* connection, const std::string& userId, Change change,
                                   const std::string& ids, const ptree& body);
};

}  // namespace quorvex::database
