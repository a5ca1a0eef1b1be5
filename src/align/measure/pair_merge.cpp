#include "align/measure/pair_merge.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/scores.h"
#include "align/segment_table.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

const DenseSeg* pairwise_segments(const SeqAlign* align) {
  if (!align || align->segtype != SEGS_DENSEG || !align->segs) return nullptr;
  const auto* dense = static_cast<const DenseSeg*>(align->segs);
  return rows_of(dense->dim) == 2 && has_possible_range(*dense) ? dense : nullptr;
}

bool are_same_pair(const DenseSeg& a, const DenseSeg& b) {
  const SeqId *x = a.ids, *y = b.ids;
  return x && y && x->next && y->next && SeqIdMatch(x, y) && SeqIdMatch(x->next, y->next);
}

Span range_in(const SegmentTable& table, size_t segment, int row) {
  const SegmentTable::Cell& cell = table.cell(segment, row);
  return cell.is_gap() ? Span{} : Span{cell.start, cell.start + table.length(segment) - 1};
}

// Aligned segments by their positions in the region.
std::vector<size_t> segments_in(const SegmentTable& table, const Span& region, int row) {
  std::vector<size_t> segments;
  const auto overlap = [&](size_t segment) {
    return range_in(table, segment, row).common(region).length();
  };
  for (size_t i = 0; i < table.size(); ++i) {
    if (table.is_aligned(i) && overlap(i) > 0) segments.push_back(i);
  }
  std::ranges::stable_sort(segments, std::greater<>(), overlap);
  return segments;
}

// The first column of each segment.
std::vector<int32_t> first_columns(const SegmentTable& table) {
  std::vector<int32_t> columns(table.size());
  for (size_t i = 1; i < table.size(); ++i) columns[i] = columns[i - 1] + table.length(i - 1);
  return columns;
}

// Columns of both with the same residues.
std::optional<std::pair<int32_t, int32_t>> meeting(const SegmentTable& a, const SegmentTable& b,
                                                   const Span& region, int row) {
  const std::vector<int32_t> columns_a = first_columns(a), columns_b = first_columns(b);
  const std::vector<size_t> segments_b = segments_in(b, region, row);
  // How far into a segment a position lies, and what stands there in the other row.
  const auto offset_of = [row](const SegmentTable& table, size_t segment, int32_t position) {
    const Span range = range_in(table, segment, row);
    const bool minus = table.cell(segment, row).strand == STRAND_MINUS;
    return minus ? range.to - position : position - range.from;
  };
  const auto other = [row](const SegmentTable& table, size_t segment, int32_t offset) {
    const Span range = range_in(table, segment, 1 - row);
    const bool minus = table.cell(segment, 1 - row).strand == STRAND_MINUS;
    return minus ? range.to - offset : range.from + offset;
  };
  for (const size_t i : segments_in(a, region, row)) {
    const Span own = range_in(a, i, row);
    for (const size_t j : segments_b) {
      const Span common = own.common(range_in(b, j, row));
      if (common.length() < 2) continue;
      const int32_t x = offset_of(a, i, common.from), y = offset_of(b, j, common.from);
      if (other(a, i, x) == other(b, j, y)) return std::pair(columns_a[i] + x, columns_b[j] + y);
    }
  }
  return std::nullopt;
}

// In the first row, as it runs.
bool begins_before(const SegmentTable& table, const SegmentTable& other) {
  const Span own = table.range(0), range = other.range(0);
  return table.is_minus(0) ? own.to > range.to : own.from < range.from;
}
bool ends_behind(const SegmentTable& table, const SegmentTable& other) {
  const Span own = table.range(0), range = other.range(0);
  return table.is_minus(0) ? own.from < range.from : own.to > range.to;
}

}  // namespace

bool merge_two_align(SeqAlign* first, const SeqAlign* second, const Span& region, int row) {
  const DenseSeg *dense = pairwise_segments(first), *other = pairwise_segments(second);
  if (!dense || !other || !are_same_pair(*dense, *other)) return false;
  SegmentTable a(*dense), b(*other);
  for (int i : {0, 1}) {
    if (a.is_minus(i) != b.is_minus(i)) return false;
  }
  const auto columns = meeting(a, b, region, row);
  if (!columns) return false;
  auto [shared, other_shared] = *columns;
  if (begins_before(b, a)) {
    std::swap(a, b);
    std::swap(shared, other_shared);
  }
  if (!ends_behind(a, b)) {
    a.keep(0, shared);
    b.keep(other_shared + 1, b.columns() - 1);
    a.append(b);
  }
  a.fuse();
  a.store(first);
  if (SeqAlignScoreRead(first).score < SeqAlignScoreRead(second).score) {
    ScoreSetFree(std::exchange(first->score, ScoreListDup(second->score)));
  }
  return true;
}

bool MergeTwoAlignList(SeqAlign* first, SeqAlign** second, const Span& region, int row) {
  constexpr int32_t kFewest = 21;
  const auto ranked = [&](SeqAlign* aligns) {
    std::vector<SeqAlign*> ranked;
    for (SeqAlign& align : each(aligns)) {
      if (get_align_len_in_overlap(&align, region, row) >= kFewest) ranked.push_back(&align);
    }
    std::ranges::stable_sort(ranked, std::greater<>(), [&](const SeqAlign* align) {
      return std::pair(get_align_len_in_overlap(align, region, row), SeqAlignLength(align));
    });
    return ranked;
  };
  std::vector<SeqAlign*> others = ranked(*second);
  bool merged = false;
  for (SeqAlign* align : ranked(first)) {
    SeqAlignReverse(align, row);
    for (auto other = others.begin(); other != others.end(); ++other) {
      SeqAlignReverse(*other, row);
      if (!merge_two_align(align, *other, region, row)) continue;
      SeqAlignFree(SAM_SeqAlignExtract(second, *other));
      others.erase(other);
      merged = true;
      break;
    }
  }
  return merged;
}

int32_t find_matching_position(const DenseSeg& dense, int32_t position, int row) {
  const SegmentTable table(dense);
  for (size_t i = 0; i < table.size(); ++i) {
    const Span range = range_in(table, i, row), other = range_in(table, i, 1 - row);
    if (!range.holds(position) || other.empty()) continue;
    const auto is_minus = [&](int which) { return table.cell(i, which).strand == STRAND_MINUS; };
    const int32_t offset = is_minus(row) ? range.to - position : position - range.from;
    return is_minus(1 - row) ? other.to - offset : other.from + offset;
  }
  return kNone;
}

int32_t get_align_len_in_overlap(const SeqAlign* align, const Span& region, int row) {
  const DenseSeg* dense = pairwise_segments(align);
  if (!dense) return 0;
  const SegmentTable table(*dense);
  int32_t length = 0;
  for (size_t i = 0; i < table.size(); ++i) {
    if (table.is_aligned(i)) {
      length += std::max(range_in(table, i, row).common(region).length(), 0);
    }
  }
  return length;
}

}  // namespace quorl
