#include "flatfile/gap_features.h"

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {

namespace {

GapFeature gap_feature(Bioseq* sequence, int32_t from, int32_t to, const SeqLit& literal) {
  const bool is_unknown =
      literal.fuzz && literal.fuzz->choice == FUZZ_LIM && literal.fuzz->a == LIM_UNK;
  const std::string length = is_unknown ? "unknown" : std::to_string(std::max(literal.length, 0));
  Owned<SeqFeat, SeqFeatFree> feature(SeqFeatNew());
  ImpFeat* gap = ImpFeatNew();
  gap->key = Qel_StringSave("gap");
  feature->data.choice = SEQFEAT_IMP;
  feature->data.value.pointer_value = gap;
  feature->location = SeqLocIntNew(from, to, STRAND_PLUS, SeqIdFindBest(sequence->id, 0));
  feature->qual = VQQualNew();
  feature->qual->qual = Qel_StringSave("estimated_length");
  feature->qual->val = Qel_StringSave(length.c_str());
  return {std::move(feature), sequence, {from, to}};
}

// What a stretch covers of a sequence. Over the origin of a circle its right end is the lower one.
struct Extremes {
  int32_t left = 0, right = INT32_MAX;

  Extremes(const SeqLoc* stretch, Bioseq* sequence) {
    const int32_t first = stretch ? GetOffsetInBioseq(stretch, sequence, OFFSET_LEFT_END) : -1;
    const int32_t last = stretch ? GetOffsetInBioseq(stretch, sequence, OFFSET_RIGHT_END) : -1;
    if (first != -1) left = first;
    if (last != -1) right = last;
  }
  bool touch(int32_t from, int32_t to) const {
    return left <= right ? from <= right && to >= left : from <= right || to >= left;
  }
};

}  // namespace

FeatureIndexContext GapFeature::context() const {
  FeatureIndexContext context = {};
  context.entity_id = sequence->index.entity_id;
  context.feature = feature.get();
  context.bioseq = sequence;
  context.left = ends[0];
  context.right = ends[1];
  context.strand = STRAND_PLUS;
  context.feature_type = SEQFEAT_IMP;
  context.subtype = FEATDEF_GAP;
  context.interval_count = 1;
  context.intervals = ends.data();
  return context;
}

bool GapFeature::is_told_by(const FeatureIndexContext& other) const {
  return other.subtype == FEATDEF_GAP && other.interval_count == 1 &&
         std::ranges::equal(ends, std::span(other.intervals, 2));
}

bool GapFeature::stands_before(const FeatureIndexContext& other, bool backwards) const {
  const auto [left, right] = ends;
  if (left != other.left || right != other.right) {
    return backwards ? std::pair(right, other.left) > std::pair(other.right, left)
                     : std::pair(left, other.right) < std::pair(other.left, right);
  }
  const bool holds_others = other.subtype == FEATDEF_OPERON || other.subtype == FEATDEF_GENE ||
                            other.subtype == FEATDEF_CDS || other.feature_type == SEQFEAT_RNA;
  const bool is_one_interval = other.interval_count == 1 && other.intervals[0] == left;
  return !holds_others && !(is_one_interval && other.subtype < FEATDEF_GAP);
}

std::vector<GapFeature> MakeGapFeatsBase(Bioseq* sequence, const SeqLoc* stretch, bool joints) {
  std::vector<GapFeature> gaps;
  const DeltaSeq* pieces = sequence_delta_parts(sequence);
  if (!pieces || !SeqIdFindBest(sequence->id, 0)) return gaps;
  const Extremes shown(stretch, sequence);
  int32_t position = 0;
  for (const DeltaSeq& piece : each(pieces)) {
    if (!piece.data.pointer_value) continue;
    const int32_t length = std::max(piece.choice == DELTA_LOC ? SeqLocLen(record_of<SeqLoc>(&piece))
                                                              : record_of<SeqLit>(&piece)->length,
                                    0);
    if (length > sequence->length - position) break;  // the record is damaged
    int32_t from = position, to = position + length - 1;
    position += length;
    if (!IsDeltaSeqGap(&piece)) continue;
    const bool is_joint = length == 0;
    if (is_joint) {  // the residues beside it
      from = std::max(from - 1, 0);
      to = std::min(position, sequence->length - 1);
    }
    if ((is_joint && (!joints || sequence->length == 0)) || !shown.touch(from, to)) continue;
    if (!gaps.empty() && gaps.back().ends == std::array{from, to}) continue;
    gaps.push_back(gap_feature(sequence, from, to, *record_of<SeqLit>(&piece)));
    if (is_joint) gaps.back().feature->comment = Qel_StringSave("Non-consecutive residues");
  }
  return gaps;
}

}  // namespace quorl
