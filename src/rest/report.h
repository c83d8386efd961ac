#pragma once

#include <string>

#include "rest/resource.h"

namespace rest {

// Has the rows of a list or search printed. The reply names the files, which the front web server has.
//
// {"View": {"Query": {...}, ...}} says what is wanted and how it looks. With {"Query": {...}} alone the view
// file says how, and a list may also take the parameters of its page. Without a view file there must be a
// view.
Operation reportOf(ListOperation list, const std::string& viewFile);
Operation reportOf(SearchOperation search, const std::string& viewFile = "");

}  // namespace rest
