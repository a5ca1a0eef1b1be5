// Coding regions grouped by the codons that they use.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "objects/forward.h"
#include "record_utils/codon_usage/codon_table.h"
#include "record_utils/codon_usage/tree.h"

namespace quorl {

// Joins the two nearest again and again, until one tree is left. The distance of two groups is the
// mean of what their halves had. Distances are rows of a square table; null without names.
TreeNode* Consort(std::vector<std::vector<double>> distances,
                  const std::vector<std::string>& names);

// The tree of the coding regions on the entry's first nucleotide, at most 512 of them. Those that
// consist of several parts are left out. Null without any.
TreeNode* ConsortSeqEntry(SeqEntry* entry);
// The codons of all these coding regions, each counted once at least; none without a nucleotide.
std::optional<CodonTable> ConformSeqEntry(SeqEntry* entry);

}  // namespace quorl
