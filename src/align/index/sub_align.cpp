/*
 * Cuts parts out of indexed dense alignments, and turns aligned letters into counts and scores. A
 * part, given in columns or in positions of a row, first goes through dense_columns(), so that
 * segments and texts can be used without regard to an anchor. A sub-alignment is built from a
 * table of its own and leaves the source as it is, while truncating writes the table back into the
 * child, which then must be indexed again. A score is kept in the child's index if there is one,
 * for the comparison that asks for it repeatedly.
 */
#include "align/index/sub_align.h"

#include <algorithm>
#include <span>
#include <utility>

#include "align/aligned_text.h"
#include "align/alignment_access.h"
#include "align/index/index_build.h"
#include "align/index/index_queries.h"
#include "align/index/mapping.h"
#include "align/segment_table.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// The part as columns of the dense segments, which an anchor doesn't change.
Span dense_columns(const SeqAlign* align, const AlignPart& part) {
  if (part.row < 0) return {};
  Span wanted{part.from, part.to};
  if (part.row > 0) {
    const Span range = AlnMgr2GetNthSeqRangeInSA(align, part.row);
    if (part.to == -1) wanted.to = range.to;
    const int32_t a = AlnMgr2MapBioseqToSeqAlign(align, wanted.from, part.row);
    const int32_t b = AlnMgr2MapBioseqToSeqAlign(align, wanted.to, part.row);
    // An end without a column leaves no part at all; it isn't moved to the nearest one.
    if (a < 0 || b < 0) return {};
    // On a minus row columns fall as positions rise, so the ends may have to change places.
    wanted = {std::min(a, b), std::max(a, b)};
  } else if (part.to == -1) {
    wanted.to = AlnMgr2GetAlnLength(align) - 1;
  }
  if (wanted.empty() || wanted.from < 0 || wanted.to >= AlnMgr2GetAlnLength(align)) return {};
  const IndexedSegments segments = indexed_segments(align);
  if (segments.index->anchor <= 0) return wanted;
  // With an anchor, the index counts only columns in which that row has residues. Take lengths 10,
  // 5, 20 with the anchor's gap in the second: the index has starts 0, 10 for segments 0, 2.
  // Column 12 is at place 1, offset 2, in segment 2, and 10 + 5 + 2 gives 17.
  const auto dense_column = [&](int32_t column) {
    const auto& columns = segments.index->aligncoords;
    const int32_t place = binary_search_on_uint4_list(columns, column);
    int32_t first = column - columns[place];
    const int32_t segment = segments.index->rowdata[segments.index->anchor - 1].sect[place];
    for (int32_t i = 0; i < segment; ++i) first += segments.dense->lens[i];
    return first;
  };
  // Only the ends are translated, so gaps of the anchor between them lie within the result;
  // shown_columns() leaves them out again.
  return {dense_column(wanted.from), dense_column(wanted.to)};
}

// Of these columns of the dense segments, those that the index has, too.
std::vector<int32_t> shown_columns(const IndexedSegments& segments, const Span& columns) {
  const int anchor = segments.index->anchor - 1;
  const DenseTable table{*segments.dense};
  std::vector<int32_t> shown;
  int32_t first = 0;
  for (int32_t i = 0; i < segments.dense->numseg; ++i) {
    const Span own = Span{first, first + table.length(i) - 1}.common(columns);
    // Must come before the skip: gaps of the anchor take up columns of the dense segments, too.
    first += table.length(i);
    if (anchor >= 0 && !table.has_letters(i, anchor)) continue;
    for (int32_t column = own.from; column <= own.to; ++column) shown.push_back(column);
  }
  return shown;
}

// Cuts behind the segments with which blocks end. The table begins with the alignment's segment
// `first`.
std::vector<SegmentTable> blocks_of(const SegmentTable& table, int32_t first,
                                    std::span<const int32_t> ends) {
  std::vector<SegmentTable> blocks(1, SegmentTable(table.rows()));
  for (size_t i = 0; i < table.size(); ++i) {
    blocks.back().append(table.length(i), table.segment(i));
    // With ends 1 and 3 and a table of segments 1 to 3, there is a cut behind 1 but none behind 3,
    // as that would leave an empty block at the end.
    const bool is_end = binary_search_on_uint2_list(ends, first + int32_t(i)) >= 0;
    if (is_end && i + 1 < table.size()) blocks.emplace_back(table.rows());
  }
  return blocks;
}

}  // namespace

SeqAlign* AlnMgr2GetSubAlign(const SeqAlign* align, const AlignPart& part, bool fill) {
  const IndexedSegments segments = indexed_segments(align);
  const Span columns = segments ? dense_columns(align, part) : Span{};
  if (columns.empty()) return nullptr;
  SegmentTable table(*segments.dense);
  // Has to be looked up before keep(), after which the table's own numbers begin with this
  // segment.
  const auto first = int32_t(table.find(columns.from).segment);
  table.keep(columns.from, columns.to);
  if (fill) {
    fill_in_unaligned(&table);
    return new_dense_align(table, segments.dense->ids);
  }
  const std::vector<SegmentTable> blocks = blocks_of(table, first, segments.index->unaln);
  if (blocks.size() == 1) return new_dense_align(table, segments.dense->ids);
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (const SegmentTable& block : blocks) {
    chain.append(new_dense_align(block, segments.dense->ids));
  }
  return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DISC, chain.release(), int16_t(table.rows()));
}

bool AlnMgr2TruncateSeqAlign(SeqAlign* child, int32_t from, int32_t to, int32_t row) {
  if (!child || to < from || row < 1) return false;
  // The mapping below reads the index, so a child without one gets it first.
  if (!child_index2(child) && !AlnMgr2IndexSingleChildSeqAlign(child)) return false;
  const Span range = AlnMgr2GetNthSeqRangeInSA(child, row);
  if (range.empty() || from < range.from || to > range.to ||
      (from == range.from && to == range.to)) {
    return false;
  }

  // In the direction of the row: the part that stays, and the one behind it.
  auto* dense = static_cast<DenseSeg*>(child->segs);
  // Reads the child's segments as they are now, so both parts must be taken before store()
  // overwrites them. With a row of 0..99 and 20..49 wanted, 20..49 is kept, 50..99 is the rest,
  // and 0..19 is in neither.
  const auto part = [&](int32_t first, int32_t last) {
    const int32_t a = AlnMgr2MapBioseqToSeqAlign(child, first, row);
    const int32_t b = AlnMgr2MapBioseqToSeqAlign(child, last, row);
    SegmentTable table(*dense);
    if (a < 0 || b < 0) return SegmentTable(0);
    table.keep(std::min(a, b), std::max(a, b));
    return table;
  };
  const SegmentTable kept = part(from, to);
  const bool has_rest = to < range.to;
  const SegmentTable rest = has_rest ? part(to + 1, range.to) : SegmentTable(0);
  // Tested before anything is linked or stored, so a failure leaves the child's segments and its
  // place in the list unchanged.
  if (kept.empty() || (has_rest && rest.empty())) return false;
  if (has_rest) {
    SeqAlign* behind = new_dense_align(rest, dense->ids);
    AlnMgr2IndexSingleDenseSegSA(behind);
    // The new alignment takes over the child's successor, so the order is child, rest, then what
    // followed before.
    behind->next = std::exchange(child->next, behind);
  }
  kept.store(dense);
  // The index still describes the segments from before store().
  AlnMgr2IndexSingleDenseSegSA(child);
  return has_rest;
}

AMFreq AlnMgr2ComputeFreqMatrix(const SeqAlign* align, const AlignPart& part) {
  const IndexedSegments segments = indexed_segments(align);
  const Span columns = segments ? dense_columns(align, part) : Span{};
  if (columns.empty()) return {};
  const AlignedText text = read_rows(*segments.dense);
  if (text.rows.empty() || text.rows[0].empty()) return {};
  const std::vector<int32_t> shown = shown_columns(segments, columns);
  AMFreq counts(text.is_protein ? 26 : 6, std::vector<int32_t>(AlnMgr2GetAlnLength(align)));
  for (const std::string& row : text.rows) {
    // Counts go by place in `shown`, not by column of the text: without an anchor, a part from
    // column 30 on has its first counts at 0. Rows without text are passed over.
    for (size_t i = 0; !row.empty() && i < shown.size(); ++i) {
      ++counts[residue_class(row[shown[i]], text.is_protein)][i];
    }
  }
  return counts;
}

int32_t AlnMgr2ComputeScoreForSeqAlign(const SeqAlign* align) {
  constexpr int32_t kGapOpening = 11;
  if (!align || align->segtype != SEGS_DENSEG || !align->segs) return kNone;
  const auto& dense = *static_cast<const DenseSeg*>(align->segs);
  const AlignedText text = read_rows(dense);
  if (text.rows.empty() || text.rows[0].empty()) return kNone;
  int32_t score = 0;
  const DenseTable table{dense};
  for (int row = 0; row < table.rows; ++row) {
    bool in_gap = false;
    for (int32_t segment = 0; segment < dense.numseg; ++segment) {
      const bool is_gap = !table.has_letters(segment, row);
      // The opening is charged once for neighbouring gap segments: 3 and 4 columns in a row cost
      // 11 + 3 + 4 = 18. Gaps at the ends of a row cost the same as others.
      if (is_gap) score -= table.length(segment) + (in_gap ? 0 : kGapOpening);
      in_gap = is_gap;
    }
  }
  for (size_t column = 0; column < text.rows[0].size(); ++column) {
    // In a column of several rows: the first and the last class that occur once, or one that occurs
    // twice.
    int counts[26] = {}, first = kNone, second = kNone;
    char letters[26] = {};
    for (const std::string& row : text.rows) {
      if (row.empty()) continue;
      const int residue = residue_class(row[column], text.is_protein);
      ++counts[residue];
      letters[residue] = row[column];
    }
    // Two rows with classes 4 and 9 give just these; if both have 4, it is taken for both sides.
    for (int residue = 0; residue < 26; ++residue) {
      if (counts[residue] == 2) {
        first = second = residue;
      } else if (counts[residue] == 1) {
        (first == kNone ? first : second) = residue;
      }
    }
    // A column with class 0 on either side adds nothing.
    if (first > 0 && second > 0) {
      score += AlnMgr2GetScoreForPair(letters[first], letters[second], text.is_protein);
    }
  }
  return score;
}

int32_t score_of_child(const SeqAlign* child) {
  SAIndex2* index = child_index2(child);
  if (!index) return AlnMgr2ComputeScoreForSeqAlign(child);
  // kNone is remembered like a score, so sequences that couldn't be read aren't tried again.
  if (!index->score) index->score = AlnMgr2ComputeScoreForSeqAlign(child);
  return *index->score;
}

int AlnMgr2CompareByScore(const SeqAlign* a, const SeqAlign* b) {
  const int32_t x = score_of_child(a), y = score_of_child(b);
  // Comparing instead of subtracting can't overflow. Scores 5 and 9 give 1, which puts the 9
  // first.
  return (x < y) - (x > y);
}

void AlnMgr2SortAlnSetByNthRowPos(SeqAlign* parent, int32_t row) {
  AMAlignIndex2* index = parent_index2(parent);
  if (!index) return;
  const auto start_of = [row](const SeqAlign* child) {
    const int32_t start = AlnMgr2GetNthSeqRangeInSA(child, row).from;
    // Starts of 100 and 300 on minus rows become -100 and -300, so 300 comes first, and both stand
    // before plus rows.
    return AlnMgr2GetNthStrand(child, row) == STRAND_MINUS ? -start : start;
  };
  sort_children(index, [&](const SeqAlign* a, const SeqAlign* b) {
    const int32_t x = start_of(a), y = start_of(b);
    if (x != y) return x < y ? -1 : 1;
    const int32_t length = AlnMgr2GetAlnLength(a), other = AlnMgr2GetAlnLength(b);
    return (length < other) - (length > other);
  });
}

}  // namespace quorl
