// An entry of the literature database, as it is exchanged.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Nodes chain through next, and LumedoEntry::urls holds the head, so an entry can give several
// locations.
struct LumedoUrl {
  LumedoUrl* next;
  char *location, *url;
};

struct LumedoEntry {
  int32_t lmid;
  // A whole nested entry with a uid and an lmid of its own, apart from the lmid above.
  PharlitEntry* phrent;
  char* publisher;
  LumedoUrl* urls;
  char* pubid;
};

bool objlumdoAsnLoad();

LumedoEntry* LumedoEntryNew();
LumedoEntry* LumedoEntryFree(LumedoEntry*);
LumedoEntry* LumedoEntryAsnRead(AsnIo*, AsnType*);
bool LumedoEntryAsnWrite(const LumedoEntry*, AsnIo*, AsnType*);
LumedoUrl* LumedoUrlNew();
LumedoUrl* LumedoUrlFree(LumedoUrl*);
LumedoUrl* LumedoUrlAsnRead(AsnIo*, AsnType*);
bool LumedoUrlAsnWrite(const LumedoUrl*, AsnIo*, AsnType*);

}  // namespace quorl
