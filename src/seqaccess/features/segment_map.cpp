// Segmented sequences and their parts (seqaccess/features/index.h).
#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// The segments that are taken from the sequence of an identifier, by their start there.
auto segments_from(const BioseqIndexBlock& segmented, const SeqId* id) {
  return std::ranges::equal_range(
      segmented.segments_by_id, std::string_view(reversed_id_key(id)), {},
      [](const IndexedSegment* segment) { return std::string_view(segment->id_key); });
}

// Those of them that have something of first..last, in the order of the segmented sequence.
std::vector<const IndexedSegment*> segments_with(const BioseqIndexBlock& segmented, const SeqId* id,
                                                 int32_t first, int32_t last) {
  std::vector<const IndexedSegment*> found;
  const auto segments = segments_from(segmented, id);
  auto at = std::ranges::upper_bound(segments, last, {}, &IndexedSegment::from);
  while (at != segments.begin() && (*--at)->farthest >= first) {
    if ((*at)->to >= first) found.push_back(*at);
  }
  std::ranges::sort(found, {}, &IndexedSegment::offset);
  return found;
}

// The first segment that has something of first..last of one of the sequences, or null.
const IndexedSegment* BinarySearchPartToSegmentMap(const BioseqIndexBlock& segmented,
                                                   const SeqId* ids, int32_t first, int32_t last) {
  for (const SeqId& id : each(ids)) {
    const auto segments = segments_from(segmented, &id);
    if (segments.empty()) continue;
    const IndexedSegment* earliest = segments.back()->earliest;
    if (earliest->from <= last && first <= earliest->to) return earliest;
    const auto found = segments_with(segmented, &id, first, last);
    if (!found.empty()) return found.front();
  }
  return nullptr;
}

// The stretch of an interval that a segment covers.
struct Piece {
  int32_t from, to;
  bool left_cut, right_cut;
};

SeqInt* last_interval(SeqLoc* location) {
  SeqInt* last = nullptr;
  for (SeqLoc& part : parts_of(location)) last = record_of<SeqInt>(&part);
  return last;
}

// On minus, the left end is the biological stop.
void note_cuts(const Piece& piece, bool minus, bool* partial_left, bool* partial_right) {
  if (minus ? piece.right_cut : piece.left_cut) *partial_left = true;
  if (minus ? piece.left_cut : piece.right_cut) *partial_right = true;
}

}  // namespace

Bioseq* SeqMgrGetParentOfPart(Bioseq* part, SegmentIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = index_block(part);
  Bioseq* parent = block ? block->segmented_parent : nullptr;
  const BioseqIndexBlock* whole = context ? index_block(parent) : nullptr;
  if (!whole) return parent;
  const IndexedSegment* segment = BinarySearchPartToSegmentMap(*whole, part->id, 0, INT32_MAX);
  if (segment) *context = context_of(*segment, *whole);
  return parent;
}

int32_t SeqMgrMapPartToSegmentedBioseq(Bioseq* segmented, int32_t position, const Bioseq* part,
                                       const SeqId* part_ids) {
  const BioseqIndexBlock* block = index_block(segmented);
  if (!block) return -1;
  const IndexedSegment* segment =
      BinarySearchPartToSegmentMap(*block, part ? part->id : part_ids, position, position);
  if (!segment) return -1;
  return segment->offset +
         (segment->strand == STRAND_MINUS ? segment->to - position : position - segment->from);
}

const std::vector<SegmentIndexContext>* deep_segments(Bioseq* segmented) {
  const BioseqIndexBlock* block = index_block(segmented);
  return block && block->knows_segments ? &block->deep_segments : nullptr;
}

bool GenomePartToSegmentMap(Bioseq* segmented, const Bioseq* part, int32_t from, int32_t to,
                            SegmentIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = index_block(segmented);
  if (!block || !part) return false;
  const auto [first, last] = std::minmax(from, to);
  const IndexedSegment* segment = BinarySearchPartToSegmentMap(*block, part->id, first, last);
  if (segment && context) *context = context_of(*segment, *block);
  return segment != nullptr;
}

SeqLoc* TrimLocInSegment(Bioseq* segmented, const SeqLoc* location, bool* partial_left,
                         bool* partial_right) {
  const BioseqIndexBlock* block = index_block(segmented);
  if (!block) return nullptr;
  bool left = partial_left && *partial_left, right = partial_right && *partial_right;
  SeqLoc* trimmed = nullptr;
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice != SEQLOC_INT) continue;
    const auto* interval = record_of<SeqInt>(&part);
    const Bioseq* sequence = BioseqFind(interval->id);
    const bool minus = is_minus(interval->strand);
    // A far piece can lie outside of the thread's scope.
    for (const SeqId& id : each(sequence ? sequence->id : interval->id)) {
      for (const IndexedSegment* segment :
           segments_with(*block, &id, interval->from, interval->to)) {
        const Piece piece{std::max(interval->from, segment->from),
                          std::min(interval->to, segment->to),
                          interval->from<segment->from, interval->to> segment->to};
        if (piece.from > piece.to) continue;
        note_cuts(piece, minus, &left, &right);
        trimmed = AddIntervalToLocation(trimmed, interval->id, minus ? piece.to : piece.from,
                                        minus ? piece.from : piece.to, false, false);
        // The order of its ends tells the strand of an interval, but not of a single residue.
        if (minus && piece.from == piece.to) last_interval(trimmed)->strand = interval->strand;
      }
    }
  }
  if (partial_left) *partial_left = left;
  if (partial_right) *partial_right = right;
  return trimmed;
}

}  // namespace quorl
