#include "database/database_exception.h"

#include "common/web_response_code.h"

namespace quorvex::database {

DatabaseException::DatabaseException(int code, const std::string& detail, int engineCode)
    : code_(code), engineCode_(engineCode), details_(webservice::WebResponseCode::message(code)) {
  if (!detail.empty()) details_ += "\r\n" + detail;
}

const char* DatabaseException::what() const noexcept {
  return webservice::WebResponseCode::message(code_);
}

}  // namespace quorvex::database
