// Lets several threads find the word hits of one long protein subject.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "search_core/extend/hits/diagonals.h"
#include "search_core/extend/hits/hit_finder.h"

namespace quorl {

// How hits are found in the subject's words that lie between its ranges. The diagonals may hold
// earlier hits. The second function makes new ones for another thread.
struct StretchSearch {
  std::function<WordHitCounts(const QuorlSequenceBlk& subject, QuorlExtendWord* diagonals,
                              std::span<QuorlWordHit> buffer, QuorlInitHitList* hits)>
      find;
  std::function<std::unique_ptr<QuorlExtendWord>()> new_diagonals;
  int32_t word_length;
  size_t buffer_size;
  std::vector<uint32_t>* extensions;  // to add to, by query offset; empty: not wanted
};

// Whether there is enough to share.
bool can_share_stretches(const QuorlSequenceBlk& subject, const QuorlExtendWord& extend_word);

// Finds what `find` would find in the whole subject, in the order of the stretches.
WordHitCounts find_in_stretches(const StretchSearch& search, const QuorlSequenceBlk& subject,
                                int32_t thread_count, QuorlInitHitList* hits);

}  // namespace quorl
