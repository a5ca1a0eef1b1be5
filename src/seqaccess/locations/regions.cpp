/*
 * Builds new locations out of given ones and leaves the inputs as they are. Subtraction first
 * sorts what the second location covers into ranges for each sequence, then cuts the simple parts
 * of the first against them and packs the rest into one location. Copying by position lays the
 * parts end to end instead and keeps a running count of the bases passed. Pieces gather in an
 * owning chain until it is released to the caller or to the node that wraps it.
 */
#include "seqaccess/locations/regions.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "objects/location.h"
#include "objects/residue_data.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/moved_location.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Both ends are inclusive, so a single point has equal ends.
struct Range {
  int32_t from, to;
};

// The stretches of sequence that a simple part covers.
std::vector<Range> ranges_of(const SeqLoc* part) {
  std::vector<Range> ranges;
  const auto add_point = [&](int32_t point) { ranges.push_back({point, point}); };
  switch (part->choice) {
    case SEQLOC_WHOLE:
    case SEQLOC_INT:
    case SEQLOC_PNT:
      ranges.push_back({SeqLocStart(part), SeqLocStop(part)});
      break;
    case SEQLOC_PACKED_PNT:
      each_point(record_of<PackSeqPnt>(part), add_point);
      break;
    case SEQLOC_BOND:
      for (const SeqPnt* point : {record_of<SeqBond>(part)->a, record_of<SeqBond>(part)->b}) {
        if (point) add_point(point->point);
      }
      break;
    // Other kinds give no range: Cover passes over them, and part_without copies them unchanged.
    default:
      break;
  }
  return ranges;
}

// What a location covers of each of its sequences.
class Cover {
 public:
  explicit Cover(const SeqLoc* location) {
    for (const SeqLoc& part : parts_of(location)) {
      const std::vector<Range> ranges = ranges_of(&part);
      if (ranges.empty() || !SeqLocId(&part)) continue;
      Sequence* known = find(SeqLocId(&part));
      if (!known) known = &sequences_.emplace_back(Sequence{SeqLocId(&part), {}});
      known->ranges.insert(known->ranges.end(), ranges.begin(), ranges.end());
    }
    // Joining waits until the ranges of all parts are in, because left_of needs them sorted and
    // disjoint.
    for (Sequence& sequence : sequences_) join_ranges(&sequence.ranges);
  }

  // What is not covered of a stretch.
  std::vector<Range> left_of(const SeqId* id, Range range) {
    std::vector<Range> left;
    const Sequence* sequence = find(id);
    const std::span<const Range> covered =
        sequence ? std::span(sequence->ranges) : std::span<Range>();
    // Sorted, disjoint ranges are in order of their ends too, so this finds the first one that
    // reaches `from`. With 10..19 and 30..39 covered, 5..34 gives 5..9, goes on from 20, gives
    // 20..29 and stops, since 39 lies behind 34.
    auto cover = std::ranges::lower_bound(covered, range.from, {}, &Range::to);
    for (; cover != covered.end() && cover->from <= range.to; ++cover) {
      if (cover->from > range.from) left.push_back({range.from, cover->from - 1});
      if (cover->to >= range.to) return left;
      range.from = cover->to + 1;
    }
    if (range.from <= range.to) left.push_back(range);
    return left;
  }

 private:
  struct Sequence {
    // Borrowed from the location, which must outlive the Cover.
    const SeqId* id;
    std::vector<Range> ranges;
  };

  // Sorted, and without overlaps. A damaged range that ends before it starts covers nothing.
  static void join_ranges(std::vector<Range>* ranges) {
    std::erase_if(*ranges, [](const Range& range) { return range.to < range.from; });
    std::ranges::sort(*ranges, {}, &Range::from);
    std::vector<Range> joined;
    for (const Range& range : *ranges) {
      // Ranges that merely touch stay apart, such as 10..19 and 20..29. left_of still finds
      // nothing between them, because it goes on from 20.
      if (!joined.empty() && range.from <= joined.back().to) {
        joined.back().to = std::max(joined.back().to, range.to);
      } else {
        joined.push_back(range);
      }
    }
    *ranges = std::move(joined);
  }

  // Neighbouring parts mostly lie on one sequence, so the last answer is tried first.
  Sequence* find(const SeqId* id) {
    const auto is_it = [id](const Sequence& other) { return SeqIdForSameBioseq(other.id, id); };
    if (last_ < sequences_.size() && is_it(sequences_[last_])) return &sequences_[last_];
    const auto found = std::ranges::find_if(sequences_, is_it);
    if (found == sequences_.end()) return nullptr;
    last_ = size_t(found - sequences_.begin());
    return &*found;
  }

  std::vector<Sequence> sequences_;
  // An index and not a pointer, since adding a sequence may move the elements of the vector.
  size_t last_ = 0;
};

SeqLoc* null_part() { return ValNodeAddPointer(nullptr, SEQLOC_NULL, nullptr); }

// What is left of a simple part, as a chain.
SeqLoc* part_without(const SeqLoc* part, Cover* cover) {
  std::vector<Range> left;
  bool touched = false;
  for (const Range& range : ranges_of(part)) {
    const std::vector<Range> rest = cover->left_of(SeqLocId(part), range);
    touched |= rest.size() != 1 || rest[0].from != range.from || rest[0].to != range.to;
    left.insert(left.end(), rest.begin(), rest.end());
  }
  // An untouched part is copied whole and so keeps its kind; building it anew would turn packed
  // points or a bond into separate points.
  if (!touched) return SeqLocCopy(part);
  const uint8_t strand = SeqLocStrand(part);
  // On the minus strand the higher stretch is read first: 5..34 without 10..19 becomes 20..34,
  // then 5..9.
  if (is_minus(strand)) std::ranges::reverse(left);
  ListBuilder<SeqLocSetFree> chain;
  for (const Range& rest : left) {
    const bool interval = part->choice == SEQLOC_INT || part->choice == SEQLOC_WHOLE;
    chain.append(interval ? SeqLocIntNew(rest.from, rest.to, strand, SeqLocId(part))
                          : SeqLocPntNew(rest.from, strand, SeqLocId(part), false));
  }
  return chain.release();
}

// The positions left to right of a part, counted in the direction in which it is read.
SeqLoc* stretch_of(const SeqLoc* part, int32_t left, int32_t right, bool turned) {
  const uint8_t strand = SeqLocStrand(part);
  const bool minus = is_minus(strand);
  // For 100..199 and the positions 10 to 19, plus gives 110..119, while minus counts back from 199
  // and gives 180..189.
  const int32_t from = minus ? SeqLocStop(part) - right : SeqLocStart(part) + left;
  return SeqLocIntNew(from, from + right - left, turned ? StrandCmp(strand) : strand,
                      SeqLocId(part));
}

}  // namespace

SeqLoc* SeqLocCopyRegion(const SeqId* id, const SeqLoc* location, Bioseq* sequence, int32_t from,
                         int32_t to, uint8_t strand, bool* cut) {
  // Cleared before the checks, so the caller reads false even when a null argument ends the call.
  if (cut) *cut = false;
  if (!id || !location || !sequence) return nullptr;
  const MovedLocation copy = moved_location(
      location,
      {.sequence = sequence, .kept = {{from, to, 0}}, .new_id = id, .turned = is_minus(strand)});
  if (cut) *cut = copy.lost_at_start > 0 || copy.lost_at_stop > 0;
  return copy.location;
}

SeqLoc* SeqLocSubtract(const SeqLoc* a, const SeqLoc* b) {
  Cover cover(b);
  ListBuilder<SeqLocSetFree> chain;
  bool null_before = false;
  for (const SeqLoc& part : parts_of(a)) {
    if (part.choice == SEQLOC_NULL) {
      // A null part is only remembered here and written once something follows it. So none stands
      // at the start or the end, and several around a part that vanished shrink to one.
      null_before = !chain.empty();
    } else if (SeqLoc* left = part_without(&part, &cover)) {
      if (std::exchange(null_before, false)) chain.append(null_part());
      chain.append(left);
    }
  }
  SeqLoc* rest = SeqLocPackage(chain.release());
  bool partial5, partial3;
  // Rebuilt intervals carry no partial ends, so those of `a` are set again on whatever ends are
  // left.
  if (rest && CheckSeqLocForPartial(a, &partial5, &partial3)) {
    SetSeqLocPartial(rest, partial5, partial3);
  }
  return rest;
}

SeqLoc* SeqLocCopyPart(const SeqLoc* parts, int32_t from, int32_t to, uint8_t strand, bool group,
                       int32_t* first, int32_t* last) {
  const bool turned = is_minus(strand);
  std::vector<SeqLoc*> pieces;
  bool null_between = false, has_null = false;
  int32_t number = 0, first_touched = 0, last_touched = 0;
  int64_t passed = 0;
  // A negative end empties the walk: the result is null, and `first` and `last` receive 0.
  for (const SeqLoc& part : each(from < 0 || to < 0 ? nullptr : parts)) {
    ++number;
    for (const SeqLoc& simple : parts_of(&part)) {
      null_between |= simple.choice == SEQLOC_NULL;
      // An unknown length is -1 and counts as 0, so that `passed` never runs backwards.
      const int64_t length = std::max(SeqLocLen(&simple), 0);
      // The wanted stretch as offsets into this part. For 90 to 109 over two parts of 100 bases,
      // the first gives 90 to 99 and the second 0 to 9; a part outside the stretch gets left >
      // right.
      const auto left = int32_t(std::max<int64_t>(from - passed, 0));
      const auto right = int32_t(std::min<int64_t>(to - passed, length - 1));
      passed += length;
      if (left > right) continue;
      // The flag is reset even when no null is written, so a null part ahead of the first piece is
      // dropped and doesn't turn up later.
      if (std::exchange(null_between, false) && group && !pieces.empty()) {
        pieces.push_back(null_part());
        has_null = true;
      }
      pieces.push_back(stretch_of(&simple, left, right, turned));
      if (first_touched == 0) first_touched = number;
      last_touched = number;
    }
    if (passed > to) break;
  }
  if (turned) {
    std::ranges::reverse(pieces);
    // The numbers follow the reversed order: when parts 1 and 2 are touched, `first` becomes 2 and
    // `last` 1.
    std::swap(first_touched, last_touched);
  }
  if (first) *first = first_touched;
  if (last) *last = last_touched;

  ListBuilder<SeqLocSetFree> chain;
  for (SeqLoc* piece : pieces) chain.append(piece);
  if (!group || chain.empty()) return chain.release();
  // Packed intervals can't hold a null part, so one null between the pieces calls for a mix.
  return ValNodeAddPointer(nullptr, has_null ? SEQLOC_MIX : SEQLOC_PACKED_INT, chain.release());
}

SeqLoc* DeltaSeqsToSeqLocs(const DeltaSeq* pieces) {
  ListBuilder<SeqLocSetFree> chain;
  int32_t number = 0;
  for (const DeltaSeq& piece : each(pieces)) {
    ++number;
    SeqLoc* part = nullptr;
    if (piece.choice == DELTA_LOC) {
      part = SeqLocCopy(record_of<SeqLoc>(&piece));
    } else if (const auto* literal = record_of<SeqLit>(&piece); literal && literal->length > 0) {
      part = literal_location(literal->length, number);
    }
    // A literal without length, or a piece without data, still gets a null part, so that the
    // places in the mix match the numbers of the pieces.
    chain.append(part ? part : null_part());
  }
  if (chain.empty()) return nullptr;
  return ValNodeAddPointer(nullptr, SEQLOC_MIX, chain.release());
}

}  // namespace quorl
