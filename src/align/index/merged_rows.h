// Merges pairwise alignments into one multiple alignment, one after the other, along the sequences
// that they share with it.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <set>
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
  // goes into its first row that has place for it, or where columns can be moved and joined to make
  // some; else into a new one. False, and nothing changes, for an alignment that shares no sequence
  // with those before. Where it shares both, `along` says which one keeps its row; null: the one
  // that comes first in the rows.
  bool add(const DenseSeg& pair, const SeqId* along = nullptr);

  // Insertions of different rows, which stand beside each other, share their columns; not those of
  // rows that a pair has aligned otherwise.
  void condense();

  DenseSeg* segments() const;  // new ones

 private:
  static constexpr int32_t kGap = INT32_MIN;  // where a row has no first_number()
  struct Segment {
    int32_t length;
    std::vector<int32_t> first = {};  // by row; those behind its end have gaps
    int64_t order = 0;                // grows from segment to segment
    int32_t at(size_t row) const { return row < first.size() ? first[row] : kGap; }
  };
  using Place = std::list<Segment>::iterator;
  struct Row {
    Owned<SeqId, SeqIdFree> id;
    bool minus;
    std::map<int32_t, Place> places = {};  // by first number
    std::set<size_t> partners = {};        // rows with which a pair aligns it
  };
  // Residues that a row is to get.
  struct Piece {
    int32_t first, length;
    Place place;  // of the residues that they are aligned with; the end of the list for insertions
    // Of those, the shared segments of the pair on both sides; the end for none.
    Place before, behind;
  };

  std::vector<size_t>& rows_of(const SeqId* id);
  size_t new_row(const SeqId* id, bool minus);
  void set_partners(size_t a, size_t b);
  bool have_partners(const Segment& a, const Segment& b) const;

  Place new_segment(Place next, int32_t length);
  void set_order(Place place);
  void set(Place place, size_t row, int32_t first);
  void split(Place place, int32_t offset);
  Place holding(size_t row, int32_t number);
  Place before(size_t row, int32_t number);
  Place behind(size_t row, int32_t number);
  Place segment_from(size_t row, int32_t first, int32_t most);

  std::vector<Piece> pieces_along(size_t shared, const SegmentTable& pair, int a);
  bool fits(const std::vector<Piece>& pieces, size_t row);
  void add_pieces(const std::vector<Piece>& pieces, size_t row, size_t shared);
  void insert(const Piece& piece, size_t row, size_t shared);

  bool rearrange(const std::vector<Piece>& pieces, size_t row, size_t shared);
  bool stands_at(Place place, const Piece& piece, size_t row);
  bool cut(const std::vector<Piece>& pieces, size_t row, size_t shared, std::vector<Piece>* parts);
  bool take_in(const Piece& piece, size_t row);
  bool put_behind(Place place, Place other);
  bool join(Place place, Place other);

  std::vector<Row> rows_;
  IdNumbers numbers_;
  std::vector<std::vector<size_t>> rows_of_;  // by these
  std::list<Segment> segments_;
  // The way back, for rearrange(), from what was cut, moved and joined; and the segments that
  // others have taken in.
  std::vector<std::function<void()>> undo_;
  std::list<Segment> joined_;
};

// condense() for segments that were merged elsewhere. Their scores stay.
void AlnMgr2CondenseColumns(DenseSeg* dense);

}  // namespace quorl
