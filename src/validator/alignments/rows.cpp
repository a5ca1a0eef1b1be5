/*
 * Brings four ways of storing an alignment into one form: identifiers, and segments with a start
 * and a strand for each row, where a negative start is a gap. rows_of picks the converter by the
 * type of the segments. Diagonals and standard segments give one AlignRows for each link of their
 * chain, dense and packed ones a single one for the whole. Missing strands become STRAND_UNKNOWN.
 */
#include "validator/alignments/rows.h"

#include <algorithm>

#include "objects/alignment.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// A dim of 0 is taken as two rows, and a negative one as none.
constexpr int32_t rows_in(int16_t dim) { return dim == 0 ? 2 : std::max<int32_t>(dim, 0); }

// The list points into the alignment, which must therefore outlive it.
std::vector<const SeqId*> list_of(const SeqId* ids) {
  std::vector<const SeqId*> list;
  for (const SeqId& id : each(ids)) list.push_back(&id);
  return list;
}

AlignRows from_diagonal(const DenseDiag& diagonal) {
  AlignRows rows{list_of(diagonal.id), {}, rows_in(diagonal.dim)};
  AlignSegment segment{diagonal.len, {}, {}};
  for (int32_t row = 0; diagonal.starts && row < rows.dim; ++row) {
    segment.starts.push_back(diagonal.starts[row]);
    segment.strands.push_back(diagonal.strands ? diagonal.strands[row] : uint8_t(STRAND_UNKNOWN));
  }
  rows.segments.push_back(std::move(segment));
  return rows;
}

AlignRows from_dense(const DenseSeg& dense) {
  AlignRows rows{list_of(dense.ids), {}, rows_in(dense.dim)};
  for (int32_t i = 0; dense.starts && dense.lens && i < dense.numseg; ++i) {
    AlignSegment segment{dense.lens[i], {}, {}};
    for (int32_t row = 0; row < rows.dim; ++row) {
      // The arrays hold all rows of one segment, then those of the next: with 3 rows, row 1 of
      // segment 2 is at 7. The product can exceed 32 bits.
      const int64_t place = int64_t(i) * rows.dim + row;
      segment.starts.push_back(dense.starts[place]);
      segment.strands.push_back(dense.strands ? dense.strands[place] : uint8_t(STRAND_UNKNOWN));
    }
    rows.segments.push_back(std::move(segment));
  }
  return rows;
}

AlignRows from_standard(const StdSeg& standard) {
  AlignRows rows{{}, {}, rows_in(standard.dim)};
  AlignSegment segment;
  for (const SeqLoc& location : each(standard.loc)) {
    // Each location adds one entry to all three lists, which keeps them in step.
    rows.ids.push_back(SeqLocId(&location));
    const bool is_gap = location.choice == SEQLOC_NULL || location.choice == SEQLOC_EMPTY;
    segment.starts.push_back(is_gap ? -1 : SeqLocStart(&location));
    segment.strands.push_back(is_gap ? uint8_t(STRAND_UNKNOWN) : SeqLocStrand(&location));
  }
  if (standard.loc) segment.length = SeqLocLen(standard.loc);
  rows.segments.push_back(std::move(segment));
  return rows;
}

AlignRows from_packed(const PackSeg& packed) {
  AlignRows rows{list_of(packed.ids), {}, rows_in(packed.dim)};
  if (!packed.starts || !packed.lens) return rows;
  // Only the first start of each row is stored; later ones follow from the lengths. A row with
  // start 5 that is present, absent and present in segments of 10, 4 and 3 gets 5, -1 and 15.
  std::vector<int64_t> next(packed.starts, packed.starts + rows.dim);
  const auto is_present = [&](int64_t bit) {  // missing bits are 0
    // The highest bit of a byte comes first: bit 10 is in byte 1, shifted down by 5.
    const size_t byte = size_t(bit / 8);
    return packed.present && byte < packed.present->content.size() &&
           (packed.present->content[byte] >> (7 - bit % 8) & 1);
  };
  for (int32_t i = 0; i < packed.numseg; ++i) {
    AlignSegment segment{packed.lens[i], {}, {}};
    for (int32_t row = 0; row < rows.dim; ++row) {
      const bool is_there = is_present(int64_t(i) * rows.dim + row);
      // Damaged lengths can lead past every position.
      const int64_t start = std::min<int64_t>(next[size_t(row)], INT32_MAX);
      segment.starts.push_back(is_there ? int32_t(start) : -1);
      // Strands are stored once for each row here, not for each segment as in dense ones.
      segment.strands.push_back(packed.strands ? packed.strands[row] : uint8_t(STRAND_UNKNOWN));
      // An absent row uses up no letters, so its position stays; a negative length must not move
      // it back.
      if (is_there) next[size_t(row)] += std::max(packed.lens[i], 0);
    }
    rows.segments.push_back(std::move(segment));
  }
  return rows;
}

}  // namespace

std::vector<AlignRows> rows_of(const SeqAlign* alignment) {
  std::vector<AlignRows> all;
  if (!alignment->segs) return all;
  switch (alignment->segtype) {
    case SEGS_DENDIAG:
      for (const DenseDiag& one : each(static_cast<const DenseDiag*>(alignment->segs))) {
        all.push_back(from_diagonal(one));
      }
      break;
    case SEGS_DENSEG:
      all.push_back(from_dense(*static_cast<const DenseSeg*>(alignment->segs)));
      break;
    case SEGS_STD:
      for (const StdSeg& one : each(static_cast<const StdSeg*>(alignment->segs))) {
        all.push_back(from_standard(one));
      }
      break;
    case SEGS_PACKED:
      all.push_back(from_packed(*static_cast<const PackSeg*>(alignment->segs)));
      break;
    // Other types, sets of alignments among them, give no rows; callers go through the members
    // themselves.
    default:
      break;
  }
  return all;
}

}  // namespace quorl
