// The subject scanners of the nucleotide tables.
#pragma once

#include "search_core/lookup/nucleotide_words.h"
#include "search_core/lookup/subject_index.h"

namespace quorl {

// The scanner for a complete table.
NaScanRoutine QuorlChooseNucleotideScanSubject(const LookupTableWrap* lookup_wrap);

// The words that it looks up.
ScannedWords scanned_words(const LookupTableWrap* lookup_wrap);

// The scanner for subjects of which only some stretches are searched: it also looks up the very
// last word of a stretch, wherever the steps end.
NaScanRoutine QuorlChooseNucleotideScanSubjectAny(const LookupTableWrap* lookup_wrap);

}  // namespace quorl
