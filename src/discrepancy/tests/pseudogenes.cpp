// Neighbouring pseudogenes that say the same, features that are pseudo while their gene isn't, and
// introns that are too short.
#include "discrepancy/runs.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "record_utils/feature_findings.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

using Tokens = std::vector<std::string>;

// Many pseudogenes share these texts.
bool ShouldCollectPseudoGeneText(const char* text) {
  return Qel_StringDoesHaveText(text) && !Qel_StringStr(text, "hypothetical") &&
         !Qel_StringStr(text, "transposase");
}

// The pieces between separators, sorted.
Tokens MakeTokens(std::string_view text, char separator) {
  Tokens tokens;
  for (std::string_view rest = text; !rest.empty();) {
    const size_t end = std::min(rest.find(separator), rest.size());
    if (const auto token = trimmed(rest.substr(0, end)); !token.empty()) tokens.emplace_back(token);
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  heap_sort(tokens, compare_any_case);
  return tokens;
}

// What both sorted lists have, with semicolons between.
std::string FindVnpStringMatches(const Tokens& a, const Tokens& b) {
  std::string common;
  for (size_t i = 0, j = 0; i < a.size() && j < b.size();) {
    const int order = compare_any_case(a[i], b[j]);
    if (order == 0) common += (common.empty() ? "" : ";") + a[i];
    i += order <= 0;
    j += order >= 0;
  }
  return common;
}

std::string GetGeneStringMatch(const char* a, const char* b) {
  if (!ShouldCollectPseudoGeneText(a) || !ShouldCollectPseudoGeneText(b)) return "";
  return FindVnpStringMatches(MakeTokens(a, ';'), MakeTokens(b, ';'));
}

std::string shared_text(const SeqFeat* a, const SeqFeat* b) {
  std::string common = GetGeneStringMatch(a->comment, b->comment);
  const auto *of_a = record_of<GeneRef>(a->data), *of_b = record_of<GeneRef>(b->data);
  if (common.empty() && of_a && of_b) common = GetGeneStringMatch(of_a->locus, of_b->locus);
  if (common.empty() && of_a && of_b) common = GetGeneStringMatch(of_a->desc, of_b->desc);
  return common;
}

}  // namespace

void FindAdjacentPseudoGenes(ItemList* items, Entries entries) {
  ItemList pairs;
  each_nucleotide(entries, [&](Bioseq* sequence) {
    SeqFeat* last = nullptr;
    uint8_t last_strand = STRAND_UNKNOWN;
    for (const FeatureIndexContext& at : features_on(sequence)) {
      const bool is_pseudogene = at.feature_type == SEQFEAT_GENE && at.feature->pseudo;
      const uint8_t strand = is_pseudogene ? SeqLocStrand(at.feature->location) : 0;
      if (is_pseudogene && last && strand == last_strand) {
        if (const std::string text = shared_text(last, at.feature); !text.empty()) {
          add_item(&pairs, ADJACENT_PSEUDOGENES, "Adjacent pseudogenes have the same text: %s",
                   {object_of(last), object_of(at.feature)}, {text});
        }
      }
      last = is_pseudogene ? at.feature : nullptr;
      last_strand = strand;
    }
  });
  if (pairs.empty()) return;

  heap_sort(pairs, SortVnpByClickableItemDescription);
  const auto have_same_text = [](const ClickableItem& a, const ClickableItem& b) {
    return a.description == b.description;
  };
  ItemList groups;
  for (const auto run : runs_of(pairs, have_same_text)) {
    ItemList group(run.begin(), run.end());
    groups.push_back(NewClickableItem(ADJACENT_PSEUDOGENES, "%d genes: %s",
                                      ItemListFromSubcategories(group), {run[0].description}));
    groups.back().subcategories = std::move(group);
  }
  items->push_back(DiscrepancyForPairs(ADJACENT_PSEUDOGENES,
                                       "%d pseudogenes match an adjacent pseudogene's text",
                                       ItemListFromSubcategories(groups)));
  items->back().subcategories = std::move(groups);
}

void FindPseudoDiscrepancies(ItemList* items, Entries entries) {
  ObjectList mismatches;
  each_feature(entries, [&](SeqFeat* feature) {
    if (feature->data.choice != SEQFEAT_CDREGION && feature->data.choice != SEQFEAT_RNA) return;
    if (!feature->pseudo || SeqMgrGetGeneXref(feature)) return;
    SeqFeat* gene = SeqMgrGetOverlappingGene(feature->location, nullptr);
    if (!gene || gene->pseudo) return;
    mismatches.push_back(object_of(feature));
    mismatches.push_back(object_of(gene));
  });
  add_item(items, PSEUDO_MISMATCH, "%d CDSs, RNAs, and genes have mismatching pseudos.",
           std::move(mismatches));
}

void FindShortIntrons(ItemList* items, Entries entries) {
  ObjectList introns, excepted;
  for (SeqEntry* entry : entries) {
    for (SeqFeat* feature : short_introns(entry)) {
      introns.push_back(object_of(feature));
      if (feature->except) excepted.push_back(object_of(feature));
    }
  }
  constexpr const char* kExcepted = "%d introns are shorter than 11 nt and have an exception";
  if (excepted.size() == introns.size()) {
    add_item(items, DISC_SHORT_INTRON, kExcepted, std::move(excepted));
    return;
  }
  items->push_back(
      NewClickableItem(DISC_SHORT_INTRON, "%d introns are shorter than 10 nt", std::move(introns)));
  add_item(&items->back().subcategories, DISC_SHORT_INTRON, kExcepted, std::move(excepted));
}

}  // namespace quorl
