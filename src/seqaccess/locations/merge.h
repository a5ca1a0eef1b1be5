// Locations rebuilt on one sequence: the one that they name, or one that is built from those.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct LocationMerge {
  bool single = false;          // one interval over everything
  bool fuse = false;            // neighbours that abut become one
  bool merge_overlaps = false;  // neighbours that overlap become one
  bool nulls = false;           // null parts between the others
  // Parts on both strands, or out of order, are not joined unless these are set.
  bool mixed_strands = false;
  bool any_order = false;
};

// The parts of both locations (`b` may be null) that lie wholly on the target, as a new location on
// its best identifier; null for none. Parts in order on one strand are sorted together, others
// keep the order in which they come. Uncertain ends become plain ones.
SeqLoc* SeqLocMerge(Bioseq* target, const SeqLoc* a, const SeqLoc* b, const LocationMerge& how);

// The same without making a location.
struct PlacedPart {
  int32_t from, to;  // from <= to
  uint8_t strand;    // STRAND_...
  bool is_point;
};
std::vector<PlacedPart> merged_parts(Bioseq* target, const SeqLoc* a, const SeqLoc* b,
                                     const LocationMerge& how);
uint8_t strand_of(std::span<const PlacedPart> parts);  // as SeqLocStrand tells it
// Start and stop of each part; when all lie on minus, the start is the larger one.
std::vector<int32_t> start_stop_pairs(std::span<const PlacedPart> parts);

// Do the parts, seen on a segmented sequence, run against their strand, or lie on both strands?
bool SeqLocBadSortOrder(Bioseq* segmented, const SeqLoc* location);
bool SeqLocMixedStrands(Bioseq* segmented, const SeqLoc* location);

}  // namespace quorl
