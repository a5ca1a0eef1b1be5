#include "seqaccess/flat_terms/amino_acid_names.h"

#include <algorithm>
#include <cstring>

#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/text/text_edit.h"

namespace quorl {

namespace {

struct AminoAcidName {
  std::string_view abbreviation;
  uint8_t letter;
};
constexpr AminoAcidName kNames[] = {
    {"Ala", 'A'}, {"Asx", 'B'}, {"Cys", 'C'},  {"Asp", 'D'},   {"Glu", 'E'}, {"Phe", 'F'},
    {"Gly", 'G'}, {"His", 'H'}, {"Ile", 'I'},  {"Xle", 'J'},   {"Lys", 'K'}, {"Leu", 'L'},
    {"Met", 'M'}, {"Asn", 'N'}, {"Pyl", 'O'},  {"Pro", 'P'},   {"Gln", 'Q'}, {"Arg", 'R'},
    {"Ser", 'S'}, {"Thr", 'T'}, {"Val", 'V'},  {"Trp", 'W'},   {"Sec", 'U'}, {"Xxx", 'X'},
    {"Tyr", 'Y'}, {"Glx", 'Z'}, {"TERM", '*'}, {"OTHER", 'X'},
};

}  // namespace

std::optional<uint8_t> amino_acid_letter(std::string_view abbreviation) {
  for (const AminoAcidName& name : kNames) {
    if (std::ranges::equal(name.abbreviation, abbreviation, {}, to_upper, to_upper)) {
      return name.letter;
    }
  }
  return std::nullopt;
}

uint8_t ValidAminoAcid(const char* text) {
  const std::string_view name = text ? text : "";
  if (const auto letter = amino_acid_letter(name)) return *letter;
  const bool is_letter_of_table =
      name.size() == 1 &&
      std::ranges::find(kNames, uint8_t(name[0]), &AminoAcidName::letter) != std::end(kNames);
  return is_letter_of_table ? uint8_t(name[0]) : uint8_t{'X'};
}

std::string Get3LetterSymbol(uint8_t alphabet, uint8_t residue) {
  TrnaExt carrier = {};
  carrier.aatype = alphabet;
  carrier.aa = residue;
  const char* found = amino_acid_symbol(carrier);
  const std::string_view symbol = found ? found : "";
  if (symbol == "Ter") return "TERM";
  return symbol == "Xxx" ? "OTHER" : std::string(symbol);
}

char* TextSave(const char* text, size_t length) {
  if (!text || length == 0) return nullptr;
  return StrDupPtr(text, text + strnlen(text, length));
}

size_t DelTailBlank(char* text) {
  size_t length = Qel_StringLen(text);
  while (length > 0 && text[length - 1] == ' ') --length;
  if (text) text[length] = '\0';
  return length;
}

int16_t MatchArrayStringIcase(const char* const* array, int16_t count, const char* text) {
  if (!text) return -1;
  for (int16_t i = 0; i < count; ++i) {
    if (Qel_StringICmp(array[i], text) == 0) return i;
  }
  return -1;
}

}  // namespace quorl
