// Which words of a protein subject a scanner looks up.
#pragma once

#include <algorithm>
#include <cstdint>

#include "search_core/engine/sequence_block.h"

namespace quorl {

// Calls scan(first, last), both inclusive, for each stretch of word starts between the subject's
// ranges, from `*offset` on. A stretch with fewer than `word_length` word starts is left out. scan
// returns where it stopped: past `last`, or before it when the output is full. `*offset` becomes
// the start of the word to go on with, past the last one when all are done.
template <class Scan>
void scan_stretches(const QuorlSequenceBlk* subject, int32_t word_length, int32_t* offset,
                    const Scan& scan) {
  const int32_t end = subject->length - word_length + 1;
  int32_t first = 0;
  for (uint32_t i = 0; i <= subject->range_count; ++i) {
    const bool at_end = i == subject->range_count;
    const int32_t last = at_end ? end - 1 : subject->ranges[i].left - word_length;
    if (last - first + 1 >= word_length && *offset <= last) {
      *offset = scan(std::max(first, *offset), last);
      if (*offset <= last) return;
    }
    if (!at_end) first = subject->ranges[i].right;
  }
  *offset = end;
}

}  // namespace quorl
