#include "search_core/pattern/compile.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string_view>

#include "search_core/engine/messages.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/diagonals.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/pattern/match.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"

namespace quorl {

namespace {

constexpr int32_t kAnyLetterOrMore = 0x1FFFFFFF;  // what the letter U stands for
constexpr const char* kBadBracket =
    "pattern description has a non-alphabeticcharacter inside a bracket";

// Why a pattern cannot be used; null while all is well.
using Complaint = const char*;

bool is_variable(int32_t position) { return position < 0; }

// Reads the text of a pattern into positions.
class PatternReader {
 public:
  PatternReader(std::string_view text, bool is_nucleotide, const QuorlScoreBlk& sbp)
      : text_(text),
        nucleotide_(is_nucleotide),
        frequencies_(Quorl_ResFreqStdComp(sbp.alphabet_code)) {}

  Complaint read() {
    for (at_ = 0; at_ < text_.size(); ++at_) {
      const char letter = text_[at_];
      if (letter == '\0' || letter == '\r' || letter == '\n') break;
      if (std::string_view(" -.<>").find(letter) != std::string_view::npos) continue;
      if (letter == 'X' && next_is_range()) {
        if (const Complaint complaint = read_range()) return complaint;
        continue;
      }
      int32_t set;
      double chance;
      if (letter == '[' || letter == '{') {
        const std::optional<int32_t> letters = read_bracket(letter == '[' ? ']' : '}');
        if (!letters) return kBadBracket;
        set = letter == '[' ? *letters : kPatternWildcard & ~*letters;
        chance = letter == '[' ? probability_of(*letters) : 1 - probability_of(*letters);
      } else if (letter == 'X' || letter == 'U') {
        set = letter == 'X' ? kPatternWildcard : kAnyLetterOrMore;
        chance = 1;
      } else {
        set = letter_set(letter);
        chance = probability_of(set);
      }
      if (letter != 'X') restart_product(set);
      if (const Complaint complaint = read_repeats(set, chance)) return complaint;
    }
    return nullptr;
  }

  std::vector<int32_t> positions;
  double probability = 1;
  int32_t min_match_length = 0;
  // How many ways the variable wildcards can fall while the letters between them can match each
  // other.
  int32_t wildcard_product = 1;

 private:
  int32_t letter_set(char letter) const {
    const auto code = static_cast<uint8_t>(letter);
    // The set of bases that a nucleotide letter stands for is its own code.
    return nucleotide_ ? IUPACNA_TO_ZORV4NA[code] : 1 << AMINOACID_TO_ZORVSTDAA[code];
  }

  double probability_of(int32_t set) const {
    double sum = 0;
    for (int code = 0; code < kAminoAcidCodes; ++code) {
      if (set >> code & 1) sum += frequencies_.prob[static_cast<size_t>(code)];
    }
    return sum;
  }

  std::optional<int32_t> read_bracket(char end) {
    int32_t set = 0;
    while (++at_ < text_.size() && text_[at_] != end) {
      if (text_[at_] < 'A' || text_[at_] > 'Z') return std::nullopt;
      set |= letter_set(text_[at_]);
    }
    if (at_ == text_.size()) return std::nullopt;
    return set;
  }

  // Whether "(a,b)" follows, rather than "(n)" or nothing.
  bool next_is_range() const {
    if (at_ + 1 >= text_.size() || text_[at_ + 1] != '(') return false;
    const size_t stop = text_.find_first_of(",)", at_);
    return stop != std::string_view::npos && text_[stop] == ',';
  }

  Complaint read_range() {
    const size_t end = text_.find(')', at_);
    if (end == std::string_view::npos) return kBadBracket;
    const std::string range(text_.substr(at_ + 2, end - at_ - 2));
    at_ = end;
    int fewest = 0;
    int most = 0;
    std::sscanf(range.c_str(), "%d,%d", &fewest, &most);
    if (!add(kPatternWildcard, fewest)) return "Pattern too long";
    const int32_t extra = std::min(most - fewest, kMaxPatternPositions);
    if (extra > 0) {
      positions.push_back(-extra);
      probability *= extra;
      running_product_ = std::min(running_product_ * (extra + 1), 1000000);
      wildcard_product = std::max(wildcard_product, running_product_);
    }
    return nullptr;
  }

  // An element stands for as many positions as the number in brackets after it says.
  Complaint read_repeats(int32_t set, double chance) {
    int32_t count = 1;
    if (at_ + 1 < text_.size() && text_[at_ + 1] == '(') {
      const size_t end = text_.find(')', at_);
      if (end == std::string_view::npos) return kBadBracket;
      count = std::atoi(std::string(text_.substr(at_ + 2, end - at_ - 2)).c_str());
      at_ = end;
    }
    if (!add(set, count)) return "Pattern is too long";
    for (int32_t i = 0; i < count; ++i) probability *= chance;
    return nullptr;
  }

  bool add(int32_t set, int32_t count) {
    count = std::max(count, 0);
    if (count >= kMaxPatternPositions - static_cast<int32_t>(positions.size())) return false;
    positions.insert(positions.end(), static_cast<size_t>(count), set);
    min_match_length += count;
    return true;
  }

  void restart_product(int32_t set) {
    if (!(set & previous_set_)) running_product_ = 1;
    previous_set_ = set;
  }

  std::string_view text_;
  bool nucleotide_;
  const Quorl_ResFreq& frequencies_;
  size_t at_ = 0;
  int32_t previous_set_ = 0;
  int32_t running_product_ = 1;
};

// Variable wildcards at the ends say nothing.
void trim_variable_ends(std::vector<int32_t>& positions) {
  while (!positions.empty() && is_variable(positions.back())) positions.pop_back();
  const auto first = std::find_if(positions.begin(), positions.end(),
                                  [](int32_t set) { return set != kPatternWildcard; });
  positions.erase(first, std::find_if_not(first, positions.end(), is_variable));
}

// Writes the pattern out without variable wildcards, an alternative for every length that they can
// have. False when that takes too many positions.
struct Expansion {
  std::vector<int32_t> positions;
  std::vector<int32_t> ends;  // last position of each alternative

  bool add(const std::vector<int32_t>& pattern) {
    const auto variable = std::find_if(pattern.begin(), pattern.end(), is_variable);
    if (variable == pattern.end()) {
      positions.insert(positions.end(), pattern.begin(), pattern.end());
      ends.push_back(static_cast<int32_t>(positions.size()) - 1);
      return positions.size() <= kMaxPatternPositions;
    }
    // One wildcard goes first, then none, then more.
    for (int32_t i = 0; i <= -*variable; ++i) {
      const auto wildcards = static_cast<size_t>(i == 0 ? 1 : i == 1 ? 0 : i);
      std::vector<int32_t> alternative(pattern.begin(), variable);
      alternative.insert(alternative.end(), wildcards, kPatternWildcard);
      alternative.insert(alternative.end(), variable + 1, pattern.end());
      if (!add(alternative)) return false;
    }
    return true;
  }
};

PatternWord make_word(const int32_t* positions, size_t count, uint32_t final_mask) {
  PatternWord word{};
  word.final_mask = final_mask;
  for (size_t code = 0; code < kAminoAcidCodes; ++code) {
    for (size_t p = 0; p < count; ++p) {
      word.letter_positions[code] |= static_cast<uint32_t>(positions[p] >> code & 1) << p;
    }
  }
  return word;
}

std::unique_ptr<PatternMultiWord> make_multi_word(const Expansion& expansion) {
  auto pattern = std::make_unique<PatternMultiWord>();
  const size_t length = expansion.positions.size();
  pattern->word_count = static_cast<int32_t>((length + kPatternWordBits - 1) / kPatternWordBits);
  for (const int32_t end : expansion.ends) {
    pattern->final_masks[end / kPatternWordBits] |= 1u << (end % kPatternWordBits);
  }
  for (size_t w = 0; w < static_cast<size_t>(pattern->word_count); ++w) {
    const size_t begin = w * kPatternWordBits;
    const PatternWord word = make_word(expansion.positions.data() + begin,
                                       std::min<size_t>(kPatternWordBits, length - begin), 0);
    for (size_t code = 0; code < word.letter_positions.size(); ++code) {
      pattern->letter_words[code][w] = word.letter_positions[code];
    }
  }
  return pattern;
}

// Cuts the pattern at its variable wildcards, and where a word is full.
std::unique_ptr<PatternWordSeries> make_word_series(const std::vector<int32_t>& positions) {
  auto series = std::make_unique<PatternWordSeries>();
  double rarest = 1;
  for (auto begin = positions.begin(); begin != positions.end();) {
    if (is_variable(*begin)) {
      series->parts.back().spacing -= *begin++;
      continue;
    }
    const auto longest = begin + std::min<ptrdiff_t>(kPatternWordBits, positions.end() - begin);
    const auto end = std::find_if(begin, longest, is_variable);
    const auto count = static_cast<size_t>(end - begin);
    double chance = 1;
    for (auto set = begin; set != end; ++set) {
      chance *= std::popcount(static_cast<uint32_t>(*set & kPatternWildcard)) /
                static_cast<double>(kAminoAcidCodes);
    }
    if (chance < rarest) {
      rarest = chance;
      series->most_specific = series->parts.size();
    }
    series->parts.push_back(
        {make_word(&*begin, count, 1u << (count - 1)), static_cast<int32_t>(count), 0});
    begin = end;
  }
  return series;
}

}  // namespace

int16_t SPHIPatternSearchBlkNew(const char* pattern, bool is_nucleotide, const QuorlScoreBlk* sbp,
                                SPHIPatternSearchBlk** pattern_blk, Quorl_Message** messages) {
  auto* blk = new SPHIPatternSearchBlk{};
  *pattern_blk = blk;
  const auto warn = [messages](const char* text) {
    if (messages) Quorl_MessageWrite(messages, kMessageWarning, -1, text);
    return int16_t{-1};
  };

  blk->pattern = pattern;
  if (blk->pattern.size() >= kMaxPatternPositions) {
    char text[100];
    std::snprintf(text, sizeof text, "Pattern is too long (%ld but only %ld supported)",
                  static_cast<long>(blk->pattern.size()), long{kMaxPatternPositions});
    return warn(text);
  }
  for (char& letter : blk->pattern) {
    if (letter >= 'a' && letter <= 'z') letter = static_cast<char>(letter - 'a' + 'A');
  }

  PatternReader reader(blk->pattern, is_nucleotide, *sbp);
  if (const Complaint complaint = reader.read()) return warn(complaint);
  trim_variable_ends(reader.positions);
  if (reader.positions.empty()) return warn("Pattern has no letters");
  blk->probability = std::min(reader.probability, 1.0);
  blk->min_match_length = reader.min_match_length;

  Expansion expansion;
  const bool expanded = expansion.add(reader.positions);
  if (expanded && expansion.positions.size() <= kPatternWordBits) {
    blk->kind = kPatternOneWord;
    uint32_t final_mask = 0;
    for (const int32_t end : expansion.ends) final_mask |= 1u << end;
    blk->one_word = std::make_unique<PatternWord>(
        make_word(expansion.positions.data(), expansion.positions.size(), final_mask));
    blk->positions = std::move(expansion.positions);
    if (reader.wildcard_product > kPatternWordBits) {
      warn(
          "Due to variable wildcards pattern is likely to occur too many times in a single "
          "sequence\n");
    }
  } else if (expanded && !is_nucleotide) {
    blk->kind = kPatternMultiWord;
    blk->multi_word = make_multi_word(expansion);
    blk->positions = std::move(expansion.positions);
  } else {
    blk->kind = kPatternVeryLong;
    blk->very_long = make_word_series(reader.positions);
    blk->positions = std::move(reader.positions);
  }
  return 0;
}

SPHIPatternSearchBlk* SPHIPatternSearchBlkFree(SPHIPatternSearchBlk* pattern_blk) {
  delete pattern_blk;
  return nullptr;
}

int16_t PHIQuorlWordFinder(const QuorlSequenceBlk* subject, const QuorlSequenceBlk* /*query*/,
                           const QuorlQueryInfo* /*query_info*/, const LookupTableWrap* lookup_wrap,
                           ScoreRows /*matrix*/, const QuorlInitialWordParameters* /*word_params*/,
                           QuorlExtendWord* /*word_state*/, QuorlWordHit* /*offset_pairs*/,
                           int32_t /*max_hits*/, QuorlInitHitList* init_hits,
                           QuorlUngappedStats* ungapped_stats) {
  std::vector<PatternHit> hits;
  FindPatternHits(hits, subject->sequence, subject->length, lookup_wrap->kind == eNaPatternTable,
                  lookup_table<SPHIPatternSearchBlk>(lookup_wrap));
  for (const PatternHit& hit : hits) {
    QUORL_SaveInitialHit(init_hits, hit.start, hit.end, std::nullopt);
  }
  Quorl_UngappedStatsUpdate(ungapped_stats, static_cast<int32_t>(hits.size()), 0, 0);
  return 0;
}

}  // namespace quorl
