#include "seqaccess/records/location_records.h"

#include "objmgr/bioseq_index.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

void FreeSeqLocSetComponents(const SeqLoc* locations) {
  for (const SeqLoc& location : each(locations)) {
    const Hold lock;  // once for all three steps
    const SeqId* id = SeqLocId(&location);
    Bioseq* loaded = id ? BioseqFind(id) : nullptr;
    const uint16_t entity = loaded ? ObjMgrGetEntityIDForPointer(loaded) : 0;
    if (entity) ObjMgrFreeByEntityID(entity);
  }
}

}  // namespace quorl
