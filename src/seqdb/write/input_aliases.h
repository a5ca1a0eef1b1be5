// What earlier runs of seqdbmake made of the names of their inputs: alias files, each for a part of
// a database. They go with it, as they would stand for other sequences of the next one.
#pragma once

#include <string>
#include <vector>

#include "seqdb/write/writer.h"

namespace quorl {

struct InputAlias {
  std::string input;               // the name
  std::string volume;              // that it has a part of, as canonical_place() gives it
  std::vector<std::string> files;  // several when the input has parts of more than one
};

// Those of the database that the options name and of its volumes, as far as they lie beside it or
// beside one of the new inputs.
std::vector<InputAlias> find_input_aliases(const SDMOptions& options);

}  // namespace quorl
