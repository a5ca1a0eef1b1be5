/*
 * Turns the text of a pattern into bit masks that a matcher can step through letter by letter. The
 * text first becomes a list of entries: a set of allowed codes, or -k for a gap of up to k extra
 * letters. Gaps are then written out as alternatives. The result is one word if these take at most
 * 30 positions, several 64-bit words if they take more and sequences are not packed, and otherwise
 * a series of words with spacings. compile_pattern runs these steps in order and leaves its output
 * untouched on a fault.
 */
#include "search_core/pattern/compile.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <optional>
#include <string>

namespace quorl {

namespace {

// The sign alone tells a gap from a set of codes, so a set must never use bit 31.
bool is_variable(int32_t position) { return position < 0; }

// The number that a text begins with. One that no pattern has room for stays such a one.
int32_t position_count(const char* text, char** rest = nullptr) {
  // Negative numbers and text without digits give 0. The upper bound of 660 is more than add()
  // accepts, and it keeps the difference of two counts from overflowing.
  return static_cast<int32_t>(
      std::clamp(std::strtol(text, rest, 10), 0L, 2L * kMaxPatternPositions));
}

// Reads the text of a pattern into positions.
class PatternReader {
 public:
  PatternReader(std::string_view text, const PatternLanguage& language)
      : text_(text), language_(language), wildcard_((1 << language.code_count) - 1) {}

  // Each element leaves at_ on its own last character and the loop steps past it. A line end or
  // null character ends the pattern even if more text follows.
  PatternFault read() {
    for (at_ = 0; at_ < text_.size(); ++at_) {
      const char letter = text_[at_];
      if (letter == '\0' || letter == '\r' || letter == '\n') break;
      if (std::string_view(" -.<>").find(letter) != std::string_view::npos) continue;
      const PatternFault fault = read_element(letter);
      if (fault != PatternFault::kNone) return fault;
    }
    return PatternFault::kNone;
  }

  std::vector<int32_t> positions;
  // The product of the chances of all positions, times k for a gap of up to k letters. It can
  // exceed 1 here; compile_pattern caps it.
  double probability = 1;
  int32_t min_match_length = 0;
  int32_t wildcard_product = 1;

 private:
  PatternFault read_element(char letter) {
    switch (letter) {
      case 'X':
      case 'x':
        // An x does not touch the previous set, so the letters on both sides of it are still
        // compared with each other.
        return next_is_range() ? read_range() : read_repeats(wildcard_, 1);
      case 'U':
        // Sets one bit above the wildcard: with 4 codes, x is 15 and U is 31. The words read only
        // the bits below code_count, so U matches the same codes, but it does not count as a
        // wildcard when gaps are trimmed or joined.
        return read_repeats(2 * wildcard_ + 1, 1);
      case '[':
      case '{': {
        const std::optional<int32_t> letters = read_bracket(letter);
        if (!letters) return PatternFault::kBadBracket;
        const bool excluded = letter == '{';
        // The mask keeps out codes that an x does not allow either. The chance comes from the
        // letters left out: if they sum to 0.05, the position counts 0.95.
        const int32_t set = excluded ? wildcard_ & ~*letters : *letters;
        restart_product(set);
        return read_repeats(set, excluded ? 1 - probability_of(*letters) : probability_of(set));
      }
      default: {
        // A character without codes in the table gives an empty set, a position that nothing
        // matches.
        const int32_t set = letter_set(letter);
        restart_product(set);
        return read_repeats(set, probability_of(set));
      }
    }
  }

  int32_t letter_set(char letter) const {
    return language_.letter_sets[static_cast<uint8_t>(letter)];
  }

  double probability_of(int32_t set) const {
    double sum = 0;
    for (int code = 0; code < kAminoAcidCodes; ++code) {
      if (set >> code & 1) sum += language_.probabilities[static_cast<size_t>(code)];
    }
    return sum;
  }

  // Starts with at_ on the opening bracket and leaves it on the closing one. Square brackets
  // accept only capitals; braces take any character and add the codes that the table has for it.
  std::optional<int32_t> read_bracket(char begin) {
    const char end = begin == '[' ? ']' : '}';
    int32_t set = 0;
    while (++at_ < text_.size() && text_[at_] != end) {
      const bool is_letter = text_[at_] >= 'A' && text_[at_] <= 'Z';
      if (begin == '[' && !is_letter) return std::nullopt;
      set |= letter_set(text_[at_]);
    }
    if (at_ == text_.size()) return std::nullopt;
    return set;
  }

  // Whether "(a,b)" follows, rather than "(n)" or nothing.
  bool next_is_range() const {
    // The first comma or closing bracket decides: x(2,5) meets the comma first and x(3) the
    // bracket, so a comma in a later element does not count.
    if (at_ + 1 >= text_.size() || text_[at_ + 1] != '(') return false;
    const size_t stop = text_.find_first_of(",)", at_);
    return stop != std::string_view::npos && text_[stop] == ',';
  }

  // For x(2,5) this adds two wildcards and then -3. The probability is multiplied by 3, and the
  // running product by 4 for the gap lengths 0 to 3.
  PatternFault read_range() {
    const size_t end = text_.find(')', at_);
    if (end == std::string_view::npos) return PatternFault::kBadBracket;
    const std::string range(text_.substr(at_ + 2, end - at_ - 2));
    at_ = end;
    char* rest;
    const int32_t fewest = position_count(range.c_str(), &rest);
    // The upper number counts as 0 when it is absent. Then, as for x(5,2), extra is not positive
    // and only the fixed wildcards remain.
    const int32_t most = rest != range.c_str() && *rest == ',' ? position_count(rest + 1) : 0;
    if (!add(wildcard_, fewest)) return PatternFault::kRangeTooLong;
    const int32_t extra = std::min(most - fewest, kMaxPatternPositions);
    if (extra > 0) {
      positions.push_back(-extra);
      probability *= extra;
      // The cap keeps the next multiplication, by at most 331, within 32 bits.
      running_product_ = std::min(running_product_ * (extra + 1), 1000000);
      wildcard_product = std::max(wildcard_product, running_product_);
    }
    return PatternFault::kNone;
  }

  // An element stands for as many positions as the number in brackets after it says.
  PatternFault read_repeats(int32_t set, double chance) {
    int32_t count = 1;
    if (at_ + 1 < text_.size() && text_[at_ + 1] == '(') {
      const size_t end = text_.find(')', at_);
      if (end == std::string_view::npos) return PatternFault::kBadBracket;
      // A count of 0 adds no position and leaves the probability alone.
      count = position_count(std::string(text_.substr(at_ + 2, end - at_ - 2)).c_str());
      at_ = end;
    }
    if (!add(set, count)) return PatternFault::kTooLong;
    for (int32_t i = 0; i < count; ++i) probability *= chance;
    return PatternFault::kNone;
  }

  bool add(int32_t set, int32_t count) {
    // Tested before the insertion, so a refused element leaves the list as it was. Gaps take an
    // entry of this room too, though they add nothing to min_match_length.
    if (count >= kMaxPatternPositions - static_cast<int32_t>(positions.size())) return false;
    positions.insert(positions.end(), static_cast<size_t>(count), set);
    min_match_length += count;
    return true;
  }

  // Gaps multiply only while each letter set shares a code with the one before.
  // A-x(0,2)-A-x(0,2)-A reaches 3 and then 9; with C in the middle the product starts again at 1
  // and the largest value stays 3.
  void restart_product(int32_t set) {
    if (!(set & previous_set_)) running_product_ = 1;
    previous_set_ = set;
  }

  std::string_view text_;
  const PatternLanguage& language_;
  const int32_t wildcard_;
  size_t at_ = 0;
  int32_t previous_set_ = 0;
  int32_t running_product_ = 1;
};

// Variable wildcards at the end say nothing.
void trim_last_gap(std::vector<int32_t>& positions) {
  while (!positions.empty() && is_variable(positions.back())) positions.pop_back();
}

// Nor do those at the start, or after wildcards at the start.
void trim_first_gap(std::vector<int32_t>& positions, int32_t wildcard) {
  // For x, x, -3, A this finds the -3 and leaves x, x, A. If a letter set comes first, the erased
  // range is empty.
  const auto first = std::find_if(positions.begin(), positions.end(),
                                  [wildcard](int32_t set) { return set != wildcard; });
  positions.erase(first, std::find_if_not(first, positions.end(), is_variable));
}

// Writes the pattern out without variable wildcards, an alternative for every length that they can
// have.
class Expansion {
 public:
  Expansion(int32_t wildcard, size_t limit) : wildcard_(wildcard), limit_(limit) {}

  // False when the alternatives take too many positions.
  bool add(const std::vector<int32_t>& pattern) {
    // Resolves the first gap and leaves the others to the recursion. A, -2, C gives AxC, AC and
    // AxxC: 9 positions with ends at 2, 4 and 8.
    const auto variable = std::find_if(pattern.begin(), pattern.end(), is_variable);
    if (variable == pattern.end()) {
      positions.insert(positions.end(), pattern.begin(), pattern.end());
      ends.push_back(positions.size() - 1);
      // Checked after writing, so the list passes the limit by at most one alternative before the
      // recursion stops. After false it is incomplete.
      return positions.size() <= limit_;
    }
    // One wildcard goes first, then none, then more.
    for (int32_t i = 0; i <= -*variable; ++i) {
      // The order decides ties: when several alternatives end at the same letter, the matchers
      // report the one written first.
      const auto wildcards = static_cast<size_t>(i == 0 ? 1 : i == 1 ? 0 : i);
      std::vector<int32_t> alternative(pattern.begin(), variable);
      alternative.insert(alternative.end(), wildcards, wildcard_);
      alternative.insert(alternative.end(), variable + 1, pattern.end());
      if (!add(alternative)) return false;
    }
    return true;
  }

  std::vector<int32_t> positions;
  std::vector<size_t> ends;  // last position of each alternative

 private:
  int32_t wildcard_;
  size_t limit_;
};

// Steps through four bases at once. The positions reached after k of them either continue from
// those before the byte or begin within it.
std::vector<PatternWord::BaseStep> make_base_steps(const PatternWord& word) {
  std::vector<PatternWord::BaseStep> steps(256);
  // An alternative starts at position 0 or right after the end of another. Positions stop at bit
  // 29, so this shift stays clear of bit 31, which kAlways takes.
  const uint32_t starts = (word.final_mask << 1) | 1;
  for (size_t byte = 0; byte < steps.size(); ++byte) {
    uint32_t passed = ~0u;
    uint32_t begun = 0;
    uint32_t ending = 0;
    for (int k = 1; k <= 4; ++k) {
      // The first base lies in the two highest bits, so k = 1 shifts by 6 and k = 4 by 0.
      const uint32_t allowed = word.letter_positions[(byte >> (8 - 2 * k)) & 3];
      passed = (passed << 1) & allowed;
      begun = ((begun << 1) | starts) & allowed;
      // An end at position p after k bases was reached from p - k before the byte. An end at 5
      // with k = 2 sets bit 3.
      ending |= (passed & word.final_mask) >> k;
      if (begun & word.final_mask) ending |= PatternWord::kAlways;
    }
    steps[byte] = {passed, begun, ending};
  }
  return steps;
}

// Turns positions into what the matchers use.
class WordMaker {
 public:
  explicit WordMaker(const PatternLanguage& language) : language_(language) {}

  PatternWord word(const int32_t* positions, size_t count, uint32_t final_mask) const {
    PatternWord word{};
    word.final_mask = final_mask;
    for (size_t code = 0; code < code_count(); ++code) {
      for (size_t p = 0; p < count; ++p) {
        // Turns the table round: bit c of position p becomes bit p of code c. Codes from
        // code_count up keep 0 and so clear a matcher's state.
        word.letter_positions[code] |= static_cast<uint32_t>(positions[p] >> code & 1) << p;
      }
    }
    if (language_.packed_bases) word.base_steps = make_base_steps(word);
    return word;
  }

  std::unique_ptr<PatternWord> one_word(const Expansion& expansion) const {
    uint32_t final_mask = 0;
    for (const size_t end : expansion.ends) final_mask |= 1u << end;
    return std::make_unique<PatternWord>(
        word(expansion.positions.data(), expansion.positions.size(), final_mask));
  }

  std::unique_ptr<PatternMultiWord> multi_word(const Expansion& expansion,
                                               const std::vector<int32_t>& unexpanded) const {
    constexpr size_t kBits = PatternMultiWord::kWordBits;
    auto pattern = std::make_unique<PatternMultiWord>();
    const size_t length = expansion.positions.size();
    // Rounds up, so 65 positions take 2 words. The arrays hold 6 words, so max_expansion must not
    // exceed 384.
    pattern->word_count = (length + kBits - 1) / kBits;
    size_t begin = 0;
    for (const size_t end : expansion.ends) {
      pattern->final_masks[end / kBits] |= uint64_t{1} << (end % kBits);
      pattern->longest_match =
          std::max(pattern->longest_match, static_cast<int32_t>(end + 1 - begin));
      begin = end + 1;
    }
    for (size_t code = 0; code < code_count(); ++code) {
      for (size_t p = 0; p < length; ++p) {
        const auto allowed = static_cast<uint64_t>(expansion.positions[p] >> code & 1);
        pattern->letter_positions[code][p / kBits] |= allowed << (p % kBits);
      }
    }
    // Uses the list with its gaps, because a part between gaps belongs to all alternatives, while
    // a piece of the expansion may belong to just one.
    const std::unique_ptr<PatternWordSeries> series = word_series(unexpanded);
    pattern->rarest_word = series->parts[series->most_specific].word;
    return pattern;
  }

  // Cuts the pattern at its variable wildcards, and where a word is full.
  std::unique_ptr<PatternWordSeries> word_series(const std::vector<int32_t>& positions) const {
    auto series = std::make_unique<PatternWordSeries>();
    double rarest = 1;
    for (auto begin = positions.begin(); begin != positions.end();) {
      if (is_variable(*begin)) {
        // The entry is negative, so subtracting it widens the spacing, and gaps in a row add up. A
        // gap before the first word is dropped.
        if (!series->parts.empty()) series->parts.back().spacing -= *begin;
        ++begin;
        continue;
      }
      // A run of 45 positions becomes words of 30 and 15 with spacing 0, so the second must follow
      // at once.
      const auto longest = begin + std::min<ptrdiff_t>(kPatternWordBits, positions.end() - begin);
      const auto end = std::find_if(begin, longest, is_variable);
      const auto count = static_cast<size_t>(end - begin);
      double chance = 1;
      for (auto set = begin; set != end; ++set) {
        // Codes count as equally likely here: with 4 codes, a set of two gives 0.5. The smallest
        // product wins, and the earlier word on a tie.
        chance *= std::popcount(static_cast<uint32_t>(*set)) / static_cast<double>(code_count());
      }
      if (chance < rarest) {
        rarest = chance;
        series->most_specific = series->parts.size();
      }
      series->parts.push_back(
          {word(&*begin, count, 1u << (count - 1)), static_cast<int32_t>(count), 0});
      begin = end;
    }
    return series;
  }

 private:
  size_t code_count() const { return static_cast<size_t>(language_.code_count); }

  const PatternLanguage& language_;
};

}  // namespace

// With gaps_reach_forward any x qualifies. Without it, the run of x must lead up to a gap: both x
// in x, x, -3 do, but the x in -3, x, A does not.
bool CompiledPattern::joins_gap(size_t position) const {
  if (!is_wildcard(position)) return false;
  if (gaps_reach_forward) return true;
  while (position < positions.size() && is_wildcard(position)) ++position;
  return position < positions.size() && is_variable(positions[position]);
}

PatternFault compile_pattern(std::string_view text, const PatternLanguage& language,
                             CompiledPattern& pattern) {
  PatternReader reader(text, language);
  const PatternFault fault = reader.read();
  if (fault != PatternFault::kNone) return fault;
  const int32_t wildcard = (1 << language.code_count) - 1;
  // Trimming leaves min_match_length right, since gaps were not counted in it. A pattern of gaps
  // alone, such as x(0,3), becomes empty.
  trim_last_gap(reader.positions);
  if (!language.leading_gaps_count) trim_first_gap(reader.positions, wildcard);
  if (reader.positions.empty()) return PatternFault::kNoLetters;

  // All faults have returned by now. The reset also drops an old matcher, which matters because
  // FindPatternHits goes by the pointer that is set.
  pattern = {};
  pattern.probability = std::min(reader.probability, 1.0);
  pattern.min_match_length = reader.min_match_length;
  pattern.wildcard_product = reader.wildcard_product;
  pattern.wildcard = wildcard;
  pattern.gaps_reach_forward = language.gaps_reach_forward;

  const WordMaker make(language);
  Expansion expansion(wildcard, language.max_expansion);
  const bool expanded = expansion.add(reader.positions);
  if (expanded && expansion.positions.size() <= kPatternWordBits) {
    pattern.kind = kPatternOneWord;
    pattern.one_word = make.one_word(expansion);
    // The list may be moved only after the matcher has been built from it; the other branches keep
    // the same order.
    pattern.positions = std::move(expansion.positions);
  } else if (expanded && !language.packed_bases) {
    pattern.kind = kPatternMultiWord;
    pattern.multi_word = make.multi_word(expansion, reader.positions);
    pattern.positions = std::move(expansion.positions);
  } else {
    // Packed sequences come here as soon as the alternatives need more than 30 positions, even if
    // the expansion succeeded.
    pattern.kind = kPatternVeryLong;
    pattern.very_long = make.word_series(reader.positions);
    pattern.positions = std::move(reader.positions);
  }
  return PatternFault::kNone;
}

}  // namespace quorl
