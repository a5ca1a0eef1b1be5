/*
 * Lays subjects out as rows under one query. Letters of a subject that stand below gaps of the
 * query are first set apart as insertions, so that columns equal query positions; sorting then
 * moves the columns to a new origin and puts the rows in order. Flattening finds the widest
 * insertion at each column among the subjects, opens that much room in the query and the subjects
 * alike, and writes inserted letters or dashes into it. Rows must share one origin by then, since
 * rooms are matched by column.
 */
#include "search_api/report/display/anchored_rows.h"

#include <algorithm>
#include <map>
#include <utility>

#include "objects/ids/seqid.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/record.h"
#include "search_api/report/definition_lines.h"
#include "seqaccess/ids/display_label.h"

namespace quorl {

namespace {

// Columns that open before a column of the display.
struct Room {
  int32_t column;
  int32_t size;
  int32_t before;  // all that open further left
};

// A column gets as much room as the row that needs most there: insertions of 2 and of 5 letters in
// two rows give 5. Insertions without letters mark a jump in positions and need no room. The map
// yields columns in ascending order, which the running sum and the binary searches below rely on.
std::vector<Room> room_for(const std::vector<AlignNode>& rows) {
  std::map<int32_t, int32_t> sizes;
  for (const AlignNode& row : rows) {
    int32_t column = -1, inserted = 0;
    for (const Insertion& insertion : row.insertions) {
      if (insertion.letters.empty()) continue;
      if (std::exchange(column, insertion.column) != column) inserted = 0;
      inserted += int32_t(insertion.letters.size());
      int32_t& size = sizes[column];
      size = std::max(size, inserted);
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

// Where a column comes to stand.
int32_t moved(int32_t column, const std::vector<Room>& rooms) {
  // The last room at or left of the column counts, so a letter at the very column where room opens
  // ends up right of it. With 3 columns opening at 10 and 2 at 20, column 9 stays, 10 becomes 13
  // and 20 becomes 25.
  const auto room = std::ranges::upper_bound(rooms, column, {}, &Room::column);
  return room == rooms.begin() ? column : column + room[-1].before + room[-1].size;
}

// New columns part a block.
std::vector<RowBlock> moved(const std::vector<RowBlock>& blocks, const std::vector<Room>& rooms) {
  std::vector<RowBlock> parts;
  for (const RowBlock& block : blocks) {
    const size_t first = parts.size();
    int32_t left = block.left;
    for (const Room& room : rooms) {
      // Room at the block's left edge just moves the block, while room further in cuts it: with 3
      // columns opening at 10, block 5 to 15 becomes 5 to 9 and 13 to 18.
      if (room.column <= left || room.column > block.right) continue;
      parts.push_back({moved(left, rooms), moved(room.column - 1, rooms), block.number});
      left = room.column;
    }
    parts.push_back({moved(left, rooms), moved(block.right, rooms), block.number});
    (block.edge == RowBlock::kLeft ? parts[first] : parts.back()).edge = block.edge;
  }
  return parts;
}

void open_room(AlignNode& row, const std::vector<Room>& rooms) {
  const std::string letters = std::move(row.sequence.letters);
  const std::vector<Insertion> insertions = std::exchange(row.insertions, {});
  const int32_t first = row.column, end = first + int32_t(letters.size());
  auto room = std::ranges::lower_bound(rooms, first, {}, &Room::column);
  // Rooms left of the row push it along. One at its first column is opened inside the row instead,
  // as leading letters or dashes.
  if (room != rooms.begin()) row.column += room[-1].before + room[-1].size;
  std::string& spread = row.sequence.letters;
  spread.clear();
  auto insertion = insertions.begin();
  int32_t column = first;
  const auto copy_to = [&](int32_t next) {
    spread.append(letters, column - first, next - column);
    column = next;
  };
  // Gives the number of letters.
  const auto insert_here = [&] {
    const size_t size = spread.size();
    for (; insertion != insertions.end() && insertion->column == column; ++insertion) {
      // A jump mark adds nothing to the letters but is kept, at its new column.
      if (insertion->letters.empty()) {
        row.insertions.push_back({row.column + int32_t(spread.size()), "", insertion->position});
      }
      spread += insertion->letters;
    }
    return spread.size() - size;
  };
  const auto go_to = [&](int32_t next) {
    while (insertion != insertions.end() && insertion->column < next) {
      copy_to(insertion->column);
      insert_here();
    }
    copy_to(next);
  };
  for (; room != rooms.end() && room->column < end; ++room) {
    go_to(room->column);
    // The room is at least as wide as what this row inserts here, so the difference can't fall
    // below zero.
    spread.append(room->size - insert_here(), '-');
  }
  go_to(end);
  row.record.blocks = moved(row.record.blocks, rooms);
  for (Mismatch& mismatch : row.record.mismatches) mismatch.column = moved(mismatch.column, rooms);
}

}  // namespace

std::string row_label(const SeqId* id, const Bioseq* sequence, size_t longest) {
  const Owned<SeqId, SeqIdSetFree> named(sequence ? named_ids(sequence) : nullptr);
  SeqId alone = *id;  // that of the next row may follow
  alone.next = nullptr;
  std::string label(longest + 1, '\0');
  MuskSeqIdWrite(named ? named.get() : &alone, label.data(), label.size(), SEQID_TEXT_ACCESSION,
                 true, true);
  label.resize(label.find('\0'));
  return label;
}

// For master ACGT with two gaps in the middle, starting at 10, and target ACTTGT from 5 on the
// plus strand, the row is ACGT at column 10 with the insertion TT at column 12, position 7. Gaps
// in the target don't advance the position, and a reversed target counts down from its end.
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

void AddOffsetToAlignNode(AlignNode& row, int32_t offset) {
  row.column += offset;
  for (Insertion& insertion : row.insertions) insertion.column += offset;
  for (Mismatch& mismatch : row.record.mismatches) mismatch.column += offset;
  for (RowBlock& block : row.record.blocks) {
    block.left += offset;
    block.right += offset;
  }
}

void SortAlignNode(std::span<AlignNode> rows, int32_t first) {
  for (AlignNode& row : rows) AddOffsetToAlignNode(row, -first);
  heap_sort(rows, [](const AlignNode& a, const AlignNode& b) {
    if (a.column != b.column) return a.column < b.column ? -1 : 1;
    const size_t length = a.sequence.letters.size(), other = b.sequence.letters.size();
    return length == other ? 0 : length > other ? -1 : 1;
  });
  // The partition has to be stable, or it would undo the order just made within both groups.
  std::ranges::stable_partition(rows,
                                [](const AlignNode& row) { return !row.record.blocks.empty(); });
}

void FlatAlignNode(AlignNodes& rows) {
  const std::vector<Room> rooms = room_for(rows.others);
  if (rooms.empty()) return;
  open_room(rows.master, rooms);
  for (AlignNode& row : rows.others) open_room(row, rooms);
}

}  // namespace quorl
