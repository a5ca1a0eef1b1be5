// How entries are named: locus, accession, version and division.
#pragma once

#include <string>
#include <string_view>

#include "flatfile/legacy/entries.h"

namespace quorl {

void GetLocusPartsAwp(Awp& run);  // fills the names of all entries
void UseKXforLocus(Awp& run);     // the same by their kx numbers; blanks where there is none

// The part of the database that a sequence belongs to.
struct VQDivision {
  std::string code;          // three letters; empty when the record doesn't tell
  bool is_disputed = false;  // the record contradicts itself
};
// `by_index`: as reports find it, by what is nearest to the sequence. Otherwise all that applies to
// it is compared, too, and `post` tells of each difference.
VQDivision BioseqGetVQDivCodeEx(Bioseq* sequence, bool post, bool by_index);

// 0 for a well-formed accession of the older kinds; else AccessionFault.
int16_t ValidateAccession(std::string_view text);

// In the reference collection; empty for sequences of other databases.
std::string_view reference_accession(const Bioseq& sequence);
// Is the sequence a contig of that collection?
bool is_reference_contig(const Bioseq& sequence);

// The accessions behind the first, each with the separator in front.
void AddExtraAccessions(const Awp& run, const VQEntry& entry);

std::string FlatOrganelle(const VQEntry& entry);  // "Mitochondrion ", or empty

}  // namespace quorl
