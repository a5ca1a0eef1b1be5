// Sequences of one haplotype that differ, and equal sequences of different haplotypes.
#include <algorithm>
#include <string>

#include "discrepancy/item_text.h"
#include "discrepancy/runs.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {
namespace {

// Reports sequences of one organism and haplotype that don't match, and equal sequences whose
// haplotypes differ. For each entry the nucleotide sequences with a haplotype are gathered with
// their names and residues, and the same list is then sorted twice: by names for the first check,
// by residues for the second. Each sort brings together what each_conflict takes as one run, so it
// must come right before its check. Sequences of different entries are not compared with each
// other.
struct HaplotypeSequence {
  const char *haplotype, *taxname;
  Bioseq* sequence;
  std::string residues;
};
using Sequences = std::vector<HaplotypeSequence>;

std::string residues_of(Bioseq* sequence) {
  std::string residues;
  // The residues arrive in pieces, and the callback appends each one to the string passed as data.
  SeqPortStream(sequence, STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL, &residues,
                [](char* text, void* data) { *static_cast<std::string*>(data) += text; });
  return residues;
}

// Length goes first, which settles most unequal pairs without reading residues and puts shorter
// sequences before longer ones. Equal residues still end up side by side.
int CompareSequences(const HaplotypeSequence& a, const HaplotypeSequence& b) {
  if (a.residues.size() != b.residues.size()) {
    return a.residues.size() < b.residues.size() ? -1 : 1;
  }
  return a.residues.compare(b.residues);
}

int compare_names(const HaplotypeSequence& a, const HaplotypeSequence& b) {
  const int order = Qel_StringCmp(a.taxname, b.taxname);
  return order != 0 ? order : Qel_StringCmp(a.haplotype, b.haplotype);
}

// The shorter one may be a stretch of the longer one.
bool DoSequencesMatchForHaplotype(const HaplotypeSequence& a, const HaplotypeSequence& b) {
  // Plain search for one text in the other: ACGT matches TTACGTA, and equal sequences match too.
  // Ambiguous residues get no special treatment; an N matches only an N.
  const bool a_is_shorter = a.residues.size() < b.residues.size();
  const std::string &shorter = a_is_shorter ? a.residues : b.residues,
                    &longer = a_is_shorter ? b.residues : a.residues;
  return longer.find(shorter) != std::string::npos;
}

// report(objects, first) for each run of equal neighbours two of which disagree.
template <class Same, class Agree, class Report>
void each_conflict(const Sequences& sequences, Same same, Agree agree, Report report) {
  for (const auto run : runs_of(sequences, same)) {
    // Only neighbours are compared, so the result depends on the order within the run. A single
    // pair that disagrees is enough, and then the whole run is reported, not just that pair.
    if (std::ranges::adjacent_find(run, std::not_fn(agree)) == run.end()) continue;
    report(objects_in(run, [](const auto& one) { return object_of(one.sequence); }), run[0]);
  }
}

}  // namespace

void ReportHaplotypeSequenceMismatch(ItemList* items, Entries entries) {
  ItemList found;
  for (size_t i = 0; i < entries.size(); ++i) {
    Sequences sequences;
    each_nucleotide(entries.subspan(i, 1), [&](Bioseq* sequence) {
      const auto* source = first_record<BioSource>(sequence, DESCR_SOURCE);
      const SubSource* haplotype = first_subsource(source, SUBSOURCE_HAPLOTYPE);
      // Without a haplotype a sequence takes part in neither check.
      if (!haplotype) return;
      // The names are only pointed to and stay with the source record, while the residues are held
      // as a copy until the entry is done.
      sequences.push_back({haplotype->name, taxname_of(source), sequence, residues_of(sequence)});
    });

    heap_sort(sequences, [](const HaplotypeSequence& a, const HaplotypeSequence& b) {
      // Names decide the runs; within a run the sequences go from short to long, so each is
      // compared with the next longer one.
      const int order = compare_names(a, b);
      return order != 0 ? order : CompareSequences(a, b);
    });
    each_conflict(
        sequences, [](const auto& a, const auto& b) { return compare_names(a, b) == 0; },
        DoSequencesMatchForHaplotype,
        [&](ObjectList objects, const HaplotypeSequence& first) {
          // A name may be null, but the message needs text.
          const auto text = [](const char* name) { return name ? name : ""; };
          add_item(&found, DISC_HAPLOTYPE_MISMATCH,
                   "%d sequences have organism %s haplotype %s but the sequences do not match",
                   std::move(objects), {text(first.taxname), text(first.haplotype)});
        });

    heap_sort(sequences, [](const HaplotypeSequence& a, const HaplotypeSequence& b) {
      // Now equal residues form the runs. The names only order each run, and if any two haplotypes
      // in it differ, some neighbours differ as well.
      const int order = CompareSequences(a, b);
      return order != 0 ? order : compare_names(a, b);
    });
    each_conflict(
        sequences, [](const auto& a, const auto& b) { return a.residues == b.residues; },
        [](const auto& a, const auto& b) { return Qel_StringCmp(a.haplotype, b.haplotype) == 0; },
        [&](ObjectList objects, const HaplotypeSequence&) {
          add_item(&found, DISC_HAPLOTYPE_MISMATCH,
                   "%d sequences are identical but have different haplotypes", std::move(objects));
        });
  }
  if (found.empty()) return;
  sort_descending(&found);
  items->push_back(
      heading_item(DISC_HAPLOTYPE_MISMATCH, "Haplotype Problem Report", std::move(found)));
}

}  // namespace quorl
