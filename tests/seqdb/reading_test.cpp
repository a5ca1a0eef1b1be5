/*
 * Checks what is read from open volumes: residues, nucleotide ambiguities, header lines, organism
 * names, and the sequence objects made from them. The tests write small volumes with known bytes,
 * open them by name and compare the results with values worked out by hand. Header tests run on
 * versions 4 and 3 where the two formats should agree or differ in a known way. Later tests read
 * from several threads at once and fetch sequences through the object manager, which needs a fetch
 * procedure enabled in the calling thread.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/common_index.h"
#include "seqdb/fetch_procedure.h"
#include "seqdb/reader.h"
#include "seqdb/residue_window.h"
#include "seqdb/tax_names.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

class Reading : public InTestDirectory {
 protected:
  Reading() { SeqEntryLoad(); }

  // The reader allocates the buffer and the caller frees it. The returned length leaves out the
  // sentinels, which add one byte at each end. A refused sequence has length 0 and gives an empty
  // text.
  static std::string unpacked(const ReadDBFILE* reader, int32_t oid, bool sentinels) {
    uint8_t* buffer = nullptr;
    int32_t size = 0;
    const int32_t length = readdb_get_sequence_ex(reader, oid, &buffer, &size, sentinels);
    std::string text;
    for (int32_t i = 0; i < length + 2 * sentinels; ++i) text += std::to_string(buffer[i]) + " ";
    std::free(buffer);
    return text;
  }
  // Takes ownership of the allocated text. "(none)" stands for a null title, which tells it from
  // an empty one.
  static std::string title(const ReadDBFILE* reader, int32_t oid) {
    char* text = nullptr;
    readdb_get_descriptor(reader, oid, nullptr, &text);
    const Owned<char> owned(text);
    return text ? text : "(none)";
  }
};

TEST_F(Reading, PointsAtStoredProteinsBetweenZeros) {
  write_proteins("a", {"MK", "MKV"});
  const OwnedReadDB reader(readdb_new("a", true));
  const uint8_t* residues;
  ASSERT_EQ(readdb_get_sequence(reader.get(), 1, &residues), 3);
  // Reads one byte before and one behind the residues, which lie in the volume between zero bytes,
  // so a scan in either direction can stop there.
  EXPECT_EQ(std::string(residues - 1, residues + 4), '\0' + protein("MKV") + '\0');
  EXPECT_EQ(readdb_get_sequence(reader.get(), 2, &residues), 0);
}

TEST_F(Reading, RefusesWhatIsNoProtein) {
  std::string damaged = protein(std::string(100, 'K'));
  // The bad code stands in the middle of a hundred good ones, so looking at the ends wouldn't find
  // it. The second entry has the same code, 0x1c, as its only residue.
  damaged[57] = 28;
  write_volume("a", true, {{{{"lcl|a", "x"}}, damaged, ""}, {{{"lcl|b", "y"}}, "\x1c", ""}});
  const OwnedReadDB reader(readdb_new("a", true));
  const uint8_t* residues;
  EXPECT_EQ(readdb_get_sequence(reader.get(), 0, &residues), 0);
  EXPECT_EQ(readdb_get_sequence(reader.get(), 1, &residues), 0);
}

// In pieces of the file, as searches do, and without them.
TEST_F(Reading, GivesSequencesInTurnAsTheyAreStored) {
  std::vector<SmallEntry> entries;
  for (int i = 0; i < 3000; ++i) {  // more than fit into a piece
    // Four bases share a byte, and the last byte keeps in its low two bits how many of its bases
    // count. 0x43 ends in 11, so entry i has 4 * (i % 190) + 3 bases.
    const std::string whole(size_t(i % 190), char(i));
    // Every third entry has an ambiguity list between its residues and those of the next, so the
    // window can't assume that residues follow one another directly.
    const std::string ambiguities = i % 3 ? "" : number(1) + number(15u << 28);
    entries.push_back({{{"lcl|s" + std::to_string(i), "x"}}, whole + '\x43', ambiguities});
  }
  // An entry without any residue bytes has length 0 and must not disturb the reading of those
  // behind it.
  entries[7].residues.clear();
  write_volume("n", false, entries);
  const OwnedReadDB reader(readdb_new("n", false));
  ResidueWindow window;
  for (int32_t oid = 0; oid < int32_t(entries.size()); ++oid) {
    const uint8_t *expected = nullptr, *found = nullptr;
    const int32_t length = readdb_get_sequence(reader.get(), oid, &expected);
    ASSERT_EQ(window.get(reader.get(), oid, int32_t(entries.size()), &found), length) << oid;
    if (length == 0) continue;
    EXPECT_TRUE(window.holds(found)) << oid;
    // Compares the packed bytes, including the last one with its count: a length of 4n + 3 takes n
    // + 1 bytes.
    EXPECT_TRUE(std::equal(expected, expected + length / 4 + 1, found)) << oid;
  }
}

TEST_F(Reading, UnpacksNucleotidesWithTheirAmbiguities) {
  // ACGTN with N stored as A, and ACGT, whose last byte only counts.
  const std::string n_at_4 = number(1) + number(15u << 28 | 4);
  // ACGT ACGT with a run of R from 1 to 3 in the long form.
  const std::string r_at_1 = number(1u << 31 | 2) + number(5u << 28 | 2u << 16) + number(1);
  // 0x1b is 00 01 10 11, which is ACGT. Strings with a zero byte need their length given, or they
  // would end there. The fourth entry claims seven words but has one, and the last lists the
  // positions 6, 7 and 1 out of order.
  write_volume(
      "n", false,
      {{{{"lcl|a", "x"}}, "\x1b\x01", n_at_4},
       {{{"lcl|b", "y"}}, std::string("\x1b\0", 2), ""},
       {{{"lcl|c", "z"}}, std::string("\x1b\x1b\0", 3), r_at_1},
       {{{"lcl|d", "z"}}, "\x01", number(7) + number(0)},
       {{{"lcl|e", "z"}},
        std::string("\x1b\x1b\0", 3),
        number(3) + number(15u << 28 | 6) + number(15u << 28 | 7) + number(15u << 28 | 1)}});
  const OwnedReadDB reader(readdb_new("n", false));
  // With sentinels the bases are numbered from 0, N is 14 and the sentinel 15. Without them each
  // base has a bit of its own (1, 2, 4, 8), so R, which is A or G, is 1 + 4 = 5 and N is 15.
  EXPECT_EQ(unpacked(reader.get(), 0, true), "15 0 1 2 3 14 15 ");
  EXPECT_EQ(unpacked(reader.get(), 0, false), "1 2 4 8 15 ");
  EXPECT_EQ(unpacked(reader.get(), 1, false), "1 2 4 8 ");
  EXPECT_EQ(unpacked(reader.get(), 2, false), "1 5 5 5 1 2 4 8 ");
  EXPECT_EQ(unpacked(reader.get(), 3, false), "") << "its ambiguity list is longer than stored";

  const std::vector<uint8_t> whole = {1, 5, 5, 5, 1, 2, 4, 8};
  // Tries each possible range, so a start and an end fall on every place within a packed byte and
  // within the run of R.
  for (int32_t from = 0; from < 8; ++from) {
    for (int32_t to = from; to < 8; ++to) {
      std::vector<uint8_t> bases;
      ASSERT_TRUE(readdb_get_bases(reader.get(), 2, {from, to}, &bases));
      EXPECT_EQ(bases, std::vector<uint8_t>(whole.begin() + from, whole.begin() + to + 1));
      uint8_t* buffer = nullptr;
      const ResidueRange stretches[] = {{0, 0}, {from, to}};
      // The pair asks for two bytes of 99 around the stretches. The return value is the length of
      // the whole sequence, 8, and not the size of the buffer.
      ASSERT_EQ(readdb_get_stretches(reader.get(), 2, stretches, false, {2, 99}, &buffer), 8);
      // Stretches lie one behind the other with a single gap between them. Next to an end of the
      // sequence the gap holds the sentinel 15 instead of 99. From 2 to 3 gives 15 15 1 99 99 5 5
      // 99 99.
      std::vector<uint8_t> expected = {15, 15, 1, 99, 99};
      if (from == 0) expected[3] = expected[4] = 15;
      expected.insert(expected.end(), bases.begin(), bases.end());
      expected.insert(expected.end(), 2, to == 7 ? 15 : 99);
      EXPECT_TRUE(std::equal(expected.begin(), expected.end(), buffer));
      std::free(buffer);
    }
  }
  std::vector<uint8_t> bases;
  EXPECT_FALSE(readdb_get_bases(reader.get(), 2, {5, 8}, &bases)) << "behind the end";
  EXPECT_TRUE(readdb_get_bases(reader.get(), 4, {4, 7}, &bases)) << "its list has no order";
  // The bases are ACGT with N at 6 and 7. A search that relied on ascending positions could miss
  // them, because the 1 comes last.
  EXPECT_EQ(bases, (std::vector<uint8_t>{1, 2, 15, 15}));
  EXPECT_EQ(readdb_get_sequence_length(reader.get(), 1), 4);
  // The estimate takes the two stored bytes as four bases each, while the exact length also reads
  // the count in the last byte, which is 0 here.
  EXPECT_EQ(readdb_get_sequence_length_approx(reader.get(), 1), 8);
  EXPECT_TRUE(readdb_ambchar_present(reader.get(), 0));
  EXPECT_FALSE(readdb_ambchar_present(reader.get(), 1));

  const Owned<Bioseq, BioseqFree> ambiguous(readdb_get_bioseq(reader.get(), 0));
  ASSERT_TRUE(ambiguous);
  EXPECT_EQ(ambiguous->seq_data_type, SEQCODE_ZORV4NA);
  // Two bases share a byte: 12 48 is ACGT and F is the N. Only five bases count, and the places
  // behind them are filled with 1, without a trace of the count bits.
  EXPECT_EQ(static_cast<ByteStore*>(ambiguous->seq_data)->content,
            (std::vector<uint8_t>{0x12, 0x48, 0xF1, 0x11}));
  const Owned<Bioseq, BioseqFree> exact(readdb_get_bioseq(reader.get(), 1));
  ASSERT_TRUE(exact);
  EXPECT_EQ(exact->seq_data_type, SEQCODE_ZORV2NA);
  // Without ambiguities the packed form is kept. The last byte has no bases, so it is left out.
  EXPECT_EQ(static_cast<ByteStore*>(exact->seq_data)->content, std::vector<uint8_t>{0x1b});
}

TEST_F(Reading, JoinsTheLinesOfAnEntry) {
  const std::vector<SmallLine> lines = {{"kx|11|vq|AB000001.1|", "first", 0, 1},
                                        {"kx|12|vq|AB000002.1|", "second", 0, 2}};
  for (const int version : {4, 3}) {
    write_volume("a", true, {{lines, protein("MKV"), ""}}, version);
    const OwnedReadDB reader(readdb_new("a", true));
    // The first line gives only its title, and each further line follows a byte of 1 with its ids.
    // In the sequence object " >" takes the place of that byte.
    EXPECT_EQ(title(reader.get(), 0), "first\1kx|12|vq|AB000002.1| second");
    const Owned<Bioseq, BioseqFree> sequence(readdb_get_bioseq(reader.get(), 0));
    ASSERT_TRUE(sequence);
    EXPECT_STREQ(BioseqGetTitle(sequence.get()), "first >kx|12|vq|AB000002.1| second");
    EXPECT_EQ(seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG), "kx|11|vq|AB000001.1|");
    EXPECT_EQ(BioseqGetSeqDescr(sequence.get(), DESCR_USER, nullptr) != nullptr, version == 4);
    // From here on only the line with this number is shown. If no line has it, as with 13, there
    // is no title at all.
    readdb_target_kx(reader.get(), 12);
    EXPECT_EQ(title(reader.get(), 0), "second");
    readdb_target_kx(reader.get(), 13);
    EXPECT_EQ(title(reader.get(), 0), "(none)");
  }
}

TEST_F(Reading, GivesTheLinesOfAnEntryOneByOne) {
  const std::vector<SmallLine> lines = {{"kx|11", "first", 7, 1}, {"kx|12", "second", 8, 2}};
  for (const int version : {4, 3}) {
    write_volume("a", true, {{lines, protein("MKV"), ""}}, version);
    const OwnedReadDB reader(readdb_new("a", true));
    HeaderPosition position;
    // The position remembers the next line between calls. The call behind the last line returns
    // false and sets it back, so a second round finds the same lines.
    for (int round = 0; round < 2; ++round) {
      for (const SmallLine& line : lines) {
        SeqId* ids = nullptr;
        char* title = nullptr;
        int32_t taxid = 0;
        ASSERT_TRUE(readdb_get_header_ex(reader.get(), 0, &position, &ids, &title, &taxid, nullptr,
                                         nullptr));
        const Owned<SeqId, SeqIdSetFree> owned_ids(ids);
        const Owned<char> owned_title(title);
        EXPECT_EQ(seqid_text(ids, SEQID_TEXT_FASTA_LONG), line.ids);
        EXPECT_EQ(title, line.title);
        // Version 3 doesn't keep the organism's number, so it reads as 0.
        EXPECT_EQ(taxid, version == 4 ? line.taxid : 0);
      }
      SeqId* ids = nullptr;
      char* title = nullptr;
      EXPECT_FALSE(readdb_get_header(reader.get(), 0, &position, &ids, &title));
      // At the end both outputs must be null, since a caller would otherwise free them.
      EXPECT_TRUE(!ids && !title);
    }
  }
}

TEST_F(Reading, ShowsTextHeadersAsTheyStand) {
  write_volume("a", true, {{{{"lcl|a", "x"}, {"bare", "name"}}, protein("MK"), ""}}, 3);
  const OwnedReadDB reader(readdb_new("a", true));
  // "\1" is an octal escape and ends before the b. A hex escape would take the b and the a as
  // digits.
  EXPECT_EQ(title(reader.get(), 0), "x\1bare name");
}

TEST_F(Reading, PutsThePreferredLineFirst) {
  write_proteins("before", {"MK"});
  write_volume("a", true, {{{{"kx|11", "first"}, {"kx|12", "second"}}, protein("MKV"), ""}});
  // The other volume comes first, so the preference, set on the head of the chain, has to reach a
  // volume further on. Unlike a target, it only changes the order, and the other lines stay.
  const OwnedReadDB reader(readdb_new("before a", true));
  readdb_prefer_kx(reader.get(), 12);
  EXPECT_EQ(title(reader.get(), 1), "second\1kx|11 first");
}

TEST_F(Reading, ShowsOnlyTheLinesOfASubset) {
  write_volume("v", true,
               {{{{"lcl|a", "in none", 0, 1}}, protein("MK"), ""},
                {{{"lcl|b", "out", 0, 1}, {"lcl|c", "in", 0, 6}}, protein("MK"), ""}});
  // The mask admits both sequences, so only the membership bits decide between their lines. 6
  // includes the bit asked for and 1 doesn't, which leaves the first sequence without a line to
  // show.
  write("v.msk", number(1) + number(0xC0000000));
  write("sub.pal", "TITLE s\nDBLIST v\nOIDLIST v.msk\nMEMB_BIT 2\n");
  const OwnedReadDB reader(readdb_new("sub", true));
  ASSERT_TRUE(reader);
  EXPECT_EQ(title(reader.get(), 1), "in");
  EXPECT_EQ(title(reader.get(), 0), "(none)");
}

TEST_F(Reading, ServesManyThreadsAtOnce) {
  std::vector<std::string> letters;
  for (int i = 1; i < 200; ++i) letters.push_back(std::string(i, 'K'));
  write_proteins("a", letters);
  write_proteins("b", letters);
  const OwnedReadDB reader(readdb_new("a b", true));
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&reader, t] {
      // Threads with an odd number read through an attached reader of their own, and the others
      // share the original, so both ways run at the same time.
      const OwnedReadDB own(t % 2 ? readdb_attach(reader.get()) : nullptr);
      const ReadDBFILE* source = own ? own.get() : reader.get();
      for (int32_t oid = 0; oid < 398; ++oid) {
        const uint8_t* residues;
        // Each volume has 199 sequences whose lengths rise from 1. Number 199 is therefore the
        // first of b, with length 1.
        ASSERT_EQ(readdb_get_sequence(source, oid, &residues), oid % 199 + 1);
        ASSERT_EQ(title(source, oid),
                  (oid < 199 ? "the a_" : "the b_") + std::to_string(oid % 199));
      }
    });
  }
  // The threads use reader, so they must end before it is destroyed.
  for (std::thread& thread : threads) thread.join();
}

TEST_F(Reading, FetchesSubjectsForTheObjectManager) {
  write_volume("x", true, {{{{"gnl|QZ_ORD_ID|0", "zero"}}, protein("MK"), ""}});
  write_volume("y", true,
               {{{{"gnl|QZ_ORD_ID|0", "one"}}, protein("MKV"), ""},
                {{{"gnl|QZ_ORD_ID|1", "two"}}, protein("MKVL"), ""}});
  const auto fetched_title = [](const char* id_text) -> std::string {
    const Owned<SeqId, SeqIdSetFree> id(SeqIdParse(id_text));
    Bioseq* sequence = BioseqLockById(id.get());
    // Copies the title while the sequence is still locked, because the sequence may go once it is
    // unlocked.
    const std::string found = sequence ? BioseqGetTitle(sequence) : "(none)";
    EXPECT_TRUE(!sequence || BioseqMatch(sequence, id.get()));
    BioseqUnlock(sequence);
    return found;
  };
  EXPECT_TRUE(ReadDBBioseqFetchEnable("test", "x y", false, true));
  // The number counts through the whole chain: x has one sequence, so 2 is the second of y,
  // although the volume stores it as 1. The sequence must answer to the id that was asked for,
  // which BioseqMatch checks.
  EXPECT_EQ(fetched_title("gnl|QZ_ORD_ID|2"), "two");
  EXPECT_EQ(fetched_title("gnl|QZ_ORD_ID|3"), "(none)");
  // Enabling holds for the calling thread only, so another thread finds nothing.
  std::thread([&] { EXPECT_EQ(fetched_title("gnl|QZ_ORD_ID|1"), "(none)"); }).join();
  EXPECT_TRUE(ReadDBBioseqFetchEnable("test", "y", false, false));
  EXPECT_EQ(fetched_title("gnl|QZ_ORD_ID|0"), "one") << "other names replace the open database";
  // After two enablings the calls return 1 and then 0, and once both have run nothing is fetched
  // any more.
  EXPECT_EQ(ReadDBBioseqFetchDisable(), 1);
  EXPECT_EQ(ReadDBBioseqFetchDisable(), 0);
  EXPECT_EQ(fetched_title("gnl|QZ_ORD_ID|1"), "(none)");
}

TEST_F(Reading, KnowsOrganisms) {
  const std::string data = "Homo sapiens\thuman\tprimates\tEMus musculus\tmouse\trodents\tE";
  write("taxdb.btd", data);
  // Behind the 24 bytes of the heading come pairs of organism number and offset, in ascending
  // order of the numbers. No mark separates the records in the text, so the offset, 29 for the
  // mouse, tells where one starts.
  write("taxdb.bti", number(34617) + number(2) + std::string(16, '\0') + number(9606) + number(0) +
                         number(10090) + number(data.find("Mus")));
  const auto info = RDBTaxInfoInit();
  ASSERT_TRUE(info);
  const auto mouse = RDBGetTaxNames(info.get(), 10090);
  ASSERT_TRUE(mouse);
  EXPECT_EQ(
      mouse->sci_name + "/" + mouse->common_name + "/" + mouse->quorl_name + "/" + mouse->kingdom,
      "Mus musculus/mouse/rodents/E");
  // These lie below the first number, between the two, and above the last, so the search must end
  // properly on each side.
  for (const int32_t unknown : {1, 9607, 20000}) {
    EXPECT_FALSE(RDBGetTaxNames(info.get(), unknown)) << unknown;
  }
  // The count promises 900 entries and none follow, so the file must be refused before a lookup
  // could read behind its end.
  write("taxdb.bti", number(34617) + number(900));
  EXPECT_FALSE(RDBTaxInfoInit());
}

}  // namespace
}  // namespace quorl
