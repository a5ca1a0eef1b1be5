/*
 * Cuts residues that arrive in pieces of any length into lines of sixty and prints them with their
 * positions. add() keeps an unfinished line until more letters come, and finish() must close the
 * last one. With compact gaps, a run of dashes that reaches the end of a line stays open across
 * lines and is reported as one length when residues follow or the text ends. The position advances
 * for lines that are left out as well, so later numbers stay right.
 */
#include "flatfile/sequence/residue_lines.h"

#include <algorithm>
#include <charconv>

#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr size_t kLine = 60, kGroup = 10;

// Writes the number so that it ends at `end`.
void right_aligned(char* start, char* end, int64_t number) {
  char digits[24];
  const auto length = std::to_chars(digits, digits + sizeof digits, number).ptr - digits;
  std::fill(start, end, ' ');
  std::copy_n(digits, length, std::max(start, end - length));
}

// Of the blanks at the end, which a gap leaves, one goes.
char* ExpandSeqLine(char* to, std::string_view line) {
  for (size_t i = 0; i < line.size(); ++i) {
    *to++ = to_lower(line[i]);
    // No blank follows the sixtieth letter, so a full line has five blanks between its six groups.
    if ((i + 1) % kGroup == 0 && i + 1 < kLine) *to++ = ' ';
  }
  return !line.empty() && to[-1] == ' ' ? to - 1 : to;
}

}  // namespace

void ResidueLines::add(std::string_view letters) {
  if (!line_.empty()) {
    // With 50 letters waiting and 30 added, 10 fill the line and 20 become the next one.
    const size_t missing = std::min(kLine - line_.size(), letters.size());
    line_ += letters.substr(0, missing);
    letters.remove_prefix(missing);
    if (line_.size() < kLine) return;
    add_line(line_);
    line_.clear();
  }
  for (; letters.size() >= kLine; letters.remove_prefix(kLine)) add_line(letters.substr(0, kLine));
  line_ = letters;
}

void ResidueLines::finish() {
  if (!line_.empty()) add_line(line_);
  line_.clear();
  if (open_gap_ > 0) report_gap();
}

void ResidueLines::add_line(std::string_view line) {
  // While a gap is open even a line without dashes takes this way, since the gap has to be
  // reported before it.
  if (compact_ && (open_gap_ > 0 || line.find('-') != line.npos)) {
    ProcessGapSpecialFormat(std::string(line));
  } else {
    PrintSeqLine(line, position_, position_ + static_cast<int64_t>(line.size()));
  }
  position_ += static_cast<int64_t>(line.size());
}

// Ten dashes at the end of a line, a line of sixty and five at the start of the next make "[gap 75
// bp]". If that last line begins at position 120, its first residue is numbered 126.
void ResidueLines::ProcessGapSpecialFormat(std::string line) {
  const size_t first = line.find_first_not_of('-');
  if (first == line.npos) {
    open_gap_ += static_cast<int64_t>(line.size());
    return;
  }
  size_t skipped = 0;
  if (open_gap_ > 0) {
    open_gap_ += static_cast<int64_t>(first);
    report_gap();
    // Blanks keep the residues behind the gap in their columns.
    std::fill_n(line.begin(), first, ' ');
    skipped = first;
  }
  const size_t end = line.find_last_not_of('-') + 1;
  open_gap_ = static_cast<int64_t>(line.size() - end);
  std::fill(line.begin() + static_cast<ptrdiff_t>(end), line.end(), ' ');
  // The dashes left now are gaps inside the line, which are printed as unknown residues.
  std::replace(line.begin(), line.end(), '-', nucleotides_ ? 'n' : 'x');
  PrintSeqLine(line, position_ + static_cast<int64_t>(skipped),
               position_ + static_cast<int64_t>(line.size()));
}

void ResidueLines::report_gap() {
  text_ += "          [gap " + std::to_string(open_gap_) + (nucleotides_ ? " bp]" : " aa]");
  text_ += behind_gap_ + "\n";
  open_gap_ = 0;
}

// `first` counts from 0; `last` is that behind the line, so that it is right when counted from 1.
void ResidueLines::PrintSeqLine(std::string_view line, int64_t first, int64_t last) {
  char buffer[96];
  char* at = buffer;
  if (style_ == database) {
    right_aligned(buffer, buffer + 9, first + 1);
    buffer[9] = ' ';
    at = ExpandSeqLine(buffer + 10, line);
  } else {
    std::fill_n(buffer, 5, ' ');
    at = ExpandSeqLine(buffer + 5, line);
    // Fills up a short line, so that its number stands in the same column as the others.
    std::fill(at, buffer + 72, ' ');
    right_aligned(buffer + 72, buffer + 80, last);
    at = buffer + 80;
  }
  *at++ = '\n';
  const std::string_view printed(buffer, at);
  if (html_ && !std::ranges::all_of(line, is_letter)) {
    text_ += html_text(printed);
  } else {
    text_ += printed;
  }
}

}  // namespace quorl
