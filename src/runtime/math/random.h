// The system's pseudo-random numbers.
//
// Databases are written with them: without a seed every run draws the same sequence.
#pragma once

#include <cstdint>
#include <memory>

namespace quorl {

struct RandomGenerator;

void Qel_RandomSeed(uint32_t seed);
int32_t Qel_RandomNum();  // 0 to 2^31 - 1; one sequence for all threads

// As long as it lives, its thread draws what a new run draws, whatever has been drawn before. The
// common sequence stays where it is.
class OwnRandomNumbers {
 public:
  OwnRandomNumbers();
  ~OwnRandomNumbers();
  OwnRandomNumbers(const OwnRandomNumbers&) = delete;
  OwnRandomNumbers& operator=(const OwnRandomNumbers&) = delete;

 private:
  const std::unique_ptr<RandomGenerator> generator_;
  RandomGenerator* const before_;
};

}  // namespace quorl
