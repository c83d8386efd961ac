#include "common/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>

namespace quorvex {
namespace {

constexpr std::uintmax_t reserve = 50'000'000;

[[noreturn]] void fail(const std::string& what, const std::string& path) {
  throw std::runtime_error(what + " " + path + ": " + std::strerror(errno));
}

void writeAll(int file, const std::string& text, const std::string& path) {
  for (std::size_t done = 0; done < text.size();) {
    const ssize_t n = write(file, text.data() + done, text.size() - done);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) fail("cannot write", path);
    done += n;
  }
}

}  // namespace

bool isPlainName(const std::string& name) {
  static const std::string separators("/\\\0", 3);
  return !name.empty() && name != "." && name != ".." && name.find_first_of(separators) == std::string::npos;
}

std::string readFile(const std::string& path) {
  std::ifstream in(path, std::ios::binary);
  if (!in) fail("cannot read", path);
  return std::string(std::istreambuf_iterator<char>(in), {});
}

void writeFile(const std::string& path, const std::string& text, mode_t mode) {
  const std::string fresh = path + ".tmp";
  struct stat old;
  if (stat(path.c_str(), &old) == 0) mode = old.st_mode & 0777;
  unlink(fresh.c_str());  // a process may have been killed here, under another mode
  const int file = open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode);
  if (file < 0) fail("cannot write", fresh);
  try {
    writeAll(file, text, fresh);
    if (fsync(file) != 0) fail("cannot write", fresh);
  } catch (...) {
    close(file);
    unlink(fresh.c_str());
    throw;
  }
  close(file);
  if (rename(fresh.c_str(), path.c_str()) != 0) fail("cannot replace", path);

  // The new name is on the disk only once its folder is.
  const std::size_t slash = path.rfind('/');
  const std::string folder = slash == std::string::npos ? "." : path.substr(0, slash + 1);
  if (const int dir = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC); dir >= 0) {
    fsync(dir);
    close(dir);
  }
}

std::string freePath(const std::string& path) {
  std::string free = path;
  for (int next = 2; std::filesystem::exists(free); ++next) free = path + std::to_string(next);
  return free;
}

bool hasRoom(const std::string& path, std::uintmax_t bytes) {
  std::error_code unknown;  // then whatever is written will tell
  const auto folder = std::filesystem::absolute(path).parent_path();
  return std::filesystem::space(folder, unknown).available >= bytes + reserve;
}

}  // namespace quorvex
