// SEG: stretches of a sequence whose composition has low entropy (Wootton and Federhen, 1993).
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace quorl {

struct QuorlSeqLoc;

struct SegParameters {
  int32_t window;  // trigger window
  double locut;    // entropy in bits at or below which a window starts a segment
  double hicut;    // entropy up to which the segment is extended
  int32_t period;  // for seq_phase: the filter itself reads every letter
  int32_t min_high_length;
  bool overlaps;      // merge overlapping segments
  int32_t max_trim;   // longest stretch that trimming removes
  int32_t max_bogus;  // letters outside the alphabet that a window may hold and still count
};

inline constexpr SegParameters kSegProteinParameters = {12, 2.2, 2.5, 1, 0, false, 50, 2};

SegParameters* SegParametersNewAa();  // those, in a record of its own
SegParameters* SegParametersFree(SegParameters* params);
void SegParametersCheck(SegParameters* params);  // brings every value into its range

// The filters of the two engines differ in which part of overlapping segments they keep, and in the
// last digits of entropies, which decide when one lies on a cutoff.
enum class SegForm { kNewerEngine, kOlderEngine };

// The low-complexity ranges of a zorvstdaa sequence, 0-based, inclusive, shifted by `offset`.
// Defaults are used without parameters.
int16_t SeqBufferSeg(const uint8_t* sequence, int32_t length, int32_t offset, SegParameters* params,
                     QuorlSeqLoc** locs_out, SegForm form = SegForm::kNewerEngine);

struct SegSegment {
  int32_t begin, end;  // inclusive
};

// The core of the filter for any alphabet: `index` gives each byte its letter number, or
// `alphabet_size` when it is outside the alphabet. Segments come from left to right; where they may
// overlap, a later one can begin first.
std::vector<SegSegment> seg_segments(std::span<const uint8_t> sequence,
                                     std::span<const uint8_t, 256> index, int alphabet_size,
                                     const SegParameters& params, SegForm form);

// Every `period`-th letter from `phase` on, which may be of low complexity where the whole isn't.
std::vector<uint8_t> seq_phase(std::span<const uint8_t> sequence, int32_t phase, int32_t period);

}  // namespace quorl
