#include "align/alignment_edits.h"

#include <algorithm>
#include <span>

#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

namespace {

void flip(std::span<uint8_t> strands) {
  for (uint8_t& strand : strands) strand = strand == STRAND_MINUS ? STRAND_PLUS : STRAND_MINUS;
}

void reverse_segments(DenseSeg* segments) {
  const size_t rows = segments->dim;
  const size_t count = segments->numseg;
  if (segments->strands) flip({segments->strands, rows * count});
  std::reverse(segments->lens, segments->lens + count);
  int32_t* starts = segments->starts;
  for (size_t i = 0, j = count; i + 1 < j; ++i) {
    --j;
    std::swap_ranges(starts + i * rows, starts + (i + 1) * rows, starts + j * rows);
  }
}

DenseDiag* reversed(DenseDiag* diagonals) {
  DenseDiag* list = nullptr;
  while (diagonals) {
    DenseDiag* next = std::exchange(diagonals->next, list);
    list = std::exchange(diagonals, next);
  }
  return list;
}

}  // namespace

SeqAlign* SeqAlignListReverseStrand(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (align.segtype == SEGS_DENSEG) {
      reverse_segments(static_cast<DenseSeg*>(align.segs));
    } else if (align.segtype == SEGS_DENDIAG) {
      auto* diagonals = static_cast<DenseDiag*>(align.segs);
      for (DenseDiag& diagonal : each(diagonals)) {
        if (diagonal.strands) flip({diagonal.strands, size_t(diagonal.dim)});
      }
      if (align.type == ALIGN_GLOBAL || align.type == ALIGN_PARTIAL) {
        align.segs = reversed(diagonals);
      }
    }
  }
  return aligns;
}

}  // namespace quorl
