// A fetch procedure for tests: it makes the protein "lcl|N" of N residues for every N up to a
// limit.
#pragma once

#include <atomic>
#include <string>

#include "objects/sequence.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "objmgr/user_data.h"
#include "tests/seqaccess/records.h"

namespace quorl {

inline OwnedId numbered_id(int32_t number) {
  return parse_id(("lcl|" + std::to_string(number)).c_str());
}

// The state is static because fetch is registered as a plain function. Tests read the counters to
// see how often a record was made, and notes to see that the user data was freed.
struct NumberedSource {
  inline static std::atomic<int32_t> limit = 0, calls = 0, reloads = 0, notes = 0;

  static uint16_t enable(int32_t numbers) {
    limit = numbers;
    // The count of notes is not reset, since it follows the user data that is still alive.
    calls = reloads = 0;
    return ObjMgrProcLoad(OMPROC_FETCH, "Numbered", "Numbered", OBJ_SEQID, 0, OBJ_BIOSEQ, 0,
                          nullptr, fetch, 0);
  }

  static int16_t fetch(ObjMgrProcControl* control) {
    const std::string id = seqid_text(static_cast<SeqId*>(control->input_data), 1);
    if (!id.starts_with("lcl|")) return OMRET_OK;
    // Text that is no number gives 0, so "lcl|own3" is refused below.
    const int32_t number = atoi(id.c_str() + 4);
    if (number < 1 || number > limit) return OMRET_OK;
    ++calls;
    // An entity number on input means that a record is being loaded again. The note left by the
    // first load must still be there and name the same sequence.
    if (control->input_entityID != 0) {
      ++reloads;
      const ObjMgrUserData* own =
          ObjMgrGetUserData(control->input_entityID, control->proc->procid, OMPROC_FETCH, 0);
      if (!own || *static_cast<int32_t*>(own->data.pointer_value) != number) return OMRET_ERROR;
    }
    SeqEntry* entry = make_sequence(id.c_str(), std::string(size_t(number), 'A'), false).release();
    // The entry was released from its owner above, so from here on it belongs to whoever asked.
    control->output_data = entry->data.pointer_value;
    control->output_entityID = ObjMgrGetEntityIDForChoice(entry);
    ObjMgrUserData* own =
        ObjMgrAddUserData(control->output_entityID, control->proc->procid, OMPROC_FETCH, 0);
    own->data.pointer_value = new int32_t(number);
    // Each note is a number on the heap, deleted here when its user data goes.
    own->freefunc = [](void* data) -> void* {
      delete static_cast<int32_t*>(data);
      --notes;
      return nullptr;
    };
    ++notes;
    return OMRET_DONE;
  }
};

}  // namespace quorl
