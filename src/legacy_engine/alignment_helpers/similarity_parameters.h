// Default parameters of a similarity search, for callers with an aligner of their own.
#pragma once

#include <array>
#include <cstdint>

namespace quorl {

struct SimPam {
  std::array<int32_t, 8> values;
};
struct PSimPam {
  std::array<double, 5> scores;
  std::array<int32_t, 2> modes;
};

// How whole numbers stand for tenths.
constexpr int32_t get_sim_num(double value) { return static_cast<int32_t>(value * 10); }

// False for no record.
bool DefaultSimPam(SimPam* parameters);
bool DefaultPSimPam(PSimPam* parameters);

}  // namespace quorl
