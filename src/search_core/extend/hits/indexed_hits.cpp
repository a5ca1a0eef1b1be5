/*
 * Takes the seeds of one subject from the lookup's callback, which gets the hit list and returns
 * the word size, and extends them without gaps. Hits that lie in an earlier extension or score too
 * low are erased in place, and the rest are sorted by score.
 */
#include "search_core/extend/hits/indexed_hits.h"

#include <algorithm>
#include <unordered_map>

#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/context_cutoffs.h"
#include "search_core/extend/hits/nucleotide_hits.h"
#include "search_core/lookup/nucleotide_words.h"
#include "search_core/stats/parameters.h"

namespace quorl {

int16_t QG_IndexedWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                             QuorlInitHitList* init_hits, QuorlUngappedStats*) {
  const auto& [query, query_info, lookup_wrap, matrix, word_params, extend_word, offset_pairs] =
      input;
  const auto word_size = static_cast<int32_t>(lookup_wrap->indexed_db_callback(
      lookup_wrap->lut, subject->ordinal_id, subject->chunk_index, init_hits));
  // The list stays as the callback left it, not sorted here.
  if (!word_params->ungapped_extension) return 0;
  // With word size 0 nothing is extended or erased, but the list is still sorted.
  if (word_size != 0) {
    const PackedQuery packed_query(query);
    const NucleotideExtender extender = {query->sequence,
                                         packed_query.bases(),
                                         {subject->sequence, subject->length},
                                         matrix,
                                         word_params->packed_score_table};
    const ContextCutoffs cutoffs_of(query_info, word_params, &extend_word->context_index);
    std::unordered_map<int32_t, int32_t> covered;  // last query position extended, by diagonal
    std::erase_if(init_hits->hits, [&](QuorlInitialHit& hit) {
      const int32_t q = hit.query_offset;
      const int32_t s = hit.subject_offset;
      // -1 lies before the end of any word, so the first hit of a diagonal is always extended.
      const auto [last, is_new] = covered.try_emplace(s - q, -1);
      // With word size 28, a hit at q = 100 is dropped if its diagonal is covered up to 127, but
      // extended if only up to 126.
      if (last->second >= q + word_size - 1) return true;
      const QuorlUngappedCutoffs& cutoffs = cutoffs_of(q);
      hit.ungapped =
          extender.extend_roughly(q, s, s + word_size, cutoffs.xdrop, cutoffs_of.query_at(q));
      // The rough score only decides whether the exact extension is done, whose result then
      // replaces it.
      if (hit.ungapped->score >= cutoffs.reduced_cutoff) {
        hit.ungapped = extender.extend_exactly(q, s, cutoffs.xdrop);
      }
      // Noted even if the score is too low, so that later words inside this stretch are not
      // extended again.
      last->second = hit.ungapped->query_start + hit.ungapped->length - 1;
      return hit.ungapped->score < cutoffs.cutoff_score;
    });
  }
  Quorl_InitHitListSortByScore(init_hits);
  return 0;
}

}  // namespace quorl
