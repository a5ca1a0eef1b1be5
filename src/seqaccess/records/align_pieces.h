// The stretches of sequence that an alignment's segments line up, as all walks over them see them.
#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdint>

#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

// Positions and lengths of damaged alignments may add up to more than there can be. One behind the
// last position must be a number, too.
constexpr int32_t clamped_position(int64_t position) {
  return int32_t(std::clamp<int64_t>(position, INT32_MIN, INT32_MAX - 1));
}

// A stretch of one sequence.
struct AlignPiece {
  int32_t start, stop;
  uint8_t strand;
  int32_t length() const { return clamped_position(int64_t{stop} - start + 1); }
};

inline AlignPiece piece_from(int32_t start, int32_t length, uint8_t strand) {
  return {start, clamped_position(int64_t{start} + length - 1), strand};
}

inline AlignPiece piece_of(const SeqLoc* location) {
  return {SeqLocStart(location), SeqLocStop(location), SeqLocStrand(location)};
}

inline bool is_gap(const SeqLoc* location) {
  return location->choice == SEQLOC_EMPTY || location->choice == SEQLOC_NULL;
}

constexpr int rows_of(int16_t dim) { return dim ? dim : 2; }

inline AlignPiece diagonal_piece(const DenseDiag& diagonal, int row) {
  return piece_from(diagonal.starts[row], diagonal.len,
                    diagonal.strands ? diagonal.strands[row] : uint8_t{STRAND_UNKNOWN});
}

// The rows of dense segments: any number of pieces in a table of segments by rows.
struct DenseTable {
  const DenseSeg& dense;
  int rows = rows_of(dense.dim);

  bool has_letters(int segment, int row) const { return start(segment, row) >= 0; }
  int32_t length(int segment) const { return dense.lens[segment]; }
  AlignPiece piece(int segment, int row) const {
    return piece_from(start(segment, row), length(segment), strand(segment, row));
  }
  uint8_t strand(int segment, int row) const {
    return dense.strands ? dense.strands[place(segment, row)] : uint8_t{STRAND_UNKNOWN};
  }

 private:
  size_t place(int segment, int row) const { return size_t(segment) * size_t(rows) + size_t(row); }
  int32_t start(int segment, int row) const { return dense.starts[place(segment, row)]; }
};

inline constexpr int kNoRow = -1;

// The row, from 0 and among the first `rows`, whose identifier names the sequence; the first one
// for a null `sequence`.
inline int row_of(const SeqId* ids, const SeqId* sequence, int rows = INT_MAX) {
  if (!sequence) return ids ? 0 : kNoRow;
  int row = 0;
  for (const SeqId& id : each(ids)) {
    if (row == rows) break;
    if (SeqIdForSameBioseq(&id, sequence)) return row;
    ++row;
  }
  return kNoRow;
}

}  // namespace quorl
