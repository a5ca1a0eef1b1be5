// The target of a gather walk when it lies on a sequence that is put together from others: the same
// stretch on the sequences that it is made of.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/gather/loc_remap.h"

namespace quorl {

class TargetParts {
 public:
  struct Piece {
    const SeqLoc* location;  // on the sequence that it is taken from
    int32_t offset;          // where it begins on the target
    int32_t length;
    bool touched = false;  // a feature begins or ends in it
  };

  TargetParts() = default;  // none: the target's sequence has its own residues
  // `offset` is added to every place.
  TargetParts(const SeqLoc* target, Bioseq* sequence, int32_t offset);

  // All pieces as one location, in the target's direction; null for none.
  const SeqLoc* location() const { return location_.get(); }
  const std::vector<Piece>& pieces() const { return pieces_; }
  void touch(const MappedSpan& feature);

  // Where a part of the sequence lies on the target, by its number in the record (from 1). Null
  // when the target doesn't reach it.
  const MappedSpan* place_of(int32_t number) const;

 private:
  Owned<SeqLoc, SeqLocFree> location_;
  std::vector<Piece> pieces_;
  int32_t first_ = 0;               // part that the target touches, in the record's order
  std::vector<MappedSpan> places_;  // of that one and those behind it
};

}  // namespace quorl
