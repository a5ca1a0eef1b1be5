// What can be wrong with one alignment: rows without identifiers, segments that don't fit together
// or reach past their sequences, sequences that were only put below each other.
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

// Of an alignment that is no set of others.
std::vector<AlignFault> ValidateSeqAlignFunc(const SeqAlign* alignment,
                                             const AlignValOptions& options);

}  // namespace quorl
