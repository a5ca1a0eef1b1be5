// The databases that cross-references of flat files may name.
#pragma once

#include <string_view>

#include "objects/forward.h"

namespace quorl {

struct DatabaseName {
  bool is_valid = false;
  bool only_reference = false;  // in records of the reference collection
  bool for_sources = false;
  bool bad_capitals = false;
  std::string_view spelling;  // as it should be
};
DatabaseName DbxrefIsValid(std::string_view name);

// To see how a record with every cross-reference is shown: one for each name that features may
// have, in a list of nodes that hold a Dbtag each. The others append such a list.
ValNode* MakeDbxrefList();
void AddDbxrefsToBioSource(BioSource* source);
void AddDbxrefsToSeqFeat(SeqFeat* feature);
// To the first source descriptor, source feature, coding region and gene of an indexed sequence.
void AddAllDbxrefsToBioseq(Bioseq* sequence);

}  // namespace quorl
