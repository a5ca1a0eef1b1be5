/*
 * Looks up sequences by number, accession, local name and list in small databases written for each
 * test. The fixture writes two volumes and the index files of one; tests then replace indexes or
 * add alias, mask and common index files, and open a reader afterwards. Answers are ordinal
 * numbers that count on through the volumes of a reader, and -1 means not found.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "objects/location.h"
#include "seqdb/common_index.h"
#include "seqdb/index/sorted_index.h"
#include "seqdb/reader.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

class IdLookup : public InTestDirectory {
 protected:
  // Volume "plain" has no index, "v" has indexes of its three sequences.
  IdLookup() {
    // Two sequences without an index, so in "plain v" the ordinals of v start at 2.
    write_proteins("plain", {"MK", "MK"});
    write_volume("v", true,
                 {{{{"kx|7|vq|AB000001.1|", "a"}}, protein("MK"), ""},
                  {{{"kx|9|vq|AB000002.1|", "b"}, {"kx|8|vq|AB000003.1|", "c"}}, protein("MK"), ""},
                  {{{"lcl|" + kLongName, "d"}}, protein("MK"), ""}});
    // Pairs of a number and an ordinal within the volume. 8 and 9 name the same sequence, and 11
    // points to ordinal 3, which a volume of three sequences doesn't have.
    write_numbers("v.pnd", "v.pni", {{7, 0}, {8, 1}, {9, 1}, {11, 3}});
    write_numbers("v.ppd", "v.ppi", {{500, 2}});
    // An octal escape takes at most three digits, so "\0020" is the byte 2 followed by the
    // character 0: a key, a separator and the ordinal.
    write_texts({"ab000001\0020", "ab000001.1\0020", "ab000002\0021", "same\0020", "same\0021",
                 "lcl|" + kLongName + "\0022", kLongName + "\0022"});
  }

  // Replaces the text index of v, so it must run before the reader is opened. The lines are sorted
  // by their bytes first, since the index is made over a sorted file.
  static void write_texts(std::vector<std::string> lines, bool sparse = false) {
    std::sort(lines.begin(), lines.end());
    std::string bytes;
    for (const std::string& line : lines) bytes += line + "\n";
    write("v.psd", bytes);
    ISAMObject* object = ISAMObjectNew(kStringIsam, "v.psd", "v.psi");
    EXPECT_EQ(ISAMMakeIndex(object, 0, sparse), kIsamFound);
    ISAMObjectFree(object);
  }
  static int32_t by_id(const ReadDBFILE* reader, const std::string& text) {
    const Owned<SeqId, SeqIdSetFree> id(SeqIdParse(text.c_str()));
    return SeqId2OrdinalId(reader, id.get());
  }

  static const std::string kLongName;
};
// 117 characters, 7 and 110, to try keys far longer than an accession.
const std::string IdLookup::kLongName = "contig_" + std::string(110, 'x');

TEST_F(IdLookup, FindsSequencesBehindVolumesWithoutIndex) {
  const OwnedReadDB reader(readdb_new("plain v", true));
  ASSERT_TRUE(reader);
  int32_t start = -1;
  // Ordinal 1 in v plus the two sequences of "plain" gives 3, and start receives the offset 2.
  EXPECT_EQ(readdb_kx2seq(reader.get(), 8, &start), 3);
  EXPECT_EQ(start, 2);
  EXPECT_EQ(readdb_kx2seq(reader.get(), 10), -1);
  EXPECT_EQ(readdb_kx2seq(reader.get(), 11), -1) << "the volume has no such sequence";
  EXPECT_EQ(by_id(reader.get(), "kx|7"), 2);
  EXPECT_EQ(by_id(reader.get(), "vq|AB000001.1|"), 2);
  EXPECT_EQ(by_id(reader.get(), "vq|AB000009.1|"), -1);
  EXPECT_EQ(by_id(reader.get(), "lcl|" + kLongName), 4);
  EXPECT_EQ(by_id(reader.get(), "gnl|QZ_ORD_ID|1"), 1);
  EXPECT_EQ(readdb_pig2oid(reader.get(), 500), 4);
  EXPECT_EQ(readdb_pig2oid(reader.get(), 501), -1);
  for (const auto& [text, oid] : std::vector<std::pair<std::string, int>>{
           {"ab000001", 2}, {"AB000001.1", 2}, {"same", 2}, {kLongName, 4}, {"ab", -1}}) {
    EXPECT_EQ(readdb_acc2fasta(reader.get(), text.c_str()), oid) << text;
  }
  std::vector<int32_t> oids;
  // Two sequences are called "same". The plain lookup above gives the first, this one collects
  // both.
  EXPECT_EQ(readdb_acc2fastaEx(reader.get(), "same", &oids), 1);
  EXPECT_EQ(oids, (std::vector<int32_t>{2, 3}));
}

TEST_F(IdLookup, TellsVersionsAndNumbersApartInSparseIndexes) {
  write_texts({"x1\0020", "x1\0021", "x1.2\0021", "lcl|5\0022"}, true);
  const OwnedReadDB reader(readdb_new("v", true));
  EXPECT_EQ(by_id(reader.get(), "vq|X1.2|"), 1);
  // The index has "x1" for 0 and 1 but "x1.2" only for 1. Version 2 is found exactly, while
  // version 1 has no key and falls back on the accession, whose first entry is 0.
  EXPECT_EQ(by_id(reader.get(), "vq|X1.1|"), 0)
      << "accessions are all that such an index must have";
  EXPECT_EQ(by_id(reader.get(), "lcl|5"), 2);
}

TEST_F(IdLookup, LeavesOutWhatASubsetHasNot) {
  // The mask counts from the highest bit, so the one set here keeps sequence 1 and leaves out 0
  // and 2.
  write("v.msk", number(2) + number(0x40000000));
  write("sub.pal", "DBLIST v\nOIDLIST v.msk\n");
  const OwnedReadDB reader(readdb_new("sub", true));
  ASSERT_TRUE(reader);
  EXPECT_EQ(readdb_kx2seq(reader.get(), 7), -1);
  EXPECT_EQ(readdb_kx2seq(reader.get(), 8), 1);
  EXPECT_EQ(readdb_acc2fasta(reader.get(), "ab000001"), -1);
  EXPECT_EQ(readdb_acc2fasta(reader.get(), "ab000002"), 1);

  // FIRST_OID and LAST_OID count from one, so this subset holds just sequence 0. Opened behind
  // "sub", whose volume takes up ordinals 0 to 2, it answers with 3.
  write("first.pal", "DBLIST v\nFIRST_OID 1\nLAST_OID 1\n");
  const OwnedReadDB two_subsets(readdb_new("sub first", true));
  ASSERT_TRUE(two_subsets);
  EXPECT_EQ(readdb_kx2seq(two_subsets.get(), 8), 1);
  EXPECT_EQ(readdb_kx2seq(two_subsets.get(), 7), 3) << "the second subset has it";
  EXPECT_EQ(readdb_acc2fasta(two_subsets.get(), "ab000001"), 3);
  EXPECT_EQ(by_id(two_subsets.get(), "vq|AB000001.1|"), 3);
  EXPECT_EQ(by_id(two_subsets.get(), "lcl|" + kLongName), 2) << "in neither";

  // Several inputs of one database may use the same names.
  write_texts({"lcl|same\0020", "lcl|same\0021", "same\0020", "same\0021"});
  const OwnedReadDB second(readdb_new("sub", true));
  EXPECT_EQ(readdb_acc2fasta(second.get(), "same"), 1);
  EXPECT_EQ(by_id(second.get(), "lcl|same"), 1);
  std::vector<int32_t> oids;
  readdb_acc2fastaEx(second.get(), "same", &oids);
  EXPECT_EQ(oids, std::vector<int32_t>{1});
}

TEST_F(IdLookup, CountsWhatEachVolumeHasOfAList) {
  // Only the second sequence of u is listed, under 9. With the two of v, that makes 3 sequences
  // and 4 + 2 + 2 = 8 residues.
  write_proteins("u", {"MKVLAG", "MKVL"});
  write_numbers("u.pnd", "u.pni", {{9, 1}});
  write("some.kxl", "7\n8\n9\n10\n");
  write("some.pal", "DBLIST u v\nKXLIST some.kxl\n");
  const OwnedReadDB reader(readdb_new("some", true));
  uint64_t length;
  int32_t count;
  ASSERT_TRUE(readdb_get_totals_ex(reader.get(), &length, &count, true));
  EXPECT_EQ(count, 3) << "8 and 9 are one sequence of v";
  EXPECT_EQ(length, 8u);
}

TEST_F(IdLookup, AnswersFromTheCommonIndex) {
  // kx 8 is in databases 1 and 3; its stored OID is that of database 1.
  std::string index(8 * 8, '\0');
  // Each number has an entry of eight bytes, a set of database bits and an ordinal, so the 64 zero
  // bytes stand for 0 to 7. The entry for 8 has bits 1 and 3 and the ordinal 55, that for 9 has
  // bit 3 and the ordinal 1.
  index += number(0b1010) + number(55) + number(0b1000) + number(1);
  write("comindex.mm", index);
  write("dblist.txt", "# databases\n2\nother 1 T\nv 3 true\n");
  const OwnedReadDB reader(readdb_new("v", true));
  ASSERT_TRUE(reader && reader->common_index);
  EXPECT_EQ(reader->volume_bit, 3);
  EXPECT_EQ(readdb_kx2seq(reader.get(), 8), 1) << "from the volume's own index";
  EXPECT_EQ(readdb_kx2seq(reader.get(), 9), 1);
  EXPECT_EQ(readdb_kx2seq(reader.get(), 7), -1) << "the common index doesn't have it";
  bool is_protein;
  EXPECT_STREQ(FindDBbyKX(*reader->common_index, 8, &is_protein), "other");
  EXPECT_EQ(bit_engine_arr(0x80000005), (std::vector<int>{0, 2, 31}));
  // The variable must be set while the reader is opened. It then uses the volume's own index,
  // which does have 7. It is removed again because it would otherwise reach later tests in the
  // same process.
  setenv("INDEX_SYSTEM", "ISAM", 1);
  EXPECT_EQ(readdb_kx2seq(OwnedReadDB(readdb_new("v", true)).get(), 7), 0);
  unsetenv("INDEX_SYSTEM");
}

}  // namespace
}  // namespace quorl
