#include "seqaccess/gather/region_selection.h"

#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/registry.h"
#include "objmgr/selection.h"
#include "runtime/record.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Calls act(entity, item, region) for the stretch that a location covers.
template <class Act>
bool SeqMgrGenericSelect(const SeqLoc* location, Act act) {
  const SeqId* id = location ? SeqLocId(location) : nullptr;
  uint32_t item_id = 0;
  const uint16_t entity = id ? BioseqFindEntity(id, &item_id) : uint16_t{0};
  if (entity == 0) return false;
  const int32_t start = SeqLocStart(location), stop = SeqLocStop(location);
  if (start < 0 || stop < start) return false;
  Owned<SeqLoc, SeqLocFree> region(SeqLocIntNew(start, stop, SeqLocStrand(location), id));
  return act(entity, item_id, region);
}

}  // namespace

uint16_t BioseqFindEntity(const SeqId* id, uint32_t* item_id) {
  if (item_id) *item_id = 0;
  const Bioseq* sequence = BioseqFindCore(id);
  const uint16_t entity = sequence ? ObjMgrGetEntityIDForPointer(sequence) : uint16_t{0};
  if (entity != 0 && item_id) *item_id = GatherItemIDByData(entity, OBJ_BIOSEQ, sequence);
  return entity;
}

bool SeqMgrSelect(const SeqLoc* location) {
  return SeqMgrGenericSelect(location, [](uint16_t entity, uint32_t item_id, auto& region) {
    return ObjMgrSelect(entity, item_id, OBJ_BIOSEQ, REGION_LOCATION, region.release());
  });
}

bool SeqMgrAlsoSelect(const SeqLoc* location) {
  return SeqMgrGenericSelect(location, [](uint16_t entity, uint32_t item_id, auto& region) {
    return ObjMgrAlsoSelect(entity, item_id, OBJ_BIOSEQ, REGION_LOCATION, region.release());
  });
}

bool SeqMgrDeSelect(const SeqLoc* location) {
  return SeqMgrGenericSelect(location, [](uint16_t entity, uint32_t item_id, auto& region) {
    return ObjMgrDeSelect(entity, item_id, OBJ_BIOSEQ, REGION_LOCATION, region.get());
  });
}

bool SeqMgrSetColor(const SeqLoc* location, const uint8_t* rgb) {
  return SeqMgrGenericSelect(location, [=](uint16_t entity, uint32_t item_id, auto& region) {
    return ObjMgrSetColor(entity, item_id, OBJ_BIOSEQ, REGION_LOCATION, region.get(), rgb);
  });
}

}  // namespace quorl
