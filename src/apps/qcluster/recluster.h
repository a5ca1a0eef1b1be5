// Clusters from the pairs that a neighbour file holds, without a new search.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string_view>
#include <vector>

#include "apps/qcluster/clusters.h"

namespace quorl {

// The sequences whose identifiers a text lists, between blanks, lines, commas or semicolons. Of
// several with the same identifier the first is meant.
std::vector<bool> mark_listed(const SequenceList& sequences, std::string_view text);

// Where the search that wrote a file has ended, or was interrupted.
struct StoredPairs {
  int32_t next_query = 0;              // behind that of the last pair
  std::vector<int32_t> last_subjects;  // of the last query
  int64_t end = 0;                     // of the last whole pair in the file
};
// Links pairs of marked sequences, from behind the file's list of sequences to its end. None when a
// pair has a sequence that isn't listed.
std::optional<StoredPairs> ReclusterFromFile(std::FILE* file, const SequenceList& sequences,
                                             const std::vector<bool>& marks,
                                             const ClusterParameters& wanted, Clusters* clusters);

}  // namespace quorl
