// Which ends of a location are partial, and marking them so (seqloc.h).
#include "objects/descriptor.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_context.h"

namespace quorl {

namespace {

// Where a simple part stands in its location.
struct Place {
  bool first, last;
};

// The bit for a partial end: it counts as the start or stop only at that end of the location.
uint32_t start_or_internal(Place place) { return place.first ? PARTIAL_START : PARTIAL_INTERNAL; }
uint32_t stop_or_internal(Place place) { return place.last ? PARTIAL_STOP : PARTIAL_INTERNAL; }

// The same end, away from the end of its sequence, is four bits further up.
uint32_t with_distance(uint32_t bit, bool away_from_end) {
  return away_from_end ? bit | bit << 4 : bit;
}

int32_t limit_of(const IntFuzz* fuzz) { return fuzz && fuzz->choice == FUZZ_LIM ? fuzz->a : -1; }

uint32_t ends_of_interval(const SeqInt* interval, Place place, bool fetch) {
  const bool minus = interval->strand == STRAND_MINUS;
  uint32_t ends = 0;
  switch (limit_of(interval->if_from)) {
    case LIM_UNK:
    case LIM_LT:
      ends |= with_distance(minus ? stop_or_internal(place) : start_or_internal(place),
                            interval->from != 0);
      break;
    case LIM_GT:
      ends |= PARTIAL_LIMIT_WRONG;
      break;
    default:
      break;
  }
  switch (limit_of(interval->if_to)) {
    case LIM_UNK:
    case LIM_GT: {
      const int32_t length = sequence_length(interval->id, fetch);
      ends |= with_distance(minus ? start_or_internal(place) : stop_or_internal(place),
                            length >= 0 && interval->to != length - 1);
      break;
    }
    case LIM_LT:
      ends |= PARTIAL_LIMIT_WRONG;
      break;
    default:
      break;
  }
  return ends;
}

uint32_t ends_of_point(const IntFuzz* fuzz, Place place) {
  const int32_t limit = limit_of(fuzz);
  if (limit != LIM_UNK && limit != LIM_GT && limit != LIM_LT) return 0;
  if (place.first) return place.last ? PARTIAL_START | PARTIAL_STOP : PARTIAL_START;
  return place.last ? PARTIAL_STOP : PARTIAL_INTERNAL;
}

enum class Missing { nothing, somewhere, left, right, both };

uint32_t ends_missing(Missing missing, Place place) {
  switch (missing) {
    case Missing::somewhere:
      return PARTIAL_OTHER;
    case Missing::both:
      return PARTIAL_START | PARTIAL_STOP;
    case Missing::left:
      return start_or_internal(place);
    case Missing::right:
      return stop_or_internal(place);
    default:
      return 0;
  }
}

// What the descriptors of the sequence, and those of the sets around it, say of its ends.
uint32_t ends_of_sequence(Bioseq* sequence, Place place) {
  uint32_t ends = 0;
  BioseqContext* context = BioseqContextNew(sequence);
  const SeqDescr* info = nullptr;
  bool any_info = false;
  while ((info = BioseqContextGetSeqDescr(context, DESCR_MOLINFO, info, nullptr))) {
    any_info = true;
    switch (static_cast<const MolInfo*>(info->data.pointer_value)->completeness) {
      case COMPLETENESS_PARTIAL:
        ends |= ends_missing(Missing::somewhere, place);
        break;
      case COMPLETENESS_NO_LEFT:
        ends |= ends_missing(Missing::left, place);
        break;
      case COMPLETENESS_NO_RIGHT:
        ends |= ends_missing(Missing::right, place);
        break;
      case COMPLETENESS_NO_ENDS:
        ends |= ends_missing(Missing::both, place);
        break;
      default:
        break;
    }
  }
  const SeqDescr* modifiers = nullptr;
  while (!any_info &&
         (modifiers = BioseqContextGetSeqDescr(context, DESCR_MODIF, modifiers, nullptr))) {
    for (const ValNode& modifier : each(static_cast<ValNode*>(modifiers->data.pointer_value))) {
      switch (modifier.data.int_value) {
        case KXBBMOD_PARTIAL:
          ends |= ends_missing(Missing::somewhere, place);
          break;
        case KXBBMOD_NO_LEFT:
          ends |= ends_missing(Missing::left, place);
          break;
        case KXBBMOD_NO_RIGHT:
          ends |= ends_missing(Missing::right, place);
          break;
        default:
          break;
      }
    }
  }
  BioseqContextFree(context);
  return ends;
}

// The sequence is locked in any case, because the cache may ditch its descriptors.
uint32_t ends_of_whole(const SeqId* id, Place place, bool fetch) {
  Bioseq* locked = fetch ? BioseqLockById(id) : BioseqLock(BioseqFind(id));
  if (!locked) return 0;
  const uint32_t ends = ends_of_sequence(locked, place);
  BioseqUnlock(locked);
  return ends;
}

uint32_t ends_of_part(const SeqLoc* part, Place place, bool fetch) {
  const void* data = part->data.pointer_value;
  switch (part->choice) {
    case SEQLOC_NULL:
      return place.first ? PARTIAL_START : place.last ? PARTIAL_STOP : PARTIAL_INTERNAL;
    case SEQLOC_WHOLE:
      return ends_of_whole(static_cast<const SeqId*>(data), place, fetch);
    case SEQLOC_INT:
      return ends_of_interval(static_cast<const SeqInt*>(data), place, fetch);
    case SEQLOC_PNT:
      return ends_of_point(static_cast<const SeqPnt*>(data)->fuzz, place);
    case SEQLOC_PACKED_PNT:
      return ends_of_point(static_cast<const PackSeqPnt*>(data)->fuzz, place);
    default:
      return 0;
  }
}

// ---- Marking ends as partial

void remove_fuzz(IntFuzz** fuzz) { *fuzz = IntFuzzFree(*fuzz); }

// Limits that say where the location lies, as between two bases, are no partial ends.
bool tells_partial(const IntFuzz* fuzz) {
  const int32_t limit = limit_of(fuzz);
  return limit == LIM_UNK || limit == LIM_GT || limit == LIM_LT;
}

void mark_end(IntFuzz** fuzz, bool partial, int32_t limit) {
  if (!partial && !tells_partial(*fuzz)) return;
  remove_fuzz(fuzz);
  if (partial) *fuzz = new_limit(limit);
}

// The one mark of a point serves for both ends. It can't say that both are partial.
void mark_point(IntFuzz** fuzz, uint8_t strand, Place place, bool partial5, bool partial3) {
  const bool start = place.first && partial5, stop = place.last && partial3;
  if (start && stop) return;
  mark_end(fuzz, start || stop, start != (strand == STRAND_MINUS) ? LIM_LT : LIM_GT);
}

void mark_part(SeqLoc* part, Place place, bool partial5, bool partial3) {
  switch (part->choice) {
    case SEQLOC_INT: {
      auto* interval = record_of<SeqInt>(part);
      const bool minus = interval->strand == STRAND_MINUS;
      if (minus ? place.last : place.first) {
        mark_end(&interval->if_from, minus ? partial3 : partial5, LIM_LT);
      }
      if (minus ? place.first : place.last) {
        mark_end(&interval->if_to, minus ? partial5 : partial3, LIM_GT);
      }
      break;
    }
    case SEQLOC_PNT: {
      auto* point = record_of<SeqPnt>(part);
      mark_point(&point->fuzz, point->strand, place, partial5, partial3);
      break;
    }
    case SEQLOC_PACKED_PNT: {
      auto* points = record_of<PackSeqPnt>(part);
      mark_point(&points->fuzz, points->strand, place, partial5, partial3);
      break;
    }
    default:
      break;
  }
}

// A whole sequence has no ends of its own that could be marked.
void name_ends(SeqLoc* whole) {
  auto* id = record_of<SeqId>(whole);
  const int32_t length = sequence_length(id, false);
  if (length < 1) return;
  const Owned<SeqLoc, SeqLocFree> interval(SeqLocIntNew(0, length - 1, STRAND_UNKNOWN, id));
  std::swap(whole->choice, interval->choice);
  std::swap(whole->data, interval->data);
}

}  // namespace

void SetSeqLocPartial(SeqLoc* location, bool partial5, bool partial3) {
  SeqLoc *first = nullptr, *last = nullptr;
  for (SeqLoc& part : parts_of(location)) {
    if (!first) first = &part;
    last = &part;
  }
  if (!first) return;
  if (first->choice == SEQLOC_WHOLE && partial5) name_ends(first);
  if (last->choice == SEQLOC_WHOLE && partial3) name_ends(last);
  mark_part(first, {true, first == last}, partial5, partial3);
  if (first != last) mark_part(last, {false, true}, partial5, partial3);
}

void FreeAllFuzz(SeqLoc* location) {
  for (SeqLoc& part : parts_of(location)) {
    switch (part.choice) {
      case SEQLOC_INT:
        remove_fuzz(&record_of<SeqInt>(&part)->if_from);
        remove_fuzz(&record_of<SeqInt>(&part)->if_to);
        break;
      case SEQLOC_PNT:
        remove_fuzz(&record_of<SeqPnt>(&part)->fuzz);
        break;
      case SEQLOC_PACKED_PNT:
        remove_fuzz(&record_of<PackSeqPnt>(&part)->fuzz);
        break;
      case SEQLOC_BOND:
        for (SeqPnt* point : {record_of<SeqBond>(&part)->a, record_of<SeqBond>(&part)->b}) {
          if (point) remove_fuzz(&point->fuzz);
        }
        break;
      default:
        break;
    }
  }
}

bool LocationHasNullsBetween(const SeqLoc* location) {
  bool after_part = false, after_null = false;
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice == SEQLOC_NULL) {
      after_null = after_part;
    } else {
      if (after_null) return true;
      after_part = true;
    }
  }
  return false;
}

uint32_t SeqLocPartialCheckEx(const SeqLoc* location, bool fetch) {
  uint32_t ends = 0;
  const SeqLoc* part = SeqLocFindNext(location, nullptr);
  for (bool first = true; part; first = false) {
    const SeqLoc* next = SeqLocFindNext(location, part);
    ends |= ends_of_part(part, {first, !next}, fetch);
    part = next;
  }
  return ends;
}

uint32_t SeqLocPartialCheck(const SeqLoc* location) { return SeqLocPartialCheckEx(location, true); }

bool CheckSeqLocForPartial(const SeqLoc* location, bool* partial5, bool* partial3) {
  const uint32_t ends = SeqLocPartialCheckEx(location, false);
  if (partial5) *partial5 = ends & PARTIAL_START;
  if (partial3) *partial3 = ends & PARTIAL_STOP;
  return ends & (PARTIAL_START | PARTIAL_STOP);
}

}  // namespace quorl
