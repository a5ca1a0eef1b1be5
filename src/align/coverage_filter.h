// Thins a list of alignments, best first, to those that tell something new about the query: each
// must reach a position that few of the better ones cover.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

// The residues of a row (from 0) in diagonals or dense segments; none of other kinds.
std::vector<AlignPiece> pieces_of(const SeqAlign& align, int32_t row);

// How many alignments cover each position of a sequence.
class Coverage {
 public:
  int32_t at(int32_t position) const;
  void add(int32_t from, int32_t to);  // both inclusive

 private:
  std::vector<uint16_t> counts_;  // stay at 65535 once they get there
  int32_t first_ = 0;             // position of the first count
};

// Keeps each alignment with a position that fewer than `max_coverage` kept ones cover. The query is
// the first row for null. Other alignments, and those with neither diagonals nor dense segments, go
// to *rejected, or are freed without it. Several lists may share a coverage.
SeqAlign* SeqAlignFilterByCoverage(SeqAlign* aligns, const Bioseq* query, int32_t max_coverage,
                                   Coverage* coverage, SeqAlign** rejected = nullptr);

}  // namespace quorl
