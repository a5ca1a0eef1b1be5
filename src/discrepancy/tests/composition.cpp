// Unknown and missing bases, and the products of sets of a genome and its products.
#include "discrepancy/composition.h"

#include "discrepancy/item_text.h"
#include "discrepancy/tests/locus_tags.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objects/ids/seqid.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// A delta sequence with far pointers takes bases from other records, so counts made on it would
// not describe bases of its own.
bool has_own_bases(const Bioseq* sequence) {
  return sequence->mol != MOL_AA && !IsDeltaSeqWithFarpointers(sequence);
}

// Turns zero-based positions, both ends included, into one-based ones: runs 0 to 24 and 99 to 130
// become "1-25, 100-131".
std::string FormatIntervalListString(const std::vector<IntervalPair>& runs) {
  std::string text;
  for (const IntervalPair& run : runs) {
    text += (text.empty() ? "" : ", ") + std::to_string(run.start + 1) + "-" +
            std::to_string(run.stop + 1);
  }
  return text;
}

std::string product_id(const SeqFeat* feature) {
  return seqid_text(SeqLocId(feature->product), SEQID_TEXT_REPORT);
}

// Sorts features by whether they have a product: those with one give its ID for the later search
// for duplicates, the others go to the lists of missing IDs. A pseudo coding region may lack a
// protein without being listed; mRNAs have no such exemption.
void CheckGenProdSetBioseq(Bioseq* sequence, ProductSetValues* values) {
  if (!is_nucleotide(sequence->mol)) return;
  for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_CDREGION)) {
    if (at.feature->product) {
      values->protein_ids.push_back({product_id(at.feature), object_of(at.feature)});
    } else if (!at.feature->pseudo) {
      values->missing_proteins.push_back({"", object_of(at.feature)});
    }
  }
  for (const FeatureIndexContext& at : features_on(sequence, 0, FEATDEF_MRNA)) {
    if (at.feature->product) {
      values->transcript_ids.push_back({product_id(at.feature), object_of(at.feature)});
    } else {
      values->missing_transcripts.push_back({"", object_of(at.feature)});
    }
  }
}

}  // namespace

void PercentNDiscrepanciesForSeqEntry(ItemList* items, Entries entries) {
  // The comparison is strict, so a sequence with exactly 10 percent Ns is not reported. The limit
  // is repeated in the message and must be changed in both places.
  constexpr float kMost = 10;
  add_item(items, DISC_PERCENT_N, "%d sequences have > 10%% Ns",
           collect_sequences(entries, [](Bioseq* sequence) {
             return has_own_bases(sequence) && PercentNInBioseq(sequence) > kMost;
           }));
}

void BaseCountAndNRunDiscrepancies(ItemList* items, Entries entries) {
  ItemList runs;
  ObjectList no_a, no_t, no_g, no_c;
  each_sequence(entries, [&](Bioseq* sequence) {
    if (!has_own_bases(sequence)) return;
    const BaseCounts counts = count_bases(sequence);
    // The four tests are independent, so one sequence can stand in several lists; one made up only
    // of As and Cs enters no_t and no_g.
    if (counts.a == 0) no_a.push_back(object_of(sequence));
    if (counts.t == 0) no_t.push_back(object_of(sequence));
    if (counts.g == 0) no_g.push_back(object_of(sequence));
    if (counts.c == 0) no_c.push_back(object_of(sequence));
    // Has to come after the tests for zero counts, or sequences without runs of Ns would never
    // reach them.
    if (counts.n_runs.empty()) return;
    add_item(&runs, N_RUNS, "%s has runs of Ns at the following locations: %s",
             {object_of(sequence)},
             {best_id_text(sequence), FormatIntervalListString(counts.n_runs)});
  });
  if (!runs.empty()) {
    // The 20 is only wording here. The runs come ready from count_bases, so the text must agree
    // with the length used there.
    items->push_back(
        parent_item(N_RUNS, "%d sequences have runs of 20 or more Ns", std::move(runs)));
  }
  ItemList zeros;
  add_item(&zeros, ZERO_BASECOUNT, "%d sequences have no As", std::move(no_a));
  add_item(&zeros, ZERO_BASECOUNT, "%d sequences have no Ts", std::move(no_t));
  add_item(&zeros, ZERO_BASECOUNT, "%d sequences have no Gs", std::move(no_g));
  add_item(&zeros, ZERO_BASECOUNT, "%d sequences have no Cs", std::move(no_c));
  // Relies on add_item leaving out an empty list, so that no heading appears when all four bases
  // occur everywhere.
  if (zeros.empty()) return;
  items->push_back(parent_item(
      ZERO_BASECOUNT, "%d sequences have a zero basecount for a nucleotide", std::move(zeros)));
}

// Only the genome, the first member of such a set, is looked at.
void CheckGenProdSetsInSeqEntry(SeqEntry* entry, ProductSetValues* values) {
  if (!entry || entry->choice != ENTRY_SET || !entry->data.pointer_value) return;
  const auto* set = record_of<BioseqSet>(entry);
  // Other kinds of set are searched member by member. The descent ends at a set of this class, so
  // sets nested inside it are not visited.
  if (set->class_ != SETCLASS_GEN_PROD_SET) {
    for (SeqEntry& member : each(set->seq_set)) CheckGenProdSetsInSeqEntry(&member, values);
    return;
  }
  SeqEntry* genome = set->seq_set;
  if (!genome || genome->choice != ENTRY_SEQ || !genome->data.pointer_value) return;
  CheckGenProdSetBioseq(record_of<Bioseq>(genome), values);
}

void CheckListForGenProdSets(ItemList* items, Entries entries) {
  // Shared by all entries, so an ID used in two different sets also counts as a duplicate.
  ProductSetValues values;
  for (SeqEntry* entry : entries) CheckGenProdSetsInSeqEntry(entry, &values);
  // Sorting brings equal IDs together for the search for repeated ones. The lists of missing IDs
  // need none, as their values are all empty.
  sort_by_value(&values.protein_ids);
  sort_by_value(&values.transcript_ids);
  ItemList found;
  ReportMissingFields(&found, values.missing_proteins, "%d coding regions have missing protein IDs",
                      MISSING_GENPRODSET_PROTEIN);
  append(&found, ReportNonUniqueGlobalDiscrepancy(
                     values.protein_ids, "%d coding regions have non-unique protein IDs",
                     "%d coding regions have protein ID %s", DUP_GENPRODSET_PROTEIN, false));
  ReportMissingFields(&found, values.missing_transcripts, "%d mRNAs have missing transcript IDs",
                      MISSING_GENPRODSET_TRANSCRIPT_ID);
  append(&found, ReportNonUniqueGlobalDiscrepancy(values.transcript_ids,
                                                  "%d mRNAs have non-unique transcript IDs",
                                                  "%d mRNAs have non-unique transcript ID %s",
                                                  DISC_DUP_GENPRODSET_TRANSCRIPT_ID, false));
  // A single finding stands on its own; a heading is worth adding only from two on. With no
  // findings, nothing is added.
  if (found.size() < 2) {
    append(items, std::move(found));
    return;
  }
  // Read before found is moved away. The heading takes the type of whichever finding came first in
  // the order above.
  const DiscrepancyType type = found[0].item_type;
  items->push_back(heading_item(type, "GenProdSet Errors", std::move(found)));
}

}  // namespace quorl
