// Coding regions that are partial although their sequence goes on: some can be extended by a base
// or two to the end or a gap, others need an exception.
#include <algorithm>
#include <cstdint>

#include "discrepancy/phrases.h"
#include "discrepancy/tests/proteins.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objects/features/feature_label.h"
#include "objects/residue_data.h"
#include "objmgr/bioseq_index.h"
#include "record_utils/fields/field_values.h"
#include "record_utils/genes.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/titles/title_upkeep.h"

namespace quorl {
namespace {

constexpr const char* kNonExtendableException = "unextendable partial coding region";
constexpr int32_t kShort = 2;  // the residues that an end may be moved by

// How far it is from a position to the end of its stretch: the end of the sequence, or a gap.
class Stretches {
 public:
  explicit Stretches(const Bioseq* sequence) : length_(sequence->length) {
    if (sequence->repr != REPR_DELTA) return;
    int32_t position = 0;
    constexpr uint8_t kLocation = 1;
    for (const DeltaSeq& part : each(sequence_delta_parts(sequence))) {
      const int32_t length = part.choice == kLocation ? SeqLocLen(record_of<SeqLoc>(&part))
                                                      : record_of<SeqLit>(&part)->length;
      const int32_t room = INT32_MAX - position;  // damaged records may be longer
      const int32_t end = position + std::clamp(length, 0, room);
      if (IsDeltaSeqGap(&part)) gaps_.push_back({position, end});
      position = end;
    }
  }

  // -1 when there is no gap on that side; below 0 also within a gap.
  int32_t DistanceToUpstreamGap(int32_t position) const {
    const auto next = next_gap(position);
    return next == gaps_.begin() ? -1 : position - next[-1].end;
  }
  int32_t DistanceToDownstreamGap(int32_t position) const {
    const auto next = next_gap(position);
    return next == gaps_.end() ? -1 : next->start - position - 1;
  }

  // Residues to add to a left or right end; 0 for none.
  int32_t left_extension(int32_t left) const {
    const int32_t to_gap = DistanceToUpstreamGap(left);
    return is_short(to_gap) ? to_gap : is_short(left) ? left : 0;
  }
  int32_t right_extension(int32_t right) const {
    const int32_t to_gap = DistanceToDownstreamGap(right), to_end = length_ - 1 - right;
    return is_short(to_gap) ? to_gap : is_short(to_end) ? to_end : 0;
  }
  bool IsNonExtendableLeft(int32_t left) const {
    return left > kShort && !abuts(DistanceToUpstreamGap(left));
  }
  bool IsNonExtendableRight(int32_t right) const {
    return right < length_ - 1 - kShort && !abuts(DistanceToDownstreamGap(right));
  }

 private:
  struct Gap {
    int32_t start, end;  // one past the last residue
  };
  static bool is_short(int32_t distance) { return distance > 0 && distance <= kShort; }
  static bool abuts(int32_t distance) { return distance >= 0 && distance <= kShort; }
  std::vector<Gap>::const_iterator next_gap(int32_t position) const {
    return std::upper_bound(gaps_.begin(), gaps_.end(), position,
                            [](int32_t at, const Gap& gap) { return at < gap.start; });
  }
  std::vector<Gap> gaps_;
  int32_t length_;
};

struct OpenEnds {
  bool left = false, right = false;
  explicit OpenEnds(const FeatureIndexContext& at) {
    CheckSeqLocForPartial(at.feature->location, &left, &right);
    if (is_minus_strand(at.strand)) std::swap(left, right);
  }
};

// Coding regions of sequences that pass a test: bad(stretches, ends, context).
template <class TestSequence, class TestEnds>
ObjectList coding_regions_with(Entries entries, TestSequence takes, TestEnds bad) {
  ObjectList found;
  each_nucleotide(entries, [&](Bioseq* sequence) {
    if (!takes(sequence)) return;
    const Stretches stretches(sequence);
    for (const FeatureIndexContext& at : IndexedFeatures(sequence, SEQFEAT_CDREGION)) {
      if (bad(stretches, OpenEnds(at), at)) found.push_back(object_of(at.feature));
    }
  });
  return found;
}

ObjectList non_extendable(Entries entries, bool has_exception) {
  return coding_regions_with(
      entries,
      [](Bioseq* sequence) {
        return !contains_any_case(lineage_of(first_record<BioSource>(sequence, DESCR_SOURCE)),
                                  "Eukaryota");
      },
      [&](const Stretches& stretches, const OpenEnds& partial, const FeatureIndexContext& at) {
        return ((partial.left && stretches.IsNonExtendableLeft(at.left)) ||
                (partial.right && stretches.IsNonExtendableRight(at.right))) &&
               contains_any_case(at.feature->except_text, kNonExtendableException) == has_exception;
      });
}

bool ExtendPartialSeqIntToEndOrGap(SeqInt* interval, const Stretches& stretches) {
  const int32_t left = interval->if_from ? stretches.left_extension(interval->from) : 0;
  const int32_t right = interval->if_to ? stretches.right_extension(interval->to) : 0;
  interval->from -= left;
  interval->to += right;
  return left > 0 || right > 0;
}

int32_t five_prime_end(const SeqLoc* location) {
  return is_minus_strand(SeqLocStrand(location)) ? -SeqLocStop(location) : SeqLocStart(location);
}

// The first and the last interval of a location on one sequence; null for other forms.
std::pair<SeqInt*, SeqInt*> outer_intervals(SeqLoc* location) {
  if (!location || !SeqLocId(location)) return {};
  SeqLoc *first = location, *last = location;
  if (location->choice == SEQLOC_MIX) {
    first = last = record_of<SeqLoc>(location);
    while (last && last->next) last = last->next;
  }
  if (!first || first->choice != SEQLOC_INT || last->choice != SEQLOC_INT) return {};
  return {record_of<SeqInt>(first), record_of<SeqInt>(last)};
}

// With its gene and mRNA, each by its own partial ends.
bool ExtendPartialsToEndOrGap(SeqFeat* feature) {
  const auto [first, last] = outer_intervals(feature->location);
  const Bioseq* sequence = first ? BioseqFind(first->id) : nullptr;
  if (!sequence) return false;
  SeqFeat* gene = feature->data.choice == SEQFEAT_GENE ? nullptr : GetGeneForFeature(feature);
  SeqFeat* mrna = FindFeatDefType(feature) == FEATDEF_MRNA
                      ? nullptr
                      : SeqMgrGetOverlappingmRNA(feature->location, nullptr);

  const int32_t old_start = five_prime_end(feature->location);
  const Stretches stretches(sequence);
  bool extended = ExtendPartialSeqIntToEndOrGap(first, stretches);
  if (last != first) extended |= ExtendPartialSeqIntToEndOrGap(last, stretches);
  if (!extended) return false;

  if (feature->data.choice == SEQFEAT_CDREGION) {
    if (!feature->data.value.pointer_value) feature->data.value.pointer_value = CdRegionNew();
    auto* region = record_of<CdRegion>(feature->data);
    const int32_t moved = old_start - five_prime_end(feature->location);
    if (moved > 0) {
      region->frame = uint8_t((std::max(region->frame - 1, 0) + moved) % 3 + 1);
    }
    RetranslateOneCDS(feature, true, true);
  }
  if (gene) ExtendPartialsToEndOrGap(gene);
  if (mrna && mrna != gene) ExtendPartialsToEndOrGap(mrna);
  return true;
}

void AddNonExtendableException(SeqFeat* feature) {
  if (contains_any_case(feature->except_text, kNonExtendableException)) return;
  SetStringValue(&feature->except_text, kNonExtendableException, ExistingText::append_semi);
  feature->except = true;
  if (feature->data.choice != SEQFEAT_CDREGION) return;
  if (Bioseq* product = product_sequence(feature)) UpdateProteinTitle(product);
}

// "CDS (ABC_0001)"
struct FeatureName {
  std::string type, locus_tag;
  explicit FeatureName(const SeqFeat* feature) {
    const char* label = FeatDefTypeLabel(feature);
    type = label ? label : "Unknown feature type";
    const SeqFeat* gene =
        feature->data.choice == SEQFEAT_GENE ? feature : GetGeneForFeature(feature);
    const GeneRef* record = gene ? record_of<GeneRef>(gene->data) : SeqMgrGetGeneXref(feature);
    if (record && Qel_StringDoesHaveText(record->locus_tag)) locus_tag = record->locus_tag;
  }
};

}  // namespace

void FindExtendablePartials(ItemList* items, Entries entries) {
  add_item(
      items, DISC_PARTIAL_PROBLEMS,
      "%d features have partial ends that do not abut the end of the sequence or a gap, but "
      "could be extended by 3 or fewer nucleotides to do so",
      coding_regions_with(
          entries, [](const Bioseq*) { return true; },
          [](const Stretches& stretches, const OpenEnds& partial, const FeatureIndexContext& at) {
            return (partial.left && stretches.left_extension(at.left) > 0) ||
                   (partial.right && stretches.right_extension(at.right) > 0);
          }));
}

void FixExtendablePartials(const ObjectList& objects, FixLog* log) {
  LogSection section(log, "Extended Partial Features\n");
  for (const DiscrepancyObject& one : objects) {
    if (one.type != OBJ_SEQFEAT) continue;
    auto* feature = static_cast<SeqFeat*>(one.object);
    index_features_of(feature->index.entity_id);  // a new protein drops the index
    const std::string old_place = location_text(feature->location, true);
    const FeatureName name(feature);
    if (!ExtendPartialsToEndOrGap(feature)) continue;
    const std::string place = location_text(feature->location, true);
    section.add(name.locus_tag.empty()
                    ? described("Extended %s %s to %s\n", 0, {name.type, old_place, place})
                    : described("Extended %s (%s) from %s to %s\n", 0,
                                {name.type, name.locus_tag, old_place, place}));
  }
}

void FindBacterialNonExtendablePartials(ItemList* items, Entries entries) {
  add_item(items, DISC_BACTERIAL_PARTIAL_NONEXTENDABLE_PROBLEMS,
           "%d features have partial ends that do not abut the end of the sequence or a gap, and "
           "cannot be extended by 3 or fewer nucleotides to do so",
           non_extendable(entries, false));
}

void FindBacterialNonExtendablePartialsWithExceptions(ItemList* items, Entries entries) {
  add_item(items, DISC_BACTERIAL_PARTIAL_NONEXTENDABLE_EXCEPTION,
           "%d features have partial ends that do not abut the end of the sequence or a gap, and "
           "cannot be extended by 3 or fewer nucleotides to do so, but have the correct exception",
           non_extendable(entries, true));
}

void FixBacterialNonExtendablePartials(const ObjectList& objects, FixLog* log) {
  LogSection section(log, "Exceptions for extendable partials:\n");
  for (const DiscrepancyObject& one : objects) {
    if (one.type != OBJ_SEQFEAT) continue;
    auto* feature = static_cast<SeqFeat*>(one.object);
    AddNonExtendableException(feature);
    const std::string place = location_text(feature->location, true);
    const FeatureName name(feature);
    section.add(name.locus_tag.empty()
                    ? described("Added exception to %s at %s \n", 0, {name.type, place})
                    : described("Added exception to %s (%s) at %s\n", 0,
                                {name.type, name.locus_tag, place}));
  }
}

}  // namespace quorl
