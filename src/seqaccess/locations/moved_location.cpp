/*
 * Rebuilds a location after its sequence was cut down to some stretches that moved, perhaps turned
 * to the other strand. Mover goes through the location recursively: pieces() finds what is left of
 * a stretch, and the methods for each kind build new records from that. On the way, note_lost and
 * note_kept count residues gone before the first and after the last kept part, so parts must be
 * visited in biological order. move_all uses these counts at the end to mark the result as
 * partial. The old location is only read.
 */
#include "seqaccess/locations/moved_location.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/mapped_fuzz.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// What is left of an interval: where it lies now, and where it lay.
struct Piece {
  // Both pairs include their last position. In a turned stretch `from` is where `old_to` went.
  int32_t from, to;
  int32_t old_from, old_to;
};

// Holds the counts for a single location, and refers to the move, which has to outlive it.
class Mover {
 public:
  explicit Mover(const SequenceMove& move) : move_(move) {}

  MovedLocation move_all(const SeqLoc* location);

 private:
  bool lies_here(const SeqId* id) const { return id && SeqIdIn(id, move_.sequence->id); }
  // Without a new identifier this is an edit in place, and parts keep the one that they have.
  const SeqId* new_id(const SeqId* old) const { return move_.new_id ? move_.new_id : old; }
  uint8_t new_strand(uint8_t old) const { return move_.turned ? StrandCmp(old) : old; }
  std::vector<Piece> pieces(int32_t from, int32_t to) const;
  std::optional<int32_t> place(int32_t position) const;
  IntFuzz* fuzz(const IntFuzz* old) const;

  // A chain; null for nothing.
  SeqLoc* part(const SeqLoc* old);
  SeqLoc* interval(const SeqInt& old);
  SeqPnt* point(const SeqPnt* old);
  SeqLoc* points(const PackSeqPnt* old);
  SeqLoc* bond(const SeqBond* old);
  SeqLoc* parts(const SeqLoc* old);
  // Counts what is gone at the ends, part after part.
  void note_lost(int64_t residues) { (any_kept_ ? lost_behind_ : lost_before_) += residues; }
  void note_kept() {
    any_kept_ = true;
    // What was lost since the previous kept part turns out to lie inside the location, not at its
    // end, so it is forgotten.
    lost_behind_ = 0;
  }

  const SequenceMove& move_;
  bool any_kept_ = false;
  int64_t lost_before_ = 0, lost_behind_ = 0;
};

// Cuts from..to along the kept stretches, left to right by old position. The binary search needs
// them sorted and apart from each other.
std::vector<Piece> Mover::pieces(int32_t from, int32_t to) const {
  std::vector<Piece> found;
  auto stretch = std::ranges::partition_point(
      move_.kept, [from](const KeptStretch& kept) { return kept.to < from; });
  for (; stretch != move_.kept.end() && stretch->from <= to; ++stretch) {
    const int32_t left = std::max(from, stretch->from), right = std::min(to, stretch->to);
    // If 100..199 lands at 0, then 150..160 goes to 50..60, or when turned to 199 - 160 = 39, that
    // is 39..49.
    const int32_t offset =
        stretch->lands + (move_.turned ? stretch->to - right : left - stretch->from);
    const Piece piece{offset, offset + right - left, left, right};
    if (found.empty() || move_.split) {
      found.push_back(piece);
    } else {
      Piece& whole = found.front();
      // Without `split` the piece grows over the stretches met so far, gaps between them included.
      whole = {std::min(whole.from, piece.from), std::max(whole.to, piece.to), whole.old_from,
               piece.old_to};
    }
  }
  return found;
}

std::optional<int32_t> Mover::place(int32_t position) const {
  const std::vector<Piece> found = pieces(position, position);
  return found.empty() ? std::nullopt : std::optional(found.front().from);
}

IntFuzz* Mover::fuzz(const IntFuzz* old) const {
  return mapped_fuzz(old, move_.turned, [this](int32_t from, int32_t to) -> MappedStretch {
    const auto one = place(from), other = place(to);
    // Both ends must be kept. They are put in order again because turning swaps them.
    return one && other ? MappedStretch(std::minmax(*one, *other)) : std::nullopt;
  });
}

SeqLoc* Mover::interval(const SeqInt& old) {
  const bool minus = is_minus(old.strand);
  // Accepts ends in either order.
  const auto [first, last] = std::minmax(old.from, old.to);
  std::vector<Piece> left = pieces(first, last);
  if (left.empty()) {
    note_lost(int64_t{last} - first + 1);
    return nullptr;
  }
  // Only losses at the two outer ends count; gaps between pieces don't.
  const int64_t lost_left = int64_t{left.front().old_from} - first;
  const int64_t lost_right = int64_t{last} - left.back().old_to;
  // The calls go from biological start to stop, and note_kept has to stand between them. If 10..99
  // on minus keeps only 10..89, the 10 residues on the right are lost at the start.
  note_lost(minus ? lost_right : lost_left);
  note_kept();
  note_lost(minus ? lost_left : lost_right);
  // Parts on minus are listed from right to left.
  if (minus) std::ranges::reverse(left);

  ListBuilder<SeqLocSetFree> chain;
  for (const Piece& piece : left) {
    SeqInt* made = SeqIntNew();
    made->from = piece.from;
    made->to = piece.to;
    made->strand = new_strand(old.strand);
    made->id = SeqIdDup(new_id(old.id));
    // The uncertainty belongs to the original end, so an end made by a cut gets none.
    if (piece.old_from == first) made->if_from = fuzz(old.if_from);
    if (piece.old_to == last) made->if_to = fuzz(old.if_to);
    // After turning, the old left end is the right one, and its uncertainty goes along.
    if (move_.turned) std::swap(made->if_from, made->if_to);
    chain.append(ValNodeAddPointer(nullptr, SEQLOC_INT, made));
  }
  return chain.release();
}

SeqPnt* Mover::point(const SeqPnt* old) {
  if (!old) return nullptr;
  if (!lies_here(old->id)) {
    // A point on another sequence is copied unchanged in an edit and dropped in a copy.
    return move_.new_id ? nullptr : AsnIoMemCopy(old, SeqPntAsnRead, SeqPntAsnWrite);
  }
  const auto position = place(old->point);
  if (!position) return nullptr;
  SeqPnt* made = SeqPntNew();
  made->point = *position;
  made->strand = new_strand(old->strand);
  made->id = SeqIdDup(new_id(old->id));
  made->fuzz = fuzz(old->fuzz);
  return made;
}

SeqLoc* Mover::points(const PackSeqPnt* old) {
  std::vector<int32_t> positions;
  each_point(old, [&](int32_t point) {
    if (const auto position = place(point)) positions.push_back(*position);
  });
  if (positions.empty()) return nullptr;
  PackSeqPnt* made = PackSeqPntNew();
  for (const int32_t position : positions) PackSeqPntPut(made, position);
  made->strand = new_strand(old->strand);
  made->id = SeqIdDup(new_id(old->id));
  made->fuzz = fuzz(old->fuzz);
  return ValNodeAddPointer(nullptr, SEQLOC_PACKED_PNT, made);
}

SeqLoc* Mover::bond(const SeqBond* old) {
  SeqPnt *a = point(old->a), *b = point(old->b);
  // The end that is left becomes `a`, since SeqLocStart, SeqLocStrand and SeqLocId read only that
  // one.
  if (!a) std::swap(a, b);
  if (!a) return nullptr;
  SeqBond* made = SeqBondNew();
  made->a = a;
  made->b = b;
  return ValNodeAddPointer(nullptr, SEQLOC_BOND, made);
}

SeqLoc* Mover::parts(const SeqLoc* old) {
  ListBuilder<SeqLocSetFree> chain;
  bool null_before = false;
  for (const SeqLoc& old_part : each(parts_chain(old))) {
    if (old_part.choice == SEQLOC_NULL) {
      // A null part is only remembered here and written once a later part follows. None is left at
      // the ends or doubled: A, null, lost part, null, C gives A, null, C.
      null_before = !chain.empty();
      continue;
    }
    SeqLoc* moved = part(&old_part);
    if (!moved) continue;
    if (std::exchange(null_before, false)) chain.add(SEQLOC_NULL, nullptr);
    // An alternative stays one.
    const bool several = moved->next && old->choice == SEQLOC_EQUIV;
    // Without the mix, the pieces of one split alternative would read as alternatives to each
    // other.
    chain.append(several ? ValNodeAddPointer(nullptr, SEQLOC_MIX, moved) : moved);
  }
  if (chain.empty() || !chain.head()->next) return chain.release();
  return ValNodeAddPointer(nullptr, old->choice, chain.release());
}

SeqLoc* Mover::part(const SeqLoc* old) {
  if (has_parts(old)) return parts(old);
  if (old->choice == SEQLOC_BOND) return bond(record_of<SeqBond>(old));
  const bool moves = lies_here(SeqLocId(old));
  if (!moves || old->choice == SEQLOC_EMPTY) {
    if (move_.new_id) {
      // SeqLocLen may give -1, which must not lower the count.
      note_lost(std::max(SeqLocLen(old), 0));
      return nullptr;
    }
    // A part on another sequence still holds its place, so losses before it in the middle aren't
    // losses at the stop.
    note_kept();
    return SeqLocCopy(old);
  }
  switch (old->choice) {
    case SEQLOC_WHOLE: {
      // After an edit a whole location still means the whole sequence. In a copy it becomes an
      // interval over the old length, so that it can be cut.
      if (!move_.new_id) return SeqLocCopy(old);
      SeqInt all{};
      all.to = move_.sequence->length - 1;
      // Borrowed for the call only; interval() makes its own copies.
      all.id = record_of<SeqId>(old);
      return interval(all);
    }
    case SEQLOC_INT:
      return interval(*record_of<SeqInt>(old));
    case SEQLOC_PNT: {
      SeqPnt* moved = point(record_of<SeqPnt>(old));
      // Counted here and not in point(), which also serves the ends of bonds.
      moved ? note_kept() : note_lost(1);
      return moved ? ValNodeAddPointer(nullptr, SEQLOC_PNT, moved) : nullptr;
    }
    case SEQLOC_PACKED_PNT:
      return points(record_of<PackSeqPnt>(old));
    default:
      return nullptr;
  }
}

MovedLocation Mover::move_all(const SeqLoc* location) {
  if (!location) return {};
  SeqLoc* moved = part(location);
  if (!moved) return {};
  if (moved->next) moved = ValNodeAddPointer(nullptr, SEQLOC_MIX, moved);
  if (any_kept_ && lost_before_ + lost_behind_ > 0) {
    bool partial5, partial3;
    // Read first, so that a location that was partial already stays so when both marks are set.
    CheckSeqLocForPartial(moved, &partial5, &partial3);
    SetSeqLocPartial(moved, partial5 || lost_before_ > 0, partial3 || lost_behind_ > 0);
  }
  return {moved, lost_before_, lost_behind_};
}

}  // namespace

MovedLocation moved_location(const SeqLoc* location, const SequenceMove& move) {
  return Mover(move).move_all(location);
}

}  // namespace quorl
