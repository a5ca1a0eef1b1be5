/*
 * Puts small sequence files into a test directory, enables one of the fetch sources on them and
 * checks what a lookup by id then brings into memory. The usual path is write(), an enabling call,
 * then fetch(), which locks the record, reports its length and molecule and unlocks it. Enabled
 * sources and loaded records belong to the process and not to a test, so the fixture turns the
 * sources off and empties the cache afterwards. Two tests also empty the cache halfway, so that
 * the next lookup cannot be answered by a copy already loaded.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <thread>

#include "objmgr/bioseq_lock.h"
#include "objmgr/load_cache.h"
#include "objmgr/user_data.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/settings/config_values.h"
#include "runtime/threads/thread_context.h"
#include "seqaccess/fetch/asn_index.h"
#include "seqaccess/fetch/fasta_index.h"
#include "seqaccess/fetch/fasta_library.h"
#include "seqaccess/fetch/local_config.h"
#include "seqaccess/fetch/sequence_files.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class LocalFetch : public InTestDirectory {
 protected:
  void SetUp() override { ErrSetMessageLevel(SEV_MAX); }
  void TearDown() override {
    BioseqFetchDisable();
    IndexedFastaLibFetchDisable();
    AltIndexedFastaLibFetchDisable();
    AsnIndexedLibFetchDisable();
    ObjMgrFreeCache(kAllLoaded);
  }
  static std::string write(const std::string& name, const std::string& text) {
    InTestDirectory::write(name, text);
    return name;
  }
  // "5 dna": length and molecule of the sequence that comes; empty for none.
  static std::string fetch(const char* id) {
    // The lock is held until the function returns. Unlocking does not unload the record, so a
    // later lookup may find it in memory without reading a file.
    const Owned<Bioseq, BioseqUnlock> found(BioseqLockById(parse_id(id).get()));
    if (!found) return "";
    return std::to_string(found->length) + (found->mol == MOL_AA ? " protein" : " dna");
  }
};

TEST_F(LocalFetch, LibrariesAreSearchedForTheWholeName) {
  // P123456 comes first to catch a match on the beginning of a name. The wanted record has blanks
  // before its name and counts 7 + 3 = 10 residues: "-" and "*" count, the blank and digits of
  // "acd 12" do not. A later record of the same name has length 1, so "10 protein" also shows that
  // the first one wins. The last two differ in one letter: nine of ten from ACGTN make it dna,
  // eight of ten protein.
  const std::string library = write("lib.fa",
                                    ">P123456 another\nAAAA\n"
                                    ">  P12345 the one\nMKV-LL*\nacd 12\n"
                                    ">P12345 too late\nA\n"
                                    ">dna\nACGTNNNNNX\n>protein\nACGTNNNNXX\n");
  EXPECT_FALSE(FastaLibBioseqFetchEnable({"missing"}, true));
  ASSERT_TRUE(FastaLibBioseqFetchEnable({"missing", library}, false));
  EXPECT_EQ(fetch("sp|P12345|"), "10 protein");
  EXPECT_EQ(fetch("lcl|dna"), "10 dna");
  EXPECT_EQ(fetch("lcl|protein"), "10 protein");
  EXPECT_EQ(fetch("lcl|P1234"), "");

  // Without this the record loaded above would still answer after the library is disabled.
  ObjMgrFreeCache(kAllLoaded);
  FastaLibBioseqFetchDisable();
  EXPECT_EQ(fetch("lcl|dna"), "");
  FastaLibBioseqFetchEnable({library}, false);
  EXPECT_EQ(fetch("lcl|dna"), "10 dna") << "enabled again";
}

TEST_F(LocalFetch, FilesAreNamedAfterTheirSequence) {
  // The sequence inside is called "inside", so a lookup of "one" or "two" can succeed through the
  // file name alone.
  const OwnedEntry entry = make_sequence("lcl|inside", "ACGTACG");
  for (const bool binary : {true, false}) {
    AsnIo* out = AsnIoOpen(binary ? "one.aso" : "two.asn", binary ? "wb" : "w");
    SeqEntryAsnWrite(entry.get(), out, nullptr);
    AsnIoClose(out);
  }
  std::filesystem::create_directory("in");
  // The first record has 4 + 2 = 6 bases; the 7 of the second must not be added or chosen.
  write("three.seq", ">any name\nACGT\nAC\n>next\nAAAAAAA\n");
  write("in/77.seq", ">x\nACGTA\n");
  // The extension is given both with and without its dot, and two directories share "seq", so a
  // miss in "in" has to go on to ".".
  ASSERT_TRUE(FileBioseqFetchEnable({{SequenceFileKind::binary_asn, ".", "aso"},
                                     {SequenceFileKind::text_asn, ".", ".asn"},
                                     {SequenceFileKind::fasta, "in", "seq"},
                                     {SequenceFileKind::fasta, ".", "seq"}}));
  EXPECT_EQ(fetch("lcl|one"), "7 dna") << "its only sequence, whatever its name";
  EXPECT_EQ(fetch("lcl|two"), "7 dna");
  EXPECT_EQ(fetch("lcl|three"), "6 dna");
  EXPECT_EQ(fetch("kx|77"), "5 dna");
  // Joined to ".", this name would lead to in/77.seq, which exists; the slash has to rule it out.
  EXPECT_EQ(fetch("lcl|in/77"), "") << "a name is no path";
  EXPECT_EQ(fetch("lcl|four"), "");
}

// Also in threads that know nothing of the runtime's.
TEST_F(LocalFetch, ADamagedFileDoesNotEndTheProgram) {
  write("bad.asn", "Seq-entry ::= seq { id {");
  FileBioseqFetchEnable({{SequenceFileKind::text_asn, ".", "asn"}});
  // The thread sets its own message level and releases its own context before it ends. It is
  // joined at once, so TearDown cannot disable the source while the fetch is running.
  std::thread([] {
    ErrSetMessageLevel(SEV_MAX);
    EXPECT_EQ(fetch("lcl|bad"), "");
    Qel_ReleaseAppContext();
  }).join();
}

TEST_F(LocalFetch, DitchedRecordsComeFromTheSameFile) {
  write("a.seq", ">a\nACGTA\n");
  for (int i = 0; i < 6; ++i) write("other" + std::to_string(i) + ".seq", ">o\nACG\n");
  FileBioseqFetchEnable({{SequenceFileKind::fasta, ".", "seq"}});
  // The pointer is kept past its unlock just to be compared. After six more records have been
  // loaded, the record must still be found at the same address, with its 5 bases.
  Bioseq* const first = BioseqLockById(parse_id("lcl|a").get());
  ASSERT_NE(first, nullptr);
  BioseqUnlock(first);
  for (int i = 0; i < 6; ++i) fetch(("lcl|other" + std::to_string(i)).c_str());
  EXPECT_EQ(fetch("lcl|a"), "5 dna");
  EXPECT_EQ(BioseqFindCore(parse_id("lcl|a").get()), first);
}

TEST_F(LocalFetch, SettingsChooseTheSources) {
  write("lib.fa", ">libname\nACGTAC\n");
  write("one.fas", ">x\nACGT\n");
  // Sections under ORDER name the sources. ORDER_4 comes after a gap and names a section without
  // settings, and LIB has an extension that does not fit lib.fa; neither may keep the two real
  // sources from working. The types are written in different case on purpose.
  const std::pair<const char*, std::pair<const char*, std::string>> settings[] = {
      {"ORDER", {"ORDER_1", "LIB"}},      {"ORDER", {"ORDER_2", "FILES"}},
      {"ORDER", {"ORDER_4", "NOT_READ"}}, {"LIB", {"TYPE", "fasta_lib"}},
      {"LIB", {"PATH", "lib.fa"}},        {"LIB", {"EXT", "wrong"}},
      {"FILES", {"TYPE", "FASTA_FILE"}},  {"FILES", {"PATH", "."}},
      {"FILES", {"EXT", "fas"}},
  };
  for (const auto& [section, setting] : settings) {
    Qel_TransientSetAppParam("LSQFETCH", section, setting.first, setting.second.c_str());
  }
  ASSERT_TRUE(BioseqFetchInit(true));
  EXPECT_EQ(fetch("lcl|libname"), "6 dna");
  EXPECT_EQ(fetch("lcl|one"), "4 dna");
  // These settings outlive the fixture, whose TearDown does not touch them, so the sections are
  // cleared here.
  for (const char* section : {"ORDER", "LIB", "FILES"}) {
    Qel_TransientSetAppParam("LSQFETCH", section, nullptr, nullptr);
  }
}

TEST_F(LocalFetch, AnIndexHasEachNameOnce) {
  const std::string long_name(70, 'x');
  // Offsets are those of the ">" signs: "b" at 0, "B" at 14, "a" at 26, the long names at 33 and
  // 113. "B" is dropped as a repeat of "b", and the long names differ in their 71st character, so
  // cutting them short would merge them.
  const std::string path =
      write("set1.fa", ">b first\nACGT\n>B again\nAC\n>a\nACG\n>lcl|" + long_name + "1\nAC\n>lcl|" +
                           long_name + "2\nACGTT\n");
  ASSERT_TRUE(CreateFastaIndex(path));
  EXPECT_EQ(read("set1.idx"), "a\t26\nb\t0\n" + long_name + "1\t33\n" + long_name + "2\t113\n");
  const auto index = ReadFastaIndex("set1.idx");
  // The search ignores case as well. "aa" would sort between the two neighbours "a" and "b" and
  // must not settle for either.
  EXPECT_EQ(SearchFastaIndex(index, "A"), 26);
  EXPECT_EQ(SearchFastaIndex(index, "aa"), -1);
  EXPECT_EQ(SearchFastaIndex(index, long_name + "2"), 113);

  // Names out of order are reported once, but both entries are still returned.
  write("bad.idx", "b\t1\na\t2\n");
  CollectedPosts posts;
  EXPECT_EQ(ReadFastaIndex("bad.idx").size(), 2u);
  EXPECT_EQ(posts.texts(), std::vector<std::string>{"FASTA index file out of order"});
}

TEST_F(LocalFetch, ChromosomesAreFoundThroughTheirNames) {
  const std::string path = write("chr19.fa", ">Hs19_1 x\nACGT\n>Hs19_22 y\nACGTACGT\n");
  ASSERT_TRUE(CreateFastaIndex(path));
  // Gives the name without a chromosome number, "Hs_1", an index that it could wrongly be looked
  // up in.
  write("chr.idx", "Hs_1\t0\n");
  IndexedFastaLibFetchEnable(" . ");
  EXPECT_EQ(fetch("lcl|Hs19_22"), "8 dna");
  for (const char* id :
       {"lcl|Hs19", "lcl|hs19_1", "lcl|Hs19_3", "lcl|Hs20_1", "lcl|Hs_1", "lcl|Hs/../19_1"}) {
    EXPECT_EQ(fetch(id), "") << id;
  }
}

TEST_F(LocalFetch, ADirectoryOfIndexedFilesServesAccessions) {
  ASSERT_TRUE(CreateFastaIndex(write("set1.fa", ">AB000001\nACGT\n>AB000002\nACGTAC\n")));
  ASSERT_TRUE(CreateFastaIndex(write("set2.fsa", ">AB000003\nACGTACG\n")));
  // Both files are found by their indexes in one directory. AB000001 is indexed too, yet asking
  // for it as a local id brings nothing.
  AltIndexedFastaLibFetchEnable(".");
  EXPECT_EQ(fetch("vq|AB000002"), "6 dna");
  EXPECT_EQ(fetch("vq|AB000003"), "7 dna") << "from the .fsa file";
  EXPECT_EQ(fetch("lcl|AB000001"), "");
}

TEST_F(LocalFetch, AsnLibrariesHaveOneMasterIndex) {
  OwnedEntry first = make_sequence("kx|5|vq|AB000001.1|", "ACGT");
  OwnedEntry second = make_sequence("lcl|own|vq|AB000002.1|", "ACGTACGT");
  // Ownership moves along the chain: the first entry holds the second, the set holds the first,
  // and the guard below frees them together.
  first->next = second.release();
  BioseqSet* members = BioseqSetNew();
  members->seq_set = first.release();
  const Owned<BioseqSet, BioseqSetFree> set(members);
  for (const char* name : {"binary.aso", "copy.aso"}) {
    AsnIo* out = AsnIoOpen(name, "wb");
    BioseqSetAsnWrite(set.get(), out, nullptr);
    AsnIoClose(out);
  }
  std::filesystem::create_directory("index");
  const std::string indexes = "index";
  ASSERT_TRUE(CreateAsnIndex("binary.aso", indexes, true));
  ASSERT_TRUE(CreateAsnIndex("copy.aso", indexes, true));
  EXPECT_FALSE(CreateAsnIndex("copy.aso", indexes, true)) << "it is there";
  ASSERT_TRUE(CreateMasterAsnIndex(".", indexes));
  const std::string master = read("index/master.idx");
  EXPECT_EQ(master.substr(0, master.find("<")), "[./]\n(1\tbinary.idx)\n(2\tcopy.idx)\n");
  EXPECT_NE(master.find("<3>\n5\t"), master.npos) << master;

  // The index was made for binary.aso, so the data must now be found under the other extension.
  std::filesystem::rename("binary.aso", "binary.asn");
  // The records written above are still in memory; taken out of the id index, they cannot answer
  // in place of the files.
  for (SeqEntry& member : each(members->seq_set)) {
    SeqMgrDeleteFromBioseqIndex(record_of<Bioseq>(&member));
  }
  AsnIndexedLibFetchEnable(indexes.c_str(), true);
  EXPECT_EQ(fetch("vq|AB000002.1"), "8 dna");
  EXPECT_EQ(fetch("kx|5"), "4 dna");
  EXPECT_EQ(fetch("lcl|own"), "8 dna") << "in memory by now";
  EXPECT_EQ(fetch("vq|AB000003.1"), "");

  // Both copies lose their last 20 bytes, so that neither can stand in for the other when the
  // indexed place no longer holds a whole record.
  for (const char* name : {"binary.asn", "copy.aso"}) {
    const std::string data = read(name);
    write(name, data.substr(0, data.size() - 20));
  }
  ObjMgrFreeCache(kAllLoaded);
  EXPECT_EQ(fetch("vq|AB000002.1"), "") << "the index is older";

  // A master index written by hand, whose file 1 points out of the index directory.
  write("index/master.idx", "(1\t../binary.idx)\n<1>\nAB000009.1\t0\t1\n");
  AsnIndexedLibFetchEnable(indexes.c_str(), true);
  EXPECT_EQ(fetch("vq|AB000009.1"), "") << "a name is no path";
}

}  // namespace
}  // namespace quorl
