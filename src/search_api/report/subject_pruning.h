// Reports show the alignments of the best subjects only.
#pragma once

#include <cstdint>
#include <utility>

#include "objects/alignment.h"
#include "objects/forward.h"

namespace quorl {

// Do two alignments in a row belong to the same subject?
bool same_subject(const SeqAlign* align, const SeqAlign* next);

// Cuts a chain behind the alignments of its first subjects, as long as this lives.
class FirstSubjects {
 public:
  FirstSubjects(SeqAlign* chain, int32_t count);
  ~FirstSubjects() {
    if (last_) last_->next = rest_;
  }
  FirstSubjects(const FirstSubjects&) = delete;
  FirstSubjects& operator=(const FirstSubjects&) = delete;

 private:
  SeqAlign* last_ = nullptr;
  SeqAlign* rest_ = nullptr;
};

}  // namespace quorl
