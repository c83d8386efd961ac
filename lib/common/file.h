#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>

namespace quorvex {

// Whether it names a file in the folder that it is put behind, and nothing outside it.
bool isPlainName(const std::string& name);

// Both throw std::runtime_error with the path and the system's reason.
std::string readFile(const std::string& path);

// The file is either the old or the new one, also when the power goes. The mode is that of a new file; one
// that is there keeps its own.
void writeFile(const std::string& path, const std::string& text, mode_t mode = 0644);

// The first that no file has of the path itself and those with 2, 3 and so on behind it.
std::string freePath(const std::string& path);

// Whether the file's disk has room for that many bytes, and 50 MB besides: changes must be stored whatever
// fills it.
bool hasRoom(const std::string& path, std::uintmax_t bytes = 0);

}  // namespace quorvex
