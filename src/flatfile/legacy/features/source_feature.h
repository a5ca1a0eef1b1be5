// What the source of a sequence says, as qualifiers of its feature.
#pragma once

#include <string>

#include "flatfile/legacy/entries.h"

namespace quorl {

// Texts that have no qualifier of their own go to the notes.
void AddBioSourceToVQQual(const Awp& run, const BioSource& source, PrintedFeature& to,
                          NoteStruct& notes);
// The name to print: the scientific one, else that of a virus; or the formal one, if asked for.
std::string organism_name(const OrgRef* organism, bool formal = false);

}  // namespace quorl
