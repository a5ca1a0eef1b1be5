// Filters over the queries of a search: what they find, and how it is hidden from the search.
#pragma once

#include <cstdint>

#include "search_core/engine/locations.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct Quorl_Message;
struct SQuorlFilterOptions;

// The unmasked stretches of all valid contexts, in coordinates of the concatenated queries.
int16_t QUORL_ComplementMaskLocations(QuorlProgramNumber program, const QuorlQueryInfo* query_info,
                                      const QuorlMaskLoc* mask, QuorlSeqLoc** complement_out);

// Runs the filters of the options over one sequence.
int16_t QuorlSetUp_Filter(QuorlProgramNumber program, const uint8_t* sequence, int32_t length,
                          int32_t offset, const SQuorlFilterOptions* filter_options,
                          QuorlSeqLoc** locs_out, Quorl_Message** message_out);
// Filters every context of the queries and joins the result with their lower-case mask, which is
// taken out of the block.
int16_t QuorlSetUp_GetFilteringLocations(QuorlSequenceBlk* query_blk,
                                         const QuorlQueryInfo* query_info,
                                         QuorlProgramNumber program,
                                         const SQuorlFilterOptions* filter_options,
                                         QuorlMaskLoc** mask_out, Quorl_Message** message_out);

// Overwrites the ranges with N or X. `reverse` turns them to the other strand first; positions are
// lowered by `offset`.
void Quorl_MaskTheResidues(uint8_t* buffer, int32_t length, bool is_nucleotide,
                           const QuorlSeqLoc* locs, bool reverse, int32_t offset);
void Quorl_MaskUnsupportedAA(QuorlSequenceBlk* seq_blk, uint8_t min_invalid);
void QuorlSetUp_MaskQuery(QuorlSequenceBlk* query_blk, const QuorlQueryInfo* query_info,
                          const QuorlMaskLoc* mask, QuorlProgramNumber program);

}  // namespace quorl
