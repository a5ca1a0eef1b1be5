// What an alignment of two proteins must score to link them: the scores, or how many of its letters
// are identical.
#pragma once

#include <array>
#include <cstdint>

#include "apps/qcluster/clusters.h"
#include "search_core/engine/residue_codes.h"

namespace quorl {

struct QUORL_OptionsBlk;

// May letters of a query be masked before it is searched?
bool masks_queries(const QUORL_OptionsBlk& options);

struct LinkScores {
  LinkScores(const ClusterParameters& wanted, const QUORL_OptionsBlk& options);

  // By an alignment that covers that many letters of a sequence.
  double needed(double letters) const { return letters * for_each_letter + for_any; }

  // How much each pair of letters adds at most, whichever comes from the query, and masked or not.
  std::array<std::array<int32_t, kAminoAcidCodes>, kAminoAcidCodes> pairs;
  double for_each_letter;
  double for_any;
  int32_t gap_open, gap_extend;  // what gaps cost; 0 for identical letters
};

}  // namespace quorl
