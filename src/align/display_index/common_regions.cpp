#include "align/display_index/common_regions.h"

#include <algorithm>
#include <limits>

#include "align/alignment_edits.h"
#include "align/display_index/arrange.h"
#include "align/display_index/build.h"
#include "align/display_index/child_rows.h"
#include "align/display_index/id_lists.h"
#include "align/display_index/segmented.h"
#include "align/segment_table.h"
#include "objects/ids/seqid.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// What one alignment brings to a parent.
struct Content {
  size_t children = 0;
  int32_t rows = 0;            // without the master
  const SeqId* ids = nullptr;  // of dense segments, which may go on in the rows of others
};

Content content_of(const SeqAlign& align) {
  if (!align.segs) return {};
  if (align.segtype == SEGS_DENSEG) {
    const DenseSeg& dense = *dense_of(&align);
    return {1, rows_of(dense.dim) - 1, dense.ids};
  }
  if (align.segtype == SEGS_DENDIAG) {
    const auto* first = static_cast<const DenseDiag*>(align.segs);
    return {size_t(std::ranges::distance(each(first))), rows_of(first->dim) - 1, nullptr};
  }
  if (align.segtype != SEGS_DISC) return {};
  Content all{0, 1, nullptr};
  for (const SeqAlign& member : each(children_of(&align))) {
    all.children += content_of(member).children;
  }
  return all;
}

// Which children bring pieces of the same rows: those of dense segments of the same sequences that
// follow each other, the diagonals of one alignment, and the members of a set.
struct RowRuns {
  int32_t rows = 1;                // of all runs, with the master
  std::vector<int32_t> runs = {};  // of each child that the alignment will have, from 1
};

RowRuns find_row_runs(const SeqAlign* align) {
  RowRuns found;
  const SeqId* before = nullptr;
  int32_t run = 0;
  for (const SeqAlign& one : each(align->segtype == SEGS_DISC ? children_of(align) : align)) {
    const Content content = content_of(one);
    if (!content.ids || !before || am_is_new_row(content.ids, before)) {
      ++run;
      found.rows += content.rows;
    }
    found.runs.insert(found.runs.end(), content.children, run);
    before = content.ids;
  }
  return found;
}

Span on_master(const SeqAlign& child) {
  return range_in_child(&child, child_index(&child)->master);
}

// From where a child begins to where one ends, with neither in between.
std::vector<Span> dense_regions(const SeqAlign* children) {
  struct Tip {
    int32_t position;
    bool is_stop;
    auto operator<=>(const Tip&) const = default;
  };
  std::vector<Tip> tips;
  for (const SeqAlign& child : each(children)) {
    const Span range = on_master(child);
    if (range.empty()) continue;
    tips.push_back({range.from, false});
    tips.push_back({range.to, true});
  }
  std::ranges::sort(tips);
  std::vector<Span> regions;
  for (size_t i = 1; i < tips.size(); ++i) {
    if (!tips[i - 1].is_stop && tips[i].is_stop) {
      regions.push_back({tips[i - 1].position, tips[i].position});
    }
  }
  return regions;
}

// The columns in which a row on the plus strand has positions of the range.
Span columns_over(const SegmentTable& table, int row, const Span& range) {
  Span columns;
  int32_t column = 0;
  for (size_t i = 0; i < table.size(); ++i) {
    const int32_t start = table.cell(i, row).start, length = table.length(i);
    const Span part = range.common({start, start + length - 1});
    if (start >= 0) columns.extend({column + (part.from - start), column + (part.to - start)});
    column += length;
  }
  return columns;
}

// What a child has of a region.
struct Piece {
  const SeqAlign* child;
  int32_t segment;  // of the parent
  int32_t run;      // 0 when runs don't count
  SegmentTable table;
};

// Child after child. Regions that too few rows share are left out.
std::vector<Piece> cut_to_regions(const SeqAlign* children, const RowRuns& runs) {
  const std::vector<Span> regions = dense_regions(children);
  std::vector<Piece> pieces;
  std::vector<int32_t> rows(regions.size(), 1);
  size_t number = 0;
  for (const SeqAlign& child : each(children)) {
    const int32_t run = runs.runs.empty() ? 0 : runs.runs[number++];
    const SegmentTable whole(*dense_of(&child));
    for (size_t region = 0; region < regions.size(); ++region) {
      if (!on_master(child).holds(regions[region].from)) continue;
      const Span columns = columns_over(whole, child_index(&child)->master - 1, regions[region]);
      if (columns.empty()) continue;
      pieces.push_back({&child, int32_t(region), run, whole});
      pieces.back().table.keep(columns.from, columns.to);
      rows[region] += whole.rows() - 1;
    }
  }
  int32_t segments = 0;
  std::vector<int32_t> segment_of(regions.size(), kNone);
  for (size_t region = 0; region < regions.size(); ++region) {
    if (rows[region] > 1 && rows[region] >= runs.rows) segment_of[region] = segments++;
  }
  for (Piece& piece : pieces) piece.segment = segment_of[piece.segment];
  std::erase_if(pieces, [](const Piece& piece) { return piece.segment == kNone; });
  return pieces;
}

// Puts the pieces in the place of the children. The first one of a child stays the child's.
void replace_children(SeqAlign* parent, const std::vector<Piece>& pieces) {
  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  auto piece = pieces.begin();
  for (SeqAlign& child : each(children_of(parent))) {
    child.next = nullptr;
    if (piece == pieces.end() || piece->child != &child) {
      SeqAlignFree(&child);
      continue;
    }
    piece->table.store(dense_of(kept.append(&child)));
    while (++piece != pieces.end() && piece->child == &child) {
      kept.append(new_dense_align(piece->table, dense_of(&child)->ids));
    }
  }
  parent->segs = kept.release();
}

// Pieces of a run go on in its rows as long as they fit, and not all others lie behind them.
void make_rows(AMAlignIndex* index, const std::vector<Piece>& pieces) {
  auto& rows = index->rowsource;
  size_t first = 0;                                      // row of the run
  int32_t lowest = std::numeric_limits<int32_t>::max();  // segment so far
  const auto have_same_rows = [&](size_t piece) {
    if (pieces[piece].run != pieces[piece - 1].run) return false;
    const auto ids = [&](size_t place) { return dense_of(index->saps[place])->ids; };
    return pieces[piece].run || am_same_ids(ids(piece), ids(piece - 1));
  };
  for (size_t piece = 0; piece < pieces.size(); ++piece) {
    const SeqAlign* child = index->saps[piece];
    const int32_t segment = pieces[piece].segment;
    std::vector<ChildRow> sources;
    for (int32_t row = 1; row <= child_rows(child); ++row) {
      if (row != child_index(child)->master) sources.push_back({int32_t(piece), row});
    }
    bool goes_on =
        lowest < segment && have_same_rows(piece) && first + sources.size() <= rows.size();
    lowest = std::min(lowest, segment);
    for (size_t i = 0; goes_on && i < sources.size(); ++i) {
      const RowSource& row = rows[first + i];
      goes_on = SeqIdMatch(row.sip.get(), child_id(child, sources[i].row)) &&
                can_take(*index, row, sources[i], segment);
    }
    if (!goes_on) {
      first = rows.size();
      for (const ChildRow& source : sources) rows.push_back(new_row_for(*index, source));
    }
    for (size_t i = 0; i < sources.size(); ++i) take(*index, sources[i], segment, &rows[first + i]);
  }
}

// Only the sequences are left, and the length of the longest one.
void am_make_null_alignment(SeqAlign* parent) {
  AMAlignIndex* index = parent_index(parent);
  int32_t longest = 0;
  for (AMAlignDat& sequence : index->sequences) {
    longest = std::max(longest, sequence_length(sequence.sip.get(), true));
    sequence.saps.clear();
  }
  index->arrangement = Arrangement::kNull;
  index->unaligned_lens = {longest};
  parent->segs = SeqAlignSetFree(children_of(parent));
  parent->dim = 0;
}

}  // namespace

bool AlnMgrMakeMultByIntersectOnMaster(SeqAlign* parent, bool all_rows) {
  if (!parent) return false;
  AMFreeAllIndexes(parent);
  const RowRuns runs = all_rows ? find_row_runs(parent) : RowRuns();
  if (!AlnMgrIndexLite(parent)) return false;
  AlnMgrIndexParentSA(parent);
  const OwnedSeqId master =
      parent->master ? OwnedSeqId(SeqIdDup(parent->master)) : am_find_master(parent);
  AlnMgrSetMaster(parent, master.get());
  if (!master || !AlnMgrMakeMasterPlus(parent)) {
    free_index(parent);  // it lists no children yet
    return false;
  }
  parent->type = ALIGN_DISC;

  const std::vector<Piece> pieces = cut_to_regions(children_of(parent), runs);
  if (pieces.empty()) {
    am_make_null_alignment(parent);
    return true;
  }
  replace_children(parent, pieces);
  AlnMgrIndexLinkedSegs(children_of(parent));
  if (!can_be_laid_out(children_of(parent))) {  // damaged ones can have columns several times
    free_index(parent);
    return false;
  }
  AMAlignIndex* index = AlnMgrIndexParentSA(parent);
  AlnMgrSetMaster(parent, master.get());
  std::vector<std::vector<int32_t>> segments;
  for (SeqAlign& child : each(children_of(parent))) {
    child_index(&child)->parent = parent;
    const auto number = int32_t(index->saps.size());
    const auto segment = size_t(pieces[number].segment);
    index->saps.push_back(&child);
    segments.resize(std::max(segments.size(), segment + 1));
    segments[segment].push_back(number);
  }
  lay_out_segments(parent, segments);
  make_rows(index, pieces);
  finish_arrangement(index);
  return true;
}

bool AlnMgrNeatlyIndex(SeqAlign* align) {
  if (!align) return false;
  free_index(align);
  const bool is_set = align->segtype == SEGS_DISC && !align->next;
  auto* index = new AMAlignIndex;
  index->arrangement = Arrangement::kNeat;
  index->master = 1;
  for (SeqAlign& one : each(is_set ? children_of(align) : align)) index->saps.push_back(&one);
  align->saip = index;
  return true;
}

SeqAlign* AlnMgrTossNeatRows(const SeqAlign* align, const std::vector<int32_t>& rows) {
  const AMAlignIndex* index = neat_index(align);
  if (!index) return nullptr;
  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  int32_t row = 1;
  for (const SeqAlign* one : index->saps) {
    if (std::ranges::find(rows, ++row) == rows.end()) kept.append(SeqAlignDup(one));
  }
  return kept.release();
}

}  // namespace quorl
