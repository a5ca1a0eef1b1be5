#include "seqaccess/residues/pattern_search.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

// Expanded patterns grow without end; this is more than any list of enzymes needs.
constexpr int64_t kMaxStates = 4000;

struct LetterMeaning {
  char letter, complement;
  std::string_view members;
};
constexpr LetterMeaning kBases[] = {
    {'A', 'T', "A"},   {'B', 'V', "CGT"}, {'C', 'G', "C"},   {'D', 'H', "AGT"},  {'G', 'C', "G"},
    {'H', 'D', "ACT"}, {'K', 'M', "GT"},  {'M', 'K', "AC"},  {'N', 'N', "ACGT"}, {'R', 'Y', "AG"},
    {'S', 'S', "CG"},  {'T', 'A', "T"},   {'V', 'B', "ACG"}, {'W', 'W', "AT"},   {'Y', 'R', "CT"},
};
constexpr LetterMeaning kAminoAcids[] = {
    {'B', 0, "DN"}, {'J', 0, "IL"}, {'X', 0, "ACDEFGHIKLMNPQRSTUVWY"}, {'Z', 0, "EQ"}};

template <size_t N>
const LetterMeaning* find_meaning(const LetterMeaning (&table)[N], char letter) {
  const auto* found = std::ranges::find(table, letter, &LetterMeaning::letter);
  return found == std::end(table) ? nullptr : found;
}

// Empty when a letter is no base.
std::string reverse_complement(std::string_view pattern) {
  std::string turned;
  for (auto letter = pattern.rbegin(); letter != pattern.rend(); ++letter) {
    const LetterMeaning* base = find_meaning(kBases, *letter);
    if (!base) return "";
    turned += base->complement;
  }
  return turned;
}

}  // namespace

SeqSearch::SeqSearch(Kind kind, OnMatch on_match)
    : kind_(kind), on_match_(std::move(on_match)), words_(TextFsaNew()) {}

// How patterns and sequences are compared: capitals, T for U, and one letter for all unknown ones.
char SeqSearch::symbol(char letter) const {
  letter = to_upper(letter);
  if (kind_ == Kind::protein) return is_letter(letter) ? letter : 'X';
  if (letter == 'U') return 'T';
  return find_meaning(kBases, letter) ? letter : 'N';
}

void SeqSearch::add(std::string_view name, std::string_view pattern, int32_t cut_site,
                    uint16_t flags) {
  while (!pattern.empty() && is_space(pattern.front())) pattern.remove_prefix(1);
  while (!pattern.empty() && is_space(pattern.back())) pattern.remove_suffix(1);
  if (name.empty() || pattern.empty()) return;
  std::string text(pattern);
  std::ranges::transform(text, text.begin(), [](char letter) { return to_upper(letter); });
  if (kind_ == Kind::protein) {
    return add_variants({std::string(name), text, 0, STRAND_UNKNOWN}, flags);
  }
  std::ranges::replace(text, 'U', 'T');
  const std::string turned = reverse_complement(text);
  const bool palindrome = turned == text;
  add_variants({std::string(name), text, cut_site, palindrome ? STRAND_BOTH : STRAND_PLUS}, flags);
  if (palindrome || turned.empty() || flags & kPlusStrandOnly) return;
  const auto length = int32_t(text.size());
  add_variants({std::string(name), turned, length - cut_site, STRAND_MINUS}, flags);
}

void SeqSearch::add_variants(const Pattern& pattern, uint16_t flags) {
  std::vector<std::string> texts = {""};
  for (const char letter : pattern.text) {
    std::string_view members(&letter, 1);
    if (flags & kExpand) {
      const LetterMeaning* meaning =
          kind_ == Kind::protein ? find_meaning(kAminoAcids, letter) : find_meaning(kBases, letter);
      if (meaning) members = meaning->members;
      if (!meaning && kind_ == Kind::nucleotide) return;  // it stands for no base
    }
    const size_t count = texts.size();
    if (int64_t(count * members.size()) > kMaxStates) {
      state_count_ = kMaxStates + 1;
      return;
    }
    texts.reserve(count * members.size());
    for (const char other : members.substr(1)) {
      for (size_t i = 0; i < count; ++i) texts.push_back(texts[i] + other);
    }
    for (size_t i = 0; i < count; ++i) texts[i] += members[0];
  }
  Pattern variant = pattern;
  for (const std::string& text : texts) {
    variant.text = text;
    store(variant);
    for (size_t i = 0; flags & kAllowUnknown && i < text.size(); ++i) {
      variant.text = text;
      variant.text[i] = kind_ == Kind::protein ? 'X' : 'N';
      store(variant);
    }
  }
}

void SeqSearch::store(const Pattern& pattern) {
  state_count_ += int64_t(pattern.text.size());
  if (state_count_ > kMaxStates) return;
  std::string word = pattern.text;
  std::ranges::transform(word, word.begin(), [this](char letter) { return symbol(letter); });
  const auto number = size_t(TextFsaAdd(words_.get(), word));
  if (number >= patterns_.size()) patterns_.resize(number + 1);
  patterns_[number].push_back(pattern);
  longest_ = std::max(longest_, int32_t(word.size()));
}

void SeqSearch::reset() { state_ = position_ = 0; }

void SeqSearch::process(char letter) { feed({&letter, 1}, INT32_MAX); }

// Matches that start at `limit` or behind are not told.
void SeqSearch::feed(std::string_view letters, int32_t limit) {
  if (state_count_ > kMaxStates) {
    if (std::exchange(position_, 1) == 0) {
      post_error("SeqAccess", SEV_ERROR, 0, 0, "FiniteStateSearch cannot handle %ld states",
                 long(state_count_));
    }
    return;
  }
  if (patterns_.empty()) return;
  for (const char letter : letters) {
    const TextFsaMatch* matches = nullptr;
    state_ = TextFsaNext(words_.get(), state_, symbol(letter), &matches);
    ++position_;
    std::vector<std::string_view> told;
    for (const TextFsaMatch& match : each(matches)) {
      const int32_t start = position_ - int32_t(match.word.size());
      for (const Pattern& pattern : patterns_[size_t(match.number)]) {
        if (start >= limit || std::ranges::find(told, pattern.name) != told.end()) continue;
        told.push_back(pattern.name);
        on_match_({start, pattern.name, pattern.text, pattern.cut_site, pattern.strand});
      }
    }
  }
}

void SeqSearch::search(Bioseq* sequence) {
  if (!sequence) return;
  const bool is_protein = kind_ == Kind::protein;
  if (is_protein ? sequence->mol != MOL_AA : !is_nucleotide(sequence->mol)) return;
  struct Walk {
    SeqSearch& search;
    int32_t limit;
  } walk{*this, sequence->length};
  const auto feed_text = [](char* text, void* data) {
    const auto& [search, limit] = *static_cast<Walk*>(data);
    search.feed(text, limit);
  };
  reset();
  SeqPortStream(sequence, STREAM_EXPAND_GAPS, &walk, feed_text);
  if (!is_protein && sequence->topology == TOPOLOGY_CIRCULAR && sequence->length > longest_) {
    SeqPortStreamInt(sequence, 0, longest_, STRAND_PLUS, STREAM_EXPAND_GAPS, &walk, feed_text);
  }
  reset();
}

}  // namespace quorl
