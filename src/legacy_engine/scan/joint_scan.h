// Several searches in one go over their database. The words of all queries are looked up together,
// which takes hardly longer than those of one.
#pragma once

#include <memory>
#include <mutex>
#include <span>

#include "search_core/engine/translation.h"
#include "search_core/lookup/subject_index.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

// Only searches in one pass, and of proteins only those for two hits.
bool can_scan_together(const QUORL_OptionsBlk& options);

// What searches leave of the subjects for those that go over the same database after them.
struct SubjectMemory {
  SubjectMemory() { indexes.shortest_subject = 0; }  // the last piece of a long one may be short

  SubjectIndexes indexes;
  std::mutex lock;
  std::shared_ptr<const FrameTranslator> frames;  // of the last long subject, under the lock
};

// Scans with as many threads as the first search has. All searches have the same options and are of
// whole queries that were set up to share their words (EngineQuery::shares_words). Each keeps to
// its own subjects, finds what it would find alone and leaves what it posts in its `posts`.
//
// A search without callback for its results also counts what it does; it must have the same
// subjects as the others.
//
// When a subject can't be read all searches are marked invalid, their messages say why, and the
// result is false.
bool scan_together(std::span<QuorlSearchBlk* const> searches, SubjectMemory* memory = nullptr);

}  // namespace quorl
