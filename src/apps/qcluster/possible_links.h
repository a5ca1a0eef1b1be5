// Which proteins could be linked at all. Their lengths and letters alone limit how alike two of
// them can be, and for most pairs that is too little, so that they need no search.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "apps/qcluster/clusters.h"
#include "apps/qcluster/link_scores.h"
#include "search_core/stats/alphabet.h"
#include "seqdb/reader.h"

namespace quorl {

class PossibleLinks {
 public:
  PossibleLinks(const ReadDBFILE* database, const SequenceList& sequences,
                const ClusterParameters& wanted, const LinkScores& scores);

  // All sequences, the shortest first.
  std::span<const int32_t> by_length() const { return by_length_; }
  // The part of them that is not too long or too short to be linked to this one.
  struct Part {
    size_t begin, end;
  };
  Part partners(int32_t sequence) const;
  // False when no alignment of the two can pass the thresholds.
  bool can_link(int32_t a, int32_t b) const;

 private:
  // What counts is the score of an alignment, or its identical letters. Each amino acid of a
  // sequence adds so much at most, and more when it is aligned to its like: that happens no more
  // often than the other sequence has it.
  struct Letters {
    std::array<int32_t, kTrueAminoAcids> counts = {};
    int32_t others = 0;   // when none is aligned to its like
    int32_t unknown = 0;  // more, by letters that stand for several amino acids
    int32_t most = 0;     // when all find the best partner
    double needed = 0;    // by an alignment that covers enough of this sequence
  };

  // How much more its like makes an amino acid count.
  std::array<int32_t, kTrueAminoAcids> likes_ = {};
  bool both_sides_;
  std::vector<Letters> sequences_;
  std::vector<int32_t> by_length_;
  std::vector<int32_t> most_so_far_;  // of the sequences up to each place there
};

}  // namespace quorl
