#include "apps/qcluster/common_stretches.h"

#include <algorithm>
#include <functional>
#include <limits>

#include "search_core/stats/alphabet.h"

namespace quorl {

CommonStretches::CommonStretches(const LinkScores& scores, const ClusterParameters& wanted,
                                 std::span<const Letters> queries)
    : scores_(scores), needed_(queries.size()), bits_((1 << kBits) / 64) {
  constexpr int32_t kNoPair = -1000;  // beyond the ends of a query
  constexpr uint8_t kNoLetter = 31;
  for (auto& row : pairs_) row.fill(kNoPair);
  for (int a = 0; a < kAminoAcidCodes; ++a) {
    std::ranges::copy(scores.pairs[a], pairs_[a].begin());
    for (int i = 0; i < kTrueAminoAcids; ++i) {
      partners_[a][i] = {trueCharPositions[i], scores.pairs[a][trueCharPositions[i]]};
    }
    std::ranges::stable_sort(partners_[a], std::greater(), &Partner::score);
  }

  const double coverage = wanted.both_sides ? wanted.length_threshold : 0;
  std::vector<int32_t> sums;  // what the first letters score at best
  letters_.assign(kStep, kNoLetter);
  for (size_t i = 0; i < queries.size(); ++i) {
    if (has_others(queries[i])) continue;
    sums.assign(1, 0);
    for (const uint8_t letter : queries[i])
      sums.push_back(sums.back() + partners_[letter][0].score);
    needed_[i] = needed_stretch(sums, coverage);
    if (needed_[i] == 0) continue;
    add_query(int32_t(i), queries[i], sums);
    // With room for a word before the next one.
    letters_.resize((letters_.size() + kWord + kStep - 1) / kStep * kStep, kNoLetter);
    queries_.resize(letters_.size() / kStep, int32_t(i));
  }
  list_words();
}

bool CommonStretches::has_others(Letters letters) {
  return std::ranges::any_of(letters, [](uint8_t letter) { return kResiduePlace[letter] < 0; });
}

// Of what a stretch may lose against its best score one half loses no more than half.
void CommonStretches::add_query(int32_t query, Letters letters, std::span<const int32_t> sums) {
  const size_t begin = letters_.size();
  letters_.insert(letters_.end(), letters.begin(), letters.end());
  for (size_t i = 0; i + kWord <= letters.size(); ++i) {
    const int32_t before = i < kWord ? 0 : sums[i + kWord] - sums[i - kWord];
    const int32_t behind = i + kStretch > letters.size() ? 0 : sums[i + kStretch] - sums[i];
    const int32_t loss = std::max(before, behind) - needed_[query];
    if (loss < 0) continue;
    add_words({0, int32_t(begin + i)}, 0, sums[i + kWord] - sums[i] - loss / 2);
  }
}

// Adds the words that begin so and score enough with the query's.
void CommonStretches::add_words(const Entry& begun, size_t length, int32_t needed) {
  if (length == kWord) return words_.push_back(begun);
  const uint8_t* const letters = &letters_[size_t(begun.place)];
  int32_t rest = 0;  // what the letters behind the next one add at most
  for (size_t i = length + 1; i < kWord; ++i) rest += partners_[letters[i]][0].score;
  for (const Partner& partner : partners_[letters[length]]) {
    if (partner.score + rest < needed) return;
    add_words({begun.word << kLetterBits | partner.letter, begun.place}, length + 1,
              needed - partner.score);
  }
}

void CommonStretches::list_words() {
  for (const Entry& entry : words_) {
    const uint32_t bit = hash(entry.word);
    bits_[bit / 64] |= uint64_t{1} << bit % 64;
  }
  uint32_t count = 0;
  for (const uint64_t bits : bits_) {
    lists_before_.push_back(count);
    count += count_bits(bits);
  }
  lists_.resize(count + 2);
  for (const Entry& entry : words_) ++lists_[list_of(hash(entry.word)) + 2];
  for (size_t i = 2; i < lists_.size(); ++i) lists_[i] += lists_[i - 1];
  entries_.resize(words_.size());
  for (const Entry& entry : words_) {
    entries_[lists_[list_of(hash(entry.word)) + 1]++] = entry.place;
  }
  words_ = {};
}

bool CommonStretches::is_common(int32_t place, int32_t needed, Letters subject,
                                int32_t offset) const {
  const auto i = size_t(offset), q = size_t(place);
  const int32_t rest = needed - score_of(q, &subject[i]);
  return (i >= kWord && score_of(q - kWord, &subject[i - kWord]) >= rest) ||
         (i + kStretch <= subject.size() && score_of(q + kWord, &subject[i + kWord]) >= rest);
}

// The highest score that some stretch has in every alignment that links the query; 0 when that is
// too little to tell anything.
int32_t CommonStretches::needed_stretch(std::span<const int32_t> sums, double coverage) const {
  constexpr double kAlike = 0.7;  // of what equal letters score; less is common by chance
  int32_t equal = 0;
  for (const uint8_t letter : trueCharPositions) equal += scores_.pairs[letter][letter];
  const double least = kAlike * kStretch * equal / kTrueAminoAcids;
  const auto covered = size_t(coverage * double(sums.size() - 1));
  for (auto score = int32_t(kStretch * scores_.for_each_letter) + 1; score >= least; --score) {
    if (needs_stretch(sums, covered, score)) return score;
  }
  return 0;
}

// Follows the best alignment that covers enough of the query and has no such stretch, and tells
// whether even this one can't link it. Between two gaps it consists of whole stretches and some
// letters more.
bool CommonStretches::needs_stretch(std::span<const int32_t> sums, size_t covered,
                                    int32_t score) const {
  constexpr double kNone = std::numeric_limits<double>::lowest() / 2;
  const size_t length = sums.size() - 1;
  const double for_letter = scores_.for_each_letter;
  // What alignments have more than they need, by their end in the query.
  std::vector<double> inside(length + kStretch + 1, kNone);  // behind a whole stretch or a gap
  std::vector<double> ended(length + kStretch + 1, kNone);   // where a gap may begin
  double in_gap = kNone;                                     // that leaves out letters of the query
  for (size_t i = 0; i <= length; ++i) {
    if (i + covered <= length) inside[i] = std::max(inside[i], 0.0);
    inside[i] = std::max({inside[i], in_gap, ended[i] - scores_.gap_open - scores_.gap_extend});
    for (size_t more = 0; more < kStretch && i + more <= length; ++more) {
      ended[i + more] = std::max(ended[i + more],
                                 inside[i] + sums[i + more] - sums[i] - double(more) * for_letter);
    }
    if (i >= covered && ended[i] >= scores_.for_any) return false;
    if (i + kStretch <= length) {
      const int32_t best = std::min(sums[i + kStretch] - sums[i], score - 1);
      inside[i + kStretch] =
          std::max(inside[i + kStretch], inside[i] + best - double(kStretch) * for_letter);
    }
    in_gap = std::max(in_gap, ended[i] - scores_.gap_open) - scores_.gap_extend - for_letter;
  }
  return true;
}

}  // namespace quorl
