// Suspect words in the names of proteins and RNAs, in comments, notes and exceptions.
#include "discrepancy/phrases.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "record_utils/feature_terms.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/ec_numbers.h"

namespace quorl {
namespace {

using Buckets = std::vector<ObjectList>;  // one for each phrase

// "3 product names contain 'like'", below an item for all of them.
struct SuspectPhrases {
  DiscrepancyType type;
  const char *kind, *parent_kind;
  const char* parent_phrase;
};

void SuspectPhrase(ItemList* items, const SuspectPhrases& what, const char* phrase,
                   ObjectList objects) {
  add_item(items, what.type, "%d %ss contain '%s'", std::move(objects), {what.kind, phrase});
}

template <class Phrases, class Describe>
void report_buckets(ItemList* items, const SuspectPhrases& what, const Phrases& phrases,
                    Buckets buckets, Describe describe) {
  ItemList parts;
  for (size_t i = 0; i < buckets.size(); ++i) {
    describe(&parts, phrases[i], std::move(buckets[i]));
  }
  if (parts.empty()) return;
  ObjectList all = ItemListFromSubcategories(parts);
  add_item(items, what.type, "%d %ss contain '%s'", std::move(all),
           {what.parent_kind, what.parent_phrase});
  items->back().subcategories = std::move(parts);
}

// Puts each feature into the buckets of its phrases: fill(feature, &buckets).
template <class Fill>
void CheckForSuspectPhraseByList(ItemList* items, Entries entries, const SuspectPhrases& what,
                                 std::span<const char* const> phrases, Fill fill) {
  Buckets buckets(phrases.size());
  each_feature(entries, [&](SeqFeat* feature) { fill(feature, &buckets); });
  report_buckets(items, what, phrases, std::move(buckets),
                 [&](ItemList* parts, const char* phrase, ObjectList objects) {
                   SuspectPhrase(parts, what, phrase, std::move(objects));
                 });
}

// Into the bucket of the first phrase that the text has.
void CheckForStr(const char* text, SeqFeat* feature, Buckets* buckets,
                 std::span<const char* const> phrases) {
  for (size_t i = 0; i < phrases.size(); ++i) {
    if (!contains_any_case(text, phrases[i])) continue;
    (*buckets)[i].push_back(object_of(feature));
    return;
  }
}

// The names of proteins by a table of rules.
void check_protein_names(Entries entries, std::span<const SuspectTerm> terms, bool genome_only,
                         Buckets* buckets) {
  const auto check = [&](SeqFeat* feature) {
    const auto* protein =
        feature->data.choice == SEQFEAT_PROT ? record_of<ProtRef>(feature->data) : nullptr;
    if (!protein || !protein->name) return;
    SeqFeat* reported = nullptr;
    for (size_t i = 0; i < terms.size(); ++i) {
      for (const ValNode& name : each(protein->name)) {
        const char* text = record_of<char>(&name);
        if (!text || !terms[i].matches(terms[i].pattern, text)) continue;
        if (!reported) reported = coding_region_of(feature);
        (*buckets)[i].push_back(object_of(reported));
        break;
      }
    }
  };
  genome_only ? each_genome_feature(entries, check) : each_feature(entries, check);
}

void report_protein_names(ItemList* items, const SuspectPhrases& what,
                          std::span<const SuspectTerm> terms, Buckets buckets) {
  report_buckets(
      items, what, terms, std::move(buckets),
      [&](ItemList* parts, const SuspectTerm& term, ObjectList objects) {
        const char* format = term.matches == EndsWithPattern     ? "%d %ss end with %s"
                             : term.matches == StartsWithPattern ? "%d %ss start with %s"
                                                                 : "%d %ss contain '%s'";
        add_item(parts, what.type, format, std::move(objects), {what.kind, term.pattern});
      });
}

bool is_subtype(const SeqFeat* feature, uint8_t subtype) {
  return FindFeatDefType(feature) == subtype;
}

}  // namespace

void FindSuspectProductNames(ItemList* items, Entries entries) {
  Buckets buckets(suspect_product_terms.size());
  check_protein_names(entries, suspect_product_terms, true, &buckets);
  report_protein_names(
      items,
      {SUSPECT_PRODUCT_NAMES, "product name", "product_name", "suspect phrase or characters"},
      suspect_product_terms, std::move(buckets));
}

void FindTextInCDSProduct(ItemList* items, Entries entries) {
  Buckets buckets(cds_product_find.size());
  check_protein_names(entries, cds_product_find, false, &buckets);
  constexpr const char* kKind = "coding region product";
  report_protein_names(items, {DISC_CDS_PRODUCT_FIND, kKind, kKind, "suspect phrase or characters"},
                       cds_product_find, std::move(buckets));
}

void FindSuspectPhrases(ItemList* items, Entries entries) {
  constexpr const char* kKind = "cds comments or protein description";
  CheckForSuspectPhraseByList(items, entries, {SUSPECT_PHRASES, kKind, kKind, "suspect phrases"},
                              suspect_phrases, [](SeqFeat* feature, Buckets* buckets) {
                                const char* text = nullptr;
                                if (feature->data.choice == SEQFEAT_CDREGION) {
                                  text = feature->comment;
                                } else if (feature->data.choice == SEQFEAT_PROT) {
                                  const auto* protein = record_of<ProtRef>(feature->data);
                                  text = protein ? protein->desc : nullptr;
                                }
                                CheckForStr(text, feature, buckets, suspect_phrases);
                              });
}

void FindSuspiciousPhraseInNoteText(ItemList* items, Entries entries) {
  const auto fill = [](SeqFeat* feature, Buckets* buckets) {
    const auto check = [&](const char* text) {
      CheckForStr(text, feature, buckets, suspicious_note_phrases);
    };
    if (feature->data.choice == SEQFEAT_GENE) {
      check(feature->comment);
      if (const auto* gene = record_of<GeneRef>(feature->data)) check(gene->desc);
    } else if (feature->data.choice == SEQFEAT_CDREGION ||
               is_subtype(feature, FEATDEF_MISC_FEATURE)) {
      check(feature->comment);
    } else if (is_subtype(feature, FEATDEF_PROT)) {
      if (const auto* protein = record_of<ProtRef>(feature->data)) check(protein->desc);
    }
  };
  CheckForSuspectPhraseByList(
      items, entries, {DISC_SUSPICIOUS_NOTE_TEXT, "note text", "note text", "suspicious phrases"},
      suspicious_note_phrases, fill);
}

void FindUnknownProteinsWithECNumbers(ItemList* items, Entries entries) {
  add_item(items, EC_NUMBER_ON_UNKNOWN_PROTEIN,
           "%d protein features have an EC number and a protein name of 'unknown protein' or "
           "'hypothetical protein'",
           collect_features(entries, [](const SeqFeat* feature) {
             if (feature->data.choice != SEQFEAT_PROT) return false;
             const auto* protein = record_of<ProtRef>(feature->data);
             return protein && protein->name && protein->ec &&
                    contains_any_of(record_of<char>(protein->name),
                                    {"hypothetical protein", "unknown protein"});
           }));
}

void AddECNumberNoteDiscrepancies(ItemList* items, Entries entries) {
  const auto product_has_number = [](const SeqFeat* feature) {
    if (feature->data.choice != SEQFEAT_CDREGION || !feature->product) return false;
    Bioseq* product = product_sequence(feature);
    for (const FeatureIndexContext& at : features_on(product, SEQFEAT_PROT, FEATDEF_PROT)) {
      const auto* protein = record_of<ProtRef>(at.feature->data);
      if (!protein) return false;
      for (const ValNode& name : each(protein->name)) {
        if (LookForECnumberPattern(record_of<char>(&name))) return true;
      }
      return LookForECnumberPattern(protein->desc);
    }
    return false;
  };
  add_item(items, EC_NUMBER_NOTE, "%d features have EC numbers in notes or products.",
           collect_features(entries, [&](const SeqFeat* feature) {
             return Qel_StringDoesHaveText(feature->comment) &&
                    (LookForECnumberPattern(feature->comment) || product_has_number(feature));
           }));
}

// ---- RNAs

void CheckRNAProductsAndComments(ItemList* items, Entries entries) {
  static constexpr const char* kWords[] = {"gene", "genes"};
  constexpr const char* kKind = "RNA product_name or comment";
  CheckForSuspectPhraseByList(
      items, entries, {DISC_CHECK_RNA_PRODUCTS_AND_COMMENTS, kKind, kKind, "suspect phrase"},
      kWords, [](SeqFeat* feature, Buckets* buckets) {
        if (!is_subtype(feature, FEATDEF_TRNA) && !is_subtype(feature, FEATDEF_RRNA)) return;
        const std::string product = GetRNAProductString(feature);
        const char* comment = feature->comment ? feature->comment : "";
        for (size_t i = 0; i < std::size(kWords); ++i) {
          if (ContainsWholeWord(kWords[i], product) || ContainsWholeWord(kWords[i], comment)) {
            (*buckets)[i].push_back(object_of(feature));
          }
        }
      });
}

void FindSuspectrRNAProducts(ItemList* items, Entries entries) {
  static constexpr const char* kWords[] = {"domain", "partial"};
  constexpr const char* kKind = "rRNA product name";
  CheckForSuspectPhraseByList(items, entries,
                              {DISC_SUSPECT_RRNA_PRODUCTS, kKind, kKind, "suspect phrase"}, kWords,
                              [](SeqFeat* feature, Buckets* buckets) {
                                if (!is_subtype(feature, FEATDEF_RRNA)) return;
                                const std::string product = GetRNAProductString(feature);
                                for (size_t i = 0; i < std::size(kWords); ++i) {
                                  if (contains_any_case(product.c_str(), kWords[i])) {
                                    (*buckets)[i].push_back(object_of(feature));
                                  }
                                }
                              });
}

void FindBadMiscFeatures(ItemList* items, Entries entries) {
  static constexpr const char* kPhrases[] = {"catalytic intron"};
  constexpr const char* kKind = "misc_feature comment";
  CheckForSuspectPhraseByList(items, entries,
                              {DISC_SUSPECT_MISC_FEATURES, kKind, kKind, "suspect phrase"},
                              kPhrases, [](SeqFeat* feature, Buckets* buckets) {
                                if (!is_subtype(feature, FEATDEF_MISC_FEATURE)) return;
                                CheckForStr(feature->comment, feature, buckets, kPhrases);
                              });
}

void InternalTranscribedSpacerrRNA(ItemList* items, Entries entries) {
  add_item(items, DISC_INTERNAL_TRANSCRIBED_SPACER_RRNA,
           "%d rRNA feature products contain 'internal', 'transcribed', or 'spacer'",
           collect_features(entries, [](const SeqFeat* feature) {
             return is_subtype(feature, FEATDEF_RRNA) &&
                    contains_any_of(GetRNAProductString(feature).c_str(),
                                    {"internal", "transcribed", "spacer"});
           }));
}

void FindShortrRNAs(ItemList* items, Entries entries) {
  constexpr int32_t kLongest = 1000;
  add_item(items, DISC_SHORT_RRNA, "%d rRNA features are too short",
           collect_features(entries, [](const SeqFeat* feature) {
             return is_subtype(feature, FEATDEF_RRNA) && !feature->partial &&
                    SeqLocLen(feature->location) <= kLongest &&
                    contains_any_of(GetRNAProductString(feature).c_str(),
                                    {"16S", "18S", "23S", "28S", "small", "large"});
           }));
}

void FindCDSNewException(ItemList* items, Entries entries) {
  add_item(items, DISC_CDS_HAS_NEW_EXCEPTION, "%d coding regions have new exceptions",
           collect_features(entries, [](const SeqFeat* feature) {
             return feature->data.choice == SEQFEAT_CDREGION &&
                    contains_any_of(
                        feature->except_text,
                        {"annotated by transcript or proteomic data",
                         "heterogeneous population sequenced", "low-quality sequence region",
                         "unextendable partial coding region"});
           }));
}

}  // namespace quorl
