#pragma once

#include <string>
#include <vector>

// Runs the report engine and answers with the files that it says it has made. There are none when it does not
// start, breaks off or takes longer than a browser waits; the log says so.
std::vector<std::string> run_ncreport(const std::vector<std::string>& command);
