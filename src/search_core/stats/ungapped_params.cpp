/*
 * Computes ungapped parameters for the query contexts from the matrix and each context's own
 * letters. The ideal block comes first, since it limits the results of some translated searches.
 * Contexts are then computed in parts that threads can share, with kbp_psi taking the results. A
 * second pass, in one thread and in order, invalidates contexts that failed, writes the messages
 * and fills kbp_std. At the end kbp becomes a view on one of the two sets.
 */
#include "search_core/stats/ungapped_params.h"

#include <algorithm>

#include "runtime/threads/workers.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

constexpr char kNoParameters[] =
    "Could not calculate ungapped Karlin-Morvith parameters due to an invalid query sequence or "
    "its translation. Please verify the query sequence(s) and/or filtering options";

// The parameters of the matrix for letters drawn from `rows` against standard ones; a failed block
// when it has none.
Quorl_KarlinBlk ungapped_parameters(const QuorlScoreBlk& block, const Quorl_ResFreq& rows,
                                    Quorl_ScoreFreq* scores) {
  Quorl_KarlinBlk kbp;
  // Both callers make the distribution from this block's min_score and max_score, the range that
  // the calculation asks for.
  QuorlScoreFreqCalc(block, scores, rows, Quorl_ResFreqStdComp(block.alphabet_code));
  Quorl_KarlinBlkUngappedCalc(&kbp, scores->observed());
  return kbp;
}

}  // namespace

int16_t Quorl_ScoreBlkKbpIdealCalc(QuorlScoreBlk* block) {
  if (!block) return 1;
  // The matrix and its lowest and highest score must be set before this, as they determine the
  // range.
  Quorl_ScoreFreq scores = Quorl_ScoreFreqNew(block->min_score, block->max_score);
  block->kbp_ideal =
      ungapped_parameters(*block, Quorl_ResFreqStdComp(block->alphabet_code), &scores);
  return 0;
}

int16_t Quorl_ScoreBlkKbpUngappedCalc(QuorlProgramNumber program, QuorlScoreBlk* block,
                                      const uint8_t* query, QuorlQueryInfo* query_info,
                                      Quorl_Message** messages) {
  const int16_t status = Quorl_ScoreBlkKbpIdealCalc(block);
  if (status != 0) return status;
  const Quorl_KarlinBlk& ideal = *block->kbp_ideal;
  // A translated reading frame without a gene is no better than chance: it must not look more
  // significant than a real protein would.
  const bool limit_to_ideal =
      ideal.Lambda > 0 && (program == kQuorlx || program == kTquorlx || program == kRpsTquorln);

  // Threads without other work help with many contexts.
  constexpr int32_t kPart = 256;
  const int32_t first = query_info->first_context;
  // last_context is included: contexts 0 to 599 give 599 / 256 + 1 = 3 parts, the last of them
  // with 88 contexts.
  const int32_t parts = (query_info->last_context - first) / kPart + 1;
  share_work(parts == 1 ? 1 : idle_workers(), static_cast<size_t>(parts), [&](size_t part) {
    // Each part needs its own distribution, because every context overwrites it.
    Quorl_ScoreFreq scores = Quorl_ScoreFreqNew(block->min_score, block->max_score);
    const int32_t begin = first + static_cast<int32_t>(part) * kPart;
    for (int32_t c = begin; c <= std::min(begin + kPart - 1, query_info->last_context); ++c) {
      const QuorlContextInfo& context = query_info->contexts[c];
      if (!context.valid) continue;
      const Quorl_ResFreq composition =
          Quorl_ResFreqString(*block, query + context.query_offset, context.query_length);
      // No lock is needed: the parts don't overlap, and each writes only the elements of its own
      // contexts.
      block->kbp_psi[c] = ungapped_parameters(*block, composition, &scores);
    }
  });

  bool any_valid = false;
  for (int32_t c = first; c <= query_info->last_context; ++c) {
    QuorlContextInfo& context = query_info->contexts[c];
    if (!context.valid) continue;
    const Quorl_KarlinBlk kbp = block->kbp_psi[c];
    // A negative Lambda marks a failure. The block is zeroed, so that it counts as one without
    // statistics.
    if (kbp.Lambda < 0) {
      block->kbp_psi[c] = {};
      context.valid = false;
      // Single frames of a translated query fail silently; there is one message below if all of
      // them do.
      if (!Quorl_QueryIsTranslated(program)) {
        Quorl_MessageWrite(messages, kMessageWarning, c, kNoParameters);
        if (messages) messages = &(*messages)->next;  // thousands of reads may be at fault
      }
      continue;
    }
    // A larger Lambda makes the same score more significant. With an ideal of 0.32, a frame with
    // 0.35 gets the ideal block, and one with 0.30 keeps its own. kbp_psi keeps the unlimited
    // values.
    block->kbp_std[c] = limit_to_ideal && kbp.Lambda >= ideal.Lambda ? ideal : kbp;
    any_valid = true;
  }
  if (!any_valid && Quorl_QueryIsTranslated(program)) {
    Quorl_MessageWrite(messages, kMessageWarning, -1, kNoParameters);
  }
  // A view, not a copy: it holds only as long as the vector behind it is not resized.
  block->kbp = Quorl_QueryIsPssm(program) ? block->kbp_psi : block->kbp_std;
  return any_valid ? 0 : 1;
}

}  // namespace quorl
