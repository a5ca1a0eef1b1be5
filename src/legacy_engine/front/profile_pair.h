// Profiles in searches without a database: the query is a protein of which it is known what each of
// its positions scores.
#pragma once

#include <span>
#include <vector>

#include "legacy_engine/stats/matrix_export.h"
#include "objects/forward.h"
#include "search_core/stats/karlin.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// Gives a search that is set up for the location the scores of a profile: its matrix, or one that
// is made from its frequencies. The profile has a row for each letter of the location, or of its
// whole sequence. False after a message; the search then keeps its ordinary scores.
bool Q2SPssmSetupSearch(QuorlSearchBlk* search, const SeqLoc* query, const QUORL_Matrix& profile);

// While it lives, the finer scores of a scaled profile fit the composition of a subject, and the
// statistics fit them.
class FittedProfile {
 public:
  FittedProfile(QuorlSearchBlk* search, std::span<const uint8_t> subject);
  ~FittedProfile();
  FittedProfile(const FittedProfile&) = delete;
  FittedProfile& operator=(const FittedProfile&) = delete;

  bool is_possible() const { return is_possible_; }  // else a message has said why not

 private:
  QuorlSearchBlk& search_;
  bool is_possible_ = true;
  SQuorlScoreMatrix scores_;  // as they were; empty for a profile that isn't scaled
  Quorl_KarlinBlk karlin_;
};

// Aligns a query that has a profile with several subjects, for which it is set up only once: a
// chain of new alignments for each, null for none. E-values are those that each subject has alone.
std::vector<SeqAlign*> Q2SPssmMultipleQueries(const SeqLoc* query, const QUORL_Matrix& profile,
                                              std::span<const SeqLoc* const> subjects,
                                              const QUORL_OptionsBlk& options);

}  // namespace quorl
