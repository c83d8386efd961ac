// TARGET SECONDS    feeds the target with damaged inputs for that time
// TARGET FILE       feeds it with this one
//
// The input that it does not survive is then in the file TARGET.input.

#include "fuzz/driver.h"

#include <boost/log/core.hpp>
#include <chrono>
#include <csignal>
#include <fstream>
#include <iostream>
#include <random>

#include "common/logger.h"

namespace {

class Damage {
 public:
  explicit Damage(unsigned seed) : random_(seed) {}

  std::string input(const std::vector<std::string>& sound) {
    std::string bytes = sound[below(sound.size())];
    if (below(4) == 0) bytes += sound[below(sound.size())];
    for (std::size_t times = 1 + below(8); times > 0; --times) change(bytes);
    return bytes;
  }

 private:
  std::size_t below(std::size_t limit) {
    return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random_);
  }

  void change(std::string& bytes) {
    if (bytes.empty()) return;
    const std::size_t at = below(bytes.size());
    const std::size_t size = 1 + below(std::min<std::size_t>(bytes.size() - at, 64));
    switch (below(6)) {
      case 0:
        bytes[at] ^= static_cast<char>(1 << below(8));
        break;
      case 1:
        bytes[at] = static_cast<char>(below(256));
        break;
      case 2:  // the ends of what a field can hold
        bytes.replace(at, std::min<std::size_t>(4, bytes.size() - at),
                      std::string("\0\0\0\0\1\0\0\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x7F", 16), 4 * below(4),
                      std::min<std::size_t>(4, bytes.size() - at));
        break;
      case 3:
        bytes.erase(at, size);
        break;
      case 4:
        bytes.insert(below(bytes.size()), bytes.substr(at, size));
        break;
      case 5:
        bytes.resize(at);
        break;
    }
  }

  std::mt19937 random_;
};

const char* program = "";
std::string input;  // at work

void saveInput() {
  std::ofstream(std::string(program) + ".input", std::ios::binary) << input;
}

void run(const std::string& bytes) {
  input = bytes;
  LLVMFuzzerTestOneInput(reinterpret_cast<const std::uint8_t*>(input.data()), input.size());
}

}  // namespace

// Only there when built with a sanitizer.
extern "C" void __sanitizer_set_death_callback(void (*callback)()) __attribute__((weak));

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  program = argv[0];
  if (__sanitizer_set_death_callback) __sanitizer_set_death_callback(saveInput);
  for (const int signal : {SIGABRT, __sanitizer_set_death_callback ? SIGABRT : SIGSEGV})
    std::signal(signal, [](int) {
      saveInput();
      std::_Exit(1);
    });
  log(Trace, "DBG") << "";                              // sets up the log,
  boost::log::core::get()->set_logging_enabled(false);  // which would have a line for each damage
  const std::vector<std::string> sound = soundInputs();
  for (const std::string& each : sound) run(each);

  if (std::ifstream file(argv[1], std::ios::binary); file) {
    run({std::istreambuf_iterator<char>(file), {}});
    return 0;
  }
  Damage damage(std::random_device{}());
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(std::stoi(argv[1]));
  long count = 0;
  for (; std::chrono::steady_clock::now() < end; ++count) run(damage.input(sound));
  std::cout << count << " inputs\n";
}
