// The words that curators don't want to see in names and notes, and the rules by which a text has
// them.
#pragma once

#include <initializer_list>
#include <span>
#include <string_view>

namespace quorl {

// A whole word has no letters beside it. False for blank texts.
bool DoesStringContainPhrase(std::string_view text, std::string_view phrase, bool case_sensitive,
                             bool whole_word);
// The place of the first one from `start` on; npos for none.
size_t find_phrase(std::string_view text, std::string_view phrase, bool case_sensitive,
                   bool whole_word, size_t start = 0);
bool contains_any_case(const char* text, std::string_view phrase);  // anywhere; null texts don't
bool contains_any_of(const char* text, std::initializer_list<const char*> phrases);

using SuspectRule = bool (*)(std::string_view pattern, std::string_view text);
struct SuspectTerm {
  const char* pattern;  // of a rule that needs none: what it looks for
  SuspectRule matches;
};
const char* SummarizeSuspectPhraseFunc(SuspectRule rule);

bool EndsWithPattern(std::string_view pattern, std::string_view text);
bool StartsWithPattern(std::string_view pattern, std::string_view text);
bool ContainsWholeWord(std::string_view pattern, std::string_view text);
bool ContainsPseudo(std::string_view pattern, std::string_view text);  // but for "pseudouridine"

extern const std::span<const SuspectTerm> suspect_product_terms;  // of proteins
extern const std::span<const SuspectTerm> cds_product_find;       // the on-caller's
extern const std::span<const char*const> suspect_phrases, suspicious_note_phrases;
extern const std::span<const char*const> flatfile_find_list_oncaller,
    flatfile_find_list_oncaller_wholeword;

}  // namespace quorl
