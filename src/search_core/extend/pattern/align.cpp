/*
 * Scores and aligns pairs of pattern occurrences, one in the query and one in the subject. Both
 * entry points go through align_flanks, which extends to the left and right of the occurrences and
 * leaves bounds and score in the gap workspace. The scoring pass tries each query occurrence with
 * each subject hit and saves an HSP when the pair reaches the cutoff. The traceback pass extends
 * one pair again, now with operations, and puts the alignment of the occurrences themselves
 * between the flanks. Each pair overwrites the workspace's result, so it has to be read before the
 * next one.
 */
#include "search_core/extend/pattern/align.h"

#include <algorithm>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/extend/xdrop_align.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

// Extends a pair of occurrences over the letters on both sides. The occurrences themselves do not
// score. With traceback the operations go into the workspace's blocks.
void align_flanks(const PatternOccurrence& query, const PatternOccurrence& subject,
                  bool with_traceback, QUORL_GapAlignStruct* gap_align,
                  const QuorlScoringParameters* score_params) {
  int32_t q_covered = 0;
  int32_t s_covered = 0;
  int32_t score = 0;
  // A side is extended only when both sequences have letters there. Otherwise it adds no score and
  // the bound stays at the edge of the occurrence.
  if (query.start > 0 && subject.start > 0) {
    score = Quorl_SemiGappedAlign(query.sequence, subject.sequence, query.start, subject.start,
                                  &q_covered, &s_covered, !with_traceback, gap_align->rev_prelim,
                                  gap_align, score_params, query.start, false, true, nullptr);
  }
  gap_align->query_start = query.start - q_covered;
  gap_align->subject_start = subject.start - s_covered;

  // Without this reset, a right side with no room would add the left side's counts to the stops
  // below.
  q_covered = s_covered = 0;
  if (query.end() < query.length && subject.end() < subject.length) {
    // The pointers stand on the last letter of each occurrence, while the lengths count only what
    // follows. With start 3, size 4 and length 10 the pointer is at 6 and the three letters 7 to 9
    // are left.
    score += Quorl_SemiGappedAlign(query.sequence + query.end() - 1,
                                   subject.sequence + subject.end() - 1, query.length - query.end(),
                                   subject.length - subject.end(), &q_covered, &s_covered,
                                   !with_traceback, gap_align->fwd_prelim, gap_align, score_params,
                                   query.end() - 1, false, false, nullptr);
  }
  gap_align->query_stop = query.end() + q_covered;
  gap_align->subject_stop = subject.end() + s_covered;
  gap_align->score = score;
}

// Spreads four letters a byte to one a byte; the first letter is in the highest two bits. Letter 5
// is in byte 1, shifted by 6 - 2 * 1 = 4. It lands at index 6, so the caller has to step over the
// leading sentinel.
std::vector<uint8_t> unpack(const QuorlSequenceBlk& subject) {
  // Aligners may read a letter past either end.
  std::vector<uint8_t> letters(static_cast<size_t>(subject.length) + 2, kNuclSentinel);
  for (int32_t i = 0; i < subject.length; ++i) {
    letters[static_cast<size_t>(i) + 1] = (subject.sequence[i / 4] >> (6 - 2 * (i % 4))) & 3;
  }
  return letters;
}

}  // namespace

int16_t PHIGetGappedScore(const SearchStage& stage, const QuorlSequenceBlk* subject,
                          QUORL_GapAlignStruct* gap_align, const QuorlInitHitList* init_hits,
                          Quorl_HSPList** hsp_list, QuorlGappedStats* gapped_stats) {
  const auto& [program, query, query_info, score_params, ext_params, hit_params] = stage;
  // Returns before a list is made, so *hsp_list can still be null afterwards.
  if (init_hits->hits.empty()) return 0;
  if (!*hsp_list) *hsp_list = Quorl_HSPListNew(0);
  // Declared outside the branch because letters points into it until the last pair is done.
  std::vector<uint8_t> unpacked;
  const uint8_t* letters = subject->sequence;
  if (program == kPhiQuorln) {
    unpacked = unpack(*subject);
    letters = unpacked.data() + 1;
  }

  const SPHIQueryInfo* pattern = query_info->pattern_info;
  for (int32_t i = 0; i < pattern->count; ++i) {
    const PatternOccurrence in_query{query->sequence, query_info->contexts[0].query_length,
                                     pattern->occurrences[i].offset,
                                     pattern->occurrences[i].length};
    for (const QuorlInitialHit& hit : init_hits->hits) {
      // A pattern hit holds the occurrence's first and last subject position.
      const PatternOccurrence in_subject{letters, subject->length, hit.query_offset,
                                         hit.subject_offset - hit.query_offset + 1};
      if (gapped_stats) ++gapped_stats->gapped_extensions;
      align_flanks(in_query, in_subject, false, gap_align, score_params);
      if (gap_align->score < hit_params->cutoff_min) continue;
      Quorl_HSP* hsp;
      Quorl_HSPInit(gap_align->query_start, gap_align->query_stop, gap_align->subject_start,
                    gap_align->subject_stop, in_query.start, in_subject.start, 0,
                    query_info->contexts[0].frame, subject->frame, gap_align->score, nullptr, &hsp);
      // The HSP gets only the start of the subject occurrence. Its size, and which query
      // occurrence it was paired with, have to be kept here.
      hsp->pattern_info = core_new<QuorlHSPPatternInfo>();
      *hsp->pattern_info = {i, in_subject.size};
      Quorl_HSPListSaveHSP(*hsp_list, hsp);
    }
  }
  Quorl_HSPListSortByScore(*hsp_list);
  return 0;
}

void PHIGappedAlignmentWithTraceback(const PatternOccurrence& query,
                                     const PatternOccurrence& subject,
                                     const SPHIPatternSearchBlk& pattern,
                                     const QuorlScoringParameters& score_params,
                                     QUORL_GapAlignStruct* gap_align) {
  // align_flanks leaves the block of a skipped side untouched, so operations of an earlier pair
  // would otherwise remain in it.
  GapPrelimEditBlockReset(gap_align->rev_prelim);
  GapPrelimEditBlockReset(gap_align->fwd_prelim);
  align_flanks(query, subject, true, gap_align, &score_params);
  const PatternRegion region = align_of_pattern(query, subject, pattern, gap_align->scores,
                                                {score_params.gap_open, score_params.gap_extend});
  // Must follow align_flanks, which fills rev_prelim with the left flank: the pattern's operations
  // go after those. region.score is not added, so the workspace's score stays that of the flanks.
  GapPrelimEditBlockAppend(gap_align->rev_prelim, &region.operations);
  GapEditScriptDelete(gap_align->edit_script);
  gap_align->edit_script =
      Quorl_PrelimEditBlockToGapEditScript(gap_align->rev_prelim, gap_align->fwd_prelim);
}

}  // namespace quorl
