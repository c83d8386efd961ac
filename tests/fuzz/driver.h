#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// Each target defines both, the first one in the form that fuzzers know.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);
std::vector<std::string> soundInputs();
