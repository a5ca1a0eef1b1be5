// The qualities of base calls, which some records have as graphs.
#pragma once

#include "validator/state.h"

namespace quorl {

struct SeqGraph;

void ValidateGraphsOnBioseq(ValidStruct* state, Bioseq* sequence);
bool is_quality_graph(const SeqGraph* graph);

}  // namespace quorl
