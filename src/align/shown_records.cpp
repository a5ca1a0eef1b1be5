/*
 * Changes how the object manager treats a loaded record. Both functions pass their result through
 * tell, which posts an error when it is false and returns it unchanged.
 */
#include "align/shown_records.h"

#include "objmgr/load_cache.h"
#include "objmgr/registry.h"
#include "runtime/errors/error_post.h"

namespace quorl {

namespace {

bool tell(bool done) {
  if (!done) post_error("samutil", SEV_ERROR, 0, 0, "Error");
  return done;
}

}  // namespace

bool SAM_MakeViewerFree(const void* record) {
  const uint16_t entity = ObjMgrGetEntityIDForPointer(record);
  // 0 would be the options of all records.
  return tell(entity != 0 && ObjMgrSetOptions(OMOPT_FREE_IF_NO_LISTENER, entity) != 0);
}

bool SAM_MakeTemp(const void* record) { return tell(ObjMgrSetTempLoad(nullptr, record)); }

}  // namespace quorl
