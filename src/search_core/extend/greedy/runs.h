// How far bases match from many diagonals of a greedy search on, found for several at a time.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

#include "search_core/engine/instructions.h"

namespace quorl {

// The bases that a search has reached so far, in the order of its extension, two bits each. The
// first one of a byte has the highest bits.
class ReachedBases {
 public:
  void clear() {
    count_ = 0;
    is_plain_ = true;
  }
  // Takes the bases before `end`, and more, from eight_from(i), which has the letters of eight
  // bases with the first one in the highest byte. False when some are none of the four bases, or
  // when there are fewer than eight in all.
  template <class EightFrom>
  bool reach(int32_t end, int32_t length, const EightFrom& eight_from) {
    constexpr int32_t kAhead = 64;
    if (end = std::min(end, length); end <= count_ || !is_plain_) return is_plain_;
    if (length < 8) return is_plain_ = false;
    end = std::min(end + kAhead, length);
    bytes_.resize(std::max(bytes_.size(), static_cast<size_t>(end) / 4 + kReadBehind));
    for (; count_ < end; count_ += 8) {
      const int32_t missing = std::max(count_ + 8 - length, 0);
      const uint64_t letters = eight_from(count_ - missing) << 8 * missing;
      is_plain_ = is_plain_ && (letters & 0xFCFCFCFCFCFCFCFC) == 0;
      store(letters);
    }
    return is_plain_;
  }
  const uint8_t* bytes() const { return bytes_.data(); }

 private:
  static constexpr size_t kReadBehind = 16;

  void store(uint64_t letters) {
    letters = (letters | letters >> 6) & 0x000F000F000F000F;
    letters = (letters | letters >> 12) & 0x000000FF000000FF;
    bytes_[static_cast<size_t>(count_) / 4] = static_cast<uint8_t>(letters >> 32);
    bytes_[static_cast<size_t>(count_) / 4 + 1] = static_cast<uint8_t>(letters);
  }

  std::vector<uint8_t> bytes_;
  int32_t count_ = 0;
  bool is_plain_ = true;
};

// One row of a search without gap costs of its own.
struct GreedyStep {
  const int32_t* previous;  // offsets in the second sequence, from the row's first diagonal on; one
                            // more on either side can be read
  int32_t* offsets;         // of this row
  int32_t count;            // diagonals
  int32_t diagonal;         // the first one: what the first sequence's offset has more
  int32_t least_sum;        // of both offsets, or a path has fallen too low
  int32_t length1, length2;
  const void* pair;  // for the rest of a long run
  int32_t (*exact_run)(const void* pair, int32_t offset1, int32_t offset2);
};
// What the row's paths have reached. Diagonals count from its first one; of several equal values
// the first one's is told.
struct GreedyFront {
  int32_t first, last;   // with a path
  bool has_end;          // of a sequence
  int32_t most1, most2;  // offsets
  int32_t longest_rest;  // that a later run may match
  int32_t sum, sum_at;   // the largest one of both offsets
  int32_t run, run_at;   // the longest run of matches
};
inline constexpr int32_t kUnreachable = -2;
inline constexpr int32_t kMostAtOnce = 29;  // bases that are compared

#ifdef __x86_64__
// Both sequences must have been reached kMostAtOnce bases behind the furthest offset.
GreedyFront follow_row_avx512(const GreedyStep& step, const uint8_t* bases1, const uint8_t* bases2);
#endif

}  // namespace quorl
