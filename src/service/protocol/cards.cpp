#include "service/protocol/cards.h"

#include <boost/multiprecision/cpp_int.hpp>

#include "common/logger.h"

using boost::multiprecision::uint256_t;

int cardTypeId(std::uint8_t type) {
  switch (type) {
    case 10:
      return WIEGAND_CARD;
    case 2:
    case 3:
      return type;
    default:
      return 0;
  }
}

std::string stringToCardId(const std::string& number) {
  uint256_t value = 0;
  for (const char digit : number) {
    if (digit < '0' || digit > '9') {
      log(Error, "SYS") << "failed to convert card str: " << number << ",error=not a decimal number";
      value = 0;
      break;
    }
    value = value * 10 + (digit - '0');
  }
  std::string cardId(32, '\0');
  for (std::size_t i = cardId.size(); i-- > 0; value >>= 8) {
    cardId[i] = static_cast<char>(static_cast<unsigned>(value & 0xFF));
  }
  return cardId;
}

std::string cardIdToString(std::string_view cardId) {
  uint256_t value = 0;
  for (const char byte : cardId) value = (value << 8) | static_cast<unsigned char>(byte);
  return value.str();
}
