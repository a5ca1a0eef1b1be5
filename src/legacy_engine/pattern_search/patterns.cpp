/*
 * Reads patterns from pattern files and hit files, sets up what letters mean for proteins or
 * nucleotides, and compiles pattern texts under those settings. Both readers gather the text of a
 * pattern from several lines and capitalise it. init_pattern stands before the compiler and turns
 * its faults into messages. initProbs and init_order fill the search parameters; the background
 * and is_nucleotide have to be set before a pattern is compiled, because language_of hands them to
 * the compiler.
 */
#include "legacy_engine/pattern_search/patterns.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <charconv>

#include "runtime/errors/error_post.h"
#include "search_core/engine/residue_codes.h"

namespace quorl {

namespace {

constexpr int32_t kCodeCount = 25;  // letters up to U; patterns don't know the later ones
constexpr size_t kMaxPatternText = 1000;

// Occurrences of each amino acid among 1000 residues.
struct LetterCount {
  char letter;
  int count;
};
// The counts add up to 1000, so the probabilities made from them add up to 1; a change to one
// needs a change to another.
constexpr LetterCount kLetterCounts[] = {
    {'A', 78}, {'C', 19}, {'D', 54}, {'E', 63}, {'F', 39}, {'G', 74}, {'H', 22},
    {'I', 52}, {'K', 57}, {'L', 90}, {'M', 22}, {'N', 45}, {'P', 52}, {'Q', 43},
    {'R', 51}, {'S', 71}, {'T', 59}, {'V', 64}, {'W', 13}, {'Y', 32},
};

PatternLanguage language_of(const SeedSearchParams& params) {
  PatternLanguage language{};
  for (size_t letter = 0; letter < language.letter_sets.size(); ++letter) {
    const uint8_t code = AMINOACID_TO_ZORVSTDAA[letter];
    // A set has one bit for each residue code, so code 3 gives 8. Protein letters with codes of 25
    // or more get the empty set and match nothing. The nucleotide table already holds sets of
    // bases.
    language.letter_sets[letter] = params.is_nucleotide ? IUPACNA_TO_ZORV4NA[letter]
                                   : code < kCodeCount  ? 1 << code
                                                        : 0;
  }
  language.probabilities = params.background;
  language.code_count = kCodeCount;
  language.packed_bases = params.is_nucleotide;
  language.max_expansion = kMaxPatternPositions - 1;
  language.leading_gaps_count = true;
  return language;
}

const char* describe(PatternFault fault) {
  switch (fault) {
    case PatternFault::kNone:
      break;
    case PatternFault::kBadBracket:
      return "your pattern description has a non-alphabetic character inside a bracket";
    case PatternFault::kRangeTooLong:
    case PatternFault::kTooLong:
      return "pattern too long";
    case PatternFault::kNoLetters:
      return "pattern has no letters";
  }
  return "";
}

// A line with its line end; false at the end of the file.
bool next_line(std::FILE* file, std::string* line) {
  line->clear();
  for (int c; (c = std::getc(file)) != EOF;) {
    *line += static_cast<char>(c);
    if (c == '\n') break;
  }
  // A last line without a line end still counts, and an empty line holds its line end, so only the
  // end of the file gives an empty string.
  return !line->empty();
}

std::string_view without_end(std::string_view line) {
  return line.substr(0, line.find_first_of("\r\n"));
}

// The patterns know capital letters, and the small x as a wildcard.
void capitalise(std::string* text) {
  for (char& letter : *text) {
    // The cast keeps bytes above 127 from reaching toupper as negative numbers, for which it is
    // undefined.
    if (letter != 'x') letter = static_cast<char>(std::toupper(static_cast<uint8_t>(letter)));
  }
}

// The next pattern of a pattern file; false when there is none.
bool get_pat(std::FILE* file, SeedPattern* pattern) {
  *pattern = {};
  for (std::string line; next_line(file, &line);) {
    if (line.starts_with("ID")) {
      pattern->name = line.substr(std::min<size_t>(3, line.size()));
      continue;
    }
    // A placeholder until an ID line comes: one that follows before the first PA line still
    // replaces it.
    if (pattern->name.empty()) pattern->name = "No pattern name given\n";
    if (!line.starts_with("PA")) continue;
    do {
      // In this loop continue goes on to the condition, which reads the next line. Other lines
      // between PA lines are thus passed over until one begins with a slash. The test of line[0]
      // is sound because next_line returned true.
      if (!line.starts_with("PA")) continue;
      const std::string_view text = without_end(line);
      // The parts are joined without a gap: "PA  C-x(2)" and "PA  -H." give "C-x(2)-H.". A line
      // with nothing behind PA adds nothing.
      pattern->text += text.substr(std::min(text.find_first_not_of(' ', 2), text.size()));
    } while (next_line(file, &line) && line[0] != '/');
    capitalise(&pattern->text);
    return true;
  }
  return false;
}

// The first number of a line, 0 for none.
int32_t first_number(std::string_view line) {
  line.remove_prefix(std::min(line.find_first_of("0123456789"), line.size()));
  int32_t number = 0;
  // Without a digit the range is empty and number stays 0. " (12 15)" gives 12, and a number too
  // large for 32 bits gives INT32_MAX.
  const std::from_chars_result result =
      std::from_chars(line.data(), line.data() + line.size(), number);
  return result.ec == std::errc::result_out_of_range ? INT32_MAX : number;
}

// The same for a hit file.
bool get_pat_with_places(std::FILE* file, std::string* line, SeedPattern* pattern) {
  *pattern = {};
  do {
    const std::string_view text = without_end(*line);
    if (text.empty()) continue;
    if (text[0] == 'I') {
      if (!pattern->places.empty()) break;
      *pattern = {};
      pattern->name = line->substr(std::min<size_t>(4, line->size()));
    } else if (text[0] == 'H') {
      pattern->places.push_back(first_number(text.substr(std::min<size_t>(2, text.size()))));
    } else {
      pattern->text += text[0] == 'P' ? text.substr(std::min<size_t>(2, text.size())) : text;
    }
  } while (next_line(file, line));
  capitalise(&pattern->text);
  // A pattern without places can be left over only at the end of the file, so it ends the list.
  return !pattern->places.empty();
}

}  // namespace

SeedProgram convertProgramToFlag(std::string_view word) {
  constexpr std::string_view kWords[] = {"seed", "pattern", "patseed", "patmatch"};
  const bool is_protein = word.ends_with('p');
  for (int i = 0; i < 4; ++i) {
    // "patmatchp" loses its p, matches the fourth word and gives mode 4 for proteins. The words
    // must stay in the order of SeedMode, and none may itself end in p.
    if (word.substr(0, word.size() - is_protein) == kWords[i]) {
      return {static_cast<SeedMode>(i + 1), !is_protein};
    }
  }
  post_error("", SEV_FATAL, 1, 0, "name of program not recognized %s \n",
             std::string(word).c_str());
  return {SeedMode::kListQuery, false};
}

void initProbs(SeedSearchParams* params) {
  for (const LetterCount& entry : kLetterCounts) {
    // A count of 78 becomes 0.078. Codes without an entry keep the value they had, 0 by default.
    params->background[AMINOACID_TO_ZORVSTDAA[static_cast<uint8_t>(entry.letter)]] =
        entry.count / 1000.0;
  }
}

void init_order(bool is_nucleotide, SeedSearchParams* params) {
  params->is_nucleotide = is_nucleotide;
  for (size_t letter = 0; letter < params->letter_codes.size(); ++letter) {
    uint8_t code = AMINOACID_TO_ZORVSTDAA[letter];
    if (is_nucleotide) {
      const unsigned bases = IUPACNA_TO_ZORV4NA[letter];
      // A single base becomes the number of its bit, so the set 4 gives 2; ambiguous letters and
      // those that are no base become X.
      code = std::has_single_bit(bases) ? std::countr_zero(bases) : kResidueX;
    } else if (code == 0 || code >= kCodeCount) {
      code = kResidueX;
    }
    params->letter_codes[letter] = code;
  }
}

bool init_pattern(std::string_view text, const SeedSearchParams& params, CompiledPattern* pattern,
                  QuorlErrorList* errors) {
  // Text of more than 1000 characters is refused before the compiler sees it, and the pattern then
  // stays untouched.
  const PatternFault fault = text.size() > kMaxPatternText
                                 ? PatternFault::kTooLong
                                 : compile_pattern(text, language_of(params), *pattern);
  if (fault == PatternFault::kNone) return true;
  QuorlConstructErrorMessage("init_pattern", describe(fault), kQuorlWarning, errors);
  QuorlConstructErrorMessage(nullptr, "Left out: " + std::string(text), kQuorlWarning, errors);
  return false;
}

std::vector<SeedPattern> read_patterns(std::FILE* file, SeedMode mode) {
  std::vector<SeedPattern> patterns;
  // Both readers reset the pattern before filling it, so it can be used again after its contents
  // were moved into the list.
  SeedPattern pattern;
  if (mode == SeedMode::kHitFile) {
    std::string line;
    while (get_pat_with_places(file, &line, &pattern)) patterns.push_back(std::move(pattern));
  } else {
    while (get_pat(file, &pattern)) patterns.push_back(std::move(pattern));
  }
  if (patterns.empty()) {
    post_error("seed", SEV_WARNING, 0, 0,
               mode == SeedMode::kHitFile
                   ? "The hit file tells no place of a pattern (a line that begins with \"HI\")"
                   : "The pattern file holds no pattern (a line that begins with \"PA\")");
  }
  return patterns;
}

bool are_malformed(std::span<const SeedPattern> patterns, const SeedSearchParams& params) {
  // none_of also holds for an empty list, hence the first test. The patterns are compiled just for
  // the verdict, up to the first usable one.
  return !patterns.empty() && std::ranges::none_of(patterns, [&params](const auto& pattern) {
    CompiledPattern compiled;
    return init_pattern(pattern.text, params, &compiled, nullptr);
  });
}

std::string pat_write_head(const SeedPattern& pattern) {
  // The name brings its own line end, which puts PA on a line of its own.
  return "\nID  " + pattern.name + "PA  " + pattern.text + "\n";
}

}  // namespace quorl
