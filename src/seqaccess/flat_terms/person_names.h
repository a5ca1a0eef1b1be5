// Authors, affiliations and titles of publications, as flat files print them.
//
// The database styles put "and" before the last author; the EMBL styles put commas between all, and
// none within a name.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// The authors to print: of the submission's citation, else the first that a chain of equivalent
// citations has. Either may be null.
const AuthList* GetAuthListPtr(const Pubdesc* publication, const CitSub* submission);

struct FlatAuthors {
  std::string text;                // "Smith,J., Miller,A. and Jones,B."
  std::string consortium;          // "; " between several
  std::vector<std::string> names;  // each author, then each consortium, as "Smith,J."
};
FlatAuthors GetAuthorsString(const AuthList* authors, bool embl_style);
std::string GetAuthorsPlusConsortium(const AuthList* authors, bool embl_style);

std::string GetFlatFileAffilString(const Affil* affiliation);
std::string MakeAffilStr(const Affil* affiliation);  // of a publisher: without postal code

// The title of the first citation that has one; for a submission "Direct Submission", and none in
// the EMBL styles.
std::string GetPubTitle(const Pub* citations, const CitSub* submission, bool embl_style);
std::string CleanPubTitle(std::string_view title);  // without double quotes and a final period

// Without what too many blanks do: runs of them, and those before ")" and ",".
std::string StrStripSpaces(std::string_view text);

}  // namespace quorl
