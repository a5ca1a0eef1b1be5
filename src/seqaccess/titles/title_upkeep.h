// Keeps the titles that are stored in records up to date.
//
// An entity is given by its number, or by 0 and any pointer into its record. The functions give
// false when there is none.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Every protein without a title gets one, unless its identifiers come from a protein database.
bool InstantiateProteinTitles(uint16_t entity, const void* pointer);
// Titles of proteins in nucleotide-protein sets go, but for curated ones.
bool ClearProteinTitlesInNucProts(uint16_t entity, const void* pointer);
// Makes the title of a protein anew, if it has one.
void UpdateProteinTitle(Bioseq* protein);

// The keywords of all database blocks go, and the blocks with them.
bool ClearMardeckKeywords(uint16_t entity, const void* pointer);
// Prepares a complete chromosome: blocks and all titles go, and chromosomes get new titles.
bool NC_Cleanup(uint16_t entity, const void* pointer);

}  // namespace quorl
