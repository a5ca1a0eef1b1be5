#include "align/display_index/common_regions.h"

#include <algorithm>
#include <tuple>

#include "align/alignment_edits.h"
#include "align/display_index/arrange.h"
#include "align/display_index/build.h"
#include "align/display_index/child_rows.h"
#include "align/display_index/segmented.h"
#include "align/segment_table.h"
#include "objects/ids/seqid.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

bool same_list(const SeqId* a, const SeqId* b) {
  for (; a && b; a = a->next, b = b->next) {
    if (SeqIdComp(a, b) != SEQID_COMP_SAME) return false;
  }
  return !a && !b;
}

// Alignments of the same sequences that follow each other in the list share their rows.
int32_t count_rows(const SeqAlign* children) {
  int32_t rows = 1;
  const SeqId* before = nullptr;
  for (const SeqAlign& child : each(children)) {
    const SeqId* ids = dense_of(&child)->ids;
    if (!before || !same_list(before, ids)) rows += child_rows(&child) - 1;
    before = ids;
  }
  return rows;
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
    const Span part{std::max(start, range.from), std::min(start + length - 1, range.to)};
    if (start >= 0) columns.extend({column + part.from - start, column + part.to - start});
    column += length;
  }
  return columns;
}

// The children's pieces by region. Regions that too few rows share are left out.
SeqAlign* cut_to_regions(const SeqAlign* children, int32_t rows_needed) {
  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  for (const Span& region : dense_regions(children)) {
    ListBuilder<SeqAlignSetFree, SeqAlign> pieces;
    int32_t rows = 1;
    for (const SeqAlign& child : each(children)) {
      if (!on_master(child).holds(region.from)) continue;
      SegmentTable table(*dense_of(&child));
      const Span columns = columns_over(table, child_index(&child)->master - 1, region);
      if (columns.empty()) continue;
      table.keep(columns.from, columns.to);
      rows += table.rows() - 1;
      pieces.append(new_dense_align(table, dense_of(&child)->ids));
    }
    if (rows < rows_needed) continue;
    for (SeqAlign* piece = pieces.release(); piece;) {
      SeqAlign* next = std::exchange(piece->next, nullptr);
      kept.append(piece);
      piece = next;
    }
  }
  return kept.release();
}

// Only the sequences are left, and the length of the longest one.
void make_null_alignment(SeqAlign* parent) {
  AMAlignIndex* index = parent_index(parent);
  int32_t longest = 0;
  for (AMAlignDat& sequence : index->sequences) {
    longest = std::max(longest, sequence_length(sequence.sip.get(), true));
    sequence.saps.clear();
  }
  index->arrangement = Arrangement::kNull;
  index->unaligned_lens = {longest};
  SeqAlignSetFree(children_of(parent));
  parent->segs = nullptr;
  parent->dim = 0;
}

}  // namespace

bool AlnMgrMakeMultByIntersectOnMaster(SeqAlign* parent, bool all_rows) {
  if (!parent) return false;
  AMFreeAllIndexes(parent);
  if (!AlnMgrIndexLite(parent)) return false;
  AlnMgrIndexParentSA(parent);
  const OwnedSeqId master = AlnMgrFindMaster(parent);
  if (!master) return false;
  AlnMgrSetMaster(parent, master.get());
  if (!AlnMgrMakeMasterPlus(parent)) return false;
  parent->type = ALIGN_DISC;

  SeqAlign* children = children_of(parent);
  SeqAlign* pieces = cut_to_regions(children, all_rows ? count_rows(children) : 0);
  if (!pieces) {
    make_null_alignment(parent);
    return true;
  }
  SeqAlignSetFree(children);
  parent->segs = pieces;
  AlnMgrIndexLinkedSegs(pieces);
  AMAlignIndex* index = AlnMgrIndexParentSA(parent);
  AlnMgrSetMaster(parent, master.get());
  for (SeqAlign& piece : each(pieces)) {
    child_index(&piece)->parent = parent;
    index->saps.push_back(&piece);
  }
  if (!AlnMgrMakeSegmentedMasterSlave(parent)) return false;
  AlnMgrSetUnalignedLengths(index);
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
  const AMAlignIndex* index = parent_index(align);
  if (!index || index->arrangement != Arrangement::kNeat) return nullptr;
  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  int32_t row = 1;
  for (const SeqAlign* one : index->saps) {
    if (std::ranges::find(rows, ++row) == rows.end()) kept.append(SeqAlignDup(one));
  }
  return kept.release();
}

}  // namespace quorl
