// The references of an entry: which publications it has, which of their citations can be printed,
// and the paragraphs.
#pragma once

#include <cstdint>
#include <string>

#include "flatfile/legacy/entries.h"
#include "flatfile/legacy/references/citation_text.h"

namespace quorl {

// Collects, checks, orders and numbers the publications of an entry; gives how many it has.
int32_t GetPubsAwp(Awp& run, VQEntry& entry);

// Prints the reference at the paragraph's index: REFERENCE to REMARK, or RN to RX, or as a genome
// report shows it.
void PrintPubsByNumber(Awp& run, VQEntry& entry);

// Tells what is wrong with a reference. The code is that of a CitationFault or a CitationCheck; the
// citation may be null for the best one.
void PostARefErrMessage(const Awp& run, const Bioseq* sequence, const PubStruct& publication,
                        const Pub* citation, int16_t code, const std::string& detail);

}  // namespace quorl
