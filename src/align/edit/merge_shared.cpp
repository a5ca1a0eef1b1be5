#include "align/edit/merge_shared.h"

#include <climits>
#include <optional>
#include <utility>

#include "align/alignment_edits.h"
#include "align/index/flatten.h"
#include "align/segment_table.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"

namespace quorl {

namespace {

using OwnedAligns = Owned<SeqAlign, SeqAlignSetFree>;

// Lets segments begin and end where those of the other table do on the shared sequence.
void cut_like(const SegmentTable& other, int other_row, int row, SegmentTable* table) {
  for (size_t i = 0; i < other.size(); ++i) {
    const int32_t start = other.cell(i, other_row).start;
    if (start < 0) continue;
    table->split_at_position(row, start);
    table->split_at_position(row, start + other.length(i));
  }
}

// All rows of the first table, then those of the second one but the shared row.
SegmentTable merged(SegmentTable a, int row_a, SegmentTable b, int row_b) {
  if (a.is_minus(row_a)) a.reverse();
  if (b.is_minus(row_b)) b.reverse();
  cut_like(b, row_b, row_a, &a);
  cut_like(a, row_a, row_b, &b);
  SegmentTable all(a.rows() + b.rows() - 1);
  for (size_t i = 0, j = 0; i < a.size() || j < b.size();) {
    // Insertions come before the position that follows them.
    const int32_t start_a = i < a.size() ? a.cell(i, row_a).start : INT_MAX;
    const int32_t start_b = j < b.size() ? b.cell(j, row_b).start : INT_MAX;
    const bool has_a = start_a <= start_b;
    const bool has_b = start_b < start_a || (start_a == start_b && start_a >= 0);
    std::vector<SegmentTable::Cell> cells;
    for (int row = 0; row < a.rows(); ++row) {
      cells.push_back(has_a ? a.cell(i, row) : SegmentTable::Cell{-1, a.strand(row)});
    }
    for (int row = 0; row < b.rows(); ++row) {
      if (row == row_b) {
        if (!has_a) cells[row_a] = b.cell(j, row);
        continue;
      }
      cells.push_back(has_b ? b.cell(j, row) : SegmentTable::Cell{-1, b.strand(row)});
    }
    all.append(has_a ? a.length(i) : b.length(j), cells);
    i += has_a;
    j += has_b;
  }
  all.fuse();
  return all;
}

// The first row of `ids` whose sequence is also among the others, and its row there.
std::optional<std::pair<int, int>> shared_rows(const SeqId* ids, const SeqId* others) {
  int row = 0;
  for (const SeqId& id : each(ids)) {
    int other_row = 0;
    for (const SeqId& other : each(others)) {
      if (SeqIdComp(&id, &other) == SEQID_COMP_SAME) return std::pair(row, other_row);
      ++other_row;
    }
    ++row;
  }
  return std::nullopt;
}

const DenseSeg& dense_of(const SeqAlign& align) {
  return *static_cast<const DenseSeg*>(align.segs);
}

}  // namespace

SeqAlign* SeqAlignListMergeAll(const SeqAlign* aligns) {
  const OwnedAligns copies(make_dense(SeqAlignListDup(aligns)));
  SegmentTable table(0);
  ListBuilder<SeqIdSetFree> ids;
  for (const SeqAlign& align : each(copies.get())) {
    if (align.segtype != SEGS_DENSEG || !align.segs) return nullptr;
    const SeqId* own = dense_of(align).ids;
    const SegmentTable added(dense_of(align));
    int hook = kNone;  // the row that it shares
    if (ids.empty()) {
      table = added;
    } else {
      const auto rows = shared_rows(ids.head(), own);
      if (!rows) return nullptr;
      hook = rows->second;
      table = merged(std::move(table), rows->first, added, hook);
    }
    int row = 0;
    for (const SeqId& id : each(own)) {
      if (row++ != hook) ids.append(SeqIdDup(&id));
    }
  }
  return ids.empty() ? nullptr : new_dense_align(table, ids.head());
}

}  // namespace quorl
