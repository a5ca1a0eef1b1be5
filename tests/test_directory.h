// Tests that read and write files work in an empty directory of their own.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace quorl {

// The current directory as long as it lives; then it is removed with all that is in it.
class TestDirectory {
 public:
  TestDirectory() {
    // Tests of programs that end have a process of their own, which leaves without destructors.
    static const int at_exit = std::atexit([] { std::filesystem::remove_all(own_path()); });
    EXPECT_EQ(at_exit, 0);
    std::filesystem::create_directory(path_);
    std::filesystem::current_path(path_);
  }
  ~TestDirectory() {
    std::filesystem::current_path(old_path_);
    std::filesystem::remove_all(path_);
  }
  TestDirectory(const TestDirectory&) = delete;
  TestDirectory& operator=(const TestDirectory&) = delete;

  const std::filesystem::path& path() const { return path_; }

 private:
  static std::filesystem::path own_path() {
    return std::filesystem::temp_directory_path() / ("quorl_test." + std::to_string(getpid()));
  }

  const std::filesystem::path old_path_ = std::filesystem::current_path();
  const std::filesystem::path path_ = own_path();
};

class InTestDirectory : public ::testing::Test {
 protected:
  static void write(const std::string& path, const std::string& content) {
    std::ofstream(path, std::ios::binary) << content;
  }
  static std::string read(const std::string& path) {
    std::stringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
  }
  const TestDirectory directory_;
};

}  // namespace quorl
