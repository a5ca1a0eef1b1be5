#include "align/index/merged_rows.h"

#include <algorithm>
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

// What the row doesn't have yet, in the same columns or beside the same ones.
std::vector<MergedRows::Piece> MergedRows::missing_from(size_t row, const std::vector<Piece>& own,
                                                        const std::vector<Piece>& pieces) {
  const Place none = segments_.end();
  std::vector<Piece> missing;
  for (const Piece& piece : pieces) {
    if (piece.place != none) {
      if (piece.place->at(row) != piece.first) missing.push_back(piece);
      continue;
    }
    const auto stands_beside = [&](Place place) {
      return (piece.before == none || place->order > piece.before->order) &&
             (piece.behind == none || place->order < piece.behind->order);
    };
    int32_t from = piece.first;
    const auto add_until = [&](int32_t end) {
      if (from >= end) return;
      missing.push_back(piece);
      missing.back().first = from;
      missing.back().length = end - from;
    };
    const int32_t end = piece.first + piece.length;
    const auto behind = [](const Piece& known) { return known.first + known.length; };
    auto known = std::ranges::upper_bound(own, from, {}, behind);
    for (; known != own.end() && known->first < end; ++known) {
      if (!stands_beside(known->place)) continue;
      add_until(known->first);
      from = behind(*known);
    }
    add_until(end);
  }
  return missing;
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
                         const SeqId* id, bool minus, size_t shared, size_t row) {
  set_order(added, shared);
  std::vector<Piece> own;      // what the row has so far
  std::vector<Piece> missing;  // and what it gets
  for (; row < rows_.size(); ++row) {
    if (row == shared || rows_[row].minus != minus) continue;
    if (!SeqIdMatch(rows_[row].id.get(), id)) continue;
    own = pieces_of(row);
    missing = missing_from(row, own, pieces);
    if (fits(missing, own)) break;
  }
  if (row == rows_.size()) {
    new_row(id, minus);
    own.clear();
    missing = pieces;
  }
  if (make_way(added, pieces, own)) set_order({}, shared);
  for (const Piece& piece : missing) {
    if (piece.place == segments_.end()) continue;
    piece.place->set(row, piece.first);
    own.push_back(piece);
  }
  std::ranges::sort(own, {}, &Piece::first);
  for (const Piece& piece : missing) {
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
    new_row(&id, table.is_minus(row));
  }
  for (size_t i = 0; i < table.size(); ++i) {
    Segment& segment = segments_.emplace_back(Segment{.length = table.length(i)});
    for (size_t row = 0; row < rows_.size(); ++row) {
      if (!table.cell(i, int(row)).is_gap()) segment.set(row, number_of(table, i, int(row)));
    }
  }
}

void MergedRows::new_row(const SeqId* id, bool minus) {
  first_rows_.try_emplace(numbers_.number_of(id), rows_.size());
  rows_.push_back({Owned<SeqId, SeqIdFree>(SeqIdDup(id)), minus});
}

size_t MergedRows::first_row_of(const SeqId* id) {
  const auto found = first_rows_.find(numbers_.number_of(id));
  return found == first_rows_.end() ? rows_.size() : found->second;
}

MergedRows MergedRows::copy() const {
  MergedRows other;
  for (const Row& row : rows_) other.new_row(row.id.get(), row.minus);
  other.segments_ = segments_;
  return other;
}

// How many residues of the range has the row?
int32_t MergedRows::known_residues(size_t row, const Span& range) const {
  int32_t known = 0;
  for (const Segment& segment : segments_) {
    if (segment.at(row) == kGap) continue;
    const int32_t number = segment.at(row), length = segment.length;
    const int32_t start = rows_[row].minus ? -(number + length - 1) : number;
    known += std::max(range.common({start, start + length - 1}).length(), 0);
  }
  return known;
}

bool MergedRows::add(const DenseSeg& pair, const SeqId* along) {
  const SegmentTable table(pair);
  if (table.rows() != 2 || !pair.ids || !pair.ids->next) return false;
  if (rows_.size() >= kMostRecordRows) return false;
  if (rows_.empty()) {
    *this = MergedRows(pair);
    return true;
  }
  const SeqId* const ids[] = {pair.ids, pair.ids->next};
  const size_t rows[] = {first_row_of(ids[0]), first_row_of(ids[1])};
  const auto may_share = [&](int i) {
    return rows[i] < rows_.size() && (!along || SeqIdMatch(ids[i], along));
  };
  int first = rows[1] < rows[0];
  if (!may_share(first)) first = 1 - first;
  if (!may_share(first)) return false;
  const int second = 1 - first;
  const bool second_is_better = rows[0] != rows[1] && may_share(second) &&
                                known_residues(rows[second], table.range(second)) >
                                    known_residues(rows[first], table.range(first));
  if (second_is_better) {
    // Along the first one what is there of the second would need another row.
    MergedRows other = copy();
    other.add_along(rows[second], table, second, ids[first], rows[first]);
    if (other.rows_.size() == rows_.size()) {
      *this = std::move(other);
      return true;
    }
  }
  add_along(rows[first], table, first, ids[second], rows[second]);
  return true;
}

// Adds a pair of which row `a` belongs to the shared row, and the other one to `id`, whose first
// row is given.
void MergedRows::add_along(size_t shared, SegmentTable table, int a, const SeqId* id,
                           size_t first_row) {
  const int b = 1 - a;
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
  add_row(pieces, added, id, table.is_minus(b), shared, first_row);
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
