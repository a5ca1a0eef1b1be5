// What an application knows of sequences without loading them. It sets the functions; while it
// hasn't, there are no answers.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// Which sequences a record refers to without holding them.
enum FarSequences : uint32_t {
  FAR_COMPONENTS = 0x1,  // the pieces that its sequences are made of
  FAR_LOCATIONS = 0x2,   // where its features lie
  FAR_PRODUCTS = 0x4,    // what its features make
  FAR_GIVEN = 0x8,       // those of a location that comes with the question
  FAR_OTHER = 0x70,      // a mask: three kinds of the application's own
};

// Looks the identifiers of many sequences up in one go, before they are asked for one by one.
using PreCacheFunc = int32_t (*)(SeqEntry* entry, uint32_t kinds);
// The length of a sequence, its accession with version, all its identifiers: by kx number. The text
// and the identifiers are new; null for none.
using SeqLenFunc = int32_t (*)(int32_t kx);
using AccnVerFunc = char* (*)(int32_t kx);
using SeqIdSetFunc = SeqId* (*)(int32_t kx);

bool SeqMgrSetPreCache(PreCacheFunc);
bool SeqMgrSetLenFunc(SeqLenFunc);
bool SeqMgrSetAccnVerFunc(AccnVerFunc);
bool SeqMgrSetSeqIdSetFunc(SeqIdSetFunc);

int32_t LookupFarSeqIDs(SeqEntry* entry, uint32_t kinds);  // what the function says, else 0
int32_t length_from_application(int32_t kx);               // 0 when it isn't known
std::string GetAccnVerFromServer(int32_t kx);              // empty when it isn't known
SeqId* GetSeqIdSetForKX(int32_t kx);

}  // namespace quorl
