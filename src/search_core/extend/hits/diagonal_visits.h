// Holds word hits against their diagonals, eight at a time.
#pragma once

#include <cstdint>

namespace quorl {

class DiagonalVisits {
 public:
  static constexpr int32_t kMost = 512;  // hits at once

  // The diagonal table, and what HitFinder::add_two_hit needs of it.
  struct Diagonals {
    int32_t* levels;        // a DiagEntry each
    int32_t offset;         // of positions
    int32_t reach, window;  // both in twice as many letters
    int32_t some_wait;      // what stands for an extension that waits
  };

  explicit DiagonalVisits(const Diagonals& diagonals) : diagonals_(diagonals) {}

  // Takes the hits in their order: their entries in the table, and their words from the first one
  // on. Those that start an extension, and later ones on the same diagonals, have to wait: returns
  // how many.
  int32_t visit_avx2(const uint16_t* entries, const uint16_t* words, int32_t count,
                     int32_t first_word);

  // Which one waits, and what its diagonal held.
  int32_t waiting(int32_t i) const { return waiting_[i]; }
  int32_t level(int32_t i) const { return levels_[waiting_[i]]; }

 private:
  static constexpr int32_t kAtOnce = 8;

  const Diagonals diagonals_;
  uint16_t waiting_[kMost + kAtOnce];
  int32_t levels_[kMost];
};

}  // namespace quorl
