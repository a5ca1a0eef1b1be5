// What the LOCUS line tells of a sequence, for other blocks that need it, too.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// The later of two dates, either of which may be null.
const Date* GetBestDate(const Date* date, const Date* best);
// The latest of the dates that descriptors and database blocks give; null for none.
const Date* GetBestDateForBsp(Bioseq* sequence);

// "MAM" for the number of a division in an EMBL block; null for one that has no name.
const char* embl_division(uint8_t number);

// Is the name that of a whole-genome project: an accession that ends in zeros only?
bool is_wgs_master_accession(const SeqId* id);

// Is it a record without a sequence, which only names those of a project?
enum class MasterKind { none, wgs, genome };
MasterKind master_kind(Bioseq* sequence);

// The kind of molecule as the qualifier /mol_type names it ("genomic DNA"); null for none.
const char* GetMolTypeQual(Bioseq* sequence);
// The same, or "unassigned DNA" and its like; empty for a protein.
std::string molecule_type(Bioseq* sequence);

}  // namespace quorl
