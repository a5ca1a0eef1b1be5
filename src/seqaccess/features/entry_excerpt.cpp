/*
 * Writes one entry of a record along with the descriptors and features that bear on a given
 * sequence but stand outside that entry. SeqEntryAsnOut finds the sequence and lets choose pick
 * the entry, then gathers what lies outside it into two lists. The stream gets these lists as
 * options for the length of one write. Their nodes only point to items of the record.
 */
#include "seqaccess/features/entry_excerpt.h"

#include <algorithm>

#include "objects/codec/selection.h"
#include "objects/entry.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "runtime/asn/stream.h"
#include "runtime/lists/value_node.h"
#include "seqaccess/features/index.h"

namespace quorl {

namespace {

BioseqSet* set_around(const SeqEntry* entry) {
  return set_around(entry->choice == ENTRY_SEQ ? record_of<Bioseq>(entry)->index
                                               : record_of<BioseqSet>(entry)->index);
}

SeqEntry* choose(SeqEntry* top, const Bioseq* sequence, int16_t level) {
  SeqEntry* choices[] = {top, sequence->entry, nullptr, nullptr, nullptr};
  // The walk goes outwards, so of two sets with the same class the outer one replaces the inner.
  for (const BioseqSet* set = set_around(sequence->index); set; set = set_around(set->index)) {
    switch (set->class_) {
      case SETCLASS_SEGSET:
        choices[EXCERPT_SEGMENTED_SET] = set->entry;
        break;
      case SETCLASS_NUC_PROT:
        choices[EXCERPT_NUC_PROT_SET] = set->entry;
        break;
      case SETCLASS_PUB_SET:
        choices[EXCERPT_PUB_SET] = set->entry;
        break;
      default:
        break;
    }
  }
  // A level out of range counts as the whole record. The search downwards ends at 0 at the latest,
  // where top is never null: level 4 for a sequence in a nuc-prot set but no pub set finds
  // choices[4] null and settles on 3.
  if (level < EXCERPT_RECORD || level > EXCERPT_PUB_SET) level = EXCERPT_RECORD;
  while (level > 0 && !choices[level]) --level;
  return choices[level];
}

// The numbers of the annotations inside an entry follow each other.
struct Numbers {
  // These starting values form an empty range, so an entry without annotations contains none.
  uint32_t lowest = UINT32_MAX, highest = 0;
  bool has(const SeqAnnot* annotation) const {
    return annotation && annotation->index.item_id >= lowest &&
           annotation->index.item_id <= highest;
  }
};

void GetSapBounds(SeqAnnot* annotation, void* data) {
  auto* numbers = static_cast<Numbers*>(data);
  numbers->lowest = std::min(numbers->lowest, annotation->index.item_id);
  numbers->highest = std::max(numbers->highest, annotation->index.item_id);
}

using PointerList = ListBuilder<ValNodeFree>;

// Starts at the set around the chosen entry, since the entry's own descriptors are written with
// it. For the top entry the list stays empty.
void add_descriptors_around(const SeqEntry* chosen, PointerList* descriptors) {
  for (const BioseqSet* set = set_around(chosen); set; set = set_around(set->index)) {
    for (SeqDescr& descriptor : each(set->descr)) descriptors->add(0, &descriptor);
  }
}

// Also of a feature that the index could not place.
const SeqAnnot* annotation_of(const SeqFeat* feature) {
  return feature->index.parent_type == OBJ_SEQANNOT
             ? static_cast<const SeqAnnot*>(feature->index.parent)
             : nullptr;
}

void add_features_outside(SeqEntry* chosen, Bioseq* sequence, PointerList* features) {
  Numbers inside;
  VisitAnnotsInSep(chosen, &inside, GetSapBounds);
  FeatureIndexContext context{};
  for (SeqFeat* one = nullptr; (one = SeqMgrGetNextFeature(sequence, one, 0, 0, &context));) {
    if (!inside.has(context.annot)) features->add(0, one);
  }
  // The feature that makes this sequence is located on another one as a rule, so the loop above,
  // which follows locations, doesn't meet it.
  SeqFeat* maker = is_nucleotide(sequence->mol) ? SeqMgrGetRNAgivenProduct(sequence, &context)
                                                : SeqMgrGetCDSgivenProduct(sequence, &context);
  if (maker && !inside.has(annotation_of(maker))) features->add(0, maker);
}

}  // namespace

bool SeqEntryAsnOut(SeqEntry* entry, const SeqId* id, int16_t level, AsnIo* out) {
  if (!entry || !id || !out) return false;
  SeqEntry* top = top_entry_of(entry->data.pointer_value);
  if (!top) return false;
  // Must come before the features are gathered: without an index the lookups find nothing.
  index_features_once(top->data.pointer_value);
  const SearchScope scope(top);
  Bioseq* sequence = BioseqFind(id);
  if (!sequence) return false;
  SeqEntry* chosen = choose(top, sequence, level);

  PointerList descriptors, features;
  add_descriptors_around(chosen, &descriptors);
  add_features_outside(chosen, sequence, &features);
  // The writers of the first descriptors and annotations take them along.
  const auto pass = [out](int16_t type, const PointerList& list) {
    if (!list.empty()) AsnIoOptionNew(out, kSequenceOptions, type, {list.head()}, nullptr);
  };
  pass(kExtraDescriptors, descriptors);
  pass(kExtraFeatures, features);
  const bool written = SeqEntryAsnWrite(chosen, out, nullptr);
  // The options refer to list nodes that are freed on return, so they have to leave the stream
  // first, whether or not the write succeeded.
  AsnIoOptionFree(out, kSequenceOptions, kExtraDescriptors);
  AsnIoOptionFree(out, kSequenceOptions, kExtraFeatures);
  return written;
}

}  // namespace quorl
