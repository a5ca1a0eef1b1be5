// Features that several reports complain about, and the unknown bases of a sequence.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Genes that lack the systematic name which others of the entry have, in the order of reports.
// Records that an author sent in by hand may leave it out.
std::vector<SeqFeat*> genes_without_locus_tag(SeqEntry* entry, bool skip_direct_submissions);
// Features with introns of at most 10 bases: introns that don't go on behind the end of their
// sequence, and coding regions that aren't marked as exceptions.
std::vector<SeqFeat*> short_introns(SeqEntry* entry);

struct NCount {
  int32_t total = 0, longest_run = 0;
};
NCount CountNsInSequence(Bioseq* sequence, bool expand_gaps);

}  // namespace quorl
