#include "align/edit/diagonals.h"

#include <algorithm>
#include <set>
#include <utility>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/segment_table.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// A diagonal whose rows count in the direction of the alignment: minus the position on the minus
// strand, so that both numbers grow.
struct Diagonal {
  int32_t starts[2];
  int32_t length;
};

class DiagonalChain {
 public:
  explicit DiagonalChain(const DenseDiag* first) {
    for (int row : {0, 1}) strands_[row] = diagonal_piece(*first, row).strand;
    for (const DenseDiag& diagonal : each(first)) {
      if (rows_of(diagonal.dim) != 2 || !has_possible_range(diagonal)) continue;
      Diagonal own{{}, diagonal.len};
      int turned = 0;  // rows that it reads from their other end
      for (int row : {0, 1}) {
        const AlignPiece piece = diagonal_piece(diagonal, row);
        turned += is_minus_strand(piece.strand) != is_minus(row);
        own.starts[row] = is_minus(row) ? -piece.stop : piece.start;
      }
      if (turned != 1) diagonals_.push_back(own);
    }
    const auto start = [](const Diagonal& d) { return d.starts[0]; };
    std::ranges::stable_sort(diagonals_, {}, start);
    const auto repeated = std::ranges::unique(diagonals_, {}, start);
    diagonals_.erase(repeated.begin(), repeated.end());
    remove_overlaps();
  }

  SegmentTable segments() const {
    SegmentTable table(2);
    for (size_t i = 0; i < diagonals_.size(); ++i) {
      Diagonal own = diagonals_[i];
      if (i + 1 == diagonals_.size()) {
        add(own.starts[0], own.starts[1], own.length, &table);
        break;
      }
      const Diagonal& next = diagonals_[i + 1];
      // An overlap belongs to the next one.
      own.length =
          std::min({own.length, next.starts[0] - own.starts[0], next.starts[1] - own.starts[1]});
      add(own.starts[0], own.starts[1], own.length, &table);
      const int32_t ends[] = {own.starts[0] + own.length, own.starts[1] + own.length};
      const int32_t gaps[] = {next.starts[0] - ends[0], next.starts[1] - ends[1]};
      const int32_t shared = std::min(gaps[0], gaps[1]);
      add(ends[0], ends[1], shared, &table);
      add(ends[0] + shared, kGap, gaps[0] - shared, &table);
      add(kGap, ends[1] + shared, gaps[1] - shared, &table);
    }
    return table;
  }

 private:
  static constexpr int32_t kGap = INT32_MIN;
  static bool is_minus_strand(uint8_t strand) { return strand == STRAND_MINUS; }
  bool is_minus(int row) const { return is_minus_strand(strands_[row]); }

  // Leaves diagonals that begin behind the beginning of the one before in both rows, and end behind
  // its end in one.
  void remove_overlaps() {
    size_t kept = 0;
    for (const Diagonal& next : diagonals_) {
      if (kept > 0) {
        const Diagonal& last = diagonals_[kept - 1];
        const int32_t steps[] = {next.starts[0] - last.starts[0], next.starts[1] - last.starts[1]};
        const bool overlaps_both = steps[0] < last.length && steps[1] < last.length;
        if (overlaps_both || steps[0] <= 0 || steps[1] <= 0) continue;
      }
      diagonals_[kept++] = next;
    }
    diagonals_.resize(kept);
  }

  void add(int32_t a, int32_t b, int32_t length, SegmentTable* table) const {
    if (length <= 0) return;
    SegmentTable::Cell cells[2];
    for (int row : {0, 1}) {
      const int32_t number = row == 0 ? a : b;
      cells[row].strand = strands_[row];
      if (number != kGap) cells[row].start = is_minus(row) ? -(number + length - 1) : number;
    }
    table->append(length, cells);
  }

  uint8_t strands_[2];
  std::vector<Diagonal> diagonals_;  // by position in the first row
};

const DenseDiag* pairwise_diagonals(const SeqAlign& align) {
  const auto* first = static_cast<const DenseDiag*>(align.segs);
  return align.segtype == SEGS_DENDIAG && first && rows_of(first->dim) == 2 ? first : nullptr;
}

}  // namespace

SeqAlign* DenseDiagToDenseSegFunc(const SeqAlign* align) {
  const DenseDiag* first = align ? pairwise_diagonals(*align) : nullptr;
  if (!first) return nullptr;
  const SegmentTable table = DiagonalChain(first).segments();
  return table.empty() ? nullptr : new_dense_align(table, first->id);
}

SeqAlign* DenseDiagToDenseSeg(const SeqAlign* aligns) {
  ListBuilder<SeqAlignSetFree, SeqAlign> dense;
  for (const SeqAlign& align : each(aligns)) dense.append(Compact(DenseDiagToDenseSegFunc(&align)));
  return dense.release();
}

SeqAlign* Compact(SeqAlign* align) {
  if (const DenseSeg* dense = editable_segments(align)) {
    SegmentTable table(*dense);
    table.fuse(2);
    table.store(align);
  }
  return align;
}

SeqAlign* DenseSegToDenseDiag(const SeqAlign* aligns) {
  ListBuilder<SeqAlignSetFree, SeqAlign> converted;
  for (const SeqAlign& align : each(aligns)) {
    if (align.segtype == SEGS_DENDIAG) {
      converted.append(SeqAlignDup(&align));
      continue;
    }
    const DenseSeg* dense = editable_segments(&align);
    if (!dense || rows_of(dense->dim) != 2) continue;
    const SegmentTable table(*dense);
    ListBuilder<DenseDiagFree, DenseDiag> diagonals;
    for (size_t i = 0; i < table.size(); ++i) {
      if (!table.is_aligned(i)) continue;
      const auto cells = table.segment(i);
      diagonals.append(DenseDiagCreate(dense->ids, {cells[0].start, cells[1].start},
                                       table.length(i), {cells[0].strand, cells[1].strand}));
    }
    if (diagonals.empty()) continue;
    converted.append(SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENDIAG, diagonals.release(), 2));
  }
  return converted.release();
}

DenseDiag* DenseDiagCreate(const SeqId* ids, const std::vector<int32_t>& starts, int32_t length,
                           const std::vector<uint8_t>& strands) {
  DenseDiag* diagonal = DenseDiagNew();
  diagonal->dim = int16_t(starts.size());
  diagonal->id = SeqIdSetDup(ids);
  diagonal->starts = new_array<int32_t>(starts.size());
  std::ranges::copy(starts, diagonal->starts);
  diagonal->len = length;
  if (!strands.empty()) {
    diagonal->strands = new_array<uint8_t>(strands.size());
    std::ranges::copy(strands, diagonal->strands);
  }
  return diagonal;
}

DenseDiag* DenseDiagLink(DenseDiag** chain, DenseDiag* diagonal) {
  DenseDiag** end = chain;
  while (*end) end = &(*end)->next;
  *end = diagonal;
  return *chain;
}

DenseDiag* DenseDiagLinkSort(DenseDiag** chain, DenseDiag* diagonal) {
  DenseDiag** link = chain;
  while (*link && (*link)->starts[0] <= diagonal->starts[0]) link = &(*link)->next;
  diagonal->next = std::exchange(*link, diagonal);
  return *chain;
}

DenseDiag* DenseDiagInsert(DenseDiag* diagonal, DenseDiag* next) {
  next->next = std::exchange(diagonal->next, next);
  return diagonal;
}

DenseDiag* DenseDiagPrecede(DenseDiag* diagonal, DenseDiag* before) {
  before->next = diagonal;
  return before;
}

SeqAlign* SeqLocToFastaSeqAlign(const ValNode* locations) {
  std::vector<const SeqLoc*> rows;
  std::set<int32_t> ends;  // columns in which rows end
  ListBuilder<SeqIdSetFree> ids;
  for (const ValNode& node : each(locations)) {
    const auto* location = record_of<SeqLoc>(&node);
    if (!location || SeqLocLen(location) <= 0 || !SeqLocId(location)) continue;
    rows.push_back(location);
    ends.insert(SeqLocLen(location));
    ids.append(SeqIdDup(SeqLocId(location)));
  }
  if (rows.empty() || rows.size() > kMostRecordRows) return nullptr;
  SegmentTable table(int(rows.size()));
  int32_t column = 0;
  for (const int32_t end : ends) {
    std::vector<SegmentTable::Cell> cells;
    for (const SeqLoc* location : rows) {
      const uint8_t strand = SeqLocStrand(location);
      const int32_t start =
          strand == STRAND_MINUS ? SeqLocStop(location) - end + 1 : SeqLocStart(location) + column;
      cells.push_back({SeqLocLen(location) < end ? -1 : start, strand});
    }
    table.append(end - column, cells);
    column = end;
  }
  return new_dense_align(table, ids.head());
}

}  // namespace quorl
