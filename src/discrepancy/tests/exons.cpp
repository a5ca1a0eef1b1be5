// Exons and introns that don't abut, bacterial features in several pieces, and features that
// disagree with their gene on strands and partial ends.
#include <algorithm>

#include "discrepancy/item_text.h"
#include "discrepancy/neighbours.h"
#include "discrepancy/runs.h"
#include "discrepancy/tests/feature_ends.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "record_utils/genes.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// The right end belongs to the feature, so one that ends at 99 abuts one that begins at 100.
// Widening keeps the + 1 from overflowing.
bool abuts(const FeatureIndexContext& left, const FeatureIndexContext& right) {
  return int64_t{left.right} + 1 == right.left;
}

// Walks both lists once, side by side, which relies on their being ordered by left end. Without
// exons or without introns there is nothing to compare. Two exons with no intron between them are
// no conflict.
ObjectList exon_conflicts(Bioseq* sequence) {
  const auto exons = features_on(sequence, 0, FEATDEF_EXON).list();
  const auto introns = features_on(sequence, 0, FEATDEF_INTRON).list();
  ObjectList conflicts;
  if (exons.empty() || introns.empty()) return conflicts;
  const auto add = [&](const FeatureIndexContext& at) {
    conflicts.push_back(object_of(at.feature));
  };

  auto intron = introns.begin();
  // An intron ahead of the first exon has only a right neighbour, so only that side is tested. It
  // is then used up, and the loop starts with the next one.
  if (intron->left < exons[0].left) {
    if (!abuts(*intron, exons[0])) {
      add(*intron);
      add(exons[0]);
    }
    ++intron;
  }
  for (size_t i = 1; i < exons.size(); ++i) {
    const FeatureIndexContext &last = exons[i - 1], &exon = exons[i];
    // The intron iterator carries over from one exon to the next. With exons 0-99 and 200-299, an
    // intron 100-199 fits on both sides and is skipped. An intron 100-189 fits only the first, so
    // the intron and the second exon are listed.
    for (; intron != introns.end() && intron->left < exon.left; ++intron) {
      const bool fits_last = abuts(last, *intron);
      const bool fits_next = abuts(*intron, exon);
      if (fits_last && fits_next) continue;
      if (!fits_last) add(last);
      add(*intron);
      if (!fits_next) add(exon);
    }
  }
  // What is left begins no earlier than the last exon, so only its left side can be tested, and
  // only for the first such intron.
  if (intron != introns.end() && !abuts(exons.back(), *intron)) {
    add(exons.back());
    add(*intron);
  }
  // An exon that fits neither the intron before it nor the one after it was added twice.
  RemoveDuplicateItems(&conflicts);
  return conflicts;
}

// A type or subtype of 0 leaves that choice open. Ends conflict only if feature and gene stop at
// the same position and just one of them is partial there. A feature that ends inside its gene may
// therefore differ from it in partialness without being reported.
void ReportPartialConflictsForFeatureType(ItemList* pairs, Bioseq* sequence, uint8_t type,
                                          uint8_t subtype, const char* label) {
  for (const FeatureIndexContext& at : features_on(sequence, type, subtype)) {
    SeqFeat* gene = at.feature_type == SEQFEAT_GENE ? nullptr : GetGeneForFeature(at.feature);
    if (!gene) continue;
    const FeatureEnds of_feature(sequence, at.feature->location), of_gene(sequence, gene->location);
    const bool conflict5 =
        of_feature.partial5 != of_gene.partial5 && of_feature.five == of_gene.five;
    const bool conflict3 =
        of_feature.partial3 != of_gene.partial3 && of_feature.three == of_gene.three;
    if (!conflict5 && !conflict3) continue;
    add_item(pairs, DISC_GENE_PARTIAL_CONFLICT, "%s feature partialness conflicts with gene on %s",
             {object_of(at.feature), object_of(gene)},
             {label, conflict5 && conflict3 ? "both ends"
                     : conflict3            ? "3' end"
                                            : "5' end"});
  }
}

// The first part of the gene around each part of the feature decides.
bool AreIntervalStrandsOk(const SeqLoc* gene, const SeqLoc* feature) {
  // A feature part that lies in no single part of the gene is passed over and does not count as a
  // conflict. If every part is like that, the strands are accepted.
  for (const SeqLoc& part : parts_of(feature)) {
    for (const SeqLoc& around : parts_of(gene)) {
      const int32_t how = SeqLocCompare(&part, &around);
      if (how != SEQLOC_COMP_A_IN_B && how != SEQLOC_COMP_EQUAL) continue;
      if (!StrandOk(SeqLocStrand(&part), SeqLocStrand(&around))) return false;
      break;
    }
  }
  return true;
}

// Those with an exception first, by its text.
int CompareFeaturesByException(const SeqFeat* a, const SeqFeat* b) {
  // Serves both to sort and to group, so equal features end up side by side. Features without an
  // exception are all equal, whatever their text; the texts of the others are compared without
  // regard to case.
  if (a->except != b->except) return a->except ? -1 : 1;
  return a->except ? Qel_StringICmp(a->except_text, b->except_text) : 0;
}

}  // namespace

void AddJoinedFeatureDiscrepancies(ItemList* items, Entries entries) {
  std::vector<FeatureIndexContext> joined;
  ObjectList all;
  each_sequence(entries, [&](Bioseq* sequence) {
    if (IsEukaryotic(sequence)) return;
    for (const FeatureIndexContext& at : features_on(sequence)) {
      // The location may be null; 0 then matches neither of the joined forms, and the feature is
      // skipped.
      const uint8_t form = at.feature->location ? at.feature->location->choice : uint8_t{0};
      if (form != SEQLOC_PACKED_INT && form != SEQLOC_MIX) continue;
      joined.push_back(at);
      all.push_back(object_of(at.feature));
    }
  });
  if (joined.empty()) return;
  std::stable_sort(joined.begin(), joined.end(), [](const auto& a, const auto& b) {
    const int order = CompareFeaturesByException(a.feature, b.feature);
    // Position decides only within the same exception, so each exception group stays in one piece
    // for runs_of.
    return order != 0 ? order < 0 : a.left < b.left;
  });
  const auto have_same_exception = [](const auto& a, const auto& b) {
    return CompareFeaturesByException(a.feature, b.feature) == 0;
  };
  ItemList by_exception;
  for (const auto run : runs_of(joined, have_same_exception)) {
    // Any member can speak for the run, as all compare equal. If their texts differ in case, the
    // spelling of the first is shown.
    const SeqFeat* first = run[0].feature;
    const bool has_text = Qel_StringDoesHaveText(first->except_text);
    add_item(&by_exception, JOINED_FEATURES,
             !first->except ? "%d features have joined location but no exception"
             : has_text     ? "%d features have joined location but exception '%s'"
                            : "%d features have joined location but a blank exception",
             objects_in(run, [](const auto& at) { return object_of(at.feature); }),
             {has_text ? first->except_text : ""});
  }
  // The parent lists all joined features in the order of the walk, while its subcategories follow
  // the sorted order.
  items->push_back(
      NewClickableItem(JOINED_FEATURES, "%d features have joined locations.", std::move(all)));
  items->back().subcategories = std::move(by_exception);
}

void CheckIntronAndExonLocations(ItemList* items, Entries entries) {
  ItemList on_sequences;
  each_nucleotide(entries, [&](Bioseq* sequence) {
    // A sequence without conflicts gives an empty list and is meant to leave no item, which the
    // test for empty on_sequences counts on.
    add_item(&on_sequences, DISC_EXON_INTRON_CONFLICT,
             "%d introns and exons have location conflicts on %s", exon_conflicts(sequence),
             {best_id_text(sequence)});
  });
  if (on_sequences.empty()) return;
  items->push_back(parent_item(DISC_EXON_INTRON_CONFLICT,
                               "%d introns and exons are incorrectly positioned",
                               std::move(on_sequences)));
}

void ReportPartialConflicts(ItemList* items, Entries entries) {
  struct Kind {
    uint8_t type, subtype;
    const char* label;
  };
  constexpr Kind kKinds[] = {{0, FEATDEF_EXON, "exon"},         {0, FEATDEF_INTRON, "intron"},
                             {0, FEATDEF_PROMOTER, "promoter"}, {SEQFEAT_RNA, 0, "RNA"},
                             {0, FEATDEF_3UTR, "3' UTR"},       {0, FEATDEF_5UTR, "5' UTR"}};
  ItemList others, coding_regions, misc_features;
  // Kinds form the outer loop, so the pairs of one kind stay together across all sequences.
  for (const Kind& kind : kKinds) {
    each_nucleotide(entries, [&](Bioseq* sequence) {
      ReportPartialConflictsForFeatureType(&others, sequence, kind.type, kind.subtype, kind.label);
    });
  }
  each_nucleotide(entries, [&](Bioseq* sequence) {
    // Coding regions are compared only on sequences that are not eukaryotic, misc_features on all
    // nucleotides.
    if (!IsEukaryotic(sequence)) {
      ReportPartialConflictsForFeatureType(&coding_regions, sequence, 0, FEATDEF_CDS,
                                           "coding region");
    }
    ReportPartialConflictsForFeatureType(&misc_features, sequence, 0, FEATDEF_MISC_FEATURE,
                                         "misc_feature");
  });

  ItemList categories;
  const auto add_category = [&](ItemList pairs, const char* format) {
    if (pairs.empty()) return;
    // Taken before pairs is moved. The description is set afterwards from this number because each
    // pair holds two objects: three conflicts are to read as 3, not as their 6 objects.
    const auto count = int64_t(pairs.size());
    categories.push_back(parent_item(DISC_GENE_PARTIAL_CONFLICT, "", std::move(pairs)));
    categories.back().description = described(format, count);
  };
  add_category(std::move(others),
               "%d features that are not coding regions or misc_features conflict with partialness "
               "of overlapping gene");
  add_category(std::move(coding_regions),
               "%d coding region locations conflict with partialness of overlapping gene");
  add_category(std::move(misc_features),
               "%d misc_feature locations conflict with partialness of overlapping gene");
  if (categories.empty()) return;
  items->push_back(
      DiscrepancyForPairs(DISC_GENE_PARTIAL_CONFLICT,
                          "%d feature locations conflict with partialness of overlapping gene",
                          ItemListFromSubcategories(categories)));
  items->back().subcategories = std::move(categories);
}

void CheckGeneFeatureStrandConflicts(ItemList* items, Entries entries) {
  ItemList pairs;
  each_nucleotide(entries, [&](Bioseq* sequence) {
    const auto genes = features_on(sequence, SEQFEAT_GENE).list();
    if (genes.empty()) return;
    const auto features = features_on(sequence).list();
    const NearbyFeatures by_place(features);
    for (const FeatureIndexContext& gene : genes) {
      // The callback receives a position in features, so that list must stay as it was when
      // by_place was built from it.
      by_place.each_near(gene, 0, [&](size_t place) {
        const FeatureIndexContext& at = features[place];
        // Only features that share at least one end with the gene are judged. For a gene on the
        // plus strand at 100-500, a minus feature at 100-300 is a conflict, but one at 150-300 is
        // not. A gene on mixed strands has no single strand to compare, so its parts are compared
        // instead.
        if (at.feature_type == SEQFEAT_GENE || (at.left != gene.left && at.right != gene.right) ||
            (gene.mixed_strand ? AreIntervalStrandsOk(gene.feature->location, at.feature->location)
                               : StrandOk(at.strand, gene.strand))) {
          return;
        }
        add_item(&pairs, DISC_BAD_GENE_STRAND, "Gene and feature strands conflict",
                 {object_of(gene.feature), object_of(at.feature)});
      });
    }
  });
  if (pairs.empty()) return;
  items->push_back(DiscrepancyForPairs(DISC_BAD_GENE_STRAND,
                                       "%d feature locations conflict with gene location strands",
                                       ItemListFromSubcategories(pairs)));
  items->back().subcategories = std::move(pairs);
}

void CheckForRBSWithoutGene(ItemList* items, Entries entries) {
  ObjectList found;
  each_nucleotide(entries, [&](Bioseq* sequence) {
    // On a sequence without any genes every RBS would be reported, so such sequences are left out.
    if (features_on(sequence, SEQFEAT_GENE).empty()) return;
    for (const FeatureIndexContext& at : features_on(sequence, 0, FEATDEF_RBS)) {
      if (!SeqMgrGetOverlappingGene(at.feature->location, nullptr)) {
        found.push_back(object_of(at.feature));
      }
    }
  });
  add_item(items, DISC_RBS_WITHOUT_GENE, "%d RBS features do not have overlapping genes",
           std::move(found));
}

}  // namespace quorl
