/*
 * Answers each question by walking the linked lists of segments and locations anew; nothing is
 * kept between calls. Questions about a row look only at the first segment, through location_of().
 * Mapping takes the row's range there and stretches it evenly over as many columns as the longest
 * location has. Questions about a sequence id go through the locations of a segment, and the one
 * for the whole alignment joins what the segments gave.
 */
#include "align/index/standard_segments.h"

#include <iterator>

#include "align/alignment_access.h"
#include "objects/ids/seqid.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

const StdSeg* first_segment(const SeqAlign* align) {
  return align && align->segtype == SEGS_STD ? static_cast<const StdSeg*>(align->segs) : nullptr;
}

const SeqLoc* location_of(const SeqAlign* align, int32_t row) {
  const StdSeg* segment = first_segment(align);
  if (!segment || row < 1) return nullptr;
  // Row 1 is the head of the list, so row 3 takes two steps; a row behind the last one ends in
  // null.
  const SeqLoc* location = segment->loc;
  while (location && --row > 0) location = location->next;
  return location;
}

// The row's location and the longest one; nothing for a gap.
struct Scale {
  Span row, columns;
};
std::optional<Scale> scale_of(const SeqAlign* align, int32_t row) {
  const Span range = AlnMgr2GetNthSeqRangeInSAStdSeg(align, row);
  // A gap, a row that isn't there and another kind of alignment all arrive here as an empty range,
  // and both mappings turn that into kNone.
  if (range.empty()) return std::nullopt;
  return Scale{range, {0, AlnMgr2GetAlnLengthStdSeg(align) - 1}};
}

// Ends go to ends; a stretch of one position has but its start.
int32_t stretched(int32_t place, const Span& from, const Span& to) {
  // Also keeps the division below from dividing by zero.
  if (from.to == from.from) return to.from;
  // The product is taken in 64 bits, as that of two lengths may not fit 32. From 100..199 to
  // columns 0..299, position 150 gives 50 * 299 / 99 = 151. The fraction is dropped, so the way
  // back needn't end at the same place: column 151 gives position 149.
  return to.from + int32_t(int64_t{place - from.from} * (to.to - to.from) / (from.to - from.from));
}

}  // namespace

int32_t AlnMgr2GetNumStdSegs(const SeqAlign* align) {
  if (!align || align->segtype != SEGS_STD) return kNone;
  return int32_t(std::ranges::distance(each(first_segment(align))));
}

const StdSeg* AlnMgr2GetNthStdSeg(const SeqAlign* align, int32_t number) {
  const StdSeg* segment = number < 1 ? nullptr : first_segment(align);
  while (segment && --number > 0) segment = segment->next;
  return segment;
}

Owned<SeqId, SeqIdFree> AlnMgr2GetNthSeqIdPtrStdSeg(const SeqAlign* align, int32_t row) {
  const SeqLoc* location = location_of(align, row);
  return Owned<SeqId, SeqIdFree>(location ? SeqIdDup(SeqLocId(location)) : nullptr);
}

int32_t AlignMgr2GetFirstNForStdSeg(const SeqAlign* align, const SeqId* id) {
  const int32_t row = first_segment(align) ? SeqIdOrderInList(id, SeqIdPtrFromSeqAlign(align)) : 0;
  return row > 0 ? row : kNone;
}

Span AlnMgr2GetNthSeqRangeInSAStdSeg(const SeqAlign* align, int32_t row) {
  const SeqLoc* location = location_of(align, row);
  // A negative start marks a gap.
  if (!location || SeqLocStart(location) < 0) return {};
  return {SeqLocStart(location), SeqLocStop(location)};
}

const SeqLoc* AlnMgr2GetLongestSeqLoc(const SeqAlign* align) {
  const StdSeg* segment = first_segment(align);
  const SeqLoc* longest = nullptr;
  for (const SeqLoc& location : each(segment ? segment->loc : nullptr)) {
    // Of equally long locations the first one stays.
    if (!longest || SeqLocLen(&location) > SeqLocLen(longest)) longest = &location;
  }
  return longest;
}

int32_t AlnMgr2GetAlnLengthStdSeg(const SeqAlign* align) {
  const SeqLoc* longest = AlnMgr2GetLongestSeqLoc(align);
  return longest ? SeqLocLen(longest) : kNone;
}

int32_t AlnMgr2MapBioseqToSeqAlignStdSeg(const SeqAlign* align, int32_t row, int32_t position) {
  const std::optional<Scale> scale = scale_of(align, row);
  return scale ? stretched(position, scale->row, scale->columns) : kNone;
}

int32_t AlnMgr2MapSeqAlignToBioseqStdSeg(const SeqAlign* align, int32_t row, int32_t column) {
  const std::optional<Scale> scale = scale_of(align, row);
  return scale ? stretched(column, scale->columns, scale->row) : kNone;
}

std::optional<SequenceInSegment> AlnMgr2GetSeqRangeForSipInStdSeg(const StdSeg& segment,
                                                                  const SeqId* id) {
  std::optional<SequenceInSegment> found;
  bool has_others = false;
  for (const SeqLoc& location : each(segment.loc)) {
    const bool has_residues = SeqLocStart(&location) >= 0;
    const SeqId* own = SeqLocId(&location);
    if (!own || !SeqIdForSameBioseq(own, id)) {
      // Locations without an id count as those of others.
      has_others |= has_residues;
      continue;
    }
    // Set even for a gap, so that a sequence with nothing but gaps here can be told from one that
    // the segment doesn't name.
    if (!found) found.emplace();
    if (!has_residues) continue;
    found->range = {SeqLocStart(&location), SeqLocStop(&location)};
    found->strand = SeqLocStrand(&location);
  }
  // Asked first, so kAlone is also the kind when no row has residues. A gap beside residues of
  // others passes both tests and keeps kGap.
  if (found && !has_others) {
    found->kind = SequenceInSegment::kAlone;
  } else if (found && !found->range.empty()) {
    found->kind = SequenceInSegment::kAligned;
  }
  return found;
}

std::optional<SequenceInSegment> AlnMgr2GetSeqRangeForSipInSAStdSeg(const SeqAlign* align,
                                                                    const SeqId* id) {
  std::optional<SequenceInSegment> whole;
  for (const StdSeg& segment : each(first_segment(align))) {
    const auto own = AlnMgr2GetSeqRangeForSipInStdSeg(segment, id);
    if (!own || own->range.empty()) continue;
    if (!whole) {
      // The kind stays that of the first segment with residues; later ones change only range and
      // strand.
      whole = own;
    } else {
      whole->range.extend(own->range);
      // Once strands differ the result stays unknown, since a later plus or minus differs from
      // that, too.
      if (whole->strand != own->strand) whole->strand = STRAND_UNKNOWN;
    }
  }
  return whole;
}

}  // namespace quorl
