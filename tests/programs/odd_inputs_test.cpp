// What careless users and damaged disks hand to the programs: the right answer, or a message and a
// failure.
#include <algorithm>
#include <filesystem>
#include <random>
#include <string_view>
#include <vector>

#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

// Each test starts with thirty proteins and a gene for each of them, formatted as the databases p
// and n. The same FASTA files serve as queries, so each query has a subject that is known to match
// it.
class OddInputs : public ProgramTest {
 protected:
  OddInputs() {
    for (int i = 0; i < 30; ++i) {
      const std::string name = std::to_string(i);
      // Lengths run from 100 to 390 residues; proteins_[5], for one, has 150.
      proteins_.push_back(random_.protein(100 + 10 * i));
      write("p.fa", read("p.fa") + ">p" + name + " protein\n" + proteins_[i] + "\n");
      // The gene begins after 50 + 6 = 56 bases, that is at base 57, which puts it in reading
      // frame 3. NNNNNR makes sure that the database holds ambiguous bases.
      write("n.fa", read("n.fa") + ">n" + name + " gene\n" + random_.dna(50) + "NNNNNR" +
                        testing::coding_dna(proteins_[i]) + "\n");
    }
    EXPECT_EQ(run("seqdbmake -i p.fa -o T -n p").status, 0);
    EXPECT_EQ(run("seqdbmake -i n.fa -o T -n n -p F").status, 0);
  }
  std::vector<std::string> proteins_;

 private:
  testing::RandomSequences random_;
};

TEST_F(OddInputs, QueriesMayBeWrittenInManyWays) {
  const std::string& letters = proteins_[5];
  std::string lower = letters, numbered;
  for (char& letter : lower) letter = char(tolower(letter));
  for (size_t at = 0; at < letters.size(); at += 10) {
    // Writes numbered blocks of ten letters. A line ends after the blocks at 0, 30, 60 and so on;
    // the last block begins at 140, so the text ends without a line break.
    numbered += " " + std::to_string(at + 1) + " " + letters.substr(at, 10) + (at % 30 ? "" : "\n");
  }
  // The forms differ in title, line ends, case, blank lines and in signs that are no residues, but
  // the letters that are searched must be the same for all.
  for (const std::string& text : {
           ">q\n" + letters,
           ">q a title\r\n" + letters.substr(0, 40) + "\r\n" + letters.substr(40) + "\r\n",
           letters + "\n",
           "\n\n> \n" + lower + "*\n",
           "# a comment\n>q\n" + numbered,
           ">" + std::string(100000, 'q') + "\n" + letters + "\n\n\n",
       }) {
    write("q.fa", text);
    const Outcome outcome = run("qmain -p quorlp -d p -i q.fa -F F -e 1e-20");
    EXPECT_EQ(outcome.status, 0) << text.substr(0, 50);
    const std::vector<ReportedHit> hits = read_hits(outcome.out);
    ASSERT_EQ(hits.size(), 1u) << text.substr(0, 50);
    EXPECT_EQ(hits[0].query_letters, letters);
    EXPECT_EQ(hits[0].subject_letters, letters);
  }
}

TEST_F(OddInputs, SmallestInputsAreSearched) {
  write("one.fa", ">one\nM\n");
  write("base.fa", ">base\nA\n");
  write("none.fa", "");
  // Without -n the database takes the name of its input, which is why one.fa and base.fa are given
  // to -d below.
  ASSERT_EQ(run("seqdbmake -i one.fa").status, 0);
  ASSERT_EQ(run("seqdbmake -i base.fa -p F").status, 0);
  for (const char* line : {"-p quorlp -d one.fa -i p.fa", "-p quorlp -d p -i one.fa -F F",
                           "-p quorln -d base.fa -i n.fa", "-p quorln -d n -i base.fa",
                           "-p quorlx -d one.fa -i n.fa", "-p tquorln -d base.fa -i p.fa",
                           "-p tquorlx -d base.fa -i n.fa", "-p quorlp -d p -i none.fa"}) {
    const Outcome outcome = run(std::string("qmain -m 8 ") + line);
    EXPECT_EQ(outcome.status, 0) << line << "\n" << outcome.err;
    EXPECT_EQ(outcome.out, "") << line;
  }
}

TEST_F(OddInputs, WhatCantBeDoneIsTold) {
  write("broken.fa", ">a\nMKV\n{ \"not\": \"FASTA\" }\n>b\nMKV\n");
  write("text.asn", "Seq-entry ::= set {");
  write("zero.fa", ">kx|0|vq|Z1.1|\n" + proteins_[5] + "\n");  // numbers begin with 1
  write("reads.fq", "@a\nACGTACGT\n+\nCCCCAAAA\n");
  write("packed.gz", "\x1f\x8b\x08");
  write("motif", "PA  A-C-D\n");
  write("malformed", "PA  [A1]-C-D\n");
  // -d takes a list of names parted by spaces, so a name that has a space itself needs quotes
  // within the quotes of the shell. Two cases below expect the programs to say so.
  ASSERT_EQ(run("seqdbmake -i p.fa -n 'my db'").status, 0);
  // A directory with something in it can't give way to a file, so writing the database taken must
  // fail.
  std::filesystem::create_directories("taken.phr/full");
  std::filesystem::create_directory("old.ppi");  // no new file takes its place
  // Commands that must fail, each with a part of the message that tells why. Where -d lists two
  // databases, one good name doesn't make up for a missing one.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"qmain -p quorlp -d p -i missing.fa", "missing.fa"},
      {"qmain -p quorlp -d p -i .", "not in FASTA format"},
      {"qmain -p quorlp -d p -i zero.fa -J T -V T", "ignoring Bioseq kx|0"},
      {"qmain -p quorlp -d p -i broken.fa", "not in FASTA format"},
      {"qgreedy -d n -i reads.fq", "not in FASTA format"},
      {"qmain -p filter -i packed.gz", "packed.gz is not in FASTA format"},
      {"motifseed -i packed.gz -k motif", "packed.gz is not in FASTA format"},
      {"qmain -p quorlp -d missing -i p.fa", "Unable to open missing"},
      {"qmain -p quorlp -d 'p missing' -i p.fa", "WARNING: Unable to open missing\n"},
      {"qprofile -d 'missing p' -i p.fa", "WARNING: Unable to open missing\n"},
      {"qgreedy -d 'n p' -i n.fa", "p holds proteins, but this search needs nucleotides"},
      {"qmain -p quorlp -d n -i p.fa", "n holds nucleotides, but this search needs proteins"},
      {"qgreedy -d p -i n.fa", "p holds proteins, but this search needs nucleotides"},
      {"qprofile -d 'my db' -i p.fa", "write '\"my db\"'"},
      {"qmain -p quorlp -d p.fa -i p.fa", "p.fa is a file, but no database"},
      {"qdomain -d p -i p.fa", "p holds sequences, but no domains"},
      {"motifseed -p patseedp -d p -i p.fa -k malformed", "Left out: [A1]-C-D"},
      {"qprofile -p patseedp -d p -i p.fa -k malformed", "Left out: [A1]-C-D"},
      {"qprofile -d p -i p.fa -S 900", "Sequence number 1 has no letters in the range"},
      {"qmain -p quorly -d p -i p.fa", "quorly"},
      {"qmain -p quorlx -d p -i n.fa -Q 99", "no genetic code 99"},
      {"qmain -p tquorln -d n -i p.fa -D 99", "no genetic code 99"},
      {"qmain -p quorlp -d p -i p.fa -M NONE", "NONE is not a supported matrix"},
      {"qmain -p quorlp -d p -i p.fa -o no/such/file", "no/such/file"},
      {"qmain -p quorlp -d p -i p.fa -m 8 -O no/such/file", "no/such/file"},
      {"qmain -p quorlp -d p -i p.fa -m 8 -o /dev/full", "write"},
      {"qmain -p quorlp -d p -i p.fa -m 7 -o /dev/full", "written"},
      {"qmain -p quorlp -d p -i p.fa -m 11 -o /dev/full", "written"},
      {"qmain -p quorlp -d p -i p.fa > /dev/full", "write"},
      {"seqdbmake -i text.asn -a T", "text.asn"},
      {"seqdbmake -i packed.gz", "packed.gz is not in FASTA format"},
      {"seqdbmake -n db", "-i names no file"},
      {"seqdbmake -i p.fa -n no/such/db", "no/such/db"},
      {"seqdbmake -i p.fa -n taken", "Could not write taken.phr: Is a directory"},
      {"seqdbmake -i p.fa -n old", "Could not write old.ppi: Is a directory"},
      {"seqdbfetch -d p -s missing", "missing"},
      {"seqdbfetch -d 'my db' -D 1", "write '\"my db\"'"},
      {"seqdbfetch -d p.fa -D 1", "p.fa is a file, but no database"},
      {"seqdbfetch -d n -p T -D 1", "n holds nucleotides"},
      {"seqdbfetch -d p -D 1 > /dev/full", "write"},
  };
  for (const auto& [line, message] : cases) {
    const Outcome outcome = run(line);
    EXPECT_GT(outcome.status, 0) << line;
    EXPECT_NE(outcome.err.find(message), std::string::npos) << line << "\n" << outcome.err;
  }
}

TEST_F(OddInputs, WhatCanBeDoneButWasHardlyMeantIsTold) {
  write("none.fa", "");
  // Without a PA line this is no pattern, and without an HI line it names no place either, so it
  // serves as an empty pattern file and as an empty hit file.
  write("no_pattern", "A-C-D\n");
  write("names", "M1.1\nM2.1\n");
  write("page", "<html>The file that you look for has been moved to another place</html>\n");
  const std::string no_title = " begins without a title (\">\")";
  const std::string molecule = " seems to hold nucleotides, but was read as proteins\n";
  // These commands succeed because the input can be read somehow: A, C, G, T, N and R, for
  // instance, are codes of amino acids as well. Just the warning tells the user of a likely
  // mistake.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"qmain -p quorlp -d p -i n.fa -F F", "The query file" + molecule},
      {"qprofile -d p -i n.fa -F F", "n.fa" + molecule},
      {"qpair -p quorlp -i p.fa -j n.fa", "n.fa" + molecule},
      {"motifseed -p patseedp -d p -i n.fa -k no_pattern", "n.fa" + molecule},
      {"motifseed -p patseedp -d p -i p.fa -k no_pattern", "The pattern file holds no pattern"},
      {"motifseed -p seedp -d p -i p.fa -k no_pattern", "The hit file tells no place"},
      {"motifseed -p patseedp -d p -i none.fa -k no_pattern", "No query in none.fa"},
      {"seqdbmake -i none.fa", "none.fa holds no sequences"},
      {"seqdbmake -i page", "page" + no_title},
      {"qmain -p quorlp -d p -i page", "The input" + no_title},
      {"qprofile -d p -i page", "The input" + no_title},
      {"seqdbmake -i none.fa -a T", "none.fa holds no sequences of proteins"},
      {"qmain -p quorlp -d p -i p.fa -l names", "names holds no numbers"},
  };
  for (const auto& [line, message] : cases) {
    const Outcome outcome = run(line);
    EXPECT_EQ(outcome.status, 0) << line << "\n" << outcome.err;
    EXPECT_NE(outcome.err.find(message), std::string::npos) << line << "\n" << outcome.err;
  }
}

TEST_F(OddInputs, WhatConcernsAllQueriesIsToldOnce) {
  // p.fa holds thirty queries, so a message given for each query would show up thirty times.
  // Numbers are read up to the comma: 5,000,000 becomes 5, and 0,001 becomes 0, which means the
  // default.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"qmain -p quorlp -d p -i p.fa -z 5,000,000", "-z 5,000,000 is read as 5\n"},
      {"qmain -p quorlp -d p -i p.fa -e 0,001", "-e 0 stands for the default, 10.0\n"},
      {"qprofile -d p -i p.fa -j 2 -C x.chk", "-C x.chk keeps the last profile only"},
  };
  for (const auto& [line, message] : cases) {
    const Outcome outcome = run(line);
    EXPECT_EQ(outcome.status, 0) << line << "\n" << outcome.err;
    const size_t place = outcome.err.find(message);
    EXPECT_NE(place, std::string::npos) << line << "\n" << outcome.err;
    // If the message is missing, place + 1 wraps to 0 and this search finds nothing either, so the
    // check above is the one that fails.
    EXPECT_EQ(outcome.err.find(message, place + 1), std::string::npos) << line;
  }
}

TEST_F(OddInputs, ProteinsThatAreReadAsNucleotidesAreToldOnceButASingleOneIsNamed) {
  const std::string warning = " seems to hold proteins, but was read as nucleotides\n";
  // One protein comes first, followed by thirty real genes, so the warning can name sequence 1
  // instead of speaking of the whole file.
  write("one.fa", ">odd\n" + proteins_[9] + "\n" + read("n.fa"));
  for (const std::string search :
       {"qmain -p quorln -d n", "qmain -p quorln -d n -V T", "qmain -p quorln -d n -V T -L 1,90",
        "qmain -p quorln -d n -V T -B 5", "qmain -p quorln -d n -n T -V T", "qmain -p quorlx -d p",
        "qmain -p quorlx -d p -V T -a 2", "qgreedy -d n", "qgreedy -d n -V T", "seqdbmake -p F",
        "qcluster -p F"}) {
    const Outcome all = run(search + " -i p.fa");
    EXPECT_NE(all.err.find(warning), std::string::npos) << search;
    const bool has_rest = search.ends_with("-B 5");  // of the queries, which is told
    EXPECT_EQ(std::ranges::count(all.err, '\n'), has_rest ? 2 : 1) << search << "\n" << all.err;

    const Outcome one = run(search + " -i one.fa");
    EXPECT_EQ(one.status, 0) << search;
    EXPECT_NE(one.err.find("Sequence number 1"), std::string::npos) << search << "\n" << one.err;
    EXPECT_EQ(one.err.find(warning), std::string::npos) << search;
  }
  // W, S, K and M also stand for ambiguous bases and E for none, so this sequence can't be
  // translated to anything useful. It must not add a second line to the warning.
  write("p.fa",
        read("p.fa") + ">q\nWSKMEWSKMEWSKMEWSKMEWSKMEWSKMEWSKMEWSKME\n");  // no codon is left
  const Outcome bare = run("qmain -p quorlx -d p -i p.fa -V T");
  EXPECT_EQ(std::ranges::count(bare.err, '\n'), 1) << bare.err;
}

TEST_F(OddInputs, NoProgramTakesPartOfADatabaseForTheWhole) {
  // The list names p, which exists, and lost, which doesn't. The programs must fail instead of
  // going on with p alone, since a report from half a database looks like a complete one.
  write("proteins.pal", "DBLIST p lost\n");
  write("genes.nal", "DBLIST n lost\n");
  write("pattern", "ID x\nPA A-C.\n");
  write("some.kx", "5\n");
  for (const std::string line :
       {"qmain -p quorlp -d proteins -i p.fa", "qmain -p quorlp -d 'p proteins' -i p.fa -m 8 -n T",
        "qmain -p quorlp -d proteins -i p.fa -V T", "qmain -p tquorln -d genes -i p.fa",
        "qprofile -d proteins -i p.fa", "motifseed -d proteins -i p.fa -k pattern -p patseedp",
        "qgreedy -d genes -i n.fa", "qdomain -d proteins -i p.fa", "qcluster -d proteins",
        "seqdbfetch -d proteins -D 1", "seqdbfetch -d proteins -s p3",
        "seqdbfetch -d proteins -I T", "seqdbmake -i proteins -F some.kx -L part"}) {
    const Outcome outcome = run(line);
    EXPECT_GT(outcome.status, 0) << line;
    // p3 is in the part that can be opened, so its name in the output would show that results were
    // given after all.
    EXPECT_EQ(outcome.out.find("p3"), std::string::npos) << line;
    EXPECT_NE(outcome.err.find("Unable to open lost"), std::string::npos) << line << outcome.err;
  }
}

TEST_F(OddInputs, QueriesWithoutUsableLettersFailAlone) {
  write("x.fa", ">x\nXXXXXXXXXXXXXXXXXXXXXXXXXXXXXX\n");
  // The unusable query goes first, so the thirty behind it show whether the program goes on after
  // it.
  ASSERT_EQ(run("cat x.fa p.fa >both.fa").status, 0);
  for (const char* search :
       {"qmain -p quorlp -d p", "qmain -p quorlp -d p -V T", "qprofile -d p -o report",
        "qpair -p quorlp -j p.fa", "qpair -p quorlp -j p.fa -V T"}) {
    const Outcome alone = run(std::string(search) + " -i x.fa");
    EXPECT_EQ(alone.status, 1) << search;
    EXPECT_NE(alone.err, "") << search;
    if (std::string_view(search).starts_with("qpair")) continue;  // reads one query only
    EXPECT_EQ(run(std::string(search) + " -i both.fa").status, 0) << search;
  }
}

TEST_F(OddInputs, ThresholdsBeyondAllWordsLeaveTheIdenticalOnes) {
  for (const std::string search :
       {"qmain -p quorlp -d p -i p.fa -m 8 -f ", "qmain -p quorlp -d p -i p.fa -m 8 -W 6 -f "}) {
    const Outcome high = run(search + "1000");
    // No word reaches 1000 points, yet each of the thirty proteins must still find itself, which
    // takes at least thirty lines.
    EXPECT_GE(std::ranges::count(high.out, '\n'), 30) << search;
    // 1e300 fits into no integer type, so it has to act like a very high threshold and not
    // overflow into a small one.
    EXPECT_EQ(run(search + "1e300").out, high.out) << search;
  }
}

TEST_F(OddInputs, HugeNumbersMeanTheSameAsLargeOnes) {
  write("q.fa", ">q\n" + proteins_[3] + "\n");
  write("motif", "PA  " + proteins_[3].substr(10, 5) + "\n");
  // Adding to 2147483647, the largest signed 32-bit integer, or doubling 1073741824 overflows.
  // 10000 is already beyond the thirty sequences and the longest gene of 56 + 3 * 390 = 1226
  // bases, so the huge values must give the same output.
  const std::pair<std::string, const char*> cases[] = {
      {"motifseed -p patseedp -d p -i q.fa -k motif -D ", "2147483647"},
      {"qmain -p quorln -d n -i n.fa -m 8 -W ", "1073741824"},
      {"qmain -p quorlp -d p -i q.fa -m 8 -V T -A ", "2147483647"},
      {"ulimit -t 10; qmain -p quorlx -d p -i n.fa -m 8 -V T -A ", "2147483647"},
      {"qmain -p quorln -d n -i n.fa -m 8 -V T -E ", "2147483647"},
      {"qmain -p quorlp -d p -i q.fa -m 8 -V T -b ", "2147483647"}};
  // Where ulimit -t 10 stands in front, the run ends after ten seconds of processor time, so work
  // that grows with the number fails instead of hanging.
  for (const auto& [search, huge] : cases) {
    const Outcome large = run(search + "10000"), outcome = run(search + huge);
    EXPECT_EQ(outcome.status, 0) << search << outcome.err;
    EXPECT_EQ(outcome.out, large.out) << search;
  }
}

TEST_F(OddInputs, QueriesThatAreNotSearchedAreTold) {
  // The blank line at the end must not count as a second query, or the notice would appear for
  // one.fa as well.
  write("one.fa", ">one\n" + proteins_[3] + "\n\n");
  write("two.fa", read("one.fa") + ">two\n" + proteins_[4] + "\n");
  write("pattern", "PA  " + proteins_[3].substr(10, 5) + "\n");
  for (const std::string search :
       {"motifseed -k pattern", "qprofile -d p -j 2 -Q matrix -o report"}) {
    const Outcome one = run(search + " -i one.fa"), two = run(search + " -i two.fa");
    EXPECT_EQ(two.out, one.out) << search;
    EXPECT_EQ(one.err.find("Only the first"), std::string::npos) << one.err;
    EXPECT_NE(two.err.find("Only the first query of two.fa is searched"), std::string::npos)
        << two.err;
  }
}

TEST_F(OddInputs, RunsWithoutTheirLogSaySo) {
  const Outcome outcome = run("seqdbmake -i p.fa -n other -l no/such/log");
  EXPECT_EQ(outcome.status, 0);
  EXPECT_NE(outcome.err.find("no/such/log"), std::string::npos) << outcome.err;
}

// Else the first file that is opened would get what belongs to the stream.
TEST_F(OddInputs, AClosedStreamIsNotReplacedByAFile) {
  write("odd.fa", ">a\nACDEF\n>b\nAC?DEF\n");
  // The shell closes stdin and stderr here. A file that is opened gets the lowest free descriptor,
  // so a database file could become number 2 and receive messages between its data.
  EXPECT_EQ(run("seqdbmake -i odd.fa -n odd -o T <&- 2>&-").status, 0);
  EXPECT_EQ(run("seqdbfetch -d odd -s a").out, ">lcl|a unnamed protein product\nACDEF\n");
  EXPECT_NE(run("seqdbfetch -d odd -D 1 >&-").status, 0);
}

TEST_F(OddInputs, LettersThatCantBeStoredAreToldOnce) {
  // The two bytes of the umlaut in b and the tab in c can't be stored, so 2 of the 3 sequences are
  // counted. Each byte becomes one #, hence two of them for one letter.
  write("odd.fa", ">a plain\nACDEF\n>b M\xC3\xBCller\nACDEF\n>c a\ttab\nACDEF\n");
  const Outcome made = run("seqdbmake -i odd.fa -n odd -o T");
  EXPECT_EQ(made.status, 0);
  EXPECT_NE(made.err.find("of 2 sequences, the first of which is lcl|b\n"), std::string::npos);
  EXPECT_EQ(std::ranges::count(made.err, '\n'), 1) << made.err;
  EXPECT_EQ(run("seqdbfetch -d odd -s b").out, ">lcl|b M##ller\nACDEF\n");
}

#ifndef __SANITIZE_ADDRESS__
// AddressSanitizer reserves far more address space than these limits allow, so the test makes
// sense without it only.
TEST_F(OddInputs, OutOfMemoryIsTold) {
  int failures = 0;
  for (const char* search : {"qmain -p tquorln -d n -i p.fa", "qprofile -d p -i p.fa -j 2"}) {
    // The limit grows by a quarter: 30, 37, 46 and so on to 415, which makes 13 of them, so that
    // memory can run out at different stages.
    for (int megabytes = 30; megabytes < 500; megabytes += megabytes / 4) {
      const std::string limit = "ulimit -v " + std::to_string(megabytes * 1024) + "; ";
      const Outcome outcome = run(limit + search + " -a 8 -o report");
      if (outcome.status == 0) continue;
      ++failures;
      const bool is_told = outcome.err.find("memory") != std::string::npos ||
                           outcome.err.find("Failed to allocate") != std::string::npos;
      EXPECT_TRUE(is_told) << limit << search << outcome.err;
      // A shell reports a death by signal as 128 plus the signal's number.
      EXPECT_LT(outcome.status, 128) << limit << search << outcome.err;  // no signal
    }
  }
  // If the limits were too wide to bite, the loop would have checked nothing.
  EXPECT_GT(failures, 3);
}
#endif

TEST_F(OddInputs, InputsAreNotOverwritten) {
  const std::string queries = read("p.fa");
  write("names", "p1\n");
  // A hard link is the same file under another name, and a symbolic link leads to it, so comparing
  // names isn't enough to tell that an output would hit an input.
  ASSERT_EQ(run("ln p.fa linked.fa; ln -s p.psq link; ln p.phr link2").status, 0);
  write("inner.pal", "DBLIST p\n");
  // outer leads to p by way of inner, so the files of all levels count as inputs: inner.pal as
  // well as p.psq, to which link points.
  write("outer.pal", "DBLIST inner\n");
  for (const char* line :
       {"qmain -p quorlp -d p -i p.fa -o ./p.fa", "qmain -p quorlp -d p -i p.fa -O linked.fa",
        "qmain -p quorlp -d p -i p.fa -l names -o names", "qgreedy -d n -i p.fa -l names -o names",
        "qprofile -d p -i p.fa -l names -o names", "qdomain -d p -i p.fa -l p.fa",
        "qmain -p quorlp -d p -i p.fa -J T -o report -O report",
        "seqdbmake -i p.fa -n other -l p.fa", "seqdbfetch -d p -i names -o names",
        "qmain -p quorlp -d p -i p.fa -o ./p.psq", "qgreedy -d n -i n.fa -o n.nin",
        "seqdbfetch -d 'n p' -s p1 -o p.phr", "qmain -p quorlp -d outer -i p.fa -o inner.pal",
        "qmain -p quorlp -d outer -i p.fa -o link", "seqdbfetch -d p -s p1 -o link2",
        "seqdbmake -i 'p.fa n.fa' -n other -l n.fa"}) {
    const Outcome outcome = run(line);
    EXPECT_EQ(outcome.status, 1) << line;
    EXPECT_NE(outcome.err.find("would replace"), std::string::npos) << line << outcome.err;
  }
  // The refusal has to come before the output is opened, since opening it for writing would empty
  // it.
  EXPECT_EQ(read("p.fa"), queries);
  EXPECT_EQ(read("names"), "p1\n");
  EXPECT_EQ(run("qmain -p quorlp -d p -i /dev/null -o /dev/null").status, 0);
  // A report may stand beside the database, and replace another one.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(run("seqdbfetch -d p -s p1 -o p.txt").status, 0);
}

TEST_F(OddInputs, WhatIsLeftOutOfQueriesIsTold) {
  write("aligned.fa", ">a\nMKV--LAAGW?K\n");
  write("bases.fa", ">a\nACGTEACGTACG-T\n");
  // The length is needed because the text has a zero byte in it: 3 + 9 + 1 + 6 = 19 bytes. Without
  // it the string would end after MKVLAAGWK.
  write("nul.fa", std::string(">a\nMKVLAAGWK\0LLSDA\n", 19));
  // aligned.fa has two hyphens and a question mark to remove, which makes 3; bases.fa has E and a
  // hyphen, which makes 2. In 10-20 the comma is missing, so the end is read as 0.
  const std::pair<const char*, const char*> cases[] = {
      {"-p quorlp -d p -i aligned.fa", "Sequence number 1, 3 illegal characters were removed"},
      {"-p quorln -d n -i bases.fa", "Sequence number 1, 2 illegal characters were removed"},
      {"-p quorlp -d p -i nul.fa", "lines are read only up to there"},
      {"-p quorlp -d p -i p.fa -L 9000,9100", "Sequence number 2 has no letters in the range"},
      {"-p quorlp -d p -i p.fa -L 10-20", "The range \"10-20\" is read as 10,0"}};
  for (const auto& [options, message] : cases) {
    const Outcome outcome = run(std::string("qmain -m 8 ") + options);
    EXPECT_EQ(outcome.status, 0) << options;
    EXPECT_NE(outcome.err.find(message), std::string::npos) << options << "\n" << outcome.err;
  }
  write("motif", "PA  A-x-G\n");
  for (const char* line : {"qprofile -d p -i aligned.fa", "motifseed -i aligned.fa -k motif"}) {
    EXPECT_NE(run(line).err.find(cases[0].second), std::string::npos) << line;
  }
}

TEST_F(OddInputs, ListsDontPassOverWhatCantBeRead) {
  std::string headers = read("p.phr");
  // The first byte belongs to the title of sequence 0, so the error must name 0, and no listing
  // may pass over it.
  headers[0] = '\xff';
  std::filesystem::remove("p.phr");
  write("p.phr", headers);
  for (const char* dump : {"1", "2", "3"}) {
    const Outcome outcome = run(std::string("seqdbfetch -d p -D ") + dump);
    EXPECT_GT(outcome.status, 0) << dump;
    EXPECT_NE(outcome.err.find("Failure to read defline ASN for 0"), std::string::npos) << dump;
  }
}

TEST_F(OddInputs, DamagedDatabasesEndNoProgramByForce) {
  // The seed is fixed and mt19937 yields the same numbers on all platforms, so a failure can be
  // repeated.
  std::mt19937 random(1);
  auto below = [&](size_t limit) { return random() % limit; };
  for (const std::string file :
       {"p.pin", "p.phr", "p.psq", "p.psi", "p.psd", "n.nin", "n.nhr", "n.nsq", "n.nsi"}) {
    const std::string good = read(file);
    const std::string search = file[0] == 'p' ? "-p quorlp -d p -i p.fa" : "-p quorln -d n -i n.fa";
    const std::string fetch = file[0] == 'p' ? "-d p -p T" : "-d n -p F";
    for (int round = 0; round < 5; ++round) {
      std::string bad = good;
      // Rounds 0 and 4 cut the file off at a random length, possibly 0; rounds 1 to 3 overwrite as
      // many bytes as their number says.
      if (round % 4 == 0) {
        bad.resize(below(bad.size()));
      } else {
        for (int i = 0; i < round; ++i) bad[below(bad.size())] = char(random());
      }
      std::filesystem::remove(file);
      write(file, bad);
      for (const std::string& line : {"qmain -e 1e-9 " + search, "seqdbfetch -D 1 " + fetch,
                                      "seqdbfetch -s p3,n3 " + fetch}) {
        const Outcome outcome = run("timeout 100 " + line);
        // 124 is what timeout returns when the 100 seconds are over, so a program that hangs on
        // bad data fails here.
        EXPECT_TRUE(outcome.status >= 0 && outcome.status != 124) << line << " " << file << round;
        // Success is allowed, since a changed byte may not matter, but a failure must explain
        // itself.
        EXPECT_TRUE(outcome.status == 0 || !outcome.err.empty()) << line << " " << file << round;
        EXPECT_TRUE(outcome.status > 0 || outcome.err.find(" is damaged") == std::string::npos)
            << line << " " << file << round;
        // The checked build ends like this where others might go on.
        EXPECT_EQ(outcome.err.find("Sanitizer"), std::string::npos) << outcome.err;
        EXPECT_EQ(outcome.err.find("runtime error"), std::string::npos) << outcome.err;
      }
    }
    // Puts the good file back, so that the next file is damaged alone.
    std::filesystem::remove(file);
    write(file, good);
  }
}

}  // namespace
}  // namespace quorl
