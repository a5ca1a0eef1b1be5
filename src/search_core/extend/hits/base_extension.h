// Ungapped extension of nucleotides from mismatch to mismatch: the matches between them are counted
// at once, up to 32 at a time.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "search_core/extend/hits/nucleotide_hits.h"

namespace quorl {

class BaseExtender {
 public:
  // Bases set in `ambiguous` have no counterpart in the packed query.
  BaseExtender(const NucleotideExtender& pair, const PackedBases& ambiguous)
      : pair_(pair),
        ambiguous_(ambiguous),
        match_(pair.matrix[0][0]),
        mismatch_(pair.matrix[0][1]),
        is_simple_(match_ > 0 && mismatch_ < 0) {
    // Each i encodes a pair of bases: 6 is q = 1 and s = 2, which must score as a mismatch. One
    // deviating entry sends extend() to extend_exactly().
    for (int32_t i = 0; i < kBases * kBases; ++i) {
      const int32_t q = i / kBases, s = i % kBases;
      is_simple_ = is_simple_ && pair.matrix[q][s] == (q == s ? match_ : mismatch_);
    }
  }

  int32_t subject_length() const { return pair_.subject.length; }
  // Whether all matches of known bases score the same, and all mismatches.
  bool has_two_scores() const { return is_simple_; }
  int32_t match() const { return match_; }
  int32_t mismatch() const { return mismatch_; }

  // For an extension that begins there soon.
  void prefetch(int32_t s) const {
    const uint8_t* const bases = pair_.subject.bytes + s / kBasesPerByte;
    __builtin_prefetch(bases - 8);
    __builtin_prefetch(bases + 16);
  }

  // What NucleotideExtender::extend_exactly finds.
  QuorlUngappedHit extend(int32_t q, int32_t s, int32_t xdrop) const {
    if (!is_simple_) return pair_.extend_exactly(q, s, xdrop);
    // The left half begins with the bases just before q and s, the right half with q and s
    // themselves, so no pair counts twice. The smaller room of the two sequences keeps each half
    // inside both.
    const Half left = extend_half<false>(q, s, std::min(q, s), xdrop);
    const Half right = extend_half<true>(
        q, s, std::min(pair_.packed_query.length - q, pair_.subject.length - s), xdrop);
    return {q - left.length, s - left.length, left.length + right.length, left.score + right.score};
  }

 private:
  static constexpr int32_t kBases = 4;

  struct Half {
    int32_t score = 0;
    int32_t length = 0;
  };

  template <bool kToTheRight>
  Half extend_half(int32_t q, int32_t s, int32_t room, int32_t xdrop) const {
    constexpr uint64_t kOneEach = 0x5555555555555555;
    const auto bases_at = [](const PackedBases& bases, int32_t position, int32_t i) {
      return kToTheRight ? bases.from(position + i) : bases.before(position - i);
    };
    Half best;
    int32_t sum = 0;
    // Here sum is the score since the best end, not the total. With scores 1 and -3, ten matches
    // give best 10; a mismatch makes sum -3, and five more matches bring it to 2, so best becomes
    // 12 at length 16. A tie doesn't lengthen the hit.
    const auto add = [&](int32_t score, int32_t length) {
      sum += score;
      if (sum > 0) {
        best = {best.score + sum, length};
        sum = 0;
      }
    };
    for (int32_t i = 0; i < room; i += PackedBases::kAtOnce) {
      const uint64_t unknown = bases_at(ambiguous_, q, i);
      uint64_t differences =
          (bases_at(pair_.packed_query, q, i) ^ bases_at(pair_.subject, s, i)) | unknown;
      // Folds the two bits of each base into its lower one, so that a base counts as one
      // difference whichever bits differ; the mask drops what was shifted in from the neighbour.
      differences = (differences | differences >> 1) & kOneEach;
      const int32_t end = std::min(room - i, PackedBases::kAtOnce);
      for (int32_t done = 0;;) {
        // If the sixth base is the first to differ, this is 11 from the left or 10 from the right,
        // and half of either is 5 matches. Without a difference it is 64, which the minimum below
        // cuts to the end.
        const int32_t zeros =
            kToTheRight ? std::countl_zero(differences) : std::countr_zero(differences);
        const int32_t next = std::min(zeros / 2, end);
        add((next - done) * match_, i + next);
        if (next == end) break;
        done = next + 1;
        // Ambiguous bases were marked as differences, so they always arrive here and get their
        // score from the matrix.
        add(unknown == 0 ? mismatch_ : pair_score<kToTheRight>(q, s, i + next), i + done);
        // A drop of exactly xdrop still goes on. Matches can't lower the sum, so checking here is
        // enough.
        if (sum < -xdrop) return best;
        // Clears the difference just handled: the highest set bit to the right, the lowest to the
        // left.
        differences &= kToTheRight ? ~(uint64_t{1} << 63 >> zeros) : differences - 1;
      }
    }
    return best;
  }

  template <bool kToTheRight>
  int32_t pair_score(int32_t q, int32_t s, int32_t i) const {
    // Step 0 to the left is the base before q, at -1.
    if (!kToTheRight) i = -1 - i;
    return pair_.matrix[pair_.query[q + i]][pair_.subject[s + i]];
  }

  NucleotideExtender pair_;
  PackedBases ambiguous_;
  int32_t match_, mismatch_;
  bool is_simple_;  // there are no other scores for known bases
};

}  // namespace quorl
