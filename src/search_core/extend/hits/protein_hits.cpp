/*
 * Searches protein subjects for initial hits. A scan routine fills a buffer with word hits, and a
 * HitFinder pairs them on the diagonals, extends them and keeps the good ones; where
 * find_many_hits can do the job, it replaces that loop. One generic search serves both ways of
 * scoring, and also both a whole subject and the stretches that threads share, since it takes its
 * diagonals, buffer and hit list as arguments. Each search ends by leaving the subject behind on
 * the diagonals, which are used again for the next one, and by sorting the hits.
 */
#include "search_core/extend/hits/protein_hits.h"

#include <algorithm>
#include <memory>
#include <span>

#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/hit_finder.h"
#include "search_core/extend/hits/many_hits.h"
#include "search_core/extend/hits/protein_stretches.h"
#include "search_core/lookup/compressed_words.h"
#include "search_core/lookup/protein_words.h"
#include "search_core/stats/parameters.h"

namespace quorl {
namespace {

// Leaves the subject behind.
void finish(const QuorlSequenceBlk* subject, const WordHitCounts& counts,
            QuorlExtendWord* extend_word, QuorlInitHitList* init_hits, QuorlUngappedStats* stats) {
  Quorl_ExtendWordExit(extend_word, subject->length);
  // The number of kept hits is read from the list, so the hits of all threads must be in it by
  // now.
  Quorl_UngappedStatsUpdate(stats, counts.found, counts.extended,
                            static_cast<int32_t>(init_hits->hits.size()));
  Quorl_InitHitListSortByScore(init_hits);
}

// What the word finder needs to know of either kind of table.
struct ProteinTable {
  int32_t word_length;
  ProteinScanRoutine scan;
  bool by_position;
};

// The kind must be looked at first, as it tells which type the wrapper's table has. Only the plain
// table can have scores by query position.
ProteinTable protein_table(const LookupTableWrap* lookup_wrap) {
  if (lookup_wrap->kind == eCompressedProteinTable) {
    const auto& table = *lookup_table<QuorlCompressedAaLookupTable>(lookup_wrap);
    return {table.word_length, table.scan_routine, false};
  }
  const auto& table = *lookup_table<QuorlAaLookupTable>(lookup_wrap);
  return {table.word_length, table.scan_routine, table.use_pssm};
}

}  // namespace

int16_t QuorlAaWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                          QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats) {
  const auto& [query, query_info, lookup_wrap, matrix, word_params, extend_word, buffer] = input;
  const ProteinTable table = protein_table(lookup_wrap);
  // The parameters hide the outer buffer and diagonals on purpose: threads run this at the same
  // time, each with its own.
  const auto find_with = [&](auto scores, const QuorlSequenceBlk& part, QuorlExtendWord* diagonals,
                             std::span<QuorlWordHit> buffer, QuorlInitHitList* hits) {
    const ContextCutoffs cutoffs(query_info, word_params, &diagonals->context_index);
    HitFinder finder(Extender<decltype(scores)>{scores, part.sequence, part.length, query->length,
                                                table.word_length},
                     cutoffs, diagonals->diag_table.get(), hits);
    bool done = false;
    // find_many_hits is only tried with letter scores. If it declines, `done` stays false and the
    // loop below scans from offset 0.
    if constexpr (std::is_same_v<decltype(scores), LetterScores>) {
      done = find_many_hits(lookup_wrap, &part, &finder);
    }
    // The last word starts at length - word_length: with 10 letters and words of 3, at 7. A
    // subject shorter than a word makes the bound negative and is not scanned. The scan moves
    // `offset` on, and the next round overwrites the buffer, so its hits are added before that.
    for (int32_t offset = 0; !done && offset <= part.length - table.word_length;) {
      const int32_t count = table.scan(lookup_wrap, &part, &offset, buffer.data(),
                                       static_cast<int32_t>(buffer.size()));
      finder.add(buffer.first(static_cast<size_t>(count)));
    }
    return finder.counts;
  };
  const auto find = [&](const auto&... arguments) {
    return table.by_position ? find_with(LongRowScores{matrix}, arguments...)
                             : find_with(LetterScores{matrix.first, query->sequence}, arguments...);
  };
  WordHitCounts counts;
  if (can_share_stretches(*subject, *extend_word)) {
    // Called once for each StretchFinder, which then owns what it gets.
    const auto new_diagonals = [&] {
      QuorlExtendWord* made;
      QuorlExtendWordNew(query->length, word_params, &made);
      return std::unique_ptr<QuorlExtendWord>(made);
    };
    // Each thread counts extensions in its own table; the sums are added to the one given here.
    counts = find_in_stretches({find, new_diagonals, table.word_length, buffer.size(),
                                &extend_word->diag_table->extensions},
                               *subject, extend_word->thread_count, init_hits);
  } else {
    counts = find(*subject, extend_word, buffer, init_hits);
  }
  finish(subject, counts, extend_word, init_hits, ungapped_stats);
  return 0;
}

// There is no slower way to fall back on here: after false the caller has to search the subjects
// singly, and `counts` is untouched.
bool find_hits_in_row(const WordFinderInput& input, const QuorlSequenceBlk& row,
                      QuorlInitHitList* init_hits, WordHitCounts* counts) {
  const auto& [query, query_info, lookup_wrap, matrix, word_params, extend_word, buffer] = input;
  const ProteinTable table = protein_table(lookup_wrap);
  const ContextCutoffs cutoffs(query_info, word_params, &extend_word->context_index);
  // With a larger X-drop extensions would get past a sentinel.
  if (table.by_position || cutoffs.limits().highest_xdrop > kScoreMax) return false;
  HitFinder finder(Extender<LetterScores>{{matrix.first, query->sequence},
                                          row.sequence,
                                          row.length,
                                          query->length,
                                          table.word_length},
                   cutoffs, extend_word->diag_table.get(), init_hits);
  if (!find_many_hits(lookup_wrap, &row, &finder)) return false;
  Quorl_ExtendWordExit(extend_word, row.length);
  // The whole row is sorted as one, so hits of different subjects may lie mixed in the list.
  Quorl_InitHitListSortByScore(init_hits);
  *counts = finder.counts;
  return true;
}

}  // namespace quorl
