/*
 * Turns the wanted thresholds into what an alignment must reach: so much for each covered letter,
 * and a fixed part. Beside that stands a table of the most that two letters can add. When identity
 * is wanted, the pairs count 1 or 0 and gaps cost nothing. Otherwise the table comes from the
 * score matrix, and the thresholds from its gapped statistics.
 */
#include "apps/qcluster/link_scores.h"

#include <algorithm>
#include <numbers>

#include "legacy_engine/core/options.h"
#include "legacy_engine/stats/gapped_costs.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

bool masks_queries(const QUORL_OptionsBlk& options) {
  return options.filter_spec || options.filter_bits != 0;
}

LinkScores::LinkScores(const ClusterParameters& wanted, const QUORL_OptionsBlk& options) {
  constexpr double kRounding = 0.001;
  const bool by_identity = wanted.by_identity();
  const bool masks = masks_queries(options);
  const Owned<QUORL_ScoreBlk, QUORL_ScoreBlkDestruct> scores(QUORL_ScoreBlkNew(kZorvstdaa, 1));
  scores->matrix_from_file = true;
  QuorlScoreBlkMatFill(scores.get(), options.matrix_name);
  const SQuorlScoreMatrix& matrix = scores->matrix;
  for (int a = 0; a < kAminoAcidCodes; ++a) {
    for (int b = 0; b < kAminoAcidCodes; ++b) {
      const bool identical = a == b || a == kResidueX || b == kResidueX;
      pairs[a][b] = by_identity ? identical : std::max(matrix[a][b], matrix[b][a]);
      // A letter of the query may be masked, and some that are no amino acid always are.
      if (by_identity || (!masks && kResiduePlace[a] >= 0 && kResiduePlace[b] >= 0)) continue;
      // A masked letter scores as X. Either letter may be the masked one, so X is tried in place
      // of both.
      pairs[a][b] = std::max({pairs[a][b], matrix[kResidueX][a], matrix[kResidueX][b]});
    }
  }
  if (by_identity) {
    // With a threshold of 90, 100 covered letters need 100 * 0.9 - 0.001 = 89.999 identical ones,
    // so exactly 90 are enough in spite of rounding.
    for_each_letter = wanted.score_threshold / 100;
    for_any = -kRounding;
    gap_open = gap_extend = 0;
    return;
  }
  Quorl_KarlinBlk karlin;
  QuorlKarlinBlkGappedCalcEx(&karlin, options.gap_open_cost, options.gap_extend_cost,
                             options.decline_cost, options.matrix_name, nullptr);
  // The bit score solved for the raw score: (raw * Lambda - logK) / ln 2 must reach the threshold
  // times the letters.
  for_each_letter = wanted.score_threshold * std::numbers::ln2 / karlin.Lambda;
  for_any = karlin.logK / karlin.Lambda - kRounding;
  gap_open = options.gap_open_cost;
  gap_extend = options.gap_extend_cost;
}

}  // namespace quorl
