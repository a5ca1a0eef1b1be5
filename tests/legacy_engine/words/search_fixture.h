// A search block with just what the word finders read, for queries and subjects as letters.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/lookup_table.h"
#include "legacy_engine/words/query_words.h"
#include "legacy_engine/words/word_finders.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {

// What a word finder reports of an HSP.
struct FoundHsp {
  // Both the plain finder and find_words() fill these fields by position, so their order must stay
  // as it is.
  int32_t score;
  int32_t query_offset, subject_offset;
  int32_t length;
  int32_t context;
  int32_t query_gapped_start, subject_gapped_start;

  bool operator==(const FoundHsp&) const = default;
  // The gapped starts are compared but not printed, so two HSPs that look alike in a message may
  // differ there.
  friend void PrintTo(const FoundHsp& hsp, std::ostream* out) {
    *out << "score " << hsp.score << " at " << hsp.query_offset << ", " << hsp.subject_offset
         << " length " << hsp.length << " context " << hsp.context;
  }
};

// The HSPs stand in the order they were found, and that order counts in a comparison.
struct Findings {
  std::vector<FoundHsp> hsps;
  int64_t word_hits = 0, extensions = 0, good_extensions = 0;

  bool operator==(const Findings&) const = default;
};

inline std::unique_ptr<QuorlSearchBlk> make_search(uint8_t program,
                                                   const std::vector<Letters>& contexts) {
  const bool is_protein = program != kLegacyQuorln;
  auto search = std::make_unique<QuorlSearchBlk>();
  search->program = program;
  // The index of the last context, not their number: six frames give 5.
  search->last_context = static_cast<int16_t>(contexts.size() - 1);
  for (const Letters& letters : contexts) {
    QUORLContext& context = search->contexts.emplace_back();
    context.query = std::make_shared<QUORL_SequenceBlk>();
    context.query->buffer = letters;
    // Points into the buffer just copied, so the buffer must not be resized afterwards.
    context.query->sequence = context.query->buffer.data();
    context.query->length = static_cast<int32_t>(letters.size());
  }
  search->score_block = std::make_shared<QUORL_ScoreBlk>(is_protein ? kZorvstdaa : kQuorlna, 1);
  search->score_block->matrix_name = is_protein ? "BLOSUM62" : "";
  search->score_block->match_reward = 1;
  search->score_block->mismatch_penalty = -3;
  // Comes after the name and the scores it may draw on are set.
  Quorl_ScoreBlkMatrixFill(search->score_block.get(), nullptr);
  return search;
}

// The subject is packed for nucleotide searches.
inline Findings find_words(QuorlSearchBlk* search, const Letters& letters, int32_t length,
                           bool two_hits) {
  // The search borrows the letters. The length is passed apart from them because a packed subject
  // has fewer bytes than letters.
  search->subject.sequence = letters.data();
  search->subject.length = length;
  // Clears what an earlier call left, so one search can serve many subjects.
  search->reset_hit_list = true;
  search->counters = {};
  const int32_t count = two_hits ? QuorlWordFinder_mh(search) : QuorlWordFinder(search);
  // The returned count must agree with the list itself.
  EXPECT_EQ(count, search->hit_list->hspcnt());

  const SearchCounters& counters = search->counters;
  Findings findings;
  // The counters were zeroed above, so the sum gives the right number whichever pass ran.
  findings.word_hits = counters.first_pass_hits + counters.second_pass_hits;
  findings.extensions = counters.first_pass_extensions + counters.second_pass_extensions;
  findings.good_extensions =
      counters.first_pass_good_extensions + counters.second_pass_good_extensions;
  for (const QUORL_HSP* hsp : search->hit_list->hsp_array) {
    // Copies the values, so the findings stay valid when the next call resets the hit list.
    findings.hsps.push_back({hsp->score, hsp->query.offset, hsp->subject.offset, hsp->query.length,
                             hsp->context, hsp->query.gapped_start, hsp->subject.gapped_start});
  }
  return findings;
}

inline void expect_same(const Findings& found, const Findings& expected) {
  // Counts that differ are reported without stopping, so one run shows all of them. Differing HSPs
  // are fatal, which callers with many rounds use to stop.
  EXPECT_EQ(found.word_hits, expected.word_hits);
  EXPECT_EQ(found.extensions, expected.extensions);
  EXPECT_EQ(found.good_extensions, expected.good_extensions);
  ASSERT_EQ(found.hsps, expected.hsps);
}

}  // namespace quorl::testing
