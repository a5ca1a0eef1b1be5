// Features that overlap, contain or equal others on their sequence.

#include "discrepancy/item_text.h"
#include "discrepancy/neighbours.h"
#include "discrepancy/phrases.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "record_utils/fields/field_values.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

using Features = std::vector<FeatureIndexContext>;

// visit(i, j), i before j, for all pairs that may touch.
template <class Visit>
void each_pair(const Features& features, Visit visit) {
  const NearbyFeatures neighbours(features);
  for (size_t i = 0; i < features.size(); ++i) {
    neighbours.each_near(features[i], i + 1, [&](size_t j) { visit(i, j); });
  }
}

void add_marked(ObjectList* objects, const Features& features, const std::vector<bool>& marked) {
  for (size_t i = 0; i < features.size(); ++i) {
    if (marked[i]) objects->push_back(object_of(features[i].feature));
  }
}

// Names that many proteins share say nothing.
bool OverlappingProductNameSimilar(const char* a, const char* b) {
  if (Qel_StringHasNoText(a) || Qel_StringHasNoText(b)) {
    return Qel_StringHasNoText(a) && Qel_StringHasNoText(b);
  }
  if (contains_any_of(a, {"transposase", "integrase"}) &&
      contains_any_of(b, {"transposase", "integrase"})) {
    return true;
  }
  for (const char* name : {a, b}) {
    if (contains_any_of(name, {"hypothetical protein", "phage", "predicted protein"})) return false;
  }
  return Qel_StrICmp(a, b) == 0;
}

// Such proteins do overlap.
bool has_suppression_word(const DiscrepancyObject& coding_region) {
  const auto name = GetQualFromFeature(static_cast<SeqFeat*>(coding_region.object),
                                       {FIELD_FEATURE, FEATUREFIELD_PRODUCT, FEATDEF_CDS});
  return name && (DoesStringContainPhrase(*name, "ABC", true, true) ||
                  contains_any_of(name->c_str(), {"transposon", "transposase"}));
}

constexpr const char* kOverlapNote = "overlaps another CDS with the same product name";

}  // namespace

void AddOverlappingGeneDiscrepancies(ItemList* items, Entries entries) {
  ObjectList overlapping;
  each_sequence(entries, [&](Bioseq* sequence) {
    const Features genes = features_on(sequence, SEQFEAT_GENE, FEATDEF_GENE).list();
    std::vector<uint8_t> strands;
    for (const auto& gene : genes) strands.push_back(SeqLocStrand(gene.feature->location));
    std::vector<bool> marked(genes.size());
    each_pair(genes, [&](size_t i, size_t j) {
      if (strands[i] == strands[j] && relation(genes[i], genes[j]) != SEQLOC_COMP_NONE) {
        marked[i] = marked[j] = true;
      }
    });
    add_marked(&overlapping, genes, marked);
  });
  add_item(items, OVERLAPPING_GENES, "%d genes overlap another gene on the same strand.",
           std::move(overlapping));
}

void AddOverlappingCodingRegionDiscrepancies(ItemList* items, Entries entries) {
  ObjectList overlapping;
  each_sequence(entries, [&](Bioseq* sequence) {
    const Features features = features_on(sequence, SEQFEAT_CDREGION, FEATDEF_CDS).list();
    std::vector<bool> marked(features.size());
    each_pair(features, [&](size_t i, size_t j) {
      const FeatureIndexContext &a = features[i], &b = features[j];
      if (StrandOk(a.strand, b.strand) && OverlappingProductNameSimilar(a.label, b.label) &&
          relation(a, b) != SEQLOC_COMP_NONE) {
        marked[i] = marked[j] = true;
      }
    });
    add_marked(&overlapping, features, marked);
  });
  std::erase_if(overlapping, has_suppression_word);
  if (overlapping.empty()) return;

  ObjectList with_note, without_note;
  for (const DiscrepancyObject& one : overlapping) {
    const char* comment = static_cast<SeqFeat*>(one.object)->comment;
    const bool has_note =
        contains_any_of(comment, {"overlap", "frameshift", "frame shift", "extend"});
    (has_note ? with_note : without_note).push_back(one);
  }
  items->push_back(NewClickableItem(
      OVERLAPPING_CDS,
      "%d coding regions overlap another coding region with a similar or identical name.",
      std::move(overlapping)));
  ItemList* parts = &items->back().subcategories;
  add_item(parts, OVERLAPPING_CDS,
           "%d coding regions overlap another coding region with a similar or identical name that "
           "do not have the appropriate note text",
           std::move(without_note));
  add_item(parts, OVERLAPPING_CDS,
           "%d coding regions overlap another coding region with a similar or identical name but "
           "have the appropriate note text",
           std::move(with_note));
}

void MarkOverlappingCDSs(const ObjectList& objects, FixLog* log) {
  LogSection section(log, described("Added \"%s\" to CDS note for overlapping CDSs with similar "
                                    "product names\n",
                                    0, {kOverlapNote}));
  for (const DiscrepancyObject& one : objects) {
    auto* feature = one.type == OBJ_SEQFEAT ? static_cast<SeqFeat*>(one.object) : nullptr;
    if (!feature || feature->data.choice != SEQFEAT_CDREGION ||
        contains_any_case(feature->comment, kOverlapNote)) {
      continue;
    }
    SetStringValue(&feature->comment, kOverlapNote, ExistingText::append_semi);
    section.add("Added overlapping CDS note to " + GetDiscrepancyItemText(one));
  }
}

void AddContainedCodingRegionDiscrepancies(ItemList* items, Entries entries) {
  ObjectList contained;
  each_sequence(entries, [&](Bioseq* sequence) {
    const Features features = features_on(sequence, SEQFEAT_CDREGION, FEATDEF_CDS).list();
    std::vector<bool> listed(features.size());
    const auto list = [&](size_t place) {
      if (!listed[place]) contained.push_back(object_of(features[place].feature));
      listed[place] = true;
    };
    each_pair(features, [&](size_t i, size_t j) {
      if (!StrandOk(features[i].strand, features[j].strand)) return;
      const int32_t how = relation(features[i], features[j]);
      if (how == SEQLOC_COMP_NONE || how == SEQLOC_COMP_OVERLAP) return;
      list(i);
      list(j);
    });
  });
  add_item(items, CONTAINED_CDS,
           "%d coding regions are completely contained in another coding region.",
           std::move(contained));
}

void AddRNACDSOverlapDiscrepancies(ItemList* items, Entries entries) {
  ObjectList in_rna, around_rna, exact, same_strand, opposite_strand, overlap, all;
  each_sequence(entries, [&](Bioseq* sequence) {
    Features rnas = features_on(sequence, SEQFEAT_RNA).list();
    std::erase_if(rnas, [](const auto& rna) { return rna.subtype == FEATDEF_MRNA; });
    if (rnas.empty()) return;
    const NearbyFeatures by_place(rnas);
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_CDREGION)) {
      by_place.each_near(at, 0, [&](size_t place) {
        const FeatureIndexContext& rna = rnas[place];
        const ObjectList pair{object_of(at.feature), object_of(rna.feature)};
        switch (relation(at, rna)) {
          case SEQLOC_COMP_NONE:
            return;
          case SEQLOC_COMP_EQUAL:
            append(&exact, pair);
            break;
          case SEQLOC_COMP_A_IN_B:
            append(&in_rna, pair);
            break;
          case SEQLOC_COMP_B_IN_A:
            append(&around_rna, pair);
            break;
          default:
            append(StrandOk(at.strand, rna.strand) ? &same_strand : &opposite_strand, pair);
            append(&overlap, pair);
        }
        append(&all, pair);
      });
    }
  });
  if (all.empty()) return;
  const auto add = [](ItemList* list, const char* format, ObjectList pairs) {
    if (pairs.empty()) return;
    list->push_back(DiscrepancyForPairs(RNA_CDS_OVERLAP, format, std::move(pairs)));
  };
  add(items, "%d coding regions overlap RNA features", std::move(all));
  ItemList* parts = &items->back().subcategories;
  add(parts, "%d coding region locations exactly match an RNA location", std::move(exact));
  add(parts, "%d coding regions are completely contained in RNAs", std::move(in_rna));
  add(parts, "%d coding regions completely contain RNAs", std::move(around_rna));
  if (overlap.empty()) return;
  add(parts, "%d coding regions overlap RNAs (no containment)", std::move(overlap));
  parts = &parts->back().subcategories;
  add(parts, "%d coding regions overlap RNAs on the same strand (no containment)",
      std::move(same_strand));
  add(parts, "%d coding regions overlap RNAs on the opposite strand (no containment)",
      std::move(opposite_strand));
}

void FindCDSOverlappingtRNAs(ItemList* items, Entries entries) {
  ItemList on_sequences;
  each_sequence(entries, [&](Bioseq* sequence) {
    const Features rnas = features_on(sequence, SEQFEAT_RNA, FEATDEF_TRNA).list();
    const NearbyFeatures by_place(rnas);
    ItemList coding_regions;
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_CDREGION, FEATDEF_CDS)) {
      ObjectList objects{object_of(at.feature)};
      by_place.each_near(at, 0, [&](size_t place) {
        const FeatureIndexContext& rna = rnas[place];
        if (StrandOk(at.strand, rna.strand) && relation(rna, at) != SEQLOC_COMP_NONE) {
          objects.push_back(object_of(rna.feature));
        }
      });
      if (objects.size() == 1) continue;
      add_item(&coding_regions, CDS_TRNA_OVERLAP, "Coding region overlaps tRNAs",
               std::move(objects));
    }
    if (coding_regions.empty()) return;
    const auto count = int64_t(coding_regions.size());
    on_sequences.push_back(parent_item(CDS_TRNA_OVERLAP, "", std::move(coding_regions)));
    on_sequences.back().description = described("%d coding regions have overlapping tRNAs", count);
  });
  if (on_sequences.empty()) return;
  const auto count = int64_t(on_sequences.size());
  items->push_back(parent_item(CDS_TRNA_OVERLAP, "", std::move(on_sequences)));
  items->back().description = described("%d Bioseqs have coding regions that overlap tRNAs", count);
}

void FindFeaturesOverlappingSrcFeatures(ItemList* items, Entries entries) {
  each_sequence(entries, [&](Bioseq* sequence) {
    const Features sources = features_on(sequence, 0, FEATDEF_BIOSRC).list();
    if (sources.empty()) return;
    const Features features = features_on(sequence).list();
    const NearbyFeatures by_place(features);
    for (const FeatureIndexContext& source : sources) {
      ObjectList objects;
      by_place.each_near(source, 0, [&](size_t place) {
        const int32_t how = relation(features[place], source);
        if (how == SEQLOC_COMP_B_IN_A || how == SEQLOC_COMP_OVERLAP) {
          objects.push_back(object_of(features[place].feature));
        }
      });
      if (objects.empty()) continue;
      const std::string text =
          described("%d features overlap a source feature", int64_t(objects.size()));
      objects.insert(objects.begin(), object_of(source.feature));
      add_item(items, DISC_FEAT_OVERLAP_SRCFEAT, text, std::move(objects));
    }
  });
}

}  // namespace quorl
