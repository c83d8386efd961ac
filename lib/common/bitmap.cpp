#include "common/bitmap.h"

#include <climits>
#include <cstdint>

namespace quorvex {
namespace {

constexpr int headerSize = 14 + 40 + 256 * 4;

std::int64_t rowSize(int width) {
  return (static_cast<std::int64_t>(width) + 3) / 4 * 4;
}

void append(std::string& file, int size, std::uint32_t value) {  // little-endian
  for (; size > 0; --size, value >>= 8) file += static_cast<char>(value);
}

}  // namespace

int getBmpSize(int width, int height) {
  if (width < 1 || height < 1) return 0;
  const std::int64_t size = height * rowSize(width) + headerSize;
  return size > INT_MAX ? 0 : static_cast<int>(size);
}

std::string saveBmpToBuffer(std::string_view grey, int width, int height) {
  const int size = getBmpSize(width, height);
  if (size == 0 || grey.size() != static_cast<std::size_t>(width) * height) return "";
  const auto padded = static_cast<std::uint32_t>(rowSize(width));

  std::string file = "BM";
  file.reserve(size);
  append(file, 4, size);
  append(file, 4, 0);
  append(file, 4, headerSize);
  append(file, 4, 40);      // size of the information header
  append(file, 4, padded);  // viewers of these files expect the padded width
  append(file, 4, height);
  append(file, 2, 1);  // planes
  append(file, 2, 8);  // bits per pixel
  append(file, 4, 0);  // no compression
  append(file, 4, static_cast<std::uint32_t>(grey.size()));
  file.append(16, '\0');  // resolutions and colour counts
  for (std::uint32_t level = 0; level < 256; ++level) append(file, 4, level * 0x010101 | 0x01000000);
  for (int row = height - 1; row >= 0; --row)
    file.append(grey.substr(static_cast<std::size_t>(row) * width, width)).append(padded - width, '\x01');
  return file;
}

}  // namespace quorvex
