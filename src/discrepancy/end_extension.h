// Partial ends of locations, and how far it is from them to the end of the sequence or to a gap.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// The stretches of a sequence between its gaps. Positions count from 0.
class Stretches {
 public:
  explicit Stretches(const Bioseq* sequence);

  // Residues between the position and the gap; -1 when there is none on that side, and below 0 also
  // within a gap.
  int32_t DistanceToUpstreamGap(int32_t position) const;
  int32_t DistanceToDownstreamGap(int32_t position) const;

  // Residues to add to a left or right end, so that it ends where its stretch does; 0 for none.
  // `short_only`: no more than two.
  int32_t left_extension(int32_t left, bool short_only) const;
  int32_t right_extension(int32_t right, bool short_only) const;

  bool CouldExtendLeft(int32_t left) const { return left_extension(left, true) > 0; }
  bool CouldExtendRight(int32_t right) const { return right_extension(right, true) > 0; }
  // Does its stretch go on for more than two residues?
  bool IsNonExtendableLeft(int32_t left) const;
  bool IsNonExtendableRight(int32_t right) const;

 private:
  struct Gap {
    int32_t start, end;  // one past the last residue
  };
  std::vector<Gap>::const_iterator next_gap(int32_t position) const;

  std::vector<Gap> gaps_;
  int32_t length_;
};

// Moves the partial ends of an interval by at most two residues. Did any move?
bool ExtendPartialSeqIntToEndOrGap(SeqInt* interval, const Stretches& stretches);

// Moves the 5' or the 3' end of a location, if it is partial, to the gap or the end of the sequence
// that it runs towards, however far that is. Gives the number of residues.
int32_t ExtendSeqLocToEndOrGap(SeqLoc* location, const Bioseq* sequence, bool at_5_end);

}  // namespace quorl
