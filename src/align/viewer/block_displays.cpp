/*
 * Turns blocks into rows of runs and cuts these into paragraphs. OVR_PopDisplay does the work,
 * block by block; OVR_CreateDisplay calls it with the default layout, and OVR_ShowSeqAlign for a
 * range of columns before it passes the display to a print function. Both of them ask can_be_shown
 * first, as OVR_PopDisplay doesn't check for too many columns itself.
 */
#include "align/viewer/block_displays.h"

#include <algorithm>
#include <cstdio>
#include <memory>

#include "align/alignment_edits.h"
#include "align/blocks/conversion.h"
#include "align/viewer/display_fasta.h"
#include "align/viewer/paragraphs.h"
#include "align/viewer/whole_display.h"
#include "objects/ids/seqid.h"

namespace quorl {

namespace {

// What a row shows, from the left.
struct RowRuns {
  std::shared_ptr<const SeqId> id;  // null for hidden rows
  std::vector<MsaTxtDisp> runs;
  int32_t width = 0;

  // Keeps `width` equal to the columns of all runs, which fill relies on.
  void add(const MsaTxtDisp& run) {
    if (run.width() <= 0) return;
    runs.push_back(run);
    width += run.width();
  }
  // Adds one gap up to the given column count: at width 25, 40 columns need a run of 0..14. A row
  // that is already wide enough gets none.
  void fill(int32_t columns) {
    add({.from = 0, .to = columns - width - 1, .text_style = TextStyle::kGap});
  }
};

// Damaged alignments can have far more columns than residues.
bool can_be_shown(const BlockList& blocks) {
  const Owned<SeqId, SeqIdSetFree> rows(GetSeqIdList(blocks));
  return can_fill_columns(rows.get(), GetBlockInfo(blocks).length);
}

int32_t lines_of_first_row(const BlockLayout& layout) {
  // kOneLine wins if both bits are set. The default layout has neither and gets just the extra
  // line.
  const int32_t lines = layout.format & kOneLine ? 1 : layout.format & kTwoLines ? 2 : 0;
  return lines + layout.extra_line;
}

}  // namespace

bool OVR_PopDisplay(const BlockList& blocks, const BlockLayout& layout, OvrDisplayList* display) {
  if (layout.line_width <= 0) return false;
  std::vector<RowRuns> rows;
  int32_t shown = 0;
  for (const AlignBlock& block : blocks) {
    Span columns{block.start, block.stop};
    if (!layout.columns.empty()) columns = columns.common(layout.columns);
    if (!block.is_visible || columns.empty()) continue;
    for (const BlockSegment& segment : block.segments) {
      // Rows are counted from 1.
      if (!segment.is_visible || segment.row < 1) continue;
      if (size_t(segment.row) > rows.size()) rows.resize(size_t(segment.row));
      RowRuns& row = rows[size_t(segment.row) - 1];
      // Set before the test for gaps, so that a visible row without any residues is shown, too.
      row.id = segment.id;
      if (!segment.is_aligned()) continue;  // filled later
      const MsaTxtDisp residues{
          .from = segment.start, .to = segment.stop, .strand = segment.strand};
      // Each residue must have its own column, or the part taken below would be the wrong one.
      if (residues.width() != block.length()) return false;
      // One gap makes up for everything the row missed so far, including blocks in which it had no
      // segment.
      row.fill(shown);
      // For a block of 100..149 and columns 120..129 this takes 10 residues from offset 20.
      row.add(residues.part(columns.from - block.start, columns.length()));
    }
    shown += columns.length();
  }
  // The display is first touched here, so a false above leaves it as it was.
  display->aln_length = shown;
  display->rows.clear();
  for (RowRuns& row : rows) {
    if (!row.id) continue;
    row.fill(shown);
    display->rows.push_back(
        {Owned<SeqId, SeqIdFree>(SeqIdDup(row.id.get())),
         cut_into_paragraphs(row.runs, layout.line_width, std::max(layout.columns.from, 0))});
  }
  if (display->rows.empty()) return true;
  for (ParaG& paragraph : display->rows[0].paragraphs) {
    paragraph.line_count = lines_of_first_row(layout);
  }
  OVR_LocateParaG(&display->rows);
  return true;
}

bool OVR_CreateDisplay(SeqAlign* align, OvrDisplayList* display) {
  const BlockList blocks = Blockify(align);
  // This is set even when the result is false.
  display->sap = align;
  return !blocks.empty() && can_be_shown(blocks) && OVR_PopDisplay(blocks, {}, display);
}

bool OVR_ShowSeqAlign(const SeqAlign* align, int32_t kx_number, int32_t first, int32_t last,
                      uint32_t flags) {
  const BlockList blocks = Blockify(align);
  if (blocks.empty()) {
    std::fputs("Error No. 54. Could not show align", stdout);
    return false;
  }
  if (flags & kWholeSequences) {
    // An index turns the alignment into a set, which has no blocks.
    const Owned<SeqAlign, SeqAlignFree> indexed(SeqAlignDup(align));
    // The copy takes the index, and the caller's alignment stays as it is. The range of columns
    // plays no part here.
    OVR_GetFullFASTAforIdxAli(indexed.get(), stdout);
    return true;
  }
  const int32_t length = GetBlockInfo(blocks).length;
  last = last < 1 ? length - 1 : std::min(last, length - 1);
  if (first < 0) return false;
  first -= first % 10;
  // The test comes after rounding: 37 to 37 shows columns 30 to 37, but 30 to 30 shows nothing.
  if (first >= last || !can_be_shown(blocks)) return false;
  const BlockLayout layout{.format = kTwoLines, .columns = {first, last}};
  OvrDisplayList display;
  if (!OVR_PopDisplay(blocks, layout, &display)) return false;
  if (flags & kGappedFasta) {
    OVR_GetFullGapFASTAforIdxAli(display, stdout);
    return true;
  }
  // A part gets a page number counted from 1, so that with lines of 70 columns a `first` of 140 is
  // on page 3. The whole alignment has page 0.
  const bool is_page = last - first + 1 < length;
  // OVR_PopDisplay has put the number of shown columns here; the dump gets the length of the whole
  // alignment.
  display.aln_length = length;
  return OVR_DumpSAPInAFile(&display,
                            {.flags = flags,
                             .page = is_page ? first / layout.line_width + 1 : 0,
                             .line_width = layout.line_width,
                             .kx_number = kx_number},
                            stdout);
}

// Each paragraph starts at a multiple of the line width, even behind a shorter one. With 70,
// widths of 70, 70 and 20 become 0..69, 70..139 and 140..159.
void OVR_ResetParaGSeqAlignCoord(OvrDisplayList* display, int32_t line_width) {
  for (DisplayRow& row : display->rows) {
    int32_t first = 0;
    for (ParaG& paragraph : row.paragraphs) {
      // Taken before the old ends are overwritten.
      const int32_t width = paragraph.last_letter - paragraph.first_letter + 1;
      paragraph.first_letter = first;
      paragraph.last_letter = first + std::min(width, line_width) - 1;
      first += line_width;
    }
  }
}

}  // namespace quorl
