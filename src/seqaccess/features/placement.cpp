/*
 * Finds the sequence that a location belongs to and turns the location's ends into offsets there.
 * A location that names the sequence itself is measured directly; otherwise, or when that misses
 * an end, its parts are placed one by one through the segments that the sequence is built from,
 * and the ends are read off the placed parts. The whole around a part comes from the index block
 * if there is one, else from the sets around it. Two further steps trim a location to what the
 * segments use and judge the order and strands of its intervals. Lookups see loaded sequences, so
 * results depend on what is in memory.
 */
#include "seqaccess/features/placement.h"

#include <algorithm>
#include <climits>
#include <utility>
#include <vector>

#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/product_mapping.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {

namespace {

// The segmented sequence of the segmented set around a sequence.
Bioseq* segmented_sequence_around(const Bioseq* part) {
  // Climbs from the innermost set outward and stops at the first segmented set, so a set of parts
  // in between is passed over.
  const BioseqSet* set = set_around(part->index);
  while (set && set->class_ != SETCLASS_SEGSET) set = set_around(set->index);
  if (!set) return nullptr;
  const auto members = each(set->seq_set);
  // Looks at direct members alone. Parts in a set of their own lie one level deeper and can't be
  // taken for the whole.
  const auto first = std::ranges::find(members, uint8_t{ENTRY_SEQ}, &SeqEntry::choice);
  return first == members.end() ? nullptr : record_of<Bioseq>(&*first);
}

// What the feature index knows as its segmented parent; null for a sequence that is no part.
Bioseq* sequence_of_part(const Bioseq* sequence) {
  const BioseqSet* set = set_around(sequence->index);
  // Unlike in the climb above, only the innermost set counts: the segmented sequence itself,
  // directly in its segmented set, is no part.
  const bool is_part = set && set->class_ == SETCLASS_PARTS &&
                       (sequence->repr == REPR_RAW || IsNonGappedLiteral(sequence));
  return is_part ? segmented_sequence_around(sequence) : nullptr;
}

// Where a part of a location lies on a sequence that is built from the part's own.
struct PartEnds {
  int32_t left, right;  // -1 for an end that isn't there
  // The strand on the built sequence, which may differ from the one that the location gives.
  bool minus;
};

// Looks up the two ends separately, as either may be missing. When a segment uses the part
// backwards, the ends change places and the strand changes with them: 10..20 on the plus strand,
// found at 89 and 79, becomes left 79, right 89, minus.
PartEnds place_part(const SeqLoc* part, Bioseq* sequence) {
  SeqId* id = SeqLocId(part);
  const PlaceInBioseq from = find_in_bioseq({SeqLocStart(part), id}, sequence);
  const PlaceInBioseq to = find_in_bioseq({SeqLocStop(part), id}, sequence);
  const bool turned = from.turned || to.turned;
  const bool minus = (SeqLocStrand(part) == STRAND_MINUS) != turned;
  return turned ? PartEnds{to.offset, from.offset, minus} : PartEnds{from.offset, to.offset, minus};
}

// For a location on several sequences, or on one that leads to this one. Only loaded sequences
// count.
std::vector<PartEnds> place_parts(const SeqLoc* location, Bioseq* sequence) {
  std::vector<PartEnds> parts;
  for (const SeqLoc& part : parts_of(location)) {
    // A part that isn't loaded leaves no entry, so the first and last entries needn't be the
    // location's first and last parts.
    if (BioseqFind(SeqLocId(&part))) parts.push_back(place_part(&part, sequence));
  }
  return parts;
}

// An end of all parts together; -1 when the part that should have it lies elsewhere.
int32_t end_of(const std::vector<PartEnds>& parts, const Bioseq* sequence, uint8_t end) {
  if (parts.empty()) return -1;
  const PartEnds &first = parts.front(), &last = parts.back();
  // On the minus strand a part starts at its right end and stops at its left.
  if (end == OFFSET_BIO_START) return first.minus ? first.right : first.left;
  if (end == OFFSET_BIO_STOP) return last.minus ? last.left : last.right;

  const bool wants_left = end == OFFSET_LEFT_END;
  // The first part's strand stands for the whole: on plus the first part has the left end, on
  // minus the last one has it.
  const PartEnds& outer = wants_left == first.minus ? last : first;
  int32_t offset = wants_left ? outer.left : outer.right;
  // A missing outer end isn't replaced by an inner part's, which would pass a shortened location
  // off as a complete one.
  if (offset < 0) return -1;
  // On a circular sequence the order tells whether the location crosses the origin.
  if (sequence->topology == TOPOLOGY_CIRCULAR) return offset;
  // Parts may be out of order: for 100..200 and then 50..80 on the plus strand, left goes from 100
  // to 50 and right from 80 to 200. A missing right end can't win the maximum, but a missing left
  // one would win the minimum and must be passed over.
  for (const PartEnds& part : parts) {
    if (wants_left && part.left >= 0) offset = std::min(offset, part.left);
    if (!wants_left) offset = std::max(offset, part.right);
  }
  return offset;
}

bool lies_on(const SeqLoc* location, const Bioseq* sequence) {
  const SeqId* id = SeqLocId(location);
  return id && SeqIdIn(id, sequence->id);
}

// Does an end lie on a part, but outside of what the segmented sequence takes from it?
bool overhangs(const SeqLoc* part, Bioseq* segmented) {
  SeqId* id = SeqLocId(part);
  if (!id) return false;
  Bioseq named{};  // for a part that isn't loaded
  named.id = id;
  const Bioseq* loaded = BioseqFind(id);
  // Asks over the full range whether the segmented sequence uses this part at all. If it doesn't,
  // missing ends are no overhang, and cut_to_segments keeps the part as it is.
  if (!GenomePartToSegmentMap(segmented, loaded ? loaded : &named, 0, INT32_MAX, nullptr)) {
    return false;
  }
  const PartEnds ends = place_part(part, segmented);
  return ends.left < 0 || ends.right < 0;
}

}  // namespace

Bioseq* FindAppropriateBioseq(const SeqLoc* location, Bioseq* hint) {
  if (const SeqId* id = SeqLocId(location)) {
    Bioseq* sequence = hint && SeqIdIn(id, hint->id) ? hint : BioseqFindCore(id);
    if (!sequence) return nullptr;
    const BioseqIndexBlock* block = index_block(sequence);
    // Once there is a block its answer stands, null included. Before that, the parent is worked
    // out from the sets.
    Bioseq* whole = block ? block->segmented_parent : sequence_of_part(sequence);
    return whole ? whole : sequence;
  }
  const SeqLoc* first = SeqLocFindNext(location, nullptr);
  // With several sequences the first part alone decides: it must be loaded and inside a segmented
  // set.
  Bioseq* part = first ? BioseqFindCore(SeqLocId(first)) : nullptr;
  return part ? segmented_sequence_around(part) : nullptr;
}

Bioseq* FindFirstLocalBioseq(const SeqLoc* location) {
  for (const SeqLoc& part : parts_of(location)) {
    if (Bioseq* sequence = BioseqFindCore(SeqLocId(&part))) return sequence;
  }
  return nullptr;
}

Bioseq* sequence_made_by(const SeqFeat* feature) {
  const SeqId* id = feature->product ? SeqLocId(feature->product) : nullptr;
  if (!id) return nullptr;
  {
    // The scope ends with this block, so that the second lookup isn't held to the feature's own
    // record. A local name returns from inside, found or not.
    const EntityScope own(feature);
    Bioseq* product = BioseqFind(id);
    if (product || id->choice == SEQID_LOCAL) return product;
  }
  return BioseqFind(id);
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
                               // The length has no value before the call succeeds, so the order of
                               // the two tests matters.
                               int32_t length;
                               return NextLitLength(&part, &length) && length != 0;
                             });
}

void GetLeftAndRightOffsetsInNearBioseq(const SeqLoc* location, Bioseq* sequence, int32_t* left,
                                        int32_t* right) {
  *left = *right = -1;
  if (!location || !sequence) return;
  if (lies_on(location, sequence)) {
    const bool circular = sequence->topology == TOPOLOGY_CIRCULAR;
    GetLeftAndRightOffsetsInBioseq(location, sequence, left, right, circular);
    // One missing end is enough to drop both, so that left and right come from the same way of
    // measuring.
    if (*left != -1 && *right != -1) return;
  }
  const std::vector<PartEnds> parts = place_parts(location, sequence);
  *left = end_of(parts, sequence, OFFSET_LEFT_END);
  *right = end_of(parts, sequence, OFFSET_RIGHT_END);
}

int32_t GetOffsetInNearBioseq(const SeqLoc* location, Bioseq* sequence, uint8_t end) {
  const int32_t offset =
      lies_on(location, sequence) ? GetOffsetInBioseq(location, sequence, end) : -1;
  return offset != -1 ? offset : end_of(place_parts(location, sequence), sequence, end);
}

int32_t stop_on_nucleotides(const SeqFeat* coding_region, Bioseq* nucleotides,
                            const SeqLoc* on_protein) {
  const Owned<SeqLoc, SeqLocFree> mapped(aaFeatLoc_to_dnaFeatLoc(coding_region, on_protein));
  const auto parts = merged_parts(nucleotides, mapped.get(), nullptr,
                                  {.fuse = true, .mixed_strands = true, .any_order = true});
  return parts.empty() ? -1 : parts.back().to;
}

SeqLoc* cut_to_segments(const SeqLoc* location, Bioseq* segmented, bool* partial5, bool* partial3) {
  if (!location || !segmented || lies_on(location, segmented)) return nullptr;
  ListBuilder<SeqLocSetFree> chain;
  bool is_cut = false, is_first = true, cut3 = false;
  for (const SeqLoc& part : parts_of(location)) {
    // Both flags begin anew with each part, so that cut3 is that of the last part after the loop.
    bool cut5 = cut3 = false;
    if (overhangs(&part, segmented)) {
      const Owned<SeqLoc, SeqLocFree> range(SeqLocIntNew(SeqLocStart(&part), SeqLocStop(&part),
                                                         SeqLocStrand(&part), SeqLocId(&part)));
      SeqLoc* used = TrimLocInSegment(segmented, range.get(), &cut5, &cut3);
      chain.append(used);
      is_cut = true;
      // Nothing of this part is left, so it counts as cut at whichever end of the location it
      // forms.
      if (!used) cut5 = cut3 = true;
    } else {
      chain.append(SeqLocCopy(&part));
    }
    // Cuts at inner ends set no flag, and flags that the caller has already set stay set.
    if (std::exchange(is_first, false)) *partial5 |= cut5;
  }
  *partial3 |= cut3;
  return is_cut ? SeqLocPackage(chain.release()) : nullptr;
}

const SeqLoc* last_part_on_page(const SeqLoc* location) {
  const SeqLoc* last = nullptr;
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice == SEQLOC_NULL) continue;
    const bool is_first = !last;
    last = &part;
    // On the minus strand the first real part is the answer. The strands of later parts aren't
    // looked at.
    if (is_first && SeqLocStrand(&part) == STRAND_MINUS) break;
  }
  return last;
}

IntervalFaults CheckForTransSplice(const SeqFeat* feature, bool over_origin, bool ignore_order) {
  IntervalFaults faults{};
  int steps_back = 0;
  const SeqInt* previous = nullptr;
  for (const SeqLoc& part : parts_of(feature->location)) {
    if (part.choice != SEQLOC_INT) continue;
    const auto* interval = record_of<SeqInt>(&part);
    // Positions on different sequences can't be compared, so such neighbours are passed over.
    if (previous && SeqIdForSameBioseq(previous->id, interval->id)) {
      steps_back += interval->strand == STRAND_MINUS ? previous->to < interval->to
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
  // On a circular plus strand, 900..999 followed by 0..50 is one step back, which the origin
  // accounts for. A second step is a fault even there.
  faults.bad_order = steps_back > (over_origin ? 1 : 0) && !any_order && !ignore_order;
  // The two primers of a pair lie on opposite strands by nature.
  if (subtype == FEATDEF_PRIMER_BIND) faults.mixed_strand = false;
  return faults;
}

}  // namespace quorl
