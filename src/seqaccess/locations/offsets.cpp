#include "seqaccess/locations/offsets.h"

#include <algorithm>
#include <cstdint>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/registry_hooks.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/regions.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/sequence_parts.h"

namespace quorl {

namespace {

// The sequence of an identifier for the length of a block, fetched when it is not loaded.
class FoundSequence {
 public:
  explicit FoundSequence(const SeqId* id) : found_(id ? BioseqFindCore(id) : nullptr) {
    if (!found_ && id) found_ = locked_ = BioseqLockById(id);
  }
  ~FoundSequence() {
    if (locked_) BioseqUnlock(locked_);
  }
  FoundSequence(const FoundSequence&) = delete;
  FoundSequence& operator=(const FoundSequence&) = delete;
  Bioseq* get() const { return found_; }

 private:
  Bioseq* found_;
  Bioseq* locked_ = nullptr;
};

// What one walk over the simple parts tells of a location.
struct Ends {
  const SeqLoc* first = nullptr;
  const SeqLoc* last = nullptr;
  bool all_minus = true;
  LocationPoint smallest, largest;
};

// The parts may lie on several sequences of one set: then their order there decides.
bool comes_first(SeqId* candidate, SeqId* kept) {
  return SeqIdComp(candidate, kept) == SEQID_COMP_DIFFERENT &&
         GetEarlierSeqIdPtr(candidate, kept) == candidate;
}

Ends find_ends(const SeqLoc* location) {
  Ends ends;
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice == SEQLOC_NULL || part.choice == SEQLOC_EMPTY) continue;  // without a position
    LocationPoint start{SeqLocStart(&part), SeqLocId(&part)};
    LocationPoint stop{SeqLocStop(&part), start.id};
    if (!ends.first) {
      ends.first = &part;
      ends.smallest = start;
      ends.largest = stop;
    }
    ends.last = &part;
    ends.all_minus &= SeqLocStrand(&part) == STRAND_MINUS;
    const bool comparable = SeqIdComp(start.id, ends.smallest.id) != SEQID_COMP_DIFFERENT;
    if (comparable ? start.position < ends.smallest.position
                   : comes_first(start.id, ends.smallest.id)) {
      ends.smallest = start;
    }
    const bool stops_comparable = SeqIdComp(stop.id, ends.largest.id) != SEQID_COMP_DIFFERENT;
    if (stops_comparable ? stop.position > ends.largest.position
                         : comes_first(ends.largest.id, stop.id)) {
      ends.largest = stop;
    }
  }
  return ends;
}

LocationPoint start_of(const SeqLoc* part) { return {SeqLocStart(part), SeqLocId(part)}; }
LocationPoint stop_of(const SeqLoc* part) { return {SeqLocStop(part), SeqLocId(part)}; }

LocationPoint point_at(const Ends& ends, uint8_t end, bool circular) {
  auto minus = [&](const SeqLoc* part) {
    return ends.all_minus || SeqLocStrand(part) == STRAND_MINUS;
  };
  switch (end) {
    case OFFSET_LEFT_END:
      return circular ? start_of(ends.all_minus ? ends.last : ends.first) : ends.smallest;
    case OFFSET_RIGHT_END:
      return circular ? stop_of(ends.all_minus ? ends.first : ends.last) : ends.largest;
    case OFFSET_BIO_START:
      return minus(ends.first) ? stop_of(ends.first) : start_of(ends.first);
    case OFFSET_BIO_STOP:
      return minus(ends.last) ? start_of(ends.last) : stop_of(ends.last);
    default:
      return {};
  }
}

bool on_circular_sequence(const SeqLoc* location) {
  const SeqId* id = SeqLocId(location);
  const Hold manager;  // or others might free what is found
  const Bioseq* loaded = id ? BioseqFindCore(id) : nullptr;
  return loaded && loaded->topology == TOPOLOGY_CIRCULAR;
}

// The location that a segmented or reference sequence is built from. The result lives on the stack
// of the caller and shares the segments.
SeqLoc segments_of(const Bioseq* sequence) {
  SeqLoc segments{};
  if (sequence->repr == REPR_SEG) {
    segments.choice = SEQLOC_MIX;
    segments.data.pointer_value = sequence_segments(sequence);
  } else {
    segments = *sequence_segments(sequence);
    segments.next = nullptr;
  }
  return segments;
}

// Damaged locations may be longer than any sequence.
int32_t as_offset(int64_t offset) {
  return static_cast<int32_t>(std::min<int64_t>(offset, INT32_MAX));
}

// Counts along the parts of a location.
PlaceInBioseq place_in_location(const SeqLoc* location, int32_t position, const Bioseq* sequence,
                                const SeqId* id) {
  int64_t offset = 0;
  for (const SeqLoc& part : parts_of(location)) {
    const SeqId* part_id = SeqLocId(&part);
    const bool matches =
        sequence ? SeqIdIn(part_id, sequence->id) : SeqIdForSameBioseq(part_id, id);
    if (matches) {
      if (part.choice == SEQLOC_WHOLE) return {as_offset(offset + position), false};
      const bool interval = part.choice == SEQLOC_INT, point = part.choice == SEQLOC_PNT;
      const int64_t from = SeqLocStart(&part), to = SeqLocStop(&part);
      if ((interval || point) && position >= from && position <= to) {
        const bool minus = SeqLocStrand(&part) == STRAND_MINUS;
        return {as_offset(offset + (minus ? to - position : position - from)), minus};
      }
    }
    offset += std::max(SeqLocLen(&part), 0);
  }
  return {};
}

// The sequences that a search has entered, each built of the next. A damaged record may be built of
// itself.
struct Entered {
  const Bioseq* sequence;
  const Entered* outer;
  int depth;
  bool holds(const Bioseq* other) const {
    return sequence == other || (outer && outer->holds(other));
  }
};

// The feature index knows the pieces of a delta sequence, and most segments.
PlaceInBioseq place_by_index(const LocationPoint& point, Bioseq* sequence) {
  SegmentIndexContext piece = {};
  const auto lies_on = [&](const Bioseq* part) {
    if (GenomePartToSegmentMap(sequence, part, point.position, point.position, &piece)) return true;
    // Of a segment that is a whole sequence, a damaged location may run over the end.
    return sequence->repr == REPR_SEG &&
           GenomePartToSegmentMap(sequence, part, 0, INT32_MAX, &piece) &&
           piece.location->choice == SEQLOC_WHOLE;
  };
  // Only what is loaded is known by other identifiers than this one.
  Bioseq named = {};
  named.id = point.id;
  if (!lies_on(&named) && !lies_on(BioseqFindCore(point.id))) return {};
  const bool minus = piece.strand == STRAND_MINUS;
  const int64_t passed = minus ? piece.to - point.position : point.position - piece.from;
  return {as_offset(piece.offset + passed), minus};
}

PlaceInBioseq place_in_pieces(const LocationPoint& point, Bioseq* delta) {
  if (SeqMgrGetBioseqContext(delta, nullptr)) return place_by_index(point, delta);
  const Owned<SeqLoc, SeqLocFree> pieces(DeltaSeqsToSeqLocs(sequence_delta_parts(delta)));
  const FoundSequence own(point.id);
  return place_in_location(pieces.get(), point.position, own.get(), point.id);
}

PlaceInBioseq place_in_sequence(const LocationPoint& point, Bioseq* sequence, const Entered* outer);

// For a point on a sequence that the segment's own is built of. The segment begins at the offset.
PlaceInBioseq place_within(const LocationPoint& point, const SeqLoc* segment, int64_t offset,
                           const Entered& entered) {
  const FoundSequence inner(SeqLocId(segment));
  if (!inner.get()) return {};
  const PlaceInBioseq within = place_in_sequence(point, inner.get(), &entered);
  const int32_t start = SeqLocStart(segment), stop = SeqLocStop(segment);
  if (within.offset < start || within.offset > stop || within.offset < 0) return {};
  const bool minus = SeqLocStrand(segment) == STRAND_MINUS;
  return {as_offset(offset + (minus ? stop - within.offset : within.offset - start)),
          within.turned != minus};
}

PlaceInBioseq place_in_sequence(const LocationPoint& point, Bioseq* sequence,
                                const Entered* outer) {
  if (!sequence || !point.id || (outer && outer->holds(sequence))) return {};
  const Entered entered{sequence, outer, outer ? outer->depth + 1 : 0};
  if (entered.depth > kMaxSequenceDepth) return {};
  if (SeqIdIn(point.id, sequence->id)) return {point.position, false};
  if (sequence->repr == REPR_DELTA) return place_in_pieces(point, sequence);
  if (!sequence_segments(sequence)) return {};
  if (const auto* deep = deep_segments(sequence)) {
    PlaceInBioseq place = place_by_index(point, sequence);
    for (const SegmentIndexContext& segment : *deep) {
      if (place.offset >= 0) break;
      place = place_within(point, segment.location, segment.offset, entered);
    }
    return place;
  }

  const SeqLoc segments = segments_of(sequence);
  const FoundSequence own(point.id);
  const PlaceInBioseq direct = place_in_location(&segments, point.position, own.get(), point.id);
  if (direct.offset >= 0) return direct;

  int64_t offset = 0;
  for (const SeqLoc& part : parts_of(&segments)) {
    const PlaceInBioseq place = place_within(point, &part, offset, entered);
    if (place.offset >= 0) return place;
    offset += std::max(SeqLocLen(&part), 0);
  }
  return {};
}

}  // namespace

bool GetThePointForOffsetEx(const SeqLoc* location, LocationPoint* point, uint8_t end,
                            bool circular) {
  const Ends ends = find_ends(location);
  if (!ends.first) return false;
  *point = point_at(ends, end, circular);
  return point->valid();
}

bool GetThePointForOffset(const SeqLoc* location, LocationPoint* point, uint8_t end) {
  return GetThePointForOffsetEx(location, point, end, on_circular_sequence(location));
}

bool GetPointsForLeftAndRightOffsets(const SeqLoc* location, LocationPoint* left,
                                     LocationPoint* right, bool circular) {
  const Ends ends = find_ends(location);
  if (!ends.first) return false;
  *left = point_at(ends, OFFSET_LEFT_END, circular);
  *right = point_at(ends, OFFSET_RIGHT_END, circular);
  return left->valid() && right->valid();
}

int32_t CheckPointInBioseq(const LocationPoint& point, Bioseq* sequence) {
  return find_in_bioseq(point, sequence).offset;
}

PlaceInBioseq find_in_bioseq(const LocationPoint& point, Bioseq* sequence) {
  return place_in_sequence(point, sequence, nullptr);
}

int32_t CheckOffsetInLoc(const SeqLoc* location, int32_t position, const Bioseq* sequence,
                         const SeqId* id) {
  return place_in_location(location, position, sequence, id).offset;
}

int32_t GetOffsetInLoc(const SeqLoc* of, const SeqLoc* in, uint8_t end) {
  LocationPoint point;
  if (!of || !in || !GetThePointForOffset(of, &point, end)) return -1;
  if (IS_one_loc(in, false)) return CheckOffsetInLoc(in, point.position, nullptr, point.id);
  const FoundSequence sequence(point.id);
  return CheckOffsetInLoc(in, point.position, sequence.get(), point.id);
}

int32_t GetOffsetInBioseqEx(const SeqLoc* location, Bioseq* sequence, uint8_t end, bool circular) {
  LocationPoint point;
  if (!location || !sequence || !GetThePointForOffsetEx(location, &point, end, circular)) {
    return -1;
  }
  return CheckPointInBioseq(point, sequence);
}

int32_t GetOffsetInBioseq(const SeqLoc* location, Bioseq* sequence, uint8_t end) {
  return GetOffsetInBioseqEx(location, sequence, end, on_circular_sequence(location));
}

void GetLeftAndRightOffsetsInBioseq(const SeqLoc* location, Bioseq* sequence, int32_t* left,
                                    int32_t* right, bool circular) {
  LocationPoint points[2];
  const bool found = location && sequence &&
                     GetPointsForLeftAndRightOffsets(location, &points[0], &points[1], circular);
  if (left) *left = found ? CheckPointInBioseq(points[0], sequence) : -1;
  if (right) *right = found ? CheckPointInBioseq(points[1], sequence) : -1;
}

SeqId* GetEarlierSeqIdPtr(SeqId* a, SeqId* b) {
  if (!a || !b) return a ? a : b;
  if (SeqIdComp(a, b) == SEQID_COMP_SAME) return a;
  const Bioseq *first = BioseqFind(a), *second = BioseqFind(b);
  if (!first || !second) return second ? b : a;
  if (first->index.parent_type != OBJ_BIOSEQSET || first->index.parent != second->index.parent) {
    return nullptr;
  }
  auto* set = static_cast<const BioseqSet*>(first->index.parent);
  for (const SeqEntry& entry : each(set ? set->seq_set : nullptr)) {
    if (entry.data.pointer_value == first) return a;
    if (entry.data.pointer_value == second) return b;
  }
  return nullptr;
}

int16_t SeqLocOrder(const SeqLoc* a, const SeqLoc* b, Bioseq* sequence) {
  const int32_t start_a = GetOffsetInBioseq(a, sequence, OFFSET_LEFT_END);
  const int32_t start_b = GetOffsetInBioseq(b, sequence, OFFSET_LEFT_END);
  if (start_a < 0) return start_b < 0 ? 3 : 2;
  if (start_b < 0) return -2;
  return start_a < start_b ? -1 : start_a > start_b;
}

uint8_t SeqLocMol(const SeqLoc* location) {
  // The type so far (row, 0 for none yet) with the next part's type (column, from dna on).
  static constexpr uint8_t kCombined[5][4] = {
      {1, 2, 3, 4}, {1, 4, 0, 4}, {4, 2, 0, 4}, {0, 0, 3, 0}, {4, 4, 0, 4}};
  uint8_t common = 0;
  for (const SeqLoc& part : parts_of(location)) {
    const SeqId* id = SeqLocId(&part);
    if (!id) continue;
    const FoundSequence sequence(id);
    const uint8_t molecule = sequence.get() ? sequence.get()->mol : 0;
    if (molecule < 1 || molecule > 4) return 0;
    common = kCombined[common][molecule - 1];
    if (common == 0) return 0;
  }
  return common;
}

}  // namespace quorl
