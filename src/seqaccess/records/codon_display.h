// How a coding region's nucleotides line up with its protein, as text.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// The protein under the bases of a display location, one column for each base: a letter under the
// middle of its codon, "^" for bases beyond the protein, "~" everywhere when the coding region
// doesn't lie there. `from_right` begins at the last base when the strands differ. *first_residue
// receives the first amino acid that is shown, or -1.
std::string print_protein_for_cds(const SeqFeat* coding_region, const SeqLoc* display,
                                  bool from_right, int32_t* first_residue);

// Amino acids `first` to `last`, and under them the three bases of their codons, in three lines for
// each exon. Each line begins with the identifier and, where the exon begins, its strand and
// position. "" when the protein cannot be had.
std::string make_cds_paragraph(const SeqFeat* coding_region, int32_t first, int32_t last);

}  // namespace quorl
