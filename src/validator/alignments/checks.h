// Checks alignments: those of a record as the validator does it, or any by themselves.
#pragma once

#include "objects/forward.h"
#include "validator/alignments/structure.h"

namespace quorl {

struct ObjMgrProcControl;

// What becomes of the findings outside of the validator.
struct AlignHandling {
  bool post = false;            // faults go to the error log
  bool report_success = false;  // tell the user when there was none
  bool delete_failed = false;   // alignments with faults leave the chain and are freed
};
// For a chain and the sets in it. True when no alignment had a fault, false for an empty chain.
bool ValidateSeqAlign(SeqAlign** chain, const AlignValOptions& options,
                      const AlignHandling& handling);
// For all alignments of the record that holds the entry, with those of histories if asked for.
bool ValidateSeqAlignInSeqEntry(SeqEntry* entry, const AlignValOptions& options,
                                const AlignHandling& handling, bool check_history);
// For the input of a procedure of the object manager: a sequence, set, annotation or alignment.
int16_t ValidateSeqAlignFromData(ObjMgrProcControl* control);

// Posts the faults of all alignments of an entry, by the options of the state.
void ValidateSeqAlignWithinValidator(ValidStruct* state, SeqEntry* entry);

}  // namespace quorl
