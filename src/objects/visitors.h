// Walks over the records of an entry's tree.
//
// The templates take any callable; the named functions take a callback with its data, may be given
// none to only count, and return how many items there are. The siblings of the entry are not
// visited.
#pragma once

#include <cstdint>

#include "objects/annotation.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/sequence.h"
#include "runtime/record.h"

namespace quorl {

// Sets before their members: visit(BioseqSet&) and visit(Bioseq&).
template <class OnSet, class OnSequence>
void walk_entry(SeqEntry* entry, OnSet on_set, OnSequence on_sequence) {
  if (!entry || !entry->data.pointer_value) return;
  if (entry->choice == ENTRY_SEQ) {
    on_sequence(*record_of<Bioseq>(entry));
    return;
  }
  auto* set = record_of<BioseqSet>(entry);
  on_set(*set);
  for (SeqEntry& member : each(set->seq_set)) walk_entry(&member, on_set, on_sequence);
}

template <class Visit>
void each_feature(SeqAnnot* annotations, Visit visit) {
  for (SeqAnnot& annotation : each(annotations)) {
    if (annotation.type != ANNOT_FTABLE) continue;
    for (SeqFeat& feature : each(static_cast<SeqFeat*>(annotation.data))) visit(feature);
  }
}

template <class Visit>
void each_feature_in(SeqEntry* entry, Visit visit) {
  walk_entry(
      entry, [&](BioseqSet& set) { each_feature(set.annot, visit); },
      [&](Bioseq& sequence) { each_feature(sequence.annot, visit); });
}

// The first feature that passes the test, or null.
template <class Test>
SeqFeat* find_feature(SeqAnnot* annotations, Test test) {
  for (SeqAnnot& annotation : each(annotations)) {
    if (annotation.type != ANNOT_FTABLE) continue;
    for (SeqFeat& feature : each(static_cast<SeqFeat*>(annotation.data))) {
      if (test(feature)) return &feature;
    }
  }
  return nullptr;
}

template <class Test>
SeqFeat* find_feature_in(SeqEntry* entry, Test test) {
  if (!entry || !entry->data.pointer_value) return nullptr;
  if (entry->choice == ENTRY_SEQ) return find_feature(record_of<Bioseq>(entry)->annot, test);
  auto* set = record_of<BioseqSet>(entry);
  SeqFeat* found = find_feature(set->annot, test);
  for (SeqEntry* member = set->seq_set; member && !found; member = member->next) {
    found = find_feature_in(member, test);
  }
  return found;
}

int32_t VisitBioseqsInSep(SeqEntry* entry, void* data, void (*visit)(Bioseq*, void*));
int32_t VisitBioseqsInSet(BioseqSet* set, void* data, void (*visit)(Bioseq*, void*));
// Of some kind: SEQUENCES_MAIN leaves out the parts of segmented sequences.
enum SequenceKind : uint8_t { SEQUENCES_MAIN = 1 };
int32_t VisitSequencesInSep(SeqEntry* entry, void* data, SequenceKind kind,
                            void (*visit)(Bioseq*, void*));
int32_t VisitSetsInSep(SeqEntry* entry, void* data, void (*visit)(BioseqSet*, void*));
int32_t VisitFeaturesInSep(SeqEntry* entry, void* data, void (*visit)(SeqFeat*, void*));
int32_t VisitFeaturesOnBsp(Bioseq* sequence, void* data, void (*visit)(SeqFeat*, void*));
int32_t VisitFeaturesOnSet(BioseqSet* set, void* data, void (*visit)(SeqFeat*, void*));
int32_t VisitDescriptorsInSep(SeqEntry* entry, void* data, void (*visit)(SeqDescr*, void*));
int32_t VisitDescriptorsInSet(BioseqSet* set, void* data, void (*visit)(SeqDescr*, void*));
int32_t VisitAnnotsInSep(SeqEntry* entry, void* data, void (*visit)(SeqAnnot*, void*));
int32_t VisitGraphsInSep(SeqEntry* entry, void* data, void (*visit)(SeqGraph*, void*));
int32_t VisitGraphsOnBsp(Bioseq* sequence, void* data, void (*visit)(SeqGraph*, void*));
// Those of annotations; the members of a discontinuous alignment belong to it.
int32_t VisitAlignmentsInSep(SeqEntry* entry, void* data, void (*visit)(SeqAlign*, void*));
// Of each record the descriptors' first, then those of its features.
int32_t VisitPubdescsInSep(SeqEntry* entry, void* data, void (*visit)(Pubdesc*, void*));

}  // namespace quorl
