// The letters of a whole sequence or of what a feature covers, fetched when they aren't in memory.
#pragma once

#include <string>

#include "objects/forward.h"

namespace quorl {

// Gaps come out as N or X. "" for 2^30 letters and more, which is longer than texts may be.
std::string GetSequenceByBsp(Bioseq* sequence);
std::string GetSequenceByFeature(const SeqFeat* feature);

// By identifier, or without one by its accession ("X12345.1"). "" when the sequence cannot be had,
// or isn't of the kind that is wanted.
std::string GetSequenceByIdOrAccnDotVer(const SeqId* id, const char* accession, bool nucleotide);
std::string GetDNAbyAccessionDotVersion(const char* accession);

}  // namespace quorl
