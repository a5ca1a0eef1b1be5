// The words of features: qualifiers, their vocabularies, and the names of RNAs.
#pragma once

#include <string>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

void AddQualifierToFeature(SeqFeat* feature, const char* name, const char* value);  // at the end
bool IsStringInNcRNAClassList(const char* text);
bool ValidateECnumber(const char* text);  // has it the form of an enzyme's number, "1.1.-.-"?
bool ValidateMobileElement(std::string_view text);  // "transposon:Tn5"
bool is_repeat_type(std::string_view text);         // "tandem"

enum class InferenceFault {
  none,
  empty,
  bad_prefix,
  bad_body,
  single_field,      // a database without an accession
  spaces,            // in the accession
  same_species,      // which only a similarity can be
  accession = 7,     // never told
  accession_version  // it lacks its version
};
InferenceFault ValidateInferenceQualifier(const char* value, bool check_accession);

// The name of an RNA: "tRNA-Phe", "16S ribosomal RNA"; empty for none.
std::string GetRNARefProductString(const RnaRef* rna);
std::string GetRNAProductString(const SeqFeat* feature);  // else its qualifier "product"

}  // namespace quorl
