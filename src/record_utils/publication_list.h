// The publications that a record cites, as its references are numbered.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "runtime/record.h"

namespace quorl {

enum PubStart : int16_t {
  PUBSTART_WHOLE = 1,     // for the whole sequence
  PUBSTART_FEATURES = 2,  // for the features that cite it
  PUBSTART_SITES = 3,
};

struct PubStruct {
  Owned<Pub, PubFree> pub;            // copies
  Owned<Pubdesc, PubdescFree> descr;  // null for a feature's citation
  int32_t number;                     // as it is printed, from 1
  PubStart start;
  std::vector<SeqFeat*> features;  // that cite it
  uint16_t entity_id;
  uint32_t item_id;
  uint16_t item_type;  // OBJ_...
};
using PubList = std::vector<PubStruct>;

// The item that a publication was found in.
struct PubItem {
  uint16_t entity_id;
  uint32_t item_id;
  uint16_t item_type;  // OBJ_...
};
// Appends the publication of a descriptor, that of a publication feature, or each one that a
// feature cites, by `start`. What is not asked for may be null.
void StorePub(PubList* list, const Pubdesc* descr, SeqFeat* feature, PubStart start, PubItem item);
void UniquePubs(PubList* list);       // one for each work, with all features that cite it
void OrganizePubList(PubList* list);  // sorts and numbers them

// Does a citation name this publication?
bool PubLabelMatch(const Pub* citation, const Pub* publication);

// Entries of the literature database, from whoever offers them; null for none.
using LumedoFetch = LumedoEntry* (*)(int32_t number);
void set_lumedo_fetch(LumedoFetch fetch);
LumedoEntry* GetLumedoForUid(int32_t number);

}  // namespace quorl
