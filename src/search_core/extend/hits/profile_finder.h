// The word finder of searches against a profile database, and its way through the words.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/context_cutoffs.h"
#include "search_core/extend/hits/hit_finder.h"
#include "search_core/lookup/profile_words.h"
#include "search_core/stats/parameters.h"

namespace quorl {

// Before the stretch nothing is found.
class StretchCutoffs {
 public:
  StretchCutoffs(const QuorlUngappedCutoffs& cutoffs, int32_t begin)
      : run_up_(cutoffs),
        stretch_(cutoffs),
        limits_{cutoffs.cutoff_score, cutoffs.xdrop, cutoffs.xdrop},
        begin_(begin) {
    run_up_.cutoff_score = kNoCutoff;
  }
  const QuorlUngappedCutoffs& operator()(int32_t q) const {
    return q < begin_ ? run_up_ : stretch_;
  }
  // All profiles count as one query.
  static QueryStretch query_at(int32_t) { return {INT32_MIN, INT32_MAX}; }
  const ContextIndex::Limits& limits() const { return limits_; }
  static const int8_t* xdrops() { return nullptr; }  // they don't differ

 private:
  QuorlUngappedCutoffs run_up_, stretch_;
  ContextIndex::Limits limits_;
  int32_t begin_;
};

using ProfileHitFinder = HitFinder<ProfileRowScores, StretchCutoffs>;

// Gives all hits to many->add_words, and calls many->finish() after the last one. `Offset` is the
// type that they have, and that of diagonals.
template <class Offset, class Many>
void find_in_profiles(const QuorlSequenceBlk& query, const ProfileWords* words, Many* many) {
  ProfileWords::Lists<Offset> lists;
  // A hit is where a word ends.
  const auto begin = static_cast<Offset>(words->stretch().run_up + words->table().wordsize - 1);
  for (int32_t offset = 0; offset + words->table().wordsize <= query.length;) {
    const int32_t s = offset;
    const size_t count = words->QuorlRPSScanSubject(query, &offset, &lists);
    many->add_words(std::span<const std::span<const Offset>>(lists).first(count), s, begin);
  }
  many->finish();
}

// The same with AVX-512 instructions, for two hits. False, with nothing done, when the scores are
// out of its reach.
bool find_in_profiles_avx512(const QuorlSequenceBlk& query, ProfileWords* words,
                             ProfileHitFinder* finder);

}  // namespace quorl
