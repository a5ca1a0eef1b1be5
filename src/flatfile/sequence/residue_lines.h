// Residues as flat files print them: lines of sixty in groups of ten, with their positions.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace quorl {

class ResidueLines {
 public:
  enum Style : uint8_t { database, embl };  // the position stands in front, or behind
  // `position`: of the first residue, from 0.
  ResidueLines(Style style, int64_t position) : style_(style), position_(position) {}

  // A "-" is a gap. Runs that go on over the end of a line are left out, and a line tells their
  // length: "[gap 200 bp]", and what the caller wants behind it.
  void compact_gaps(bool nucleotides, std::string behind = {}) {
    compact_ = true;
    nucleotides_ = nucleotides;
    behind_gap_ = std::move(behind);
  }

  // For a page in HTML: a damaged record may have anything in the place of residues.
  void escape_markup() { html_ = true; }

  void add(std::string_view letters);
  void finish();  // the last line, which may be short
  std::string take() { return std::exchange(text_, {}); }
  size_t size() const { return text_.size(); }

 private:
  void add_line(std::string_view line);
  void ProcessGapSpecialFormat(std::string line);
  void report_gap();
  void PrintSeqLine(std::string_view line, int64_t first, int64_t last);

  Style style_;
  bool html_ = false;
  bool compact_ = false, nucleotides_ = true;
  int64_t position_;  // of the line
  int64_t open_gap_ = 0;
  std::string behind_gap_;
  std::string line_;  // that is not full yet
  std::string text_;
};

}  // namespace quorl
