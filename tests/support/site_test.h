#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "common/configuration.h"
#include "database/connection_manager.h"
#include "support/scratch.h"

// What runs in the test's own process finds a site around itself: a working folder with settings and a new
// database.
class SiteTest : public testing::Test {
 protected:
  SiteTest() {
    std::filesystem::copy_file("data.dat", folder_ / "data.dat");
    std::filesystem::current_path(folder_.path());
    quorvex::Configuration::instance().load();
    using quorvex::database::ConnectionManager;
    ConnectionManager::get()->init(ConnectionManager::sqlite, "site.db", "");
  }
  ~SiteTest() override {
    quorvex::database::ConnectionManager::get()->clear();
    std::filesystem::current_path(before_);
  }

  static quorvex::database::Connection* connection() { return quorvex::database::connection(); }

 private:
  const std::filesystem::path before_ = std::filesystem::current_path();
  const ScratchFolder folder_;
};
