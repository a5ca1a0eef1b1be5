// Several searches in one go over their database. The words of all queries are looked up together,
// which takes hardly longer than those of one.
#pragma once

#include <span>

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// Only searches in one pass, and of proteins only those for two hits.
bool can_scan_together(const QUORL_OptionsBlk& options);

// Scans with as many threads as the first search has. All searches have the same options and are of
// whole queries that were set up to share their words (EngineQuery::shares_words). Each keeps to
// its own subjects, finds what it would find alone and leaves what it posts in its `posts`.
//
// A search without callback for its results also counts what it does; it must have the same
// subjects as the others.
//
// When a subject can't be read all searches are marked invalid, their messages say why, and the
// result is false.
bool scan_together(std::span<QuorlSearchBlk* const> searches);

}  // namespace quorl
