// Reads the next record of a text file, whatever it holds: ASN.1 text or FASTA.
#pragma once

#include <cstdint>
#include <cstdio>

#include "objects/forward.h"

namespace quorl {

struct AnyRecord {
  void* record = nullptr;  // null at the end, and for what can't be read
  uint16_t type = 0;       // OBJ_...
  uint16_t entity = 0;     // as which it is registered
};

struct AnyReaderOptions {
  bool nucleotide = false, protein = false;  // FASTA of that kind; with neither, the letters tell
  bool parse_ids = false;                    // a definition line begins with an identifier
};

// The file must be one in which a position can be found again. It is left behind the record.
AnyRecord ReadAsnFastaOrFlatFile(std::FILE* file, const AnyReaderOptions& options);

// The first record of an ASN.1 text file, of any type that can be registered. What stands before
// its type's name is passed over.
AnyRecord ObjMgrGenericAsnTextFileRead(const char* path);

}  // namespace quorl
