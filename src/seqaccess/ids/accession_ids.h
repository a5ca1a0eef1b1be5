// Identifiers for the bare accessions that people write, and lists of identifiers.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// How a text is taken whose letters and digits leave a doubt.
struct AccessionOptions {
  bool guess = true;        // make an identifier also when no database gives out such accessions
  bool pir_check = false;   // may it be a protein's of the PIR database?
  bool pir_default = true;  // false: then it is one, unless the sequence shows something else
  bool fetch = false;       // look at the sequence
};

// A new identifier, or null when there is no telling.
SeqId* SeqIdFromAccessionEx(const char* text, int16_t version, const AccessionOptions& options);
SeqId* SeqIdFromAccession(const char* text, int16_t version);
SeqId* SeqIdFromAccessionDotVersion(const char* text);  // "X12345.2"

// "(X12345.1" in two parts; the version is empty when there is none.
struct AccessionParts {
  std::string accession, version;
};
AccessionParts ExtractAccession(const char* text);

// Does one of the locations lie on the sequence? They may have parts on several sequences.
bool SeqIdInSeqLocList(const SeqId* id, const SeqLoc* locations);
SeqId* AddSeqId(SeqId** list, const SeqId* id);  // appends a copy of one identifier; gives the head
SeqId* SeqIdDupList(const SeqId* ids);
// For each identifier the best one of its sequence, or itself when the sequence can't be had.
SeqId* SeqIdDupBestList(const SeqId* ids);
SeqId* SeqIdListfromSeqLoc(const SeqLoc* locations);  // of those that lie on one sequence

}  // namespace quorl
