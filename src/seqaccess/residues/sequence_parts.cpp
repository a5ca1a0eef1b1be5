#include "seqaccess/residues/sequence_parts.h"

#include <algorithm>

#include "objects/location.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

std::vector<SequencePart> parts_in_range(const Bioseq* sequence, int32_t start, int32_t stop,
                                         bool backwards) {
  std::vector<SequencePart> parts;
  int64_t passed = 0;  // length of the parts so far
  auto add = [&](const SeqLoc* location, const SeqLit* literal) {
    const int32_t length = std::max(location ? SeqLocLen(location) : literal->length, 0);
    const int64_t last = passed + length - 1;
    if (last >= start && passed <= stop) {
      SequencePart part{location, literal, 0, length - 1, false};
      if (location && location->choice != SEQLOC_NULL) {
        part.from = SeqLocStart(location);
        part.to = SeqLocStop(location);
        part.backwards = SeqLocStrand(location) == STRAND_MINUS;
      }
      const auto before = int32_t(std::max<int64_t>(start - passed, 0));
      const auto behind = int32_t(std::max<int64_t>(last - stop, 0));
      part.from += part.backwards ? behind : before;
      part.to -= part.backwards ? before : behind;
      parts.push_back(part);
    }
    passed += length;
  };
  if (sequence->repr == REPR_DELTA) {
    for (const DeltaSeq& item : each(sequence_delta_parts(sequence))) {
      if (item.choice == DELTA_LITERAL) {
        add(nullptr, record_of<SeqLit>(&item));
      } else {
        for (const SeqLoc& part : parts_of(record_of<SeqLoc>(&item))) add(&part, nullptr);
      }
    }
  } else {
    for (const SeqLoc& segment : each(sequence_segments(sequence))) {
      for (const SeqLoc& part : parts_of(&segment)) add(&part, nullptr);
    }
  }
  if (backwards) {
    std::ranges::reverse(parts);
    for (SequencePart& part : parts) part.backwards = !part.backwards;
  }
  return parts;
}

}  // namespace quorl
