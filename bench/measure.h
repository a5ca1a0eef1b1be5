// What the measuring programs share: a clock around some work, and sequences from a file.
#pragma once

#include <cctype>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

namespace quorl {

class Stopwatch {
 public:
  double seconds() const {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
  }

 private:
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

// Prints one line: how long the work took, and how many millions of units that is in a second.
template <class Work>
void timed(const char* what, double amount, const char* unit, Work work) {
  const Stopwatch watch;
  work();
  const double seconds = watch.seconds();
  std::printf("%-28s %8.3f s %10.1f %s\n", what, seconds, amount / seconds / 1e6, unit);
}

// The letters of a FASTA file, in capitals. Ends the program when there are none.
inline std::vector<std::string> read_sequences(const char* path) {
  std::vector<std::string> sequences;
  std::ifstream in(path);
  for (std::string line; std::getline(in, line);) {
    if (line.starts_with('>')) {
      sequences.emplace_back();
    } else if (!sequences.empty()) {
      for (const unsigned char c : line) sequences.back() += static_cast<char>(std::toupper(c));
    }
  }
  if (sequences.empty()) {
    std::fprintf(stderr, "no sequences in %s\n", path);
    std::exit(1);
  }
  return sequences;
}

}  // namespace quorl
