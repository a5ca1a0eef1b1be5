#include "flatfile/gap_features.h"

#include <algorithm>
#include <string>

#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {

namespace {

SeqFeat* gap_feature(const SeqId* id, int32_t from, int32_t to, const std::string& length) {
  Owned<SeqFeat, SeqFeatFree> feature(SeqFeatNew());
  ImpFeat* gap = ImpFeatNew();
  gap->key = Qel_StringSave("gap");
  feature->data.choice = SEQFEAT_IMP;
  feature->data.value.pointer_value = gap;
  feature->location = SeqLocIntNew(from, to, STRAND_PLUS, id);
  feature->qual = VQQualNew();
  feature->qual->qual = Qel_StringSave("estimated_length");
  feature->qual->val = Qel_StringSave(length.c_str());
  return feature.release();
}

}  // namespace

SeqFeat* MakeGapFeats(const Bioseq& sequence, bool joints, int32_t from, int32_t to) {
  const SeqId* id = SeqIdFindBest(sequence.id, 0);
  if (!id) return nullptr;
  ListBuilder<SeqFeatFree, SeqFeat> features;
  int32_t position = 0;
  for (const DeltaSeq& piece : each(sequence_delta_parts(&sequence))) {
    if (!piece.data.pointer_value) continue;
    if (piece.choice == DELTA_LOC) {
      const int32_t part = std::max(SeqLocLen(record_of<SeqLoc>(&piece)), 0);
      if (part > sequence.length - position) break;
      position += part;
      continue;
    }
    const auto& literal = *record_of<SeqLit>(&piece);
    const int32_t length = std::max(literal.length, 0);
    if (length > sequence.length - position) break;  // the record is damaged
    const bool is_gap = IsDeltaSeqGap(&piece);
    const bool is_unknown =
        literal.fuzz && literal.fuzz->choice == FUZZ_LIM && literal.fuzz->a == LIM_UNK;
    const std::string length_text = is_unknown ? "unknown" : std::to_string(length);
    const bool is_shown = position <= to && position + length >= from;
    if (!is_shown) {
      position += length;
      continue;
    }
    if (is_gap && length > 0) {
      features.append(gap_feature(id, position, position + length - 1, length_text));
    } else if (is_gap && joints && sequence.length > 0) {
      SeqFeat* joint = gap_feature(id, std::max(position - 1, 0),
                                   std::min(position, sequence.length - 1), length_text);
      joint->comment = Qel_StringSave("Non-consecutive residues");
      features.append(joint);
    }
    position += length;
  }
  return features.release();
}

}  // namespace quorl
