/*
 * Judges texts such as product names against tables of suspect phrases, where the two tables of
 * terms pair each phrase with the rule that decides whether it counts. A rule takes the pattern
 * first and the text second, and returns true for a suspect text; rules that know by themselves
 * what to look for ignore the pattern. Searches for whole words pass through
 * DoesStringContainPhrase to find_phrase, while the plain ones go straight to find_text. The
 * tables are handed out as constant spans, and SummarizeSuspectPhraseFunc puts a rule into words.
 * Nothing is changed by a call, so calls may come in any order.
 */
#include "discrepancy/phrases.h"

#include <algorithm>
#include <string>

#include "record_utils/texts.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {
namespace {

// With both ends given, equal also compares lengths, so "iron" is not the same as "iron permease".
bool same(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return to_upper(x) == to_upper(y); });
}
bool begins(std::string_view text, std::string_view word) {
  // substr stops at the end of the text, so a text shorter than the word is just unequal and needs
  // no check of its own.
  return same(text.substr(0, word.size()), word);
}
bool has(std::string_view text, std::string_view phrase) {
  return find_text(text, phrase, {}) != text.npos;
}

constexpr std::string_view kPunctuation = ",-./:_";

bool NormalSearch(std::string_view pattern, std::string_view text) { return has(text, pattern); }
// The pattern must be the entire text: "Protein" alone is suspect as a name, "protein kinase" is
// not.
bool IsSingleWord(std::string_view pattern, std::string_view text) { return same(text, pattern); }

// The arguments change places here: rules have the pattern first, DoesStringContainPhrase the
// text. Case matters for terms such as "EST", which would otherwise also be found in the word
// "est".
bool ContainsWholeWordCaseSensitive(std::string_view pattern, std::string_view text) {
  return DoesStringContainPhrase(text, pattern, true, true);
}

// The term must not have a letter in front of it, but may run on behind, so that "N-term" covers
// "N-terminal". The word "domain" anywhere in the text excuses it: "N-terminal protease" is
// suspect, "N-terminal domain protease" is not.
bool ProductContainsTerm(std::string_view pattern, std::string_view text) {
  const size_t at = find_text(text, pattern, {});
  return at != text.npos && (at == 0 || !is_letter(text[at - 1])) && !has(text, "domain");
}

// "alpha/beta fold", but not the name of a gene.
bool EndsWithFold(std::string_view, std::string_view text) {
  // Without this, size() - 4 would wrap around for a short text and substr would throw.
  if (text.size() <= 3) return false;
  const std::string_view end = text.substr(text.size() - 4);
  // Only the exact spellings "folD" and "FolD" are taken for the gene; "fold", "Fold" and "FOLD"
  // all count.
  return same(end, "fold") && end != "folD" && end != "FolD";
}

// Looks for a small "s" that ends the text or stands before a comma, behind at least three letters
// of the same word. "kinases" has six letters before its last "s" and an "e" next to it, so it
// counts; "gas" has only two letters before it. Endings in "is", "ss" and "us" are passed over, as
// in "virus".
bool MayContainPlural(std::string_view, std::string_view text) {
  size_t letters = 0;  // of this word, before the current one
  for (size_t i = 0; i < text.size(); ++i) {
    const bool ends = i + 1 == text.size() || text[i + 1] == ',';
    // text[i - 1] exists here because at least three letters were counted before this one.
    if (text[i] == 's' && letters >= 3 && ends &&
        std::string_view("isu").find(text[i - 1]) == std::string_view::npos) {
      return true;
    }
    // Anything but a letter starts a new word, so letters are not added up across a space or
    // hyphen.
    letters = is_letter(text[i]) ? letters + 1 : 0;
  }
  return false;
}

// A cofactor may stand in them, but only the first opening one of each kind is excused.
bool ContainsBracketsOrParentheses(std::string_view, std::string_view text) {
  for (const char open : {'[', '('}) {
    const size_t at = text.find(open);
    if (at != text.npos && !begins(text.substr(at + 1), "NAD")) return true;
  }
  return text.find_first_of("])") != text.npos;
}

bool EndsWithPunct(std::string_view, std::string_view text) {
  return !text.empty() && kPunctuation.find(text.back()) != kPunctuation.npos;
}
bool BeginsWithPunct(std::string_view, std::string_view text) {
  return !text.empty() && kPunctuation.find(text.front()) != kPunctuation.npos;
}

// Either of the two set expressions excuses the whole text, even if the pattern occurs in it a
// second time.
bool ContainsUnknownName(std::string_view pattern, std::string_view text) {
  return has(text, pattern) && !has(text, "protein of unknown function") &&
         !has(text, "domain of unknown function");
}

// Allowed only between the name of a family and its one digit: "MFS_1".
bool ContainsUnderscore(std::string_view, std::string_view text) {
  // Every underscore has to pass; the first that does not settles the matter.
  for (size_t at = text.find('_'); at != text.npos; at = text.find('_', at + 1)) {
    // Rules out an underscore without room for a family's name before it or a digit behind it. The
    // reads below rely on both.
    if (at < 3 || at + 1 == text.size()) return true;
    const std::string_view family = text.substr(at - 3, 3);
    // "MFS_1" and "MFS_1 transporter" pass, "MFS_12" does not, since a second digit follows.
    const bool has_one_digit =
        is_digit(text[at + 1]) && (at + 2 == text.size() || !is_digit(text[at + 2]));
    if ((family != "MFS" && family != "TPR" && family != "AAA") || !has_one_digit) return true;
  }
  return false;
}

// The numbers of some families, insertion sequences and cytochromes are long by nature.
bool may_have_long_number(std::string_view text, size_t at) {
  if (at < 3) return false;
  const std::string_view family = text.substr(at - 3, 3);
  if (family == "DUF" || family == "UPF") return true;
  if (at >= 14 && same(text.substr(at - 14, 14), "transposase IS")) return true;
  return at >= 12 && is_letter(text[at - 1]) && begins(text.substr(at - 12), "cytochrome ");
}

// Counts digits in a row and starts again at anything else, so "12-34" is fine and "123" is not.
bool ThreeOrMoreNumbersTogether(std::string_view, std::string_view text) {
  int count = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    if (!is_digit(text[at])) {
      // Passes over the whole number at its first digit. Its later digits no longer have the
      // family right before them: in "DUF1234" the digits 2, 3 and 4 would add up to three.
      count = 0;
    } else if (may_have_long_number(text, at)) {
      while (at + 1 < text.size() && is_digit(text[at + 1])) ++at;
      count = 0;
    } else if (++count == 3) {
      return true;
    }
  }
  return false;
}

// A text without letters, such as "123", is not one in capitals, hence the first test. Digits and
// signs do not matter otherwise: "ABC-1" counts.
bool AllCapitalLetters(std::string_view, std::string_view text) {
  return std::any_of(text.begin(), text.end(), is_letter) &&
         std::none_of(text.begin(), text.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

bool ContainsUnbalancedParentheses(std::string_view, std::string_view text) {
  // A stack of the brackets still open, the innermost at the back.
  std::string open;
  for (const char c : text) {
    if (c == '(' || c == '[') open += c;
    if (c != ')' && c != ']') continue;
    // A closing bracket must match the innermost open one. In "(a[b)" the ")" meets "[", so the
    // text is unbalanced although an opening "(" exists.
    if (open.empty() || open.back() != (c == ')' ? '(' : '[')) return true;
    open.pop_back();
  }
  // What was opened and not closed is left over here.
  return !open.empty();
}

// The first text is what the rule looks for, except with rules that ignore their pattern, where it
// merely names the problem, as in "all capital letters". Misspelled phrases are meant literally:
// to correct one is to stop finding the mistake. The term of two spaces depends on NormalSearch,
// because DoesStringContainPhrase turns down a blank phrase.
constexpr SuspectTerm kProductTerms[] = {
    {"like", EndsWithPattern},
    {"repeat", EndsWithPattern},
    {"domain", EndsWithPattern},
    {"fold", EndsWithFold},
    {"motif", EndsWithPattern},
    {"related", EndsWithPattern},
    {"binding", EndsWithPattern},
    {"containing", StartsWithPattern},
    {"from", StartsWithPattern},
    {"N-term", ProductContainsTerm},
    {"N term", ProductContainsTerm},
    {"C-term", ProductContainsTerm},
    {"C term", ProductContainsTerm},
    {"may contain a plural", MayContainPlural},
    {"Brackets or parenthesis [] ()", ContainsBracketsOrParentheses},
    {"ending with period, comma, hyphen, underscore, colon, or forward slash", EndsWithPunct},
    {"beginning with period, comma, or hyphen", BeginsWithPunct},
    {"unknown", ContainsUnknownName},
    {"ZUZ", ContainsWholeWordCaseSensitive},
    {"EST", ContainsWholeWordCaseSensitive},
    {"Subtilis", ContainsWholeWord},
    {"coli", ContainsWholeWord},
    {"pseudo", ContainsWholeWord},
    {"Yersinia", ContainsWholeWord},
    {"gene", ContainsWholeWord},
    {"genes", ContainsWholeWord},
    {"homo", ContainsWholeWord},
    {"protein", IsSingleWord},
    {"putative", IsSingleWord},
    {"probable", IsSingleWord},
    {"protein-containing", IsSingleWord},
    {"protein containing", IsSingleWord},
    {"transposase of", IsSingleWord},
    {"hypothetical", IsSingleWord},
    {"conserved hypothetical", IsSingleWord},
    {"conserved", IsSingleWord},
    {"purine", IsSingleWord},
    {"iron", IsSingleWord},
    {"phage", IsSingleWord},
    {"insertion sequence", IsSingleWord},
    {"transposon", IsSingleWord},
    {"signal peptide", IsSingleWord},
    {"NAD", IsSingleWord},
    {"p-loop", IsSingleWord},
    {"helix-turn-helix", IsSingleWord},
    {"domain family", IsSingleWord},
    {"PASTA", IsSingleWord},
    {"zinc finger", IsSingleWord},
    {"amino acid", IsSingleWord},
    {"peptide", IsSingleWord},
    {"citrate", IsSingleWord},
    {"PTS system", IsSingleWord},
    {"putative protein", IsSingleWord},
    {"putative enzyme", IsSingleWord},
    {"enzyme", IsSingleWord},
    {"Similar to", NormalSearch},
    {"Related to", NormalSearch},
    {"interrupt", NormalSearch},
    {"Homolog", NormalSearch},
    {"Homologue", NormalSearch},
    {"Fragment", NormalSearch},
    {"Frameshift", NormalSearch},
    {"Intein", NormalSearch},
    {"Chloroplast", NormalSearch},
    {"Mitochondrial", NormalSearch},
    {"puatative", NormalSearch},
    {"putaive", NormalSearch},
    {"putaitve", NormalSearch},
    {"putatitve", NormalSearch},
    {"putataive", NormalSearch},
    {"putatuve", NormalSearch},
    {"ortholog", NormalSearch},
    {"orthologue", NormalSearch},
    {"paralog", NormalSearch},
    {"paralogue", NormalSearch},
    {"bifunctional protein", NormalSearch},
    {"pseudogene", NormalSearch},
    {"frame shift", NormalSearch},
    {"protien", NormalSearch},
    {"partial", NormalSearch},
    {"B.subtilis", NormalSearch},
    {"E.coli", NormalSearch},
    {"Escherichia", NormalSearch},
    {"Bacillus", NormalSearch},
    {"Staphlococcus", NormalSearch},
    {"aureus", NormalSearch},
    {"Salmonella", NormalSearch},
    {"Streptococcus", NormalSearch},
    {"Staphlococcal", NormalSearch},
    {"streptococcal", NormalSearch},
    {"Helicobacter", NormalSearch},
    {"pylori", NormalSearch},
    {"Campylobacter", NormalSearch},
    {"Jejuni", NormalSearch},
    {"Pestis", NormalSearch},
    {"Rhodobacter", NormalSearch},
    {"sphaeroides", NormalSearch},
    {"or related", NormalSearch},
    {"authentic point mutation", NormalSearch},
    {"novel protein", NormalSearch},
    {"ttg start", NormalSearch},
    {"domain protein domain protein", NormalSearch},
    {"deletion", NormalSearch},
    {"truncat", NormalSearch},
    {"hypothteical", NormalSearch},
    {"hypotethical", NormalSearch},
    {"hypothetcial", NormalSearch},
    {"consevered", NormalSearch},
    {"cotaining", NormalSearch},
    {"gIycerol", NormalSearch},
    {"haemagglutination", NormalSearch},
    {"family family", NormalSearch},
    {"domain domain", NormalSearch},
    {"putative, putative", NormalSearch},
    {"putative putative", NormalSearch},
    {"putative probable", NormalSearch},
    {"probable putative", NormalSearch},
    {"similar", NormalSearch},
    {"characterisation", NormalSearch},
    {"uncharacterised", NormalSearch},
    {"putatvie", NormalSearch},
    {"putaitve", NormalSearch},
    {"simmilar", NormalSearch},
    {"ribosoml", NormalSearch},
    {"transcirbed", NormalSearch},
    {"recognised", NormalSearch},
    {"heam", NormalSearch},
    {"haem", NormalSearch},
    {"golgi", NormalSearch},
    {"active site", NormalSearch},
    {"human", NormalSearch},
    {"Arabidopsis", NormalSearch},
    {"domian", NormalSearch},
    {"facotr", NormalSearch},
    {"proein", NormalSearch},
    {"trnasporter", NormalSearch},
    {"tranporter", NormalSearch},
    {"proteinn", NormalSearch},
    {"homo sapiens", NormalSearch},
    {"sapiens", NormalSearch},
    {"Transmebrane", NormalSearch},
    {"Transemembrane", NormalSearch},
    {"Intiation", NormalSearch},
    {"Portein", NormalSearch},
    {"protrein", NormalSearch},
    {"hypotehtical", NormalSearch},
    {"?", NormalSearch},
    {"#", NormalSearch},
    {". ", NormalSearch},
    {"_", ContainsUnderscore},
    {"three or more numbers together", ThreeOrMoreNumbersTogether},
    {"putaitive", NormalSearch},
    {"putatve", NormalSearch},
    {"hypothtical", NormalSearch},
    {"hypotheical", NormalSearch},
    {"meausure", NormalSearch},
    {"flageller", NormalSearch},
    {"tumour", NormalSearch},
    {"dimerising", NormalSearch},
    {"dimerisation", NormalSearch},
    {"nucelar", NormalSearch},
    {"nulcear", NormalSearch},
    {"proteine", NormalSearch},
    {"unkown", NormalSearch},
    {"periplsmic", NormalSearch},
    {"molybopterin", NormalSearch},
    {"molydopterin", NormalSearch},
    {"contain", ContainsWholeWord},
    {"start codon", ContainsWholeWord},
    {"Includes:", ContainsWholeWord},
    {"inactivated derivative", ContainsWholeWord},
    {"  ", NormalSearch},
    {"all capital letters", AllCapitalLetters},
    {"unbalanced brackets or parentheses", ContainsUnbalancedParentheses},
};

// Here "-like" has its hyphen, so a text that ends in "like" without one does not match, unlike
// with the table above. "pseudo" has a rule of its own that lets pseudouridine pass.
constexpr SuspectTerm kCdsProductTerms[] = {
    {"-like", EndsWithPattern},        {"pseudo", ContainsPseudo},
    {"fragment", ContainsWholeWord},   {"similar", ContainsWholeWord},
    {"frameshift", ContainsWholeWord}, {"partial", ContainsWholeWord},
    {"homolog", ContainsWholeWord},    {"paralog", ContainsWholeWord},
    {"ortholog", ContainsWholeWord},   {"gene", ContainsWholeWord},
    {"genes", ContainsWholeWord},      {"related", ContainsWholeWord},
    {"terminus", ContainsWholeWord},   {"N-terminus", ContainsWholeWord},
    {"C-terminus", ContainsWholeWord}, {"frame", ContainsWholeWord},
};

// Unlike the tables of terms, these lists hold no rules, so whoever goes through them decides
// about case and whole words.
constexpr const char* kSuspectPhrases[] = {"fragment", "frameshift", "%",
                                           "E-value",  "E value",    "Evalue"};
constexpr const char* kNotePhrases[] = {"homolog", "homologue"};

constexpr const char* kFlatFilePhrases[] = {
    "univeristy",
    "univerisity",
    "univercity",
    "uiniversity",
    "uinversity",
    "univesity",
    "putatvie",
    "putaitve",
    "protien",
    "homologue",
    "orthologue",
    "paralogue",
    "simmilar",
    "Insitiute",
    "Instutite",
    "instute",
    "institue",
    "insitute",
    "insititute",
    "ribosoml",
    "transcirbed",
    "Agricultutral",
    "characterised",
    "recognised",
    "resaerch",
    "characterisation",
    "charaterization",
    "localisation",
    "clonging",
    "anaemia",
    "heam",
    "haem",
    "tumour",
    "technlogy",
    "technolgy",
    "biotechnlogy",
    "biotechnolgy",
    "biotechology",
    "enviroment",
    "hypotetical",
    "puatative",
    "putaive",
    "putatitve",
    "putataive",
    "putatuve",
    "cotaining",
    "uncharacterised",
    "hypothteical",
    "hypotethical",
    "hypothetcial",
    "consevered",
    "haemagglutination",
    "oxydase",
    "colour",
    "indepedent",
    "reserch",
    "agricultral",
    "Bacilllus",
    "catalize",
    "localise",
    "subitilus",
    "P.R.Chian",
    "PRChian",
    "phylogentic",
    "pylogeny",
    "reseach",
    "ribossomal",
    "mithocon",
    "scencies",
    "scinece",
    "enivronment",
    "structual",
    "faecal",
    "sulfer",
};
// For use as whole words: looked for anywhere, "chian" would also be found in "Chianti".
constexpr const char* kFlatFileWords[] = {
    "chian", "casette", "diveristy", "unversity", "varent",
};

}  // namespace

// The spans take their lengths from the arrays, so a new entry needs no other change. The arrays
// last as long as the program, which keeps the spans valid.
const std::span<const SuspectTerm> suspect_product_terms = kProductTerms;
const std::span<const SuspectTerm> cds_product_find = kCdsProductTerms;
const std::span<const char* const> suspect_phrases = kSuspectPhrases;
const std::span<const char* const> suspicious_note_phrases = kNotePhrases;
const std::span<const char* const> flatfile_find_list_oncaller = kFlatFilePhrases;
const std::span<const char* const> flatfile_find_list_oncaller_wholeword = kFlatFileWords;

// Finds the first place from `start` on that fits, or npos. For a whole word, only a letter next
// to it spoils a match; digits, signs and the ends of the text do not. So "gene" is found in
// "gene2" but not in "genes".
size_t find_phrase(std::string_view text, std::string_view phrase, bool case_sensitive,
                   bool whole_word, size_t start) {
  const FindHow how{.case_sensitive = case_sensitive};
  // A place that was turned down is left by one character only, so that a later match is not
  // missed: in "genes and gene" the one at 0 fails because of the "s", and the one at 10 is
  // returned.
  for (size_t at = start; (at = find_text(text, phrase, how, at)) != text.npos; ++at) {
    const size_t end = at + phrase.size();
    if (!whole_word ||
        ((at == 0 || !is_letter(text[at - 1])) && (end == text.size() || !is_letter(text[end])))) {
      return at;
    }
  }
  return text.npos;
}

// A text or phrase that is empty or blank never matches. Trimming serves this test only; the
// search itself uses both with their spaces.
bool DoesStringContainPhrase(std::string_view text, std::string_view phrase, bool case_sensitive,
                             bool whole_word) {
  return !trimmed(text).empty() && !trimmed(phrase).empty() &&
         find_phrase(text, phrase, case_sensitive, whole_word) != text.npos;
}

// A null text contains nothing.
bool contains_any_case(const char* text, std::string_view phrase) {
  return text && DoesStringContainPhrase(text, phrase, false, false);
}

// Stops at the first phrase found. The text may be null, which gives false, but no phrase may be,
// since each is turned into a string_view.
bool contains_any_of(const char* text, std::initializer_list<const char*> phrases) {
  return std::any_of(phrases.begin(), phrases.end(),
                     [&](const char* phrase) { return contains_any_case(text, phrase); });
}

bool EndsWithPattern(std::string_view pattern, std::string_view text) {
  // The lengths are compared first because the subtraction would wrap around for a text shorter
  // than the pattern.
  return text.size() >= pattern.size() && same(text.substr(text.size() - pattern.size()), pattern);
}
bool StartsWithPattern(std::string_view pattern, std::string_view text) {
  return begins(text, pattern);
}
bool ContainsWholeWord(std::string_view pattern, std::string_view text) {
  return DoesStringContainPhrase(text, pattern, false, true);
}

// Looks at each "pseudo" in turn, so one harmless word does not excuse the rest: "pseudouridine
// synthase" passes, while "pseudouridine synthase pseudogene" is caught at its second one.
bool ContainsPseudo(std::string_view, std::string_view text) {
  constexpr std::string_view kPseudo = "pseudo";
  for (size_t at = 0; (at = find_text(text, kPseudo, {}, at)) != text.npos; at += kPseudo.size()) {
    if (!text.substr(at).starts_with("pseudouridine")) return true;
  }
  return false;
}

// Tells rules apart by the address of the function, so a rule must be passed as the very function
// and not wrapped in another.
const char* SummarizeSuspectPhraseFunc(SuspectRule rule) {
  if (!rule) return "NULL function";
  if (rule == EndsWithPattern) return "occurs at end of text";
  if (rule == StartsWithPattern) return "occurs at beginning of text";
  if (rule == ContainsWholeWord) return "contains phrase as whole word";
  if (rule == ContainsWholeWordCaseSensitive) {
    return "contains phrase as whole word, case sensitive";
  }
  if (rule == IsSingleWord) return "entire text matches (not case sensitive)";
  if (rule == NormalSearch) return "contains phrase anywhere, not case sensitive";
  // Rules with no branch above end up here, such as MayContainPlural or ContainsPseudo; so does a
  // new rule until it gets its own words.
  return "special rules";
}

}  // namespace quorl
