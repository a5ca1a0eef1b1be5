#include "align/index/whole_edits.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/index/flatten.h"
#include "align/index/index_build.h"
#include "align/index/index_queries.h"
#include "align/index/merged_index.h"
#include "align/index/sub_align.h"
#include "align/segment_table.h"
#include "objects/ids/seqid.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

using OwnedAlign = Owned<SeqAlign, SeqAlignFree>;

DenseSeg* segments_of(const SeqAlign* align) { return static_cast<DenseSeg*>(align->segs); }

// Of each row; empty when one can't be had.
std::vector<int32_t> sequence_lengths(const DenseSeg& dense) {
  std::vector<int32_t> lengths;
  for (const SeqId& id : each(dense.ids)) {
    lengths.push_back(sequence_length(&id, true));
    if (lengths.back() < 0) return {};
  }
  return lengths;
}

// What a row has in front of its aligned part and behind it, as the alignment runs.
struct Tails {
  Span before, behind;
};
Tails tails_of(const SegmentTable& table, int row, int32_t length) {
  const Span range = table.range(row);
  if (range.empty()) return {};
  Tails tails{{0, range.from - 1}, {range.to + 1, length - 1}};
  if (table.is_minus(row)) std::swap(tails.before, tails.behind);
  return tails;
}

std::vector<SegmentTable::Cell> cells_with_strands(const SegmentTable& table) {
  std::vector<SegmentTable::Cell> cells(table.rows());
  for (int row = 0; row < table.rows(); ++row) cells[row].strand = table.strand(row);
  return cells;
}

// One alignment of dense segments, indexed; lists, and diagonals as such, are merged first.
OwnedAlign one_of(const SeqAlign* aligns) {
  Owned<SeqAlign, SeqAlignSetFree> copies(AlnMgr2ConvertAllToDenseSeg(SeqAlignListDup(aligns)));
  if (copies && copies->next) {
    if (!AlnMgr2IndexSeqAlign(copies.get())) return nullptr;
    copies.reset(AlnMgr2GetSubAlign(copies.get(), {}, true));
  }
  OwnedAlign whole(copies.release());
  AlnMgr2IndexSingleDenseSegSA(whole.get());
  return child_index2(whole.get()) ? std::move(whole) : nullptr;
}

bool have_same_rows(const DenseSeg& a, const DenseSeg& b) {
  const SeqId *id = a.ids, *other = b.ids;
  for (; id && other; id = id->next, other = other->next) {
    if (!SeqIdMatch(id, other)) return false;
  }
  return !id && !other;
}

// A child among others of the same rows.
struct Candidate {
  SeqAlign* align;
  bool used = true;
  struct Row {
    const SeqId* id;
    bool minus;
    Span range;
  };
  std::vector<Row> rows = {};
  void read_rows();
};

// An unknown strand counts as plus.
bool is_minus(const SeqAlign* align, int32_t row) {
  return AlnMgr2GetNthStrand(align, row) == STRAND_MINUS;
}

void Candidate::read_rows() {
  rows.clear();
  int32_t row = 0;
  for (const SeqId& id : each(segments_of(align)->ids)) {
    ++row;
    rows.push_back({&id, is_minus(align, row), AlnMgr2GetNthSeqRangeInSA(align, row)});
  }
}

// The row of another child for the same sequence: pairs may name theirs the other way round.
size_t row_in(const Candidate& other, const Candidate& child, size_t row) {
  const auto is_same = [&](const Candidate::Row& one) {
    return SeqIdMatch(child.rows[row].id, one.id);
  };
  if (is_same(other.rows[row])) return row;
  const auto found = std::ranges::find_if(other.rows, is_same);
  return found == other.rows.end() ? row : size_t(found - other.rows.begin());
}

enum class Side { kUnknown, kBefore, kBehind };

// Does a worse child contradict a better one? It may lose a part first.
bool contradicts(const Candidate& better, Candidate* worse, int64_t fuzz, bool trims) {
  Side side = Side::kUnknown;
  for (size_t row = 0; row < better.rows.size(); ++row) {
    const size_t place = row_in(*worse, better, row);
    const int32_t own_row = int32_t(place) + 1;
    const bool minus = better.rows[row].minus;
    if (minus != worse->rows[place].minus) return true;
    const Span a = better.rows[row].range, b = worse->rows[place].range;
    if (a.empty() || b.empty()) continue;
    Side own;
    if (a.from - fuzz < b.from) {
      own = Side::kBehind;
      if (a.to - fuzz >= b.from) {  // overlaps its end
        if (!trims || b.to <= a.to) return true;
        AlnMgr2TruncateSeqAlign(worse->align, a.to + 1, b.to, own_row);
        worse->read_rows();
      }
    } else if (b.from < a.from - fuzz) {
      own = Side::kBefore;
      if (b.to >= a.from + fuzz) {
        if (!trims) return true;
        SeqAlign* next = worse->align->next;
        AlnMgr2TruncateSeqAlign(worse->align, b.from, a.from - 1, own_row);
        // What lies behind the cut is not wanted.
        while (worse->align->next != next) {
          SeqAlign* rest = std::exchange(worse->align->next, worse->align->next->next);
          rest->next = nullptr;
          SeqAlignFree(rest);
        }
        worse->read_rows();
      }
    } else {
      return true;
    }
    const Span left = worse->rows[place].range;
    if (!(left.to - fuzz < a.from || a.to - fuzz < left.from)) return true;  // could not be cut
    if (minus) own = own == Side::kBehind ? Side::kBefore : Side::kBehind;
    if (side == Side::kUnknown) side = own;
    if (side != own) return true;
  }
  return false;
}

}  // namespace

SeqAlign* AlnMgr2MergeTwoAlignments(const SeqAlign* a, const SeqAlign* b) {
  if (!a || !b) return nullptr;
  OwnedAlign first = one_of(a), second = one_of(b);
  if (!first || !second || !have_same_rows(*segments_of(first.get()), *segments_of(second.get()))) {
    return nullptr;
  }
  SegmentTable table(*segments_of(first.get())), behind(*segments_of(second.get()));
  if (table.rows() != behind.rows()) return nullptr;
  const bool minus = table.is_minus(0);
  if (minus ? behind.range(0).to > table.range(0).from : table.range(0).to > behind.range(0).from) {
    std::swap(table, behind);
  }
  std::vector<SegmentTable::Cell> bridge = cells_with_strands(table);
  int32_t length = 0;
  for (int row = 0; row < table.rows(); ++row) {
    if (table.is_minus(row) != behind.is_minus(row)) return nullptr;
    const Span before = table.range(row), after = behind.range(row);
    const Span between = table.is_minus(row) ? Span{after.to + 1, before.from - 1}
                                             : Span{before.to + 1, after.from - 1};
    if (row == 0) length = between.length();
    if (length < 0 || between.length() != length) return nullptr;
    bridge[row].start = between.from;
  }
  if (length > 0) table.append(length, bridge);
  table.append(behind);
  SeqAlign* merged = new_dense_align(table, segments_of(first.get())->ids);
  merged->type = ALIGN_NOT_SET;
  return merged;
}

void AlnMgr2ExtendToCoords(SeqAlign* child, int32_t from, int32_t to, int32_t row) {
  if (!child_index2(child) || row < 1 || row > AlnMgr2GetNumRows(child)) return;
  DenseSeg* dense = segments_of(child);
  const std::vector<int32_t> lengths = sequence_lengths(*dense);
  SegmentTable table(*dense);
  const Span range = table.range(row - 1);
  if (int(lengths.size()) != table.rows() || range.empty()) return;
  if (to == -1) to = lengths[row - 1] - 1;
  int32_t before = std::max(range.from - from, 0), behind = std::max(to - range.to, 0);
  if (table.is_minus(row - 1)) std::swap(before, behind);
  std::vector<Tails> tails;
  for (int i = 0; i < table.rows(); ++i) {
    tails.push_back(tails_of(table, i, lengths[i]));
    before = std::min(before, tails[i].before.length());
    behind = std::min(behind, tails[i].behind.length());
  }
  if (before <= 0 && behind <= 0) return;
  std::vector<SegmentTable::Cell> front = cells_with_strands(table), back = front;
  for (int i = 0; i < table.rows(); ++i) {
    const bool minus = table.is_minus(i);
    front[i].start = minus ? tails[i].before.from : tails[i].before.to - before + 1;
    back[i].start = minus ? tails[i].behind.to - behind + 1 : tails[i].behind.from;
  }
  if (before > 0) table.insert(0, before, front);
  if (behind > 0) table.append(behind, back);
  table.store(dense);
  AlnMgr2IndexSingleDenseSegSA(child);
}

SeqAlign* AlnMgr2PadConservatively(SeqAlign* align) {
  if (!align || align->next) return nullptr;
  if (!align->saip) AlnMgr2IndexSeqAlign(align);
  const IndexedSegments segments = indexed_segments(align);
  if (!segments) return nullptr;
  const std::vector<int32_t> lengths = sequence_lengths(*segments.dense);
  const SegmentTable table(*segments.dense);
  if (int(lengths.size()) != table.rows()) return nullptr;
  const std::vector<SegmentTable::Cell> gaps = cells_with_strands(table);
  SegmentTable padded(table.rows());
  const auto add = [&](int row, const Span& tail) {
    if (tail.empty()) return;
    std::vector<SegmentTable::Cell> cells = gaps;
    cells[row].start = tail.from;
    padded.append(tail.length(), cells);
  };
  std::vector<Tails> tails(table.rows());
  for (int row = 0; row < table.rows(); ++row) {
    const uint8_t strand = table.strand(row);
    const bool runs_one_way = strand == STRAND_PLUS || strand == STRAND_MINUS;
    if (runs_one_way) tails[row] = tails_of(table, row, lengths[row]);
  }
  for (int row = 0; row < table.rows(); ++row) add(row, tails[row].before);
  padded.append(table);
  for (int row = 0; row < table.rows(); ++row) add(row, tails[row].behind);
  if (padded.size() == table.size()) return nullptr;
  SeqAlign* whole = new_dense_align(padded, segments.dense->ids);
  whole->type = ALIGN_NOT_SET;
  return whole;
}

SeqAlign* AlnMgr2ExtractPairwiseSeqAlign(const SeqAlign* align, int32_t row1, int32_t row2) {
  const IndexedSegments segments = indexed_segments(align);
  const int32_t rows = AlnMgr2GetNumRows(align);
  if (!segments || row1 == row2 || std::min(row1, row2) < 1 || std::max(row1, row2) > rows) {
    return nullptr;
  }
  const SegmentTable table(*segments.dense);
  SegmentTable pair(2);
  for (size_t i = 0; i < table.size(); ++i) {
    const SegmentTable::Cell cells[] = {table.cell(i, row1 - 1), table.cell(i, row2 - 1)};
    pair.append(table.length(i), cells);
  }
  pair.drop_empty();
  if (pair.empty()) return nullptr;
  ListBuilder<SeqIdSetFree> ids;
  for (const int32_t row : {row1, row2}) ids.append(AlnMgr2GetNthSeqIdPtr(align, row).release());
  return new_dense_align(pair, ids.head());
}

void AlnMgr2FillInUnaligned(SeqAlign* align) {
  const DenseSeg* segments = parent_index2(align) ? nullptr : editable_segments(align);
  if (!segments) return;
  SegmentTable table(*segments);
  fill_in_unaligned(&table);
  table.store(align);
}

void AlnMgr2RemoveInconsistentAlnsFromSet(SeqAlign* parent, int32_t fuzz) {
  const AMAlignIndex2* index = parent_index2(parent);
  if (!index || index->saps.size() < 2) return;
  const bool trims = fuzz < 0;
  if (trims) fuzz = 1;
  const Owned<SeqId, SeqIdFree> reference = AlnMgr2GetNthSeqIdPtr(index->saps[0], 1);
  const bool minus = is_minus(index->saps[0], 1);
  std::vector<Candidate> children;
  for (SeqAlign* child : index->saps) {
    const int32_t row = AlnMgr2GetFirstNForSip(child, reference.get());
    if (row == kNone || AlnMgr2GetNumRows(child) != AlnMgr2GetNumRows(index->saps[0])) return;
    children.push_back({child});
  }
  for (const Candidate& child : children) {
    const int32_t row = AlnMgr2GetFirstNForSip(child.align, reference.get());
    const int32_t score = score_of_child(child.align);
    if (is_minus(child.align, row) != minus) {
      SeqAlign* next = std::exchange(child.align->next, nullptr);
      SeqAlignListReverseStrand(child.align);
      AlnMgr2IndexSingleDenseSegSA(child.align);
      child.align->next = next;
      child_index2(child.align)->score = score;
    }
  }
  for (Candidate& child : children) child.read_rows();
  SeqAlign* others = detach_children(parent);
  heap_sort(children, [](const Candidate& a, const Candidate& b) {
    return AlnMgr2CompareByScore(a.align, b.align);
  });
  for (size_t i = 0; i < children.size(); ++i) {
    for (size_t j = i + 1; children[i].used && j < children.size(); ++j) {
      if (!children[j].used) continue;
      children[j].used = !contradicts(children[i], &children[j], fuzz, trims);
    }
  }
  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  for (const Candidate& child : children) {
    if (child.used) {
      kept.append(child.align);
    } else {
      SeqAlignFree(child.align);
    }
  }
  kept.append(others);
  parent->segs = kept.release();
  AlnMgr2IndexLite(parent);
}

SeqAlign* AlnMgr2FuseSet(SeqAlign* parent, bool return_all) {
  if (!parent_index2(parent)) return nullptr;
  AlnMgr2SortAlnSetByNthRowPos(parent, 1);
  ListBuilder<SeqAlignSetFree, SeqAlign> fused;
  SeqAlign* last = nullptr;
  SeqAlign* others = detach_children(parent);
  for (SeqAlign* child : parent_index2(parent)->saps) {
    if (last && have_same_rows(*segments_of(last), *segments_of(child))) {
      // Rows that continue leave no break.
      SegmentTable table(*segments_of(last)), behind(*segments_of(child));
      bool continues = true;
      for (int row = 0; row < table.rows(); ++row) {
        const Span a = table.range(row), b = behind.range(row);
        const bool minus = table.is_minus(row);
        continues &=
            minus == behind.is_minus(row) && (minus ? b.to + 1 == a.from : a.to + 1 == b.from);
      }
      if (continues) {
        table.append(behind);
        table.store(segments_of(last));
        AlnMgr2IndexSingleDenseSegSA(last);
        SeqAlignFree(child);
        continue;
      }
    }
    last = fused.append(child);
  }
  fused.append(others);
  parent->segs = fused.release();
  AlnMgr2IndexLite(parent);
  auto* children = static_cast<SeqAlign*>(parent->segs);
  const auto& listed = parent_index2(parent)->saps;
  if (return_all) return children;
  if (listed.empty()) return nullptr;
  SeqAlign* best = *std::ranges::max_element(listed, {}, score_of_child);
  SAM_SeqAlignExtract(&children, best);
  AMAlignIndexFreeEitherIndex(parent);
  SeqAlignSetFree(children);
  parent->segs = nullptr;
  child_index2(best)->parent = nullptr;
  return best;
}

}  // namespace quorl
