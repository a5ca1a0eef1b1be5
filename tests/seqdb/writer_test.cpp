/*
 * Builds sequence databases from FASTA text or from records in memory, opens them with the reader
 * and compares what comes back with what went in. The fixture gives each test an empty current
 * directory; make() writes the input there and runs the conversion, and the other helpers turn the
 * result into text that is easy to compare. Files stay in that directory between two calls of
 * make() within a test, and as the base name is "db" unless a test sets another, several tests
 * build twice to see what becomes of the earlier database. Tests that drive the writer themselves
 * open it, add sequences and close it, and read only after the close.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <random>
#include <sstream>

#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "seqdb/reader.h"
#include "seqdb/volume_format.h"
#include "seqdb/write/dump_info.h"
#include "seqdb/write/sequence_input.h"
#include "seqdb/write/stored_lines.h"
#include "seqdb/write/taxid_table.h"
#include "seqdb/write/unfinished_files.h"
#include "seqdb/write/writer.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

class DatabaseWriter : public InTestDirectory {
 protected:
  // The input name is overwritten whatever the caller set, while a base name of the caller is
  // kept. The status is returned unchecked, because some tests expect a failure.
  static SDMInputStatus make(const std::string& fasta, SDMOptions wanted) {
    write("in.fa", fasta);
    wanted.input = "in.fa";
    if (wanted.base_name.empty()) wanted.base_name = "db";
    auto options = SDMOptionsNew(std::move(wanted));
    return FastaToQuorlDB(&*options);
  }
  static OwnedReadDB open(bool is_protein, const char* name = "db") {
    return OwnedReadDB(readdb_new(name, is_protein));
  }
  // The code is a set of bits with A = 1, C = 2, G = 4 and T = 8, so A or G is 5, the place of R,
  // and all four together are 15, the place of N.
  static constexpr const char* kBaseLetters = "@ACMGRSVTWYHKDBN";  // by four-bit code
  // Letters as they were in the FASTA file.
  static std::string residues(const ReadDBFILE* reader, int32_t oid) {
    // A null buffer of size 0 leaves the allocation to the reader; the memory then belongs to this
    // function, which frees it below. With a negative length the loop does not run and the result
    // is empty.
    uint8_t* buffer = nullptr;
    int32_t size = 0;
    const int32_t length = readdb_get_sequence_ex(reader, oid, &buffer, &size, false);
    std::string letters;
    for (int32_t i = 0; i < length; ++i) {
      letters += (reader->is_protein ? "-ABCDEFGHIKLMNPQRSTVWXYZU*OJ" : kBaseLetters)[buffer[i]];
    }
    free(buffer);
    return letters;
  }
  // Both ends of the stretch are included. A failed read gives an empty text, which no valid
  // stretch can give.
  static std::string bases(const ReadDBFILE* reader, int32_t oid, ResidueRange stretch) {
    std::vector<uint8_t> codes;
    std::string letters;
    if (!readdb_get_bases(reader, oid, stretch, &codes)) return letters;
    for (const uint8_t code : codes) letters += kBaseLetters[code];
    return letters;
  }
  // "ids title" of every definition line, in brackets.
  static std::string lines(const ReadDBFILE* reader, int32_t oid) {
    std::string text;
    // The set owns the whole chain and has to live as long as the loop walks through it.
    const Owned<QuorlDefLine, QuorlDefLineSetFree> set(SDXReadDeflineAsn(reader, oid));
    for (const QuorlDefLine& line : each(set.get())) {
      text += "[" + seqid_text(line.seqid, SEQID_TEXT_FASTA_LONG) + " " +
              (line.title ? line.title : "(none)") + "]";
    }
    return text;
  }
  static int count_files() {
    // Counts everything in the test's directory, the input file of make() included, so expected
    // numbers have to allow for that one.
    const auto files = std::filesystem::directory_iterator(".");
    return int(std::distance(begin(files), end(files)));
  }
};

TEST_F(DatabaseWriter, KeepsEveryResidue) {
  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(3);
  for (const bool is_protein : {true, false}) {
    // Plain bases stand three times in the nucleotide alphabet, 12 of its 23 letters, so that
    // sequences mix them with ambiguous ones.
    const std::string alphabet =
        is_protein ? "ABCDEFGHIJKLMNOPQRSTUVWXYZ*" : "ACGTACGTACGTRYKMSWBDHVN";
    std::vector<std::string> sequences;
    std::string fasta;
    for (int i = 1; i <= 300; ++i) {
      std::string letters;
      // One draw in four gives a run of 1 to 40 equal letters, the others a single one. A run may
      // go past the goal, so sequence i has from i to i + 39 letters, and every remainder of a
      // length divided by four occurs.
      while (int(letters.size()) < i) {
        // Runs, as ambiguous nucleotides often come in them.
        letters.append(1 + (random() % 4 ? 0 : random() % 40),
                       alphabet[random() % alphabet.size()]);
      }
      if (letters.back() == '*') letters.back() = 'M';  // a last stop is not stored
      fasta += ">s" + std::to_string(i) + "\n" + letters + "\n";
      sequences.push_back(letters);
    }
    ASSERT_EQ(make(fasta, {.is_protein = is_protein}), kInputDone);
    const OwnedReadDB reader = open(is_protein);
    ASSERT_EQ(readdb_get_num_entries(reader.get()), 300);
    for (int i = 0; i < 300; ++i) {
      ASSERT_EQ(residues(reader.get(), i), sequences[i]);
      if (is_protein) continue;
      // The start is at most the last place, so the divisor below is at least 1. With 10 letters
      // and a start of 7, the end is 7, 8 or 9.
      const int32_t from = int32_t(random() % sequences[i].size());
      const int32_t to = from + int32_t(random() % (sequences[i].size() - from));
      ASSERT_EQ(bases(reader.get(), i, {from, to}), sequences[i].substr(from, to - from + 1));
    }
  }
}

TEST_F(DatabaseWriter, KeepsIdentifiersAndTitlesOfEachPart) {
  // Two names of this length that differ in their last character alone show that nothing cuts them
  // off, neither in the stored lines nor in the index.
  const std::string long_name(150, 'x');
  const std::string fasta =
      ">Name the title\nMK\n>" + long_name + "_1\nMK\n>" + long_name +
      "_2\nMK\n"
      ">kx|22|vq|ab123456.1|abc1 one\x01pdb|1abc|B two\x01word three\x01kx|5\x01kx|5 again\nMK\n"
      ">bad|token|here lost\nMK\n>\"my id\" quoted\nMK\n";
  ASSERT_EQ(make(fasta, {.parse_ids = true}), kInputDone);
  const OwnedReadDB reader = open(true);
  // What is stored differs from the input in places. The identifier that cannot be read is
  // replaced by one made with the base name, lcl|1_db, and keeps its title. A line without a title
  // within a group gets "No definition found", whereas one that stands alone has no title at all.
  const std::string expected[] = {
      "[lcl|Name the title]",
      "[lcl|" + long_name + "_1 (none)]",
      "[lcl|" + long_name + "_2 (none)]",
      "[kx|22|vq|Ab123456.1|ABC1 one][pdb|1ABC|B two][lcl|word three][kx|5 No definition found]"
      "[kx|5 again]",
      "[lcl|1_db lost]",
      "[lcl|my id quoted]"};
  for (int i = 0; i < 6; ++i) EXPECT_EQ(lines(reader.get(), i), expected[i]);

  // Case does not matter, and an accession is found with or without its version. The structure
  // with a chain is found as "1ABC B" with a space but not with a bar. -1 means not found.
  const std::pair<const char*, int> keys[] = {{"name", 0},       {"lcl|NAME", 0}, {"ab123456", 3},
                                              {"AB123456.1", 3}, {"abc1", 3},     {"1abc", 3},
                                              {"1abc|b", -1},    {"1ABC B", 3},   {"word", 3},
                                              {"my id", 5},      {"nothing", -1}};
  for (const auto& [key, oid] : keys) EXPECT_EQ(readdb_acc2fasta(reader.get(), key), oid) << key;
  EXPECT_EQ(readdb_acc2fasta(reader.get(), (long_name + "_2").c_str()), 2);
  EXPECT_EQ(readdb_kx2seq(reader.get(), 22), 3);
  // The number 5 stands twice in the same sequence, which is allowed; twice in different sequences
  // makes the closing fail, as LeavesNothingOfAFailedDatabase shows.
  EXPECT_EQ(readdb_kx2seq(reader.get(), 5), 3);

  // The same input under the same base name, now with the identifiers unread: each part gets the
  // ordinal number of its sequence as identifier, and its whole text becomes the title.
  ASSERT_EQ(make(fasta, {.parse_ids = false}), kInputDone);
  const OwnedReadDB plain = open(true);
  EXPECT_EQ(lines(plain.get(), 3),
            "[gnl|QZ_ORD_ID|3 kx|22|vq|ab123456.1|abc1 one][gnl|QZ_ORD_ID|3 pdb|1abc|B two]"
            "[gnl|QZ_ORD_ID|3 word three][gnl|QZ_ORD_ID|3 kx|5][gnl|QZ_ORD_ID|3 kx|5 again]");
  // The indexes of the earlier database would lead to wrong sequences.
  EXPECT_EQ(readdb_kx2seq(plain.get(), 22), -1);
}

TEST_F(DatabaseWriter, TakesLinesThatTheCallerHasChanged) {
  Owned<Bioseq, BioseqFree> sequence(BioseqNew());
  sequence->id = SeqIdParse("kx|7|vq|AB000001.1|");
  sequence->mol = MOL_AA;
  sequence->repr = REPR_RAW;
  sequence->seq_data_type = SEQCODE_ZORVSTDAA;
  sequence->seq_data = Qel_BSNew(0);
  // 12 and 10 are M and K in the stored alphabet; the length below has to agree with them.
  static_cast<ByteStore*>(sequence->seq_data)->content = {12, 10};
  sequence->length = 2;
  // The first part has no identifier of its own and takes those of the sequence. The parts behind
  // each \1 begin with theirs.
  SeqDescrAddPointer(&sequence->descr, DESCR_TITLE,
                     Qel_StringSave("one\1kx|8 two words\1lcl|bare"));
  // Taxids go by number: 7 gives 70 and 8 gives 80. The third line has no number, so the test sets
  // its taxid by hand below.
  const SDMTaxidDeflineTable taxids{.by_kx = {{7, 70}, {8, 80}}, .by_id = {}};
  const Owned<QuorlDefLine, QuorlDefLineSetFree> made(
      SDMGetDefAsnFromBioseq(sequence.get(), &taxids));
  ASSERT_TRUE(made && made->next && made->next->next);
  // The line owns its title, so the old one is freed before another takes its place.
  Qel_MemFree(made->next->title);
  made->next->title = Qel_StringSave("changed");
  made->next->next->taxid = 90;

  // The same changed lines serve both versions, as the writer gets a plain pointer and they remain
  // the test's. Identifiers and titles come back alike from both, but text headers of version 3
  // have no place for a taxid, which reads as 0.
  for (const int32_t version : {3, 4}) {
    // No file "lines" is needed, as the sequences are added directly; without a base name the
    // database takes the name of the input.
    auto options = SDMOptionsNew({.input = "lines", .parse_ids = true, .version = version});
    OwnedSDMWriter writer = SeqdbmakeInit(&*options);
    ASSERT_EQ(SDMAddBioseq(writer.get(), sequence.get(), made.get()), kSdmAdded);
    ASSERT_EQ(SeqdbmakeClose(std::move(writer)), 0);
    const OwnedReadDB reader(readdb_new("lines", true));
    EXPECT_EQ(lines(reader.get(), 0),
              "[kx|7|vq|AB000001.1| one][kx|8 changed][lcl|bare No definition found]");
    const Owned<QuorlDefLine, QuorlDefLineSetFree> stored(SDXReadDeflineAsn(reader.get(), 0));
    std::vector<int32_t> stored_taxids;
    for (const QuorlDefLine& line : each(stored.get())) stored_taxids.push_back(line.taxid);
    EXPECT_EQ(stored_taxids, version == 4 ? std::vector({70, 80, 90}) : std::vector({0, 0, 0}));
  }
}

TEST_F(DatabaseWriter, DividesADatabaseAndListsItsVolumes) {
  std::string fasta;
  for (const char* name : {"a", "b", "c", "d", "e"}) fasta += std::string(">") + name + "\nACGTN\n";
  // Five sequences at two to a volume make volumes of 2, 2 and 1. num_seqs of the reader counts
  // its first volume, while the total and the ordinal numbers run through all of them, so e in the
  // third is number 4.
  SDMOptions options{.is_protein = false, .parse_ids = true, .seqs_per_volume = 2};
  ASSERT_EQ(make(fasta, options), kInputDone);
  OwnedReadDB reader = open(false);
  EXPECT_EQ(reader->num_seqs, 2);
  EXPECT_EQ(readdb_get_num_entries_total(reader.get()), 5);
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(readdb_acc2fasta(reader.get(), std::string(1, char('a' + i)).c_str()), i);
  }
  EXPECT_FALSE(std::filesystem::exists("db.nin"));

  // Made again in one piece, the old list must not hide it.
  options.seqs_per_volume = 0;
  ASSERT_EQ(make(fasta, options), kInputDone);
  reader = open(false);
  EXPECT_EQ(reader->num_seqs, 5);

  // A first sequence that is too long by itself leaves an empty volume.
  options.bases_per_volume = 3;
  // Each sequence has five bases against a limit of three, and yet all are stored whole.
  ASSERT_EQ(make(fasta, options), kInputDone);
  reader = open(false);
  EXPECT_EQ(readdb_get_num_entries_total(reader.get()), 5);
  EXPECT_EQ(residues(reader.get(), 4), "ACGTN");
}

TEST_F(DatabaseWriter, LeavesNothingOfAFailedDatabase) {
  // The last case puts a, b and c into a first volume that is full before the doubled number turns
  // up in the second, so a volume that was already finished has to go, too.
  const std::pair<const char*, SDMInputStatus> cases[] = {
      {">a\nMK\n[>b\nMK\n", kInputNoSequence},
      {">kx|7 a\nMK\n>kx|7 b\nMK\n", kInputNotClosed},  // a number occurs twice
      {">a\nMK\n>b\nMK\n>c\nMK\n>kx|7 d\nMK\n>kx|7 e\nMK\n", kInputNotClosed}};  // in volume 1
  for (const auto& [fasta, status] : cases) {
    EXPECT_EQ(make(fasta, {.parse_ids = true, .seqs_per_volume = 3}), status);
    EXPECT_EQ(count_files(), 1) << fasta;  // the input
  }
  EXPECT_EQ(make(">a\nMK\n", {.base_name = "no_such_directory/db"}), kInputNoWriter);
}

TEST_F(DatabaseWriter, KeepsTheEarlierDatabaseUntilTheNewOneIsComplete) {
  // The number 7 occurs three times because of the division by two: the volumes are a b, c d and e
  // f, and only the last one holds it twice.
  const std::string good = ">a\nMK\n>b\nMKV\n>c\nMKVL\n",
                    bad = good + ">kx|7 d\nM\n>kx|7 e\nM\n>kx|7 f\nM\n";
  for (const int before : {0, 2}) {  // sequences in a volume
    for (const int after : {0, 2}) {
      ASSERT_EQ(make(good, {.parse_ids = true, .seqs_per_volume = before}), kInputDone);
      const int files = count_files();
      // Opened before the attempts below and kept open, so that it can show at the end that its
      // files were replaced and not written over.
      const OwnedReadDB old = open(true);
      ASSERT_EQ(make(bad, {.parse_ids = true, .seqs_per_volume = after}), kInputNotClosed);
      EXPECT_EQ(count_files(), files);
      const OwnedReadDB kept = open(true);
      EXPECT_EQ(readdb_get_num_entries_total(kept.get()), 3);
      EXPECT_EQ(residues(kept.get(), readdb_acc2fasta(kept.get(), "c")), "MKVL");

      // Without parsed identifiers a volume consists of three files. Any index left from the
      // earlier database would raise the count below, which is 4 for one volume and 8 for two with
      // their list.
      ASSERT_EQ(make(">n\nMM\n>o\nMM\n>p\nMM\n>q\nMM\n", {.seqs_per_volume = after}), kInputDone);
      EXPECT_EQ(readdb_get_num_entries_total(open(true).get()), 4);
      EXPECT_EQ(residues(old.get(), 2), "MKVL") << "whoever reads it still has the old one";
      constexpr int kOfVolume = 3, kAliasFile = 1, kInput = 1;
      EXPECT_EQ(count_files(), kInput + (after ? kAliasFile + 2 * kOfVolume : kOfVolume));
    }
  }
}

TEST_F(DatabaseWriter, OpensNothingToOthers) {
  using std::filesystem::perms;
  write("key", "");
  std::filesystem::permissions("key", perms::owner_read);
  // The name db.plock leads to key, so a change of permissions made through it would show on key,
  // which starts with reading by its owner alone.
  std::filesystem::create_symlink("key", "db.plock");
  std::filesystem::permissions(".", perms::all);
  const auto files = UnfinishedFiles::of("db", true);
  ASSERT_NE(files, nullptr);
  EXPECT_EQ(std::filesystem::status("key").permissions(), perms::owner_read);
  for (const auto& file : std::filesystem::directory_iterator(".")) {
    EXPECT_EQ(file.status().permissions() & (perms::group_write | perms::others_write), perms::none)
        << file;
  }
}

TEST_F(DatabaseWriter, RemovesOnlyVolumesOfItsOwnName) {
  ASSERT_EQ(make(">a\nMK\n", {.base_name = "other"}), kInputDone);
  // The list called db names a volume of another database. Removing db has to take the list away
  // but not follow it to that volume.
  write("db.pal", "DBLIST other\n");
  ASSERT_EQ(make(">b\nMK\n", {.clean_mode = kRemoveFiles}), kInputDone);
  EXPECT_NE(open(true, "other"), nullptr);
  EXPECT_FALSE(std::filesystem::exists("db.pal"));
}

TEST_F(DatabaseWriter, LeavesEmptySequencesOut) {
  // Neither a line without residues nor ">?unk100" uses up an ordinal number, so b is number 0. An
  // input with nothing in it is no error and makes a database of no sequences.
  ASSERT_EQ(make(">a\n>b\nMK\n>?unk100\n", {.parse_ids = true}), kInputDone);
  const OwnedReadDB reader = open(true);
  EXPECT_EQ(readdb_get_num_entries(reader.get()), 1);
  EXPECT_EQ(readdb_acc2fasta(reader.get(), "b"), 0);
  ASSERT_EQ(make("", {}), kInputDone);
  EXPECT_EQ(readdb_get_num_entries_total(open(true).get()), 0);
}

TEST_F(DatabaseWriter, WritesTextHeaders) {
  ASSERT_EQ(make(">vq|X00001.1|N one\x01lcl|two title\nACGTR\n",
                 {.is_protein = false, .parse_ids = true, .version = 3}),
            kInputDone);
  const OwnedReadDB reader = open(false);
  EXPECT_EQ(reader->version, 3);
  EXPECT_EQ(lines(reader.get(), 0), "[vq|X00001.1|N one][lcl|two title]");
  EXPECT_EQ(residues(reader.get(), 0), "ACGTR");
  EXPECT_EQ(readdb_acc2fasta(reader.get(), "two"), 0);
}

TEST_F(DatabaseWriter, MarksLinesForSubsets) {
  // The names in these files meet through the settings: the link "some" has bit 2 and takes its
  // numbers, 22 and 5, from the file "links". Bit n is counted from 1 in words of 32, so 2 gives
  // the value 2 in the first word, and 33 gives 0 in the first and 1 in the second.
  write("links", "22\n5\n");
  write(".seqdbmakerc",
        "[MembershipBitNumbers]\nTotalNum=33\n33=tovlith_protein\n1=pdb\n"
        "[LinkBitNumbers]\nTotalNum=2\n1=none\n2=some\n[LinkFiles]\nsome=links\n");
  write("taxids", "5 9606\n22 10090\n");
  const auto taxids = SDMTaxidDeflineTableNew("taxids");
  ASSERT_TRUE(taxids);
  SDMOptions options{.parse_ids = true, .dump_info = true};
  // The tables are loaded after the files above have been written, as they are read from the
  // current directory.
  options.links = SDMLoadLinksTable();
  options.memberships = SDMLoadMembershipsTable();
  options.taxids = &*taxids;
  ASSERT_EQ(make(">kx|22|oth|NP_123456.1| a\x01kx|5|emb|X1| b\nMK\n>kx|6 c\nMK\n", options),
            kInputDone);

  const OwnedReadDB reader = open(true);
  const Owned<QuorlDefLine, QuorlDefLineSetFree> set(SDXReadDeflineAsn(reader.get(), 0));
  EXPECT_EQ(set->taxid, 10090);
  EXPECT_EQ(set->next->taxid, 9606);
  ASSERT_NE(set->links, nullptr);
  EXPECT_EQ(set->links->data.int_value, 2);
  EXPECT_NE(set->next->links, nullptr);
  ASSERT_NE(set->memberships, nullptr);
  EXPECT_EQ(set->memberships->data.int_value, 0);
  EXPECT_EQ(set->memberships->next->data.int_value, 1);
  EXPECT_EQ(set->next->memberships, nullptr);

  std::vector<std::string> seen;
  SDMPredicate* const mice[] = {is_EST_MOUSE, is_TOVLITH_GENOMIC};
  // Of the three definition lines only the first passes the filters.
  EXPECT_TRUE(ScanDIFile(
      "db.pdi", mice, [&](const SDMDumpInfo& info) { seen.push_back(info.accession); }, stderr,
      -1));
  EXPECT_EQ(seen, (std::vector<std::string>{"NP_123456"}));
}

TEST_F(DatabaseWriter, HashesWhatItStores) {
  ASSERT_EQ(make(">a\nACGTACGT\n>b\nACGTA\n", {.is_protein = false, .dump_info = true}),
            kInputDone);
  std::vector<uint32_t> hashes;
  EXPECT_TRUE(ScanDIFile(
      "db.ndi", {}, [&](const SDMDumpInfo& info) { hashes.push_back(info.hash); }, stderr, -1));
  // Four bases go into a byte, two bits each, so ACGT is 1B. The last byte holds the rest and, in
  // its low bits, their number: 00 after eight bases, 01 for a single A after four. The hash
  // covers this byte, and the lengths are given because a zero byte would end the text.
  EXPECT_EQ(hashes, (std::vector{readdb_sequence_hash("\x1b\x1b\x00", 3),
                                 readdb_sequence_hash("\x1b\x01", 2)}));
}

TEST_F(DatabaseWriter, FindsProteinsByTheirGroup) {
  auto options = SDMOptionsNew({.input = "none", .base_name = "db"});
  OwnedSDMWriter writer = SeqdbmakeInit(&*options);
  const uint8_t residues[] = {1, 2, 3};
  // The numbers are added out of order, so looking them up works only if the index was sorted. -1
  // stands for a sequence without one and comes back as -1.
  for (const int pig : {90, -1, 80}) {
    SDMSequence sequence{.alphabet = SEQCODE_ZORVSTDAA, .residues = residues, .length = 3};
    sequence.title = "t";
    sequence.pig = pig;
    ASSERT_EQ(SDMAddSequence(writer.get(), sequence), kSdmAdded);
  }
  ASSERT_EQ(SeqdbmakeClose(std::move(writer)), 0);
  const OwnedReadDB reader = open(true);
  EXPECT_EQ(readdb_pig2oid(reader.get(), 80), 2);
  EXPECT_EQ(readdb_pig2oid(reader.get(), 90), 0);
  EXPECT_EQ(readdb_get_pig(reader.get(), 2), 80);
  EXPECT_EQ(readdb_get_pig(reader.get(), 1), -1);
}

}  // namespace
}  // namespace quorl
