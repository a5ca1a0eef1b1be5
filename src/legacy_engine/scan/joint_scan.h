// Several protein searches in one go over their database. The words of all queries are looked up
// together, which takes hardly longer than those of one.
#pragma once

#include <memory>
#include <span>

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// Only gapped searches that need two hits and have one pass.
bool can_scan_together(const QUORL_OptionsBlk& options);

// Scans in the calling thread, with searches of whole queries that were set up to share their words
// (EngineQuery::shares_words). Each keeps to its own subjects and finds what it would find alone,
// but doesn't count what it does. False, after a message, when a subject can't be read.
bool scan_together(std::span<const std::unique_ptr<QuorlSearchBlk>> searches);

}  // namespace quorl
