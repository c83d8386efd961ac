#include "rest/uri_dispatcher.h"

#include <algorithm>

#include "common/logger.h"
#include "common/web_response_code.h"
#include "data/data_exception.h"
#include "database/database_exception.h"
#include "database/last_error.h"
#include "service/service_task.h"

using quorvex::database::LastError;
using quorvex::webservice::WebResponseCode;

namespace {

// The first number after a "/".
std::string idIn(const std::string& uri) {
  const char* const digits = "0123456789";
  for (std::size_t slash = uri.find('/'); slash != std::string::npos; slash = uri.find('/', slash + 1)) {
    const std::size_t end = std::min(uri.find_first_not_of(digits, slash + 1), uri.size());
    if (end > slash + 1) return uri.substr(slash + 1, end - slash - 1);
  }
  return "";
}

void fail(WebRequest& request, int code, const std::string& message) {
  request.response.setErrorCode(code);
  request.response.setErrorMessage(message);
  // A task that was attached before still runs, but its answer must not take the place of the failure.
  if (request.task) request.task->setSync(false);
}

// The reply often has no more than the code's own text. What the store had to say stands in the log.
void refuse(WebRequest& request, int code, const std::string& message, std::string reason) {
  if (reason.empty()) reason = WebResponseCode::message(code);
  const std::string& store = LastError::getInstance()->message();
  if (reason.find(store) == std::string::npos) reason += ": " + store;
  std::replace_if(
      reason.begin(), reason.end(), [](unsigned char c) { return std::iscntrl(c); }, ' ');
  log(Warning, "SYS") << request.str() << " is refused with " << code << ": " << reason;
  fail(request, code, message);
}

}  // namespace

void UriDispatcher::registerHandler(std::unique_ptr<WebRequestHandler> handler) {
  handler->assignMapper();
  handlers_.push_back(std::move(handler));
}

bool UriDispatcher::dispatch(WebRequest& request) const {
  request.id = idIn(request.uri());
  LastError::getInstance()->reset();  // a store may refuse without giving a reason
  try {
    for (const auto& handler : handlers_)
      if (handler->dispatch(request)) return true;
    return false;
  } catch (const Refusal& e) {
    refuse(request, e.code(), e.what(), e.what());
  } catch (const quorvex::data::DataException& e) {
    refuse(request, e.errorCode(), e.what(), e.what());
  } catch (const quorvex::database::DatabaseException& e) {
    refuse(request, e.errorCode(), e.what(), e.details());
  } catch (const std::exception& e) {
    log(Error, "SYS") << request.str() << ": " << e.what();
    fail(request, 1000, e.what());
  }
  return true;
}
