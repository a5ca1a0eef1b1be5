/*
 * Checks how a range of a delta sequence is broken down into the literals and locations it is made
 * of. The same ranges are listed without and then with remembered parts, and the results must
 * agree.
 */
#include "seqaccess/residues/sequence_parts.h"

#include <gtest/gtest.h>

#include "objects/residue_data.h"
#include "objmgr/registry.h"
#include "seqaccess/gather/visitor.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Shows the positions within each part, not those in the whole sequence.
std::string listed(const Bioseq* sequence, int32_t start, int32_t stop) {
  std::string text;
  for (const SequencePart& part : parts_in_range(sequence, start, stop, false)) {
    text += (part.literal ? "literal " : "location ") + std::to_string(part.from) + ".." +
            std::to_string(part.to) + " ";
  }
  return text;
}

// Parts of 3, 0, 4 and 5 letters, of which the third has two pieces.
TEST(SequenceParts, AreTheSameWhenTheyAreRemembered) {
  const OwnedEntry entry = make_sequence("lcl|delta", "");
  Bioseq* sequence = sequence_of(entry);
  sequence->repr = REPR_DELTA;
  sequence->length = 12;
  ListBuilder<DeltaSeqSetFree> chain;
  const auto add_literal = [&](int32_t length) {
    SeqLit* literal = SeqLitNew();
    literal->length = length;
    chain.add(DELTA_LITERAL, literal);
  };
  add_literal(3);
  add_literal(0);
  chain.add(DELTA_LOC,
            several(SEQLOC_MIX, interval("lcl|a", 10, 11), interval("lcl|b", 20, 21)).release());
  add_literal(5);
  sequence->seq_ext_type = SEQEXT_DELTA;
  sequence->seq_ext = chain.release();
  // The parts cover 0-2, nothing, 3-6 and 7-11. The range 2 to 7 thus takes the last letter of the
  // first and the first letter of the last, while the empty literal appears as 0..-1.
  EXPECT_EQ(listed(sequence, 2, 7),
            "literal 2..2 literal 0..-1 location 10..11 location 20..21 "
            "literal 0..0 ");

  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
  AssignIDsInEntity(entity, 0, nullptr);
  // The sequence ends at 11, so the ranges also begin before it and run past its end.
  for (int32_t start = -1; start <= 13; ++start) {
    for (int32_t stop = start; stop <= 13; ++stop) {
      const std::string expected = listed(sequence, start, stop);
      // The expected text is made before this object exists. Two listings follow, so that a
      // repeated request is compared too.
      const RememberedParts parts(entity);
      EXPECT_EQ(listed(sequence, start, stop), expected) << start << ' ' << stop;
      EXPECT_EQ(listed(sequence, start, stop), expected) << start << ' ' << stop;
    }
  }
}

}  // namespace
}  // namespace quorl
