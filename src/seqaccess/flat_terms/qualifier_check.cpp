/*
 * Checks the qualifiers of a feature against its key and can repair or remove those that fail.
 * VQFeatKeyQualValid drives the work: it splits lists of values, checks names and values, checks
 * which qualifiers the key allows, and then looks for the ones it must have. ValueCheck tests one
 * value by the class that the table of qualifier names gives it. Two flags run through all these
 * checks, one for posting messages and one for changing the list. The worst result found is
 * carried along and returned.
 */
#include "seqaccess/flat_terms/qualifier_check.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "objects/features/feature.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/free_where.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/amino_acid_names.h"
#include "seqaccess/flat_terms/feature_keys.h"

namespace quorl {

namespace {

constexpr const char* kSplit[] = {"citation", "EC_number", "rpt_type", "usedin"};
constexpr const char* kOneToThree[] = {"1", "2", "3"};
constexpr const char* kDirections[] = {"LEFT", "RIGHT", "BOTH"};
constexpr const char* kExperimental[] = {"EXPERIMENTAL", "NOT_EXPERIMENTAL"};
constexpr const char* kRepeats[] = {"tandem", "inverted",  "flanking", "terminal",
                                    "direct", "dispersed", "other"};

// The codes of the messages.
enum : int { kKeyFault = 1, kQualifierFault = 2 };

// filter keeps these qualifiers without calling the check on them, so they are neither reported
// nor removed.
bool is_left_alone(const VQQual& qualifier) {
  return Qel_StringCmp(qualifier.qual, "gsdb_id") == 0;
}

// Empty text counts as blank.
bool is_blank(std::string_view text) { return text.find_first_not_of(' ') == text.npos; }
void skip(std::string_view& text, std::string_view set) {
  // When every character is in the set, find_first_not_of gives npos, and the minimum turns that
  // into removing the whole text.
  text.remove_prefix(std::min(text.find_first_not_of(set), text.size()));
}
// The text moves on only when the word matches, so several words can be tried in turn at the same
// place.
bool skip_word(std::string_view& text, std::string_view word) {  // whatever its case
  if (text.size() < word.size() ||
      Qel_StringNICmp(text.data(), word.data(), static_cast<ptrdiff_t>(word.size())) != 0) {
    return false;
  }
  text.remove_prefix(word.size());
  return true;
}

// The place of the slash of the first "/name" from `start` on that names a qualifier; npos for
// none.
size_t ScanEmbedQual(std::string_view text, size_t start) {
  for (size_t at = start; (at = text.find('/', at)) != text.npos; ++at) {
    // The name runs up to the next blank or "=", or to the end of the text. In "see /gene=abc" it
    // is "gene", and the result is 4 if that is a known name.
    const std::string name(text.substr(at + 1, text.find_first_of(" =", at) - at - 1));
    if (VQQualNameValid(name.c_str()) >= 0) return at;
  }
  return text.npos;
}

// Checks the value of one qualifier.
class ValueCheck {
 public:
  // value_ is a view of the qualifier's own text, so it must not be read once val has been freed.
  // A null val looks empty through value_; checks that must tell the two apart look at
  // qualifier_.val.
  ValueCheck(VQQual& qualifier, bool posts, bool corrects)
      : qualifier_(qualifier),
        value_(qualifier.val ? qualifier.val : ""),
        posts_(posts),
        corrects_(corrects) {}

  int run(QualValueClass value_class) {
    switch (value_class) {
      case QualClassPosAa:
        return CkQualPosaa();
      case QualClassSeqAa:
        return CkQualSeqaa();
      case QualClassText:
        return CkQualText(10);
      case QualClassNote:
        return CkQualNote();
      case QualClassIntOr:
        return CkQualMatchToken(kOneToThree);
      case QualClassLeftRightBoth:
        return CkQualMatchToken(kDirections);
      case QualClassExperimental:
        return CkQualMatchToken(kExperimental);
      case QualClassRepeatType:
        return CkQualMatchToken(kRepeats);
      case QualClassSite:
        return CkQualSite();
      case QualClassEcNumber:
        return CkQualEcnum();
      case QualClassNoValue:
        return check_no_value();
      case QualClassBracketInt:
        return CkQualTokenType(CkBracketType);
      case QualClassInteger:
        return CkQualTokenType(check_digits);
      case QualClassNumber:
        return CkQualTokenType(CkNumberType);
      // Each class without a case of its own is checked as a label.
      default:
        return CkQualTokenType(CkLabelType);
    }
  }

 private:
  // VQQualSemanticValid compares results with 3 to decide on removal, and caps them at
  // QUALIFIERS_REPAIRED before they reach the caller.
  static constexpr int kUnusable = 3;

  // The result is the same whether or not a message is posted. Callers that only want to warn
  // ignore it.
  int fault(int subcode, const std::string& text, int severity = SEV_ERROR) {
    if (posts_) post_error("validatr", severity, kQualifierFault, subcode, "%s", text.c_str());
    return kUnusable;
  }
  std::string shown() const {
    return "/" + std::string(qualifier_.qual ? qualifier_.qual : "") + "=" + std::string(value_);
  }

  // Free text; `embedded_code` is the message for a qualifier within it.
  int CkQualText(int embedded_code, bool* has_embedded = nullptr) {
    if (!qualifier_.val) {
      // The replacement is a pair of double quotes, an empty quoted text, and not an empty string.
      if (corrects_) qualifier_.val = Qel_StringSave("\"\"");
      return QUALIFIER_WITHOUT_TEXT;
    }
    std::string_view text = value_;
    skip(text, " ");
    if (text.starts_with('"')) text.remove_prefix(1);
    // Only the part up to the closing quote is searched, or all of it if there is none. A leading
    // blank or opening quote was removed first, as the search would otherwise stop right there.
    if (ScanEmbedQual(text.substr(0, text.find('"')), 0) == text.npos) return QUALIFIERS_SOUND;
    if (has_embedded) *has_embedded = true;
    fault(embedded_code,
          "/" + std::string(qualifier_.qual) + " with embedded qualifiers " + std::string(value_),
          SEV_WARNING);
    return QUALIFIERS_SOUND;
  }

  // A note without a value is unusable, unlike other free text, so this is settled before
  // CkQualText could fill in an empty one. After that only has_embedded matters, since CkQualText
  // returns QUALIFIERS_SOUND for any value that is not null.
  int CkQualNote() {
    if (!qualifier_.val) return fault(8, "/note with no text ");
    bool has_embedded = false;
    CkQualText(9, &has_embedded);
    if (!has_embedded) return QUALIFIERS_SOUND;
    if (corrects_) {
      std::string text(value_);
      std::replace(text.begin(), text.end(), '"', '\'');
      // Each slash that starts a qualifier name becomes "_", as in "see _gene=abc", so the next
      // scan from the same place can't find it again and the loop ends.
      for (size_t at = 0; (at = ScanEmbedQual(text, at)) != text.npos;) text[at] = '_';
      // Both replacements swap one character for another, so the text fits back into the same
      // memory and its final null stays in place.
      std::copy(text.begin(), text.end(), qualifier_.val);
    }
    return QUALIFIERS_REPAIRED;
  }

  // A value is dropped but the qualifier stays, hence QUALIFIERS_REPAIRED and not the result of
  // fault. The message is built first because it reads the text that is then freed.
  int check_no_value() {
    if (value_.empty()) return QUALIFIERS_SOUND;
    fault(5, shown());
    if (corrects_) qualifier_.val = static_cast<char*>(Qel_MemFree(qualifier_.val));
    return QUALIFIERS_REPAIRED;
  }

  template <size_t N>
  int CkQualMatchToken(const char* const (&words)[N]) {
    if (!qualifier_.val) return fault(1, "NULL value for (" + std::string(qualifier_.qual) + ")");
    // The value must be a single word, and blanks may only follow it: "LEFT  " passes, "LEFT end"
    // fails with code 2. A leading blank makes the token empty and the remainder not blank, which
    // fails in the same way.
    const std::string token(value_.substr(0, value_.find(' ')));
    if (!is_blank(value_.substr(token.size()))) return fault(2, shown());
    if (MatchArrayStringIcase(words, N, token.c_str()) < 0) {
      return fault(1, "Value not in list of legal values " + shown());
    }
    return QUALIFIERS_SOUND;
  }

  // Each gives the place from which a word is wrong; npos when it is right.
  using TokenTest = size_t (*)(std::string_view token);
  static size_t check_digits(std::string_view token) {
    return token.find_first_not_of("0123456789");
  }
  // "[12]" is right. "[]" is wrong from 1, "[12" from its end at 3, and "[12]x" from 4.
  static size_t CkBracketType(std::string_view token) {
    if (!token.starts_with('[')) return 0;
    const size_t end = token.find_first_not_of("0123456789", 1);
    if (end == token.npos || end == 1 || token[end] != ']') return std::min(end, token.size());
    return end + 1 == token.size() ? token.npos : end + 1;
  }
  // One letter or digit anywhere is enough; without any, the fault is placed at the end of the
  // word.
  static size_t CkNumberType(std::string_view token) {
    return std::any_of(token.begin(), token.end(), is_alphanumeric) ? token.npos : token.size();
  }
  // A word that doesn't start with a digit passes at once. "12..34" passes as a range, and "5'end"
  // because letters follow the digits. "12" alone is wrong from its end, and "3+a" from 1. The
  // word must not be empty, as its first character is read.
  static size_t CkLabelType(std::string_view token) {
    if (!is_digit(token.front())) return token.npos;
    size_t start = std::min(check_digits(token), token.size());
    if (token.substr(start, 2) == "..") {
      start += 2;
      const size_t end = token.find_first_not_of("0123456789", start);
      if (end == token.npos && start < token.size()) return token.npos;
    }
    const std::string_view rest = token.substr(start);
    if (std::none_of(rest.begin(), rest.end(), is_letter)) return token.size();
    for (size_t i = start; i < token.size(); ++i) {
      if (!is_alphanumeric(token[i]) && std::string_view("-_'*").find(token[i]) == token.npos) {
        return i;
      }
    }
    return token.npos;
  }

  int CkQualTokenType(TokenTest test) {
    const std::string name(qualifier_.qual);
    if (value_.empty()) return fault(1, "Missing value /" + name + "=...");
    const std::string_view token = value_.substr(0, value_.find(' '));
    std::string_view rest = value_.substr(token.size());
    if (!is_blank(rest)) {
      skip(rest, " ");
      return fault(5, "extra text found " + shown() + ", at " + std::string(rest));
    }
    // An empty token here means the value is all blanks; it is faulted at 0 without calling the
    // test, which may read the first character. A test must give npos or a place no greater than
    // the token's length, or substr would throw.
    const size_t bad = token.empty() ? 0 : test(token);
    if (bad == token.npos) return QUALIFIERS_SOUND;
    return fault(1, name + "=" + std::string(value_) + ", at " + std::string(token.substr(bad)));
  }

  int CkQualEcnum() {
    // A result other than zero, such as the one for a null value, ends the check here.
    if (const int result = CkQualText(10)) return result;
    std::string_view text = value_;
    skip(text, " \"");
    // Digits, dashes and periods may come in any order and number. What stops the scan must be the
    // end or a closing quote; for "EC 1.1" the message shows the letter E and its character code,
    // 69.
    skip(text, "0123456789-.");
    if (text.empty() || text.front() == '"') return QUALIFIERS_SOUND;
    const char c = text.front();
    return fault(13, "At <" + std::string(1, c) + ">(" + std::to_string(int{c}) + ") " + shown());
  }

  // Takes "(5'site:YES,3'site:NO)", with the words in either case. Each step removes what it
  // matched, so the order of the two sites is fixed, while blanks and commas between them are
  // free.
  int CkQualSite() {
    const auto skip_answer = [](std::string_view& text) {
      return skip_word(text, "YES") || skip_word(text, "NO") || skip_word(text, "ABSENT");
    };
    std::string_view text = value_;
    if (!skip_word(text, "(5'site:")) return fault(14, "5' site " + shown());
    if (!skip_answer(text)) return fault(14, "not 'YES', 'NO' or 'ABSENT' " + shown());
    skip(text, " ,");
    if (!skip_word(text, "3'site:")) return fault(14, "3' site " + shown());
    if (!skip_answer(text)) return fault(14, "not 'YES', 'NO' or 'ABSENT' " + shown());
    if (!text.starts_with(')')) return fault(14, std::string(value_) + " " + shown());
    skip(text, " )");
    return text.empty() ? int{QUALIFIERS_SOUND} : fault(14, "extra characters " + shown());
  }

  // For "(pos:12..14,aa:Sec)" the position is cut off at the first comma, and ",aa:Sec)" goes on
  // to CkQualPosSeqaa.
  int CkQualPosaa() {
    std::string_view text = value_;
    if (!skip_word(text, "(pos:")) return fault(7, "Missing (pos: " + shown());
    skip(text, " ");
    const size_t comma = text.find(',');
    if (comma == text.npos) return fault(6, "Missing ',' " + shown());
    if (text.substr(0, comma).find_first_not_of("0123456789.") != text.npos) {
      return QUALIFIERS_SOUND;  // a location such as a complement, which is not looked at
    }
    return CkQualPosSeqaa(text.substr(comma));
  }
  // The text between "(seq:" and the comma is not examined.
  int CkQualSeqaa() {
    std::string_view text = value_;
    if (!skip_word(text, "(seq:")) return fault(12, "Missing (seq: " + shown());
    const size_t comma = text.find(',');
    if (comma == text.npos) return fault(6, "Missing ',' " + shown());
    return CkQualPosSeqaa(text.substr(comma));
  }
  // ",aa:Sec)"
  int CkQualPosSeqaa(std::string_view text) {
    skip(text, " ,");
    if (!skip_word(text, "aa:")) return fault(11, "Missing aa: " + shown());
    skip(text, " ");
    const size_t end = text.find(')');
    // Without a closing parenthesis the value is accepted and the symbol is not checked.
    if (end == text.npos) return QUALIFIERS_SOUND;
    std::string_view symbol = text.substr(0, end);
    while (symbol.ends_with(' ')) symbol.remove_suffix(1);
    // A symbol of one letter counts if ValidAminoAcid gives back that same letter; otherwise
    // amino_acid_letter has to know the symbol.
    const bool is_letter_itself =
        symbol.size() == 1 &&
        ValidAminoAcid(std::string(symbol).c_str()) == static_cast<uint8_t>(symbol.front());
    if (!amino_acid_letter(symbol) && !is_letter_itself) {
      return fault(11, "Bad aa abbreviation<" + std::string(symbol) + ">, " + shown());
    }
    text.remove_prefix(end);
    skip(text, " )");
    return text.empty() ? int{QUALIFIERS_SOUND} : fault(11, "Extra text after end " + shown());
  }

  VQQual& qualifier_;
  const std::string_view value_;
  const bool posts_, corrects_;
};

// Calls keep(qualifier) for each one that may be checked, and removes those for which it is false.
template <class Keep>
void filter(VQQual** qualifiers, Keep keep) {
  // free_where removes where its test is true, so keep is negated. Qualifiers to be left alone are
  // tested first, and keep never sees them.
  free_where(
      qualifiers, [&](VQQual& one) { return !is_left_alone(one) && !keep(one); }, VQQualFree);
}

// Looks up each name and then runs the value check for its class. Without corrects nothing is
// removed, but the result still reports what was found.
int VQQualSemanticValid(VQQual** qualifiers, bool posts, bool corrects) {
  int worst = QUALIFIERS_SOUND;
  filter(qualifiers, [&](VQQual& qualifier) {
    const int16_t number = VQQualNameValid(qualifier.qual);
    if (number < 0) {
      if (posts) {
        post_error("validatr", SEV_ERROR, kQualifierFault, 4, "%s",
                   qualifier.qual ? qualifier.qual : "");
      }
      worst = std::max<int>(worst, QUALIFIERS_REPAIRED);
      return !corrects;
    }
    const QualValueClass kind = x_ParFlat_VQQual_names()[size_t(number)].value_class;
    const int result = ValueCheck(qualifier, posts, corrects).run(kind);
    worst = std::max(worst, std::min<int>(result, QUALIFIERS_REPAIRED));
    // This uses the uncapped result, as the cap has already merged unusable values with repaired
    // ones in worst.
    return result < 3 || !corrects;
  });
  return worst;
}

}  // namespace

// Turns "(a,b)" into two qualifiers of the same name, "a" and "b", in that order. The first piece
// reuses the existing record, and each further one gets a new record linked in right behind the
// previous.
void SplitMultiValQual(VQQual** qualifiers) {
  for (VQQual& qualifier : each(*qualifiers)) {
    // A copy is needed: the pieces are views of it, and the qualifier's own text is freed in the
    // loop below.
    const std::string value(qualifier.val ? qualifier.val : "");
    if (MatchArrayStringIcase(kSplit, std::size(kSplit), qualifier.qual) < 0 || value.size() < 2 ||
        value.front() != '(' || value.back() != ')') {
      continue;
    }
    std::string_view rest = std::string_view(value).substr(1, value.size() - 2);
    // A single value such as "(4)" just loses its parentheses, without a message.
    if (rest.find(',') != rest.npos) {
      post_error("validatr", SEV_WARNING, kQualifierFault, 3, "Splited qualifier %s",
                 qualifier.qual);
    }
    VQQual* at = &qualifier;
    for (bool is_first = true;; is_first = false) {
      // With no comma left, end is the length of the remainder, which marks the last piece. For
      // "(a,)" that last piece is empty.
      const size_t end = std::min(rest.find(','), rest.size());
      if (!is_first) {
        VQQual* more = VQQualNew();
        more->qual = Qel_StringSave(qualifier.qual);
        more->next = std::exchange(at->next, more);
        at = more;
      }
      const bool is_last = end == rest.size();
      const std::string piece(rest.substr(0, end));
      Qel_MemFree(at->val);
      at->val = is_last ? Qel_StringSave(piece.c_str()) : Qel_StringSaveNoNull(piece.c_str());
      if (is_last) break;
      rest.remove_prefix(end + 1);
    }
  }
}

int VQFeatKeyQualValid(const PubSet* citations, int16_t key_number, VQQual** qualifiers,
                       bool error_msgs, bool perform_corrections) {
  // The number is used as an index without a check, so it must be that of an existing row.
  const FeatureKeyRow& key = x_ParFlat_VQFeat()[size_t(key_number)];
  // Splitting takes place whatever the two flags say, and comes first so that each value is
  // checked by itself.
  SplitMultiValQual(qualifiers);
  int result = VQQualSemanticValid(qualifiers, error_msgs, perform_corrections);
  filter(qualifiers, [&](VQQual& qualifier) {
    if (VQQualValidToAdd(key_number, qualifier.qual)) return true;
    if (error_msgs) {
      post_error("validatr", SEV_ERROR, kKeyFault, 3, "%s", qualifier.qual ? qualifier.qual : "");
    }
    result = std::max<int>(result, QUALIFIERS_REPAIRED);
    return !perform_corrections;
  });
  // This runs after the removals, so a required qualifier that was removed for a bad value counts
  // as missing.
  for (const int16_t wanted : key.must_have()) {
    const auto all = each(*qualifiers);
    const bool is_there = std::any_of(all.begin(), all.end(), [&](const VQQual& qualifier) {
      return VQQualNameValid(qualifier.qual) == wanted;
    });
    const char* name = x_ParFlat_VQQual_names()[size_t(wanted)].name;
    // Citations handed in by the caller stand in for a required "citation" qualifier.
    if (is_there || (citations && std::string_view(name) == "citation")) continue;
    if (error_msgs) post_error("validatr", SEV_ERROR, kKeyFault, 2, "%s", name);
    // This replaces any earlier result. Without perform_corrections, a missing qualifier leaves
    // the result as it was.
    if (perform_corrections) result = QUALIFIER_MISSING;
  }
  return result;
}

const char* VQFeatErrSpec(uint8_t number) {
  static constexpr const char* kNames[] = {
      "MissMandQual",         "QualNotFound",           "UnkQual",
      "BadQualValPosaa",      "BadQualValText",         "BadQualValBracketInt",
      "BadQualValSeqaa",      "BadQualValNot1or2or3",   "BadQualValSite",
      "BadQualValNotLorRorB", "BadQualValBadEcnum",     "BadQualValExporNotexp",
      "BadQualValFeatLabel",  "BadQualValNotInteger",   "BadQualValNotInStringList",
      "BadQualValFlabelBase", "BadQualValFlabelDbname", "NoValueQualHasVal",
      "EmbeddedQual",         "EmbeddedQualInNote",
  };
  // Numbers start at 1, so 1 gives "MissMandQual" and 20 "EmbeddedQualInNote". Zero and anything
  // above 20 give the fallback text.
  return number >= 1 && number <= std::size(kNames) ? kNames[number - 1] : "AddMoreInVQFeatErrSpec";
}

}  // namespace quorl
