#pragma once

#include <sys/types.h>

#include <string>

namespace quorvex {

// Whether it names a file in the folder that it is put behind, and nothing outside it.
bool isPlainName(const std::string& name);

// Both throw std::runtime_error with the path and the system's reason.
std::string readFile(const std::string& path);

// The file is either the old or the new one, also when the power goes. The mode is that of a new file; one that is
// there keeps its own.
void writeFile(const std::string& path, const std::string& text, mode_t mode = 0644);

}  // namespace quorvex
