/*
 * Checks that a new protein identifier passes over a taken one: prot_1 exists, so prot_2 is given
 * and the counter stops at 3.
 */
#include "seqaccess/ids/new_ids.h"

#include <gtest/gtest.h>

#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(NewIdentifiers, AreNotTaken) {
  const OwnedEntry taken = make_sequence("lcl|prot_1", "ACGT");
  int32_t counter = 0;
  OwnedId id(MakeNewProteinSeqIdEx(nullptr, nullptr, "prot_", &counter));
  EXPECT_EQ(seqid_text(id.get(), SEQID_TEXT_FASTA_SHORT), "lcl|prot_2");
  EXPECT_EQ(counter, 3);
}

}  // namespace
}  // namespace quorl
