// The scan for contiguous words of long nucleotide queries, sixteen at a time.
#pragma once

#include "search_core/lookup/nucleotide_words.h"

namespace quorl {

// With AVX-512 instructions. Null for words that are too far apart.
NaScanRoutine large_word_scan_avx512(const NucleotideTable& table, bool also_last);

}  // namespace quorl
