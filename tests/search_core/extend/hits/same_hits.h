// Compares what the word finders find with what plain rules find.
#pragma once

#include <gtest/gtest.h>

#include "tests/search_core/word_search.h"

namespace quorl::testing {

// Checks that two word searches counted the same lookup hits and extensions and saved the same
// ungapped hits in the same order.
inline void expect_same_hits(const WordOutcome& found, const WordOutcome& expected) {
  EXPECT_EQ(found.stats.lookup_hits, expected.stats.lookup_hits);
  EXPECT_EQ(found.stats.extensions, expected.stats.extensions);
  // The loop reads both lists with one index, so a difference in size has to end this function
  // before it starts.
  ASSERT_EQ(found.hits.size(), expected.hits.size());
  for (size_t i = 0; i < found.hits.size(); ++i) {
    const QuorlInitialHit& a = found.hits[i];
    const QuorlInitialHit& b = expected.hits[i];
    EXPECT_EQ(a.query_offset, b.query_offset);
    EXPECT_EQ(a.subject_offset, b.subject_offset);
    EXPECT_EQ(a.ungapped->query_start, b.ungapped->query_start);
    EXPECT_EQ(a.ungapped->subject_start, b.ungapped->subject_start);
    EXPECT_EQ(a.ungapped->length, b.ungapped->length);
    EXPECT_EQ(a.ungapped->score, b.ungapped->score);
  }
}

}  // namespace quorl::testing
