#include "service/launcher.h"

#include <iostream>
#include <mutex>

void tellLauncher(const std::string& line) {
  static std::mutex mutex;  // keeps lines whole
  const std::lock_guard<std::mutex> lock(mutex);
  std::cout << line + "\n" << std::flush;
}
