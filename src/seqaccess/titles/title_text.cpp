/*
 * Holds the text rules that the title makers share: trimming, comparing without regard to case,
 * marks, strains, clones, fly gene names, organelle words and patent titles. The functions keep no
 * state; they return a result or change the string they are given. Searches that ignore case all
 * go through one helper. The organelle words lie in two constant tables, the record table being
 * derived from the FASTA one, so a change to the first reaches the second.
 */
#include "seqaccess/titles/title_text.h"

#include <algorithm>
#include <array>
#include <cctype>

#include "objects/citation/bibliography.h"
#include "objects/location.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// The row number is the source's genome code, so rows may not be moved or left out; codes without
// a word keep an empty row.
constexpr std::array kFastaOrganelles = std::to_array<Organelle>({
    {"", "", ""},
    {"", "", ""},
    {"chloroplast", "chloroplast", "chloroplast"},
    {"chromoplast", "chromoplast", "chromoplast"},
    {"kinetoplast", "kinetoplast", "kinetoplast"},
    {"mitochondrial", "mitochondrion", "mitochondrial"},
    {"plastid", "plastid", "plastid"},
    {"macronuclear", "macronuclear", ""},
    {"extrachrom", "extrachromosomal", ""},
    {"plasmid", "plasmid", ""},
    {"", "", ""},
    {"", "", ""},
    {"cyanelle", "cyanelle", "cyanelle"},
    {"proviral", "provirus", "proviral"},
    {"virus", "virus", "virus"},
    {"nucleomorph", "nucleomorph", ""},
    {"apicoplast", "apicoplast", "apicoplast"},
    {"leucoplast", "leucoplast", "leucoplast"},
    {"protoplast", "protoplast", "proplastid"},
    {"", "", "endogenous virus"},
    {"", "", "hydrogenosome"},
    {"", "", "chromosome"},
    {"", "", "chromatophore"},
});

// Copies the FASTA table and changes row 8 and the rows from 18 on, which use their whole-genome
// word in all places. A row added at the end falls under this rule, too.
constexpr auto kRecordOrganelles = [] {
  auto table = kFastaOrganelles;
  table[8].with_plasmid = "extrachromosomal";
  for (size_t genome = 18; genome < table.size(); ++genome) {
    table[genome].with_plasmid = table[genome].by_itself = table[genome].in_whole_genomes;
  }
  return table;
}();

void trim_end(std::string* text, std::string_view characters) {
  // If nothing but these characters is found, npos + 1 wraps to 0 and the text becomes empty.
  text->resize(text->find_last_not_of(characters) + 1);
}

bool same_letter(char a, char b) { return to_upper(a) == to_upper(b); }

std::string_view::const_iterator find_ignoring_case(std::string_view text,
                                                    std::string_view phrase) {
  return std::search(text.begin(), text.end(), phrase.begin(), phrase.end(), same_letter);
}

// The length of the gene name at the start of the text, 0 for none.
size_t fly_gene_length(std::string_view text) {
  // "CG1234-PA" passes: the digits end at 6, "-P" follows, then one letter, and the length is 9.
  // "CG1234-PAB" fails, because the name must end there or be followed by a comma, semicolon or
  // blank.
  if (!text.starts_with("CG")) return 0;
  size_t at = 2;
  while (at < text.size() && is_digit(text[at])) ++at;
  if (text.substr(at, 2) != "-P" || at + 2 >= text.size() || !is_letter(text[at + 2])) return 0;
  at += 3;
  const bool ends = at == text.size() || text[at] == ',' || text[at] == ';' || text[at] == ' ';
  return ends ? at : 0;
}

}  // namespace

void TrimPunctuationFromEnd(std::string* text) { trim_end(text, " ,.;~"); }
void TrimNonPeriodPunctuationFromEnd(std::string* text) { trim_end(text, " ,;~"); }
void trim_blanks(std::string* text) {
  trim_end(text, " \t\r\n");
  text->erase(0, text->find_first_not_of(" \t\r\n"));
}

bool contains(std::string_view text, std::string_view phrase) {
  return text.find(phrase) != text.npos;
}

bool contains_ignoring_case(std::string_view text, std::string_view phrase) {
  return find_ignoring_case(text, phrase) != text.end();
}

bool same_ignoring_case(std::string_view a, std::string_view b) {
  // With equal sizes, a match can only start at the beginning, so this compares the whole of both.
  return a.size() == b.size() && find_ignoring_case(a, b) == a.begin();
}

std::string_view DoTpaPrefix(std::string_view* title, bool third_party, bool experimental,
                             bool inferential, bool transcriptome) {
  const auto begins_with = [title](std::string_view mark) {
    return same_ignoring_case(title->substr(0, mark.size()), mark);
  };
  // An empty title gets no mark, so callers can still see that it is empty.
  if (title->empty() || (!transcriptome && !third_party)) return "";
  const std::string_view mark = transcriptome  ? "TSA: "
                                : experimental ? "TPA_exp: "
                                : inferential  ? "TPA_inf: "
                                               : "TPA: ";
  // A title that has the right mark keeps it and gets no second one.
  if (begins_with(mark)) return "";
  // Turns "TPA: x" of an experimental record into "x" with the mark "TPA_exp: "; the caller must
  // join the two after the call.
  if (!transcriptome && begins_with("TPA: ")) title->remove_prefix(5);
  return mark;
}

bool StrainNotAtEndOfTaxname(std::string_view name, std::string_view strain, TitleRules rules) {
  const size_t first = name.find(' ');
  const size_t second = first == name.npos ? first : name.find(' ', first + 1);
  // Only what follows the first two words can be a strain, so a name such as "Zea mays" lacks it
  // by definition.
  if (second == name.npos || strain.empty()) return true;
  const std::string_view rest = name.substr(second + 1);
  const auto found =
      rules == TitleRules::fasta
          ? find_ignoring_case(rest, strain)
          : std::find_end(rest.begin(), rest.end(), strain.begin(), strain.end(), same_letter);
  if (found == rest.end()) return true;
  // This stays inside `name` even if the match opens `rest`, since a blank stands before it.
  const char before = *(found - 1);
  const std::string_view behind = rest.substr(found - rest.begin() + strain.size());
  // Text behind the strain means that it is not at the end, except for a closing quote that
  // matches one before it, as in 'B73'.
  if (!behind.empty()) return behind != "'" || before != '\'';
  // The strain must start a word. For "K/12" and strain "12", FASTA rules do not accept the slash
  // as a border, while record rules accept any punctuation.
  return rules == TitleRules::fasta
             ? !contains(" -.:;", {&before, 1})
             : !std::isspace(uint8_t(before)) && !std::ispunct(uint8_t(before));
}

int32_t GetNumClones(std::string_view clones) {
  // Counts separators, so "a;b;c" gives 3.
  return clones.empty() ? 0 : int32_t(std::count(clones.begin(), clones.end(), ';')) + 1;
}

bool NotSpecialTaxName(std::string_view name) {
  return !same_ignoring_case(name, "synthetic construct") &&
         !same_ignoring_case(name, "artificial sequence") && !contains(name, "vector") &&
         !contains(name, "Vector");
}

void LowercasePlasmidOrElement(std::string* text) {
  // Starts at 1 to leave the first letter of the title alone.
  for (size_t at = 1; at < text->size(); ++at) {
    const std::string_view rest = std::string_view(*text).substr(at);
    for (std::string_view word : {"plasmid", "element"}) {
      if (same_ignoring_case(rest.substr(0, word.size()), word)) (*text)[at] = to_lower(rest[0]);
    }
  }
}

bool IsFlyCG(std::string_view word) { return fly_gene_length(word) > 0; }

void ReplaceFlyDashPwithDashR(std::string* text) {
  // Tries the start of each word and changes only the first gene name found: in "CG1234-PA" the
  // length is 9, and the letter at 7 becomes R.
  for (size_t at = 0; at < text->size(); at = text->find(' ', at) + 1) {
    if (const size_t length = fly_gene_length(std::string_view(*text).substr(at))) {
      (*text)[at + length - 2] = 'R';
      return;
    }
    // Without this return, npos + 1 would wrap to 0 and the loop would start over without end.
    if (text->find(' ', at) == text->npos) return;
  }
}

const Organelle& organelle(uint8_t genome, TitleRules rules) {
  const auto& table = rules == TitleRules::fasta ? kFastaOrganelles : kRecordOrganelles;
  // An unknown genome code gets row 0, which has no words. The reference is to a constant table
  // and stays valid.
  return table[genome < table.size() ? genome : 0];
}

bool is_viral_name(std::string_view name) {
  return contains_ignoring_case(name, "virus") || contains_ignoring_case(name, "phage");
}

std::string patent_title(const PatentSeqId* patent) {
  const IdPat* citation = patent->cit;
  const char* country = citation && citation->country ? citation->country : "";
  // The application number stands in if the patent number is null or empty. Sequence 5 with
  // country "US" and number "123" gives "Sequence 5 from Patent US 123"; without a citation the
  // text ends in blanks, which both title makers trim.
  const char* number = !citation                               ? nullptr
                       : citation->number && *citation->number ? citation->number
                                                               : citation->app_number;
  return "Sequence " + std::to_string(patent->seqid) + " from Patent " + country + " " +
         (number ? number : "");
}

}  // namespace quorl
