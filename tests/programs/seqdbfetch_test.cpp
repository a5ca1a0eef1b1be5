/*
 * Runs seqdbfetch through the shell and compares its output, its error text and its exit status
 * with what is expected. Before each test the fixture writes a small protein database p, with
 * indexes built from sorted lists, and a nucleotide one n, so tests on these don't depend on
 * seqdbmake; others format their own FASTA first. Files and commands share a working directory, so
 * names are relative.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "objects/entry.h"
#include "seqdb/index/sorted_index.h"
#include "tests/programs/run_program.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

class Seqdbfetch : public ProgramTest {
 protected:
  // Proteins "p" with indexes, nucleotides "n" without.
  Seqdbfetch() {
    SeqEntryLoad();
    write_volume("p", true,
                 {{{{"kx|7|vq|AB000001.1|", "first", 9606}}, protein("MKVLAW"), ""},
                  {{{"kx|8|vq|AB000002.1|", "second"}, {"kx|9|vq|AB000003.2|", "its twin"}},
                   protein("MKU"),
                   ""},
                  {{{"lcl|mine", "third"}}, protein("MKV"), ""}});
    // Pairs of a kx number and the position of its sequence, in ascending order. 8 and 9 both lead
    // to 1, since the second sequence has two titles.
    write("p.pnd", number(7) + number(0) + number(8) + number(1) + number(9) + number(1));
    // A line is a key, the byte 2 and a position. An octal escape ends after three digits, so
    // \0020 is that byte and then the character 0. The key "same" leads to two sequences.
    write("p.psd",
          "ab000001\0020\nab000001.1\0020\nlcl|mine\0022\nmine\0022\nsame\0020\nsame\0021\n");
    for (const auto& [kind, data, index] :
         {std::tuple{kNumericIsam, "p.pnd", "p.pni"}, std::tuple{kStringIsam, "p.psd", "p.psi"}}) {
      ISAMObject* object = ISAMObjectNew(kind, data, index);
      ISAMMakeIndex(object, 0, 0);
      ISAMObjectFree(object);
    }
    // ACGTNACGT: one N, at place 4.
    write_volume(
        "n", false,
        {{{{"gnl|QZ_ORD_ID|0", "a contig"}}, "\x1b\x06\xc1", number(1) + number(15u << 28 | 4)}});
  }
};

TEST_F(Seqdbfetch, PrintsWhatIsAskedFor) {
  const std::string first = ">kx|7|vq|AB000001.1| first\nMKVLAW\n";
  const std::string second = ">kx|8|vq|AB000002.1| second >kx|9|vq|AB000003.2| its twin\nMKU\n";
  const std::string third = ">lcl|mine third\nMKV\n";
  // Ranges count from 1 and include both ends: of MKVLAW, 2,3 gives KV, and 3 alone runs on to the
  // end. A shared name gives its first sequence unless -a T asks for all. Asking for 9 brings both
  // titles of its sequence, unless -t T keeps just the one asked for.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"-s 7", first},
      {"-s 'ab000001, 9'", first + second},
      {"-s 'lcl|mine' -p t", third},
      {"-s 'vq|AB000001.1|'", first},
      {"-s same", first},
      {"-s same -a T", first + second},
      {"-s 9 -t T", ">kx|9|vq|AB000003.2| its twin\nMKU\n"},
      {"-s 8 -c T", ">kx|8|vq|AB000002.1| second\1kx|9|vq|AB000003.2| its twin\nMKU\n"},
      {"-s 7 -l 4", ">kx|7|vq|AB000001.1| first\nMKVL\nAW\n"},
      {"-s 7 -l 0", first},
      {"-s 7 -L 2,3", ">kx|7:2-3 first\nKV\n"},
      {"-s 7 -L 3", ">kx|7:3-6 first\nVLAW\n"},
      {"-D 1", first + second + third},
      {"-D 2", "7\n8\n9\n"},
      {"-D 3", "AB000001.1\nAB000002.1\nAB000003.2\n"},
  };
  for (const auto& [options, expected] : cases) {
    const Outcome result = run("seqdbfetch -d p " + options);
    EXPECT_EQ(result.status, 0) << options << result.err;
    EXPECT_EQ(result.out, expected) << options;
  }
  EXPECT_EQ(run("seqdbfetch -d n -D 1").out, ">gnl|QZ_ORD_ID|0 a contig\nACGTNACGT\n");
  // The input starts with a UTF-8 byte order mark and ends in CR LF. Both must come off before the
  // lookup, or the name wouldn't match.
  EXPECT_EQ(run("printf '\\357\\273\\277mine\\r\\n' | seqdbfetch -d p -i stdin").out, third);
}

TEST_F(Seqdbfetch, PrefersTheSpellingThatIsAskedFor) {
  write("a.fa", ">gene1\nMA\n>GENE1\nMC\n");
  write("b.fa", ">Gene1\nMD\n>gene2\nME\n");
  ASSERT_EQ(run("seqdbmake -i a.fa -o T; seqdbmake -i b.fa -o T -s T").status, 0);
  // An exact spelling wins even in a later database: Gene1 gives MD from b.fa, although a.fa has
  // two names that differ from it only in case. Without an exact one the first match is taken, so
  // gENE1 gives MA.
  const std::pair<const char*, const char*> cases[] = {
      {"gene1", "MA\n"}, {"GENE1", "MC\n"}, {"Gene1", "MD\n"},     {"gENE1", "MA\n"},
      {"GENE2", "ME\n"}, {"LCL|x", ""},     {"lcl|GENE1", "MC\n"}, {"LCL|GENE1", "MA\n"}};
  for (const auto& [name, letters] : cases) {
    const std::string fasta = run(std::string("seqdbfetch -d 'a.fa b.fa' -s '") + name + "'").out;
    // Where nothing is found there is no line break: find gives npos, adding 1 wraps to 0, and the
    // empty output is compared whole.
    EXPECT_EQ(fasta.substr(fasta.find('\n') + 1), letters) << name;
  }
  EXPECT_TRUE(run("seqdbfetch -d a.fa -s GENE1 -a T").out.starts_with(">lcl|GENE1 "));
}

TEST_F(Seqdbfetch, FindsEachKindOfIdentifier) {
  write("kinds.fa", ">nat|AB000001.2|TRACK a\nMA\n>pdb|1ABC| b\nMC\n>1 c\nMD\n>kx|2|lcl|x d\nME\n");
  ASSERT_EQ(run("seqdbmake -i kinds.fa -o T").status, 0);
  EXPECT_EQ(run("seqdbfetch -d kinds.fa -s 'nat|AB000001.2|TRACK'").out,
            ">nat|AB000001.2|TRACK a\nMA\n");
  // The index has it with its blank chain, too.
  EXPECT_EQ(run("seqdbfetch -d kinds.fa -s 1ABC -a T").out, ">pdb|1ABC|  b\nMC\n");
  // A number is a kx, or else a name.
  EXPECT_EQ(run("seqdbfetch -d kinds.fa -s 2,1 -t T").out, ">kx|2|lcl|x d\nME\n>lcl|1 c\nMD\n");
}

TEST_F(Seqdbfetch, DumpsWhatBelongsToASubset) {
  write_volume("all", true,
               {{{{"lcl|a", "one", 0, 1}, {"lcl|b", "two", 0, 2}}, protein("MK"), ""},
                {{{"lcl|c", "three", 0, 1}}, protein("MKV"), ""}});
  // The mask has the bits of both sequences set, so it is MEMB_BIT 2 that drops the titles whose
  // last field is 1, and with them the whole second sequence.
  write("all.msk", number(1) + number(3u << 30));
  write("sub.pal", "TITLE x\nDBLIST all\nOIDLIST all.msk\nMEMB_BIT 2\n");
  const Outcome dump = run("seqdbfetch -d sub -D 1");
  EXPECT_EQ(dump.status, 0) << dump.err;
  EXPECT_EQ(dump.out, ">lcl|b two\nMK\n");
}

TEST_F(Seqdbfetch, TellsWhatItCantDo) {
  // Status 0 stands beside messages that are mere warnings. 4294967297 is 2^32 + 1, which would
  // pass for 1 if it were cut to 32 bits.
  const std::vector<std::tuple<std::string, int, std::string>> cases = {
      {"-d none -D 1", 2, "Cannot initialize readdb for none database"},
      {"-d 'p none' -s 7", 2, "Unable to open none"},
      {"-d 'p n' -D 1", 1, "mismatched protein/nucleotide"},
      {"-d p -s '5,7'", 3, "Entry \"5\" not found"},
      {"-d p -i gone", 1, "Could not open gone"},
      {"-d p -i .", 1, "Could not open ."},
      {"-d p -s ,", 3, "No valid Kxs/Accessions found"},
      {"-d p -P 5", 3, "PIG 5 not found"},
      {"-d p -s 7 -T T", 4, "Taxonomy information is not available"},
      {"-d p -s 7 -o /none/x", 1, "Could not open /none/x"},
      {"-d p -s 7 -L 1-3", 1, "Starting location is not a number: 1-3"},
      {"-d p -s 7 -L 1,3x", 1, "Ending location is not a number: 3x"},
      {"-d p -s 7 -L 1,000,002", 1, "More than a start and an end: 1,000,002"},
      {"-d p -s 7 -L 4294967297,2", 1, "Starting location is too large: 4294967297,2"},
      {"-d p -s 7 -L 1,-3", 0, "Ending location is negative, setting to 0"},
      {"-d p", 0, "No sequences are named with -s or -i"},
      {"-d p -s 7 -i gone", 0, "-i has no effect"},
      {"-d p -s 7 -D 1", 0, "-s and -i have no effect"},
      {"-d p -s " + std::string(200, 'x') + ",7", 3, "1 invalid Kx"},
  };
  for (const auto& [options, status, message] : cases) {
    const Outcome result = run("seqdbfetch " + options);
    EXPECT_EQ(result.status, status) << options;
    EXPECT_NE(result.err.find(message), std::string::npos) << options << "\n" << result.err;
  }
  EXPECT_EQ(run("seqdbfetch -d p -s 7 -L 1-3").out, "");
  write("bare.fa", ">a\nMKVLAW\n");
  ASSERT_EQ(run("seqdbmake -i bare.fa").status, 0);
  EXPECT_NE(run("seqdbfetch -d bare.fa -s a").err.find("seqdbmake -o T"), std::string::npos);
  // Whatever else is asked for is still printed.
  EXPECT_EQ(run("seqdbfetch -d p -s '5,7'").out, run("seqdbfetch -d p -s 7").out);
  // A range that the sequence doesn't have gives the whole of it.
  for (const auto& [range, message] :
       {std::pair("5,2", "The range 5,2 ends before it begins."),
        std::pair("7,0", "From location cannot be greater than 6."),
        std::pair("1,7", "From location cannot be greater than 6.")}) {
    const Outcome result = run(std::string("seqdbfetch -d p -s 7 -L ") + range);
    EXPECT_NE(result.out.find("MKVLAW"), std::string::npos) << range;
    EXPECT_NE(result.err.find(message), std::string::npos) << range;
  }
  // Writes to this device fail as on a full disk, and the status has to show it. Not every
  // platform has it.
  if (std::filesystem::exists("/dev/full")) {
    EXPECT_NE(run("seqdbfetch -d p -D 1 -o /dev/full").status, 0);
  }
}

TEST_F(Seqdbfetch, PrintsTheOtherStrand) {
  write_volume("m", false, {{{{"kx|1", "x"}}, "\x1b\x06\xc1", number(1) + number(15u << 28 | 4)}});
  write("m.nnd", number(1) + number(0));
  ISAMObject* object = ISAMObjectNew(kNumericIsam, "m.nnd", "m.nni");
  ISAMMakeIndex(object, 0, 0);
  ISAMObjectFree(object);
  // ACGTNACGT is its own reverse complement, so this alone can't show that the strand was turned.
  // The range below can: letters 1 to 5 are ACGTN, which turned give NACGT. The range is thus
  // taken on the stored strand first.
  EXPECT_EQ(run("seqdbfetch -d m -p F -s 1 -S 2").out, ">kx|1 x\nACGTNACGT\n");
  EXPECT_EQ(run("seqdbfetch -d m -p F -s 1 -S 2 -L 1,5").out, ">kx|1:1-5 x\nNACGT\n");
}

TEST_F(Seqdbfetch, PrintsOrganismsAndFacts) {
  write("taxdb.btd", "Homo sapiens\thuman\tprimates\tE");
  write("taxdb.bti", number(34617) + number(1) + std::string(16, '\0') + number(9606) + number(0));
  EXPECT_EQ(run("seqdbfetch -d p -s 7 -T T").out,
            "ZORV sequence id: kx|7|vq|AB000001.1|\nZORV taxonomy id: 9606\nCommon name: human\n"
            "Scientific name: Homo sapiens\n\n");
  // The sequences have 6 + 3 + 3 = 12 letters, yet 300 and 100 are expected: the program reports
  // the figures that the volume states and doesn't count. With -I, the sequence named by -s isn't
  // printed.
  const std::string facts = run("seqdbfetch -d p -I -s 7").out;
  EXPECT_EQ(
      facts,
      "Database: title \n           3 sequences; 300 total letters\n\nFile name:\np\n   Date: "
      "Jan 1, 2026    Version: 4    Longest sequence: 100 res\n\n");
}

}  // namespace
}  // namespace quorl
