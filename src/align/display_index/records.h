// The index by which displays and block editors read an alignment: row by row, column by column.
//
// An alignment of dense segments has an index of its own (SAIndex). A set of such children is a
// parent: its index (AMAlignIndex) lays them out in common columns. Rows count from 1; segments,
// columns and positions from 0; ranges include both ends.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "align/index/segment_index.h"
#include "align/segment_table.h"
#include "align/span.h"
#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

using OwnedSeqId = Owned<SeqId, SeqIdFree>;

// Of one alignment of dense segments.
struct SAIndex : AlignIndex {
  SAIndex();
  SegmentIndex segments;
  int32_t master = kNone;      // the row of the parent's master sequence
  SeqAlign* parent = nullptr;  // null for an alignment by itself
  // What it had before it shared columns with others, see shared_columns.h.
  std::optional<SegmentTable> own_segments = {};
};

// How the children lie in the columns of their parent.
enum class Arrangement : uint8_t {
  kNone,       // not arranged
  kPartial,    // one after the other, without a master
  kSegmented,  // one after the other along a master; sequences may miss some of them
  kMerged,     // over each other: all are cut where one of them begins or ends on the master
  kNeat,       // only listed, as rows under a master
  kLite,       // only listed
  kNull,       // no aligned columns are left
};

// A row of a child that stands for a row of the parent.
struct ChildRow {
  int32_t child = kNone;  // place in `saps`
  int32_t row = 0;
};

// Where the residues of a parent's row come from.
struct RowSource {
  OwnedSeqId sip;
  uint8_t strand = STRAND_UNKNOWN;
  // For each segment of the parent, without a child where the row takes no part. In a merged
  // parent the only child of the row, or all children for the master.
  std::vector<ChildRow> slots;

  // For searches, where segments have something of the row: the number of the last residue up to
  // there. Numbers grow along the alignment: they are positions, on the minus strand minus the
  // position, and in merged parents the columns of the child.
  struct Place {
    int32_t segment;
    int32_t last;
  };
  std::vector<Place> places = {};
  Span range = {};  // of all its residues
  // Slots outside of it have no child.
  Span filled = {0, std::numeric_limits<int32_t>::max()};
};

// A sequence with the children that have it, by position.
struct AMAlignDat {
  OwnedSeqId sip;
  std::vector<SeqAlign*> saps;
};

inline constexpr int32_t kInserted = -1, kOutside = -2;  // where a child has no column

// Of a set of alignments. The children belong to the alignment, not to its index.
struct AMAlignIndex : AlignIndex {
  AMAlignIndex();
  Arrangement arrangement = Arrangement::kNone;
  std::vector<SeqAlign*> saps;  // the children that take part, in order
  std::vector<AMAlignDat> sequences;
  std::vector<RowSource> rowsource;
  int32_t master = kNone;  // its row

  // Of each segment: a whole child, but in merged parents.
  std::vector<int32_t> aligncoords;  // its first column
  std::vector<int32_t> lens;
  // The most residues that a row has between a segment and the next one; for a parent without
  // aligned columns, the length of the longest sequence.
  std::vector<int32_t> unaligned_lens;

  // Merged parents only: the column of a child at which the segment begins. Without one: kInserted
  // where the child goes around it, else kOutside.
  int32_t start(int32_t segment, int32_t child) const {
    const ChildStarts& own = starts[size_t(child)];
    const int32_t place = segment - own.first_segment;
    return place >= 0 && place < int32_t(own.columns.size()) ? own.columns[place] : kOutside;
  }
  struct ChildStarts {
    int32_t first_segment = 0;  // that isn't kOutside
    std::vector<int32_t> columns = {};
  };
  std::vector<ChildStarts> starts;
  std::vector<int32_t> master_starts;  // of each segment, kNone where the master has a gap
};

// The alignment's index of that kind, or null.
SAIndex* child_index(const SeqAlign* align);
AMAlignIndex* parent_index(const SeqAlign* align);
AMAlignIndex* neat_index(const SeqAlign* align);  // also of a chain, which is no parent

// Frees the index of an alignment, of whatever kind, and clears it.
void free_index(SeqAlign* align);
void AMFreeAllIndexes(SeqAlign* align);  // also those of its children, or of the alignments behind

inline DenseSeg* dense_of(const SeqAlign* align) { return static_cast<DenseSeg*>(align->segs); }
inline SeqAlign* children_of(const SeqAlign* align) { return static_cast<SeqAlign*>(align->segs); }

}  // namespace quorl
