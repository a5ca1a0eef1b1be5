// Which proteins could be linked at all. Their letters alone limit how alike two of them can be,
// and for most pairs that is too little, so that they need no search.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "apps/qcluster/clusters.h"
#include "seqdb/reader.h"

namespace quorl {

struct QUORL_OptionsBlk;

class PossibleLinks {
 public:
  PossibleLinks(const ReadDBFILE* database, const SequenceList& sequences,
                const ClusterParameters& wanted, const QUORL_OptionsBlk& options);

  // False when no alignment of the two can pass the thresholds.
  bool can_link(int32_t a, int32_t b) const;

 private:
  static constexpr int kAminoAcids = 20;

  // What counts is the score of an alignment, or its identical letters. Each amino acid of a
  // sequence adds so much at most, and more when it is aligned to its like: that happens no more
  // often than the other sequence has it.
  struct Letters {
    std::array<int32_t, kAminoAcids> counts = {};
    int32_t others = 0;   // when none is aligned to its like
    int32_t unknown = 0;  // more, by letters that stand for several amino acids
    int32_t most = 0;     // when all find the best partner
    double needed = 0;    // by an alignment that covers enough of this sequence
  };

  std::array<int32_t, kAminoAcids> likes_ = {};  // how much more its like makes an amino acid count
  bool both_sides_;
  std::vector<Letters> sequences_;
};

}  // namespace quorl
