/*
 * Builds databases with seqdbmake from FASTA and ASN.1 text, then reads them back with seqdbfetch
 * or looks at the alias files, messages and exit statuses. The tests share one pattern: write
 * inputs into the working directory, run the program, and check both what it made and what it left
 * behind. Failure matters as much as success here, since a failed run may neither leave a new
 * database nor harm the one that had the name before.
 */
#include <algorithm>
#include <tuple>

#include "tests/programs/run_program.h"

namespace quorl {
namespace {

class Seqdbmake : public ProgramTest {
 protected:
  // Line length 0 keeps each sequence on one line, so tests can search for it in one piece. Only
  // standard output is returned: a fetch that fails shows up as missing text, not as a status.
  static std::string fetched(const std::string& options) {
    return run("seqdbfetch -l 0 " + options).out;
  }
  // Databases that could be opened.
  static int count_databases() {
    // Looks at this directory alone, not below it. A volume counts by its index file and an alias
    // by itself, so a database of several volumes with an alias counts more than once.
    const auto files = std::filesystem::directory_iterator(".");
    return int(std::count_if(begin(files), end(files), [](const auto& file) {
      const std::string ending = file.path().extension().string();
      return ending == ".pin" || ending == ".nin" || ending == ".pal" || ending == ".nal";
    }));
  }
};

TEST_F(Seqdbmake, MakesADatabaseOfEachKind) {
  write("p.fa", ">a one\nMKV*LL\n>b\nmkuo\n");
  write("n.fa", ">c\nACGTNNRA\n");
  const Outcome made = run("seqdbmake -i p.fa -o T -t 'my title'");
  EXPECT_EQ(made.status, 0);
  // A successful run is silent on both streams; its report goes to the log file, which is checked
  // next.
  EXPECT_EQ(made.out + made.err, "");
  EXPECT_NE(read("seqdbmake.log").find("SUCCESS: formatted database p.fa\n"), std::string::npos);
  // The stop sign within a sequence is kept, small letters become capitals, and a sequence without
  // a title gets a stock one.
  EXPECT_EQ(fetched("-d p.fa -D 1"), ">lcl|a one\nMKV*LL\n>lcl|b unnamed protein product\nMKUO\n");
  EXPECT_NE(fetched("-d p.fa -I T").find("my title"), std::string::npos);

  EXPECT_EQ(run("seqdbmake -i n.fa -p F -n db -v 1").status, 0);
  EXPECT_NE(fetched("-d db -D 1").find("ACGTNNRA\n"), std::string::npos);
  EXPECT_EQ(run("cat p.fa | seqdbmake -i stdin -n piped").status, 0);
  EXPECT_NE(fetched("-d piped -D 1").find("MKV*LL\n"), std::string::npos);
}

TEST_F(Seqdbmake, ReadsAsn) {
  // Proteins and nucleotides are mixed and nested, and each run below picks out one kind. Sequence
  // d is put together from its literals: ACR, then a length of 3 without data, which reads NNN,
  // then hexadecimal 10, whose bits 00 01 are A and C. That gives the 8 letters ACRNNNAC.
  write("set.asn", R"(Bioseq-set ::= { seq-set {
    seq { id { local str "a" }, descr { title "first" },
          inst { repr raw, mol aa, length 3, seq-data iupacaa "MKV" } },
    set { seq-set {
      seq { id { kx 7 }, descr { title "second" },
            inst { repr raw, mol aa, length 2, seq-data zorveaa "MU" } },
      seq { id { local str "n" }, inst { repr raw, mol dna, length 5, seq-data iupacna "ACGTN" } },
      seq { id { local str "d" }, descr { title "joined" },
            inst { repr delta, mol dna, length 8, ext delta {
              literal { length 3, seq-data iupacna "ACR" }, literal { length 3 },
              literal { length 2, seq-data zorv2na '10'H } } } } } } } })");
  ASSERT_EQ(run("seqdbmake -i set.asn -a T -o T -n p").status, 0);
  EXPECT_EQ(fetched("-d p -D 1"), ">lcl|a first\nMKV\n>kx|7 second\nMU\n");
  EXPECT_EQ(run("seqdbmake -i set.asn -a T -p F -o T -n n").status, 0);
  EXPECT_EQ(fetched("-d n -p F -s d"), ">lcl|d joined\nACRNNNAC\n");
  EXPECT_EQ(fetched("-d n -p F -s n").substr(0, 6), ">lcl|n");

  write("one.asn", R"(Seq-entry ::= seq { id { local str "a" },
    inst { repr raw, mol aa, length 3, seq-data iupacaa "MKV" } })");
  EXPECT_EQ(run("seqdbmake -i one.asn -a T -e T -n one").status, 0);
  EXPECT_NE(fetched("-d one -D 1").find(" a unnamed protein product\nMKV\n"), std::string::npos);
  // The cut comes after the first sequence is complete, so the program has already read something
  // usable when the text breaks off. Even so, no index file may remain.
  write("cut.asn", read("set.asn").substr(0, 300));
  EXPECT_NE(run("seqdbmake -i cut.asn -a T -n cut").status, 0);
  EXPECT_FALSE(std::filesystem::exists("cut.pin"));
}

TEST_F(Seqdbmake, LosesNoSequenceOfARecordUnnoticed) {
  const auto sequence = [](const std::string& id, const std::string& data) {
    return "seq { id { local str \"" + id + "\" } , inst { " + data + " } }";
  };
  // Eight letters are to come from y and four from the literal, which makes the stated length of
  // 12.
  const auto delta = [&](const std::string& location) {
    return sequence("x", "repr delta , mol dna , length 12 , ext delta { loc " + location +
                             " , literal { length 4 , seq-data iupacna \"ACGT\" } }");
  };
  const std::string whole = delta("whole local str \"y\"");
  const std::string part = delta("int { from 0 , to 7 , id local str \"y\" }");
  const std::string letters = "seq-data iupacna \"GGGGCCCC\"";
  // Each record stands alone, so a reference to y leads nowhere. The others state a length of 9 or
  // 7 for 8 letters, have no data, or have an extension that is absent or doesn't fit their kind.
  // Leaving out the sequence quietly would be wrong: the run must fail, name lcl|x and make no
  // database.
  for (const std::string& broken :
       {whole, part, sequence("x", "repr raw , mol dna , length 9 , " + letters),
        sequence("x", "repr raw , mol dna , length 7 , " + letters),
        sequence("x", "repr raw , mol dna , length 8"),
        sequence("x", "repr seg , mol dna , length 8"),
        sequence("x", "repr seg , mol dna , length 8 , ext delta { literal { length 8 } }"),
        sequence("x", "repr ref , mol dna , length 8 , ext delta { literal { length 8 } }")}) {
    write("one.asn", "Seq-entry ::= " + broken);
    const Outcome outcome = run("seqdbmake -i one.asn -a T -e T -p F -n one");
    EXPECT_EQ(outcome.status, 1) << broken;
    EXPECT_NE(outcome.err.find("lcl|x"), std::string::npos) << outcome.err;
    EXPECT_EQ(count_databases(), 0) << broken;
  }
  // Other members of a set are found, before and behind.
  const std::string y = sequence("y", "repr raw , mol dna , length 8 , " + letters);
  // The first record refers to y before it is read and the last one after, so references must be
  // resolved over the whole set.
  write("set.asn", "Bioseq-set ::= { seq-set { " + whole + " , " + y + " , " + part + " } }");
  ASSERT_EQ(run("seqdbmake -i set.asn -a T -p F -n set").status, 0);
  const std::string fasta = fetched("-d set -D 1");
  // The inner search finds the first joined sequence and the outer one starts just behind its
  // beginning, so the test passes only if both records came out as y's letters and ACGT.
  EXPECT_NE(fasta.find("GGGGCCCCACGT\n", fasta.find("GGGGCCCCACGT\n") + 1), std::string::npos);
  const std::string z =
      sequence("z", "repr seg , mol dna , length 8 , ext seg { whole local str \"y\" }");
  // Here x refers to z, which is itself made of y in the enclosing set. The reference has to be
  // followed through two steps and across the nesting.
  write("set.asn", "Bioseq-set ::= { seq-set { " + y + " , set { seq-set { " + z + " , " +
                       delta("whole local str \"z\"") + " } } } }");
  ASSERT_EQ(run("seqdbmake -i set.asn -a T -p F -n indirect").status, 0);
  EXPECT_NE(fetched("-d indirect -D 1").find("GGGGCCCCACGT\n"), std::string::npos);
  // A segmented sequence is there as its segments.
  write("segments.asn",
        "Seq-entry ::= set { class segset , seq-set { " +
            sequence("x", "repr seg , mol dna , length 8 , ext seg { whole local str \"y\" }") +
            " , set { class parts , seq-set { " + y + " } } } }");
  ASSERT_EQ(run("seqdbmake -i segments.asn -a T -e T -p F -o T -n segments").status, 0);
  EXPECT_EQ(fetched("-d segments -D 1"), ">lcl|y No definition line found\nGGGGCCCC\n");
}

TEST_F(Seqdbmake, RefusesResiduesThatAreNoAminoAcids) {
  // 1B and 1C are neighbours, 27 and 28, so the pair fixes the border: 27 is the last code that is
  // accepted, and the next one fails the run.
  for (const auto& [residue, status] : {std::pair("1B", 0), std::pair("1C", 1)}) {
    write("one.asn", std::string("Seq-entry ::= seq { id { local str \"a\" } , inst { repr raw , "
                                 "mol aa , length 2 , seq-data zorvstdaa '01") +
                         residue + "'H } }");
    EXPECT_EQ(run("seqdbmake -i one.asn -a T -e T -n one").status, status) << residue;
  }
}

TEST_F(Seqdbmake, ReportsNamesThatOccurTwiceWhenAsked) {
  write("once.fa", ">lcl|a\nMA\n>lcl|b\nMAA\n");
  write("twice.fa", ">lcl|a\nMA\n>lcl|b\nMAA\n>lcl|a\nMAAA\n");
  // Status 0 is demanded each time: a local name that occurs twice is at most reported, unlike a
  // kx number that occurs twice, which fails an indexed build in a later test.
  const auto messages = [](const std::string& options) {
    const Outcome outcome = run("seqdbmake -o T " + options);
    EXPECT_EQ(outcome.status, 0) << options;
    return outcome.err;
  };
  EXPECT_EQ(messages("-i twice.fa"), "");
  EXPECT_EQ(messages("-i once.fa -V T"), "");
  EXPECT_NE(messages("-i twice.fa -V T").find("Non-unique or not-sorted string IDs found"),
            std::string::npos);
}

TEST_F(Seqdbmake, NamesEachOfSeveralInputs) {
  std::filesystem::create_directory("in");
  write("in/a.fa", ">a1\nMA\n>a2\nMAA\n>a3\nMAAA\n");
  write("b.fa", ">b1\nMC\n>b2\nMCC\n");
  // Several inputs need a name for the whole, and it may not be that of an input, since each input
  // becomes a database under its own name. The third try spells b.fa by a detour, so comparing the
  // text of the names wouldn't be enough.
  EXPECT_EQ(run("seqdbmake -i 'in/a.fa b.fa' -o T").status, 1);
  EXPECT_EQ(run("seqdbmake -i 'in/a.fa b.fa' -n b.fa").status, 1);
  EXPECT_EQ(run("seqdbmake -i 'in/a.fa b.fa' -n in/../b.fa").status, 1);
  ASSERT_EQ(run("seqdbmake -i 'in/a.fa b.fa' -n all -o T").status, 0);
  EXPECT_EQ(fetched("-d in/a.fa -D 1"),
            ">lcl|a1 unnamed protein product\nMA\n>lcl|a2 unnamed protein product\nMAA\n"
            ">lcl|a3 unnamed protein product\nMAAA\n");
  EXPECT_EQ(fetched("-d b.fa -D 1"),
            ">lcl|b1 unnamed protein product\nMC\n>lcl|b2 unnamed protein product\nMCC\n");
  // Sequences are counted from 1 through all inputs: a.fa has 1 to 3, so b.fa has 4 and 5. Its
  // length is that of MC and MCC, 2 + 3 = 5.
  EXPECT_NE(read("b.fa.pal").find("FIRST_OID 4\n#\nLAST_OID 5\n#\nNSEQ 2\nLENGTH 5\n"),
            std::string::npos);
  // A database of its own takes the place of that.
  write("b.fa", ">b3\nMCCC\n");
  ASSERT_EQ(run("seqdbmake -i b.fa -o T").status, 0);
  EXPECT_EQ(fetched("-d b.fa -D 1"), ">lcl|b3 unnamed protein product\nMCCC\n");
}

TEST_F(Seqdbmake, GivesEachInputItsOwnSize) {
  // Doubling four letters until there are at least 100,000 ends at 131,072. Three such sequences
  // make the 393,216 letters expected of a.fa, too many for one volume under -v 1.
  std::string letters = "MKVL", a, b;
  while (letters.size() < 100'000) letters += letters;
  for (int i = 0; i < 3; ++i) a += ">a\n" + letters + "\n";
  b = ">b\n" + letters + "\n";
  write("a.fa", a);
  write("b.fa", b);
  // Volumes of 250,000 letters: a.fa lies in two.
  ASSERT_EQ(run("seqdbmake -i 'a.fa b.fa' -n all -v 1").status, 0);
  EXPECT_TRUE(std::filesystem::exists("all.01.pin"));
  EXPECT_NE(fetched("-d a.fa -I T").find(" 3 sequences; 393,216 total letters"), std::string::npos);
  EXPECT_NE(fetched("-d b.fa -I T").find(" 1 sequences; 131,072 total letters"), std::string::npos);

  // Nothing is left of the volumes that an input had, nor of one that is empty by now.
  write("b.fa", "");
  ASSERT_EQ(run("seqdbmake -i 'a.fa b.fa' -n all").status, 0);
  EXPECT_NE(fetched("-d a.fa -I T").find(" 3 sequences; 393,216 total letters"), std::string::npos);
  // Without a match the shell hands *.pnew to ls as it stands, and ls complains on standard error
  // only. The output thus shows that the aliases all.pal and b.fa.pal are gone and that no working
  // directory is left.
  EXPECT_EQ(run("ls -d *.pal *.pnew").out, "a.fa.pal\n");
}

TEST_F(Seqdbmake, TellsOfInputsThatCanNotHaveTheirName) {
  std::string letters = "MKVL";
  while (letters.size() < 100'000) letters += letters;
  write("a.fa", ">a1\n" + letters + "\n>a2\n" + letters + "\n");
  write("b.fa", ">b\nMC\n");
  write("all.00", ">c\nMCC\n");
  // One volume is enough here, so nothing else is called all.00 and the input of that name can
  // have its alias. With -v 1 below, the database is split and its first volume needs the name.
  ASSERT_EQ(run("seqdbmake -i 'b.fa all.00' -n all").status, 0);

  // The first volume has that name now. The other inputs have theirs, in their new places.
  const Outcome made = run("seqdbmake -i 'all.00 a.fa b.fa' -n all -v 1");
  // The status tells of the one alias that failed, but the database is complete with c, a1, a2 and
  // b. The alias of b.fa must be renewed as well, since b has moved from first place to last.
  EXPECT_EQ(made.status, 1);
  EXPECT_NE(made.err.find("Could not write the alias file all.00: "), std::string::npos);
  EXPECT_NE(fetched("-d all -I T").find(" 4 sequences"), std::string::npos);
  EXPECT_NE(fetched("-d a.fa -I T").find(" 2 sequences; 262,144 total"), std::string::npos);
  EXPECT_NE(fetched("-d b.fa -D 1").find(" b\nMC\n"), std::string::npos);
}

TEST_F(Seqdbmake, TakesAnInputWithABlankInItsName) {
  write("my prot.fa", ">a\nMKV\n");
  write("b.fa", ">b\nMC\n");
  // A file name with a blank works bare when it is the only input. In a list it needs double
  // quotes within the option, as blanks separate the names there; seqdbfetch is given the same
  // quotes for -d below.
  ASSERT_EQ(run("seqdbmake -i 'my prot.fa' && seqdbmake -i '\"my prot.fa\" b.fa' -n x").status, 0);
  for (const char* name : {"'\"my prot.fa\"'", "x"}) {
    EXPECT_NE(fetched(std::string("-D 1 -d ") + name).find(" a\nMKV\n"), std::string::npos) << name;
  }
}

TEST_F(Seqdbmake, NamesInputsThatAreLinks) {
  write("x", ">x\nMKV\n");
  write("b.fa", ">b\nMC\n");
  std::filesystem::create_symlink("x", "link");
  // The link leads to x, which is also the name of the new database. Inputs go by the name they
  // are given, so this is no clash and the alias is called link.
  ASSERT_EQ(run("seqdbmake -i 'b.fa link' -n x").status, 0);
  EXPECT_NE(fetched("-d link -D 1").find(" x\nMKV\n"), std::string::npos);
}

TEST_F(Seqdbmake, ReportsRemovedCharacters) {
  write("a.fa", ">a\nMKV\n>b\nMKV\n");
  write("b.fa", ">c\nM--K\n");
  const std::string removed = "2 illegal characters were removed:\n2 -s";
  // The number counts through all inputs: c is the first sequence of b.fa but the third of the
  // run. Without -o T the message has lcl|3_x in place of the sequence's own name.
  EXPECT_NE(
      run("seqdbmake -i 'a.fa b.fa' -n x -o T").err.find("Sequence number 3 (lcl|c), " + removed),
      std::string::npos);
  EXPECT_NE(
      run("seqdbmake -i 'a.fa b.fa' -n x").err.find("Sequence number 3 (lcl|3_x), " + removed),
      std::string::npos);
}

TEST_F(Seqdbmake, WarnsOfFilesOfTheOtherMolecule) {
  const std::string bases = "ACGTTGCANNRTACGGATTACAGATTACACCGTTAACGGTGTGACATGCAACGT";
  const std::string protein = "MKWVTFISLLFLFSSAYSRGVFRRDAHKSEVAHRFKDLGEENFKALVLIAFAQYLQQ";
  const std::string gaps(200, '-');
  // The second case shows that 200 gaps don't make bases look like a protein. GGAGAGNGT could be
  // either, and being so short it gives no warning.
  const std::tuple<std::string, const char*, const char*> cases[] = {
      {bases, "", "a.fa seems to hold nucleotides, but was read as proteins\n"},
      {bases + gaps, " -p F", ""},
      {"GGAGAGNGT", "", ""},
      {protein, "", ""},
      {protein, " -p F", "a.fa seems to hold proteins, but was read as nucleotides\n"}};
  for (const auto& [letters, options, warning] : cases) {
    write("a.fa", ">a\n" + letters + "\n");
    const Outcome outcome = run(std::string("seqdbmake -i a.fa") + options);
    EXPECT_EQ(outcome.status, 0);
    // Other messages, as on removed gaps, may come first. From the warning on, the text must match
    // to its end, so nothing may follow it.
    const size_t at = outcome.err.find("a.fa seems");
    EXPECT_EQ(at == std::string::npos ? "" : outcome.err.substr(at), warning) << letters;
  }
}

TEST_F(Seqdbmake, TellsWhatItDropsOfAName) {
  // Only the first title loses something, f1. An empty end after the last bar is no loss, and the
  // third title has two identifiers of known kinds, so the messages must be this one warning and
  // nothing else.
  write("a.fa", ">sp|P12345|ABC_HUMAN|f1\nMKV\n>sp|P12345|ABC_HUMAN|\nMK\n>kx|5|lcl|a\nMK\n");
  const Outcome outcome = run("seqdbmake -i a.fa -o T");
  EXPECT_EQ(outcome.status, 0);
  EXPECT_EQ(outcome.err,
            "[seqdbmake] WARNING: \"sp|P12345|ABC_HUMAN|f1\" ends with an unknown kind of "
            "identifier: the sequence is named sp|P12345|ABC_HUMAN\n");
}

TEST_F(Seqdbmake, TellsOfManyNewNamesOnce) {
  std::string sequences;
  for (int i = 0; i < 100; ++i) sequences += ">gene" + std::to_string(i) + "|contig\nMKWVTF\n";
  write("renamed.fa", sequences);
  const Outcome outcome = run("seqdbmake -i renamed.fa -o T");
  // A hundred sequences are renamed, but there are only 21 lines: 20 warnings and the closing note
  // that further ones aren't told.
  EXPECT_EQ(std::ranges::count(outcome.err, '\n'), 21) << outcome.err;
  EXPECT_NE(outcome.err.find("Further sequences that are renamed aren't told"), std::string::npos);
}

TEST_F(Seqdbmake, ListsPartsOfADatabase) {
  write("x.fa", ">kx|5 five\nMKV\n>kx|7 seven\nMK\n>kx|9 nine\nMKVL\n");
  ASSERT_EQ(run("seqdbmake -i x.fa -o T -n db").status, 0);
  // The list is unsorted, names 5 twice and has 100, which isn't in the database. Only 5 and 9
  // count, once each, hence 2 sequences and 3 + 4 = 7 letters below.
  write("some.kx", "9\n5\n5\n100\n");
  ASSERT_EQ(run("seqdbmake -i db -F some.kx -L part").status, 0);
  const std::string alias = read("part.pal");
  EXPECT_NE(alias.find("DBLIST db\n#\nKXLIST some.kx\n"), std::string::npos) << alias;
  EXPECT_NE(alias.find("NSEQ 2\nLENGTH 7\n"), std::string::npos) << alias;
  EXPECT_FALSE(std::filesystem::exists("part.00.pal"));

  ASSERT_EQ(run("seqdbmake -F some.kx -B some.bin").status, 0);
  EXPECT_EQ(read("some.bin").size(), 4 * 6u);
  // The binary form of the list must do in place of the text.
  EXPECT_EQ(run("seqdbmake -i db -F some.bin -L part2").status, 0);

  write("none.kx", "1000\n");
  EXPECT_EQ(run("seqdbmake -i db -F none.kx -L empty").status, 1);
  // These are db itself and the aliases part and part2. The list without a match has made none,
  // and the refused commands below must leave the count as it is.
  EXPECT_EQ(count_databases(), 3);
  for (const char* options :
       {"-i db -F some.kx", "-i db -L x", "-i db -B x", "-i x.fa -v 16001",
        "-i db -F some.kx -L a -B b", "-i none -F some.kx -L x", "-i db -F some.kx -L db"}) {
    EXPECT_EQ(run(std::string("seqdbmake ") + options).status, 1) << options;
  }
  EXPECT_EQ(count_databases(), 3);
}

TEST_F(Seqdbmake, FailsWithoutLeavingADatabase) {
  write("good.fa", ">a\nMKV\n");
  ASSERT_EQ(run("seqdbmake -i good.fa -n db").status, 0);
  write("empty.fa", ">a\nMKV\n>b\n>c\nMK\n");
  write("broken.fa", ">a\nMKV\n{\n>b\nMK\n");
  write("twice.fa", ">kx|7 a\nMKV\n>kx|7 b\nMK\n");
  write("set.asn", "Bioseq-set ::= {\n  seq-set {\n");
  std::string many;
  // The same text is saved twice, with 2,001 sequences as some.fa and with all 40,000 as many.fa.
  // Under the same limit on file size the two fail with different statuses.
  for (int i = 0; i < 40000; ++i) {
    many += ">name_" + std::to_string(i) + " a title\nMKV\n";
    if (i == 2000) write("some.fa", many);
  }
  write("many.fa", many);
  // A process that exceeds its file size limit is normally killed by XFSZ. With the signal
  // ignored, which programs started from the shell inherit, the write fails instead and the
  // program must handle it. In the last case 1,200 zeros become as many "./", a path of over 2,400
  // characters that goes into an alias; the log is sent to /dev/null so that it can't hit the
  // limit first.
  const std::pair<const char*, int> cases[] = {
      {"seqdbmake -i missing.fa -n db", 3},  // and keeps the database that is there
      {"seqdbmake -i missing.asn -a T -n db", 8},
      {"seqdbmake -i empty.fa -n x", 1},
      {"seqdbmake -i empty.fa -n db", 1},
      {"seqdbmake -i broken.fa -n db", 4},
      {"seqdbmake -i set.asn -n db", 4},
      {"seqdbmake -i twice.fa -o T -n db", 9},
      {"seqdbmake -i good.fa -n no/such/directory", 2},
      {"seqdbmake -i good.fa -n 'no \"spelling\"'", 1},
      {"seqdbmake", 2},
      // A file that can't grow is like a full disk.
      {"trap '' XFSZ; ulimit -f 100; seqdbmake -i some.fa -o T -n db", 9},
      {"trap '' XFSZ; ulimit -f 100; seqdbmake -i many.fa -o T -n db", 1},
      // Only the alias file of the input with the long name is too large.
      {"trap '' XFSZ; ulimit -f 1; "
       "seqdbmake -i \"good.fa $(printf '%01200d' 0 | sed 's|0|./|g')other.fa\" -n db -l /dev/null",
       9},
  };
  write("other.fa", ">b\nMK\n");
  for (const auto& [line, status] : cases) {
    const Outcome outcome = run(line);
    EXPECT_EQ(outcome.status, status) << line;
    EXPECT_NE(outcome.err, "") << line;
    // The one database is db from the start of the test. Its letters are read after the loop,
    // since a count alone wouldn't show that it still works.
    EXPECT_EQ(count_databases(), 1) << line;
  }
  EXPECT_NE(fetched("-d db -D 1").find("MKV"), std::string::npos);
}

}  // namespace
}  // namespace quorl
