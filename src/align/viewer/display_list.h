// The display of an indexed alignment: every row cut into blocks of so many columns. Between the
// aligned blocks stand regions with the residues that are not aligned, as the styles ask.
#pragma once

#include <cstdint>
#include <vector>

#include "align/display_index/queries.h"
#include "align/row_letters.h"
#include "align/viewer/display_rows.h"
#include "align/viewer/styles.h"

namespace quorl {

// Which record of which entity a row's sequence is.
struct RowEntity {
  uint16_t entity_id;
  uint32_t item_id;
};

struct OvrDisplayList {
  SeqAlign* sap = nullptr;
  int32_t aln_length = 0;  // columns of the alignment, of which the rows may show a part
  std::vector<DisplayRow> rows;
  std::vector<RowLetters> letters;  // of the rows, once they are read
  std::vector<RulerDescr> ruler;    // of displays that are edited, like the next one
  std::vector<RowEntity> entities;  // of the rows
};

// Columns of a display, from left to right.
struct ColumnStretch {
  enum Kind : uint8_t { kAligned, kRegion, kLeftTail, kRightTail } kind = kAligned;
  int32_t width = 0;
  int32_t place = 0;  // the first column in the alignment, or the number of the region from 1
  Justify justify = Justify::kLeft;  // of residues that don't fill their region
};

struct DisplayColumns {
  int32_t first = 0, last = -1;  // inclusive; -1 for the last one. Only in alignments of one block
  bool one_column_regions = false;  // regions without residues still have a column
};

// Blocks that would be too narrow get the usual width.
constexpr int32_t usable_line_width(int32_t wanted) { return wanted <= 50 ? 70 : wanted; }

// Lays out an alignment in blocks of a usable width. False when it can't be indexed, or is damaged.
bool OVR_CreateDisplayFromIndex(SeqAlign* align, OvrDisplayList* display, int32_t line_width,
                                const OvrDispStyles& styles, const DisplayColumns& columns = {});

// The steps: what the columns hold, and the rows laid out against that; false when it is damaged.
std::vector<ColumnStretch> UABuildDescriptor(SeqAlign* align, const OvrDispStyles& styles,
                                             bool one_column_regions);
ColumnStretch unaligned_stretch(SeqAlign* align, ColumnStretch stretch);  // fits its longest row
bool OVR_PopulateDisplayForDisc(SeqAlign* align, OvrDisplayList* display, int32_t line_width,
                                const OvrDispStyles& styles,
                                const std::vector<ColumnStretch>& stretches);

// The residues of a row in a region of that width, with the padding that they need.
std::vector<MsaTxtDisp> UAMgrInitBitList(const Span& residues, uint8_t strand, int32_t width,
                                         Justify justify);

}  // namespace quorl
