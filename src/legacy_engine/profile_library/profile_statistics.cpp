#include "legacy_engine/profile_library/profile_statistics.h"

#include "legacy_engine/core/messages.h"
#include "legacy_engine/stats/gapped_costs.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/parameters.h"

namespace quorl {

int32_t set_up_profile_statistics(std::span<const uint8_t> query, const char* matrix,
                                  int32_t gap_open, int32_t gap_extend, QUORL_ScoreBlk* block) {
  block->matrix_from_file = true;
  const bool filled = QuorlScoreBlkMatFill(block, matrix) == 0;
  QuorlErrorList problems;
  const int16_t status =
      QuorlKarlinBlkGappedCalc(&block->kbp_gap_std[0], gap_open, gap_extend, matrix, &problems);
  QuorlErrorPrint(problems);
  if (!filled) return -2;
  if (status != 0) return -3;
  QuorlScoreBlkFill(block, query.data(), static_cast<int32_t>(query.size()), 0);
  block->kbp_gap_psi[0] = block->kbp_gap_std[0];
  block->kbp_ideal = QuorlKarlinBlkStandardCalcEx(*block);
  return 0;
}

}  // namespace quorl
