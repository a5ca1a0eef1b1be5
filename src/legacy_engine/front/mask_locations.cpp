/*
 * Moves masks between three forms: locations on a sequence, zero-based ranges of a search buffer,
 * and intervals on reading frames. Ranges include both ends throughout. Cutting to a stretch
 * happens in one helper, on which both the buffer functions and the merging of masks rely, so what
 * they write or build stays inside the stretch asked for.
 */
#include "legacy_engine/front/mask_locations.h"

#include <algorithm>

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "runtime/text/text.h"
#include "search_core/engine/locations.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Replaces the ranges of all intervals by what `convert` makes of them.
template <class Convert>
bool convert_intervals(SeqLoc* intervals, uint8_t strand, Convert convert) {
  // Works in place and stops at the first part that is no interval, so after false the earlier
  // parts are already converted.
  for (SeqLoc& location : each(intervals)) {
    for (SeqLoc& part : parts_of(&location)) {
      if (part.choice != SEQLOC_INT) return false;
      auto* interval = record_of<SeqInt>(&part);
      const SSeqRange range = convert(SSeqRange{interval->from, interval->to});
      interval->from = range.left;
      interval->to = range.right;
      interval->strand = strand;
    }
  }
  return true;
}

// What a chain of masks covers of a stretch, in their order. Parts with fewer letters than
// `shortest` are left out.
std::vector<SSeqRange> AdjustOffsetsInMaskLoc(const SeqLoc* masks, int32_t start, int32_t stop,
                                              int32_t shortest) {
  std::vector<SSeqRange> covered;
  for (const SeqLoc& mask : each(masks)) {
    for (const SeqLoc& part : parts_of(&mask)) {
      const int32_t from = std::max(SeqLocStart(&part), start);
      const int32_t to = std::min(SeqLocStop(&part), stop);
      // A mask outside the stretch gives zero or fewer letters and drops out as long as `shortest`
      // is at least 1. A mask 5..20 on the stretch 10..14 leaves 10..14, which is kept for
      // `shortest` 5 but not for 6.
      if (to - from + 1 >= shortest) covered.push_back({from, to});
    }
  }
  return covered;
}

}  // namespace

std::vector<SSeqRange> masked_ranges(const SeqLoc* masks, int32_t start, int32_t length,
                                     bool reverse) {
  const int32_t stop = start + length - 1;
  std::vector<SSeqRange> ranges = AdjustOffsetsInMaskLoc(masks, start, stop, 1);
  for (SSeqRange& range : ranges) {
    // The other strand is read from the end, so the bounds swap roles. With start 100 and length
    // 50, stop is 149, and a mask 110..119 becomes 10..19 forward but 30..39 in reverse.
    range = reverse ? SSeqRange{stop - range.right, stop - range.left}
                    : SSeqRange{range.left - start, range.right - start};
  }
  return ranges;
}

std::vector<SSeqRange> QuorlSeqLocFillDoubleInt(std::vector<SSeqRange> masked, int32_t length) {
  std::ranges::sort(masked, {}, &SSeqRange::left);
  // An end mark just behind the buffer lets the loop also write the stretch after the last mask.
  // For length 100 and masks 10..19 and 15..40 the result is 0..9 and 41..99; without masks it is
  // the whole buffer.
  masked.push_back({length, length});
  std::vector<SSeqRange> unmasked;
  int32_t start = 0;
  for (const SSeqRange& mask : masked) {
    if (start < mask.left) unmasked.push_back({start, mask.left - 1});
    // The maximum keeps a mask nested in an earlier one from moving the start back.
    start = std::max(start, mask.right + 1);
  }
  return unmasked;
}

std::vector<SSeqRange> QuorlIntervalSort(std::vector<SSeqRange> ranges, int32_t link_distance) {
  std::ranges::sort(ranges, {}, &SSeqRange::left);
  std::vector<SSeqRange> joined;
  for (const SSeqRange& range : ranges) {
    // With a distance of 5, a range that begins at 24 joins one ending at 19, while 25 starts a
    // new one. With 0, ranges that merely touch, such as 10..19 and 20..30, stay apart.
    if (!joined.empty() && range.left <= joined.back().right + link_distance) {
      joined.back().right = std::max(joined.back().right, range.right);
    } else {
      joined.push_back(range);
    }
  }
  return joined;
}

void QuorlMaskTheResidues(std::span<uint8_t> residues, uint8_t letter, const SeqLoc* masks,
                          int32_t start, bool reverse) {
  const auto length = static_cast<int32_t>(residues.size());
  // The ranges are already cut to the buffer, so the writes need no further bounds check.
  for (const auto [from, to] : masked_ranges(masks, start, length, reverse)) {
    std::fill(residues.begin() + from, residues.begin() + to + 1, letter);
  }
}

void QuorlLCaseMaskTheResidues(std::span<uint8_t> letters, const SeqLoc* masks, int32_t start,
                               bool reverse) {
  const auto length = static_cast<int32_t>(letters.size());
  for (const auto [from, to] : masked_ranges(masks, start, length, reverse)) {
    for (int32_t i = from; i <= to; ++i) letters[i] = uint8_t(to_lower(char(letters[i])));
  }
}

SeqLoc* MaskSeqLocFromSeqAlign(const SeqAlign* alignments) {
  ListBuilder<SeqLocSetFree> covered;
  for (const SeqAlign& alignment : each(alignments)) {
    // The two ends are put in order first, as an interval needs the smaller one in front. An
    // alignment with a negative end has no usable place and is skipped.
    const auto [from, to] =
        std::minmax({SeqAlignStart(&alignment, 0), SeqAlignStop(&alignment, 0)});
    if (from < 0) continue;
    covered.append(SeqLocIntNew(from, to, STRAND_PLUS, SeqAlignId(&alignment, 0)));
  }
  return covered.release();
}

Owned<SeqLoc, SeqLocSetFree> quorlMergeFilterLocs(const SeqId* id, SSeqRange within,
                                                  std::initializer_list<const SeqLoc*> masks,
                                                  int32_t shift, int32_t shortest) {
  ListBuilder<SeqLocSetFree, SeqLoc> intervals;
  for (const SeqLoc* chain : masks) {
    // The window is moved back by the shift, so that cutting happens in the masks' own positions.
    // With shift 100 and window 100..199, masks are cut to 0..99, and 5..9 comes out as 105..109.
    // Intervals of different masks may overlap; they are neither sorted nor joined.
    for (const auto [from, to] :
         AdjustOffsetsInMaskLoc(chain, within.left - shift, within.right - shift, shortest)) {
      intervals.append(SeqLocIntNew(from + shift, to + shift, STRAND_PLUS, id));
    }
  }
  if (intervals.empty()) return nullptr;
  Owned<SeqLoc, SeqLocSetFree> packed(new_record<SeqLoc>());
  packed->choice = SEQLOC_PACKED_INT;
  packed->data.pointer_value = intervals.release();
  return packed;
}

// Each interval owns its identifier, so the old one is freed and a separate copy put in. `id` must
// not be one that the mask itself holds, since that would be gone before it is copied. All parts
// must be intervals.
void QUORLUpdateSeqIdInSeqInt(SeqLoc* packed, const SeqId* id) {
  for (SeqLoc& interval : each(packed ? record_of<SeqLoc>(packed) : nullptr)) {
    auto* part = record_of<SeqInt>(&interval);
    SeqIdFree(part->id);
    part->id = SeqIdDup(id);
  }
}

// The sign of the frame alone decides the strand written to the intervals; what is not above zero
// counts as minus.
bool QuorlConvertProteinSeqLoc(SeqLoc* intervals, int16_t frame, int32_t nucleotide_length) {
  return convert_intervals(intervals, frame > 0 ? STRAND_PLUS : STRAND_MINUS, [&](SSeqRange range) {
    return bases_of_residues(range, frame, nucleotide_length);
  });
}

bool QuorlConvertDNASeqLoc(SeqLoc* intervals, int16_t frame, int32_t nucleotide_length) {
  return convert_intervals(intervals, frame > 0 ? STRAND_PLUS : STRAND_MINUS, [&](SSeqRange range) {
    return residues_of_bases(range, frame, nucleotide_length);
  });
}

}  // namespace quorl
