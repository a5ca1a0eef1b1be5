#include "legacy_engine/results/identities.h"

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
