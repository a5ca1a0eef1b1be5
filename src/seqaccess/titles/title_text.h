// Word tables, tests and edits of texts that the title generators share.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

// Two generators make titles by slightly different rules: one for FASTA output, the other for
// titles that are stored in records.
enum class TitleRules { fasta, record };

inline std::string or_empty(const char* text) { return text ? text : ""; }

// Trailing blanks and ",.;~" go; the second function keeps periods.
void TrimPunctuationFromEnd(std::string* text);
void TrimNonPeriodPunctuationFromEnd(std::string* text);
void trim_blanks(std::string* text);  // at both ends

bool contains(std::string_view text, std::string_view phrase);
bool contains_ignoring_case(std::string_view text, std::string_view phrase);
bool same_ignoring_case(std::string_view a, std::string_view b);

// The mark of third-party and transcriptome records that goes before a title, "" for none. A title
// that has it already needs none; a plain "TPA: " at its start makes way for a more telling one.
std::string_view DoTpaPrefix(std::string_view* title, bool third_party, bool experimental,
                             bool inferential, bool transcriptome);

// Whether a strain must still be named behind the scientific name.
bool StrainNotAtEndOfTaxname(std::string_view name, std::string_view strain, TitleRules rules);
int32_t GetNumClones(std::string_view clones);  // separated by ";"
bool NotSpecialTaxName(std::string_view name);  // neither artificial nor a vector
// Lower case for "Plasmid" and "Element", but at the very start.
void LowercasePlasmidOrElement(std::string* text);
// A gene name such as "CG1234-PA" names a protein; the transcript's is "CG1234-RA".
bool IsFlyCG(std::string_view word);
void ReplaceFlyDashPwithDashR(std::string* text);

// The compartment of a source, by its genome value; "" for none.
struct Organelle {
  const char *with_plasmid, *by_itself, *in_whole_genomes;
};
const Organelle& organelle(uint8_t genome, TitleRules rules);
bool is_viral_name(std::string_view name);  // of a virus or a phage

// "Sequence 5 from Patent US 1234567".
std::string patent_title(const PatentSeqId* patent);

}  // namespace quorl
