// Answers of terminals through the parser: u16 command, u32 param1, then the payload.

#include "fuzz/driver.h"
#include "protocol/frames.h"

std::vector<std::string> soundInputs() {
  std::vector<std::string> inputs;
  for (const packet_ptr& frame : soundReplies())
    inputs.push_back(std::string(frame->header().substr(QX2_CMD, 6)) + std::string(frame->payload()));
  return inputs;
}

int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  if (size < 6) return 0;
  const packet_ptr frame = reply(readNumber<std::uint16_t>(bytes, 0), std::string(bytes.substr(6)),
                                 readNumber<std::uint32_t>(bytes, 2));
  if (DevicePacketParser::parsableSizeForUser(frame) > frame->payload().size()) std::abort();
  const SmallSite site;
  quorvex::ptree result;
  DevicePacketParser(site).parse(frame, result);
  return 0;
}
