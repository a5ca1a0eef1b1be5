#include "align/coverage_filter.h"

#include <algorithm>
#include <iterator>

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

Coverage::Counts Coverage::in(int32_t from, int32_t to) const {
  auto place = std::prev(counts_.upper_bound(from));
  Counts counts{place->second, place->second};
  while (++place != counts_.end() && place->first <= to) {
    counts = {std::min(counts.least, place->second), std::max(counts.most, place->second)};
  }
  return counts;
}

Coverage::Counted::iterator Coverage::begin_at(int64_t position) {
  const auto next = counts_.upper_bound(position);
  return counts_.emplace_hint(next, position, std::prev(next)->second);
}

void Coverage::add(int32_t from, int32_t to) {
  const auto end = begin_at(int64_t{to} + 1);
  for (auto place = begin_at(from); place != end; ++place) {
    place->second = std::min<int32_t>(place->second + 1, UINT16_MAX);
  }
}

SeqAlign* SeqAlignFilterByCoverage(SeqAlign* aligns, const Bioseq* query, int32_t max_coverage,
                                   Coverage* coverage, SeqAlign** rejected) {
  ListBuilder<SeqAlignSetFree, SeqAlign> kept, others;
  for (SeqAlign& align : each(aligns)) {
    align.next = nullptr;
    const auto pieces = pieces_of(align, SeqAlignBioseqsOrder(&align, query, nullptr).first);
    const bool is_new = std::ranges::any_of(pieces, [&](const AlignPiece& piece) {
      return coverage->in(piece.start, piece.stop).least <
             std::min<int32_t>(max_coverage, UINT16_MAX);
    });
    (is_new ? kept : others).append(&align);
    if (!is_new) continue;
    for (const AlignPiece& piece : pieces) coverage->add(piece.start, piece.stop);
  }
  if (rejected) *rejected = others.release();
  return kept.release();
}

}  // namespace quorl
