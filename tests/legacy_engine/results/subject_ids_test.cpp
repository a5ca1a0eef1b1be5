/*
 * Checks which ids of a subject may be reported when the database is a subset of a larger one. The
 * fixture writes a volume of one sequence with several definition lines, in a newer or an older
 * version, and asks for all numbers of the subset and for the first. Version 4 answers from the
 * lines themselves, version 3 from the common index.
 */
#include "legacy_engine/results/subject_ids.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "seqdb/common_index.h"
#include "seqdb/reader.h"
#include "tests/collected_posts.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

std::string kxs(SeqId* ids) {
  const Owned<SeqId, SeqIdSetFree> owned(ids);
  std::string text;
  for (const SeqId& id : each(ids)) text += std::to_string(id.data.int_value) + " ";
  return text;
}

// Newer volumes tell themselves which lines a subset has, older ones have the common index for it.
class SubsetNames : public InTestDirectory {
 protected:
  // The last field of a line is matched with membership_bit 1, which is the value 1. The words of
  // the common index are matched with alias_bit 2, which is the value 4.
  void open(int version, const std::vector<SmallLine>& lines) {
    write_volume("db", true, {{lines, protein("MKVL"), ""}}, version);
    search_.database.reset(readdb_new("db", true));
    search_.thread_info = std::make_shared<QuorlThrInfo>();
    search_.database->membership_bit = 1;
    search_.database->alias_bit = 2;
    search_.database->oid_mask = OIDListNew(0);
  }
  std::string allowed() const { return kxs(QuorlGetAllowedKxs(search_, 0)); }
  std::string first() const { return kxs(QuorlGetFirstKxofSubset(search_.database.get(), 0)); }

  QuorlSearchBlk search_;
};

TEST_F(SubsetNames, AreThoseOfItsDefinitionLines) {
  // kx|1 has the value 2 and is outside the subset, and lcl|x is in it but has no number to give.
  open(4, {{"kx|1", "a", 0, 2}, {"kx|2", "b", 0, 1}, {"lcl|x", "c", 0, 1}, {"kx|3", "d", 0, 1}});
  EXPECT_EQ(allowed(), "2 3 ");
  EXPECT_EQ(first(), "2 ");
  open(4, {{"lcl|x", "c", 0, 1}, {"kx|3", "d", 0, 1}});
  // The first line of the subset is lcl|x, so there is no first number, although kx|3 follows.
  EXPECT_EQ(first(), "");
}

TEST_F(SubsetNames, CanBeTheNumberInTheDatabase) {
  open(4, {{"lcl|x", "a"}});
  const Owned<SeqId, SeqIdSetFree> id(QuorlGetSubjectId(search_, {}, false, true));
  EXPECT_EQ(seqid_text(id.get(), SEQID_TEXT_FASTA_LONG), "gnl|db|0");
}

TEST_F(SubsetNames, ComeFromTheCommonIndexForOlderVolumes) {
  const std::vector<SmallLine> lines = {
      {"kx|1", "a"}, {"kx|2", "b"}, {"kx|3", "c"}, {"lcl|x", "d"}, {"kx|4", "e"}};
  open(3, lines);
  const CollectedPosts posts;
  EXPECT_EQ(allowed(), "");
  EXPECT_EQ(first(), "");
  // Both calls together leave one message.
  EXPECT_EQ(posts.lines(), "Database mask cannot be used without CommonIndex\n");

  std::string words;
  // The place of a pair of words is the kx number, and its first word has a bit for each database.
  // The 1 has only the bit of value 1, while 2 has 4 and 3 has 6 = 4 + 2, so these two are in the
  // subset.
  for (const uint32_t databases : {0, 1, 4, 6, 4}) words += number(databases) + number(0);
  auto index = std::make_shared<CommonIndex>();
  index->count = 5;
  index->words = NumberTable(reinterpret_cast<const uint8_t*>(words.data()));
  search_.database->common_index = index;
  EXPECT_EQ(allowed(), "2 3 ");
  EXPECT_EQ(first(), "2 ");
}

}  // namespace
}  // namespace quorl
