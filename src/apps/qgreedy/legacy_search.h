// Searches the queries of the command line with the older engine. It alone writes the ends of hits
// and masked queries, and restricts a search to a list of sequences.
#pragma once

#include <cstdint>

namespace quorl {

int16_t Main_old();  // the exit status

}  // namespace quorl
