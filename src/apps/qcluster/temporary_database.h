// A database of a FASTA file that exists only while the program needs it.
#pragma once

#include <string>

namespace quorl {

// Makes one in a directory of its own, in TMPDIR or else beside the input, and gives its name. Ends
// the program when that is not possible.
std::string make_temporary_database(const std::string& input, bool is_protein, bool parse_ids);

// Removes its files, which a reader can go on with. The end of the program does so, too, but for
// one that is killed.
void remove_temporary_database();

}  // namespace quorl
