#include "seqaccess/gather/target_parts.h"

#include <algorithm>
#include <utility>

#include "objects/sequence.h"
#include "seqaccess/gather/item_walk.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/regions.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

TargetParts::TargetParts(const SeqLoc* target, Bioseq* sequence, int32_t offset) {
  Owned<SeqLoc, SeqLocFree> delta_parts;
  const SeqLoc* parts = nullptr;
  if (SeqLoc** segments = segment_list(sequence)) {
    parts = *segments;
  } else if (const DeltaSeq* delta = sequence_delta_parts(sequence)) {
    delta_parts.reset(DeltaSeqsToSeqLocs(delta));
    parts = parts_chain(delta_parts.get());
  }
  const int32_t from = SeqLocStart(target), to = SeqLocStop(target);
  const uint8_t strand = SeqLocStrand(target);
  const bool turned = is_minus(strand);
  int32_t last = 0;
  location_.reset(SeqLocCopyPart(parts, from, to, strand, true, &first_, &last));
  if (!location_) return;
  if (turned) std::swap(first_, last);

  int64_t begin = offset;
  for (const SeqLoc& piece : each(parts_chain(location_.get()))) {
    const int32_t length = std::max(SeqLocLen(&piece), 0);
    pieces_.push_back({&piece, clamped_position(begin), length});
    begin += length;
  }

  int32_t number = 0;
  int64_t passed = 0;
  for (const SeqLoc& part : each(parts)) {
    if (++number > last) break;
    const int32_t length = std::max(SeqLocLen(&part), 0);
    if (number >= first_) {
      auto left = int32_t(std::max<int64_t>(passed - from, 0));
      auto right = int32_t(std::min<int64_t>(passed + length - 1, to) - from);
      if (turned) std::tie(left, right) = std::pair(to - from - right, to - from - left);
      const uint8_t own_strand = SeqLocStrand(&part);
      const auto moved = [offset](int64_t place) { return clamped_position(place + offset); };
      places_.push_back(
          {moved(left), moved(right), false, false, turned ? StrandCmp(own_strand) : own_strand});
    }
    passed += length;
  }
  // What the target leaves out of its sequence is missing from the outermost parts.
  const bool starts_late = from > 0, stops_early = to < sequence->length - 1;
  (turned ? places_.back() : places_.front()).left_cut = turned ? stops_early : starts_late;
  (turned ? places_.front() : places_.back()).right_cut = turned ? starts_late : stops_early;
}

void TargetParts::touch(const MappedSpan& feature) {
  for (Piece& piece : pieces_) {
    const auto holds = [&](int32_t place) {
      return place >= piece.offset && place - piece.offset < piece.length;
    };
    if (holds(feature.left) || holds(feature.right)) piece.touched = true;
  }
}

const MappedSpan* TargetParts::place_of(int32_t number) const {
  const int32_t place = number - first_;
  return place >= 0 && size_t(place) < places_.size() ? &places_[size_t(place)] : nullptr;
}

}  // namespace quorl
