/*
 * Checks how a list of database names becomes a chain of open volumes, and how alias files, masks,
 * ranges and number lists restrict it. The tests write small volumes and alias files into the
 * current directory, open names through readdb_new or readdb_new_ex2, and then look at the order
 * of the chain, its totals and its members. A recurring rule is that a volume named in several
 * ways is searched once, while different subsets of it stay apart. Another is that a name which
 * can't be opened completely makes the whole opening fail. The last tests cover reading and
 * writing the alias, list and mask files themselves.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "seqdb/alias_file.h"
#include "seqdb/db_search_path.h"
#include "seqdb/kx_list_file.h"
#include "seqdb/reader.h"
#include "tests/collected_posts.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

class Opening : public InTestDirectory {
 protected:
  // The variable belongs to the whole process. It is cleared before a test, so that the user's
  // setting can't add directories, and after it, so that one test's setting doesn't reach the
  // next.
  Opening() { unsetenv("QUORLDB"); }
  ~Opening() override { unsetenv("QUORLDB"); }

  // Joins the paths in chain order with a blank behind each, so one comparison checks both the
  // order and the number of volumes.
  static std::string volumes(const ReadDBFILE* reader) {
    std::string names;
    for (const ReadDBFILE& volume : each(reader)) names += volume.full_path + " ";
    return names;
  }
  static OwnedReadDB open(const char* names) { return OwnedReadDB(readdb_new(names, true)); }
};

TEST_F(Opening, NumbersSequencesThroughAllVolumes) {
  write_proteins("a", {"MK", "MKV"});
  write_proteins("b", {"MKVL"});
  const OwnedReadDB reader = open("a b a");
  ASSERT_EQ(volumes(reader.get()), "a b ");
  // Volume a holds the sequences 0 and 1, so b starts at 2 and its only sequence, of length 4, has
  // that number in the whole chain.
  EXPECT_EQ(reader->next->start_oid, 2);
  EXPECT_EQ(ReadDBGetDb(reader.get(), 1), reader->next);
  EXPECT_EQ(ReadDBGetDb(reader.get(), 2), nullptr);
  // The second reader is opened separately, so volumes are matched by what they are and not by
  // their address. The lookup goes by the first volume of the second argument: a isn't in a chain
  // of b alone, which gives -1.
  EXPECT_EQ(ReadDBGetDbId(reader.get(), open("b").get()), 1);
  EXPECT_EQ(ReadDBGetDbId(open("b").get(), reader.get()), -1);
  EXPECT_EQ(readdb_get_num_entries_total(reader.get()), 3);
  EXPECT_EQ(readdb_get_sequence_length(reader.get(), 2), 4);
  EXPECT_EQ(readdb_get_sequence_length(reader.get(), 1), 3);
  EXPECT_EQ(readdb_get_link(reader.get(), 3), nullptr);
  EXPECT_EQ(readdb_get_link(reader.get(), -1), nullptr);

  // A volume is searched once, whatever its names.
  const std::string here = std::filesystem::current_path();
  write("part.pal", "DBLIST " + here + "/a\nFIRST_OID 1\nLAST_OID 1\n");
  // The alias file names only the first sequence of a, which the whole volume already includes, so
  // it adds nothing to the chain.
  EXPECT_EQ(volumes(open(("a ./a part " + here + "/a").c_str()).get()), "a ");
}

TEST_F(Opening, KnowsAVolumeByAllItsNamesWhenItsFilesAreGone) {
  write_proteins("a", {"MK"});
  const OwnedReadDB reader = open("a ./a");
  ASSERT_EQ(volumes(reader.get()), "a ");
  std::filesystem::remove("a.pin");
  // With the index file gone, the disk can no longer show that the two names lead to one volume.
  // The answer has to come from what is known of the volume that reader still holds open.
  EXPECT_EQ(volumes(open("a ./a").get()), "a ");
}

TEST_F(Opening, PrefersTheCurrentDirectoryAndAliasFiles) {
  std::filesystem::create_directories("dbs/one");
  write_proteins("dbs/one/a", {"MK"});
  EXPECT_FALSE(open("a"));
  // The list is separated by colons, and a directory that doesn't exist is passed over.
  setenv("QUORLDB", "nowhere:dbs/one", 1);
  EXPECT_EQ(volumes(open("a").get()), "dbs/one/a ");
  write_proteins("a", {"MK"});
  EXPECT_EQ(volumes(open("a").get()), "a ");
  write_proteins("b", {"MK"});
  // Now a names both an alias file and a volume in the same directory, and the alias file wins.
  write("a.pal", "TITLE both\nDBLIST a2 b\n");
  write_proteins("a2", {"MK"});
  const OwnedReadDB list = open("a");
  EXPECT_EQ(volumes(list.get()), "a2 b ");
  EXPECT_STREQ(readdb_get_title(list.get()), "both");
  // The title of the alias file goes to the head of the chain only, so that it isn't repeated for
  // the other volumes.
  EXPECT_EQ(readdb_get_title(list->next), nullptr);
  EXPECT_EQ(readdb_get_full_filename(list.get()), "a");
  // Alias files of one name may stand for different databases.
  write("dbs/b.pal", "DBLIST one/a\n");
  EXPECT_EQ(volumes(open("dbs/b b").get()), "dbs/one/a b ");
}

TEST_F(Opening, RefusesDamagedFiles) {
  write_proteins("a", {"MKVLAAGIVG", "MKVL"});
  write_proteins("b", {"MK"});
  for (const char* file : {"a.pin", "a.psq", "a.phr"}) {
    const auto size = std::filesystem::file_size(file);
    // The loop destroys the file, so a copy is kept and moved back before the next file has its
    // turn. Otherwise later failures would prove nothing.
    std::filesystem::copy_file(file, "whole");
    for (size_t cut = 1; cut < size; cut += 3) {
      std::filesystem::resize_file(file, cut);
      ASSERT_FALSE(open("a")) << file << " " << cut;
      ASSERT_FALSE(open("b a")) << "a part of the database would be missing";
    }
    std::filesystem::rename("whole", file);
  }
  ASSERT_TRUE(open("a"));
  // A protein index under the name of a nucleotide index must be refused for its content.
  std::filesystem::rename("a.pin", "a.nin");
  EXPECT_FALSE(OwnedReadDB(readdb_new("a", false)));
}

TEST_F(Opening, TakesNoPartOfWhatIsNamedForTheWhole) {
  write_proteins("a", {"MK"});
  write("list.pal", "DBLIST a lost\n");
  write("outer.pal", "DBLIST list\n");
  const CollectedPosts posts;
  for (const char* names : {"a missing", "missing a"}) EXPECT_FALSE(open(names)) << names;
  // Two openings fail on the same name, but the message is posted once.
  EXPECT_EQ(posts.lines(), "Unable to open missing\n") << "once in a program";
  for (const char* names : {"list", "a list", "outer"}) EXPECT_FALSE(open(names)) << names;
  EXPECT_NE(posts.lines().find("Unable to open lost\n"), std::string::npos);
}

TEST_F(Opening, IgnoresAliasFilesThatLeadBackToThemselves) {
  write_proteins("a", {"MK"});
  write("a.pal", "DBLIST a\n");
  EXPECT_EQ(volumes(open("a").get()), "a ");
  write("a.pal", "DBLIST b\n");
  // a leads to b, and b.pal leads back to the first alias file under another spelling. The circle
  // has to end, and it ends at the volume b.
  write("b.pal", "DBLIST ./a\n");
  write_proteins("b", {"MK"});
  EXPECT_EQ(volumes(open("a").get()), "b ");
}

TEST_F(Opening, RestrictsWithListsOfKxNumbers) {
  write_proteins("v", {"MK", "MKV"});
  write("one.kxl", "5\nx\n-3\n");
  // The binary form is a mark of 0xFFFFFFFF, the count and then the values. The text form above
  // has one number to a line, and its line "x" is skipped.
  write("two.kxl", number(0xFFFFFFFF) + number(1) + number(7));
  write("one.pal", "TITLE first\nDBLIST v\nKXLIST one.kxl\nNSEQ 1\nLENGTH 10\nMAXLEN 2\n");
  write("two.pal", "TITLE second\nDBLIST v\nKXLIST two.kxl\nNSEQ 1\nLENGTH 20\n");

  const OwnedReadDB both = open("one two");
  ASSERT_EQ(volumes(both.get()), "v ");
  // Two lists on one volume are joined in the order of their names, so the volume is searched once
  // for the numbers of both.
  EXPECT_EQ(both->kx_list->values, (std::vector<int32_t>{5, -3, 7}));
  EXPECT_EQ(both->title, "first; second");
  uint64_t length;
  int32_t count;
  ASSERT_TRUE(readdb_get_totals_ex(both.get(), &length, &count, true));
  // The alias files state these sums: 10 + 20 for the length and 1 + 1 for the count.
  EXPECT_EQ(length, 30u);
  EXPECT_EQ(count, 2);
  ASSERT_TRUE(readdb_get_totals(both.get(), &length, &count));
  EXPECT_EQ(length, 200u) << "of the whole volume";

  write("hand.pal", "DBLIST v\nKXLIST one.kxl");  // as some editors end a file
  EXPECT_TRUE(open("hand")->kx_list);

  // A name for the whole volume wins, wherever it stands.
  for (const char* names : {"v one", "one v"}) {
    const OwnedReadDB whole = open(names);
    ASSERT_EQ(volumes(whole.get()), "v ");
    EXPECT_FALSE(whole->kx_list) << names;
  }

  write_proteins("other", {"MK"});
  write("two_volumes.pal", "DBLIST v other\nKXLIST one.kxl\n");
  // The volume other is restricted through the alias file but also named whole, so it loses its
  // list. The volume v is named only through the alias file and keeps it.
  const OwnedReadDB half_whole = open("two_volumes other");
  ASSERT_EQ(volumes(half_whole.get()), "other v ");
  EXPECT_FALSE(half_whole->kx_list) << "named by itself, too";
  EXPECT_TRUE(half_whole->next->kx_list);
  write("range.pal", "DBLIST v\nFIRST_OID 2\nLAST_OID 2\n");
  EXPECT_EQ(volumes(open("one range").get()), "v v ") << "neither subset includes the other";

  // Volumes with lists are searched last, but shown where they were named.
  EXPECT_EQ(volumes(open("one other").get()), "other v ");
  const OwnedReadDB shown(readdb_new_ex2("one other", true, kReadDbHeadersOnly, nullptr, nullptr));
  EXPECT_EQ(volumes(shown.get()), "v other ");
}

TEST_F(Opening, FailsWhenARestrictionCantBeRead) {
  write_proteins("v", {"MK"});
  // The volume v exists too, yet the alias file comes first, and opening must not fall back to
  // unrestricted data when the list is missing.
  write("v.pal", "DBLIST ./v2\nKXLIST gone.kxl\n");
  write_proteins("v2", {"MK"});
  EXPECT_FALSE(open("v"));
  write("v.pal", "DBLIST ./v2\nOIDLIST gone.msk\n");
  EXPECT_FALSE(open("v"));
  // The first number is the highest sequence number. Numbers 0 to 100 need 101 bits, or four words
  // of 32, and only one follows.
  write("short.msk", number(100) + number(0));
  write("v.pal", "DBLIST ./v2\nOIDLIST short.msk\n");
  EXPECT_FALSE(open("v"));
}

TEST_F(Opening, FailsWhenARangeHasNoSequences) {
  write_proteins("v", {"MK", "MKV"});
  // In turn: an end so low that subtracting 1 from it would overflow, an end before the start, a
  // start behind the two sequences, and a start without an end.
  for (const char* range : {"FIRST_OID 1\nLAST_OID -2147483648", "FIRST_OID 2\nLAST_OID 1",
                            "FIRST_OID 3\nLAST_OID 9", "FIRST_OID 1"}) {
    write("range.pal", std::string("DBLIST v\n") + range + "\n");
    EXPECT_FALSE(open("range")) << range;
  }
}

TEST_F(Opening, RestrictsWithMasksAndRanges) {
  write_proteins("v", {"MK", "MKV", "MKVL", "MKVLA", "MKVLAG"});
  // Bits count from the top of each word, so 010101 shifted by 26 marks the sequences 1, 3 and 5.
  // The volume ends at 4, so the 5 and the whole second word must have no effect.
  write("odd.msk", number(63) + number(0b010101u << 26) + number(0xFFFFFFFF));  // and more
  write("odd.pal", "DBLIST v\nOIDLIST odd.msk\nNSEQ 2\nLENGTH 8\n");
  // Ranges count from 1 and include both ends: 4 to 500 means the sequences 3 and 4, and 2 to 3
  // means 1 and 2.
  write("last.pal", "DBLIST v\nFIRST_OID 4\nLAST_OID 500\n");
  write("middle.pal", "DBLIST v\nFIRST_OID 2\nLAST_OID 3\n");
  const OwnedReadDB reader = open("odd last middle");
  ASSERT_EQ(volumes(reader.get()), "v v v ");
  std::string members;
  for (int32_t oid = 0; oid < 15; ++oid) members += readdb_check_oid(reader.get(), oid) ? 'x' : '.';
  // Five characters for each copy of v: ".x.x." from the mask, "...xx" from the last range and
  // ".xx.." from the middle one.
  EXPECT_EQ(members, ".x.x....xx.xx..");
  EXPECT_EQ(volumes(open("odd v").get()), "v ") << "the whole volume includes its subset";

  uint64_t length;
  int32_t count;
  ASSERT_TRUE(readdb_get_totals_ex2(open("odd").get(), &length, &count, false, true));
  EXPECT_EQ(count, 2);
  EXPECT_EQ(length, 8u);
}

TEST_F(Opening, ReadsAliasFilesAsTheyAreWritten) {
  write("x.nal",
        "# a comment\nTITLEabc\nDBLIST a \"b c\" /d\nOIDLIST m\nKXLIST k\nNSEQ 5\nSTATS_TOTLEN "
        "5000000000\nNSEQ 10");
  std::filesystem::create_directory("y");
  std::filesystem::copy_file("x.nal", "y/x.nal");
  const auto here = readdb_read_alias_file("x.nal"), there = readdb_read_alias_file("y/x.nal");
  ASSERT_TRUE(here && there);
  EXPECT_EQ(here->title, "abc");
  EXPECT_EQ(here->num_seqs, 10) << "a later line counts, also without a line feed";
  EXPECT_EQ(here->stats_length, 5000000000);
  EXPECT_EQ(here->db_list, "a \"b c\" /d");
  // Relative names get the directory of their alias file, while /d stays as it is. Quotation marks
  // keep "b c" one name, since blanks separate the names.
  EXPECT_EQ(there->db_list, "\"y/a\" \"y/b c\" \"/d\"");
  EXPECT_EQ(there->kx_list, "y/k");
  for (const char* wrong : {"", "DBLIST \n", "TITLE no list\n", "DBLIST \x01 a\n"}) {
    write("wrong.pal", wrong);
    EXPECT_FALSE(readdb_read_alias_file("wrong.pal")) << wrong;
  }
}

TEST_F(Opening, KnowsTheSizeOfASubset) {
  write_proteins("v", {"MK", "MKV", "MKVL", "MKVLA", "MKVLAG"});
  write_proteins("w", {"MKVLAGMKVLAG", "M"});
  write("odd.msk", number(4) + number(0b010101u << 26));
  write("first.msk", number(1) + number(1u << 31));
  write("stated.pal", "DBLIST v w\nOIDLIST odd.msk first.msk\nNSEQ 7\nLENGTH 70\n");
  write("counted.pal", "DBLIST v w\nOIDLIST odd.msk first.msk\n");
  write("range.pal", "DBLIST v\nFIRST_OID 2\nLAST_OID 3\n");
  write("nested.pal", "TITLE all\nDBLIST range odd\n");
  // The stated length is 9, although the sequences 1 and 3 have 3 + 5 = 8 residues, so a test can
  // tell a stated size from a counted one.
  write("odd.pal", "DBLIST v\nOIDLIST odd.msk\nNSEQ 2\nLENGTH 9\n");
  const auto size = [this](const char* name, int options) {
    uint64_t length;
    int32_t count;
    const OwnedReadDB reader(readdb_new_ex2(name, kProteinDb, options, nullptr, nullptr));
    EXPECT_TRUE(readdb_get_totals_ex(reader.get(), &length, &count, true));
    return std::to_string(count) + "/" + std::to_string(length);
  };
  for (const int options : {0, int{kReadDbHeadersOnly}}) {
    EXPECT_EQ(size("stated", options), "7/70") << "of both volumes together";
    // The mask of v gives 3 + 5 and the mask of w gives 12, which makes three sequences with 20
    // residues.
    EXPECT_EQ(size("counted", options), "3/20");
    EXPECT_EQ(size("range", options), "2/7");
    // The range counts 2 sequences with 3 + 4 residues, and odd states 2 with 9, so the sum is 4
    // and 16. Naming odd again under another path must not add to it.
    EXPECT_EQ(size("nested", options), "4/16");
    EXPECT_EQ(size("nested ./odd", options), "4/16") << "a subset counts once";
  }
}

// Alias files work from any directory, whatever the paths that they were made from.
TEST_F(Opening, FindsWhatAWrittenAliasFileLists) {
  std::filesystem::create_directories("out dir");
  write_proteins("out dir/db.00", {"MK"});
  write_proteins("out dir/db.01", {"MK"});
  write_proteins("v", {"MK"});
  write("some.kxl", "5\n");
  AliasContent parts;
  // Only a number of volumes is given, and the writer derives the names db.00 and db.01 from the
  // name of the alias file.
  parts.volumes = 2;
  ASSERT_TRUE(SDX_CreateAliasFileEx("out dir/db", true, parts));
  AliasContent list;
  list.title = "some of all";
  list.db_list = "v \"out dir/db\"";
  list.kx_list = "some.kxl";
  ASSERT_TRUE(SDX_CreateAliasFileEx("out dir/list", true, list));
  AliasContent plain;
  plain.db_list = "v";
  plain.first_oid = 1;
  plain.last_oid = 1;
  ASSERT_TRUE(SDX_CreateAliasFileEx("here", true, plain));

  for (const char* directory : {".", "out dir", "/"}) {
    // Kept before the change and restored at the end of each round, because the relative
    // directories of the loop start from here.
    const std::string root = std::filesystem::current_path();
    std::filesystem::current_path(directory);
    const OwnedReadDB reader = open(("\"" + root + "/out dir/list\"").c_str());
    // One sequence comes from v and two from the nested db, wherever the process stands.
    EXPECT_EQ(readdb_get_num_entries_total(reader.get()), 3) << directory;
    EXPECT_TRUE(reader && reader->kx_list);
    EXPECT_TRUE(open(("\"" + root + "/here\"").c_str()));
    std::filesystem::current_path(root);
  }
  std::string text = std::string(as_text(QelOpenMFILE("here.pal").bytes));
  // Drops the heading before the title and compares the rest exactly. The title falls back to the
  // file's name, and NSEQ 1 follows from the range 1 to 1.
  text.erase(0, text.find("TITLE"));
  EXPECT_EQ(text,
            "TITLE here\n#\nDBLIST v\n#\n#KXLIST\n#\n#OIDLIST\n#\nFIRST_OID 1\n#\nLAST_OID 1\n#\n"
            "NSEQ 1\n");
}

TEST_F(Opening, KeepsTheOldAliasFileWhenTheNewOneCantBeWritten) {
  if (!std::filesystem::exists("/dev/full")) GTEST_SKIP();
  // Writing to /dev/full fails for lack of space. The link stands where the new file is written
  // before it takes its final name, so the failure comes while the old file is still in place.
  std::filesystem::create_symlink("/dev/full", "list.pal.unfinished");
  write("list.pal", "DBLIST old\n");
  AliasContent content;
  content.db_list = "new";
  EXPECT_FALSE(SDX_CreateAliasFileEx("list", true, content));
  EXPECT_EQ(read("list.pal"), "DBLIST old\n");
  EXPECT_FALSE(std::filesystem::is_symlink("list.pal.unfinished"));
}

TEST_F(Opening, ConvertsListsOfKxNumbers) {
  // A byte order mark and blanks before a number are skipped, and text behind it is ignored. Lines
  // without a number, negative numbers and those too large for 32 bits are left out.
  write("list", "\xEF\xBB\xBF 30\nten\n 7 seven\n-5\n99999999999\n7\n");
  EXPECT_EQ(readdb_MakeKxFileBinary("list", "binary"), 3);
  EXPECT_EQ(as_text(QelOpenMFILE("binary").bytes),
            number(0xFFFFFFFF) + number(3) + number(7) + number(7) + number(30));
  const auto list = Int4ListReadFromFile("binary");
  ASSERT_TRUE(list);
  EXPECT_EQ(list->values, (std::vector<int32_t>{7, 7, 30}));
  EXPECT_EQ(readdb_MakeKxFileBinary("binary", "binary"), 3) << "it is binary already";
  // The file has five numbers in 20 bytes, so 17 bytes tear the last one.
  std::filesystem::resize_file("binary", 17);
  EXPECT_FALSE(Int4ListReadFromFile("binary"));
  EXPECT_EQ(readdb_MakeKxFileBinary("none", "binary"), -1);
}

TEST_F(Opening, ReadsWhatHasNoPath) {  // such as "-l /dev/stdin <<<7"
  write("list", "7\n");
  std::FILE* file = std::fopen("list", "r");
  // The open descriptor keeps the data alive after its name is gone, so only reading through the
  // descriptor can succeed. It is therefore closed last.
  std::filesystem::remove("list");
  EXPECT_EQ(as_text(QelOpenMFILE("/dev/fd/" + std::to_string(fileno(file))).bytes), "7\n");
  std::fclose(file);
}

TEST(OidMask, WalksItsMembersInOrder) {
  const auto mask = OIDListNew(300);
  // 31 and 32 lie on both sides of a word boundary, and 300 is the highest number that the mask
  // can hold.
  const std::vector<int32_t> members = {0, 31, 32, 199, 300};
  for (const int32_t oid : members) OIDListAdd(mask.get(), oid);
  std::vector<int32_t> walked;
  // next gives the first member at or behind its argument and -1 when there is none, so the walk
  // has to go on from oid + 1.
  for (int32_t oid = mask->next(0); oid >= 0; oid = mask->next(oid + 1)) walked.push_back(oid);
  EXPECT_EQ(walked, members);
  // Lowering the limit hides 300 although its bit is still set. Both next and contains must
  // respect it.
  mask->highest = 250;
  EXPECT_EQ(mask->next(200), -1);
  EXPECT_FALSE(mask->contains(300));
  EXPECT_EQ(OIDListNew(-1)->next(0), -1);
}

}  // namespace
}  // namespace quorl
