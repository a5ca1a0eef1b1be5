// The letters of a sequence that somebody names, fetched when it isn't in memory.
#pragma once

#include <string>

#include "objects/forward.h"

namespace quorl {

// By identifier, or without one by its accession ("X12345.1"). Gaps come out as N or X. "" when the
// sequence cannot be had, or isn't of the kind that is wanted.
std::string GetSequenceByIdOrAccnDotVer(const SeqId* id, const char* accession, bool nucleotide);
std::string GetDNAbyAccessionDotVersion(const char* accession);

}  // namespace quorl
