/*
 * Patterns become words of one finite automaton, which then reads a sequence letter by letter.
 * PatternWords does this for both searchers: add_variants spells out the texts a pattern stands
 * for, store enters them, and feed reports the words that end at the current letter. The
 * automaton's state and the position outlast a call of feed, so a match may span two pieces of a
 * stream or letters passed one by one. Reading a whole sequence resets both before and after.
 */
#include "seqaccess/residues/pattern_search.h"

#include <algorithm>
#include <climits>
#include <ranges>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/errors/messages.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"
#include "runtime/text/word_automaton.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

// Expanded patterns grow without end; this is more than any list of enzymes needs.
constexpr int64_t kMaxStates = 4000;

// `complement` is 0 for amino acids, which are never turned. For bases it is the letter of the
// complementary set: B is CGT, whose complements GCA make V.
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
    {'B', 0, "DN"}, {'J', 0, "IL"}, {'X', 0, "ACDEFGHIKLMNOPQRSTUVWY"}, {'Z', 0, "EQ"}};

const LetterMeaning* find_meaning(std::span<const LetterMeaning> table, char letter) {
  const auto found = std::ranges::find(table, letter, &LetterMeaning::letter);
  return found == table.end() ? nullptr : &*found;
}

// How patterns and sequences are compared: capitals, T for U, and one letter for all unknown ones.
char base_symbol(char letter) {
  letter = to_upper(letter);
  // kBases has no U, so this must come before the lookup, which would make it N.
  if (letter == 'U') return 'T';
  return find_meaning(kBases, letter) ? letter : 'N';
}
char amino_acid_symbol(char letter) { return is_letter(letter) ? to_upper(letter) : 'X'; }

// Empty when a letter is no base.
std::string reverse_complement(std::string_view pattern) {
  std::string turned;
  for (const char letter : std::views::reverse(pattern)) {
    const LetterMeaning* base = find_meaning(kBases, letter);
    if (!base) return "";
    turned += base->complement;
  }
  return turned;
}

// Capitals are needed because find_meaning compares letters exactly.
std::string pattern_text(std::string_view pattern) {
  std::string text(trimmed(pattern));
  std::ranges::transform(text, text.begin(), to_upper);
  return text;
}

struct Pattern {
  std::string name, text;
  int32_t cut_site = 0;
  uint8_t strand = STRAND_UNKNOWN;
};

// The patterns of one searcher, and how far it has come.
class PatternWords {
 public:
  explicit PatternWords(bool is_protein) : is_protein_(is_protein), words_(TextFsaNew()) {}

  void add_variants(const Pattern& pattern, uint16_t flags);
  void reset() { state_ = position_ = 0; }
  int32_t longest() const { return longest_; }

  // Tells each match that starts before `limit`: tell(start, pattern).
  template <class Tell>
  void feed(std::string_view letters, int32_t limit, Tell tell) {
    if (!is_ready()) return;
    for (const char letter : letters) {
      const TextFsaMatch* matches = nullptr;
      state_ = TextFsaNext(words_.get(), state_, symbol(letter), &matches);
      ++position_;
      // A new list for each letter: it drops repeats of a name among the words that end here,
      // whatever their lengths. Its views point into patterns_, so `tell` must not add patterns.
      std::vector<std::string_view> told;
      for (const TextFsaMatch& match : each(matches)) {
        // After six letters position_ is 6, so GAATTC starts at 6 - 6 = 0.
        const int32_t start = position_ - int32_t(match.word.size());
        if (start >= limit) continue;
        for (const Pattern& pattern : std::views::reverse(patterns_[size_t(match.number)])) {
          if (std::ranges::find(told, pattern.name) != told.end()) continue;
          told.push_back(pattern.name);
          tell(start, pattern);
        }
      }
    }
  }

 private:
  char symbol(char letter) const {
    return is_protein_ ? amino_acid_symbol(letter) : base_symbol(letter);
  }
  void store(const Pattern& pattern);
  bool is_ready();

  const bool is_protein_;
  Owned<TextFsa, TextFsaFree> words_;
  std::vector<std::vector<Pattern>> patterns_;  // of each word, the newest last
  // Starts at 1 for the state before any letter.
  int64_t state_count_ = 1;                     // that the patterns need at most
  bool refused_ = false;
  int32_t longest_ = 0;
  int32_t state_ = 0, position_ = 0;
};

void PatternWords::add_variants(const Pattern& pattern, uint16_t flags) {
  // Holds each text spelled so far. Expanded, with R as AG and Y as CT, RY goes from one empty
  // text to A, G and then to AC, GC, AT, GT.
  std::vector<std::string> texts = {""};
  for (const char letter : pattern.text) {
    std::string_view members(&letter, 1);
    if (flags & PATTERN_EXPAND) {
      const LetterMeaning* meaning =
          is_protein_ ? find_meaning(kAminoAcids, letter) : find_meaning(kBases, letter);
      if (meaning) members = meaning->members;
      if (!meaning && !is_protein_) return;  // it stands for no base
    }
    const size_t count = texts.size();
    // Checked before the list grows. Six expanded N would make 4096 texts and are refused here;
    // five make 1024 and pass, but their 5120 letters exceed the limit in store. The raised count
    // makes is_ready refuse the whole searcher.
    if (int64_t(count * members.size()) > kMaxStates) {
      state_count_ = kMaxStates + 1;
      return;
    }
    texts.reserve(count * members.size());
    for (const char other : members.substr(1)) {
      for (size_t i = 0; i < count; ++i) texts.push_back(texts[i] + other);
    }
    // The first member goes onto the old texts last, since the copies above need them without it.
    for (size_t i = 0; i < count; ++i) texts[i] += members[0];
  }
  Pattern variant = pattern;
  for (const std::string& text : texts) {
    variant.text = text;
    store(variant);
    // One letter at a time becomes N, or X in proteins: ACG also gives NCG, ANG and ACN. A text of
    // 6 letters thus adds 6 + 6 * 6 = 42 to state_count_.
    for (size_t i = 0; flags & PATTERN_ALLOW_UNKNOWN && i < text.size(); ++i) {
      variant.text = text;
      variant.text[i] = symbol('\0');
      store(variant);
    }
  }
}

void PatternWords::store(const Pattern& pattern) {
  state_count_ += int64_t(pattern.text.size());
  if (state_count_ > kMaxStates) return;
  std::string word = pattern.text;
  // The word gets the same treatment as the letters in feed, or the two could not meet;
  // pattern.text stays as it is for the callback.
  std::ranges::transform(word, word.begin(), [this](char letter) { return symbol(letter); });
  const auto number = size_t(TextFsaAdd(words_.get(), word));
  if (number >= patterns_.size()) patterns_.resize(number + 1);
  patterns_[number].push_back(pattern);
  longest_ = std::max(longest_, int32_t(word.size()));
}

// Too many patterns find nothing at all, and say so once.
bool PatternWords::is_ready() {
  if (state_count_ <= kMaxStates) return !patterns_.empty();
  if (!std::exchange(refused_, true)) {
    Qel_Message(kMessageNotice, "FiniteStateSearch cannot handle %d states", int(state_count_));
  }
  return false;
}

// Feeds the whole sequence, and the start of a circular one again.
template <class Search>
void search_sequence(Search* search, Bioseq* sequence) {
  struct Walk {
    Search* search;
    int32_t limit;
  } walk{search, sequence->length};
  const auto feed_text = [](char* text, void* data) {
    const auto& [to, limit] = *static_cast<const Walk*>(data);
    to->feed(text, limit);
  };
  const int32_t longest = search->words.longest();
  search->words.reset();
  SeqPortStream(sequence, STREAM_EXPAND_GAPS, &walk, feed_text);
  // The position runs on into this second reading. In a circle of 10 bases GAATTC may start at 8
  // and end at 14, which is told; a repeat of a match at 0 would start at 10 and is stopped by the
  // limit.
  if (sequence->topology == TOPOLOGY_CIRCULAR && is_nucleotide(sequence->mol) &&
      sequence->length > longest) {
    SeqPortStreamInt(sequence, 0, longest, STRAND_PLUS, STREAM_EXPAND_GAPS, &walk, feed_text);
  }
  search->words.reset();
}

}  // namespace

// ---- Nucleotides

struct SeqSearch {
  SeqSearchMatchProc on_match;
  void* user_data;
  PatternWords words{false};

  void feed(std::string_view letters, int32_t limit) {
    words.feed(letters, limit, [this](int32_t start, const Pattern& pattern) {
      on_match(start, pattern.name.c_str(), pattern.text.c_str(), pattern.cut_site, pattern.strand,
               user_data);
    });
  }
};

SeqSearch* SeqSearchNew(SeqSearchMatchProc on_match, void* user_data) {
  return on_match ? new SeqSearch{on_match, user_data} : nullptr;
}

SeqSearch* SeqSearchFree(SeqSearch* search) {
  delete search;
  return nullptr;
}

void SeqSearchAddNucleotidePattern(SeqSearch* search, std::string_view name,
                                   std::string_view pattern, int32_t cut_site, uint16_t flags) {
  std::string text = pattern_text(pattern);
  if (!search || name.empty() || text.empty()) return;
  // reverse_complement knows no U and would give nothing for the minus strand.
  std::ranges::replace(text, 'U', 'T');
  const std::string turned = reverse_complement(text);
  // A palindrome lies on both strands at one place, so it is entered once.
  const bool palindrome = turned == text;
  search->words.add_variants(
      {std::string(name), text, cut_site, palindrome ? STRAND_BOTH : STRAND_PLUS}, flags);
  if (palindrome || turned.empty() || flags & PATTERN_PLUS_STRAND_ONLY) return;
  const auto length = int32_t(text.size());
  // Minus-strand matches are counted from the left end of the turned text. GACGC with its cut at 1
  // becomes GCGTC with the cut at 5 - 1 = 4.
  search->words.add_variants({std::string(name), turned, length - cut_site, STRAND_MINUS}, flags);
}

void SeqSearchProcessCharacter(SeqSearch* search, char letter) {
  // The length isn't known here, so no start is out of range. The state carries over to the next
  // letter until SeqSearchReset.
  if (search) search->feed({&letter, 1}, INT32_MAX);
}

void SeqSearchProcessBioseq(SeqSearch* search, Bioseq* sequence) {
  if (search && sequence && is_nucleotide(sequence->mol)) search_sequence(search, sequence);
}

void SeqSearchReset(SeqSearch* search) {
  if (search) search->words.reset();
}

// ---- Proteins

struct ProtSearch {
  ProtSearchMatchProc on_match;
  void* user_data;
  PatternWords words{true};

  void feed(std::string_view letters, int32_t limit) {
    words.feed(letters, limit, [this](int32_t start, const Pattern& pattern) {
      on_match(start, pattern.name.c_str(), pattern.text.c_str(), user_data);
    });
  }
};

ProtSearch* ProtSearchNew(ProtSearchMatchProc on_match, void* user_data) {
  return on_match ? new ProtSearch{on_match, user_data} : nullptr;
}

ProtSearch* ProtSearchFree(ProtSearch* search) {
  delete search;
  return nullptr;
}

void ProtSearchAddProteinPattern(ProtSearch* search, std::string_view name,
                                 std::string_view pattern, uint16_t flags) {
  const std::string text = pattern_text(pattern);
  if (search && !name.empty() && !text.empty()) {
    search->words.add_variants({std::string(name), text}, flags);
  }
}

void ProtSearchProcessCharacter(ProtSearch* search, char letter) {
  if (search) search->feed({&letter, 1}, INT32_MAX);
}

void ProtSearchProcessBioseq(ProtSearch* search, Bioseq* sequence) {
  // Circular proteins are read once, as search_sequence repeats only nucleotides.
  if (search && sequence && sequence->mol == MOL_AA) search_sequence(search, sequence);
}

void ProtSearchReset(ProtSearch* search) {
  if (search) search->words.reset();
}

}  // namespace quorl
