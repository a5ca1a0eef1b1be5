/*
 * Computes the final alignments for hits against a profile database. HSP lists are read from the
 * stream one at a time; for each, the profile's rows are attached to the gap workspace, rescaled
 * first for one program, and the common traceback runs on them. Lists that keep HSPs go into the
 * results, which are sorted at the end. The score block's first gapped statistics and the
 * workspace's scores are changed on the way and put back before the normal return.
 */
#include "search_core/extend/profile_traceback.h"

#include <cmath>

#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/lookup/profile_words.h"
#include "search_core/stats/profile_rescale.h"

namespace quorl {

void RPSPsiMatrixAttach(QUORL_GapAlignStruct* gap_align, ScoreRows rows) {
  // Only a view of the rows is stored, so they must stay alive until others are attached or
  // RPSPsiMatrixDetach is called.
  gap_align->scores = PairScores::of_positions(rows);
}

void RPSPsiMatrixDetach(QUORL_GapAlignStruct* gap_align) {
  // The score block converts to PairScores, which picks its position-specific matrix if it has
  // one.
  gap_align->scores = gap_align->score_block;
}

int16_t s_RPSComputeTraceback(QuorlProgramNumber program, QuorlHSPStream* stream,
                              const QuorlSeqSrc* seq_src, const QuorlSequenceBlk* query,
                              const QuorlQueryInfo* query_info, QUORL_GapAlignStruct* gap_align,
                              const QuorlScoringParameters* score_params,
                              const QuorlExtensionParameters* ext_params,
                              const QuorlHitSavingParameters* hit_params,
                              const QuorlProfileDbInfo* profile_db, Quorl_HSPResults* results,
                              QuorlInterrupt interrupt, SQuorlProgress* progress) {
  ProfileFileView profiles;
  if (!stream || !seq_src || !profile_db ||
      !read_profile_file(profile_db->profile_file, &profiles)) {
    return -1;
  }
  // Every profile has statistics of its own, which take the place of the first context's for now.
  QuorlScoreBlk* sbp = gap_align->score_block;
  // A reference: writes to it change the score block that the traceback reads. The copy below
  // serves to restore it.
  Quorl_KarlinBlk& block = sbp->kbp_gap[0];
  const Quorl_KarlinBlk first_context = block;
  // Puts the first statistics with a positive Lambda into slot 0. With Lambdas of -1, -1 and 0.27
  // the third is copied. The check comes before the copy, so a usable slot 0 is kept.
  for (const Quorl_KarlinBlk& other : sbp->kbp_gap) {
    if (block.Lambda > 0) break;
    block = other;
  }

  QuorlQueryInfo* one_info = nullptr;
  QuorlSequenceBlk* one_query = nullptr;
  QuorlSeqSrcGetSeqArg fetch{};
  fetch.encoding = Quorl_TracebackGetEncoding(program);
  fetch.traceback_fetch = true;
  int16_t status = 0;
  // Each list read belongs to this loop, and every way out of a round has to free it or pass it to
  // the results.
  for (Quorl_HSPList* list; QuorlHSPStreamRead(stream, &list) == kQuorlHSPStream_Success;) {
    if (!list) continue;
    if (interrupt && interrupt(progress)) {
      status = kStatusInterrupted;
    } else if (Quorl_GetOneQueryStructs(&one_info, &one_query, query_info, query,
                                        list->query_index) != 0) {
      status = -1;
    }
    // Leaves the loop but not the function, so the cleanup and restoring below still happen and
    // results gathered so far are kept.
    if (status != 0) {
      Quorl_HSPListFree(list);
      break;
    }
    fetch.oid = list->oid;
    QuorlSequenceBlkClean(fetch.seq);
    // A profile that is out of range or cannot be fetched costs only its own list; status stays 0.
    if (list->oid >= profiles.profile_count() || QuorlSeqSrcGetSequence(seq_src, &fetch) < 0) {
      Quorl_HSPListFree(list);
      continue;
    }

    // The rows of all profiles lie one after another. From this start on, row 0 is the first
    // position of this profile.
    const int32_t start = profiles.starts[static_cast<size_t>(list->oid)];
    const ScoreRows rows = profiles.rows.from(static_cast<size_t>(start));
    // Owns the rescaled matrix for this round only, so it has to be declared outside the branch
    // that fills it.
    std::optional<SQuorlScoreMatrix> rescaled;
    if (program == kQdomain) {
      rescaled = RPSRescalePssm(score_params->scale_factor, one_query->length, one_query->sequence,
                                fetch.seq->length, rows, *sbp);
      if (!rescaled) {
        QuorlSeqSrcReleaseSequence(seq_src, &fetch);
        Quorl_HSPListFree(list);
        continue;
      }
      // logK is stored separately and must change along with K. A profile's 0.05 becomes 0.06
      // here.
      block.K = 1.2 * profile_db->karlin_k[static_cast<size_t>(list->oid)];
      block.logK = std::log(block.K);
    }
    RPSPsiMatrixAttach(gap_align, rescaled ? ScoreRows(*rescaled) : rows);
    Quorl_TracebackFromHSPList(program, list, fetch.seq, one_query, one_info, gap_align, sbp,
                               score_params, ext_params->options, hit_params, nullptr, nullptr);
    QuorlSeqSrcReleaseSequence(seq_src, &fetch);
    if (list->hsp_count > 0) {
      Quorl_HSPResultsInsertHSPList(results, list, hit_params->options->hit_list_size);
    } else {
      Quorl_HSPListFree(list);
    }
  }
  QuorlHSPStreamTBackClose(stream, results);
  QuorlSequenceBlkFree(fetch.seq);
  QuorlSequenceBlkFree(one_query);
  QuorlQueryInfoFree(one_info);
  Quorl_HSPResultsSortByEvalue(results);
  // Needed before returning, as the workspace may still refer to a rescaled matrix that went away
  // with the last round.
  RPSPsiMatrixDetach(gap_align);
  block = first_context;
  return status;
}

}  // namespace quorl
