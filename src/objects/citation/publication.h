// A publication of any kind (Pub), and sets of them. Several Pubs in one chain are equivalent: they
// name the same work.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  PUB_GEN = 1,
  PUB_SUB,
  PUB_PHARLIT,
  PUB_PHUID,
  PUB_ARTICLE,
  PUB_JOURNAL,
  PUB_BOOK,
  PUB_PROC,
  PUB_PATENT,
  PUB_PAT_ID,
  PUB_MAN,
  PUB_EQUIV,
  PUB_LMID
};

// The choice of a PubSet is the PUB_ constant of its members: PUB_GEN for Pubs of any kind,
// otherwise all of one kind, each held by a node with that choice.

bool PubAsnLoad();

Pub* PubFree(Pub*);
Pub* PubAsnRead(AsnIo*, AsnType*);
bool PubAsnWrite(const Pub*, AsnIo*, AsnType*);
PubSet* PubSetFree(PubSet*);
PubSet* PubSetAsnRead(AsnIo*, AsnType*);
bool PubSetAsnWrite(const PubSet*, AsnIo*, AsnType*);
// The authors that a citation lists itself; null for those of other kinds.
AuthList* authors_of(const Pub& citation);

Pub* PubEquivFree(Pub*);
Pub* PubEquivAsnRead(AsnIo*, AsnType*);
bool PubEquivAsnWrite(const Pub*, AsnIo*, AsnType*);

}  // namespace quorl
