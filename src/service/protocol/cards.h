#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The card type in the JSON of a terminal's type byte.
constexpr int WIEGAND_CARD = 1;
int cardTypeId(std::uint8_t type);

// Card numbers: decimal in JSON, 32 bytes with the highest first on the wire. Text that is no number gives
// zero bytes, a number of more than 256 bits its lowest ones.
std::string stringToCardId(const std::string& number);
std::string cardIdToString(std::string_view cardId);
