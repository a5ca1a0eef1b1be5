// Merges pairwise alignments into one multiple alignment, one after the other, along the sequences
// that they share with it.
#pragma once

#include <cstdint>
#include <list>
#include <unordered_map>
#include <vector>

#include "align/index/id_numbers.h"
#include "align/segment_table.h"
#include "runtime/record.h"

namespace quorl {

class MergedRows {
 public:
  MergedRows() = default;
  explicit MergedRows(const DenseSeg& merged);  // goes on with what is merged already

  // Every pair of residues gets a column of its own or one that has one of them. The other sequence
  // goes into its first row that has place for it, or has it there already; else into a new one.
  // False, and nothing changes, for an alignment that shares no sequence with those before. Where
  // it shares both, `along` says which one keeps its row; null: the one that comes first in the
  // rows, or the other one if more of it is there and no new row is needed.
  bool add(const DenseSeg& pair, const SeqId* along = nullptr);

  // Insertions of different rows, which stand beside each other, share their columns.
  void condense();

  DenseSeg* segments() const;  // new ones

 private:
  static constexpr int32_t kGap = INT32_MIN;  // where a row has no first_number()
  struct Row {
    Owned<SeqId, SeqIdFree> id;
    bool minus;
  };
  struct Segment {
    int32_t length;
    std::vector<int32_t> first = {};  // by row; those behind its end have gaps
    int32_t order = 0;                // among all; insertions have that of the segment before them
    int32_t earliest = 0;             // what it must stay behind; `order` when it can't move
    int32_t at(size_t row) const { return row < first.size() ? first[row] : kGap; }
    void set(size_t row, int32_t number);
  };
  using Place = std::list<Segment>::iterator;
  // Residues of one row that stand in one segment, or are to get one.
  struct Piece {
    int32_t first, length;
    Place place;  // the end of the list for insertions
    // Of those, the shared segments of the pair on both sides; the end for none.
    Place before = {}, behind = {};
  };

  // A segment that only the shared sequence has so far. It stands behind all insertions at its
  // place, but may move in front of them.
  struct NewSegment {
    Place place;
    size_t next;  // the first piece of the other sequence that stands there or comes later
  };

  void new_row(const SeqId* id, bool minus);
  size_t first_row_of(const SeqId* id);  // behind the last one for none
  MergedRows copy() const;
  int32_t known_residues(size_t row, const Span& range) const;
  void add_along(size_t shared, SegmentTable table, int a, const SeqId* id, size_t first_row);
  void split(Place place, int32_t offset);
  std::vector<Piece> pieces_of(size_t row);
  void set_order(const std::vector<NewSegment>& added, size_t shared);
  std::vector<Piece> missing_from(size_t row, const std::vector<Piece>& own,
                                  const std::vector<Piece>& pieces);
  bool fits(const std::vector<Piece>& pieces, const std::vector<Piece>& row);
  bool make_way(const std::vector<NewSegment>& added, const std::vector<Piece>& pieces,
                const std::vector<Piece>& row);
  void add_row(const std::vector<Piece>& pieces, const std::vector<NewSegment>& added,
               const SeqId* id, bool minus, size_t shared, size_t row);
  void insert(const Piece& piece, size_t row, size_t shared, std::vector<Piece>* own);

  std::vector<Row> rows_;
  IdNumbers numbers_;
  std::unordered_map<int32_t, size_t> first_rows_;  // by these
  std::list<Segment> segments_;
};

// condense() for segments that were merged elsewhere. Their scores stay.
void AlnMgr2CondenseColumns(DenseSeg* dense);

}  // namespace quorl
