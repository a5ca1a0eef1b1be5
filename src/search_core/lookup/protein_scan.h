// The subject scanners of the protein table.
#pragma once

#include "search_core/lookup/protein_words.h"

namespace quorl {

// The scanner for the table's cells and word length, once the table is final.
ProteinScanRoutine QuorlChooseProteinScanSubject(const QuorlAaLookupTable& table);

}  // namespace quorl
