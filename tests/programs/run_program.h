// Tests of built programs, which are run as their users run them: a line for the shell, in an empty
// directory, with the programs on the search path.
#pragma once

#include <sys/wait.h>

#include <cstdlib>
#include <sstream>
#include <string>

#include "tests/test_directory.h"

namespace quorl {

struct Outcome {
  int status;  // exit status, -1 when a signal ended the program
  std::string out, err;
};

class ProgramTest : public InTestDirectory {
 protected:
  ProgramTest() {
    const char* path = std::getenv("PATH");
    setenv("PATH", (std::string(QUORL_PROGRAM_DIR) + ":" + (path ? path : "")).c_str(), 1);
  }

  // Standard input is empty unless the line says otherwise.
  static Outcome run(const std::string& line) {
    const int result = std::system(("(" + line + ") >.out 2>.err </dev/null").c_str());
    return {WIFEXITED(result) ? WEXITSTATUS(result) : -1, read(".out"), read(".err")};
  }

  // The lines of a tabular report that have an E value below the limit.
  static std::string lines_within(const std::string& report, double limit) {
    constexpr int kEvalueColumn = 10;
    std::istringstream lines(report);
    std::string within;
    for (std::string line; std::getline(lines, line);) {
      size_t evalue = 0;
      for (int i = 0; i < kEvalueColumn; ++i) evalue = line.find('\t', evalue) + 1;
      if (std::stod(line.substr(evalue)) < limit) within += line + "\n";
    }
    return within;
  }
};

}  // namespace quorl
