#include "seqaccess/features/placement.h"

#include <algorithm>

#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {

namespace {

// The segmented sequence of the segmented set around a sequence.
Bioseq* segmented_sequence_around(Bioseq* part) {
  const ObjMgrData* record = SeqMgrGetOmdpForBioseq(part);
  while (record && record->parentptr) {
    record = SeqMgrGetOmdpForPointer(record->parentptr);
    if (!record || record->datatype != OBJ_BIOSEQSET) continue;
    const auto* set = static_cast<BioseqSet*>(record->dataptr);
    if (set->class_ != SETCLASS_SEGSET) continue;
    const auto members = each(set->seq_set);
    const auto first = std::ranges::find(members, uint8_t{ENTRY_SEQ}, &SeqEntry::choice);
    return first == members.end() ? nullptr : record_of<Bioseq>(&*first);
  }
  return nullptr;
}

// An end of a location on several sequences, or on one that leads to this one; -1 for none. Only
// loaded sequences count.
int32_t offset_by_parts(const SeqLoc* location, Bioseq* sequence, uint8_t end) {
  int32_t first = -1, last = -1, smallest = -1, largest = -1;
  for (const SeqLoc& part : parts_of(location)) {
    if (!BioseqFind(SeqLocId(&part))) continue;
    const int32_t start = GetOffsetInBioseq(&part, sequence, OFFSET_BIO_START);
    const int32_t stop = GetOffsetInBioseq(&part, sequence, OFFSET_BIO_STOP);
    if (start < 0 || stop < 0) continue;
    if (first < 0) first = start;
    last = stop;
    // A part may lie there the other way round.
    smallest = std::min({smallest < 0 ? start : smallest, start, stop});
    largest = std::max({largest, start, stop});
  }
  switch (end) {
    case OFFSET_LEFT_END:
      return smallest;
    case OFFSET_RIGHT_END:
      return largest;
    default:
      return end == OFFSET_BIO_START ? first : last;
  }
}

}  // namespace

Bioseq* FindAppropriateBioseq(const SeqLoc* location, Bioseq* hint) {
  if (const SeqId* id = SeqLocId(location)) {
    Bioseq* sequence = hint && SeqIdIn(id, hint->id) ? hint : BioseqFindCore(id);
    const BioseqIndexBlock* block = index_block(sequence);
    return block && block->segmented_parent ? block->segmented_parent : sequence;
  }
  const SeqLoc* first = SeqLocFindNext(location, nullptr);
  Bioseq* part = first ? BioseqFindCore(SeqLocId(first)) : nullptr;
  return part ? segmented_sequence_around(part) : nullptr;
}

Bioseq* FindFirstLocalBioseq(const SeqLoc* location) {
  for (const SeqLoc& part : parts_of(location)) {
    if (Bioseq* sequence = BioseqFindCore(SeqLocId(&part))) return sequence;
  }
  return nullptr;
}

Bioseq* BioseqFindFromSeqLoc(const SeqLoc* location) {
  Bioseq* sequence = FindAppropriateBioseq(location, nullptr);
  return sequence ? sequence : FindFirstLocalBioseq(location);
}

bool IsNonGappedLiteral(const Bioseq* sequence) {
  if (!sequence || sequence->repr != REPR_DELTA || sequence->seq_ext_type != SEQEXT_DELTA) {
    return false;
  }
  return std::ranges::all_of(each(static_cast<DeltaSeq*>(sequence->seq_ext)),
                             [](const DeltaSeq& part) {
                               int32_t length;
                               return NextLitLength(&part, &length) && length != 0;
                             });
}

void GetLeftAndRightOffsetsInNearBioseq(const SeqLoc* location, Bioseq* sequence, int32_t* left,
                                        int32_t* right) {
  *left = *right = -1;
  if (!location || !sequence) return;
  const SeqId* id = SeqLocId(location);
  const Bioseq* own = id && SeqIdIn(id, sequence->id) ? sequence : BioseqFind(id);
  if (own) {
    const bool circular = own->topology == TOPOLOGY_CIRCULAR;
    GetLeftAndRightOffsetsInBioseq(location, sequence, left, right, circular);
    if (*left != -1 && *right != -1) return;
  }
  *left = offset_by_parts(location, sequence, OFFSET_LEFT_END);
  *right = offset_by_parts(location, sequence, OFFSET_RIGHT_END);
}

int32_t GetOffsetInNearBioseq(const SeqLoc* location, Bioseq* sequence, uint8_t end) {
  const int32_t offset = GetOffsetInBioseq(location, sequence, end);
  return offset != -1 ? offset : offset_by_parts(location, sequence, end);
}

IntervalFaults CheckForTransSplice(const SeqFeat* feature, bool ignore_order) {
  IntervalFaults faults{};
  const SeqInt* previous = nullptr;
  for (const SeqLoc& part : parts_of(feature->location)) {
    if (part.choice != SEQLOC_INT) continue;
    const auto* interval = record_of<SeqInt>(&part);
    if (previous && SeqIdForSameBioseq(previous->id, interval->id)) {
      faults.bad_order |= interval->strand == STRAND_MINUS ? previous->to < interval->to
                                                           : previous->to > interval->to;
      const bool comparable = previous->strand != STRAND_OTHER && interval->strand != STRAND_OTHER;
      faults.mixed_strand |=
          comparable && common_strand(previous->strand, interval->strand) == STRAND_OTHER;
    }
    previous = interval;
  }
  const uint8_t subtype = FindFeatDefType(feature);
  const bool any_order = subtype == FEATDEF_PUB || subtype == FEATDEF_MISC_RECOMB ||
                         subtype == FEATDEF_PRIMER_BIND || feature->data.choice == SEQFEAT_HET;
  if (any_order || ignore_order) faults.bad_order = false;
  if (subtype == FEATDEF_PRIMER_BIND) faults.mixed_strand = false;
  return faults;
}

}  // namespace quorl
