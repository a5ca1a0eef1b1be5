/*
 * Checks that the number in a query's id, looked up in one list per organism, selects the repeat
 * filter.
 */
#include "legacy_engine/greedy/organism_repeats.h"

#include <gtest/gtest.h>

#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class OrganismRepeatsOfQueries : public InTestDirectory {};

TEST_F(OrganismRepeatsOfQueries, FollowTheListsOfTheirOrganisms) {
  write("Homo_sapiens.n.kxl", "70\n5\n");
  write("Rattus_norvegicus.n.kxl", "12\n");  // none for the mouse
  const OrganismRepeats repeats;
  EXPECT_EQ(repeats.filter_of(parse_id("kx|5").get()), ";R");
  EXPECT_EQ(repeats.filter_of(parse_id("kx|12").get()), ";R -d rodents.lib");
  // Number 6 is in neither list; a local id gets no filter even with a listed number.
  EXPECT_EQ(repeats.filter_of(parse_id("kx|6").get()), "");
  EXPECT_EQ(repeats.filter_of(parse_id("lcl|5").get()), "");
}

}  // namespace
}  // namespace quorl
