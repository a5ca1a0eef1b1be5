/*
 * Turns a display list into one string of plain text or HTML. The constructor first works out
 * names and column widths over all rows, since every block is laid out with them. print then goes
 * block by block and, within a block, row by row. A row's letters are read and put in their case,
 * kept as the reference if the row is the first, and then dotted, grouped or marked on their way
 * into text_. Row 0 must therefore come before the others in each block.
 */
#include "align/viewer/display_text.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "align/viewer/display_links.h"
#include "align/viewer/paragraphs.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// The number takes the width of "[%4d] " in add_name, seven characters for rows up to 9999, so the
// two must change together.
constexpr size_t kNarrowestName = 7, kRowNumberWidth = 7;
constexpr std::array<std::string_view, 3> kBackgrounds = {"#E6EEEE", "ccccff", "FFFFFF"};

// The letters of a row in one block, and how they are marked.
struct BlockRow {
  std::string letters;
  // Either empty or as long as the letters: a step that adds a letter must add a cell too.
  std::vector<OVR_ColorCell> cells;  // of each letter, where marks are shown
};

class DisplayPrinter {
 public:
  DisplayPrinter(const OvrDisplayList& display, const DisplayText& settings)
      : display_(display), settings_(settings) {
    int32_t longest = 0;
    for (size_t row = 0; row < display.rows.size(); ++row) {
      names_.push_back(name_of(row));
      name_width_ = std::max(name_width_, names_.back().text.size());
      longest = std::max(longest, display.letters[row].sequence_length());
    }
    // With a longest name of 9 characters and row numbers the column takes 9 + 1 + 7 = 17 places.
    // The 1 is the blank behind the name.
    name_width_ =
        std::max(name_width_, kNarrowestName) + 1 + (has(kRowNumbers) ? kRowNumberWidth : 0);
    // The digits of the greatest length and two blanks: for 1234 letters, 4 + 2 = 6.
    number_width_ = std::to_string(longest).size() + 2;
  }

  std::string print() {
    constexpr size_t kUsualLine = 100;
    // The last row decides on the number of blocks, so no other row may have fewer paragraphs.
    const size_t blocks = display_.rows.empty() ? 0 : display_.rows.back().paragraphs.size();
    text_.reserve(blocks * display_.rows.size() * kUsualLine);
    if (has(kHtmlDisplay)) {
      text_ += navigation();
      if (has(kTableDisplay)) text_ += "<table>";
      open_block();
    } else if (has(kListing)) {
      char sizes[32];
      snprintf(sizes, sizeof sizes, "%7d  %d\n", int(display_.rows.size()), display_.aln_length);
      text_ += sizes;
    }
    for (size_t block = 0; block < blocks; ++block) {
      // Begins empty in each block, so that rows are compared with the first row of their own
      // block.
      std::string first;
      for (size_t row = 0; row < display_.rows.size(); ++row) OVR_DisplayParaG(row, block, &first);
      if (has(kHtmlDisplay)) {
        close_block();
      } else if (settings_.flags & (kNameColumn | kListing)) {
        text_ += '\n';
      }
    }
    if (has(kHtmlDisplay)) {
      // close_block has already opened a table row after the last block, and these tags close that
      // empty one.
      text_ += has(kTableDisplay) ? "</pre></td></tr></table>" : "</pre>";
      text_ += navigation();
    }
    // A plain return would copy the member. The move leaves text_ spent, so print is for a single
    // call.
    return std::move(text_);
  }

 private:
  // True when at least one of the given flags is set, not only when all are.
  bool has(uint32_t flags) const { return settings_.flags & flags; }
  bool shows_marks() const { return has(kColoredLetters) && has(kHtmlDisplay | kGroupedLetters); }
  bool has_columns() const { return has(kNameColumn | kHtmlDisplay); }

  struct Name {
    std::string text;
    std::string shown;  // the text, or a link
  };
  // The sequence is looked up only when its identifier is needed, for the name or for a link. The
  // lock is held to the end of the block because id points into the sequence. Without an
  // identifier there is no link.
  Name name_of(size_t row) const {
    constexpr size_t kLongestName = 14;
    const bool linked = has(kHtmlDisplay) && !has(kPlainNames);
    Name name{.text = row == 0 ? "Query:" : "Sbjct:", .shown = {}};
    if (!has(kQueryAndSubject) || linked) {
      const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(display_.rows[row].id.get()));
      const SeqId* id = sequence ? SeqIdFindBest(sequence->id, SEQID_PDB) : nullptr;
      if (!has(kQueryAndSubject)) {
        // Room for 13 characters and the closing zero. It stays empty without an identifier, and
        // the name becomes "unknown".
        char text[kLongestName] = "";
        if (id) SeqIdWrite(id, text, SEQID_TEXT_ACCESSION, sizeof text);
        name.text = *text ? text : "unknown";
      }
      if (linked && id) {
        name.shown = linked_row_name(id, name.text, display_.letters[row].is_protein());
      }
    }
    if (name.shown.empty()) name.shown = name.text;
    return name;
  }

  std::string navigation() const {
    if (settings_.page <= 0) return "";
    return OVR_Nav_Arrows(settings_.kx_number, display_.aln_length, settings_.page, settings_.flags,
                          settings_.line_width);
  }

  void open_block() {
    if (!has(kTableDisplay)) {
      text_ += "<pre>";
      return;
    }
    text_ += "<tr><td bgcolor=";
    text_ += kBackgrounds[background_];
    text_ += "><pre>";
  }
  // In a table this ends one row and opens the next at once. With page 0 the background goes 0, 1,
  // 0 and so on; on a numbered page it stays the same for all blocks.
  void close_block() {
    if (!has(kTableDisplay)) {
      text_ += '\n';
      return;
    }
    text_ += "</pre></td></tr>";
    if (settings_.page == 0) background_ = 1 - background_;
    open_block();
  }

  // With colors, the cells alone decide on lower case and the flags for it are ignored. Without
  // them kLowerUnaligned comes first; failing that, letters other than protein are lowered even if
  // kLowerLetters is not set.
  BlockRow read(size_t row, size_t number) const {
    const ParaG& paragraph = display_.rows[row].paragraphs[number];
    const RowLetters& letters = display_.letters[row];
    BlockRow block{.letters = OVR_GetSequenceFromParaG(paragraph, letters), .cells = {}};
    if (settings_.colors) {
      apply_cells(row, paragraph, &block);
    } else if (has(kLowerUnaligned)) {
      lower_unaligned(number, &block.letters);
    } else if (has(kLowerLetters) || !letters.is_protein()) {
      std::ranges::transform(block.letters, block.letters.begin(), to_lower);
    }
    return block;
  }

  // Letters and positions are walked side by side, so positions_of must not give more entries than
  // there are letters. A letter without a cell gets an empty one, which keeps the marks in step.
  void apply_cells(size_t row, const ParaG& paragraph, BlockRow* block) const {
    RowCells cells(settings_.colors, row);
    auto letter = block->letters.begin();
    if (shows_marks()) block->cells.reserve(block->letters.size());
    for (const int32_t position : positions_of(paragraph)) {
      const OVR_ColorCell* cell = position == kNoPosition ? nullptr : cells.at(position);
      if (cell && cell->style & kLowerCaseCell) *letter = to_lower(*letter);
      ++letter;
      if (shows_marks()) block->cells.push_back(cell ? *cell : OVR_ColorCell{});
    }
  }

  // The columns in which any row has a gap or an unaligned region.
  void lower_unaligned(size_t number, std::string* letters) const {
    // The runs of a row follow one another across the block: with widths 10, 3 and 7, the second a
    // gap, columns 10 to 12 are lowered, whichever row the letters belong to.
    for (const DisplayRow& row : display_.rows) {
      auto letter = letters->begin();
      for (const MsaTxtDisp& run : row.paragraphs[number].run_list) {
        const auto end = letter + run.width();
        if (run.is_gap() || run.is_unaligned) std::transform(letter, end, letter, to_lower);
        letter = end;
      }
    }
  }

  void add_name(size_t row) {
    size_t width = name_width_;
    if (has(kRowNumbers)) {
      char number[16];
      snprintf(number, sizeof number, "[%4d] ", int(row) + 1);
      text_ += number;
      // What the number used comes off the width: in a column of 17, a name of 2 characters gets
      // 17 - 7 - 2 = 8 blanks.
      width -= std::min(width, strlen(number));
    }
    text_ += names_[row].shown;
    // Measured on the plain text, since the tags of a link take no columns. At least one blank
    // follows even a name that fills the column.
    const size_t used = names_[row].text.size();
    text_.append(width > used ? width - used : 1, ' ');
  }
  // Blanks up to so many columns from a place on.
  void pad(size_t start, size_t width) {
    if (text_.size() < start + width) text_.resize(start + width, ' ');
  }

  void add_strand(uint8_t strand, bool has_residues) {
    const bool minus = has_residues && strand == STRAND_MINUS;
    if (minus) text_ += "<FONT COLOR=#FF0000>";
    text_ += !has_residues ? "  " : minus ? "< " : "> ";
    if (minus) text_ += "</FONT>";
  }

  // Grouped, dotted or as they are, with the mark of each letter.
  BlockRow arranged(size_t row, BlockRow block, const std::string& first) const {
    // Plain letters win over dotted ones, and the first row is not dotted because the others are
    // measured against it.
    const bool plain = has(kPlainLetters), dotted = !plain && has(kDottedLetters) && row > 0;
    const bool grouped = has(kGroupedLetters);
    if (!plain && !has(kDottedLetters)) {
      // With neither flag no letters are shown. Grouped rows then get blanks in their place, 60 *
      // 11 / 10 = 66 for 60 letters.
      return {grouped ? std::string(block.letters.size() * 11 / 10, ' ') : "", {}};
    }
    if (!dotted && !grouped) return block;
    BlockRow shown;
    for (size_t i = 0; i < block.letters.size(); ++i) {
      const char letter = block.letters[i];
      const bool repeats = dotted && i < first.size() && letter == first[i];
      // A gap among groups stays what it is.
      shown.letters += repeats && !(grouped && letter == '-') ? '.' : letter;
      if (!block.cells.empty()) shown.cells.push_back(block.cells[i]);
      // The blank comes after the 10th, 20th and so on, so 60 letters become 66 characters that
      // end in a blank. add_letters takes that one off.
      if (grouped && i % 10 == 9) {
        shown.letters += ' ';
        if (!block.cells.empty()) shown.cells.emplace_back();
      }
    }
    return shown;
  }

  void add_letters(size_t row, BlockRow block, const std::string& first) {
    BlockRow shown = arranged(row, std::move(block), first);
    if (shows_marks()) {
      text_ += OVR_Print_Sequence(shown.letters, shown.cells, display_.letters[row].is_protein());
      return;
    }
    const bool trimmed = has(kGroupedLetters | kHtmlDisplay);
    if (trimmed && shown.letters.ends_with(' ')) shown.letters.pop_back();
    text_ += shown.letters;
  }

  void OVR_DisplayParaG(size_t row, size_t number, std::string* first) {
    const ParaG& paragraph = display_.rows[row].paragraphs[number];
    if (display_.letters[row].sequence_length() == 0) {
      text_ += '\n';
      return;
    }
    BlockRow block = read(row, number);
    // Copied after read has set the case and before the letters are moved away below.
    if (row == 0) *first = block.letters;
    const Span range = ZENTIK_ComputeBspCoordRangeinPGP(paragraph);
    const uint8_t strand = ZENTIK_GetStrandinPGP(paragraph);
    // Columns in front of the letters, for example 17 + 2 + 6 = 25. The scales and the comparison
    // line are set in by it, so a column added before the letters must be counted here.
    const size_t margin = !has_columns() ? 0
                                         : name_width_ + (has(kStrandColumn) ? 2 : 0) +
                                               (has(kPositions) ? number_width_ : 0);
    if (row > 0 && has(kComparisonLines)) {
      text_.append(margin, ' ');
      text_ += OVR_GetQUORLCompLine_1(*first, block.letters, settings_.matrix,
                                      display_.letters[row].is_protein());
      text_ += '\n';
    }
    if (has_columns()) {
      if (row == 0) {
        for (const DisplayFlag scale : {kNumberScale, kTickScale}) {
          if (!has(scale)) continue;
          text_ += OVR_DisplayTopScale(paragraph.first_letter, paragraph.last_letter, margin,
                                       settings_.flags, scale);
        }
      }
      add_name(row);
      if (has(kStrandColumn)) add_strand(strand, !range.empty());
    } else if (has(kListing)) {
      char name[32];
      snprintf(name, sizeof name, "%-10s ", number == 0 ? names_[row].text.c_str() : " ");
      text_ += name;
    }
    const bool minus = strand == STRAND_MINUS;
    if (has(kPositions) && has_columns()) {
      const size_t start = text_.size();
      // Positions are shown from 1, and a minus strand runs downwards: the range 99 to 158 has 159
      // in front and 100 behind.
      if (!range.empty()) text_ += std::to_string((minus ? range.to : range.from) + 1);
      pad(start, number_width_);
    }
    add_letters(row, std::move(block), *first);
    if (has(kPositions)) {
      if (range.empty()) {
        text_.append(number_width_, ' ');
      } else {
        text_ += "  " + std::to_string((minus ? range.from : range.to) + 1);
      }
    }
    text_ += '\n';
  }

  // Both are references, so the display and the settings must outlive the printer.
  const OvrDisplayList& display_;
  const DisplayText& settings_;
  std::vector<Name> names_;
  size_t name_width_ = 0, number_width_ = 0;  // of the columns
  int background_ = 0;
  std::string text_;
};

}  // namespace

std::string OVR_AffichageParaG(const OvrDisplayList& display, const DisplayText& settings) {
  return DisplayPrinter(display, settings).print();
}

}  // namespace quorl
