#pragma once

#include <gtest/gtest.h>

#include <fstream>

#include "support/scratch.h"

// A test whose working folder is a scratch folder.
class InScratchFolder : public testing::Test {
 protected:
  InScratchFolder() { std::filesystem::current_path(folder_.path()); }
  ~InScratchFolder() override { std::filesystem::current_path(before_); }

  static void write(const std::string& file, const std::string& text) {
    std::ofstream(file, std::ios::binary) << text;
  }
  static std::string read(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }

 private:
  const std::filesystem::path before_ = std::filesystem::current_path();
  const ScratchFolder folder_;
};
