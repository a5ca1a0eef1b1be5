// The index by which records tools read and edit alignments.
//
// An alignment of dense segments has an index of its own (SAIndex2). A set of them is a parent
// (AMAlignIndex2): a lite index only lists the children; a merged one also has the multiple
// alignment that they make together. Rows count from 1; segments, columns and positions from 0;
// ranges include both ends.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "align/index/segment_index.h"
#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

// The segments of a row, by number.
struct SARowDat2 : RowSegments {
  std::vector<int32_t> insect;  // with residues where the anchor row has a gap
  std::vector<int32_t> unaln;   // behind which the row goes on elsewhere on its sequence
};

struct SAIndex2 : AlignIndex {
  SAIndex2();
  // With an anchor row, columns are those in which it has residues: each of its segments is one of
  // these, and the rows list no others but their insertions.
  std::vector<int32_t> aligncoords;  // the first column of each segment
  int32_t anchor = -1;
  std::vector<SARowDat2> rowdata;
  std::vector<int32_t> unaln;  // of all rows: where blocks end

  // Of a child.
  SeqAlign* parent = nullptr;
  int32_t childnum = 0;          // its place in the parent, from 1
  int32_t pairnum = 0;           // of a pair that was a row of a multiple alignment: the row less 1
  std::optional<int32_t> score;  // once it is computed
  int32_t anchorrow = 0;         // its row of the sequence that all children have
};

struct AMAlignIndex2 : AlignIndex {
  AMAlignIndex2();
  bool is_lite() const { return !sharedaln; }

  std::vector<SeqAlign*> saps;    // the children, which belong to the alignment
  std::vector<bool> aligned;      // does the child take part in the merge?
  SeqAlign* sharedaln = nullptr;  // the merged alignment, owned
};

// The alignment's index of that kind, or null.
SAIndex2* child_index2(const SeqAlign* align);
AMAlignIndex2* parent_index2(const SeqAlign* align);

// Lists the children in the order of a comparison, each with its mark.
void sort_children(AMAlignIndex2* index,
                   const std::function<int(const SeqAlign*, const SeqAlign*)>& compare);

// What questions are asked of: an alignment of dense segments by itself, or the merged one.
struct IndexedSegments {
  const DenseSeg* dense = nullptr;
  const SAIndex2* index = nullptr;
  explicit operator bool() const { return index; }
};
IndexedSegments indexed_segments(const SeqAlign* align);  // none for lite parents

bool AMAlignIndexFreeEitherIndex(SeqAlign* align);  // false when there is none
// Takes all children out of a parent, the listed ones each by itself. Gives the others as a list.
SeqAlign* detach_children(SeqAlign* parent);
// With new indexes of the copy's own.
SeqAlign* AlnMgr2DupAlnAndIndexes(const SeqAlign* align);

}  // namespace quorl
