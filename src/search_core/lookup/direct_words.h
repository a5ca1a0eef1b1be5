// Word hits without a table: each subject word is scored against every word of the query. Where
// long words and a low threshold give a query word ten thousand neighbours, that is less work than
// to list them.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "search_core/lookup/lookup_table.h"
#include "search_core/stats/score_table.h"

namespace quorl {

class DirectWords {
 public:
  static constexpr int32_t kWordLength = 5;
  static constexpr int32_t kHighestScore = 100;  // of two letters

  DirectWords(int32_t threshold, ScoreRows matrix, const QuorlSequenceBlk* query,
              const QuorlSeqLoc* ranges);

  int32_t query_length() const { return query_length_; }
  // Writes the hits of the subject word that begins with those letters, and returns their end.
  QuorlWordHit* find(const uint8_t* letters, int32_t subject_offset, QuorlWordHit* out) const;

 private:
  const int16_t* row(size_t letter) const { return scores_.data() + letter * stride_; }

  int32_t threshold_;
  int32_t query_length_;
  size_t stride_;
  // Of each letter along the query, then what the place itself adds to a word that begins there.
  std::vector<int16_t> scores_;
  // Query words that are found only by themselves, as their letters, and their offsets.
  std::vector<std::pair<uint32_t, int32_t>> weak_words_;
};

}  // namespace quorl
