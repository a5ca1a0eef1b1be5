#include "search_api/query_setup.h"

#include <gtest/gtest.h>

#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Both strands of a chromosome may have more letters than the engine's offsets can count.
TEST(QuerySetUp, RefusesQueriesThatAreTooLongTogether) {
  const OwnedLocation query(interval("lcl|long", 0, 1'199'999'999, STRAND_BOTH));
  for (QuorlProgramNumber program : {kQuorln, kQuorlx}) {
    QuorlQueryInfo* info = nullptr;
    QuorlSequenceBlk* residues = nullptr;
    EXPECT_NE(QUORL_SetUpQuery(program, query.get(), nullptr, &info, &residues), 0);
    EXPECT_EQ(info, nullptr);
    EXPECT_EQ(residues, nullptr);
  }
}

}  // namespace
}  // namespace quorl
