// Reports show the alignments of the best subjects only.
#pragma once

#include <cstdint>
#include <utility>

#include "objects/alignment.h"
#include "objects/forward.h"

namespace quorl {

// Do two alignments in a row belong to the same subject?
bool same_subject(const SeqAlign* align, const SeqAlign* next);

// The alignments of a chain's first subjects, or of its first query: the chain ends behind them as
// long as this lives.
class QuorlPruneSapStruct {
 public:
  QuorlPruneSapStruct(QuorlPruneSapStruct&& other) noexcept
      : last_(std::exchange(other.last_, nullptr)), rest_(other.rest_) {}
  QuorlPruneSapStruct& operator=(QuorlPruneSapStruct&&) = delete;
  ~QuorlPruneSapStruct() {
    if (last_) last_->next = rest_;
  }
  SeqAlign* rest() const { return rest_; }  // null when the chain is whole

 private:
  friend QuorlPruneSapStruct QuorlPruneHitsFromSeqAlign(SeqAlign* chain, int32_t count);
  friend QuorlPruneSapStruct first_query(SeqAlign* chain);
  QuorlPruneSapStruct() = default;
  void end_behind(SeqAlign* last) {
    last_ = last;
    rest_ = std::exchange(last->next, nullptr);
  }

  SeqAlign* last_ = nullptr;
  SeqAlign* rest_ = nullptr;
};

QuorlPruneSapStruct QuorlPruneHitsFromSeqAlign(SeqAlign* chain, int32_t count);
QuorlPruneSapStruct first_query(SeqAlign* chain);
int32_t GetSeqAlignCount(const SeqAlign* chain);  // subjects
// Copies of the alignments of the first subjects; *copied tells how many subjects there were.
SeqAlign* GetPrivateSeqAlign(const SeqAlign* chain, int32_t count, int32_t* copied);

}  // namespace quorl
