// The RNAs of organelles, RNAs of odd length or without a name, and stop codons that are completed
// after transcription.
#include <algorithm>

#include "discrepancy/item_text.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objects/features/feature_label.h"
#include "objmgr/bioseq_index.h"
#include "record_utils/fields/field_values.h"
#include "record_utils/genes.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/coding_data.h"

namespace quorl {
namespace {

bool is_organelle(Bioseq* sequence) {
  if (sequence->mol == MOL_AA) return false;
  for (const DescriptorIndexContext& at : descriptors_of(sequence, DESCR_SOURCE)) {
    const uint8_t genome = record_of<BioSource>(at.descriptor)->genome;
    if (genome == GENOME_CHLOROPLAST || genome == GENOME_MITOCHONDRION ||
        genome == GENOME_PLASTID) {
      return true;
    }
  }
  return false;
}

// How many transfer RNAs an organelle has for each amino acid.
struct ExpectedTRNA {
  const char* name;
  int count;
};
constexpr ExpectedTRNA desired_aaList[] = {
    {"Ala", 1}, {"Asx", 0}, {"Cys", 1}, {"Asp", 1}, {"Glu", 1}, {"Phe", 1}, {"Gly", 1},
    {"His", 1}, {"Ile", 1}, {"Xle", 0}, {"Lys", 1}, {"Leu", 2}, {"Met", 1}, {"Asn", 1},
    {"Pro", 1}, {"Gln", 1}, {"Arg", 1}, {"Ser", 2}, {"Thr", 1}, {"Val", 1}, {"Trp", 1},
    {"Xxx", 0}, {"Tyr", 1}, {"Glx", 0}, {"Sec", 0}, {"Pyl", 0}, {"Ter", 0},
};

void FindMissingRNAsInList(ItemList* items, Bioseq* sequence, const std::string& id,
                           const std::vector<FeatureIndexContext>& rnas) {
  const auto has = [](const FeatureIndexContext& rna, const char* name) {
    return Qel_StringStr(rna.label, name) != nullptr;
  };
  int counts[std::size(desired_aaList)] = {};
  for (const FeatureIndexContext& rna : rnas) {
    const auto* row = std::find_if(std::begin(desired_aaList), std::end(desired_aaList),
                                   [&](const ExpectedTRNA& one) { return has(rna, one.name); });
    if (row != std::end(desired_aaList)) ++counts[row - desired_aaList];
  }
  for (size_t i = 0; i < std::size(counts); ++i) {
    const auto [name, expected] = desired_aaList[i];
    if (counts[i] < expected) {
      add_item(items, COUNT_TRNAS, "Sequence %s is missing trna-%s", {object_of(sequence)},
               {id, name});
    } else if (counts[i] > expected) {
      ObjectList objects{object_of(sequence)};
      for (const FeatureIndexContext& rna : rnas) {
        if (has(rna, name)) objects.push_back(object_of(rna.feature));
      }
      add_item(items, COUNT_TRNAS, "Sequence %s has %s trna-%s features", std::move(objects),
               {id, std::to_string(counts[i]), name});
    }
  }
}

bool RnaRefMatch(const RnaRef* a, const RnaRef* b) {
  if (a->type != b->type || a->ext.choice != b->ext.choice) return false;
  switch (a->ext.choice) {
    case 0:
      return true;
    case RNAEXT_NAME:
      return Qel_StringCmp(record_of<char>(a->ext), record_of<char>(b->ext)) == 0;
    case RNAEXT_TRNA: {
      const auto *of_a = record_of<TrnaExt>(a->ext), *of_b = record_of<TrnaExt>(b->ext);
      return of_a && of_b ? of_a->aa == of_b->aa : of_a == of_b;
    }
    default:
      return false;
  }
}

void FindDupRNAsInList(ItemList* items, const std::string& id,
                       const std::vector<FeatureIndexContext>& rnas) {
  std::vector<std::vector<const FeatureIndexContext*>> groups;
  for (const FeatureIndexContext& rna : rnas) {
    const auto* record = record_of<RnaRef>(rna.feature->data);
    if (!record) continue;
    const auto group = std::find_if(groups.begin(), groups.end(), [&](const auto& one) {
      return RnaRefMatch(record_of<RnaRef>(one[0]->feature->data), record);
    });
    (group == groups.end() ? groups.emplace_back() : *group).push_back(&rna);
  }
  for (const auto& group : groups) {
    if (group.size() < 2) continue;
    ObjectList objects;
    for (const auto* rna : group) objects.push_back(object_of(rna->feature));
    const char *type = FeatDefTypeLabel(group[0]->feature), *name = group[0]->label;
    add_item(items, FIND_DUP_RRNAS, "%d %s features on %s have the same name (%s)",
             std::move(objects), {type ? type : "", id, name ? name : ""});
  }
}

// "14 tRNA features found on X" for several sequences becomes "3 sequences have 14 tRNA features".
void group_counts(ItemList* items, ItemList found) {
  constexpr std::string_view kPlace = " found on";
  heap_sort(found, SortVnpByClickableItemDescription);
  for (size_t at = 0, end; at < found.size(); at = end) {
    end = at + 1;
    const size_t length = found[at].description.find(kPlace);
    if (length == std::string::npos) {
      items->push_back(std::move(found[at]));
      continue;
    }
    const std::string what = found[at].description.substr(0, length);
    while (end < found.size() && found[end].description.starts_with(what + std::string(kPlace))) {
      ++end;
    }
    ItemList group(std::make_move_iterator(found.begin() + ptrdiff_t(at)),
                   std::make_move_iterator(found.begin() + ptrdiff_t(end)));
    ObjectList sequences;
    for (const ClickableItem& item : group) {
      if (Bioseq* sequence = sequence_of_object(OBJ_SEQFEAT, item.item_list[0].object)) {
        sequences.push_back(object_of(sequence));
      }
    }
    add_item(items, group[0].item_type, "%d sequences have %s", std::move(sequences), {what});
    items->back().subcategories = std::move(group);
  }
}

void RNACountFeaturesAndFindDups(ItemList* items, Entries entries, uint8_t subtype) {
  ItemList found;
  each_sequence(entries, [&](Bioseq* sequence) {
    if (!is_organelle(sequence)) return;
    const std::vector<FeatureIndexContext> rnas = features_on(sequence, 0, subtype).list();
    if (rnas.empty()) return;
    ObjectList objects;
    for (const FeatureIndexContext& rna : rnas) objects.push_back(object_of(rna.feature));
    const std::string id = best_id_text(sequence);
    const char* type = FeatDefTypeLabel(rnas[0].feature);
    add_item(&found, subtype == FEATDEF_TRNA ? COUNT_TRNAS : COUNT_RRNAS,
             "%d %s features found on %s", std::move(objects), {type ? type : "", id});
    if (subtype == FEATDEF_TRNA) {
      FindMissingRNAsInList(&found, sequence, id, rnas);
    } else {
      FindDupRNAsInList(&found, id, rnas);
    }
  });
  group_counts(items, std::move(found));
}

// ---- Stop codons that the mRNA's tail completes

bool is_stop_exception(const CodeBreak& one) {
  return one.aa.choice == CODEBREAK_ZORVEAA && one.aa.value.int_value == '*';
}

// One or two bases at the end of a region that doesn't consist of whole codons.
bool CodingRegionHasTranslExcept(const SeqFeat* feature) {
  const CdRegion* region = coding_data(feature);
  if (!region || !region->code_break) return false;
  const int32_t length = SeqLocLen(feature->location);
  if (length < 1 || (length - std::max(region->frame - 1, 0)) % 3 == 0) return false;
  for (const CodeBreak& one : each(region->code_break)) {
    if (!is_stop_exception(one)) continue;
    int32_t smallest = INT32_MAX, largest = -10;
    for (const SeqLoc& part : parts_of(one.loc)) {
      const int32_t start = GetOffsetInLoc(&part, feature->location, OFFSET_BIO_START);
      if (start > smallest) continue;
      smallest = start;
      largest = std::max(largest, GetOffsetInLoc(&part, feature->location, OFFSET_BIO_STOP));
      if ((largest == start || largest == start + 1) && largest == length - 1) return true;
    }
  }
  return false;
}

bool TranslTooLong(const SeqFeat* feature) {
  const CdRegion* region = coding_data(feature);
  for (const CodeBreak& one : each(region ? region->code_break : nullptr)) {
    if (is_stop_exception(one) && SeqLocLen(one.loc) > 3) return true;
  }
  return false;
}

}  // namespace

void tRNACountFeaturesAndFindDups(ItemList* items, Entries entries) {
  RNACountFeaturesAndFindDups(items, entries, FEATDEF_TRNA);
}
void rRNACountFeaturesAndFindDups(ItemList* items, Entries entries) {
  RNACountFeaturesAndFindDups(items, entries, FEATDEF_RRNA);
}

void tRNAFindBadLength(ItemList* items, Entries entries) {
  const auto may_be_longer = [](const SeqFeat* feature) {
    const auto at = indexed(feature);
    return at && (Qel_StringCmp(at->label, "Ser") == 0 || Qel_StringCmp(at->label, "Leu") == 0 ||
                  Qel_StringCmp(at->label, "Sec") == 0);
  };
  ObjectList too_short, too_long;
  each_feature(entries, [&](SeqFeat* feature) {
    if (FindFeatDefType(feature) != FEATDEF_TRNA) return;
    const int32_t length = SeqLocLen(feature->location);
    if (length < 50 && !feature->partial) too_short.push_back(object_of(feature));
    if (length > 100 || (length > 90 && !may_be_longer(feature))) {
      too_long.push_back(object_of(feature));
    }
  });
  add_item(items, FIND_BADLEN_TRNAS, "%d tRNAs are too short", std::move(too_short));
  add_item(items, FIND_BADLEN_TRNAS, "%d tRNAs are too long", std::move(too_long));
}

void FindtRNAsOnSameStrand(ItemList* items, Entries entries) {
  each_sequence(entries, [&](Bioseq* sequence) {
    if (!is_organelle(sequence)) return;
    ObjectList on_strand[2];
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_RNA, FEATDEF_TRNA)) {
      on_strand[is_minus_strand(SeqLocStrand(at.feature->location))].push_back(
          object_of(at.feature));
    }
    if (!on_strand[0].empty() && !on_strand[1].empty()) return;
    add_item(items, FIND_STRAND_TRNAS, "%d tRNAs on plus strand", std::move(on_strand[0]));
    add_item(items, FIND_STRAND_TRNAS, "%d tRNAs on minus strand", std::move(on_strand[1]));
  });
}

void FindRNAsWithoutProducts(ItemList* items, Entries entries) {
  const auto needs_product = [](const SeqFeat* feature) {
    if (feature->data.choice != SEQFEAT_RNA) return false;
    const uint8_t subtype = FindFeatDefType(feature);
    const auto begins = [&](std::string_view text) {
      return Qel_StringNICmp(feature->comment, text.data(), ptrdiff_t(text.size())) == 0;
    };
    return subtype != FEATDEF_TMRNA &&
           !(subtype == FEATDEF_OTHERRNA && (begins("contains ") || begins("may contain")));
  };
  ObjectList missing, pseudo, others;
  for (size_t i = 0; i < entries.size(); ++i) {
    const SearchScope scope(entries[i]);
    each_feature(entries.subspan(i, 1), [&](SeqFeat* feature) {
      if (!needs_product(feature)) return;
      const auto product =
          GetFieldValueForObject(OBJ_SEQFEAT, feature, {FIELD_FEATURE, FEATUREFIELD_PRODUCT});
      if (product && Qel_StringDoesHaveText(product->c_str())) return;
      missing.push_back(object_of(feature));
      (IsPseudo(feature) ? pseudo : others).push_back(object_of(feature));
    });
  }
  ItemList parts;
  add_item(&parts, RNA_NO_PRODUCT, "%d RNA features have no product and are not pseudo",
           std::move(others));
  add_item(&parts, RNA_NO_PRODUCT, "%d RNA features have no product and are pseudo",
           std::move(pseudo));
  if (parts.size() < 2) {
    append(items, std::move(parts));
    return;
  }
  add_item(items, RNA_NO_PRODUCT, "%d RNA features have no product", std::move(missing));
  items->back().subcategories = std::move(parts);
}

void FindTranslExceptNotes(ItemList* items, Entries entries) {
  constexpr const char* kNote =
      "TAA stop codon is completed by the addition of 3' A residues to the mRNA";
  for (size_t i = 0; i < entries.size(); ++i) {
    ObjectList no_note, no_exception, too_long;
    each_feature(entries.subspan(i, 1), [&](SeqFeat* feature) {
      if (feature->data.choice != SEQFEAT_CDREGION) return;
      const bool has_note = Qel_StringStr(feature->comment, kNote);
      const bool has_exception = CodingRegionHasTranslExcept(feature);
      if (has_exception && !has_note) no_note.push_back(object_of(feature));
      if (!has_exception && has_note) no_exception.push_back(object_of(feature));
      if (TranslTooLong(feature)) too_long.push_back(object_of(feature));
    });
    add_item(items, TRANSL_NO_NOTE, "%d features have a translation exception but no note",
             std::move(no_note));
    add_item(items, NOTE_NO_TRANSL, "%d features have a note but not translation exception",
             std::move(no_exception));
    add_item(items, TRANSL_TOO_LONG, "%d features have translation exceptions longer than 3 bp",
             std::move(too_long));
  }
}

}  // namespace quorl
