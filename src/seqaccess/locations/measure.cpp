// Parts, ends, strand and length of locations, and new ones (seqloc.h).
#include <algorithm>

#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/registry.h"
#include "objmgr/sequence_hooks.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// The location has to be divisible and `current`, if given, has to be something that a walk can
// return. An equiv passes as `current` in every walk but SEQLOC_WALK_EQUIV_PARTS, because the walk
// that opens only the outer equiv still returns nested ones whole.
bool can_be_walked(const SeqLoc* location, const SeqLoc* current, uint8_t walk) {
  return location && !IS_one_loc(location, walk == SEQLOC_WALK_EQUIV_WHOLE) &&
         (!current || IS_one_loc(current, walk != SEQLOC_WALK_EQUIV_PARTS));
}

// The largest or smallest value that `measure` gives for the parts; negative ones don't count.
template <class Measure, class Better>
int32_t extreme_of_parts(const SeqLoc* location, Measure measure, Better better) {
  // SeqLocId gives null for parts on different sequences, whose positions can't be compared, so
  // the answer is -1 then.
  if (!SeqLocId(location)) return -1;
  int32_t best = -1;
  for (const SeqLoc& part : each(parts_chain(location))) {
    const int32_t value = measure(&part);
    // The test for `best < 0` lets the first usable value in; without it -1 would win each
    // comparison for the smallest.
    if (value >= 0 && (best < 0 || better(value, best))) best = value;
  }
  return best;
}

// Records from outside may name positions that no sequence has.
int32_t as_length(int64_t length) {
  // The callers compute in 64 bits because to - from + 1 can leave the 32-bit range: 0 to
  // 2147483647 gives 2147483648, which is cut to 2147483647 here.
  return int32_t(std::clamp<int64_t>(length, INT32_MIN, INT32_MAX));
}

}  // namespace

// Tells leaves from locations whose parts have to be walked. An equiv is either, as the caller
// chooses.
bool IS_one_loc(const SeqLoc* location, bool equiv_is_one) {
  if (!location) return false;
  switch (location->choice) {
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_FEAT:
      return false;
    case SEQLOC_EQUIV:
      return equiv_is_one;
    case SEQLOC_NULL:
    case SEQLOC_EMPTY:
    case SEQLOC_WHOLE:
    case SEQLOC_INT:
    case SEQLOC_PNT:
    case SEQLOC_PACKED_PNT:
    case SEQLOC_BOND:
      return true;
    default:
      // An unknown choice is reported but counts as one location, so that no walk takes its data
      // for a chain of parts.
      post_error("SeqAccess", SEV_ERROR, 0, 0, "IS_one_seq: unsupported seqloc [%d]",
                 location->choice);
      return true;
  }
}

// Returns the leaf after `current`, or the first one when `current` is null. While `current` is
// set the walk is still searching; once it is met, `current` is cleared and the next leaf is the
// answer. With A, mix(B, C), D and `current` at C, the inner call runs out of parts but sets
// `found`, so the outer loop clears its own `current` and returns D.
SeqLoc* SeqLocNext(const SeqLoc* chain, const SeqLoc* current, uint8_t walk, bool* found) {
  const bool equiv_is_one = walk == SEQLOC_WALK_EQUIV_WHOLE;
  // Only the outer level opens an equiv in this walk; below it, equivs come back whole.
  const uint8_t inner_walk =
      walk == SEQLOC_WALK_FIRST_EQUIV_PARTS ? uint8_t(SEQLOC_WALK_EQUIV_WHOLE) : walk;
  for (const SeqLoc& node : each(chain)) {
    if (IS_one_loc(&node, equiv_is_one)) {
      // The result points into the chain itself and is no copy, so it can serve as `current` in
      // the next call.
      if (!current) return const_cast<SeqLoc*>(&node);
      if (&node == current) {
        *found = true;
        current = nullptr;
      }
    } else if (node.choice != SEQLOC_FEAT) {
      bool passed = false;
      // `passed` is needed besides the result: null alone could mean that `current` isn't in this
      // node or that it was the last leaf of it.
      SeqLoc* part = SeqLocNext(parts_chain(&node), current, inner_walk, &passed);
      if (passed) {
        *found = true;
        current = nullptr;
      }
      if (part) return part;
    }
  }
  return nullptr;
}

// Walks one location and never its siblings. A location that is a single leaf is returned once,
// and then null ends the loop.
SeqLoc* SeqLocFindPart(const SeqLoc* location, const SeqLoc* current, uint8_t walk) {
  if (!location) return nullptr;
  if (IS_one_loc(location, walk == SEQLOC_WALK_EQUIV_WHOLE)) {
    if (!current) return const_cast<SeqLoc*>(location);
    if (current == location) return nullptr;
  }
  if (!can_be_walked(location, current, walk)) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "Invalid arguments to SeqLocFindNext");
    return nullptr;
  }
  // A shortcut for the usual step to a sibling, which saves searching from the start again. A
  // sibling that has to be opened goes through the full walk below.
  if (current && current->next && IS_one_loc(current->next, walk != SEQLOC_WALK_EQUIV_PARTS)) {
    return current->next;
  }
  // The copy of the head node is cut off from what follows `location` in its own chain. The parts
  // are shared with the original, so the pointers returned are still the caller's nodes.
  SeqLoc alone = *location;
  alone.next = nullptr;
  bool found = false;
  return SeqLocNext(&alone, current, walk, &found);
}

SeqLoc* SeqLocFindNext(const SeqLoc* location, const SeqLoc* current) {
  return SeqLocFindPart(location, current, SEQLOC_WALK_EQUIV_PARTS);
}

// The identifier is borrowed from the location. For several parts it is the first one found,
// provided that the others match it; null means none, or more than one sequence.
SeqId* SeqLocId(const SeqLoc* location) {
  if (!location) return nullptr;
  void* data = location->data.pointer_value;
  switch (location->choice) {
    case SEQLOC_EMPTY:
    case SEQLOC_WHOLE:
      return static_cast<SeqId*>(data);
    case SEQLOC_INT:
      return static_cast<SeqInt*>(data)->id;
    case SEQLOC_PNT:
      return static_cast<SeqPnt*>(data)->id;
    case SEQLOC_PACKED_PNT:
      return static_cast<PackSeqPnt*>(data)->id;
    case SEQLOC_BOND: {
      const SeqPnt* a = static_cast<SeqBond*>(data)->a;
      return a ? a->id : nullptr;
    }
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_EQUIV: {
      SeqId* common = nullptr;
      for (const SeqLoc& part : each(parts_chain(location))) {
        // A null part names no sequence and must not spoil the match of the others.
        if (part.choice == SEQLOC_NULL) continue;
        SeqId* id = SeqLocId(&part);
        if (!common) {
          common = id;
        } else if (!SeqIdMatch(id, common)) {
          return nullptr;
        }
      }
      return common;
    }
    default:
      return nullptr;
  }
}

// Tries the cheapest source first: a loaded sequence, then the application, then a fetch under a
// lock. Gives -1 when the length isn't known, and without `fetch` it looks at loaded sequences
// only.
int32_t sequence_length(const SeqId* id, bool fetch) {
  if (!id) return -1;
  {
    const Hold manager;  // or others might free what is found
    if (const Bioseq* loaded = BioseqFindCore(id)) return loaded->length;
  }
  if (!fetch) return -1;
  if (id->choice == SEQID_KX) {
    // Zero or less means that the application has no answer, and the sequence is fetched after
    // all.
    if (const int32_t length = length_from_application(id->data.int_value); length > 0) {
      return length;
    }
  }
  Bioseq* locked = BioseqLockById(id);
  if (!locked) return -1;
  // The length is read before the unlock, since the record is ours only while it is locked.
  const int32_t length = locked->length;
  BioseqUnlock(locked);
  return length;
}

// The leftmost position whatever the strand, or -1. A bond is the exception: its start is the
// position of `a`, even if `b` lies further left.
int32_t SeqLocStart(const SeqLoc* location) {
  if (!location) return -1;
  const void* data = location->data.pointer_value;
  switch (location->choice) {
    case SEQLOC_WHOLE:
      return 0;
    case SEQLOC_INT:
      return static_cast<const SeqInt*>(data)->from;
    case SEQLOC_PNT:
      return static_cast<const SeqPnt*>(data)->point;
    case SEQLOC_PACKED_PNT:
      return point_range(static_cast<const PackSeqPnt*>(data)).first;
    case SEQLOC_BOND: {
      const SeqPnt* a = static_cast<const SeqBond*>(data)->a;
      return a ? a->point : -1;
    }
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_EQUIV:
      // The function hands itself over as the measure, so nested locations are searched to any
      // depth.
      return extreme_of_parts(location, SeqLocStart, std::less<>());
    default:
      return -1;
  }
}

// The counterpart of SeqLocStart, but a whole location may have to fetch its sequence to learn
// where it ends.
int32_t SeqLocStop(const SeqLoc* location) {
  if (!location) return -1;
  const void* data = location->data.pointer_value;
  switch (location->choice) {
    case SEQLOC_WHOLE: {
      const int32_t length = sequence_length(static_cast<const SeqId*>(data), true);
      // An empty sequence gives -1 too, the same as an unknown length.
      return length < 0 ? -1 : length - 1;
    }
    case SEQLOC_INT:
      return static_cast<const SeqInt*>(data)->to;
    case SEQLOC_PNT:
      return static_cast<const SeqPnt*>(data)->point;
    case SEQLOC_PACKED_PNT:
      return point_range(static_cast<const PackSeqPnt*>(data)).second;
    case SEQLOC_BOND: {
      auto* bond = static_cast<const SeqBond*>(data);
      return bond->b ? bond->b->point : bond->a ? bond->a->point : -1;
    }
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_EQUIV:
      return extreme_of_parts(location, SeqLocStop, std::greater<>());
    default:
      return -1;
  }
}

// One strand for the whole location, combined part by part with common_strand.
uint8_t SeqLocStrand(const SeqLoc* location) {
  if (!location) return STRAND_UNKNOWN;
  const void* data = location->data.pointer_value;
  switch (location->choice) {
    case SEQLOC_WHOLE:
      return STRAND_BOTH;
    case SEQLOC_INT:
      return static_cast<const SeqInt*>(data)->strand;
    case SEQLOC_PNT:
      return static_cast<const SeqPnt*>(data)->strand;
    case SEQLOC_PACKED_PNT:
      return static_cast<const PackSeqPnt*>(data)->strand;
    case SEQLOC_BOND: {
      const SeqPnt* a = static_cast<const SeqBond*>(data)->a;
      return a ? a->strand : uint8_t(STRAND_UNKNOWN);
    }
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_EQUIV:
      break;
    default:
      return STRAND_UNKNOWN;
  }
  // This also ensures that there is a first part to read below, since an empty chain has no
  // identifier.
  if (!SeqLocId(location)) return STRAND_UNKNOWN;
  const SeqLoc* first = parts_chain(location);
  uint8_t common = SeqLocStrand(first);
  for (const SeqLoc& part : each(first->next)) {
    if (part.choice == SEQLOC_NULL || part.choice == SEQLOC_EMPTY) continue;
    common = common_strand(common, SeqLocStrand(&part));
    if (common == STRAND_OTHER) break;
  }
  return common;
}

// A length of -1 means that it can't be told, as for a bond or a feature, and one such part makes
// the whole sum unknown.
int32_t SeqLocLen(const SeqLoc* location) {
  if (!location) return -1;
  const void* data = location->data.pointer_value;
  switch (location->choice) {
    case SEQLOC_NULL:
    case SEQLOC_EMPTY:
      return 0;
    case SEQLOC_WHOLE:
      return sequence_length(static_cast<const SeqId*>(data), true);
    case SEQLOC_INT: {
      auto* interval = static_cast<const SeqInt*>(data);
      return as_length(int64_t{interval->to} - interval->from + 1);
    }
    case SEQLOC_PNT:
      return 1;
    case SEQLOC_PACKED_PNT: {
      const auto [start, stop] = point_range(static_cast<const PackSeqPnt*>(data));
      // Packed points count as the stretch that they span, not by their number: points 10 and 20
      // give 11.
      return as_length(int64_t{stop} - start + 1);
    }
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_EQUIV: {
      int64_t sum = 0;
      int32_t count = 0;
      for (const SeqLoc& part : each(parts_chain(location))) {
        const int32_t length = SeqLocLen(&part);
        if (length < 0) return -1;
        sum += length;
        ++count;
      }
      // Alternatives are averaged, rounding down, instead of added: lengths 100 and 151 give 251 /
      // 2 = 125.
      return as_length(location->choice == SEQLOC_EQUIV && count > 0 ? sum / count : sum);
    }
    default:
      return -1;
  }
}

// Lists the lengths of the parts, or with `gaps` those of the null and empty ones. `count` is the
// next free index and is passed through the recursion, so a caller starts with 0 and gets the
// total back. With null `lengths` it only counts, which tells how large the array must be.
int32_t SeqLocGetSegLens(const SeqLoc* location, int32_t* lengths, int32_t count, bool gaps) {
  if (!location) return count;
  switch (location->choice) {
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_EQUIV:
      for (const SeqLoc& part : each(parts_chain(location))) {
        count = SeqLocGetSegLens(&part, lengths, count, gaps);
      }
      return count;
    case SEQLOC_WHOLE:
    case SEQLOC_INT:
    case SEQLOC_PNT:
    case SEQLOC_PACKED_PNT:
      if (gaps) return count;
      break;
    case SEQLOC_NULL:
    case SEQLOC_EMPTY:
      break;
    default:
      return count;
  }
  if (lengths) lengths[count] = SeqLocLen(location);
  return count + 1;
}

// Unknown is taken for plus, so turning it twice gives plus and not unknown again.
uint8_t StrandCmp(uint8_t strand) {
  switch (strand) {
    case STRAND_UNKNOWN:
    case STRAND_PLUS:
      return STRAND_MINUS;
    case STRAND_MINUS:
      return STRAND_PLUS;
    case STRAND_BOTH:
      return STRAND_BOTH_REV;
    case STRAND_BOTH_REV:
      return STRAND_BOTH;
    default:
      return strand;
  }
}

// Turns the location in place: each part changes its strand and the chain is reversed, so A, B on
// plus becomes B, A on minus. Positions stay as they are.
bool SeqLocRevCmp(SeqLoc* location) {
  if (!location) return false;
  void* data = location->data.pointer_value;
  // Either end of a bond may be missing, hence the test for null.
  auto turn = [](auto* record) {
    if (record) record->strand = StrandCmp(record->strand);
  };
  switch (location->choice) {
    case SEQLOC_NULL:
    case SEQLOC_EMPTY:
    case SEQLOC_WHOLE:
    case SEQLOC_FEAT:
      return true;
    case SEQLOC_INT:
      turn(static_cast<SeqInt*>(data));
      return true;
    case SEQLOC_PNT:
      turn(static_cast<SeqPnt*>(data));
      return true;
    case SEQLOC_PACKED_PNT:
      turn(static_cast<PackSeqPnt*>(data));
      return true;
    case SEQLOC_BOND:
      turn(static_cast<SeqBond*>(data)->a);
      turn(static_cast<SeqBond*>(data)->b);
      return true;
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
    case SEQLOC_EQUIV: {
      SeqLoc* reversed = nullptr;
      for (SeqLoc& part : each(parts_chain(location))) {
        SeqLocRevCmp(&part);
        // Puts the part at the head of the reversed chain. This overwrites its link during the
        // loop, so `each` must have read the next node before.
        part.next = std::exchange(reversed, &part);
      }
      location->data.pointer_value = reversed;
      return true;
    }
    default:
      return false;
  }
}

// For an interval, -1 and STRAND_UNKNOWN leave the old value. For a point, `from` and `strand` are
// stored whatever they are and `to` is ignored. Other kinds stay untouched.
void update_seq_loc(int32_t from, int32_t to, uint8_t strand, SeqLoc* location) {
  if (location->choice == SEQLOC_INT) {
    auto* interval = record_of<SeqInt>(location);
    if (from != -1) interval->from = from;
    if (to != -1) interval->to = to;
    if (strand != STRAND_UNKNOWN) interval->strand = strand;
  } else if (location->choice == SEQLOC_PNT) {
    record_of<SeqPnt>(location)->point = from;
    record_of<SeqPnt>(location)->strand = strand;
  }
}

// The location gets its own copy of the identifier. The ends are stored as given, without a check
// of their order.
SeqLoc* SeqLocIntNew(int32_t from, int32_t to, uint8_t strand, const SeqId* id) {
  if (!id) return nullptr;
  SeqInt* interval = SeqIntNew();
  interval->from = from;
  interval->to = to;
  interval->strand = strand;
  interval->id = SeqIdDup(id);
  return ValNodeAddPointer(nullptr, SEQLOC_INT, interval);
}

SeqLoc* SeqLocPntNew(int32_t position, uint8_t strand, const SeqId* id, bool fuzzy) {
  if (!id) return nullptr;
  SeqPnt* point = SeqPntNew();
  point->point = position;
  point->strand = strand;
  point->id = SeqIdDup(id);
  if (fuzzy) point->fuzz = new_limit(LIM_UNK);
  return ValNodeAddPointer(nullptr, SEQLOC_PNT, point);
}

SeqLoc* whole_location(const SeqId* id) {
  if (!id) return nullptr;
  // For a whole location the node holds the identifier directly, with no record between.
  return ValNodeAddPointer(nullptr, SEQLOC_WHOLE, SeqIdDup(id));
}

}  // namespace quorl
