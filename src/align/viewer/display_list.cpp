/*
 * Turns an indexed alignment into the rows of a display. The columns are first described as a list
 * of stretches, either the whole alignment with its regions and tails or one range of aligned
 * columns. Each row is then laid out against that same list as runs of residues, gaps and padding,
 * and the runs are cut into paragraphs. Since the stretches are shared, a column means the same
 * place in all rows; anything that changes a stretch's width has to happen before the rows are
 * laid out.
 */
#include "align/viewer/display_list.h"

#include <algorithm>

#include "align/aligned_text.h"
#include "align/display_index/build.h"
#include "align/display_index/row_walk.h"
#include "align/viewer/paragraphs.h"
#include "objects/ids/seqid.h"

namespace quorl {

namespace {

// The message carries the position of the walk from call to call, so a stretch needs a fresh one.
// Its columns are inclusive: place 70 and width 30 ask for 70..99.
void add_aligned(SeqAlign* align, int32_t row, const ColumnStretch& stretch,
                 std::vector<MsaTxtDisp>* runs) {
  AlnMsg message{
      .from_aln = stretch.place, .to_aln = stretch.place + stretch.width - 1, .row_num = row};
  while (AlnMgrGetNextAlnBit(align, &message)) {
    const RowPiece& piece = message.piece;
    const bool has_residues = piece.kind == PieceKind::kResidues;
    runs->push_back({.from = piece.from,
                     .to = piece.to,
                     .text_style = has_residues ? TextStyle::kResidues : TextStyle::kGap,
                     .strand = piece.strand});
  }
}

// What the row has in a region or tail.
Span residues_in(SeqAlign* align, int32_t row, const ColumnStretch& stretch) {
  Span residues;
  if (stretch.kind == ColumnStretch::kRegion) {
    AlnMgrGetNthUnalignedForNthRow(align, stretch.place, row, &residues);
  } else {
    const bool left = stretch.kind == ColumnStretch::kLeftTail;
    AlnMgrGetNthRowTail(align, row, left ? Tail::kBefore : Tail::kAfter, &residues);
  }
  return residues;
}

void OVR_BuildTailDescriptor(SeqAlign* align, ColumnStretch::Kind kind,
                             std::vector<ColumnStretch>* stretches) {
  // Residues are pushed towards the aligned block: a left tail ends at it and a right tail begins
  // at it, with the padding on the outer side.
  const Justify side = kind == ColumnStretch::kLeftTail ? Justify::kRight : Justify::kLeft;
  const ColumnStretch tail = unaligned_stretch(align, {.kind = kind, .justify = side});
  if (tail.width > 0) stretches->push_back(tail);
}

// A gap's positions are just columns from 0. A width of 0 gives to = -1, an empty run that callers
// can drop.
MsaTxtDisp gap_run(int32_t width, TextStyle style) {
  return {.from = 0, .to = width - 1, .is_unaligned = true, .text_style = style};
}

// A region can have a column without residues.
bool can_fill(SeqAlign* align, const std::vector<ColumnStretch>& stretches,
              const OvrDispStyles& styles) {
  ListBuilder<SeqIdSetFree> rows;
  for (int32_t row = 1; row <= AlnMgrGetNumRows(align); ++row) {
    rows.append(AlnMgrGetNthSeqIdPtr(align, row).release());
  }
  int64_t columns = 0;
  for (const ColumnStretch& stretch : stretches) {
    if (stretch.kind == ColumnStretch::kAligned) {
      columns += stretch.width;
    } else if (styles.ua_mode == UnalignedMode::kLetters) {
      // One column less, because a region of width 1 may hold no residues at all. Spacers aren't
      // counted, as no residues stand behind them.
      columns += stretch.width - 1;
    }
  }
  return can_fill_columns(rows.head(), columns);
}

}  // namespace

// Expects a width that holds the residues, as unaligned_stretch provides. For 5 residues in 8
// columns, kLeft puts 3 columns of padding behind them, kRight 3 in front, and kCentred 4 - 2 = 2
// in front and 1 behind. kSplit gives 2 residues, 3 columns of padding and 3 residues.
std::vector<MsaTxtDisp> UAMgrInitBitList(const Span& residues, uint8_t strand, int32_t width,
                                         Justify justify) {
  const int32_t count = std::max(residues.length(), 0);
  const MsaTxtDisp all{
      .from = residues.from, .to = residues.to, .is_unaligned = true, .strand = strand};
  int32_t before = 0;  // padding in front
  if (justify == Justify::kRight) before = width - count;
  if (justify == Justify::kCentred) before = width / 2 - count / 2;
  std::vector<MsaTxtDisp> runs;
  const auto add = [&](const MsaTxtDisp& run) {
    // Leaves out empty parts, such as the padding of the longest row or the residues of a row that
    // has none.
    if (run.width() > 0) runs.push_back(run);
  };
  // A single residue can't be split and is placed as with kLeft.
  if (justify == Justify::kSplit && count > 1) {
    add(all.part(0, count / 2));
    add(gap_run(width - count, TextStyle::kPadding));
    add(all.part(count / 2, count - count / 2));
    return runs;
  }
  add(gap_run(before, TextStyle::kPadding));
  add(all);
  add(gap_run(width - count - before, TextStyle::kPadding));
  return runs;
}

// The width passed in is a lower limit that the longest row can raise. Kind and place must be set,
// as they choose the residues that are measured.
ColumnStretch unaligned_stretch(SeqAlign* align, ColumnStretch stretch) {
  for (int32_t row = 1; row <= AlnMgrGetNumRows(align); ++row) {
    stretch.width = std::max(stretch.width, residues_in(align, row, stretch).length());
  }
  return stretch;
}

std::vector<ColumnStretch> UABuildDescriptor(SeqAlign* align, const OvrDispStyles& styles,
                                             bool one_column_regions) {
  const bool has_letters = styles.ua_mode == UnalignedMode::kLetters;
  std::vector<ColumnStretch> stretches;
  if (styles.show_left_tail && has_letters) {
    OVR_BuildTailDescriptor(align, ColumnStretch::kLeftTail, &stretches);
  }
  int32_t length, state = 0, column = 0, region = 0;
  // A positive length is an aligned block. Zero or less is a region between blocks, whose size is
  // the negated length: -12 stands for 12 columns.
  while (AlnMgrGetNextLengthBit(align, &length, &state)) {
    if (length > 0) {
      stretches.push_back({.width = length, .place = column});
      // Advances over aligned blocks only, so `place` is a column of the alignment and not of the
      // display.
      column += length;
      continue;
    }
    // Counted before narrow regions are skipped, because residues_in asks for a region by this
    // number.
    ++region;
    const int32_t width = !has_letters                        ? styles.spacer_size
                          : length == 0 && one_column_regions ? 1
                                                              : -length;
    if (width == 0) continue;
    stretches.push_back({.kind = ColumnStretch::kRegion,
                         .width = width,
                         .place = region,
                         .justify = styles.ua_justify});
  }
  if (styles.show_right_tail && has_letters) {
    OVR_BuildTailDescriptor(align, ColumnStretch::kRightTail, &stretches);
  }
  return stretches;
}

bool OVR_PopulateDisplayForDisc(SeqAlign* align, OvrDisplayList* display, int32_t line_width,
                                const OvrDispStyles& styles,
                                const std::vector<ColumnStretch>& stretches) {
  // Comes before any change to the display, so a refused alignment leaves it as it was.
  if (!can_fill(align, stretches, styles)) return false;
  // A part of a single block keeps the columns that it has in the alignment.
  const bool is_part = stretches.size() == 1 && stretches[0].kind == ColumnStretch::kAligned;
  const int32_t first_column = is_part ? stretches[0].place : 0;
  display->sap = align;
  display->aln_length = 0;
  // Counts regions and tails as well, so this can exceed the number of aligned columns.
  for (const ColumnStretch& stretch : stretches) display->aln_length += stretch.width;
  display->rows.clear();
  for (int32_t row = 1; row <= AlnMgrGetNumRows(align); ++row) {
    std::vector<MsaTxtDisp> runs;
    const uint8_t strand = AlnMgrGetNthStrand(align, row);
    for (const ColumnStretch& stretch : stretches) {
      if (stretch.kind == ColumnStretch::kAligned) {
        add_aligned(align, row, stretch, &runs);
      } else if (styles.ua_mode == UnalignedMode::kSpacer) {
        runs.push_back(gap_run(stretch.width, TextStyle::kSpacer));
      } else {
        const Span residues = residues_in(align, row, stretch);
        const auto unaligned = UAMgrInitBitList(residues, strand, stretch.width, stretch.justify);
        runs.insert(runs.end(), unaligned.begin(), unaligned.end());
      }
    }
    display->rows.push_back(
        {AlnMgrGetNthSeqIdPtr(align, row), cut_into_paragraphs(runs, line_width, first_column)});
  }
  // Needs the finished rows, since it works on the whole list of them.
  OVR_LocateParaG(&display->rows);
  return true;
}

// A whole display is described by UABuildDescriptor, and anything else becomes one aligned
// stretch. The column range is ignored for discontinuous alignments and those that AlnMgrIsSAPNULL
// accepts.
bool OVR_CreateDisplayFromIndex(SeqAlign* align, OvrDisplayList* display, int32_t line_width,
                                const OvrDispStyles& styles, const DisplayColumns& columns) {
  if (AlnMgrCheckAlignForParent(align) == Indexed::kNot) return false;
  const int32_t length = AlnMgrGetAlnLength(align, false);
  // Parents may have tails, too; a page of an alignment in one block has only its columns.
  const bool is_whole_parent = parent_index(align) && columns.first <= 0 && columns.last < 0;
  const bool is_whole = is_whole_parent || AlnMgrIsSAPDiscAli(align) || AlnMgrIsSAPNULL(align);
  std::vector<ColumnStretch> stretches;
  if (is_whole) {
    stretches = UABuildDescriptor(align, styles, columns.one_column_regions);
  } else {
    const int32_t first = std::max(columns.first, 0);
    // Clamped to the alignment: with 500 columns, a request for 480..549 gives 480..499, a width
    // of 20. A start beyond the end leaves nothing and fails below.
    const int32_t last = columns.last < 0 ? length - 1 : std::min(columns.last, length - 1);
    if (first > last) return false;
    stretches = {{.width = last - first + 1, .place = first}};
  }
  const int32_t width = usable_line_width(line_width);
  if (!OVR_PopulateDisplayForDisc(align, display, width, styles, stretches)) return false;
  // The layout has stored the width of the part, such as 20, where the field has to hold the
  // length of the whole alignment, 500.
  if (!is_whole) display->aln_length = length;
  return true;
}

}  // namespace quorl
