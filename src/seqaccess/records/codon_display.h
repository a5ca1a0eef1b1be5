// How a coding region's nucleotides line up with its protein, as text. Amino acids are numbered
// from 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

// The protein under the bases of a display location, one column for each base: a letter under the
// middle of its codon, "^" for bases beyond the protein, "~" everywhere when the coding region
// doesn't lie there. `from_right` begins at the last base when the strands differ. *first_residue
// receives the first amino acid that is shown, or -1.
std::string print_protein_for_cds(const SeqFeat* coding_region, const SeqLoc* display,
                                  bool from_right, int32_t* first_residue);

// ---- Codons

// What one exon has of the codons of a range of amino acids.
struct CodonRun {
  int16_t segment;  // the exon's number, from 1
  // The first, second and third bases of the codons in lower case, blanks for those that lie
  // elsewhere. The first column is empty, the next belongs to the range's first amino acid. A range
  // that ends with the protein has a column more, for the stop.
  char* codon_rows[3];
  int32_t dna_position;  // of the first base shown, 0-based
  SeqId* id;             // of the nucleotide sequence, owned
  uint8_t strand;
  uint8_t split_codon;  // bases at the start whose codon began on the exon before: 0 to 2
  int16_t skip_first;   // columns to leave out when the rows stand under their protein
};
// A chain with a CodonRun in each node; null when there is nothing to show. Exons whose sequence
// cannot be had are left out.
ValNode* aa_to_codon(const SeqFeat* coding_region, int32_t first, int32_t last);
ValNode* free_cvp_list(ValNode* runs);

// The nucleotides that code for amino acids `first` to `last`: a chain of one interval for each
// exon.
SeqLoc* aa_to_dnaloc(const SeqFeat* coding_region, int32_t first, int32_t last);

// ---- Text

// Does one of them run against the other?
bool ck_reverse(uint8_t strand, uint8_t other);

// The columns before a row: label, strand and position, each filled up with blanks to one more than
// its width. Position -1 is none. `extra_column` leaves out the last blank, for a row that
// begins one column earlier, `link_end` closes a link around the label, `cut_before_colon` leaves
// out what the label has up to its first ":". Appends to the buffer, and gives the number of
// characters.
size_t print_label_to_buffer_all_ex(std::string* buffer, std::string_view label, int32_t position,
                                    uint8_t strand, bool extra_column, bool link_end,
                                    size_t label_width, size_t position_width, bool show_strand,
                                    bool cut_before_colon);
size_t print_label_to_buffer_all(std::string* buffer, std::string_view label, int32_t position,
                                 uint8_t strand, bool extra_column, bool link_end,
                                 size_t label_width, size_t position_width, bool show_strand);
size_t print_label_to_buffer(std::string* buffer, std::string_view label, int32_t position,
                             uint8_t strand, bool extra_column, bool link_end, size_t label_width,
                             size_t position_width);
// The same for a file, ten columns for the label and ten for the position.
void print_label(std::FILE* file, std::string_view label, int32_t position, uint8_t strand,
                 bool extra_column);

// Amino acids `first` to `last`, and under them the three bases of their codons, in three lines for
// each exon. Each line begins with the identifier and, where the exon begins, its strand and
// position, from 1. "" when the protein cannot be had.
std::string make_cds_paragraph(const SeqFeat* coding_region, int32_t first, int32_t last);

}  // namespace quorl
