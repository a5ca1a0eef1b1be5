// Tests of built programs, which are run as their users run them: a line for the shell, in an empty
// directory, with the programs on the search path.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace quorl {

struct Outcome {
  int status;  // exit status, -1 when a signal ended the program
  std::string out, err;
};

class ProgramTest : public testing::Test {
 protected:
  ProgramTest() {
    std::filesystem::create_directory(directory_);
    std::filesystem::current_path(directory_);
    const char* path = std::getenv("PATH");
    setenv("PATH", (std::string(QUORL_PROGRAM_DIR) + ":" + (path ? path : "")).c_str(), 1);
  }
  ~ProgramTest() override {
    std::filesystem::current_path(old_directory_);
    std::filesystem::remove_all(directory_);
  }

  // Standard input is empty unless the line says otherwise.
  static Outcome run(const std::string& line) {
    const int result = std::system(("(" + line + ") >.out 2>.err </dev/null").c_str());
    return {WIFEXITED(result) ? WEXITSTATUS(result) : -1, read(".out"), read(".err")};
  }
  static std::string read(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
  }
  static void write(const std::string& path, const std::string& text) {
    std::ofstream(path) << text;
  }

 private:
  std::filesystem::path old_directory_ = std::filesystem::current_path();
  std::filesystem::path directory_ =
      std::filesystem::temp_directory_path() / ("program_test." + std::to_string(getpid()));
};

}  // namespace quorl
