/*
 * Walks edit scripts run by run and counts identical pairs and columns, moving a pointer in each
 * sequence as far as the run uses up its letters. The variant for frame shifts steps three letters
 * through the interleaved frames for each pair.
 */
#include "legacy_engine/results/identities.h"

#include <utility>

#include "legacy_engine/extend/frameshift_align.h"

namespace quorl {

int32_t QgreedyGetNumIdentical(const uint8_t* query, const uint8_t* subject, int32_t length) {
  int32_t identical = 0;
  for (int32_t i = 0; i < length; ++i) identical += query[i] == subject[i];
  return identical;
}

AlignedPairs QuorlHSPGetNumIdentical(const uint8_t* query, const uint8_t* subject,
                                     const GapXEditBlock& alignment) {
  AlignedPairs pairs;
  for (const GapXEditScript& run : alignment.script) {
    pairs.length += run.count;
    if (run.op_type == kPairs) {
      pairs.identical += QgreedyGetNumIdentical(query, subject, run.count);
    }
    // A run on one sequence alone moves only that pointer, a run of pairs moves both.
    if (run.op_type != kSecondOnly) query += run.count;
    if (run.op_type != kFirstOnly) subject += run.count;
  }
  return pairs;
}

AlignedPairs OOFQuorlHSPGetNumIdentical(const uint8_t* protein, const uint8_t* frames,
                                        const GapXEditBlock& alignment) {
  constexpr int32_t kCodonLength = 3;
  AlignedPairs pairs;
  const auto add_pairs = [&](int32_t count) {
    for (int32_t i = 0; i < count; ++i, ++protein, frames += kCodonLength) {
      pairs.identical += *protein == *frames;
    }
    pairs.length += count;
  };
  // A frame shift leads to a pair. A run of pairs that follows has counted it.
  bool shifted = false;
  for (const GapXEditScript& run : alignment.script) {
    // The flag is cleared with each run. When a gap or another shift follows a shift, no run of
    // pairs has counted the pair between them, so it is counted here.
    if (std::exchange(shifted, false) && run.op_type != kInFrame) add_pairs(1);
    switch (run.op_type) {
      case kInFrame:
        add_pairs(run.count);
        break;
      case kLetterGap:
        protein += run.count;
        pairs.length += run.count;
        break;
      case kCodonGap:
        frames += kCodonLength * run.count;
        pairs.length += run.count;
        break;
      default:  // of one or two bases
        // The pair behind the shift still moves the frames by a codon: a type one above kInFrame
        // leads 1 + 3 = 4 letters on.
        frames += run.op_type - kInFrame;
        shifted = true;
    }
  }
  if (shifted) add_pairs(1);
  return pairs;
}

}  // namespace quorl
