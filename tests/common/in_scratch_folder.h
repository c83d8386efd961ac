#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

// A test that runs in a fresh folder of its own.
class Scratch : public testing::Test {
 protected:
  Scratch() {
    std::string folder = testing::TempDir() + "quorvexXXXXXX";
    if (!mkdtemp(folder.data())) throw std::runtime_error("no scratch folder");
    std::filesystem::current_path(folder);
    folder_ = folder;
  }
  ~Scratch() override {
    std::filesystem::current_path(before_);
    std::filesystem::remove_all(folder_);
  }

  static void write(const std::string& file, const std::string& text) {
    std::ofstream(file, std::ios::binary) << text;
  }
  static std::string read(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }

 private:
  const std::filesystem::path before_ = std::filesystem::current_path();
  std::filesystem::path folder_;
};
