/*
 * Counts the items of one kind below an entry, a set or a sequence and hands each to the callback.
 * Each function wraps its local count and the callback with counting() and passes the result to a
 * walker, which decides what is reached. The InSep functions go through the whole tree, while
 * OnBsp and OnSet look only at the annotations of that one record. Nothing is kept between calls.
 */
#include "objects/visitors.h"

#include "objects/alignment.h"
#include "objects/descriptor.h"
#include "objects/graph.h"

namespace quorl {

namespace {

// The walkers take their callables by value, so this one may be copied many times. The count is
// captured by reference, which makes all copies add to the same number; it must outlive them.
template <class Item>
auto counting(int32_t& count, void* data, void (*visit)(Item*, void*)) {
  return [&count, data, visit](Item& item) {
    ++count;
    if (visit) visit(&item, data);
  };
}

// Fills the side of walk_entry that a caller does not want; the generic parameter lets it stand
// for sets and sequences alike.
constexpr auto ignore = [](auto&) {};

template <class Visit>
void each_descriptor(SeqDescr* descriptors, Visit visit) {
  for (SeqDescr& descriptor : each(descriptors)) visit(descriptor);
}

// The data of an annotation is untyped, so the type is tested before the cast. Item and type must
// agree: SeqGraph goes with ANNOT_GRAPH, SeqAlign with ANNOT_ALIGN.
template <class Item, class Visit>
void each_annotated(SeqAnnot* annotations, uint8_t type, Visit visit) {
  for (SeqAnnot& annotation : each(annotations)) {
    if (annotation.type != type) continue;
    for (Item& item : each(static_cast<Item*>(annotation.data))) visit(item);
  }
}

// Calls visit(record) for each set and sequence.
template <class Visit>
void each_record(SeqEntry* entry, Visit visit) {
  // The same callable serves both kinds, so it must accept a BioseqSet and a Bioseq; callers use
  // members that both have, such as descr and annot.
  walk_entry(entry, visit, visit);
}

// Sequences but for those of sets that hold the parts of another one.
template <class Visit>
void each_main_sequence(SeqEntry* entry, Visit visit) {
  if (!entry || !entry->data.pointer_value) return;
  if (entry->choice == ENTRY_SEQ) {
    visit(*record_of<Bioseq>(entry));
    return;
  }
  const auto* set = record_of<BioseqSet>(entry);
  // Tested before going down, so everything below a parts set is left out. A set with one sequence
  // and a parts set of three gives 1.
  if (set->class_ == SETCLASS_PARTS) return;
  for (SeqEntry& member : each(set->seq_set)) each_main_sequence(&member, visit);
}

}  // namespace

int32_t VisitBioseqsInSep(SeqEntry* entry, void* data, void (*visit)(Bioseq*, void*)) {
  int32_t count = 0;
  walk_entry(entry, ignore, counting(count, data, visit));
  return count;
}

int32_t VisitBioseqsInSet(BioseqSet* set, void* data, void (*visit)(Bioseq*, void*)) {
  int32_t count = 0;
  // A null set becomes an empty chain and gives 0. Each member is walked with a count of its own,
  // hence the sum.
  for (SeqEntry& member : each(set ? set->seq_set : nullptr)) {
    count += VisitBioseqsInSep(&member, data, visit);
  }
  return count;
}

int32_t VisitSequencesInSep(SeqEntry* entry, void* data, SequenceKind kind,
                            void (*visit)(Bioseq*, void*)) {
  int32_t count = 0;
  // Another kind visits nothing and returns 0.
  if (kind == SEQUENCES_MAIN) each_main_sequence(entry, counting(count, data, visit));
  return count;
}

int32_t VisitSetsInSep(SeqEntry* entry, void* data, void (*visit)(BioseqSet*, void*)) {
  int32_t count = 0;
  walk_entry(entry, counting(count, data, visit), ignore);
  return count;
}

int32_t VisitFeaturesInSep(SeqEntry* entry, void* data, void (*visit)(SeqFeat*, void*)) {
  int32_t count = 0;
  each_feature_in(entry, counting(count, data, visit));
  return count;
}

int32_t VisitFeaturesOnBsp(Bioseq* sequence, void* data, void (*visit)(SeqFeat*, void*)) {
  int32_t count = 0;
  if (sequence) each_feature(sequence->annot, counting(count, data, visit));
  return count;
}

int32_t VisitFeaturesOnSet(BioseqSet* set, void* data, void (*visit)(SeqFeat*, void*)) {
  int32_t count = 0;
  if (set) each_feature(set->annot, counting(count, data, visit));
  return count;
}

int32_t VisitDescriptorsInSep(SeqEntry* entry, void* data, void (*visit)(SeqDescr*, void*)) {
  int32_t count = 0;
  // A new callable is made for each record, yet the total is right because each refers to the same
  // count.
  each_record(entry,
              [&](auto& record) { each_descriptor(record.descr, counting(count, data, visit)); });
  return count;
}

int32_t VisitDescriptorsInSet(BioseqSet* set, void* data, void (*visit)(SeqDescr*, void*)) {
  if (!set) return 0;
  int32_t count = 0;
  // The set's own descriptors come first, then those of its members, as in a walk from an entry.
  each_descriptor(set->descr, counting(count, data, visit));
  for (SeqEntry& member : each(set->seq_set)) count += VisitDescriptorsInSep(&member, data, visit);
  return count;
}

int32_t VisitAnnotsInSep(SeqEntry* entry, void* data, void (*visit)(SeqAnnot*, void*)) {
  int32_t count = 0;
  const auto count_one = counting(count, data, visit);
  each_record(entry, [&](auto& record) {
    for (SeqAnnot& annotation : each(record.annot)) count_one(annotation);
  });
  return count;
}

int32_t VisitGraphsInSep(SeqEntry* entry, void* data, void (*visit)(SeqGraph*, void*)) {
  int32_t count = 0;
  each_record(entry, [&](auto& record) {
    each_annotated<SeqGraph>(record.annot, ANNOT_GRAPH, counting(count, data, visit));
  });
  return count;
}

int32_t VisitGraphsOnBsp(Bioseq* sequence, void* data, void (*visit)(SeqGraph*, void*)) {
  int32_t count = 0;
  if (sequence) {
    each_annotated<SeqGraph>(sequence->annot, ANNOT_GRAPH, counting(count, data, visit));
  }
  return count;
}

int32_t VisitAlignmentsInSep(SeqEntry* entry, void* data, void (*visit)(SeqAlign*, void*)) {
  int32_t count = 0;
  each_record(entry, [&](auto& record) {
    each_annotated<SeqAlign>(record.annot, ANNOT_ALIGN, counting(count, data, visit));
  });
  return count;
}

int32_t VisitPubdescsInSep(SeqEntry* entry, void* data, void (*visit)(Pubdesc*, void*)) {
  int32_t count = 0;
  const auto count_one = counting(count, data, visit);
  each_record(entry, [&](auto& record) {
    each_descriptor(record.descr, [&](SeqDescr& descriptor) {
      // A publication without a record behind it is neither counted nor visited, since the
      // callback is given the record itself. The same holds for features below.
      if (descriptor.choice == DESCR_PUB && descriptor.data.pointer_value) {
        count_one(*record_of<Pubdesc>(&descriptor));
      }
    });
    each_feature(record.annot, [&](SeqFeat& feature) {
      if (feature.data.choice == SEQFEAT_PUB && feature.data.value.pointer_value) {
        count_one(*record_of<Pubdesc>(feature.data));
      }
    });
  });
  return count;
}

}  // namespace quorl
