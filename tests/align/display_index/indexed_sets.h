// Pairs for tests of the index for displays, and what that says of a row.
#pragma once

#include <string>
#include <vector>

#include "align/display_index/queries.h"
#include "align/display_index/row_walk.h"
#include "tests/align/random_alignments.h"

namespace quorl {

// "row1" with a sequence that no other pair has.
inline SeqAlign* pair_on_master(const SegmentTable& table, int number) {
  SeqAlign* pair = align_of(table);
  SeqId*& other = dense_of(pair)->ids->next;
  SeqIdFree(other);
  other = local_id_make(("other" + std::to_string(number)).c_str());
  return pair;
}

// What the walk over a row gives for the columns from..to.
inline std::vector<Residue> walked(SeqAlign* align, int32_t row, int32_t from, int32_t to) {
  std::vector<Residue> residues;
  AlnMsg message{.from_aln = from, .to_aln = to, .row_num = row};
  while (AlnMgrGetNextAlnBit(align, &message)) {
    const RowPiece& piece = message.piece;
    const bool minus = piece.strand == STRAND_MINUS;
    for (int32_t i = 0; i < piece.length(); ++i) {
      residues.push_back(piece.kind != PieceKind::kResidues
                             ? kGap
                             : 2 * (minus ? piece.to - i : piece.from + i) + minus);
    }
  }
  return residues;
}

}  // namespace quorl
