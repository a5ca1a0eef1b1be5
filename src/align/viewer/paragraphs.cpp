/*
 * Cuts the runs of a row into paragraphs of a fixed width and translates between display columns
 * and sequence positions. A paragraph covers an inclusive range of columns, and its runs fill that
 * range from left to right without holes. The lookups therefore walk the runs and add up their
 * widths. Runs on the minus strand are read from their `to` end downwards, and gaps take up
 * columns but have no position.
 */
#include "align/viewer/paragraphs.h"

#include <algorithm>

namespace quorl {

namespace {

size_t columns_of(const ParaG& paragraph) {
  return size_t(paragraph.last_letter - paragraph.first_letter + 1);
}

// The column of the position in the range that comes first, or last, by position.
template <class Better>
int32_t column_in_range(const std::vector<ParaG>& paragraphs, int32_t a, int32_t b, Better better) {
  // Negative ends, kNoPosition among them, have no column.
  if (a < 0 || b < 0) return kNoPosition;
  int32_t column = kNoPosition, best = kNoPosition;
  for (const ParaG& paragraph : paragraphs) {
    int32_t first = paragraph.first_letter;
    for (const MsaTxtDisp& run : paragraph.run_list) {
      // Only the piece of the run within the range counts; the ends may come in either order.
      const int32_t from = std::max(run.from, std::min(a, b));
      const int32_t to = std::min(run.to, std::max(a, b));
      if (!run.is_gap() && from <= to) {
        const int32_t position = better(from, to) ? from : to;
        // Compares positions, not columns: on the minus strand the lowest position has the highest
        // column. Of two runs that have the same best position, the later one wins.
        if (best == kNoPosition || !better(best, position)) {
          best = position;
          // A minus run of 10 to 19 that begins in column 30 has position 17 in column 32, as 19 -
          // 17 = 2.
          column = first + (run.strand == STRAND_MINUS ? run.to - position : position - run.from);
        }
      }
      // Gaps advance the column too, so this stands outside of the test.
      first += run.width();
    }
  }
  return column;
}

}  // namespace

// `line_width` must be above 0, or no columns would ever be taken from a run. Runs of 70 and 30
// columns with a width of 60 give the columns 0 to 59 and 60 to 99; the second paragraph has the
// last 10 of the first run and all of the second.
std::vector<ParaG> cut_into_paragraphs(const std::vector<MsaTxtDisp>& runs, int32_t line_width,
                                       int32_t first_column) {
  std::vector<ParaG> paragraphs;
  int32_t column = first_column, left = 0;  // in the last paragraph
  for (MsaTxtDisp run : runs) {
    while (run.width() > 0) {
      if (left == 0) {
        paragraphs.push_back({.first_letter = column});
        left = line_width;
      }
      const int32_t columns = std::min(run.width(), left);
      MsaTxtDisp part = run.part(0, columns);
      // After this, `from` and `to` of a gap are columns, not residues, so is_gap() must be asked
      // before they are read as positions.
      if (part.is_gap()) {  // gaps name their columns
        part.from = column;
        part.to = column + columns - 1;
      }
      paragraphs.back().run_list.push_back(part);
      column += columns;
      left -= columns;
      // Kept up to date with each part, because the last paragraph may end before its line is
      // full.
      paragraphs.back().last_letter = column - 1;
      run = run.part(columns, run.width() - columns);
    }
  }
  return paragraphs;
}

// All paragraphs of a row get the same first line, and the first one's line count stands for the
// whole row. Rows of 1, 2 and 1 lines begin at 0, 1 and 3.
int32_t OVR_LocateParaG(std::vector<DisplayRow>* rows) {
  int32_t line = 0;
  for (DisplayRow& row : *rows) {
    for (ParaG& paragraph : row.paragraphs) paragraph.first_line = line;
    if (!row.paragraphs.empty()) line += row.paragraphs[0].line_count;
  }
  return int32_t(rows->size());
}

std::string OVR_GetSequenceFromParaG(const ParaG& paragraph, const RowLetters& letters) {
  std::string text;
  text.reserve(columns_of(paragraph));
  for (const MsaTxtDisp& run : paragraph.run_list) {
    if (!run.is_gap()) {
      letters.add(run.from, run.to, run.strand, &text);
      continue;
    }
    const char sign = run.text_style == TextStyle::kSpacer    ? ' '
                      : run.text_style == TextStyle::kPadding ? '~'
                                                              : '-';
    text.append(run.width(), sign);
  }
  return text;
}

// Takes the widths of the runs off the offset until it falls into one. The result points into the
// paragraph's own list, so it holds only while that list is unchanged.
RunPlace PLAXOR_GetMsaTxtNode(const ParaG& paragraph, int32_t column) {
  int32_t offset = column - paragraph.first_letter;
  if (offset < 0) return {nullptr, kNone};
  for (const MsaTxtDisp& run : paragraph.run_list) {
    if (offset < run.width()) return {&run, offset};
    offset -= run.width();
  }
  return {nullptr, kNone};
}

// The first run in display order wins; gaps are passed over because their numbers are columns.
const MsaTxtDisp* PLAXOR_GetMsaTxtNodeGivenBioseqCoord(const std::vector<ParaG>& paragraphs,
                                                       int32_t position) {
  for (const ParaG& paragraph : paragraphs) {
    for (const MsaTxtDisp& run : paragraph.run_list) {
      if (!run.is_gap() && run.from <= position && position <= run.to) return &run;
    }
  }
  return nullptr;
}

std::vector<int32_t> positions_of(const ParaG& paragraph) {
  std::vector<int32_t> positions;
  positions.reserve(columns_of(paragraph));
  for (const MsaTxtDisp& run : paragraph.run_list) {
    for (int32_t i = 0; i < run.width(); ++i) {
      positions.push_back(run.is_gap()                 ? kNoPosition
                          : run.strand == STRAND_MINUS ? run.to - i
                                                       : run.from + i);
    }
  }
  return positions;
}

// `is_unaligned` is written only when a residue is found; otherwise the caller's value stays. At
// offset 3, a minus run of 100 to 109 gives 106.
int32_t OVR_GetBspCoordGivenDispCoord(const ParaG& paragraph, int32_t column, bool* is_unaligned) {
  const auto [run, offset] = PLAXOR_GetMsaTxtNode(paragraph, column);
  if (!run || run->is_gap()) return kNoPosition;
  if (is_unaligned) *is_unaligned = run->is_unaligned;
  return run->strand == STRAND_MINUS ? run->to - offset : run->from + offset;
}

// The search needs paragraphs in the order of their columns. With last columns 59, 119 and 149,
// column 60 falls into the second. A column before the first paragraph finds that one, but then
// has no run in it.
int32_t OVR_GetBspCoordGivenPgpList(const std::vector<ParaG>& paragraphs, int32_t column) {
  const auto paragraph = std::ranges::lower_bound(paragraphs, column, {}, &ParaG::last_letter);
  return paragraph == paragraphs.end() ? kNoPosition
                                       : OVR_GetBspCoordGivenDispCoord(*paragraph, column);
}

int32_t OVR_GetDispCoordGivenBspCoord(const std::vector<ParaG>& paragraphs, int32_t position) {
  return OVR_GetFirstDispCoordGivenBspCoordRange(paragraphs, position, position);
}

int32_t OVR_GetFirstDispCoordGivenBspCoordRange(const std::vector<ParaG>& paragraphs, int32_t a,
                                                int32_t b) {
  return column_in_range(paragraphs, a, b, [](int32_t p, int32_t q) { return p < q; });
}

int32_t OVR_GetLastDispCoordGivenBspCoordRange(const std::vector<ParaG>& paragraphs, int32_t a,
                                               int32_t b) {
  return column_in_range(paragraphs, a, b, [](int32_t p, int32_t q) { return p > q; });
}

}  // namespace quorl
