// Alias files: for the part of a database that a list of kx numbers names, and for each of several
// inputs that went into one database.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "apps/seqdbmake/format_inputs.h"
#include "seqdb/write/writer.h"

namespace quorl {

// Lists the sequences of the database `input` that options.kx_list_file names, under the name
// `alias`. The program's exit status.
int16_t make_kx_alias(const SDMOptions& options, const std::string& input,
                      const std::string& alias);

// Makes each input file's name a database of its own sequences, from the moment that the new files
// take their places. `problem` tells of the first name that can't be one. False after a message
// when the files can't be written.
bool make_input_aliases(const SDMOptions& options, const std::vector<FormattedInput>& inputs,
                        UnfinishedFiles& files, std::string& problem);

}  // namespace quorl
