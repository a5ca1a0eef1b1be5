// Coding regions that are partial although their sequence goes on: some can be extended by a base
// or two to the end or a gap, others need an exception.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <map>

#include "discrepancy/end_extension.h"
#include "discrepancy/phrases.h"
#include "discrepancy/tests/feature_ends.h"
#include "discrepancy/tests/proteins.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objects/features/feature_label.h"
#include "objmgr/bioseq_index.h"
#include "record_utils/genes.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/titles/title_upkeep.h"

namespace quorl {
namespace {

constexpr const char* kNonExtendableException = "unextendable partial coding region";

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
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_CDREGION)) {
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

// The first and the last interval of a location on one sequence; null for other forms.
std::pair<SeqInt*, SeqInt*> outer_intervals(SeqLoc* location) {
  if (!location || !SeqLocId(location)) return {};
  SeqLoc *first = location, *last = location;
  if (location->choice == SEQLOC_MIX || location->choice == SEQLOC_PACKED_INT) {
    first = last = record_of<SeqLoc>(location);
    while (last && last->next) last = last->next;
  }
  if (!first || first->choice != SEQLOC_INT || last->choice != SEQLOC_INT) return {};
  return {record_of<SeqInt>(first), record_of<SeqInt>(last)};
}

using KnownStretches = std::map<const Bioseq*, Stretches>;

// With its gene and mRNA, each by its own partial ends and by those that it shares with the
// feature, and with its product if it has one.
bool ExtendPartialsToEndOrGap(SeqFeat* feature, KnownStretches* known) {
  const auto [first, last] = outer_intervals(feature->location);
  Bioseq* sequence = first ? BioseqFind(first->id) : nullptr;
  if (!sequence) return false;
  SeqFeat* gene = feature->data.choice == SEQFEAT_GENE ? nullptr : GetGeneForFeature(feature);
  SeqFeat* mrna = FindFeatDefType(feature) == FEATDEF_MRNA
                      ? nullptr
                      : SeqMgrGetOverlappingmRNA(feature->location, nullptr);

  const FeatureEnds old_ends(sequence, feature->location);
  const Stretches& stretches = known->try_emplace(sequence, sequence).first->second;
  bool extended = ExtendPartialSeqIntToEndOrGap(first, stretches);
  if (last != first) extended |= ExtendPartialSeqIntToEndOrGap(last, stretches);
  if (!extended) return false;
  const FeatureEnds ends(sequence, feature->location);

  if (feature->data.choice == SEQFEAT_CDREGION) {
    if (!feature->data.value.pointer_value) feature->data.value.pointer_value = CdRegionNew();
    auto* region = record_of<CdRegion>(feature->data);
    const int32_t moved = std::abs(ends.five - old_ends.five);
    const int32_t before_old_codons = std::max(region->frame - 1, 0) + moved;
    if (moved > 0) region->frame = uint8_t(before_old_codons % 3 + 1);
    RetranslateOneCDS(feature, before_old_codons / 3);
  }
  for (SeqFeat* around : {gene, mrna}) {
    if (!around) continue;
    const FeatureEnds others(sequence, around->location);
    open_ends(around, ends.five != old_ends.five && others.five == old_ends.five,
              ends.three != old_ends.three && others.three == old_ends.three);
    ExtendPartialsToEndOrGap(around, known);
  }
  return true;
}

void AddNonExtendableException(SeqFeat* feature) {
  if (contains_any_case(feature->except_text, kNonExtendableException)) return;
  std::string exceptions = kNonExtendableException;
  if (Qel_StringDoesHaveText(feature->except_text)) {
    exceptions = std::string(feature->except_text) + ", " + exceptions;
  }
  Qel_MemFree(feature->except_text);
  feature->except_text = Qel_StringSave(exceptions.c_str());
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
            return (partial.left && stretches.CouldExtendLeft(at.left)) ||
                   (partial.right && stretches.CouldExtendRight(at.right));
          }));
}

void FixExtendablePartials(const ObjectList& objects, FixLog* log) {
  LogSection section(log, "Extended Partial Features\n");
  ObjectList without_protein;
  KnownStretches known;
  for (const DiscrepancyObject& one : objects) {
    if (one.type != OBJ_SEQFEAT) continue;
    auto* feature = static_cast<SeqFeat*>(one.object);
    const OwnRecord own(one);
    const std::string old_place = location_text(feature->location, true);
    const FeatureName name(feature);
    if (!ExtendPartialsToEndOrGap(feature, &known)) continue;
    if (feature->data.choice == SEQFEAT_CDREGION && !feature->product && !IsPseudo(feature)) {
      without_protein.push_back(one);
    }
    const std::string place = location_text(feature->location, true);
    section.add(name.locus_tag.empty()
                    ? described("Extended %s %s to %s\n", 0, {name.type, old_place, place})
                    : described("Extended %s (%s) from %s to %s\n", 0,
                                {name.type, name.locus_tag, old_place, place}));
  }
  add_proteins(without_protein);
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
    const OwnRecord own(one);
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
