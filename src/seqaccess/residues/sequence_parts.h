// The parts that segmented, reference and delta sequences are put together from.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Sequences may be built of sequences that are built of sequences. One that names itself must end.
inline constexpr int kMaxSequenceDepth = 20;

struct SequencePart {
  const SeqLoc* location;  // a simple one, or
  const SeqLit* literal;
  int32_t from, to;  // what is wanted of it, inclusive; nothing when it ends before it begins
  bool backwards;    // read from its end, as the reverse complement
};

// The parts that hold the positions start to stop of the sequence, cut to that range, in the order
// in which they are read when the sequence is read forwards or backwards. Parts without residues
// between them are there, too.
std::vector<SequencePart> parts_in_range(const Bioseq* sequence, int32_t start, int32_t stop,
                                         bool backwards);

// While it lives, the calling thread remembers where the parts of a record's sequences begin. Else
// each read looks at all parts before its own. The record must stay as it is.
class RememberedParts {
 public:
  explicit RememberedParts(uint16_t entity);
  ~RememberedParts();
  RememberedParts(const RememberedParts&) = delete;
  RememberedParts& operator=(const RememberedParts&) = delete;

  // Of a chain of parts: one that begins at a position of the sequence or before, and where.
  struct Start {
    int64_t offset;
    const ValNode* part;
  };
  static Start start_before(const Bioseq* sequence, const ValNode* chain, int32_t position);

 private:
  const uint16_t entity_;
  RememberedParts* const outer_;
  std::unordered_map<const Bioseq*, std::vector<Start>> starts_;
};

}  // namespace quorl
