// The places where introns are cut out: GT (sometimes GC) begins them, AG ends them.
#pragma once

#include <string>

#include "validator/state.h"

namespace quorl {

// Reads a few bases of a sequence in the direction of a feature. Positions are 0-based and those of
// the plus strand. Gaps read as "-"; behind the ends there is nothing.
class SpliceReader {
 public:
  SpliceReader(const SeqId* id, uint8_t strand);
  ~SpliceReader();
  SpliceReader(const SpliceReader&) = delete;
  SpliceReader& operator=(const SpliceReader&) = delete;

  bool is_open() const { return sequence_ != nullptr; }
  bool is_minus() const;
  Bioseq* sequence() const { return sequence_; }
  std::string label(size_t longest) const;                   // its identifiers
  std::string from(int64_t position, int32_t count) const;   // begins with that base
  std::string up_to(int64_t position, int32_t count) const;  // ends with it

 private:
  std::string read(int64_t from, int64_t to) const;

  Bioseq* const sequence_;  // locked
  const uint8_t strand_;
};

// The exons of a feature with several intervals; with `exon`, the only interval of an exon, too.
void SpliceCheckEx(ValidStruct* state, const SeqFeat* feature, bool exon);

// Is an end that isn't that of the sequence at least where an intron, or a gap, begins?
struct PartialEnd {
  bool is_fine = false;
  bool at_gap = false;
  bool bad_sequence = false;  // there are no bases to tell
};
PartialEnd PartialAtSpliceSiteOrGap(const SeqLoc* location,
                                    uint32_t end);  // PARTIAL_..._NOT_AT_END

}  // namespace quorl
