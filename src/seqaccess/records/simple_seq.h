// A sequence in its simplest form, for programs that want no more than names, title and letters.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct SimpleSeq {
  std::vector<std::string> ids;  // "embl_X12345": kind and name, accession or number; at most 10
  size_t best_id = 0;            // place of the preferred one
  std::string title;
  std::string residues;  // IUPAC letters
};

// Makes simple sequences known to the object manager (types_procs.h) as records of type OBJ_FASTA.
// Reading the first one does it, too.
bool AllAsnLoad();

// The next Bioseq of a stream. Nothing when it can't be read, or is put together from others.
std::optional<SimpleSeq> SimpleSeqAsnRead(AsnIo* stream);

// As FASTA text, or with a line for each identifier. False when it could not all be written.
bool SimpleSeqPrint(const SimpleSeq& sequence, std::FILE* file, bool as_fasta);

}  // namespace quorl
