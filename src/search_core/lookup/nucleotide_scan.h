// The subject scanners of the nucleotide tables.
#pragma once

#include "search_core/lookup/nucleotide_words.h"
#include "search_core/lookup/subject_index.h"

namespace quorl {

class PossibleWords;  // lookup/possible_words.h

// The scanner for a complete table.
NaScanRoutine QuorlChooseNucleotideScanSubject(const LookupTableWrap* lookup_wrap);

// The words that it looks up.
ScannedWords scanned_words(const LookupTableWrap* lookup_wrap);

// The scanner for subjects of which only some stretches are searched: it also looks up the very
// last word of a stretch, wherever the steps end.
NaScanRoutine QuorlChooseNucleotideScanSubjectAny(const LookupTableWrap* lookup_wrap);

// As the scanner of a table without templates, which looks up the last word as told, but gives only
// the hits that have a chance.
int32_t scan_possible(const PossibleWords& words, bool also_last, int32_t start,
                      QuorlWordHit* offset_pairs, int32_t max_hits, int32_t* end_offset);

}  // namespace quorl
