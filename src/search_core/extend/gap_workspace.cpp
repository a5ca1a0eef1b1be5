#include "search_core/extend/gap_workspace.h"

#include "search_core/extend/greedy/align.h"
#include "search_core/hsp/interval_tree.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

QUORL_GapAlignStruct* new_workspace(QuorlScoreBlk* sbp, int32_t xdrop, bool greedy) {
  auto* made = new QUORL_GapAlignStruct{};
  made->score_block = sbp;
  made->scores = sbp;
  made->gap_x_dropoff = xdrop;
  made->fwd_prelim = GapPrelimEditBlockNew();
  made->rev_prelim = GapPrelimEditBlockNew();
  made->hsp_tree = Quorl_IntervalTreeInit(0, 0, 0, 0);
  if (greedy) made->greedy_mem = s_QuorlGreedyAlignMemAlloc();
  return made;
}

}  // namespace

int16_t QUORL_GapAlignStructNew(const QuorlScoringParameters* score_params,
                                const QuorlExtensionParameters* ext_params,
                                int32_t /*max_subject_length*/, QuorlScoreBlk* sbp,
                                QUORL_GapAlignStruct** gap_align) {
  if (!gap_align) return -1;
  *gap_align = nullptr;
  if (!score_params || !ext_params || !sbp) return -1;
  *gap_align = new_workspace(sbp, ext_params->gap_xdrop,
                             ext_params->options->prelim_method == kExtendGreedy ||
                                 ext_params->options->traceback_method == kExtendGreedy);
  return 0;
}

WorkspaceMaker workspaces_like(const QUORL_GapAlignStruct& gap_align) {
  return [sbp = gap_align.score_block, xdrop = gap_align.gap_x_dropoff,
          greedy = gap_align.greedy_mem != nullptr] {
    return OwnedWorkspace(new_workspace(sbp, xdrop, greedy));
  };
}

QUORL_GapAlignStruct* QUORL_GapAlignStructFree(QUORL_GapAlignStruct* gap_align) {
  if (!gap_align) return nullptr;
  GapEditScriptDelete(gap_align->edit_script);
  GapPrelimEditBlockFree(gap_align->fwd_prelim);
  GapPrelimEditBlockFree(gap_align->rev_prelim);
  s_QuorlGreedyAlignsFree(gap_align->greedy_mem);
  Quorl_IntervalTreeFree(gap_align->hsp_tree);
  delete gap_align;
  return nullptr;
}

}  // namespace quorl
