/*
 * Maps the parts of one or two locations onto a target sequence and puts them in order, joins them
 * or checks them there. Placement turns each simple part into a PlacedPart in target coordinates,
 * so later steps need no identifiers. merged_parts then sorts before it joins, because joining
 * looks only at neighbours. SeqLocMerge builds a new location from the result, while the two
 * checks at the end call merged_parts with default options and look at the parts as they came.
 */
#include "seqaccess/locations/merge.h"

#include <algorithm>
#include <utility>

#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "runtime/lists/value_node.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Collects where simple parts lie on the target.
class Placement {
 public:
  explicit Placement(Bioseq* target) : target_(target) {}

  // Adds to what is there already, so that two locations can be placed one after the other.
  void add(const SeqLoc* location) {
    for (const SeqLoc& part : parts_of(location)) add_part(&part);
  }
  std::vector<PlacedPart> parts;

 private:
  void add_part(const SeqLoc* part) {
    switch (part->choice) {
      case SEQLOC_WHOLE:
      case SEQLOC_INT:
        place({SeqLocStart(part), SeqLocStop(part), SeqLocStrand(part), false}, SeqLocId(part));
        break;
      case SEQLOC_PNT:
        place_point(record_of<SeqPnt>(part));
        break;
      case SEQLOC_PACKED_PNT: {
        const auto* points = record_of<PackSeqPnt>(part);
        // Each packed point becomes a part of its own, since they may land far apart.
        each_point(points, [&](int32_t point) {
          place({point, point, points->strand, true}, points->id);
        });
        break;
      }
      case SEQLOC_BOND:
        // The ends are placed as two separate points; one can be kept without the other.
        place_point(record_of<SeqBond>(part)->a);
        place_point(record_of<SeqBond>(part)->b);
        break;
      default:
        break;
    }
  }
  void place_point(const SeqPnt* point) {
    if (point) place({point->point, point->point, point->strand, true}, point->id);
  }
  void place(PlacedPart part, SeqId* id) {
    const PlaceInBioseq from = find_in_bioseq({part.from, id}, target_);
    const PlaceInBioseq to = find_in_bioseq({part.to, id}, target_);
    // A part with an end off the target is dropped whole and not clipped.
    if (from.offset < 0 || to.offset < 0) return;
    // A turned segment swaps the ends: 10..20 on plus that lands at 90 and 80 becomes 80..90 on
    // minus.
    part.from = std::min(from.offset, to.offset);
    part.to = std::max(from.offset, to.offset);
    if (from.turned) part.strand = StrandCmp(part.strand);
    parts.push_back(part);
  }

  Bioseq* const target_;
};

// Unknown counts as plus for comparing, so such parts can be joined with parts on plus.
uint8_t known_strand(const PlacedPart& part) {
  return part.strand == STRAND_UNKNOWN ? uint8_t{STRAND_PLUS} : part.strand;
}
bool on_one_strand(const PlacedPart& a, const PlacedPart& b) {
  return known_strand(a) == known_strand(b);
}

// Is `b` to be joined to `a`, which comes before it?
bool joins(const PlacedPart& a, const PlacedPart& b, const LocationMerge& how) {
  if (!on_one_strand(a, b)) return false;
  // On minus the next part lies to the left: 50..60 is followed by 40..49.
  const bool abut = is_minus(a.strand) ? b.to == a.from - 1 : a.to == b.from - 1;
  // One shared position is enough, as in 40..50 and 50..60.
  const bool overlap = a.from <= b.to && b.from <= a.to;
  return (how.fuse && abut) || (how.merge_overlaps && overlap);
}

// The result is an interval even if both were the same point.
PlacedPart hull(const PlacedPart& a, const PlacedPart& b) {
  return {std::min(a.from, b.from), std::max(a.to, b.to), common_strand(a.strand, b.strand), false};
}

// Works in place and needs at least one part. `last` is the part being grown, and the grown part
// is compared with the next one, so 1..10, 11..20, 21..30 fuse into 1..30.
void join_neighbours(std::vector<PlacedPart>* parts, const LocationMerge& how) {
  auto last = parts->begin();
  for (auto next = last + 1; next != parts->end(); ++next) {
    if (joins(*last, *next, how)) {
      *last = hull(*last, *next);
    } else {
      *++last = *next;
    }
  }
  parts->erase(last + 1, parts->end());
}

}  // namespace

std::vector<PlacedPart> merged_parts(Bioseq* target, const SeqLoc* a, const SeqLoc* b,
                                     const LocationMerge& how) {
  Placement placement(target);
  placement.add(a);
  // Kept as a count, because adding more parts may move the vector's storage.
  const auto count_a = std::ssize(placement.parts);
  placement.add(b);
  std::vector<PlacedPart> parts = std::move(placement.parts);
  // A lone part is returned unchanged, so a point stays a point even with `single`. The code below
  // can rely on parts[0].
  if (parts.size() < 2) return parts;

  if (how.single) {
    PlacedPart all = parts[0];
    for (const PlacedPart& part : parts) all = hull(all, part);
    // One interval can't lie on mixed strands.
    if (all.strand == STRAND_OTHER) all.strand = STRAND_UNKNOWN;
    return {all};
  }
  const bool one_strand = std::ranges::all_of(
      parts, [&](const PlacedPart& part) { return on_one_strand(part, parts[0]); });
  // Order along the strand: by rising start, or on minus by falling right end.
  const auto comes_first = [minus = is_minus(parts[0].strand)](const auto& x, const auto& y) {
    return minus ? x.to > y.to : x.from < y.from;
  };
  const auto middle = parts.begin() + count_a;
  // Merging needs both halves sorted already. If either isn't, all parts stay as they came.
  const bool in_order = one_strand && std::is_sorted(parts.begin(), middle, comes_first) &&
                        std::is_sorted(middle, parts.end(), comes_first);
  if (in_order) std::inplace_merge(parts.begin(), middle, parts.end(), comes_first);

  // `mixed_strands` only lets joining begin; joins() still refuses two parts on different strands.
  const bool may_join = one_strand ? in_order || how.any_order : how.mixed_strands;
  if (may_join && (how.fuse || how.merge_overlaps)) join_neighbours(&parts, how);
  return parts;
}

uint8_t strand_of(std::span<const PlacedPart> parts) {
  if (parts.empty()) return STRAND_UNKNOWN;
  uint8_t common = parts[0].strand;
  for (const PlacedPart& part : parts.subspan(1)) {
    common = common_strand(common, part.strand);
    if (common == STRAND_OTHER) break;
  }
  return common;
}

// On minus, 80..90 and 40..50 give 90, 80, 50, 40. With mixed strands the left end comes first
// throughout.
std::vector<int32_t> start_stop_pairs(std::span<const PlacedPart> parts) {
  const bool minus = strand_of(parts) == STRAND_MINUS;
  std::vector<int32_t> pairs;
  pairs.reserve(2 * parts.size());
  for (const PlacedPart& part : parts) {
    pairs.push_back(minus ? part.to : part.from);
    pairs.push_back(minus ? part.from : part.to);
  }
  return pairs;
}

SeqLoc* SeqLocMerge(Bioseq* target, const SeqLoc* a, const SeqLoc* b, const LocationMerge& how) {
  if (!target) return nullptr;
  const SeqId* id = SeqIdFindBest(target->id, 0);
  ListBuilder<SeqLocSetFree> chain;
  for (const PlacedPart& part : merged_parts(target, a, b, how)) {
    if (how.nulls && !chain.empty()) chain.add(SEQLOC_NULL, nullptr);
    chain.append(part.is_point ? SeqLocPntNew(part.from, part.strand, id, false)
                               : SeqLocIntNew(part.from, part.to, part.strand, id));
  }
  // A single part is returned bare, and only several are wrapped in a mix.
  if (chain.empty() || !chain.head()->next) return chain.release();
  return ValNodeAddPointer(nullptr, SEQLOC_MIX, chain.release());
}

bool SeqLocBadSortOrder(Bioseq* segmented, const SeqLoc* location) {
  if (!segmented) return false;
  // With no second location and no joining, the parts keep their own order, which is what is to be
  // judged.
  const std::vector<PlacedPart> parts = merged_parts(segmented, location, nullptr, {});
  return std::ranges::adjacent_find(parts, [](const PlacedPart& a, const PlacedPart& b) {
           // Neighbours on different strands aren't compared. On plus a start may not fall, on
           // minus it may not rise.
           return on_one_strand(a, b) && (is_minus(a.strand) ? a.from < b.from : a.from > b.from);
         }) != parts.end();
}

bool SeqLocMixedStrands(Bioseq* segmented, const SeqLoc* location) {
  if (!segmented) return false;
  const std::vector<PlacedPart> parts = merged_parts(segmented, location, nullptr, {});
  bool has_plus = false, has_minus = false;
  for (const PlacedPart& part : parts) {
    if (part.strand == STRAND_BOTH) continue;  // a whole sequence goes with either
    (is_minus(part.strand) ? has_minus : has_plus) = true;
  }
  return has_plus && has_minus;
}

}  // namespace quorl
