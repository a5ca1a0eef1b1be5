// An interval for a question, on the stack and on a borrowed identifier.
#pragma once

#include "objects/location.h"

namespace quorl {

class StackInterval {
 public:
  StackInterval(int32_t from, int32_t to, uint8_t strand, SeqId* id) {
    interval_.from = from;
    interval_.to = to;
    interval_.strand = strand;
    interval_.id = id;
    location_.choice = SEQLOC_INT;
    location_.data.pointer_value = &interval_;
  }
  StackInterval(const StackInterval&) = delete;
  StackInterval& operator=(const StackInterval&) = delete;
  operator const SeqLoc*() const { return &location_; }

 private:
  SeqInt interval_{};
  SeqLoc location_{};
};

}  // namespace quorl
