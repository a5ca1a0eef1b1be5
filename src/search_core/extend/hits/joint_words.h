// The words of several searches in one table, so that a subject is looked up only once for all.
// Each search goes on with the hits that it would have found alone.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "runtime/record.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/stats/parameters.h"

namespace quorl {

// The queries of one search.
struct JointPart {
  const QuorlSequenceBlk* query;
  const QuorlQueryInfo* query_info;
  const QuorlSeqLoc* lookup_segments;
};

// The queries of all searches in one row.
class JointWords {
 public:
  // More in a row would hardly save time.
  static constexpr int32_t kMostLetters = 40000;

  // For proteins with the two-hit method. All searches have the same options and score matrix; that
  // of `sbp` is used, which must have no profile.
  JointWords(std::span<const JointPart> parts, const LookupTableOptions* lookup_options,
             const QuorlQuerySetUpOptions* query_options, int32_t window, const QuorlScoreBlk* sbp);
  JointWords(const JointWords&) = delete;
  JointWords& operator=(const JointWords&) = delete;

  const QuorlSequenceBlk& query() const { return query_; }
  const QuorlQueryInfo& query_info() const { return query_info_; }
  const LookupTableWrap* table() const { return table_.get(); }
  int32_t start(size_t part) const { return starts_[part]; }  // in the row; one more is its end
  int32_t context_count(size_t part) const { return context_counts_[part]; }

 private:
  std::vector<uint8_t> letters_;
  std::vector<QuorlContextInfo> contexts_;
  std::vector<int32_t> starts_, context_counts_;
  QuorlSequenceBlk query_ = {};
  QuorlQueryInfo query_info_ = {};
  Owned<LookupTableWrap, LookupTableWrapFree> table_;
};

// Finds them for one thread.
class JointWordFinder {
 public:
  // With the parameters of each search.
  JointWordFinder(const JointWords& words,
                  std::span<const QuorlInitialWordParameters* const> parameters, ScoreRows matrix);

  // Counts what it does for all searches together.
  void find(const QuorlSequenceBlk* subject, QuorlUngappedStats* stats);
  // Replaces the list by the hits of one search in that subject.
  void get_hits(size_t part, QuorlInitHitList* hits) const;

 private:
  const JointWords& words_;
  const ScoreRows matrix_;
  std::vector<QuorlUngappedCutoffs> cutoffs_;
  QuorlInitialWordParameters parameters_;
  std::unique_ptr<QuorlExtendWord> diagonals_;
  std::vector<QuorlWordHit> buffer_;
  QuorlInitHitList hits_;
};

}  // namespace quorl
