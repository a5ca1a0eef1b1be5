/*
 * Finds ungapped hits between the user's query and one stretch of the profiles. The roles are
 * swapped: the profiles take the place of the query, and the user's sequence is scanned as the
 * subject. The scan yields lists of profile positions for each subject position, and the finder
 * extends them, singly or through a collector when several hits are needed. Positions count from
 * the start of a run-up before the stretch, where words are followed but nothing is reported.
 */
#include "search_core/extend/profile_hits.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <span>

#include "search_core/engine/messages.h"
#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/hit_finder.h"
#include "search_core/extend/waiting_hits.h"
#include "search_core/lookup/profile_words.h"

namespace quorl {
namespace {

// The cutoffs of the user's query, which is the subject here.
QuorlUngappedCutoffs cutoffs_of(const QuorlSequenceBlk& query,
                                const QuorlInitialWordParameters& word_params) {
  int32_t context = query.ordinal_id;
  // A translated query has kFrameCount contexts, so those of ordinal_id 2 begin at 2 *
  // kFrameCount. Without a frame there is one context a query.
  if (query.frame != 0) {
    context = QUORL_FrameToContext(query.frame, kRpsTquorln) + kFrameCount * query.ordinal_id;
  }
  // A copy, so that lowering the X-drop leaves the shared parameters as they were.
  QuorlUngappedCutoffs cutoffs = word_params.context_cutoffs[context];
  // No extension goes on into the next profile: the row between them costs more.
  cutoffs.xdrop = std::min(cutoffs.xdrop, kScoreMax);
  return cutoffs;
}

// Before the stretch nothing is found.
class StretchCutoffs {
 public:
  StretchCutoffs(const QuorlUngappedCutoffs& cutoffs, int32_t begin)
      : run_up_(cutoffs), stretch_(cutoffs), begin_(begin) {
    run_up_.cutoff_score = kNoCutoff;
  }
  const QuorlUngappedCutoffs& operator()(int32_t q) const {
    return q < begin_ ? run_up_ : stretch_;
  }

 private:
  QuorlUngappedCutoffs run_up_, stretch_;
  int32_t begin_;
};

// `Offset` is a type for positions in the stretch and for diagonals.
template <class Offset, class Finder>
void find_in_profiles(const QuorlSequenceBlk& query, ProfileWords* words, Finder* finder) {
  ManyHits<Finder, Offset> many(finder);
  ProfileWords::Lists<Offset> lists;
  // The scan itself moves offset on, which is why the loop has no step. The last word starts at
  // query.length - wordsize.
  for (int32_t offset = 0; offset + words->table().wordsize <= query.length;) {
    // Kept from before the scan: list i holds the profile positions for the word at s + i.
    const int32_t s = offset;
    const size_t count = words->QuorlRPSScanSubject(query, &offset, &lists);
    if (finder->diagonals.multiple_hits) {
      many.add_words(std::span(lists).first(count), s);
      continue;
    }
    for (size_t i = 0; i < count; ++i) {
      for (const Offset q : lists[i]) {
        const QuorlWordHit hit = {static_cast<int32_t>(q), s + static_cast<int32_t>(i)};
        finder->add({&hit, 1});
      }
    }
  }
  many.finish();
}

}  // namespace

int16_t QuorlRPSWordFinder(const QuorlSequenceBlk* subject, const QuorlSequenceBlk*,
                           const QuorlQueryInfo*, const LookupTableWrap* lookup_wrap, ScoreRows,
                           const QuorlInitialWordParameters* word_params,
                           QuorlExtendWord* extend_word, QuorlWordHit*, int32_t,
                           QuorlInitHitList* init_hits, QuorlUngappedStats* stats) {
  auto& words = *lookup_table<ProfileWords>(lookup_wrap);
  const ProfileStretch& stretch = words.stretch();
  const int32_t word_length = words.table().wordsize;
  // With a stretch that begins at 1000 and a run-up from 960 this is 40, and positions below 40
  // get the run-up's cutoffs.
  const int32_t begin = stretch.begin - stretch.run_up;  // from where positions count
  HitFinder finder(Extender<ShortRowScores>{ShortRowScores{words.rows().data()}, subject->sequence,
                                            subject->length, stretch.length(), word_length},
                   StretchCutoffs(cutoffs_of(*subject, *word_params), begin),
                   extend_word->diag_table.get(), init_hits);
  finder.first_counted = begin;
  // The narrow type is enough while the highest diagonal, length - 1, fits: a length of 65536
  // still does, 65537 needs the wide one.
  if (finder.diagonals.length - 1 <= std::numeric_limits<uint16_t>::max()) {
    find_in_profiles<uint16_t>(*subject, &words, &finder);
  } else {
    find_in_profiles<uint32_t>(*subject, &words, &finder);
  }

  Quorl_InitHitListSortByScore(init_hits);
  Quorl_ExtendWordExit(extend_word, subject->length);
  if (stats) {
    // count_hits covers the whole database at once, so adding it for each stretch would count the
    // same hits repeatedly.
    if (stretch.begin == 0) stats->lookup_hits += words.count_hits(*subject);  // in all stretches
    stats->extensions += finder.counts.extended;
    // Takes the size of the whole list, which therefore has to come in empty for the count to be
    // that of this call.
    stats->good_extensions += static_cast<int32_t>(init_hits->hits.size());
  }
  return 0;
}

}  // namespace quorl
