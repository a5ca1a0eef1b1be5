#include "search_api/report/display/anchored_rows.h"

#include <algorithm>
#include <map>

#include "runtime/lists/heap_sort.h"

namespace quorl {

namespace {

// Columns that open before a column of the display.
struct Room {
  int32_t column;
  int32_t size;
  int32_t before;  // all that open further left
};

std::vector<Room> room_for(const std::vector<AlignNode>& rows) {
  std::map<int32_t, int32_t> sizes;
  for (const AlignNode& row : rows) {
    for (const Insertion& insertion : row.insertions) {
      int32_t& size = sizes[insertion.column];
      size = std::max(size, int32_t(insertion.letters.size()));
    }
  }
  std::vector<Room> rooms;
  int32_t before = 0;
  for (const auto& [column, size] : sizes) {
    rooms.push_back({column, size, before});
    before += size;
  }
  return rooms;
}

void open_room(AlignNode& row, const std::vector<Room>& rooms) {
  const std::string letters = std::move(row.sequence.letters);
  const int32_t first = row.column, end = first + int32_t(letters.size());
  auto room = std::ranges::lower_bound(rooms, first, {}, &Room::column);
  if (room != rooms.begin()) row.column += room[-1].before + room[-1].size;
  std::string& spread = row.sequence.letters;
  spread.clear();
  auto insertion = row.insertions.begin();
  int32_t column = first;
  for (; room != rooms.end() && room->column < end; ++room) {
    spread.append(letters, column - first, room->column - column);
    column = room->column;
    size_t used = 0;
    if (insertion != row.insertions.end() && insertion->column == column) {
      used = insertion->letters.size();
      spread += (insertion++)->letters;
    }
    spread.append(room->size - used, '-');
  }
  spread.append(letters, column - first);
  row.insertions.clear();
}

}  // namespace

AlignNode coll_align_data(const AlignedPair& pair, std::string label) {
  AlignNode row{.label = std::move(label), .sequence = pair.target, .column = pair.master.from};
  std::string& letters = row.sequence.letters;
  letters.clear();
  bool inserting = false;
  const int32_t step = row.sequence.reversed() ? -1 : 1;
  int32_t position = step < 0 ? row.sequence.to : row.sequence.from;
  for (size_t i = 0; i < pair.target.letters.size(); ++i) {
    const char letter = pair.target.letters[i];
    if (pair.master.letters[i] != '-') {
      letters += letter;
      if (letter != '-') position += step;
      inserting = false;
      continue;
    }
    if (!inserting) row.insertions.push_back({row.column + int32_t(letters.size()), "", position});
    inserting = true;
    row.insertions.back().letters += letter;
    position += step;
  }
  return row;
}

void SortAlignNode(std::vector<AlignNode>& rows, int32_t first) {
  for (AlignNode& row : rows) {
    row.column -= first;
    for (Insertion& insertion : row.insertions) insertion.column -= first;
  }
  heap_sort(rows, [](const AlignNode& a, const AlignNode& b) {
    if (a.column != b.column) return a.column < b.column ? -1 : 1;
    const size_t length = a.sequence.letters.size(), other = b.sequence.letters.size();
    return length == other ? 0 : length > other ? -1 : 1;
  });
}

void FlatAlignNode(AlignNodes& rows) {
  const std::vector<Room> rooms = room_for(rows.others);
  if (rooms.empty()) return;
  open_room(rows.master, rooms);
  for (AlignNode& row : rows.others) open_room(row, rooms);
}

}  // namespace quorl
