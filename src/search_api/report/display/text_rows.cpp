/*
 * Prints groups of aligned rows as text, block after block. add_rows() makes one Blocks for each
 * group, and all of them append to the same text. In each a RowCursor per row keeps the sequence
 * position from one block to the next, so blocks must be added from left to right without a gap.
 * The master's part is cut first, because match lines and the case of letters are worked out
 * against it. Features and insertions hang below their row, and InsertionText arranges the latter
 * in levels.
 */
#include "search_api/report/display/text_rows.h"

#include <algorithm>
#include <unordered_set>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "search_api/report/number_format.h"
#include "search_api/report/report_links.h"
#include "search_api/report/report_options.h"

namespace quorl {

namespace {

constexpr size_t kWideColumn = 10;  // of labels and numbers, unless they are compressed
// These stand in a row's letters where the reading frame shifts. They take a column, but move the
// position by one base instead of a codon.
constexpr char kSkippedBase = '/', kRepeatedBase = '\\';

// A row in one block. Without letters there it shows the last position before, if there is one.
struct RowPart {
  std::string letters = {};
  int32_t first_number = 0, last_number = 0;  // counted from 1; 0 for none
  std::vector<int32_t> positions = {};        // of the letters, -1 for none; only where needed
};

// Walks along a row, block after block.
class RowCursor {
 public:
  // Positions for each letter cost a vector per block, so they are kept only for rows with
  // features or when asked for, as the master is for a profile.
  explicit RowCursor(const AlignNode& row, bool tells_positions = false)
      : row_(&row), tells_positions_(tells_positions || !row.features.empty()) {
    const AlignedRow& sequence = row.sequence;
    direction_ = sequence.reversed() ? -1 : 1;
    step_ = sequence.translated() ? 3 * direction_ : direction_;
    next_ = sequence.reversed() ? sequence.to : sequence.from;
  }

  const AlignNode& row() const { return *row_; }

  // The columns from `begin` up to `end`, which follow those of the call before. `outside` fills
  // the columns that the row doesn't reach.
  void ProcessTextAlignNode(int32_t begin, int32_t end, char outside, RowPart& part) {
    std::string& letters = part.letters;
    letters.assign(end - begin, outside);
    part.positions.assign(tells_positions_ ? end - begin : 0, -1);
    const int32_t from = std::max(begin, row_->column), to = std::min(end, row_->end_column());
    // Until a letter turns up the first number repeats the last position shown, so a block of gaps
    // after position 60 has 60 at both ends. Before the first letter of the row last_ is -1, which
    // gives 0 and prints no number.
    int32_t first = last_;
    bool has_letters = false;
    for (int32_t column = from; column < to; ++column) {
      // Insertions belong before this column, so their letters must be counted before its own
      // position is taken.
      pass_insertions(column);
      const char letter = row_->sequence.letters[column - row_->column];
      letters[column - begin] = letter;
      if (letter == '-' || letter == ' ') continue;
      if (letter == kSkippedBase || letter == kRepeatedBase) {
        next_ += letter == kSkippedBase ? direction_ : -direction_;
        continue;
      }
      if (!part.positions.empty()) part.positions[column - begin] = next_;
      if (!has_letters) first = next_;
      has_letters = true;
      next_ += step_;
      // The last base of the letter just passed. A translated row at 0 moves next_ to 3 and last_
      // to 2, shown as 1 to 3; reversed from 29 it moves to 26 and 27, shown as 30 to 28.
      last_ = next_ - direction_;
    }
    part.first_number = row_->is_numbered ? first + 1 : 0;
    part.last_number = row_->is_numbered ? last_ + 1 : 0;
  }

 private:
  // Letters inserted between two blocks are counted at the first column of the later one. An
  // insertion without letters sets the position outright.
  void pass_insertions(int32_t column) {
    const auto& insertions = row_->insertions;
    while (insertion_ < insertions.size() && insertions[insertion_].column <= column) {
      const Insertion& passed = insertions[insertion_++];
      next_ =
          passed.letters.empty() ? passed.position : next_ + step_ * int32_t(passed.letters.size());
    }
  }

  const AlignNode* row_;
  bool tells_positions_;
  int32_t direction_, step_;
  int32_t next_;  // position of the next letter, 0-based; of a codon, its first base
  int32_t last_ = -1;
  size_t insertion_ = 0;
};

// Inserted letters, each text ending below the column that it belongs before. A text that would
// touch another one goes a level deeper, and bars lead down to it.
class InsertionText {
 public:
  struct Level {
    std::string bars, letters;
    std::vector<int32_t> positions;  // of the letters, -1 for none
    size_t end = 0;                  // one past the last letter
  };

  explicit InsertionText(size_t width) : width_(width), marks_(width, ' ') {}

  // The position is that of the first letter; a step leads to the next one. Where the block is too
  // narrow for a long text, only its ends are shown.
  void add(size_t column, const std::string& letters, int32_t position, int32_t step) {
    constexpr size_t kEnd = 5;
    constexpr std::string_view kDots = "...";
    const size_t size = letters.size();
    // A text of at most ten letters isn't cut even if the block is narrower, as its two ends of
    // five would already cover it.
    const bool is_cut = size > width_ && size > 2 * kEnd;
    std::string text = letters;
    if (is_cut) {
      // In a block of 60 columns, 100 letters become five letters, three dots, five letters and
      // "(length=100)", 25 characters in all.
      text.replace(kEnd, size - 2 * kEnd, kDots);
      text += "(length=" + std::to_string(size) + ")";
    }
    const auto [level, start] = place(column, text);
    const auto number = [&](size_t from, size_t to, size_t at) {
      for (size_t i = from; i < to; ++i) {
        levels_[level].positions[at++] = position + int32_t(i) * step;
      }
    };
    // Only real letters get positions; dots and length keep -1, so features don't mark them. For
    // 100 letters the second call numbers letters 95 to 99 from start + 8 on.
    number(0, is_cut ? kEnd : size, start);
    if (is_cut) number(size - kEnd, size, start + kEnd + kDots.size());

    marks_[column] = '\\';
    // The bar passes through each level down to the text's own. It also fills the letters' line
    // where that is blank, but doesn't overwrite a letter.
    for (size_t i = 0; i <= level; ++i) {
      levels_[i].bars[column] = '|';
      char& crossed = levels_[i].letters[column];
      if (crossed == ' ') crossed = '|';
    }
  }

  const std::string& marks() const { return marks_; }
  const std::vector<Level>& levels() const { return levels_; }

 private:
  struct Place {
    size_t level, start;
  };

  // Writes the text at the first level that has room.
  Place place(size_t column, const std::string& text) {
    // The text should end at the column itself: three letters for column 4 start at 2. A longer
    // text than fits on the left starts at 0 and runs past the column.
    const size_t start = column + 1 > text.size() ? column + 1 - text.size() : 0;
    for (size_t level = 0; level < levels_.size(); ++level) {
      const size_t end = levels_[level].end, at = std::max(start, end + 1);
      // A level has room if one blank can stay between its last text and this one, with the column
      // still further right, and if the text ends within the block. Otherwise the next level is
      // tried.
      if (end + 2 > column || at + text.size() > width_) continue;
      write(levels_[level], at, text);
      return {level, at};
    }
    const std::string blanks(width_, ' ');
    // A new level takes the text whatever its length, and write() widens the line if it goes
    // beyond the block.
    levels_.push_back({.bars = blanks, .letters = blanks, .positions = {}});
    write(levels_.back(), start, text);
    return {levels_.size() - 1, start};
  }

  static void write(Level& level, size_t at, const std::string& text) {
    level.end = at + text.size();
    level.letters.resize(std::max(level.letters.size(), level.end), ' ');
    level.letters.replace(at, text.size(), text);
    level.positions.resize(level.letters.size(), -1);
  }

  const size_t width_;
  std::string marks_;
  std::vector<Level> levels_;
};

// Puts the text of block after block together.
class Blocks {
 public:
  Blocks(const AlignNodes& rows, const TextLayout& layout, uint32_t options, std::string& text,
         std::vector<TextAlignBuf>* lines)
      : rows_(rows),
        layout_(layout),
        options_(options),
        text_(text),
        lines_(lines),
        margin_(layout.margin(), ' '),
        master_(rows.master, rows.profile != nullptr) {
    // shown_ points into this vector and next_row_ walks along it, so nothing may be added or
    // reordered once the constructor is done.
    cursors_.reserve(rows.others.size());
    for (const AlignNode& row : rows.others) {
      cursors_.emplace_back(row);
      has_boxes_ |= has(kSequenceCheckBoxes) && kx_number(row.sequence.id) != 0;
    }
    // With rows in order of their first column, add_block() can stop at the first that starts
    // later. Rows that start together keep their given order.
    std::ranges::stable_sort(cursors_, {},
                             [](const RowCursor& cursor) { return cursor.row().column; });
    next_row_ = cursors_.begin();
  }

  void add_block(int32_t begin, int32_t end) {
    // Must come before any row is processed, and also runs for blocks that print nothing, since
    // the cursor would otherwise lose its position.
    master_.ProcessTextAlignNode(begin, end, ' ', master_part_);
    // With blunt ends each row appears in each block, filled up with '-'. Under a heading rows
    // come and go as their columns do.
    const bool shows_all = has(kBluntEnds) && rows_.heading.empty();
    for (; next_row_ != cursors_.end(); ++next_row_) {
      if (next_row_->row().column >= end && !shows_all) break;
      shown_.push_back(&*next_row_);
    }
    if (!shows_all) {
      // Rows whose last column lies before this block are dropped for good. The others stay in
      // order.
      std::erase_if(shown_, [&](const RowCursor* row) { return row->row().end_column() <= begin; });
    }
    if (!rows_.heading.empty()) {
      // The width is noted even if the block has no rows, so the heading of a short last block is
      // as wide as the earlier ones.
      heading_width_ = std::max(heading_width_, end - begin);
      if (shown_.empty()) return;
      add_heading();
    } else if (has(kRuler)) {
      add_ruler(end - begin);
    }
    if (!rows_.master_last) add_master();
    for (RowCursor* row : shown_) ProcessTextAlignNode2(*row, begin, end);
    if (rows_.master_last) add_master();
  }

 private:
  bool has(uint32_t option) const { return options_ & option; }

  void list_letters(const AlignNode& row, std::string_view letters) {
    if (lines_) lines_->push_back({row.record.sequence, false, std::string(letters)});
  }
  void list_marks(const FeatNode& feature, std::string_view marks) {
    if (lines_) lines_->push_back({feature.item, true, std::string(marks)});
  }

  void add_heading() {
    std::string line(margin_.size() + heading_width_, '-');
    const std::string& heading = rows_.heading;
    // A heading that is wider than the line is left out, and only the dashes remain.
    if (heading.size() <= line.size()) {
      line.replace((line.size() - heading.size()) / 2, heading.size(), heading);
    }
    text_ += line + "\n";
  }

  void add_ruler(int32_t width) {
    std::string numbers(width, ' '), ticks(width, ' ');
    for (int32_t column = 5; column <= width; column += 5) {
      ticks[column - 1] = '|';
      if (column % 10 != 0) continue;
      const std::string number = std::to_string(column);
      // Numbers end above their tick: 10 takes places 8 and 9, and the tick of column 10 is at
      // place 9.
      numbers.replace(column - number.size(), number.size(), number);
    }
    text_ += margin_ + numbers + "\n" + margin_ + ticks + "\n";
  }

  void add_master() {
    // A master that is shown as its subjects are has a row of matches too, with nothing in it.
    const bool same_kind = !rows_.is_protein || rows_.master.sequence.translated();
    if (has(kShowMatches) && same_kind && !rows_.out_of_frame) {
      text_.append(margin_.size() + master_part_.letters.size(), ' ');
      text_ += '\n';
    }
    add_line(rows_.master, master_part_, [this](size_t column) {
      const char letter = master_part_.letters[column];
      return rows_.is_protein ? letter : to_lower(letter);
    });
    add_features(rows_.master, master_part_.positions);
  }

  // Each base of the codons below the others. The first line has the label.
  void add_codons(const FeatNode& feature, std::span<const int32_t> positions,
                  std::string_view bars) {
    for (size_t base = 0; base < 3; ++base) {
      std::string bases;
      for (size_t column = 0; column < positions.size(); ++column) {
        if (positions[column] < 0) continue;
        const size_t place = 3 * size_t(positions[column]) + base;
        if (place >= feature.codons.size()) continue;
        bases.resize(column, ' ');
        bases += feature.codons[place];
      }
      if (bases.empty()) return;
      list_marks(feature, bases);
      if (base == 0) {
        add_feature_label(feature);
      } else {
        text_ += margin_;
      }
      add_crossed(bases, bars);
    }
  }

  void add_feature_label(const FeatNode& feature) {
    const std::string_view label = std::string_view(feature.label).substr(0, layout_.label_width);
    // The label is cut before it is escaped, and padded by its visible length, so entities such as
    // &amp; neither get split nor shift the columns.
    text_ += has(kHtml) ? html_text(label) : std::string(label);
    text_.append(layout_.label_width + 1 - label.size(), ' ');
    add_numbers(feature.strand, std::max(feature.from(), 0) + 1);
  }

  // Below the letters whose positions are given. Bars lead through to what hangs lower.
  void add_features(const AlignNode& row, std::span<const int32_t> positions,
                    std::string_view bars = {}) {
    // The range of positions in this line rules out most features early. Without any position last
    // stays -1, and features that start at 0 or later are passed over.
    int32_t first = INT32_MAX, last = -1;
    for (const int32_t position : positions) {
      if (position >= 0) first = std::min(first, position);
      last = std::max(last, position);
    }
    for (const FeatNode& feature : row.features) {
      const int32_t from = feature.from(), to = feature.to();
      if (to < first || from > last) continue;
      if (!feature.codons.empty()) {
        add_codons(feature, positions, bars);
        continue;
      }
      std::string marks;
      for (size_t column = 0; column < positions.size(); ++column) {
        const int32_t position = positions[column];
        if (position < from || position > to) continue;
        marks.resize(column, ' ');
        // Positions between the parts get '~': with parts 10..12 and 16..18 there are three marks,
        // three '~' and three marks again.
        marks += std::ranges::any_of(feature.parts,
                                     [=](const FeatInterval& one) {
                                       return position >= one.from && position <= one.to;
                                     })
                     ? feature.mark
                     : '~';
      }
      if (marks.empty()) continue;
      // Listed before add_crossed() draws bars into the same string, so viewers get the marks
      // alone.
      list_marks(feature, marks);
      add_feature_label(feature);
      add_crossed(marks, bars);
    }
  }

  void add_crossed(std::string& line, std::string_view bars) {
    line.resize(std::max(line.size(), bars.size()), ' ');
    for (size_t column = 0; column < bars.size(); ++column) {
      // Bars show only where the line is blank, so marks and bases win over them.
      if (line[column] == ' ') line[column] = bars[column];
    }
    text_ += line + "\n";
  }

  // A row's letters as the matrix or profile weighs them, its features and its insertions.
  void ProcessTextAlignNode2(RowCursor& cursor, int32_t begin, int32_t end) {
    cursor.ProcessTextAlignNode(begin, end, has(kBluntEnds) ? '-' : ' ', part_);
    // The matches belong between the master and the row: above the row if the master comes first,
    // below it if it comes last.
    if (!rows_.master_last) add_matches();
    add_line(cursor.row(), part_, [this](size_t column) { return shown_letter(column); });
    if (rows_.master_last) add_matches();
    add_features(cursor.row(), part_.positions);
    ProcessTextInsertion(cursor.row(), begin, end);
  }

  void add_matches() {
    if (!has(kShowMatches)) return;
    text_ += margin_;
    if (rows_.profile) {
      add_letters([this](size_t column) { return profile_match(column); });
    } else {
      add_letters([this](size_t column) {
        return match(master_part_.letters[column], part_.letters[column]);
      });
    }
    text_ += '\n';
  }

  // One letter for each column of the block.
  template <class LetterAt>
  void add_letters(LetterAt letter_at) {
    const size_t begin = text_.size(), width = master_part_.letters.size();
    // The space is made at once and filled through a pointer, so letter_at must not append to
    // text_, which could move it.
    text_.resize(begin + width);
    char* const letters = &text_[begin];
    for (size_t column = 0; column < width; ++column) letters[column] = letter_at(column);
  }

  char shown_letter(size_t column) const {
    const char master = master_part_.letters[column], letter = part_.letters[column];
    if (letter == '-' || letter == ' ') return letter;
    if (letter == master && has(kShowIdentities)) return '.';
    bool is_lower = !rows_.is_protein;
    // Without a line of matches, the case of a protein letter tells the score: lower case for a
    // negative one. With such a line the letters stay as they are.
    if (!is_lower && (rows_.matrix || rows_.profile) && !has(kShowMatches)) {
      // The mask keeps the index within 0..127 even where char is signed and negative. The
      // master's positions are there for the profile because the constructor asks for them.
      is_lower = (rows_.profile ? rows_.profile->score(master_part_.positions[column], letter)
                                : (*rows_.matrix)[master & 127][letter & 127]) < 0;
    }
    return is_lower ? to_lower(letter) : letter;
  }

  char profile_match(size_t column) const {
    const char master = master_part_.letters[column], letter = part_.letters[column];
    if (master == '-' || letter == '-' || master == ' ' || letter == ' ') return ' ';
    if (master == letter) return letter;
    return rows_.profile->score(master_part_.positions[column], letter) > 0 ? '+' : ' ';
  }

  char match(char master, char letter) const {
    if (master == '-' || letter == '-' || master == ' ' || letter == ' ') return ' ';
    if (!rows_.is_protein) return master == letter ? '|' : ' ';
    // In an out-of-frame alignment equal letters match whatever the matrix says about them.
    if (rows_.out_of_frame && master == letter) return letter;
    const DisplayMatrix& matrix = *rows_.matrix;
    const int32_t score = matrix[master & 127][letter & 127];
    if (score <= 0) return ' ';
    // A score as good as the letter has with itself shows the letter. With 4 for itself, a pair
    // scoring 4 shows it, 1 gives '+' and 0 a blank.
    return score == matrix[letter & 127][letter & 127] ? letter : '+';
  }

  template <class LetterAt>
  void add_line(const AlignNode& row, const RowPart& part, LetterAt letter_at) {
    add_label(row);
    add_numbers(row.sequence.strand, part.first_number);
    // An offset and not a pointer, as text_ may move while it grows. list_letters() copies the
    // letters before more text follows.
    const size_t letters = text_.size();
    add_letters(letter_at);
    list_letters(row, std::string_view(text_).substr(letters));
    if (has(kEndNumbers) && part.last_number > 0) {
      text_ += ' ';
      add_number(text_, part.last_number);
    }
    text_ += '\n';
  }

  // The columns between label and letters.
  void add_numbers(uint8_t strand, int32_t first_number) {
    if (layout_.has_strands) {
      text_ += strand == STRAND_PLUS ? " > " : strand == STRAND_MINUS ? " < " : "   ";
    }
    const size_t number = text_.size();
    if (first_number > 0) add_number(text_, first_number);
    // A number that is wider than its column isn't cut; it pushes the letters of its line to the
    // right.
    text_.resize(std::max(text_.size(), number + layout_.number_width) + 1, ' ');
  }

  void add_label(const AlignNode& row) {
    std::string_view label = row.label;
    // Drops what comes before the first colon, and the colon. Without one find() gives npos, and
    // adding 1 wraps to 0, so the label stays whole.
    if (!has(kQuerySubjectLabels)) label.remove_prefix(label.find(':') + 1);
    label = label.substr(0, layout_.label_width);
    if (has(kHtml) && !has(kQuerySubjectLabels)) {
      text_ += linked(row, label);
    } else {
      text_ += label;
    }
    text_.append(layout_.label_width + 1 - label.size(), ' ');
  }

  std::string linked(const AlignNode& row, std::string_view label) {
    const LinkedSubject linked{.ids = row.sequence.id,
                               .is_nucleotide = !rows_.is_protein || row.sequence.translated(),
                               .options = options_};
    // Only the first line of a subject within this group sets the anchor. The master is excluded
    // before the insertion, so it doesn't use up the anchor of a subject with the same one.
    const bool is_first = &row != &rows_.master && linked_.insert(subject_anchor(linked)).second;
    std::string box;
    if (has_boxes_) {
      const int32_t number = kx_number(row.sequence.id);
      // Once one row of the group has a box the others need something in its place, or their
      // labels wouldn't line up.
      box = number ? sequence_check_box(number) : master_check_box();
    }
    return box + link_row(linked, html_text(label), is_first);
  }

  void ProcessTextInsertion(const AlignNode& row, int32_t begin, int32_t end) {
    // The search needs insertions in order of their columns. One at `end` is left for the next
    // block, where RowCursor counts it too.
    auto insertion = std::ranges::lower_bound(row.insertions, begin, {}, &Insertion::column);
    if (insertion == row.insertions.end() || insertion->column >= end) return;
    InsertionText insertions(end - begin);
    const int32_t step = row.sequence.reversed() ? -1 : 1;
    for (; insertion != row.insertions.end() && insertion->column < end; ++insertion) {
      std::string letters = insertion->letters;
      if (letters.empty()) continue;
      if (!rows_.is_protein) std::ranges::transform(letters, letters.begin(), to_lower);
      insertions.add(insertion->column - begin, letters, insertion->position, step);
    }
    const std::vector<InsertionText::Level>& levels = insertions.levels();
    // Nothing was added if all insertions here are without letters and just move the position.
    if (levels.empty()) return;
    text_ += margin_ + insertions.marks() + "\n";
    for (size_t i = 0; i < levels.size(); ++i) {
      list_letters(row, levels[i].letters);
      text_ += margin_ + levels[i].bars + "\n" + margin_ + levels[i].letters + "\n";
      const bool is_last = i + 1 == levels.size();
      // Features of inserted letters come below their level, so the bars of the next level have to
      // pass through these lines. Below the last level nothing hangs, and no bars are needed.
      add_features(row, levels[i].positions, is_last ? "" : std::string_view(levels[i + 1].bars));
    }
  }

  const AlignNodes& rows_;
  const TextLayout& layout_;
  const uint32_t options_;
  std::string& text_;
  std::vector<TextAlignBuf>* const lines_;  // null when nobody asks for them
  const std::string margin_;
  RowCursor master_;
  RowPart master_part_, part_;  // of the block, and of the row that is being added
  std::vector<RowCursor> cursors_;
  std::vector<RowCursor>::iterator next_row_;  // the first that was not shown yet
  std::vector<RowCursor*> shown_;
  int32_t heading_width_ = 0;               // of the widest block so far
  std::unordered_set<std::string> linked_;  // anchors that were set
  bool has_boxes_ = false;                  // that select sequences for download
};

}  // namespace

TextLayout layout_of(std::span<const AlignNodes> groups, uint32_t options) {
  // Without compression the widths are fixed, and add_label() cuts longer labels to them.
  if (!(options & kCompress)) return {kWideColumn, kWideColumn, true};
  size_t label_width = 0;
  int32_t highest = 0;
  const auto measure = [&](const AlignNode& row) {
    label_width = std::max(label_width, row.label.size());
    highest = std::max(highest, row.sequence.to);
    for (const FeatNode& feature : row.features) {
      label_width = std::max(label_width, feature.label.size());
    }
  };
  for (const AlignNodes& rows : groups) {
    measure(rows.master);
    std::ranges::for_each(rows.others, measure);
  }
  // Wide enough for the highest position counted from 1: a row that ends at 999 prints 1000 and
  // needs four digits. All groups share the result, so their letters line up.
  return {label_width, std::to_string(highest + 1).size(), bool(options & kStrandMarks)};
}

// line_len has to be above zero, or the loop wouldn't advance. A width of 150 and a length of 60
// give blocks of 60, 60 and 30 columns.
void add_rows(std::span<const AlignNodes> groups, const TextLayout& layout, int16_t line_len,
              uint32_t options, std::string& text, std::vector<TextAlignBuf>* lines) {
  if (groups.empty()) return;
  std::vector<Blocks> blocks;
  blocks.reserve(groups.size());
  for (const AlignNodes& rows : groups) blocks.emplace_back(rows, layout, options, text, lines);
  // The first group's master sets the width for all groups. Rows that end earlier are filled up by
  // their cursors.
  const auto width = int32_t(groups[0].master.sequence.letters.size());
  for (int32_t begin = 0; begin < width; begin += line_len) {
    if (begin > 0) text += '\n';
    // Each group adds its part of the same columns before the next block starts, so the groups
    // stand below each other throughout.
    for (Blocks& group : blocks) group.add_block(begin, std::min(begin + line_len, width));
  }
}

}  // namespace quorl
