/*
 * Turns bibliographic records into the author, affiliation and title strings that flat files
 * print. The helpers up front map a null string to an empty view and join parts without stray
 * separators, so the public functions can take records with gaps in them. Author names pass
 * through person_text and MakeSingleAuthorString before GetAuthorsString joins them, and
 * GetAuthorsPlusConsortium builds on its result. Titles are picked by title_of according to the
 * kind of citation, and GetPubTitle walks a chain of citations until one gives a title. Results
 * are new strings, except for GetAuthListPtr, which points into the records it was given.
 */
#include "seqaccess/flat_terms/person_names.h"

#include <algorithm>
#include <utility>

#include "objects/citation/bibliography.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

std::string_view view(const char* text) { return text ? text : std::string_view(); }

// Double quotes become single ones, so the length stays the same.
std::string without_quotes(std::string_view text) {
  std::string clean(text);
  std::replace(clean.begin(), clean.end(), '"', '\'');
  return clean;
}

// One author: "Smith,J.R. Jr.".
std::string MakeSingleAuthorString(const char* name, const char* initials, const char* suffix) {
  std::string text(view(name));
  if (Qel_StringDoesHaveText(initials)) text += "," + std::string(initials);
  if (Qel_StringDoesHaveText(suffix)) text += " " + std::string(suffix);
  return text;
}

// The type behind person.data depends on the choice: plain text for PERSON_ML and PERSON_STR, a
// NameStd for PERSON_NAME. Any other choice gives an empty string, which GetAuthorsString leaves
// out.
std::string person_text(const PersonId& person) {
  if (person.choice == PERSON_ML || person.choice == PERSON_STR) {
    return MakeSingleAuthorString(static_cast<const char*>(person.data), nullptr, nullptr);
  }
  if (person.choice != PERSON_NAME || !person.data) return "";
  const auto& name = *static_cast<const NameStd*>(person.data);
  // Without a last name the full name is used alone, and the initials and suffix are dropped.
  if (Qel_StringDoesHaveText(name.last)) {
    return MakeSingleAuthorString(name.last, name.initials, name.suffix);
  }
  return MakeSingleAuthorString(name.full, nullptr, nullptr);
}

// The limit of six characters lets "et al" and "et al." through in any case, but not a longer name
// that merely starts that way.
bool is_et_al(const std::string& name) {
  return name.size() <= 6 && (Qel_StringNICmp(name.c_str(), "et al", 5) == 0 ||
                              Qel_StringNICmp(name.c_str(), "et,al", 5) == 0);
}

// A blank part adds nothing, not even its separator, and the first part gets no separator before
// it. Callers can therefore pass optional fields straight in.
void append(std::string& text, const char* separator, const char* part) {
  if (!Qel_StringDoesHaveText(part)) return;
  if (!text.empty()) text += separator;
  text += part;
}

// A title of a meeting that is all in capitals reads better in small letters.
std::string proceedings_title(std::string_view title) {
  std::string text(title);
  if (text.size() <= 3) return text;
  // The first letter is raised in any event; the rest is lowered only if it has no small letter.
  // "GENOME MAPPING" becomes "Genome mapping", while "genome Mapping" becomes "Genome Mapping".
  text[0] = to_upper(text[0]);
  if (std::none_of(text.begin() + 1, text.end(), [](char c) { return c >= 'a' && c <= 'z'; })) {
    std::transform(text.begin() + 1, text.end(), text.begin() + 1, to_lower);
  }
  return text;
}

std::string_view first_title(const Title* title) {
  return title ? view(record_of<char>(title)) : std::string_view();
}

std::string title_of(const Pub& citation) {
  if (!citation.data.pointer_value) return "";
  switch (citation.choice) {
    case PUB_GEN: {
      const auto& general = *record_of<CitGen>(&citation);
      if (Qel_StringDoesHaveText(general.title)) return general.title;
      const std::string_view text = view(general.cit);
      const size_t start = text.find("Title=\"");
      // The 7 is the length of Title=" and so leads to the first character of the title. Without a
      // closing quote the count is larger than what is left, and substr then takes everything to
      // the end.
      return start == text.npos
                 ? ""
                 : std::string(text.substr(start + 7, text.find('"', start + 7) - start - 7));
    }
    case PUB_PHARLIT: {
      const CitArt* article = record_of<PharlitEntry>(&citation)->cit;
      return std::string(article ? first_title(article->title) : "");
    }
    case PUB_ARTICLE:
      return std::string(first_title(record_of<CitArt>(&citation)->title));
    case PUB_PROC:
    case PUB_MAN:
      return proceedings_title(first_title(record_of<CitBook>(&citation)->title));
    case PUB_PATENT:
      return std::string(view(record_of<CitPat>(&citation)->title));
    default:
      return "";
  }
}

}  // namespace

const AuthList* GetAuthListPtr(const Pubdesc* publication, const CitSub* submission) {
  if (submission && submission->authors) return submission->authors;
  if (!publication) return nullptr;
  for (const Pub& citation : each(publication->pub)) {
    if (const AuthList* authors = authors_of(citation)) return authors;
  }
  return nullptr;
}

// Persons are gathered before any are joined, since the separator before the last one differs and
// blank names must not count. Consortia go into their own string. The names list keeps its commas
// even in the EMBL style, where "Smith,J." is printed as "Smith J.".
FlatAuthors GetAuthorsString(const AuthList* authors, bool embl_style) {
  FlatAuthors result;
  if (!authors) return result;
  // Only commas between authors are printed in the EMBL styles.
  const auto printed = [&](std::string name) {
    if (embl_style) std::replace(name.begin(), name.end(), ',', ' ');
    return name;
  };
  std::vector<std::string> persons, consortia;
  for (const ValNode& node : each(authors->names)) {
    if (!node.data.pointer_value) continue;
    std::string text;
    if (authors->choice != AUTHLIST_STD) {
      text = MakeSingleAuthorString(record_of<char>(&node), nullptr, nullptr);
    } else if (const PersonId* person = record_of<Author>(&node)->name) {
      if (person->choice == PERSON_CONSORTIUM) {
        std::string name =
            MakeSingleAuthorString(static_cast<const char*>(person->data), nullptr, nullptr);
        append(result.consortium, "; ", printed(name).c_str());
        consortia.push_back(std::move(name));
        continue;
      }
      text = person_text(*person);
    }
    if (!text.empty()) persons.push_back(std::move(text));
  }
  for (size_t i = 0; i < persons.size(); ++i) {
    const bool is_last = i + 1 == persons.size();
    // Three names give "A, B and C"; if the last is "et al." they give "A, B et al.". The EMBL
    // styles take the comma branch for the last name too.
    if (i > 0 && is_last && !embl_style) {
      result.text += is_et_al(persons[i]) ? " " : " and ";
    } else if (i > 0) {
      result.text += ", ";
    }
    result.text += printed(persons[i]);
    // The move empties persons[i], so it has to come after the name was tested and printed.
    result.names.push_back(std::move(persons[i]));
  }
  result.names.insert(result.names.end(), consortia.begin(), consortia.end());
  return result;
}

// With no persons, the consortium stands alone without a leading "; ".
std::string GetAuthorsPlusConsortium(const AuthList* authors, bool embl_style) {
  FlatAuthors both = GetAuthorsString(authors, embl_style);
  if (!both.consortium.empty()) append(both.text, "; ", both.consortium.c_str());
  return both.text;
}

std::string GetFlatFileAffilString(const Affil* affiliation) {
  if (!affiliation) return "";
  // For AFFIL_STR the whole address is in affil, and the other fields are not read.
  if (affiliation->choice == AFFIL_STR) return without_quotes(view(affiliation->affil));
  std::string text;
  for (const char* part : {affiliation->div, affiliation->affil, affiliation->street,
                           affiliation->city, affiliation->sub}) {
    append(text, ", ", part);
  }
  // The postal code follows the part before it after a blank only, as in "Bethesda, MD 20892,
  // USA".
  append(text, " ", affiliation->postal_code);
  append(text, ", ", affiliation->country);
  return without_quotes(text);
}

// Here the institution comes before its division, the reverse of GetFlatFileAffilString, and
// double quotes are kept.
std::string MakeAffilStr(const Affil* affiliation) {
  if (!affiliation) return "";
  std::string text(view(affiliation->affil));
  if (affiliation->choice == AFFIL_STR) return text;
  for (const char* part : {affiliation->div, affiliation->street, affiliation->city,
                           affiliation->sub, affiliation->country}) {
    append(text, ", ", part);
  }
  return text;
}

std::string GetPubTitle(const Pub* citations, const CitSub* submission, bool embl_style) {
  const std::string for_submission = embl_style ? "" : "Direct Submission";
  if (submission) return for_submission;
  for (const Pub& citation : each(citations)) {
    // A submission ends the walk: a title earlier in the chain wins over it, and later ones are
    // not reached.
    if (citation.choice == PUB_SUB) return for_submission;
    std::string title = title_of(citation);
    if (Qel_StringDoesHaveText(title.c_str())) return title;
  }
  return "";
}

std::string CleanPubTitle(std::string_view title) {
  std::string text = without_quotes(title);
  while (text.size() > 3 && text.back() == ' ') text.pop_back();
  // Trailing blanks are gone by now, so a period in front of them is found as well. An ellipsis
  // stays, and so does the period of a text of six characters or fewer.
  if (text.size() > 6 && text.ends_with('.') && !text.ends_with("...")) text.pop_back();
  return text;
}

// "a  ( b , c )" becomes "a (b, c)". A blank is judged by the last character already written and
// by the next one to be read; the first blank of a run is the one that is kept.
std::string StrStripSpaces(std::string_view text) {
  const auto is_blank = [](char c) { return c == ' ' || c == '\t'; };
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    if (is_blank(text[i])) {
      const char before = result.empty() ? '\0' : result.back();
      const char next = i + 1 < text.size() ? text[i + 1] : '\0';
      if (is_blank(before) || before == '(') continue;
      if (next == ')' || next == ',') continue;
    } else if ((text[i] == ')' || text[i] == ',') && !result.empty() && is_blank(result.back())) {
      // In a run before ")" or ",", the first blank sees only another blank next and is written.
      // It is taken back here, and one removal is enough because runs have already shrunk to a
      // single blank.
      result.pop_back();  // of a longer run
    }
    result += text[i];
  }
  return result;
}

}  // namespace quorl
