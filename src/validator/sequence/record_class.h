// Which collection a record belongs to. Curated and genomic records are judged less strictly, since
// what looks wrong in them is often known and meant.
#pragma once

#include "validator/state.h"

namespace quorl {

// Of the sequence that a location lies on; false when there is none.
bool GPSorNTorNCorNGorNW(const SeqEntry* top, const SeqLoc* location);
bool GPSorTovlith(const SeqEntry* top, const SeqLoc* location);
bool IsNCorNT(const SeqLoc* location);
bool IsNCorNTorNW(const SeqLoc* location);
// Or NW. *is_chromosome tells whether it is an NC instead.
bool NGorNT(const SeqLoc* location, bool* is_chromosome = nullptr);
bool IsMardeckAccn(const SeqLoc* location);
bool IsEMBLAccn(const SeqLoc* location);
bool IsGeneralAccn(const SeqLoc* location);  // of a database that doesn't only track submissions

bool has_class(const SeqEntry* entry, uint8_t set_class);
// Does the record hold a genome with its products, be it inside a set of a database?
bool is_product_record(const SeqEntry* top);

const SeqSubmit* submission_of(uint16_t entity);  // null when the entity is none

// A record of the reference collection that no curator has seen. *is_curated is set for one that
// was; both are false for records of other collections.
struct Curation {
  bool is_noncurated = false, is_curated = false;
};
Curation IsNoncuratedTovlith(const Bioseq* sequence);
bool IsWgsIntermediate(SeqEntry* entry);

// The rules by which features are checked depend on their organism.
bool SplicingNotExpected(const SeqFeat* feature);
bool RareConsensusNotExpected(const SeqFeat* feature);
bool IsOrganelleBioseq(ValidStruct* state, Bioseq* sequence);

}  // namespace quorl
