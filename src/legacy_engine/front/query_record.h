// The record of a query as the older engine's programs need it: under a name of their own, and as
// plain letters.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "objects/sequence.h"
#include "runtime/record.h"

namespace quorl {

// A sequence with the same residues and descriptors under a local identifier, "QUERY" without a
// name. It shares them with the original, which must outlive it.
Bioseq* QuorlMakeFakeBioseq(const Bioseq* sequence, const char* name);
Bioseq* QuorlDeleteFakeBioseq(Bioseq* fake);  // null

// Residues as the engine has them, as a protein record that filters find by its identifier.
Owned<Bioseq, BioseqFree> QuorlMakeTempProteinBioseq(std::span<const uint8_t> residues);

// Nucleotides of the plus strand as IUPAC letters, proteins as extended amino-acid letters; gaps
// are left out.
std::string QuorlGetSequenceFromBioseq(const Bioseq* sequence);

}  // namespace quorl
