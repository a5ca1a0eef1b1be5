// Texts that qualifiers are made of: GO terms, nomenclature, evidence, exceptions.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "flatfile/job.h"
#include "objects/forward.h"
#include "runtime/text/text.h"

namespace quorl {

struct CodeBreak;
struct GeneNomenclature;

template <size_t N>
bool StringInStringList(std::string_view text, const char* const (&list)[N]) {  // whatever the case
  const std::string value(text);
  return std::any_of(std::begin(list), std::end(list),
                     [&](const char* entry) { return Qel_StringICmp(entry, value.c_str()) == 0; });
}

struct GoTerm {
  std::string text, id, evidence, reference;
  int32_t literature_number = 0;
};
GoTerm read_go_term(const UserField* fields);
std::vector<GoTerm> go_terms(const UserField* category);  // of a field that lists them
// "GO:0005737 - cytoplasm [Evidence IEA]"
FFString GetGOtext(const FFJob& job, const GoTerm& term);
FFString GetCombinedGOtext(const FFJob& job, std::vector<GoTerm> terms);  // shared texts once

// What a user object of that type says; empty for others.
struct Nomenclature {
  std::string status = "Unclassified", symbol, name, source;
};
Nomenclature read_nomenclature(const UserObject& object);
std::string GetNomenclatureText(const Nomenclature& names);  // empty without a symbol
std::string GetNomenclature(const GeneNomenclature& names);

std::string GetStrFormRNAEvidence(const UserObject& object);

std::string residue_symbol(const CodeBreak& exception);  // "Sec", or "OTHER"

// Where each part of an exception is told.
struct ExceptionTexts {
  std::string exception, note;
  bool ribosomal_slippage = false, trans_splicing = false;
};
// `relaxed`: the qualifier /exception may hold any words.
ExceptionTexts ParseException(std::string_view text, bool is_reference_collection, bool relaxed,
                              uint8_t subtype);

bool LocStrandsMatch(const SeqLoc* a, const SeqLoc* b);

}  // namespace quorl
