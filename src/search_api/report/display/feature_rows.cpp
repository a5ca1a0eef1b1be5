/*
 * Picks the features of a sequence that displays mark under its letters, and puts them in order.
 * CollectFeatureForAlignNode has the shown features of a sequence read and sorted once, keeps
 * them, and hands out copies of those that overlap the range asked for. A FeatureOrder decides by
 * subtype what is read, and usual_features makes the default one from the kind of molecule. For a
 * protein, the codons of its coding region may follow as a last row.
 */
#include "search_api/report/display/feature_rows.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "runtime/text/text.h"
#include "runtime/text/text_edit.h"
#include "search_api/report/display/annotation_marks.h"
#include "seqaccess/features/index.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/coding_data.h"
#include "seqaccess/records/map_records.h"
#include "seqaccess/residues/translate.h"

namespace quorl {

namespace {

// In bytes, with the terminating null among them, so a label has at most 31 characters.
constexpr size_t kLabelSize = 32;

char mark_of(uint8_t subtype) {
  switch (subtype) {
    case FEATDEF_GENE:
      return '+';
    case FEATDEF_CDS:
      return '$';
    case FEATDEF_MRNA:
      return '^';
    default:
      return '*';
  }
}

// Quick searches leave their hits as features, whatever their kind.
bool is_quick_search(const SeqAnnot* annot) {
  // The first two names have to match in full, whatever their case; the third is a prefix, so
  // anything may follow it.
  const char* name = annot_name(annot);
  return Qel_StringICmp(name, "powquorl") == 0 || Qel_StringICmp(name, "powerquorl") == 0 ||
         Qel_StringNCmp(name, "PB:", 3) == 0;
}

FeatNode row_feature(const FeatureIndexContext& context) {
  char label[kLabelSize] = "";
  Qel_LabelCopy(label, context.label, sizeof label);
  FeatNode feature{.label = label,
                   .mark = mark_of(context.subtype),
                   .strand = context.strand,
                   .parts = {},
                   .subtype = context.subtype,
                   .item = {context.entity_id, context.item_id, OBJ_SEQFEAT}};
  for (int32_t i = 0; i < context.interval_count; ++i) {
    // The ends are a flat list, two per interval, and may come in either order: 500 and 401 become
    // the part 401 to 500.
    const auto [from, to] = std::minmax(context.intervals[2 * i], context.intervals[2 * i + 1]);
    feature.parts.push_back({from, to});
  }
  // Without intervals the whole extent becomes one part, so that no feature is left without a
  // place to sort by.
  if (feature.parts.empty()) feature.parts.push_back({context.left, context.right});
  return feature;
}

// The bases that code for a protein, on the sequence that they come from.
FeatNode coding_bases(const SeqFeat* region, int32_t protein_length) {
  const CdRegion* data = coding_data(region);
  // The part is in positions of the protein and covers all of it, while label, strand and codons
  // come from the nucleotide. Without coding data the frame is passed as 0.
  return {
      .label = single_id_text(*SeqLocId(region->location), SEQID_TEXT_ACC_VERSION),
      .strand = SeqLocStrand(region->location),
      .parts = {{0, protein_length - 1}},
      .codons = ReadCodingRegionBases(region->location, data ? data->frame : uint8_t{0}, nullptr),
      .subtype = FEATDEF_CDS,
      .item = {region->index.entity_id, region->index.item_id, OBJ_SEQFEAT}};
}

std::vector<FeatNode> read_features(Bioseq* sequence, const FeatureOrder& order) {
  // Spares building the index when the whole entry holds no feature.
  if (!find_feature_in(top_entry_of(sequence), [](const SeqFeat&) { return true; })) return {};
  index_features_once(sequence);
  std::vector<FeatNode> features;
  FeatureIndexContext context = {};
  for (SeqFeat* at = nullptr; (at = SeqMgrGetNextFeature(sequence, at, 0, 0, &context));) {
    if (order.rank[context.subtype] == 0 && !is_quick_search(context.annot)) continue;
    features.push_back(row_feature(context));
  }
  // Sorted before the coding region is added, which therefore stays last wherever it lies.
  SortFeatNode(features, order);
  // For proteins, usual_features gives coding regions rank 0, so this row appears only with an
  // order that ranks them.
  if (!is_nucleotide(sequence->mol) && order.rank[FEATDEF_CDS] != 0) {
    const SeqFeat* region = SeqMgrGetCDSgivenProduct(sequence, nullptr);
    // coding_bases dereferences this identifier, so a location without one gives no row.
    if (region && SeqLocId(region->location)) {
      features.push_back(coding_bases(region, sequence->length));
    }
  }
  return features;
}

}  // namespace

bool alignment_are_quorl_hits(const Bioseq* sequence) {
  return std::ranges::any_of(each(sequence->annot), [](const SeqAnnot& annot) {
    // The kind and the label both have to fit, and only annotations attached to the sequence
    // itself are looked at.
    const AlignmentMark mark = get_align_annot_qual(&annot);
    return mark.kind == AlignmentMark::kSearch && mark.label.starts_with("QUORL");
  });
}

FeatureOrder usual_features(const Bioseq* query) {
  FeatureOrder order;
  if (is_nucleotide(query->mol)) {
    order.rank[FEATDEF_CDS] = order.rank[FEATDEF_IMP_CDS] = 1;
    if (alignment_are_quorl_hits(query)) {
      order.rank[FEATDEF_REPEAT_REGION] = order.rank[FEATDEF_REPEAT_UNIT] = 1;
    }
    return order;
  }
  // The reverse of the nucleotide case: everything starts out shown and exceptions are hidden.
  // Groups stay 0 in both.
  order.rank.fill(1);
  for (const uint8_t hidden : {FEATDEF_BAD, FEATDEF_ORG, FEATDEF_CDS, FEATDEF_PROT, FEATDEF_PUB,
                               FEATDEF_SOURCE, FEATDEF_NUM, FEATDEF_BIOSRC}) {
    order.rank[hidden] = 0;
  }
  return order;
}

void SortFeatNode(std::vector<FeatNode>& features, const FeatureOrder& order) {
  const auto place = [&](const FeatNode& feature) {
    return std::pair(order.group[feature.subtype], order.rank[feature.subtype]);
  };
  // The first parts that differ decide: 10-20, 60-70 comes before 10-20, 40-50. If one list is the
  // beginning of the other, the longer one leads, so 10-20, 40-50 comes before 10-20 alone. Group
  // and rank count only between equal lists, and full ties keep the order in which they were read.
  std::ranges::stable_sort(features, [&](const FeatNode& a, const FeatNode& b) {
    const auto [left, right] = std::ranges::mismatch(a.parts, b.parts);
    const bool a_ends = left == a.parts.end(), b_ends = right == b.parts.end();
    if (a_ends || b_ends) return a_ends != b_ends ? b_ends : place(a) < place(b);
    return left->from != right->from ? left->from > right->from : left->to > right->to;
  });
}

std::vector<FeatNode> FeaturesOfSequence::CollectFeatureForAlignNode(Bioseq* sequence, int32_t from,
                                                                     int32_t to,
                                                                     const FeatureOrder& order) {
  if (!sequence) return {};
  // Only the sequence is compared, not the order: later calls for the same sequence get what the
  // first call's order let in. The lock is held until another sequence is asked for, so the
  // pointer can't come to stand for a different one meanwhile.
  if (sequence != sequence_.get()) {
    sequence_.reset(BioseqLock(sequence));
    features_ = read_features(sequence, order);
  }
  std::vector<FeatNode> overlapping;
  std::ranges::copy_if(features_, std::back_inserter(overlapping), [&](const FeatNode& feature) {
    // Both ends belong to the range: a feature from 10 to 20 is kept for 20 to 50, but not for 21
    // to 50.
    return feature.from() <= to && feature.to() >= from;
  });
  return overlapping;
}

}  // namespace quorl
