/*
 * Finds the initial hits between one stretch of a profile database and the user's query, which
 * plays the subject. The scan hands over lists of profile positions, which are turned into offsets
 * from the start of the run-up and go to one ProfileHitFinder. With one-hit seeding each is
 * extended at once; otherwise they are gathered first, or AVX-512 code does the whole search. At
 * the end the hits are sorted and the diagonals leave this subject behind.
 */
#include "search_core/extend/hits/profile_hits.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <span>

#include "search_core/engine/instructions.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/hits/profile_finder.h"
#include "search_core/extend/hits/waiting_hits.h"
#include "search_core/lookup/profile_words.h"
#include "search_core/stats/parameters.h"

namespace quorl {
namespace {

// The cutoffs of the user's query, which is the subject here.
QuorlUngappedCutoffs cutoffs_of(const QuorlSequenceBlk& query,
                                const QuorlInitialWordParameters& word_params) {
  int32_t context = query.ordinal_id;
  if (query.frame != 0) {
    // Each query has kFrameCount contexts in a row: those of ordinal_id 2 begin at 2 *
    // kFrameCount. With frame 0 the ordinal id is itself the context.
    context = QUORL_FrameToContext(query.frame, kRpsTquorln) + kFrameCount * query.ordinal_id;
  }
  QuorlUngappedCutoffs cutoffs = word_params.context_cutoffs[context];
  // No extension goes on into the next profile: the row between them costs more.
  cutoffs.xdrop = std::min(cutoffs.xdrop, kScoreMax);
  return cutoffs;
}

// Extends each hit at once.
template <class Offset>
struct SingleHits {
  ProfileHitFinder& finder;

  void add_words(std::span<const std::span<const Offset>> words, int32_t s, Offset begin) {
    for (const std::span<const Offset> offsets : words) {
      for (const Offset offset : offsets) {
        // `offset` is where a word ends, and `begin` is the end of a word that starts with the
        // run-up. If the run-up starts at 100 and words have 3 letters, begin is 102, and a word
        // ending at 105 gets q = 3.
        const auto q = static_cast<Offset>(offset - begin);
        const QuorlWordHit hit = {static_cast<int32_t>(q), s};
        finder.add({&hit, 1});
      }
      // There is one list for each subject position, so s moves on after an empty one too.
      ++s;
    }
  }
  void finish() {}
};

template <class Offset>
void find_hits(const QuorlSequenceBlk& query, ProfileWords* words, ProfileHitFinder* finder) {
  if (!finder->diagonals.multiple_hits) {
    SingleHits<Offset> single{*finder};
    return find_in_profiles<Offset>(query, words, &single);
  }
  // The AVX-512 code may decline, but only before it has done anything, so the way below can still
  // take all words.
  if (sizeof(Offset) == sizeof(uint16_t) && usable_instructions >= Instructions::kAvx512 &&
      find_in_profiles_avx512(query, words, finder)) {
    return;
  }
  ManyHits<ProfileHitFinder, Offset> many(finder);
  find_in_profiles<Offset>(query, words, &many);
}

}  // namespace

int16_t QuorlRPSWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                           QuorlInitHitList* init_hits, QuorlUngappedStats* stats) {
  auto& words = *lookup_table<ProfileWords>(input.lookup_wrap);
  const ProfileStretch& stretch = words.stretch();
  const int32_t word_length = words.table().wordsize;
  const int32_t begin = stretch.begin - stretch.run_up;  // from where positions count
  static_assert(StretchRows::kStride == ProfileRowScores::kStride &&
                StretchRows::kMargin >= ShortRowScores::kMargin);
  const ProfileRowScores scores = {words.rows().data(), words.rows().highest()};
  // The length of the stretch stands where Extender has the query's, so extensions to the right
  // end there.
  ProfileHitFinder finder(
      {scores, subject->sequence, subject->length, stretch.length(), word_length},
      StretchCutoffs(cutoffs_of(*subject, *input.word_params), begin),
      input.extend_word->diag_table.get(), init_hits);
  finder.first_counted = begin;
  if (words.has_short_hits()) {
    find_hits<uint16_t>(*subject, &words, &finder);
  } else {
    find_hits<uint32_t>(*subject, &words, &finder);
  }

  Quorl_InitHitListSortByScore(init_hits);
  Quorl_ExtendWordExit(input.extend_word, subject->length);
  if (stats) {
    // This function runs once for each stretch, so only the one that begins at 0 may add a number
    // that covers them all.
    if (stretch.begin == 0) stats->lookup_hits += words.count_hits(*subject);  // in all stretches
    stats->extensions += finder.counts.extended;
    stats->good_extensions += static_cast<int32_t>(init_hits->hits.size());
  }
  return 0;
}

}  // namespace quorl
