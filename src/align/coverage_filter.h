// Thins a list of alignments, best first, to those that tell something new about the query: each
// must reach a position that few of the better ones cover.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "objects/forward.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

// The residues of a row (from 0) in diagonals or dense segments; none of other kinds.
std::vector<AlignPiece> pieces_of(const SeqAlign& align, int32_t row);

// How many alignments cover each position of a sequence.
class Coverage {
 public:
  struct Counts {
    int32_t least, most;
  };
  Counts in(int32_t from, int32_t to) const;  // both inclusive
  void add(int32_t from, int32_t to);         // counts stay at 65535 once they get there

 private:
  using Counted = std::map<int64_t, int32_t>;  // the count from a position up to the next one
  Counted::iterator begin_at(int64_t position);
  Counted counts_{{INT64_MIN, 0}};
};

// Keeps each alignment with a position that fewer than `max_coverage` kept ones cover. The query is
// the first row for null. Other alignments, and those with neither diagonals nor dense segments, go
// to *rejected, or are freed without it. Several lists may share a coverage.
SeqAlign* SeqAlignFilterByCoverage(SeqAlign* aligns, const Bioseq* query, int32_t max_coverage,
                                   Coverage* coverage, SeqAlign** rejected = nullptr);

}  // namespace quorl
