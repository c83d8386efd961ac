// A terminal to play with, beside a running server.

#include <algorithm>
#include <iostream>
#include <sstream>

#include "common/crypto/encoding.h"
#include "service/protocol/device_packet_parser.h"
#include "support/terminal_simulator.h"

namespace {

constexpr char USAGE[] =
    R"(terminal [--id N] [--connect HOST:PORT | --listen PORT] [--udp] [--max BYTES] [--log N]

It connects to a server on this machine unless told otherwise, and again whenever the link has ended. It has N events in
its log, to which it adds what happens, prints the messages that it receives, and reads:
  event CODE [USER]            something has happened, now
  reply CMD RESULT [HEX]       from now on, the answer to a command: result and payload
  silent CMD                   from now on, none
  raw HEX                      these bytes
  close                        hangs up
Codes and commands are in hexadecimal.
)";

std::string bytesOf(const std::string& hex) {
  std::string bytes;
  for (std::size_t i = 0; i + 1 < hex.size(); i += 2)
    bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  return bytes;
}

// In hexadecimal. Records are mostly zeros, so a long run of them is only counted: "0746 00*94 01".
std::string shown(std::string_view bytes) {
  std::string text;
  for (std::size_t at = 0, end; at < bytes.size(); at = end) {
    end = std::min(bytes.find_first_not_of('\0', at), bytes.size());
    if (end == at) ++end;
    const bool counted = end - at > 8;
    text += counted ? " 00*" + std::to_string(end - at) + " "
                    : quorvex::crypto::convertByteToChar(bytes.substr(at, end - at));
  }
  return text;
}

void print(const packet_ptr& message) {
  std::cout << DevicePacketParser::what(message->getUInt16(QX2_CMD)) << " " << message->str() << " "
            << shown(message->payload()) << std::endl;
}

// False for what is not understood.
bool configure(TerminalSimulator::Options& options, int argc, char** argv) {
  for (int i = 1; i < argc; ++i) {
    const std::string name = argv[i];
    if (name == "--udp") {
      options.udp = true;
      continue;
    }
    if (++i == argc) return false;
    const std::string value = argv[i];
    if (name == "--id") {
      options.id = std::stoul(value);
    } else if (name == "--max") {
      options.maxFrame = std::stoul(value);
    } else if (name == "--log") {
      for (std::uint32_t i = 1; i <= std::stoul(value); ++i)
        options.log.push_back({i, static_cast<std::uint32_t>(std::time(nullptr)), options.id, "", 0x1000, 0});
    } else if (name == "--listen") {
      options.listen = true;
      options.listenPort = std::stoi(value);
    } else if (name == "--connect") {
      options.host = value.substr(0, value.find(':'));
      options.port = std::stoi(value.substr(value.find(':') + 1));
    } else {
      return false;
    }
  }
  return true;
}

bool obey(const std::string& line, std::uint32_t id, TerminalSimulator& terminal) {
  static std::uint32_t logIndex = std::time(nullptr);  // higher than any that it had before
  std::istringstream words(line);
  std::string word, text;
  unsigned code = 0;
  int result = 0;
  words >> word >> std::hex;
  if (word == "event" && words >> code) {
    words >> text;
    terminal.event({++logIndex, static_cast<std::uint32_t>(std::time(nullptr)), id, text,
                    static_cast<std::uint16_t>(code), 0});
  } else if (word == "reply" && words >> code >> std::dec >> result) {
    words >> text;
    terminal.reply(code, result, bytesOf(text));
  } else if (word == "silent" && words >> code) {
    terminal.silent(code);
  } else if (word == "raw" && words >> text) {
    terminal.raw(bytesOf(text));
  } else if (word == "close") {
    terminal.close();
  } else {
    return false;
  }
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  try {
    TerminalSimulator::Options options;
    options.keep = false;
    options.heard = print;
    options.away = [] {
      std::cerr << "There is no link to the server. Events are kept until there is one." << std::endl;
    };
    if (!configure(options, argc, argv)) {
      std::cerr << USAGE;
      return 2;
    }
    TerminalSimulator terminal(options);
    for (std::string line; std::getline(std::cin, line);)
      if (!line.empty() && !obey(line, options.id, terminal)) std::cerr << USAGE;
  } catch (const std::exception& e) {
    std::cerr << e.what() << "\n";
    return 1;
  }
}
