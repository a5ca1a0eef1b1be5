// How entries are named: locus, accession, version and division.
#pragma once

#include <string>
#include <string_view>

#include "flatfile/legacy/entries.h"

namespace quorl {

void GetLocusPartsAwp(Awp& run);  // fills the names of all entries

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
