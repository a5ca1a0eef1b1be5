// Sequences by length, source, title, features and completeness.
#include <algorithm>
#include <unordered_map>

#include "discrepancy/runs.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objmgr/entries.h"
#include "record_utils/entries.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {
namespace {

bool is_shorter(Bioseq* sequence, int32_t length) {
  return is_nucleotide(sequence->mol) && sequence->length < length &&
         !IsmRNASequenceInGenProdSet(sequence);
}

bool is_part_of_segmented(const Bioseq* sequence) {
  const BioseqSet* set = set_around(sequence->index);
  return set && set->class_ == SETCLASS_PARTS;
}

// Sources that match have the same, whatever its case.
std::string names_of(const BioSource* source) {
  std::string names;
  const auto add = [&](const char* text) {
    for (; text && *text; ++text) names += to_upper(*text);
    names += '\n';
  };
  add(taxname_of(source));
  for (const OrgMod& one : each(modifiers_of(source))) add(one.subname);
  for (const SubSource& one : each(source->subtype)) add(one.name);
  return names;
}

bool is_partial(const SeqFeat* feature) {
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(feature->location, &partial5, &partial3);
  return feature->partial || partial5 || partial3;
}

// A long run of A that something follows within the last 30 residues.
bool may_have_linker(Bioseq* sequence) {
  constexpr int32_t kTail = 30;
  constexpr int kLongestRun = 20;
  const auto* info = first_record<MolInfo>(sequence, DESCR_MOLINFO);
  if (sequence->mol != MOL_RNA || !info || info->biomol != BIOMOL_MRNA ||
      sequence->length < kTail) {
    return false;
  }
  std::string tail;
  SeqPortStreamInt(sequence, sequence->length - kTail, sequence->length - 1, STRAND_PLUS,
                   STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL, &tail,
                   [](char* text, void* data) { *static_cast<std::string*>(data) += text; });
  int run = 0;
  for (const char c : tail) {
    if (c != 'A' && run > kLongestRun) return true;
    run = c == 'A' ? run + 1 : 0;
  }
  return false;
}

}  // namespace

void FindShortContigs(ItemList* items, Entries entries) {
  add_item(items, SHORT_CONTIG, "%d contigs are shorter than 200 nt.",
           collect_sequences(entries, [](Bioseq* sequence) { return is_shorter(sequence, 200); }));
}

void FindShortSequences(ItemList* items, Entries entries) {
  add_item(items, SHORT_SEQUENCES, "%d sequences are shorter than 50 nt.",
           collect_sequences(entries, [](Bioseq* sequence) {
             return is_shorter(sequence, 50) && !is_part_of_segmented(sequence);
           }));
}

void FindNonmatchingContigSources(ItemList* items, Entries entries) {
  struct BioSrcCheck {
    const BioSource* source;
    ObjectList objects;  // the descriptor and the sequence of each
  };
  std::vector<BioSrcCheck> groups;
  std::unordered_map<std::string, std::vector<size_t>> by_names;
  std::unordered_map<const SeqDescr*, size_t> by_descriptor;
  const auto group_of = [&](const SeqDescr* descriptor) {
    const auto* source = record_of<BioSource>(descriptor);
    std::vector<size_t>& places = by_names[names_of(source)];
    const auto place = std::find_if(places.begin(), places.end(), [&](size_t one) {
      return BioSourceMatch(groups[one].source, source);
    });
    if (place != places.end()) return *place;
    places.push_back(groups.size());
    groups.push_back({source, {}});
    return places.back();
  };
  each_sequence(entries, [&](Bioseq* sequence) {
    SeqDescr* descriptor =
        is_nucleotide(sequence->mol) ? first_descriptor(sequence, DESCR_SOURCE) : nullptr;
    if (!descriptor || !descriptor->data.pointer_value) return;
    const auto known = by_descriptor.find(descriptor);
    const size_t place = known != by_descriptor.end() ? known->second : group_of(descriptor);
    by_descriptor.emplace(descriptor, place);
    append(&groups[place].objects, {object_of(descriptor), object_of(sequence)});
  });
  if (groups.size() < 2) return;

  ItemList parts;
  for (BioSrcCheck& group : groups) {
    parts.push_back(DiscrepancyForPairs(
        INCONSISTENT_BIOSOURCE,
        "%d contigs have identical sources that do not match another contig source.",
        std::move(group.objects)));
  }
  items->push_back(DiscrepancyForPairs(INCONSISTENT_BIOSOURCE, "%d inconsistent contig sources",
                                       ItemListFromSubcategories(parts)));
  items->back().subcategories = std::move(parts);
}

void FindInconsistentSourceAndDefline(ItemList* items, Entries entries) {
  ItemList conflicts;
  each_sequence(entries, [&](Bioseq* sequence) {
    SeqDescr* source = first_descriptor(sequence, DESCR_SOURCE);
    SeqDescr* title = first_descriptor(sequence, DESCR_TITLE);
    const char* taxname = source ? taxname_of(record_of<BioSource>(source)) : nullptr;
    if (!title || Qel_StringHasNoText(taxname) || Qel_StringStr(record_of<char>(title), taxname)) {
      return;
    }
    add_item(&conflicts, INCONSISTENT_SOURCE_DEFLINE,
             "Organism description not found in definition line: %s.",
             {object_of(source), object_of(title)}, {taxname});
  });
  if (conflicts.size() < 2) {
    append(items, std::move(conflicts));
    return;
  }
  const std::string title =
      described("%d sources do not match definition lines.", int64_t(conflicts.size()));
  items->push_back(heading_item(INCONSISTENT_SOURCE_DEFLINE, title, std::move(conflicts)));
}

void FindParticalCDSsInCompleteSequences(ItemList* items, Entries entries) {
  ObjectList partial;
  each_sequence(entries, [&](Bioseq* sequence) {
    const auto* info = first_record<MolInfo>(sequence, DESCR_MOLINFO);
    if (!info || info->completeness != COMPLETENESS_COMPLETE) return;
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_CDREGION, FEATDEF_CDS)) {
      if (is_partial(at.feature)) partial.push_back(object_of(at.feature));
    }
  });
  add_item(items, PARTIAL_CDS_COMPLETE_SEQUENCE, "%d partial CDSs in complete sequences.",
           std::move(partial));
}

void CountProteins(ItemList* items, Entries entries) {
  for (size_t i = 0; i < entries.size(); ++i) {
    add_item(items, COUNT_PROTEINS, "%d protein sequences in record",
             collect_sequences(entries.subspan(i, 1),
                               [](const Bioseq* sequence) { return sequence->mol == MOL_AA; }));
  }
}

void CountNucSeqs(ItemList* items, Entries entries) {
  add_item(items, DISC_COUNT_NUCLEOTIDES, "%d nucleotide Bioseqs are present",
           collect_sequences(entries,
                             [](const Bioseq* sequence) { return is_nucleotide(sequence->mol); }));
}

void FindBioseqsWithoutAnnotation(ItemList* items, Entries entries) {
  add_item(
      items, NO_ANNOTATION, "%d bioseqs have no features",
      collect_sequences(entries, [](Bioseq* sequence) { return features_on(sequence).empty(); }));
}

void FindMissingDefinitionLines(ItemList* items, Entries entries) {
  add_item(items, DISC_MISSING_DEFLINES, "%d bioseqs have no definition line",
           collect_sequences(entries, [](Bioseq* sequence) {
             return sequence->mol != MOL_AA && !first_descriptor(sequence, DESCR_TITLE);
           }));
}

void CheckForLinkerSequence(ItemList* items, Entries entries) {
  add_item(items, DISC_POSSIBLE_LINKER, "%d bioseqs may have linker sequence after the poly-A tail",
           collect_sequences(entries, may_have_linker));
}

void FindDupDeflines(ItemList* items, Entries entries) {
  std::vector<SeqDescr*> titles;
  each_nucleotide(entries, [&](Bioseq* sequence) {
    for (const DescriptorIndexContext& title : descriptors_of(sequence, DESCR_TITLE)) {
      titles.push_back(title.descriptor);
    }
  });
  const auto compare = [](const SeqDescr* a, const SeqDescr* b) {
    return Qel_StringICmp(record_of<char>(a), record_of<char>(b));
  };
  heap_sort(titles, compare);
  ItemList found;
  ObjectList unique;
  const auto are_same = [&](const SeqDescr* a, const SeqDescr* b) { return compare(a, b) == 0; };
  for (const auto run : runs_of(titles, are_same)) {
    if (run.size() == 1) {
      unique.push_back(object_of(run[0]));
    } else {
      add_item(&found, DISC_DUP_DEFLINE, "%d definition lines are identical",
               objects_in(run, [](SeqDescr* title) { return object_of(title); }));
    }
  }
  if (found.empty()) {
    items->push_back(heading_item(DISC_DUP_DEFLINE, "All deflines are unique", {}));
    return;
  }
  add_item(&found, DISC_DUP_DEFLINE, "%d definition lines are unique", std::move(unique));
  if (found.size() == 1) {
    append(items, std::move(found));
  } else {
    items->push_back(heading_item(DISC_DUP_DEFLINE, "Defline Problem Report", std::move(found)));
  }
}

}  // namespace quorl
