#include "legacy_engine/profile_library/profile_hits.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "search_api/hit_alignments.h"

namespace quorl {

void pro_quicksort_hits(std::vector<ProfileHit>* hits) {
  const auto order = [](const ProfileHit& hit) {
    // Only where e-values are too small for a number do the scores decide between profiles.
    const int32_t unless_certain = hit.first_evalue == 0 ? -hit.first_score : 0;
    return std::tuple(hit.first_evalue, unless_certain, hit.profile_number, hit.evalue, -hit.score);
  };
  std::ranges::stable_sort(*hits, {}, order);
}

Score* addScoresToSeqAlign(int32_t score, double evalue, double lambda, double log_k) {
  Score* scores = nullptr;
  MakeQuorlScore(&scores, "score", 0.0, score);
  MakeQuorlScore(&scores, "e_value", evalue, 0);
  MakeQuorlScore(&scores, "bit_score", (lambda * score - log_k) / M_LN2, 0);
  return scores;
}

}  // namespace quorl
