#include "align/index/merged_rows.h"

#include <algorithm>
#include <limits>
#include <iterator>
#include <map>
#include <utility>

#include "align/alignment_access.h"
#include "objects/ids/seqid.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

int32_t number_of(const SegmentTable& table, size_t segment, int row) {
  const SegmentTable::Cell& cell = table.cell(segment, row);
  return first_number(cell.start, table.length(segment), cell.strand);
}

}  // namespace

void MergedRows::Segment::set(size_t row, int32_t number) {
  if (row >= first.size()) first.resize(row + 1, kGap);
  first[row] = number;
}

// The second part follows the place.
void MergedRows::split(Place place, int32_t offset) {
  Segment behind = *place;
  behind.length -= offset;
  place->length = offset;
  for (int32_t& number : behind.first) {
    if (number != kGap) number += offset;
  }
  segments_.insert(std::next(place), std::move(behind));
}

std::vector<MergedRows::Piece> MergedRows::pieces_of(size_t row) {
  std::vector<Piece> pieces;
  for (Place place = segments_.begin(); place != segments_.end(); ++place) {
    if (place->at(row) != kGap) pieces.push_back({place->at(row), place->length, place});
  }
  return pieces;
}

void MergedRows::set_order(const std::vector<NewSegment>& added, size_t shared) {
  int32_t order = 0, last = -1;  // of the segments that the shared sequence had before
  auto next = added.begin();
  for (Place place = segments_.begin(); place != segments_.end(); ++place) {
    place->order = place->earliest = order++;
    if (next != added.end() && place == next->place) {
      place->earliest = last;
      ++next;
    } else if (place->at(shared) != kGap) {
      last = place->order;
    }
  }
}

// Do the residues lie between those of the row, on the sequence as in the columns?
bool MergedRows::fits(const std::vector<Piece>& pieces, const std::vector<Piece>& row) {
  const Place none = segments_.end();
  for (const Piece& piece : pieces) {
    const bool is_aligned = piece.place != none;
    const Place from = is_aligned ? piece.place : piece.before;
    const Place to = is_aligned ? piece.place : piece.behind;
    const auto next = std::ranges::upper_bound(row, piece.first, {}, &Piece::first);
    if (next != row.end()) {
      if (piece.first + piece.length > next->first) return false;
      if (from != none && next->place->order <= from->earliest) return false;
    }
    if (next != row.begin()) {
      const Piece& last = *std::prev(next);
      if (last.first + last.length > piece.first) return false;
      if (to != none && last.place->order >= to->order) return false;
    }
  }
  return true;
}

// Moves new segments in front of what the row has later on its sequence.
bool MergedRows::make_way(const std::vector<NewSegment>& added, const std::vector<Piece>& pieces,
                          const std::vector<Piece>& row) {
  bool moved = false;
  for (const NewSegment& segment : added) {
    if (segment.next == pieces.size()) break;
    const auto later = std::ranges::upper_bound(row, pieces[segment.next].first, {}, &Piece::first);
    if (later == row.end()) break;
    if (later->place->order > segment.place->order) continue;
    segments_.splice(later->place, segments_, segment.place);
    moved = true;
  }
  return moved;
}

void MergedRows::add_row(const std::vector<Piece>& pieces, const std::vector<NewSegment>& added,
                         const SeqId* id, bool minus, size_t shared) {
  set_order(added, shared);
  std::vector<Piece> own;  // what the row has so far
  size_t row = 0;
  for (; row < rows_.size(); ++row) {
    if (row == shared || rows_[row].minus != minus) continue;
    if (!SeqIdMatch(rows_[row].id.get(), id)) continue;
    own = pieces_of(row);
    if (fits(pieces, own)) break;
  }
  if (row == rows_.size()) {
    rows_.push_back({Owned<SeqId, SeqIdFree>(SeqIdDup(id)), minus});
    own.clear();
  }
  if (make_way(added, pieces, own)) set_order({}, shared);
  for (const Piece& piece : pieces) {
    if (piece.place == segments_.end()) continue;
    piece.place->set(row, piece.first);
    own.push_back(piece);
  }
  std::ranges::sort(own, {}, &Piece::first);
  for (const Piece& piece : pieces) {
    if (piece.place == segments_.end()) insert(piece, row, shared, &own);
  }
}

// An insertion stands behind what its pair has before it, behind the residues of its row that come
// first, and behind the insertions that are there already.
void MergedRows::insert(const Piece& piece, size_t row, size_t shared, std::vector<Piece>* own) {
  const Place end = segments_.end();
  const auto next = std::ranges::upper_bound(*own, piece.first, {}, &Piece::first);
  Place last = piece.before;
  if (next != own->begin()) {
    const Place previous = std::prev(next)->place;
    if (last == end || previous->order >= last->order) last = previous;
  }
  Place place = last == end ? segments_.begin() : std::next(last);
  int32_t order = last == end ? -1 : last->order;
  const Place limit = next == own->end() ? end : next->place;
  for (; place != end && place != limit && place->at(shared) == kGap; ++place) order = place->order;
  Segment segment{.length = piece.length, .order = order};
  segment.set(row, piece.first);
  own->insert(next, {piece.first, piece.length, segments_.insert(place, std::move(segment))});
}

MergedRows::MergedRows(const DenseSeg& merged) {
  const SegmentTable table(merged);
  for (const SeqId& id : each(merged.ids)) {
    const int row = int(rows_.size());
    if (row == table.rows()) break;
    rows_.push_back({Owned<SeqId, SeqIdFree>(SeqIdDup(&id)), table.is_minus(row)});
  }
  for (size_t i = 0; i < table.size(); ++i) {
    Segment& segment = segments_.emplace_back(Segment{.length = table.length(i)});
    for (size_t row = 0; row < rows_.size(); ++row) {
      if (!table.cell(i, int(row)).is_gap()) segment.set(row, number_of(table, i, int(row)));
    }
  }
}

bool MergedRows::add(const DenseSeg& pair, const SeqId* along) {
  SegmentTable table(pair);
  if (table.rows() != 2 || !pair.ids || !pair.ids->next) return false;
  if (rows_.size() >= size_t(std::numeric_limits<int16_t>::max())) return false;
  if (rows_.empty()) {
    *this = MergedRows(pair);
    return true;
  }
  const SeqId* const ids[] = {pair.ids, pair.ids->next};
  const auto is_shared = [&](const Row& row) {
    const SeqId* id = row.id.get();
    return (SeqIdMatch(id, ids[0]) || SeqIdMatch(id, ids[1])) && (!along || SeqIdMatch(id, along));
  };
  const size_t shared = size_t(std::ranges::find_if(rows_, is_shared) - rows_.begin());
  if (shared == rows_.size()) return false;
  const int a = SeqIdMatch(rows_[shared].id.get(), ids[0]) ? 0 : 1, b = 1 - a;
  if (table.is_minus(a) != rows_[shared].minus) table.reverse();

  // Finds or makes a segment for each stretch of the shared sequence.
  std::vector<Piece> pieces;  // of the other one
  std::vector<NewSegment> added;
  size_t complete = 0;  // of the pieces, those whose shared segments are known
  const Place none = segments_.end();
  Place place = segments_.begin(), last = none;
  const auto ends_before = [&](int32_t number) {
    return place->at(shared) == kGap || place->at(shared) + place->length <= number;
  };
  for (size_t i = 0; i < table.size(); ++i) {
    const bool has_other = !table.cell(i, b).is_gap();
    const int32_t other = has_other ? number_of(table, i, b) : kGap;
    if (table.cell(i, a).is_gap()) {
      if (has_other) pieces.push_back({other, table.length(i), none, last, none});
      continue;
    }
    const int32_t first = number_of(table, i, a), end = first + table.length(i);
    for (int32_t at = first; at < end;) {
      while (place != segments_.end() && ends_before(at)) ++place;
      Place found = place;
      if (place == segments_.end() || place->at(shared) > at) {
        const int32_t stop = place == segments_.end() ? end : std::min(end, place->at(shared));
        found = segments_.insert(place, Segment{.length = stop - at});
        found->set(shared, at);
        added.push_back({found, pieces.size()});
      } else {
        if (place->at(shared) < at) {
          split(place, at - place->at(shared));
          found = ++place;
        }
        if (found->length > end - at) split(found, end - at);
      }
      if (has_other) pieces.push_back({other + (at - first), found->length, found});
      at += found->length;
      last = found;
      for (; complete < pieces.size(); ++complete) pieces[complete].behind = found;
    }
  }
  add_row(pieces, added, ids[b], table.is_minus(b), shared);
  return true;
}

void MergedRows::condense() {
  std::vector<int32_t> last(rows_.size(), 0);       // the last segment that a row has in the run
  std::map<int32_t, std::vector<Place>> by_length;  // of the run, in order
  int32_t order = 0;
  for (Place place = segments_.begin(); place != segments_.end();) {
    if (place->at(0) != kGap) {
      by_length.clear();
      place->order = ++order;
      ++place;
      std::ranges::fill(last, order);
      continue;
    }
    int32_t latest = 0;
    for (size_t row = 1; row < place->first.size(); ++row) {
      if (place->first[row] != kGap) latest = std::max(latest, last[row]);
    }
    std::vector<Place>& same_length = by_length[place->length];
    const auto target =
        std::ranges::upper_bound(same_length, latest, {}, [](Place other) { return other->order; });
    const bool joins = target != same_length.end();
    if (!joins) place->order = ++order;
    const Place into = joins ? *target : place;
    for (size_t row = 1; row < place->first.size(); ++row) {
      if (place->first[row] == kGap) continue;
      if (joins) into->set(row, place->first[row]);
      last[row] = into->order;
    }
    if (joins) {
      place = segments_.erase(place);
    } else {
      same_length.push_back(place++);
    }
  }
}

DenseSeg* MergedRows::segments() const {
  const size_t rows = rows_.size();
  DenseSeg* dense = SAM_NewDenseSeg(int(rows), segments_.size(), true);
  std::fill_n(dense->starts, rows * segments_.size(), -1);
  ListBuilder<SeqIdSetFree> ids;
  std::vector<uint8_t> strands;
  for (const Row& row : rows_) {
    ids.append(SeqIdDup(row.id.get()));
    strands.push_back(row.minus ? uint8_t{STRAND_MINUS} : uint8_t{STRAND_PLUS});
  }
  dense->ids = ids.release();
  size_t number = 0;
  for (const Segment& segment : segments_) {
    dense->lens[number] = segment.length;
    int32_t* starts = dense->starts + rows * number;
    std::ranges::copy(strands, dense->strands + rows * number++);
    for (size_t row = 0; row < segment.first.size(); ++row) {
      const int32_t first = segment.first[row];
      if (first != kGap) starts[row] = first_number(first, segment.length, strands[row]);
    }
  }
  return dense;
}

void AlnMgr2CondenseColumns(DenseSeg* dense) {
  if (std::ranges::distance(each(dense->ids)) < rows_of(dense->dim)) return;
  MergedRows rows(*dense);
  rows.condense();
  const Owned<DenseSeg, DenseSegFree> condensed(rows.segments());
  std::swap(condensed->scores, dense->scores);
  std::swap(*condensed, *dense);
}

}  // namespace quorl
