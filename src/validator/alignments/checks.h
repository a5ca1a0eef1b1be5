// Alignments: faults that hand-made or badly converted ones have.
#pragma once

#include <string>
#include <vector>

#include "validator/state.h"

namespace quorl {

struct AlignFault {
  int severity;  // SEV_...
  AlignError kind;
  std::string text;
};

struct AlignValOptions {
  bool check_bioseqs = false;  // compare with the sequences: are they there, and long enough?
  bool fetch = false;          // sequences that are not in memory
};
// All faults of one alignment; those of a discontinuous one are the faults of its members.
std::vector<AlignFault> find_align_faults(const SeqAlign* alignment,
                                          const AlignValOptions& options);

// Posts the faults of all alignments of an entry, by the options of the state.
void ValidateSeqAlignWithinValidator(ValidStruct* state, SeqEntry* entry);
// For a chain of alignments by itself. With `post`, faults go to the error log. True when there was
// none. With `delete_failed`, alignments that have faults leave the chain and are freed.
bool ValidateSeqAlign(SeqAlign** chain, const AlignValOptions& options, bool post,
                      bool delete_failed);

}  // namespace quorl
