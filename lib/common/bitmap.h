#pragma once

#include <string>
#include <string_view>

namespace quorvex {

// The size of an 8-bit grey BMP file; 0 for an image that none can hold.
int getBmpSize(int width, int height);

// The BMP file of an image of one byte per pixel, top row first; empty when its size is not width x height.
std::string saveBmpToBuffer(std::string_view grey, int width, int height);

}  // namespace quorvex
