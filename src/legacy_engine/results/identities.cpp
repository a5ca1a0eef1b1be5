#include "legacy_engine/results/identities.h"

#include "legacy_engine/extend/frameshift_align.h"

namespace quorl {

AlignedPairs QuorlHSPGetNumIdentical(const uint8_t* query, const uint8_t* subject,
                                     const GapXEditBlock& alignment) {
  AlignedPairs pairs;
  for (const GapXEditScript& run : alignment.script) {
    pairs.length += run.count;
    if (run.op_type == kPairs) {
      for (int32_t i = 0; i < run.count; ++i) pairs.identical += query[i] == subject[i];
    }
    if (run.op_type != kSecondOnly) query += run.count;
    if (run.op_type != kFirstOnly) subject += run.count;
  }
  return pairs;
}

AlignedPairs OOFQuorlHSPGetNumIdentical(const uint8_t* protein, const uint8_t* frames,
                                        const GapXEditBlock& alignment) {
  AlignedPairs pairs;
  for (const GapXEditScript& run : alignment.script) {
    switch (run.op_type) {
      case kInFrame:
        for (int32_t i = 0; i < run.count; ++i) pairs.identical += protein[i] == frames[3 * i];
        protein += run.count;
        frames += 3 * run.count;
        pairs.length += run.count;
        break;
      case kLetterGap:
        protein += run.count;
        pairs.length += run.count;
        break;
      case kCodonGap:
        frames += 3 * run.count;
        pairs.length += run.count;
        break;
      default:  // a frame shift of one or two bases
        frames += run.op_type - kInFrame;
    }
  }
  return pairs;
}

}  // namespace quorl
