#include "apps/qcluster/common_stretches.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <string_view>
#include <unordered_set>

namespace quorl {

StretchScores::StretchScores(const LinkScores& links) : links(links) {
  constexpr int32_t kNever = -1000;
  for (int a = 0; a < kAminoAcidCodes; ++a) {
    pairs[a].fill(kNever);
    for (uint8_t b = 0; b < kAminoAcidCodes; ++b) {
      if (is_one_of_two(b)) continue;
      int32_t& score = pairs[a][stretch_letter(b)];
      score = std::max(score, links.pairs[a][b]);
    }
    for (uint32_t b = 0; b < kStretchLetters; ++b) partners[a][b] = {b, pairs[a][b]};
    std::ranges::stable_sort(partners[a], std::greater(), &Partner::score);
  }
}

QueryStretches::QueryStretches(const StretchScores& scores, std::span<const uint8_t> query,
                               double covered)
    : scores_(scores), letters_(query.size() + 2 * kMostLetters), sums_(1) {
  std::ranges::copy(query, letters_.begin() + kMostLetters);
  for (const uint8_t letter : query) {
    sums_.push_back(sums_.back() + scores.partners[letter][0].score);
  }
  // Short words occur often by chance, but short queries need them: gaps and ends break the
  // alignment into pieces, and too few of these have room for a long stretch.
  word_length_ = kMostLetters;
  while (!set_strictness(static_cast<size_t>(covered * double(query.size())))) {
    if (--word_length_ >= kFewestLetters) continue;
    word_length_ = 0;
    return;
  }
  add_words();
}

// As strict as can be: false when even the least strict stretches are not needed.
bool QueryStretches::set_strictness(size_t covered) {
  const size_t stretch = 2 * word_length_;
  losses_.assign(sums_.size() / word_length_ + 1, -1);
  for (size_t i = 0; i + stretch < sums_.size(); i += word_length_) {
    const auto letters = std::span(letters_).subspan(i + kMostLetters, stretch);
    const bool is_known =
        std::ranges::all_of(letters, [](uint8_t a) { return kResiduePlace[a] >= 0; });
    if (is_known) losses_[i / word_length_] = best(i, stretch) / 4;
  }
  strictness_ = 0;
  if (!needs_stretch(covered)) return false;
  for (int32_t step = 16; step > 0; step /= 2) {
    strictness_ += step;
    if (!needs_stretch(covered)) strictness_ -= step;
  }
  return true;
}

// Follows the best alignment that covers enough of the query and has no such stretch, and tells
// whether even this one can't link it. Between two gaps it has some letters, whole stretches and
// some letters more.
bool QueryStretches::needs_stretch(size_t covered) const {
  constexpr double kNone = std::numeric_limits<double>::lowest() / 2;
  const LinkScores& links = scores_.links;
  const size_t length = sums_.size() - 1, word = word_length_, stretch = 2 * word;
  // What alignments have more than they need, by their end in the query.
  std::vector<double> whole(length + 1, kNone);  // behind a whole stretch
  std::vector<double> ended(length + 1, kNone);  // where a gap may begin
  double in_gap = kNone;                         // that leaves out letters of the query
  const auto go_on = [&](size_t i, double more, size_t to_next_word) {
    const auto with = [&](size_t letters) {
      return more + best(i, letters) - double(letters) * links.for_each_letter;
    };
    const size_t next = to_next_word + stretch;
    for (size_t n = 0; n < next && i + n <= length; ++n)
      ended[i + n] = std::max(ended[i + n], with(n));
    if (i + next > length) return;
    const int32_t lost = std::max(loss(i + to_next_word) + 1, 0);
    whole[i + next] = std::max(whole[i + next], with(next) - lost);
  };
  for (size_t i = 0; i <= length; ++i) {
    if (whole[i] > kNone) go_on(i, whole[i], 0);
    const double begun = i + covered <= length ? 0 : kNone;
    const double behind_gap = std::max(in_gap, ended[i] - links.gap_open - links.gap_extend);
    go_on(i, std::max(begun, behind_gap), (word - i % word) % word);
    if (i >= covered && ended[i] >= links.for_any) return false;
    in_gap = std::max(in_gap, ended[i] - links.gap_open) - links.gap_extend - links.for_each_letter;
  }
  return true;
}

// When a stretch loses little enough, its first word loses half of that at most, or the second one
// less than half.
void QueryStretches::add_words() {
  const int32_t count = static_cast<int32_t>(sums_.size()) - 1, n = word_length_;
  least_.assign(count + 1, std::numeric_limits<int32_t>::max());
  for (int32_t i = 0; i + 2 * n <= count; i += n) {
    if (loss(i) >= 0) least_[i + n] = best(i, 2 * n) - loss(i);
  }
  // Both stretches of each word. Where a repeat has the same ones again, it would find the same.
  std::unordered_set<std::string_view> seen;
  for (int32_t i = 0; i + n <= count; i += n) {
    const int32_t as_first = i + 2 * n <= count ? loss(i) : -1;
    const int32_t as_second = i >= n ? loss(i - n) - 1 : -1;
    const int32_t most = std::max(as_first, as_second);
    if (most < 0) continue;
    const auto* const around = reinterpret_cast<const char*>(&letters_[i + kMostLetters - n]);
    if (!seen.emplace(around, 3 * n).second) continue;
    add_words({0, i, best(i, n)}, 0, most / 2);
  }
}

// Adds the words that begin so and lose no more than that.
void QueryStretches::add_words(const Word& begun, int length, int32_t loss) {
  if (length == word_length_) {
    words_.push_back(begun);
    words_.back().number *= words_that_begin_with(length);
    return;
  }
  const auto& partners = scores_.partners[letters_[begun.place + length + kMostLetters]];
  for (const auto& [letter, score] : partners) {
    const int32_t lost = partners[0].score - score;
    if (lost > loss) return;
    add_words({begun.number * kStretchLetters + letter, begun.place, begun.score - lost},
              length + 1, loss - lost);
  }
}

}  // namespace quorl
