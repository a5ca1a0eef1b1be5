// The most that gapped extensions of nucleotides can score, for some hits side by side, at a tenth
// of what it costs to extend them. In a short subject nearly every word match is worth a gapped
// extension, and of a thousand hardly one reaches its cutoff.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "search_core/lookup/packed_bases.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// Where an extension begins, between two letters of each sequence.
struct ExtensionStart {
  const uint8_t* query;  // one base a byte
  int32_t query_length;
  int32_t query_offset;  // of the letter to the right
  int32_t subject_offset;
};

class GappedLimits {
 public:
  static constexpr size_t kMost = 4;              // extensions at a time
  static constexpr int32_t kUnknown = INT32_MAX;  // the limit of those that may go on for long
  using Limits = std::array<int32_t, kMost>;

  // The costs and the drop-off are those of the X-drop aligner.
  GappedLimits(ScoreRows matrix, int32_t gap_first, int32_t gap_next, int32_t x_dropoff);

  // Whether there is one score for all matches and one for all mismatches, and small numbers hold
  // all others.
  bool has_limits() const { return has_limits_; }
  Limits operator()(const PackedBases& subject, std::span<const ExtensionStart> starts) const;

 private:
  struct Costs {
    int8_t match, mismatch;
    int8_t gap_open, gap_next;
    int8_t lowest;  // score that an alignment goes on with
    int8_t dropped;
  };
  struct Halves;
  template <class Register>
  static void align(const Costs& costs, Halves* halves, size_t first);
  static void align_avx2(const Costs& costs, Halves* halves, size_t count);
  static void align_avx512(const Costs& costs, Halves* halves);

  Costs costs_{};
  bool has_limits_ = false;
};

}  // namespace quorl
