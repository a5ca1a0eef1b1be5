/*
 * Checks how lists of kx numbers limit a search. Numbers come from a file, from the options, from
 * records of the caller and from alias files. QuorlProcessKxLists turns them into two results in
 * thread_info: the mask of ordinal ids to search and the list of numbers to report. The tests open
 * volume "a" with "b" or with an alias of "b", and compare both results with the small volumes
 * written by the fixture. Ordinal ids run on through the volumes, so "a" has 0 to 3 and "b" has 4
 * to 6.
 */
#include "legacy_engine/scan/id_restriction.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "runtime/lists/value_node.h"
#include "seqdb/reader.h"
#include "tests/collected_posts.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

using Numbers = std::vector<int32_t>;

// Volume "a" has the kx numbers 1 to 4, volume "b" has 5 and 6 in one sequence, 7 and again 1.
class IdRestriction : public InTestDirectory {
 protected:
  // The pairs of an index are a kx number and the ordinal id within its own volume, in ascending
  // order of the numbers. When "b" is opened behind "a", its 0 becomes 4.
  IdRestriction() {
    write_volume("a", true, {entry({1}), entry({2}), entry({3}), entry({4})});
    write_numbers("a.pnd", "a.pni", {{1, 0}, {2, 1}, {3, 2}, {4, 3}});
    write_volume("b", true, {entry({5, 6}), entry({7}), entry({1})});
    write_numbers("b.pnd", "b.pni", {{1, 2}, {5, 0}, {6, 0}, {7, 1}});
  }
  static SmallEntry entry(const Numbers& kxs) {
    SmallEntry entry{{}, protein("MKVL"), ""};
    for (const int32_t kx : kxs) entry.lines.push_back({"kx|" + std::to_string(kx), "title"});
    return entry;
  }
  // "some" stands for the sequences of "b" that a list names.
  static void write_alias(const std::string& kxs) {
    // LENGTH and NSEQ are fixed at two sequences of four letters, whatever numbers are written to
    // the list.
    write("some.kxl", kxs);
    write("some.pal", "TITLE some\nDBLIST b\nKXLIST some.kxl\nLENGTH 8\nNSEQ 2\n");
  }

  void open(const char* names) { search_.database.reset(readdb_new(names, true)); }
  // Whether a list was given.
  bool restrict(const std::vector<QuorlDoubleInt4>& records = {}) {
    // A new QuorlThrInfo keeps the results of an earlier call out of this one. Tests of failure
    // call QuorlProcessKxLists themselves, because value() needs a result.
    search_.thread_info = std::make_shared<QuorlThrInfo>();
    return QuorlProcessKxLists(&search_, options_.get(), records).value();
  }
  const QuorlThrInfo& found() const { return *search_.thread_info; }
  Numbers allowed() const {
    Numbers oids;
    // There must be a mask here. The walk asks for the next id at or behind oid and ends at a
    // negative one.
    const OIDList& mask = *found().allowed_oids;
    for (int32_t oid = mask.next(0); oid >= 0; oid = mask.next(oid + 1)) oids.push_back(oid);
    return oids;
  }
  Numbers reported() const {
    Numbers kxs;
    for (const QuorlDoubleInt4& record : found().kx_list->records) kxs.push_back(record.kx);
    return kxs;
  }

  QuorlSearchBlk search_;
  const OwnedOptions options_{QUORLOptionNew("quorlp", true)};
};

TEST_F(IdRestriction, LeavesAWholeDatabaseAlone) {
  open("a b");
  EXPECT_FALSE(restrict());
  EXPECT_FALSE(found().allowed_oids);
  EXPECT_FALSE(found().kx_list);
}

TEST_F(IdRestriction, TakesWhatAllListsHaveInCommon) {
  open("a b");
  // The list is unsorted, has 7 twice and has 99, which is in no volume. The numbers come back
  // sorted, once each and without 99. The 5 and the 6 share ordinal id 4, so three ids stand for
  // four numbers.
  write("list", "6\n2\n99\n7\n5\n7\n");
  options_->kx_file = Qel_StringSave("list");
  EXPECT_TRUE(restrict());
  EXPECT_EQ(allowed(), (Numbers{1, 4, 5}));
  EXPECT_EQ(reported(), (Numbers{2, 5, 6, 7}));
  EXPECT_EQ(found().kx_list->of(4).size(), 2);
  EXPECT_EQ(found().kx_list->of(0).size(), 0);

  // With the file this leaves 6 and 7, as 3 is not in the file. The records then have only 6 in
  // common with them, since 2 is not among the options.
  for (const int32_t kx : {7, 6, 3}) ValNodeAddInt(&options_->kx_numbers, 0, kx);
  restrict();
  EXPECT_EQ(reported(), (Numbers{6, 7}));
  restrict({{6, 0}, {2, 0}});
  EXPECT_EQ(reported(), Numbers{6});
  options_->kx_numbers = ValNodeFree(options_->kx_numbers);
}

TEST_F(IdRestriction, SearchesNothingWhenAListHasNothingOfTheDatabase) {
  open("a b");
  write("absent numbers", "98\n99\n");
  options_->kx_file = Qel_StringSave("absent numbers");
  EXPECT_TRUE(restrict());
  // An empty mask means that nothing is searched, unlike a missing one, which leaves the whole
  // database.
  EXPECT_EQ(allowed(), Numbers());
  EXPECT_FALSE(found().kx_list);
}

TEST_F(IdRestriction, FailsWithoutTheFileOfTheList) {
  open("a b");
  const CollectedPosts posts;
  options_->kx_file = Qel_StringSave("no such file");
  // Failure is a missing result, not a result of false, which would mean that no list was given.
  EXPECT_FALSE(QuorlProcessKxLists(&search_, options_.get(), {}));
  EXPECT_EQ(posts.texts().size(), 1);
}

TEST_F(IdRestriction, KeepsToTheListsOfAliasFiles) {
  write_alias("7\n6\n");
  open("a some");
  // The list of an alias does not count as one given by the user, yet there is a mask. It has all
  // of "a", then 4 for the 6 and 5 for the 7. Ordinal id 6 is left out.
  EXPECT_FALSE(restrict());
  EXPECT_EQ(allowed(), (Numbers{0, 1, 2, 3, 4, 5}));
  EXPECT_EQ(reported(), (Numbers{6, 7}));

  // The 5 is in a sequence that may be searched, but not under this name; the 3 lies elsewhere.
  write("list", "3\n5\n7\n");
  options_->kx_file = Qel_StringSave("list");
  restrict();
  EXPECT_EQ(reported(), (Numbers{3, 7}));
  EXPECT_EQ(allowed(), (Numbers{2, 5}));
}

TEST_F(IdRestriction, LeavesOutAVolumeWhoseListHasNothingOfIt) {
  write_alias("98\n");
  open("a some");
  const CollectedPosts posts;
  restrict();
  // All of "b" goes, while the volume without a list is still searched as a whole.
  EXPECT_EQ(allowed(), (Numbers{0, 1, 2, 3}));
  EXPECT_EQ(posts.lines(),
            "some database restricted with kxs not present in the database. Restricting the entire "
            "database\n");
}

TEST_F(IdRestriction, FailsWhenThereIsNoIndexOfTheNumbers) {
  write_alias("7\n");
  std::filesystem::remove("b.pnd");
  std::filesystem::remove("b.pni");
  open("a some");
  const CollectedPosts posts;
  EXPECT_FALSE(QuorlProcessKxLists(&search_, options_.get(), {}));
  EXPECT_EQ(posts.lines(),
            "some limits the search by kx numbers, but its database has no index of them\n");

  // Here the list is that of the user and no alias is involved, so the message is another one.
  open("b");
  write("list", "7\n");
  options_->kx_file = Qel_StringSave("list");
  const CollectedPosts more_posts;
  EXPECT_FALSE(QuorlProcessKxLists(&search_, options_.get(), {}));
  EXPECT_EQ(more_posts.lines(),
            "The search is limited by kx numbers, but b has no index of them\n");
}

TEST_F(IdRestriction, UsesStoredOrdinalIdsOnRequest) {
  open("a b");
  options_->restriction_has_oids = true;
  // The second number of a record is taken as its ordinal id, so the kx numbers need not be in the
  // database at all. Ids run from 0 to 6, so the records with -1 and 7 are dropped.
  restrict({{1000, 0}, {1001, 6}, {1002, -1}, {1003, 7}});
  EXPECT_EQ(allowed(), (Numbers{0, 6}));
  EXPECT_EQ(reported(), (Numbers{1000, 1001}));
}

TEST_F(IdRestriction, IsFoundOnceForAllQueries) {
  write_alias("98\n");
  open("a some");
  write("list", "2\n4\n");
  options_->kx_file = Qel_StringSave("list");
  SharedRestriction shared;
  for (int32_t query = 0; query < 2; ++query) {
    const CollectedPosts posts;
    search_.thread_info = std::make_shared<QuorlThrInfo>();
    // Both are set back for each query, to show that apply fills them in each time and not only
    // when it reads the list.
    search_.db_length = search_.db_seq_count = 1000;
    EXPECT_EQ(shared.apply(&search_, *options_, {}), true);
    EXPECT_EQ(reported(), (Numbers{2, 4}));
    EXPECT_EQ(search_.db_seq_count, 2);
    EXPECT_LT(search_.db_length, 1000);
    EXPECT_EQ(posts.texts().size(), 1) << "each query has the message about the alias";
    // The file is empty from here on, so the second query can have 2 and 4 only from what shared
    // has kept.
    write("list", "");
  }
}

TEST_F(IdRestriction, MeasuresWhatIsSearched) {
  open("a b");
  const std::shared_ptr<OIDList> mask = OIDListNew(6);
  // All of "a" is in the mask, but only one sequence of "b". The index of "a" tells 400 letters
  // where its sequences have 4 * 4 = 16, which shows which of the two was used.
  for (const int32_t oid : {0, 1, 2, 3, 5}) OIDListAdd(mask.get(), oid);
  int64_t length;
  int32_t count;
  QuorlAdjustDbNumbers(search_.database.get(), *mask, &length, &count);
  EXPECT_EQ(length, 400 + 4) << "the whole volume as its index tells, the sequence as it is";
  EXPECT_EQ(count, 5);
}

}  // namespace
}  // namespace quorl
