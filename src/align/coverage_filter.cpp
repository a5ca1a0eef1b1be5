#include "align/coverage_filter.h"

#include <algorithm>

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "runtime/record.h"

namespace quorl {

std::vector<AlignPiece> pieces_of(const SeqAlign& align, int32_t row) {
  std::vector<AlignPiece> pieces;
  if (!align.segs || row < 0) return pieces;
  const auto add = [&pieces](const AlignPiece& piece) {
    if (piece.start >= 0 && piece.length() > 0) pieces.push_back(piece);
  };
  if (align.segtype == SEGS_DENDIAG) {
    for (const DenseDiag& diagonal : each(static_cast<const DenseDiag*>(align.segs))) {
      if (row < rows_of(diagonal.dim)) add(diagonal_piece(diagonal, row));
    }
  } else if (align.segtype == SEGS_DENSEG) {
    const DenseTable table{*static_cast<const DenseSeg*>(align.segs)};
    for (int i = 0; row < table.rows && i < table.dense.numseg; ++i) add(table.piece(i, row));
  }
  return pieces;
}

int32_t Coverage::at(int32_t position) const {
  const int64_t place = int64_t{position} - first_;
  return place >= 0 && place < int64_t(counts_.size()) ? counts_[size_t(place)] : 0;
}

void Coverage::add(int32_t from, int32_t to) {
  if (counts_.empty()) first_ = from;
  if (from < first_) {
    counts_.insert(counts_.begin(), size_t(first_ - from), 0);
    first_ = from;
  }
  const size_t end = size_t(to - first_) + 1;
  if (counts_.size() < end) counts_.resize(end);
  for (size_t i = size_t(from - first_); i < end; ++i) counts_[i] += counts_[i] < UINT16_MAX;
}

SeqAlign* SeqAlignFilterByCoverage(SeqAlign* aligns, const Bioseq* query, int32_t max_coverage,
                                   Coverage* coverage, SeqAlign** rejected) {
  ListBuilder<SeqAlignSetFree, SeqAlign> kept, others;
  for (SeqAlign& align : each(aligns)) {
    align.next = nullptr;
    const auto pieces = pieces_of(align, SeqAlignBioseqsOrder(&align, query, nullptr).first);
    const bool is_new = std::ranges::any_of(pieces, [&](const AlignPiece& piece) {
      for (int32_t position = piece.start; position <= piece.stop; ++position) {
        if (coverage->at(position) < std::min<int32_t>(max_coverage, UINT16_MAX)) return true;
      }
      return false;
    });
    (is_new ? kept : others).append(&align);
    if (!is_new) continue;
    for (const AlignPiece& piece : pieces) coverage->add(piece.start, piece.stop);
  }
  if (rejected) *rejected = others.release();
  return kept.release();
}

}  // namespace quorl
