#pragma once

namespace quorvex::webservice {

// The program-wide result codes: REST replies, service tasks and database errors all carry them.
class WebResponseCode {
 public:
  static const char* message(int code);  // "not defined" for a code without a row
  static int httpStatus(int code);
};

}  // namespace quorvex::webservice
