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

MergedRows::MergedRows(const DenseSeg& merged) {
  const SegmentTable table(merged);
  for (const SeqId& id : each(merged.ids)) {
    const int row = int(rows_.size());
    if (row == table.rows()) break;
    new_row(&id, table.is_minus(row));
  }
  for (size_t i = 0; i < table.size(); ++i) {
    const Place place = new_segment(segments_.end(), table.length(i));
    for (size_t row = 0; row < rows_.size(); ++row) {
      if (!table.cell(i, int(row)).is_gap()) set(place, row, number_of(table, i, int(row)));
    }
  }
}

std::vector<size_t>& MergedRows::rows_of(const SeqId* id) {
  const auto number = size_t(numbers_.number_of(id));
  if (number >= rows_of_.size()) rows_of_.resize(number + 1);
  return rows_of_[number];
}

size_t MergedRows::new_row(const SeqId* id, bool minus) {
  rows_of(id).push_back(rows_.size());
  rows_.push_back({Owned<SeqId, SeqIdFree>(SeqIdDup(id)), minus});
  return rows_.size() - 1;
}

void MergedRows::set_partners(size_t a, size_t b) {
  rows_[a].partners.insert(b);
  rows_[b].partners.insert(a);
}

// Has one of them residues of a row, and the other one those of a partner?
bool MergedRows::have_partners(const Segment& a, const Segment& b) const {
  for (size_t row = 0; row < a.first.size(); ++row) {
    if (a.first[row] == kGap) continue;
    const auto is_there = [&b](size_t partner) { return b.at(partner) != kGap; };
    if (std::ranges::any_of(rows_[row].partners, is_there)) return true;
  }
  return false;
}

MergedRows::Place MergedRows::new_segment(Place next, int32_t length) {
  const Place place = segments_.insert(next, Segment{.length = length});
  set_order(place);
  return place;
}

// A number between those of its neighbours. Where there is none left, all get new ones.
void MergedRows::set_order(Place place) {
  constexpr int64_t kStep = int64_t{1} << 30;
  const Place next = std::next(place);
  const bool is_last = next == segments_.end();
  const int64_t low = place != segments_.begin() ? std::prev(place)->order
                      : is_last                  ? 0
                                                 : next->order - 2 * kStep;
  const int64_t high = is_last ? low + 2 * kStep : next->order;
  place->order = low + (high - low) / 2;
  if (place->order > low) return;
  int64_t order = 0;
  for (Segment& segment : segments_) segment.order = order += kStep;
}

void MergedRows::set(Place place, size_t row, int32_t first) {
  if (row >= place->first.size()) place->first.resize(row + 1, kGap);
  if (place->first[row] != kGap) rows_[row].places.erase(place->first[row]);
  place->first[row] = first;
  rows_[row].places[first] = place;
}

// The second part follows the place.
void MergedRows::split(Place place, int32_t offset) {
  const Place rest = new_segment(std::next(place), place->length - offset);
  place->length = offset;
  for (size_t row = 0; row < place->first.size(); ++row) {
    if (place->first[row] != kGap) set(rest, row, place->first[row] + offset);
  }
  undo_.push_back([=, this] {
    for (size_t row = 0; row < rest->first.size(); ++row) {
      if (rest->first[row] != kGap) rows_[row].places.erase(rest->first[row]);
    }
    place->length += rest->length;
    segments_.erase(rest);
  });
}

// The segment in which a row has a number, and the nearest ones that begin before and behind it;
// the end for none.
MergedRows::Place MergedRows::holding(size_t row, int32_t number) {
  const Place place = before(row, number + 1);
  const bool holds = place != segments_.end() && number < place->at(row) + place->length;
  return holds ? place : segments_.end();
}
MergedRows::Place MergedRows::before(size_t row, int32_t number) {
  const auto next = rows_[row].places.lower_bound(number);
  return next == rows_[row].places.begin() ? segments_.end() : std::prev(next)->second;
}
MergedRows::Place MergedRows::behind(size_t row, int32_t number) {
  const auto next = rows_[row].places.upper_bound(number);
  return next == rows_[row].places.end() ? segments_.end() : next->second;
}

// The segment that begins with a number of a row and has at most so many; a new one where the row
// has none.
MergedRows::Place MergedRows::segment_from(size_t row, int32_t first, int32_t most) {
  Place place = holding(row, first);
  if (place == segments_.end()) {
    const Place next = behind(row, first);
    const int32_t room = next == segments_.end() ? most : next->at(row) - first;
    place = new_segment(next, std::min(most, room));
    set(place, row, first);
    return place;
  }
  if (place->at(row) < first) {
    split(place, first - place->at(row));
    ++place;
  }
  if (place->length > most) split(place, most);
  return place;
}

bool MergedRows::add(const DenseSeg& pair, const SeqId* along) {
  SegmentTable table(pair);
  if (table.rows() != 2 || !pair.ids || !pair.ids->next) return false;
  if (rows_.size() >= kMostRecordRows) return false;
  if (rows_.empty()) {
    *this = MergedRows(pair);
    set_partners(0, 1);
    return true;
  }
  const SeqId* const ids[] = {pair.ids, pair.ids->next};
  const auto first_row = [&](int i) {
    const std::vector<size_t>& rows = rows_of(ids[i]);
    return rows.empty() || (along && !SeqIdMatch(ids[i], along)) ? rows_.size() : rows[0];
  };
  const int a = first_row(1) < first_row(0), b = 1 - a;
  const size_t shared = first_row(a);
  if (shared == rows_.size()) return false;
  if (table.is_minus(a) != rows_[shared].minus) table.reverse();

  const std::vector<Piece> pieces = pieces_along(shared, table, a);
  std::vector<size_t> candidates;
  std::ranges::copy_if(rows_of(ids[b]), std::back_inserter(candidates), [&](size_t row) {
    return row != shared && rows_[row].minus == table.is_minus(b);
  });
  const auto found =
      std::ranges::find_if(candidates, [&](size_t row) { return fits(pieces, row); });
  size_t row;
  if (found != candidates.end()) {
    row = *found;
    add_pieces(pieces, row, shared);
  } else if (!candidates.empty() && rearrange(pieces, candidates[0], shared)) {
    row = candidates[0];
  } else {
    row = new_row(ids[b], table.is_minus(b));
    add_pieces(pieces, row, shared);
  }
  set_partners(shared, row);
  return true;
}

// Gives row `a` of a pair its columns in the shared row, and tells what the other one has in these
// and beside them.
std::vector<MergedRows::Piece> MergedRows::pieces_along(size_t shared, const SegmentTable& pair,
                                                        int a) {
  const int b = 1 - a;
  const Place none = segments_.end();
  std::vector<Piece> pieces;
  size_t complete = 0;  // those whose shared segments are known
  Place last = none;
  for (size_t i = 0; i < pair.size(); ++i) {
    const bool has_other = !pair.cell(i, b).is_gap();
    const int32_t other = has_other ? number_of(pair, i, b) : kGap;
    if (pair.cell(i, a).is_gap()) {
      if (has_other) pieces.push_back({other, pair.length(i), none, last, none});
      continue;
    }
    const int32_t first = number_of(pair, i, a), end = first + pair.length(i);
    for (int32_t at = first; at < end; at += last->length) {
      last = segment_from(shared, at, end - at);
      for (; complete < pieces.size(); ++complete) {
        if (pieces[complete].place == none) pieces[complete].behind = last;
      }
      if (has_other) pieces.push_back({other + (at - first), last->length, last, none, none});
    }
  }
  undo_.clear();  // these cuts stay
  return pieces;
}

// Do the residues lie between those of the row, on the sequence as in the columns?
bool MergedRows::fits(const std::vector<Piece>& pieces, size_t row) {
  const Place none = segments_.end();
  return std::ranges::all_of(pieces, [&](const Piece& piece) {
    const bool is_aligned = piece.place != none;
    const Place from = is_aligned ? piece.place : piece.before;
    const Place to = is_aligned ? piece.place : piece.behind;
    const Place last = before(row, piece.first + 1), next = behind(row, piece.first);
    if (next != none) {
      if (piece.first + piece.length > next->at(row)) return false;
      if (from != none && next->order <= from->order) return false;
    }
    if (last != none) {
      if (last->at(row) + last->length > piece.first) return false;
      if (to != none && last->order >= to->order) return false;
    }
    return true;
  });
}

void MergedRows::add_pieces(const std::vector<Piece>& pieces, size_t row, size_t shared) {
  for (const Piece& piece : pieces) {
    if (piece.place != segments_.end()) set(piece.place, row, piece.first);
  }
  for (const Piece& piece : pieces) {
    if (piece.place == segments_.end()) insert(piece, row, shared);
  }
}

// An insertion stands behind what its pair has before it, behind the residues of its row that come
// first, and behind the insertions that are there already.
void MergedRows::insert(const Piece& piece, size_t row, size_t shared) {
  const Place end = segments_.end(), limit = behind(row, piece.first);
  Place last = before(row, piece.first);
  if (last == end || (piece.before != end && piece.before->order > last->order)) {
    last = piece.before;
  }
  Place place = last == end ? segments_.begin() : std::next(last);
  while (place != end && place != limit && place->at(shared) == kGap) ++place;
  set(new_segment(place, piece.length), row, piece.first);
}

// Joins and moves columns until a row can take the pieces, too. False, and nothing changes, when
// that contradicts what was merged before.
bool MergedRows::rearrange(const std::vector<Piece>& pieces, size_t row, size_t shared) {
  std::vector<Piece> parts;
  const bool done =
      cut(pieces, row, shared, &parts) &&
      std::ranges::all_of(parts, [&](const Piece& part) { return take_in(part, row); });
  for (; !done && !undo_.empty(); undo_.pop_back()) undo_.back()();
  undo_.clear();
  joined_.clear();
  return done;
}

// Does a segment stand where the pair has the piece?
bool MergedRows::stands_at(Place place, const Piece& piece, size_t row) {
  const Place none = segments_.end();
  if (piece.place != none) return place == piece.place && place->at(row) == piece.first;
  return (piece.before == none || place->order > piece.before->order) &&
         (piece.behind == none || place->order < piece.behind->order);
}

// Cuts pieces, and segments with them, until the row has all of each part in one segment, or
// nothing of it. False when it has some of it with other residues of the shared row, and for
// damaged pairs, which may have residues twice.
bool MergedRows::cut(const std::vector<Piece>& pieces, size_t row, size_t shared,
                     std::vector<Piece>* parts) {
  const Place none = segments_.end();
  Place whole = none, last_part = none;  // of the last column
  int32_t end = INT32_MIN;               // of the pieces before
  for (Piece piece : pieces) {
    const bool is_aligned = piece.place != none;
    const bool runs_back = is_aligned && whole != none && piece.place->order <= last_part->order;
    if (runs_back || piece.first < end) return false;
    end = piece.first + piece.length;
    if (is_aligned) {
      whole = piece.place;
    } else if (piece.before != none && piece.before == whole) {
      piece.before = last_part;
    }
    while (piece.length > 0) {
      Piece part = piece;
      const Place known = holding(row, piece.first), next = behind(row, piece.first);
      if (known != none) {
        if (known->at(shared) != kGap && !stands_at(known, piece, row)) return false;
        part.length = segment_from(row, piece.first, piece.length)->length;
      } else if (next != none) {
        part.length = std::min(piece.length, next->at(row) - piece.first);
      }
      if (is_aligned) {
        if (part.length < piece.length) split(piece.place, part.length);
        last_part = piece.place++;
      }
      parts->push_back(part);
      piece.first += part.length;
      piece.length -= part.length;
    }
  }
  return true;
}

// Puts a part into the row, between its neighbours there and in the pair. False when something
// stands in the way.
bool MergedRows::take_in(const Piece& piece, size_t row) {
  const Place none = segments_.end();
  Place place = holding(row, piece.first);
  if (place != none && piece.place != none) return join(piece.place, place);
  if (place == none) {
    place = piece.place;
    if (place == none) {
      place =
          new_segment(piece.before == none ? piece.behind : std::next(piece.before), piece.length);
      undo_.push_back([=, this] { segments_.erase(place); });
    }
    const Place last = before(row, piece.first), next = behind(row, piece.first);
    if (last != none && !put_behind(place, last)) return false;
    if (next != none && !put_behind(next, place)) return false;
    set(place, row, piece.first);
    undo_.push_back([=, this] {
      place->first[row] = kGap;
      rows_[row].places.erase(piece.first);
    });
  }
  return (piece.before == none || put_behind(place, piece.before)) &&
         (piece.behind == none || put_behind(piece.behind, place));
}

// Lets a segment stand behind another one, with all that must follow it. False when the other one
// must, or is the same.
bool MergedRows::put_behind(Place place, Place other) {
  if (place == other) return false;
  if (place->order > other->order) return true;
  std::vector<bool> moves(rows_.size());  // what the row has from here on
  const auto must_follow = [&](const Segment& segment) {
    for (size_t row = 0; row < segment.first.size(); ++row) {
      if (segment.first[row] != kGap && moves[row]) return true;
    }
    return false;
  };
  std::vector<Place> moving;
  for (Place next = place; next != other; ++next) {
    if (next != place && !must_follow(*next)) continue;
    moving.push_back(next);
    for (size_t row = 0; row < next->first.size(); ++row) {
      if (next->first[row] != kGap) moves[row] = true;
    }
  }
  if (must_follow(*other)) return false;
  const Place target = std::next(other);
  const auto move = [this](Place one, Place next) {
    segments_.splice(next, segments_, one);
    set_order(one);
  };
  for (const Place one : moving) {
    undo_.push_back([=, next = std::next(one)] { move(one, next); });
    move(one, target);
  }
  return true;
}

// Makes one segment of two with as many columns. False when one must stand behind the other.
bool MergedRows::join(Place place, Place other) {
  if (place == other) return true;
  if (!put_behind(place, other) || !put_behind(other, place)) return false;
  const auto move_rows = [this](Place to, const Segment& rows) {
    for (size_t row = 0; row < rows.first.size(); ++row) {
      if (rows.first[row] != kGap) set(to, row, rows.first[row]);
    }
  };
  move_rows(place, *other);
  joined_.splice(joined_.end(), segments_, other);
  undo_.push_back([=, this] {
    segments_.splice(std::next(place), joined_, other);
    set_order(other);
    move_rows(other, *other);
    for (size_t row = 0; row < other->first.size(); ++row) {
      if (other->first[row] != kGap) place->first[row] = kGap;
    }
  });
  return true;
}

void MergedRows::condense() {
  std::vector<int64_t> last(rows_.size(), 0);       // the last segment that a row has in the run
  std::map<int32_t, std::vector<Place>> by_length;  // of the run, in order
  int64_t order = 0;
  for (Place place = segments_.begin(); place != segments_.end();) {
    if (place->at(0) != kGap) {
      by_length.clear();
      place->order = ++order;
      ++place;
      std::ranges::fill(last, order);
      continue;
    }
    int64_t latest = 0;
    for (size_t row = 1; row < place->first.size(); ++row) {
      if (place->first[row] != kGap) latest = std::max(latest, last[row]);
    }
    std::vector<Place>& same_length = by_length[place->length];
    const auto first =
        std::ranges::upper_bound(same_length, latest, {}, [](Place other) { return other->order; });
    const auto target = std::find_if(first, same_length.end(),
                                     [&](Place other) { return !have_partners(*place, *other); });
    const bool joins = target != same_length.end();
    if (!joins) place->order = ++order;
    const Place into = joins ? *target : place;
    for (size_t row = 1; row < place->first.size(); ++row) {
      if (place->first[row] == kGap) continue;
      if (joins) set(into, row, place->first[row]);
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
