// Formatting: the sequences of all input files into one database.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "seqdb/write/writer.h"

namespace quorl {

// An input file after its sequences were added.
struct FormattedInput {
  std::string name;
  int32_t end;  // sequences of the database up to the last one of this input
};

// False after a message when the files are so large that the database would have too many volumes.
bool SDMCheckFastaInputs(const std::vector<std::string>& inputs, const SDMOptions& options);

// The program's exit status; 0 when the database is complete. `taxid_file` may be null.
int16_t format_inputs(SDMOptions& options, const std::vector<std::string>& inputs,
                      const char* taxid_file);

}  // namespace quorl
