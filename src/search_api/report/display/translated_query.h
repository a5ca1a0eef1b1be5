// Proteins under a nucleotide query: for each reading frame the query's translation, and under it
// the proteins that were found there. Each amino acid stands below the middle base of its codon.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "search_api/report/aligned_letters.h"
#include "search_api/report/display/query_masks.h"
#include "search_api/report/display/text_rows.h"

namespace quorl {

void add_codon(std::string& letters, char letter);  // three columns for an amino acid or a gap

// A protein as a row whose columns are the bases of the query.
AlignNode row_by_codons(const AlignedPair& pair, std::string label);

// A group of rows for a frame (1 to 3, -1 to -3), over the bases from..to of the query.
AlignNodes frame_rows(Bioseq* query, int32_t from, int32_t to, int16_t frame,
                      const MaskedRanges& masks, std::vector<AlignNode> proteins);

}  // namespace quorl
