// Searches a database for alignments that contain a pattern, which the query has in one or more
// places.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct Quorl_SummaryReturn;
struct SQuorlOptions;

// One query. The result has a node for each occurrence of the pattern in the query that has hits:
// its choice is the occurrence, counted from 1 (and from 0 again after 255), its data a chain of
// alignments. 0, or a status with messages in the summary.
int16_t PHIQuorlRunSearch(const SeqLoc* queries, const char* database_name, const ValNode* masks,
                          const SQuorlOptions* options, ValNode** aligns_out, ValNode** masks_out,
                          Quorl_SummaryReturn* summary);
// Frees the nodes with their alignments.
ValNode* PHIQuorlResultsFree(ValNode* aligns);

}  // namespace quorl
