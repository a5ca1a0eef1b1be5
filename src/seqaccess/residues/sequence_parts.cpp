/*
 * Finds which pieces of a segmented or delta sequence cover a range of its positions and cuts each
 * to that range. A piece's position follows from the lengths of those before it, so the search
 * walks down the chain and adds them up. A living RememberedParts for the sequence's record lets
 * that walk begin near the range, with offsets measured on the first read of a sequence. It is
 * found through a variable of the thread, so callers needn't pass it along.
 */
#include "seqaccess/residues/sequence_parts.h"

#include <algorithm>
#include <utility>

#include "objects/location.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

thread_local RememberedParts* remembered = nullptr;

// Calls add(location, literal) for the simple parts of a piece; one of the two is null.
template <class Add>
void each_simple_part(const Bioseq* sequence, const ValNode& piece, Add add) {
  if (sequence->repr == REPR_DELTA && piece.choice == DELTA_LITERAL) {
    add(nullptr, record_of<SeqLit>(&piece));
    return;
  }
  const SeqLoc* location = sequence->repr == REPR_DELTA ? record_of<SeqLoc>(&piece) : &piece;
  for (const SeqLoc& part : parts_of(location)) add(&part, nullptr);
}

int32_t length_of(const SeqLoc* location, const SeqLit* literal) {
  return location ? SeqLocLen(location) : literal->length;
}

}  // namespace

// Takes the place of the thread's current one, which the destructor puts back, so nested ones must
// end in reverse order on the thread that made them.
RememberedParts::RememberedParts(uint16_t entity)
    : entity_(entity), outer_(std::exchange(remembered, this)) {}
RememberedParts::~RememberedParts() { remembered = outer_; }

RememberedParts::Start RememberedParts::start_before(const Bioseq* sequence, const ValNode* chain,
                                                     int32_t position) {
  if (!remembered || remembered->entity_ == 0) return {0, chain};
  if (sequence->index.entity_id != remembered->entity_) return {0, chain};
  std::vector<Start>& starts = remembered->starts_[sequence];
  if (starts.empty()) {
    int64_t passed = 0;
    bool is_known = true;
    for (const ValNode& piece : each(chain)) {
      starts.push_back({passed, &piece});
      each_simple_part(sequence, piece, [&](const SeqLoc* location, const SeqLit* literal) {
        const int32_t length = length_of(location, literal);
        is_known &= length >= 0;  // a sequence that can't be had now may be there later
        passed += length;
      });
    }
    // One unknown length makes the offsets behind it unreliable, so only the front of the chain is
    // kept and reads walk from there.
    if (!is_known) starts = {{0, chain}};
  }
  // With starts at 0, 100 and 250, position 120 finds 250 and steps back to 100.
  const auto behind = std::ranges::upper_bound(starts, position, {}, &Start::offset);
  return behind == starts.begin() ? Start{0, chain} : behind[-1];
}

std::vector<SequencePart> parts_in_range(const Bioseq* sequence, int32_t start, int32_t stop,
                                         bool backwards) {
  std::vector<SequencePart> parts;
  const ValNode* chain =
      sequence->repr == REPR_DELTA ? sequence_delta_parts(sequence) : sequence_segments(sequence);
  // `passed` is the length of the parts so far.
  auto [passed, piece] = RememberedParts::start_before(sequence, chain, start);
  const auto add = [&](const SeqLoc* location, const SeqLit* literal) {
    // A negative length counts as 0, so such a part takes up no positions.
    const int32_t length = std::max(length_of(location, literal), 0);
    const int64_t last = passed + length - 1;
    if (last >= start && passed <= stop) {
      SequencePart part{location, literal, 0, length - 1, false};
      if (location && location->choice != SEQLOC_NULL) {
        part.from = SeqLocStart(location);
        part.to = SeqLocStop(location);
        part.backwards = SeqLocStrand(location) == STRAND_MINUS;
      }
      // For residues 200 to 299 that lie at 50 to 149, a range of 60 to 99 cuts 10 before and 50
      // behind: 210 to 249 forwards, 250 to 289 if the part is backwards.
      const auto before = int32_t(std::max<int64_t>(start - passed, 0));
      const auto behind = int32_t(std::max<int64_t>(last - stop, 0));
      part.from += part.backwards ? behind : before;
      part.to -= part.backwards ? before : behind;
      parts.push_back(part);
    }
    passed += length;
  };
  for (; piece && passed <= stop; piece = piece->next) each_simple_part(sequence, *piece, add);
  if (backwards) {
    std::ranges::reverse(parts);
    for (SequencePart& part : parts) part.backwards = !part.backwards;
  }
  return parts;
}

}  // namespace quorl
