#include "database/last_error.h"

#include "common/logger.h"

namespace quorvex::database {

LastError* LastError::getInstance() {
  thread_local LastError error;
  return &error;
}

void LastError::reset() {
  query_.clear();
  message_.clear();
  code_ = _NO_ERROR;
}

void LastError::setError(int code, const std::string& message) {
  code_ = code;
  message_ = message;
}

void LastError::setError(int code, const std::string& message, const std::string& query) {
  setError(code, message);
  query_ = query;
}

bool LastError::refuse(const std::string& message, int code) {
  getInstance()->setError(code, message);
  return false;
}

LastErrorHelper::LastErrorHelper() : error_(*LastError::getInstance()) {
  if (error_.scopes_++ == 0) error_.reset();
}

LastErrorHelper::~LastErrorHelper() {
  if (--error_.scopes_ > 0 || error_.code_ <= 0) return;
  const bool warning = error_.code_ > 1000;
  const severity_level severity = warning ? Warning : Error;
  const char* const kind = warning ? "Warning" : "Error";
  log(severity, "SYS") << "( ..) See below. ==============================================";
  log(severity, "SYS") << error_.query_;
  log(severity, "SYS") << kind << "_code : " << error_.code_;
  log(severity, "SYS") << kind << "_message : " << error_.message_;
  log(severity, "SYS") << "===============================================================";
}

}  // namespace quorvex::database
