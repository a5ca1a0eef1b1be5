/*
 * Lays out an alignment of two rows without an index. Each dense part is turned into runs for both
 * rows, the runs are cut into paragraphs, and the paragraphs then get their line numbers.
 * PairLayout gathers the runs part by part and remembers the last residue of each row, so parts
 * must be added in their order. A part that it refuses ends the layout before the display has been
 * changed.
 */
#include "align/viewer/pair_display.h"

#include <algorithm>
#include <array>
#include <vector>

#include "align/segment_table.h"
#include "align/viewer/paragraphs.h"
#include "objects/alignment.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

class PairLayout {
 public:
  // False for a part that is of another kind, damaged, or doesn't lie behind the one before.
  bool add(const SeqAlign& part) {
    if (part.segtype != SEGS_DENSEG || !part.segs) return false;
    const DenseTable table{*static_cast<const DenseSeg*>(part.segs)};
    return table.rows == 2 && is_sound(table.dense) && add_unaligned(table) && add_aligned(table);
  }
  const std::vector<MsaTxtDisp>& runs(int row) const { return runs_[row]; }

 private:
  // What lies between the last part and the next one.
  bool add_unaligned(const DenseTable& next) {
    // Both rows must get the same number of new columns, so the longer stretch sets the width. If
    // the rows ended at 9 and 20 and go on at 15 and 21, residues 10 to 14 stand in the first row
    // and the second one has only filling.
    std::array<Span, 2> residues;
    int32_t width = 0;
    for (const int row : {0, 1}) {
      int segment = 0;
      while (segment < next.dense.numseg && !next.has_letters(segment, row)) ++segment;
      // A part needs letters in both rows, or there would be no start to compare with the last
      // residue.
      if (segment == next.dense.numseg) return false;
      const int32_t start = next.piece(segment, row).start;
      // Before the first part there is nothing to fill; the width stays 0 and no run is added.
      if (runs_[row].empty()) continue;
      if (start <= last_[row]) return false;
      residues[row] = {last_[row] + 1, start - 1};
      width = std::max(width, residues[row].length());
    }
    if (width == 0) return true;
    for (const int row : {0, 1}) {
      const auto unaligned = UAMgrInitBitList(residues[row], STRAND_PLUS, width, Justify::kLeft);
      runs_[row].insert(runs_[row].end(), unaligned.begin(), unaligned.end());
    }
    return true;
  }

  bool add_aligned(const DenseTable& table) {
    for (const int row : {0, 1}) {
      runs_[row].reserve(runs_[row].size() + size_t(table.dense.numseg));
      for (int segment = 0; segment < table.dense.numseg; ++segment) {
        const AlignPiece piece = table.piece(segment, row);
        // Reverse strands and empty pieces are refused, because add_unaligned relies on positions
        // that rise from part to part.
        if (piece.strand == STRAND_MINUS || piece.length() <= 0) return false;
        const bool has_residues = table.has_letters(segment, row);
        runs_[row].push_back({.from = piece.start,
                              .to = piece.stop,
                              .text_style = has_residues ? TextStyle::kResidues : TextStyle::kGap,
                              .strand = STRAND_PLUS});
        // Gaps leave the last residue as it was, so the next part is still measured from a real
        // position.
        if (has_residues) last_[row] = piece.stop;
      }
    }
    return true;
  }

  std::array<std::vector<MsaTxtDisp>, 2> runs_;
  std::array<int32_t, 2> last_ = {};  // residues so far
};

}  // namespace

// The parts of a set are chained by `next`; a single alignment is taken alone, whatever follows
// it.
bool lay_out_pair(const SeqAlign& align, int32_t line_width, OvrDisplayList* display) {
  const bool is_set = align.segtype == SEGS_DISC;
  const auto* first = is_set ? static_cast<const SeqAlign*>(align.segs) : &align;
  PairLayout layout;
  for (const SeqAlign* part = first; part; part = is_set ? part->next : nullptr) {
    if (!layout.add(*part)) return false;
  }
  // The loop has shown that the first part is a dense one with segments, so the cast holds. An
  // empty set gives no id and ends in false.
  const SeqId* id = first ? static_cast<const DenseSeg*>(first->segs)->ids : nullptr;
  for (const int row : {0, 1}) {
    if (!id) return false;
    display->rows.push_back({Owned<SeqId, SeqIdFree>(SeqIdDup(id)),
                             cut_into_paragraphs(layout.runs(row), line_width, 0)});
    id = id->next;
  }
  // Columns count from 0 and both rows are equally wide, so the last column of the first row gives
  // the length.
  display->aln_length = display->rows[0].paragraphs.back().last_letter + 1;
  OVR_LocateParaG(&display->rows);
  return true;
}

}  // namespace quorl
