// Several searches with the same options at once, each of which finds and says what it would alone.
#pragma once

#include <functional>
#include <span>

#include "objects/forward.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// Runs searches that are set up, as BioseqQuorlEngineCore runs one. They go over the database
// together if they were set up for that (EngineQuery::shares_words), else one after the other.
//
// take(i, alignments) receives what the search of that number has found, maybe null, from any
// thread. What is posted for a search, also from there, is left in its `posts`.
void run_searches(std::span<QuorlSearchBlk* const> searches, const QUORL_OptionsBlk& options,
                  const std::function<void(size_t, SeqAlign*)>& take);

}  // namespace quorl
