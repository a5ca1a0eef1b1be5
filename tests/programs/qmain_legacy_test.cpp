// The database search with the older engine: what only it can do, and what both engines agree on.
#include <cctype>
#include <set>
#include <utility>
#include <vector>

#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

using testing::coding_dna;
using testing::reverse_complement;

class QmainLegacy : public ProgramTest {
 protected:
  // Ten relatives of a protein, the closest first, as proteins and as genes on either strand.
  QmainLegacy() {
    std::string proteins, genes;
    for (int i = 1; i <= 10; ++i) {
      // The arguments grow from 4 and 0 for the first relative to 40 and 3 for the tenth, so the
      // expected order of hits is the order of the numbers.
      const std::string relative = random_.mutate(protein_, 4 * i, i / 3);
      const std::string name = std::to_string(i), kx = std::to_string(10 * i);
      proteins += ">kx|" + kx + "|vq|P" + name + ".1| protein " + name + "\n" + relative + "\n";
      // The random bases in front number 101 to 110, so the genes begin in different reading
      // frames: 101 leaves 2 over when divided by three, 102 leaves none and 103 leaves 1. Genes
      // with even numbers are turned round afterwards.
      const std::string gene = random_.dna(100 + i) + coding_dna(relative) + random_.dna(90);
      genes += ">kx|" + kx + "|vq|G" + name + ".1| gene " + name + "\n" +
               (i % 2 ? gene : reverse_complement(gene)) + "\n";
    }
    write("proteins.fa", proteins);
    write("genes.fa", genes);
    write("protein.q", ">q a protein\n" + protein_ + "\n>r another\n" + random_.protein(90) + "\n");
    write("gene.q", ">q a gene\n" + coding_dna(protein_) + "\n");
    EXPECT_EQ(run("seqdbmake -i proteins.fa -n proteins -o T").status, 0);
    EXPECT_EQ(run("seqdbmake -i genes.fa -n genes -p F -o T").status, 0);
  }

  // Expects success and an empty error stream, so a single warning fails the test. Tests that
  // provoke messages call run themselves. The options of the caller come behind -F F and -C F,
  // which lets a test give either of them again with another value.
  static std::string search(const std::string& options) {
    const Outcome outcome = run("qmain -F F -C F " + options);
    EXPECT_EQ(outcome.status, 0) << options << outcome.err;
    EXPECT_EQ(outcome.err, "") << options;
    return outcome.out;
  }
  // Returns the subject of each line in the order of the table, so a subject with several hits
  // appears several times.
  static std::vector<std::string> subjects(const std::string& options) {
    std::vector<std::string> names;
    std::istringstream lines(search("-m 8 " + options));
    for (std::string query, subject, rest; lines >> query >> subject && getline(lines, rest);) {
      // Looking for a bar from the fourth letter on skips the one behind "kx": "kx|20|vq|P2.1|"
      // has its next bar at index 5 and becomes "kx|20".
      names.push_back(subject.substr(0, subject.find('|', 3)));
    }
    return names;
  }

  // Has to stay above protein_, whose initializer draws from it. Members are built in the order of
  // their declaration, so the other way round a generator that doesn't exist yet would be used.
  testing::RandomSequences random_;
  const std::string protein_ = random_.protein(220);
};

using Names = std::vector<std::string>;

TEST_F(QmainLegacy, BothEnginesFindTheSame) {
  for (const char* options :
       {"-p quorlp -d proteins -i protein.q",
        "-p quorlp -d proteins -i protein.q -M PAM70 -v 4 -b 2", "-p quorlx -d proteins -i gene.q",
        "-p tquorln -d genes -i protein.q", "-p quorlp -d proteins -i protein.q -C 1",
        "-p quorlp -d proteins -i protein.q -s T", "-p tquorln -d genes -i protein.q -C 1"}) {
    // For these options the tables must be equal to the letter, with one thread and with four.
    const std::string line = std::string("-e 1e-5 -m 8 ") + options;
    const std::string found = search(line);
    // Two empty tables would be equal too.
    EXPECT_NE(found, "") << options;
    EXPECT_EQ(search("-V T " + line), found) << options;
    EXPECT_EQ(search("-V T -a 4 " + line), found) << options;
  }
  // Here they follow alignments differently far.
  for (const char* options :
       {"-p quorlp -d proteins -i protein.q -g F", "-p quorln -d genes -i gene.q",
        "-p quorln -d genes -i gene.q -S 2", "-p tquorlx -d genes -i gene.q -g F"}) {
    const std::string line = std::string("-e 1e-20 ") + options;
    // Reduces a table to the set of its subjects, since the ends and scores of the hits may differ
    // between the engines here.
    const auto sorted = [&](const std::string& engine) {
      const Names found = subjects(engine + line);
      return std::set(found.begin(), found.end());
    };
    // At least four subjects have to pass the limit, so that the comparison isn't one of empty
    // sets.
    EXPECT_GE(sorted("").size(), 4u) << options;
    EXPECT_EQ(sorted("-V T "), sorted("")) << options;
  }
}

// Down to the counts at the end of each report. A query with a range is always searched alone.
TEST_F(QmainLegacy, QueriesOfOneFileAreAnsweredAsAlone) {
  const std::string dna = coding_dna(protein_);
  // The queries with hits are mixed with one that is too short and one made of X only. Such a
  // query must neither stop the others nor shift what is reported for them.
  const Names proteins = {">a\n" + protein_, ">short\nMK",
                          ">b\n" + random_.mutate(protein_, 30, 20),
                          ">unknown\n" + std::string(40, 'X'), ">c\n" + protein_.substr(90)};
  const Names bases = {">a\n" + dna, ">short\nACGTA", ">b\n" + reverse_complement(dna),
                       ">c\n" + random_.dna(50) + random_.mutate(dna, 5, 10)};
  for (const auto& [queries, options] : {std::pair(&proteins, "-p quorlp -d proteins"),
                                         {&proteins, "-p quorlp -d proteins -g F"},
                                         {&proteins, "-p tquorln -d genes"},
                                         {&bases, "-p quorlx -d proteins"},
                                         {&bases, "-p tquorlx -d genes -g F"},
                                         {&bases, "-p quorln -d genes"},
                                         {&bases, "-p quorln -d genes -S 1 -P 1"}}) {
    const auto answer = [&](const std::string& line) {
      // Calls run rather than search, because some of the queries can't be searched and neither
      // the status nor the messages matter here.
      return run(std::string("qmain -V T -F F -C F ") + options + line).out;
    };
    std::string all, alone;
    for (const std::string& query : *queries) {
      write("one.fa", query + "\n");
      all += query + "\n";
      // The range 0,-1 spans the whole query, so it changes nothing but the way in which the query
      // is searched. The reports of the single runs, put one after the other, are what the run on
      // the whole file has to print.
      alone += answer(" -i one.fa -L 0,-1");
    }
    write("all.fa", all);
    // Makes sure that the reports contain hits at all.
    EXPECT_NE(alone.find("Length = "), std::string::npos) << options;
    EXPECT_EQ(answer(" -i all.fa"), alone) << options;
    EXPECT_EQ(answer(" -i all.fa -a 4"), alone) << options;
  }
}

// With threads, some batches are searched while others are reported. What a filter sees of
// ambiguous bases depends on the queries before.
TEST_F(QmainLegacy, BatchesAreToldInTheirOrder) {
  const std::string dna = coding_dna(protein_);
  std::string reads;
  for (int i = 0; i < 200; ++i) {
    reads += ">read" + std::to_string(i) + "\n" + random_.mutate(dna, 5, 3) + "\n";
    // This line continues the sequence of the read before it, so every ninth read ends in a repeat
    // with ambiguous bases.
    if (i % 9 == 0) reads += "ACACNCACANACNCACACACANNNACACACACNACACACNNNNCACACNCAC\n";
    // Adds a query shorter than a word and one without any letters, each of which brings a message
    // in the middle of the run.
    if (i % 20 == 0) reads += ">short\nACG\n>nothing\n\n";
  }
  // The last line makes the program fail, but only after all the reads, so the answers before the
  // error are compared as well.
  write("reads.fa", reads + "{ not FASTA\n");
  for (const char* view : {"0", "8"}) {
    // Both streams go into one text, so the place of each message among the reports is compared
    // too. The option for threads stands last to take the number added below.
    const std::string line =
        std::string("qmain -V T -p quorln -d genes -i reads.fa -m ") + view + " 2>&1 -a ";
    const Outcome plain = run(line + "1"), threaded = run(line + "8");
    // The broken end of the file must show in the status, with any number of threads.
    EXPECT_NE(plain.status, 0);
    EXPECT_EQ(threaded.status, plain.status);
    for (const char* text : {"read99", "is less than wordsize", "had length 0", "FASTA format"}) {
      EXPECT_NE(plain.out.find(text), std::string::npos) << text;
    }
    EXPECT_TRUE(threaded.out == plain.out) << view;
  }
}

TEST_F(QmainLegacy, ListsRestrictTheDatabase) {
  // Each line holds one kx number, here those of relatives 2, 5 and 9.
  write("some.kx", "20\n50\n90\n");
  const Names listed = {"kx|20", "kx|50", "kx|90"};
  EXPECT_EQ(subjects("-p quorlp -d proteins -i protein.q -e 1e-5 -l some.kx"), listed);
  // An alias file that names the list selects the engine, too.
  ASSERT_EQ(run("seqdbmake -i proteins -L some -F some.kx").status, 0);
  // No -l is given: the restriction comes from the alias "some" alone.
  EXPECT_EQ(subjects("-p quorlp -d some -i protein.q -e 1e-5"), listed);
  const std::string report = search("-p quorlp -d proteins -i protein.q -l some.kx");
  const size_t subset = report.find("Subset of the database(s) listed below");
  ASSERT_NE(subset, std::string::npos) << report;
  // Both counts are looked for behind the heading of the subset. Three sequences were searched,
  // while the database still counts all ten.
  EXPECT_NE(report.find("Number of sequences searched:  3\n", subset), std::string::npos);
  EXPECT_NE(report.find("Number of sequences in database:  10\n", subset), std::string::npos);
  // Of the line "20,50" only 20 is used, and the user has to be told.
  write("commas.kx", "20,50\n90\n");
  const Outcome commas = run("qmain -p quorlp -d proteins -i protein.q -l commas.kx");
  EXPECT_NE(commas.err.find("Only the first number of each line of commas.kx"), std::string::npos);
  // No entry has the number 7, so the table stays empty, but not without a message.
  write("none.kx", "7\n");
  const Outcome none = run("qmain -p quorlp -C F -d proteins -i protein.q -l none.kx -m 8");
  EXPECT_EQ(none.out, "");
  EXPECT_NE(none.err, "");
  // A list that can't be read ends the run, where one that matches nothing only leaves the table
  // empty. The message names the query q.
  const Outcome unread = run("qmain -p quorlp -C F -d proteins -i protein.q -l nowhere.kx -m 8");
  EXPECT_EQ(unread.status, 1);
  EXPECT_EQ(unread.err, "[qmain] ERROR: q: Unable to open file nowhere.kx\n");
}

TEST_F(QmainLegacy, ShowsProgressThroughTheWholeDatabase) {
  std::string proteins;
  for (int i = 1; i <= 200; ++i) {
    proteins += ">kx|" + std::to_string(i) + "|vq|M" + std::to_string(i) + ".1|\n" +
                random_.protein(30) + "\n";
  }
  write("many.fa", proteins);
  ASSERT_EQ(run("seqdbmake -i many.fa -n many -o T").status, 0);
  // Restricts the second run to a single sequence out of 200.
  write("one.kx", "150\n");
  const auto dots = [](const std::string& options) {
    const std::string report = search("-p quorlp -d many -i protein.q " + options);
    // "Searching" has 9 letters, so start is the place right behind it. The result is the number
    // of all characters up to "done", taken from the report of the first query.
    const size_t start = report.find("Searching") + 9;
    return report.find("done", start) - start;
  };
  EXPECT_EQ(dots("-V T"), 49u);
  // The dots measure the way through the database, not the sequences searched, so a list of one
  // gives as many as a full search.
  EXPECT_EQ(dots("-l one.kx"), 49u);
}

TEST_F(QmainLegacy, CullingKeepsTheBestHitsOfARegion) {
  // All ten relatives cover the same region of the query, of which -K 3 leaves three.
  EXPECT_EQ(subjects("-V T -p quorlp -d proteins -i protein.q -e 1e-5 -K 3").size(), 3u);
}

TEST_F(QmainLegacy, LocationsCountFromZero) {
  // The range is given from 0 and the report counts from 1, so 0,79 becomes 1 to 80. An end of -1
  // stands for the last letter, which is 220 here.
  for (const auto& [range, from, to] :
       {std::tuple{"0,79", 1, 80}, {"20,-1", 21, 220}, {"10,119", 11, 120}}) {
    const std::string options =
        std::string("-V T -p quorlp -d proteins -i protein.q -v 1 -b 1 -L ") + range;
    // Neither the status nor messages are checked: the second query has only 90 letters, fewer
    // than the range 10,119 reaches.
    const Outcome outcome = run("qmain -F F -C F " + options);
    const std::vector<ReportedHit> hits = read_hits(outcome.out);
    ASSERT_FALSE(hits.empty()) << range;
    EXPECT_GE(hits[0].query_from, from) << range;
    EXPECT_LE(hits[0].query_to, to) << range;
    // The hit has to fill most of the range. For 1 to 80 the bound is 79 * 8 / 10 = 63 in whole
    // numbers. Without it, a short hit somewhere inside would satisfy the two checks above.
    EXPECT_GT(hits[0].query_to - hits[0].query_from, (to - from) * 8 / 10) << range;
  }
}

TEST_F(QmainLegacy, ReportsHaveTheirOwnFrame) {
  const std::string line = "-V T -p quorlp -d proteins -i protein.q -e 1e-5 ";
  const std::string text = search(line);
  // One hit for each relative, all of them from the first query.
  EXPECT_EQ(read_hits(text).size(), 10u);
  EXPECT_NE(text.find("\nSearching"), std::string::npos);
  // This is the report of the second query, which has no relatives.
  EXPECT_NE(text.find("done\n\n ***** No hits found ******\n"), std::string::npos);
  const std::string page = search(line + "-T T");
  EXPECT_TRUE(page.starts_with("<HTML>\n")) << page;
  EXPECT_TRUE(page.ends_with("</HTML>\n")) << page;
  // A document for each query.
  const std::string xml = search(line + "-m 7");
  EXPECT_NE(xml.find("<Hit_num>10</Hit_num>"), std::string::npos) << xml;
  EXPECT_NE(xml.find("<Iteration_message>No hits found</Iteration_message>"), std::string::npos);
  // The closing tag and its newline have 15 characters, so its last occurrence is the very end of
  // the output.
  EXPECT_EQ(xml.rfind("</QuorlOutput>\n"), xml.size() - 15) << xml;
  // The records are the same in the report's place and beside it.
  const std::string records = search(line + "-J T -m 10");
  EXPECT_TRUE(records.starts_with("Seq-annot ::= {")) << records;
  // The table itself is of no interest here, but search still checks the status and the messages.
  search(line + "-J T -m 8 -O hits.asn");
  EXPECT_EQ(read("hits.asn"), records);
}

// The only words in common lie where the subject is masked when its hits are scored again.
TEST_F(QmainLegacy, HitsHaveLetters) {
  write("masked.fa", ">s\nAQKSNPAGMNAAGHVTGPSPWRNGVLKRDGSAMAVAEQPPAWKIQARSSEGGGSGGGGH\n");
  write(
      "query.fa",
      ">q\nIDVGFMQLYNENGTQTICHLIPREVVIYWEKNTDSKIFHGGTHGCAIDPIFEKTWMINQRSFSWCTAWPSVPDGFHPRYSAVSRGYR"
      "YYFLAPGNTVAMHEAAQEVLGRHDFSTFARVGDRNP\n");
  ASSERT_EQ(run("seqdbmake -i masked.fa -n masked").status, 0);
  // The value for -C is added at the end: F leaves the scores as they are, 1 has the hits scored
  // again. The limit of 1000 lets very weak hits through.
  const std::string line = "qmain -p quorlp -d masked -i query.fa -F F -e 1000 -V T -m 7 -C ";
  // Proves that there is a hit to lose; otherwise the check below would hold for the wrong reason.
  EXPECT_NE(run(line + "F").out.find("<Hsp>"), std::string::npos);
  const std::string rescored = run(line + "1").out;
  // The subject has to vanish altogether instead of staying as a hit without an alignment.
  EXPECT_EQ(rescored.find("<Hit>"), std::string::npos) << rescored;
}

// Words at the end of a hit lead to it again.
TEST_F(QmainLegacy, HitsWithoutGapsAreShownOnce) {
  for (const char* options :
       {"-p quorlp -d proteins -i protein.q -g F", "-p tquorlx -d genes -i gene.q",
        "-p quorlx -d proteins -i gene.q -g F", "-p tquorln -d genes -i protein.q -g F"}) {
    std::istringstream lines(run(std::string("qmain -V T -F F -C F -m 8 ") + options).out);
    std::set<std::string> places;
    for (std::string line; std::getline(lines, line);) {
      // Cuts off the last two columns, so a hit that is repeated with another score or expect
      // value still counts as a repetition.
      for (int i = 0; i < 2; ++i) line.erase(line.rfind('\t'));  // statistics
      // For a line that is already in the set, insert returns false in second.
      EXPECT_TRUE(places.insert(line).second) << options << "\n" << line;
    }
    EXPECT_GT(places.size(), 10u) << options;
  }
}

TEST_F(QmainLegacy, JoinedQueriesHaveTheHitsThatTheyHaveAlone) {
  // Parts of the genes and proteins, so that a subject has hits of several queries, and a query
  // without any.
  const std::string gene = coding_dna(protein_);
  std::string genes, proteins;
  for (int i = 0; i < 12; ++i) {
    const std::string title = ">part" + std::to_string(i) + " of a family\n";
    // The pieces of 90 bases start 50 apart, so neighbours share 40 bases. Part 5 has only 7
    // letters, too few for a hit.
    genes += title + (i == 5 ? "ACGTACG" : random_.mutate(gene.substr(50 * i, 90), 5)) + "\n";
    // The last piece starts at 15 * 11 = 165 and ends at 215, within the 220 letters of the
    // protein.
    std::string part = random_.mutate(protein_.substr(15 * i, 50), 10);
    // Parts 0, 3, 6 and 9 are written in lower case, which gives the run with -U T something to
    // act on.
    for (char& letter : part) letter = static_cast<char>(i % 3 ? letter : std::tolower(letter));
    proteins += title + (i == 7 ? "MKV" : part) + "\n";
  }
  write("parts.dna", genes);
  write("parts.aa", proteins);
  for (const char* options :
       {"-p quorln -i parts.dna", "-p quorln -i parts.dna -S 2 -a 4", "-p quorln -i parts.dna -W 7",
        "-p quorln -i parts.dna -L 0,69 -F 'm D'", "-p tquorln -i parts.aa",
        "-p tquorln -i parts.aa -a 4 -U T -C 0", "-p tquorln -i parts.aa -P 1 -C 0"}) {
    const std::string line =
        std::string("qmain -V T -d genes -e 1 -J T -O hits.asn -o report ") + options;
    const Outcome alone = run(line);
    // Has to be read before the next run, which writes to the same file.
    const std::string hits = read("hits.asn");
    // Joins all twelve queries into one search. The records and the messages must not show any
    // difference from twelve single searches.
    const Outcome joined = run(line + " -B 12");
    EXPECT_EQ(joined.status, 0);
    EXPECT_EQ(joined.err, alone.err) << options;
    EXPECT_TRUE(read("hits.asn") == hits) << options;
    // Guards against two files that are equal because they hold next to nothing.
    EXPECT_GT(hits.size(), 20'000u) << options;
  }
}

TEST_F(QmainLegacy, JoinedQueriesShareOneReport) {
  write("both.q", ">g a gene\n" + coding_dna(protein_) + "\n>n noise\n" + random_.dna(60) +
                      "\n>h half\n" + coding_dna(protein_).substr(300) + "\n");
  const std::string line = "qmain -V T -p quorln -d genes -e 1e-9 -i both.q ";
  const std::string report = run(line + "-B 3").out;
  // Each search starts behind the last find, so the texts have to appear in this order: the
  // headings of all queries, one pass over the database, then the results of g, n and h, and the
  // statistics once at the end.
  size_t place = 0;
  for (const char* text : {"Query= g a gene", "Query= n noise", "Query= h half", "Searching",
                           "done", "Sequences producing", "No hits found", "Sequences producing",
                           "\n>", "Number of letters in database"}) {
    place = report.find(text, place + 1);
    ASSERT_NE(place, std::string::npos) << text << "\n" << report;
  }
  // A second set of statistics would mean that the queries had reports of their own.
  EXPECT_EQ(report.find("Number of letters in database", place + 1), std::string::npos);

  // With fewer places than queries the rest is left out, and the warning says so.
  const Outcome two = run(line + "-B 2");
  EXPECT_EQ(two.out.find("Query= h half"), std::string::npos);
  EXPECT_EQ(two.err, "[qmain] WARNING: Only the first 2 queries of both.q are searched\n");
  // A single query isn't joined with anything, so -m 8 works here, although it is refused with -B
  // 2 below.
  EXPECT_NE(run(line + "-B 1 -m 8").out, "");
  // Without -V T the option is ignored with a warning, and all three queries are answered.
  const Outcome others = run("qmain -p quorln -d genes -i both.q -B 2");
  EXPECT_NE(others.err.find("-B has no effect"), std::string::npos);
  EXPECT_NE(others.out.find("Query= h half"), std::string::npos);
  // The options are added to a line that already has -p and -d, so the last case replaces both.
  for (const auto& [options, message] : {std::pair("-B 4", "Only 3 queries found!"),
                                         {"-B 2 -m 8", "not supported with -m > 7"},
                                         {"-B 2 -g F", "inconsistent with ungapped"},
                                         {"-B 2 -p quorlx -d proteins", "Can't concat"}}) {
    const Outcome refused = run(line + options);
    EXPECT_EQ(refused.status, 1) << options;
    EXPECT_NE(refused.err.find(message), std::string::npos) << options << refused.err;
  }
}

TEST_F(QmainLegacy, OddScoresCountAsTheEvenOnesBelow) {
  std::string text = random_.dna(81);
  write("text.fa", ">text\n" + random_.dna(50) + text + random_.dna(50) + "\n");
  // Exactly one base in the middle differs. With 2 for a match and -3 for a mismatch, the 81 bases
  // score 80 * 2 - 3 = 157, which is odd.
  text[40] = text[40] == 'A' ? 'C' : 'A';
  write("odd.q", ">odd\n" + text + "\n");
  ASSERT_EQ(run("seqdbmake -i text.fa -n text -p F").status, 0);
  const std::string line = "-p quorln -d text -i odd.q -m 8 -r 2 -q -3 -G 5 -E 2";
  // Both engines have to treat the odd score alike, so the tables are compared in full.
  EXPECT_EQ(search("-V T " + line), search(line));
}

TEST_F(QmainLegacy, OneWordHitIsEnoughWithoutAWindow) {
  const std::string line = "-V T -p quorlp -d proteins -i protein.q -m 8 ";
  EXPECT_EQ(search(line + "-A -1"), search(line + "-P 1"));
  // Keeps two empty tables from passing as equal.
  EXPECT_NE(search(line + "-A -1"), "");
  const auto extensions = [&](const std::string& option) {
    const std::string report = search(line + "-m 0 " + option);
    // The label has 20 letters, so 30 characters reach over the number behind it. The option -m 0
    // follows the -m 8 in the line and brings back the report that has these counts.
    return report.substr(report.find("Number of extensions"), 30);
  };
  EXPECT_EQ(extensions("-A -200"), extensions("-P 1"));
}

TEST_F(QmainLegacy, AMaskedReadingFrameLeavesTheOthers) {
  std::string gene;
  while (gene.size() < 120) {  // whose second frame has only leucines
    // Each turn adds one base and then CT or TT. Read from the second base, a codon is one of
    // these pairs with the first base of the next turn. CT followed by any base codes for leucine,
    // but TT does so only with A or G, so the base after TT is drawn again from those two.
    const bool any_base = !gene.ends_with("TT");
    gene += random_.dna(1);
    if (!any_base) gene.back() = random_.below(2) ? 'A' : 'G';
    gene += random_.below(2) ? "CT" : "TT";
  }
  // The database holds the translation of the first frame, which is the one that has to be found.
  write("one.fa", ">one\n" + testing::translate(gene) + "\n");
  write("frames.q", ">q\n" + gene + "\n");
  ASSERT_EQ(run("seqdbmake -i one.fa -n one").status, 0);
  // The filter stays on here, since it is what masks the frame of leucines. The warning expected
  // below is why search can't be used.
  const Outcome found = run("qmain -V T -p quorlx -d one -i frames.q -m 8");
  EXPECT_EQ(found.status, 0);
  EXPECT_TRUE(found.out.starts_with("q\tone\t")) << found.out << found.err;
  // Contexts count from 0, so 1 is the second frame.
  EXPECT_NE(found.err.find("No valid letters to be indexed on context 1"), std::string::npos);
}

TEST_F(QmainLegacy, MessagesKeepTheirFormBehindAFilter) {
  write("short.q", ">s short\nACGTACG\n");
  // The report goes to the file x, and the error stream is compared as a whole: a warning first,
  // then the error, each with the name of the query. Seven bases are fewer than a word of 11.
  EXPECT_EQ(run("qmain -V T -p quorln -d genes -i short.q -o x").err,
            "[qmain] WARNING: s: SetUpQuorlSearch failed.\n"
            "[qmain] ERROR: s: Quorl: Query length 7 is less than wordsize 11\n");
}

TEST_F(QmainLegacy, FiltersListWhatTheyMask) {
  // The 60 letters A follow 100 random bases, so they lie at 101 to 160.
  write("low.fa",
        ">low repeats\n" + random_.dna(100) + std::string(60, 'A') + random_.dna(80) + "\n");
  const Outcome listed = run("qmain -p filter -F D -i low.fa");
  EXPECT_EQ(listed.status, 0) << listed.err;
  int from = 0, to = 0;
  // The title comes first, then the first masked range. If the form differs, fewer than two
  // numbers are read and the test stops here.
  ASSERT_EQ(std::sscanf(listed.out.c_str(), ">lcl|low\n%d %d\n", &from, &to), 2) << listed.out;
  // The random bases next to the stretch may happen to extend it, so the ends may be off by a few
  // places.
  EXPECT_NEAR(from, 101, 6);
  EXPECT_NEAR(to, 160, 6);
}

// What stands for an ambiguous base decides whether such a stretch varies enough.
TEST_F(QmainLegacy, AFilterMasksTheSameWhateverItReadBefore) {
  std::string all, one_by_one;
  for (int i = 0; i < 30; ++i) {
    std::string repeats = std::string(14, 'T');
    // Two draws may hit the same place, so a stretch has one to three N.
    for (int k = 0; k < 3; ++k) repeats[static_cast<size_t>(random_.below(14))] = 'N';
    const std::string query =
        ">" + std::to_string(i) + "\n" + random_.dna(50) + repeats + random_.dna(50) + "\n";
    write("one.q", query);
    // Each query gets a program run of its own here, so nothing can carry over from one to the
    // next.
    one_by_one += run("qmain -p filter -F D -i one.q").out;
    all += query;
  }
  write("all.q", all);
  // The titles have no spaces, so each space stands for one masked range. Some have to be masked,
  // or the comparison would say nothing.
  EXPECT_GT(std::ranges::count(one_by_one, ' '), 3);
  EXPECT_EQ(run("qmain -p filter -F D -i all.q").out, one_by_one);
}

// The extension of the scan ends between the two halves, the last one goes over to the other.
TEST_F(QmainLegacy, AStrictLimitCostsNoHit) {
  const std::string first = random_.protein(40), second = random_.protein(40);
  // The halves of 40 letters agree, while the 12 between them are W here and P in the relative.
  // The whole is one hit only if an extension gets across them.
  const std::string protein = first + std::string(12, 'W') + second;
  const std::string relative = first + std::string(12, 'P') + second;
  const std::string first_bases = random_.dna(60), second_bases = random_.dna(60);
  write("protein.q", ">q\n" + protein + "\n");
  write("gene.q", ">q\n" + coding_dna(protein) + "\n");
  write("bases.q", ">q\n" + first_bases + "AAAAAAA" + second_bases + "\n");
  // The entry w has the first half only and so gives a weaker hit, to be told apart from the full
  // one by the limit.
  write("relative.fa", ">r\n" + relative + "\n>w\n" + first + "\n");
  write("relative_gene.fa", ">r\n" + coding_dna(relative) + "\n>w\n" + coding_dna(first) + "\n");
  write("relative_bases.fa",
        ">r\n" + first_bases + "CCCCCCC" + second_bases + "\n>w\n" + first_bases + "\n");
  for (const char* name : {"relative", "relative_gene -p F", "relative_bases -p F"}) {
    // The name may carry options for seqdbmake. The part before the space names the file, and the
    // whole is put behind -n: "-i relative_gene.fa -n relative_gene -p F". For "relative" there is
    // no space, and substr takes it all.
    const std::string base = name;
    run("seqdbmake -i " + base.substr(0, base.find(' ')) + ".fa -n " + base);
  }
  for (const char* options :
       {"-p quorlp -d relative -i protein.q", "-p quorlx -d relative -i gene.q",
        "-p tquorln -d relative_gene -i protein.q", "-p quorln -d relative_bases -i bases.q"}) {
    const std::string line = std::string("-V T -m 8 ") + options;
    // The lines that a search with the default limit prints, cut down to 1e-32 afterwards, are
    // what a search with that limit must print. A line missing from the second search would be one
    // given up too early.
    const std::string expected = lines_within(search(line), 1e-32);
    EXPECT_NE(expected, "") << options;
    EXPECT_EQ(search(line + " -e 1e-32"), expected) << options;
  }
  // In so large a space a half by itself is a chance hit.
  const std::string line = "-V T -m 8 -Y 1e25 -p quorlp -d relative -i protein.q";
  EXPECT_EQ(search(line + " -e 1e-12"), lines_within(search(line), 1e-12));
  // At least one hit has to pass the limit even in the large space.
  EXPECT_NE(lines_within(search(line), 1e-12), "");
}

// Such an alignment may cross an earlier one, which its score was found without.
TEST_F(QmainLegacy, AStrictLimitCostsNoLocallyOptimalHit) {
  std::string queries, relatives;
  for (int i = 0; i < 100; ++i) {
    const std::string repeat = random_.protein(35);
    // Both files get six changed copies of the same repeat, so every query has many ways to align
    // with its relative, and these overlap.
    for (std::string* file : {&queries, &relatives}) {
      *file += ">" + std::to_string(i) + "\n";
      for (int k = 0; k < 6; ++k) *file += random_.mutate(repeat, 50);
      *file += "\n";
    }
  }
  write("repeats.q", queries);
  write("repeats.fa", relatives);
  run("seqdbmake -i repeats.fa -n repeats");
  const std::string line = "-V T -m 8 -s T -p quorlp -d repeats -i repeats.q";
  // Printed expect values are rounded. A limit such as 1.5e-5 lies between 1e-05 and 2e-05, so
  // rounding to one digit can't carry a line from one side to the other.
  for (const char* limit : {"1.5e-3", "1.5e-5", "1.5e-7", "1.5e-9", "1.5e-11"}) {
    EXPECT_EQ(search(line + " -e " + limit), lines_within(search(line), std::stod(limit))) << limit;
  }
}

// Gaps that an extension hardly gets over from one side, and not from the other.
TEST_F(QmainLegacy, LongGreedyAlignmentsAreReportedOnce) {
  std::string relatives, queries;
  for (int i = 0; i < 6; ++i) {
    const std::string name = ">" + std::to_string(i) + "\n", bases = random_.dna(100000);
    relatives += name + bases + "\n";
    queries += name;
    for (size_t at = 0; at < bases.size(); at += 800) {
      // Each piece takes 795 of 800 bases, so 5 are missing at every border, 125 times over the
      // whole length, besides the changes within the pieces.
      queries += random_.mutate(bases.substr(at, 795), 5);
    }
    queries += "\n";
  }
  write("long.q", queries);
  write("long.fa", relatives);
  run("seqdbmake -i long.fa -n long -p F");
  const std::vector<ReportedHit> hits =
      read_hits(search("-V T -n T -S 1 -p quorln -d long -i long.q"));
  // There are six pairs of related sequences, so this asks for at least as many hits as pairs.
  EXPECT_GT(hits.size(), 5u);
  for (const ReportedHit& inner : hits) {
    for (const ReportedHit& outer : hits) {
      // No hit may lie within another of the same two sequences, on the query and on the subject
      // at once. Two equal hits contain each other and fail as well; comparing the addresses only
      // keeps a hit from being measured against itself.
      EXPECT_FALSE(&inner != &outer && inner.query == outer.query &&
                   inner.subject == outer.subject && inner.query_from >= outer.query_from &&
                   inner.query_to <= outer.query_to && inner.subject_from >= outer.subject_from &&
                   inner.subject_to <= outer.subject_to)
          << inner.query << " " << inner.query_from << "-" << inner.query_to;
    }
  }
}

TEST_F(QmainLegacy, AlignmentsEndWhereTheSequencesDo) {
  // Expects a table of exactly one line and returns where the alignment starts and ends on the
  // query, which are the seventh and eighth columns.
  const auto only_hit = [](const std::string& options) {
    std::istringstream line(search("-V T -m 8 -e 1e-50 " + options));
    std::string query, subject, identity, mismatches, gaps, rest;
    int columns = 0, query_start = 0, query_end = 0;
    line >> query >> subject >> identity >> columns >> mismatches >> gaps >> query_start >>
        query_end >> rest;
    // Finishes the first line, so that the next getline succeeds only if there is a second one.
    getline(line, rest);
    EXPECT_FALSE(getline(line, rest)) << "a second hit: " << rest;
    return std::pair(query_start, query_end);
  };
  const std::string chromosome = random_.dna(5000150);
  write("chromosome.fa", ">c\n" + chromosome + "\n");
  // The first part ends before base 2500010, counted from 0, and the second starts behind it. The
  // query lacks this one base and has 310 + 800 = 1110, which a single alignment with one gap has
  // to cover.
  write("piece.q", ">q\n" + chromosome.substr(2499700, 310) + chromosome.substr(2500011, 800));
  run("seqdbmake -i chromosome.fa -n chromosome -p F");
  EXPECT_EQ(only_hit("-p quorln -d chromosome -i piece.q"), std::pair(1, 1110));
  // Takes the last 5000150 - 4999800 = 350 bases, so the alignment has to run up to the very end
  // of the subject.
  write("end.q", ">q\n" + chromosome.substr(4999800));
  EXPECT_EQ(only_hit("-p quorln -n T -d chromosome -i end.q"), std::pair(1, 350));

  const std::string left = random_.protein(1200), right = random_.protein(1200);
  write("long.q", ">q\n" + left + right + "\n");
  write("long_gene.fa", ">g\n" + random_.dna(9000) +
                            coding_dna(left + random_.protein(36) + right) + random_.dna(9000) +
                            "\n");
  run("seqdbmake -i long_gene.fa -n long_gene -p F");
  EXPECT_EQ(only_hit("-p tquorln -d long_gene -i long.q"), std::pair(1, 2400));
}

TEST_F(QmainLegacy, WarningsNameTheirQueryWhateverThreadHasThem) {
  // 61 isn't a multiple of three, so successive copies of the unit fall into different reading
  // frames, and each frame of the query meets all of them.
  const std::string unit = random_.dna(61);
  std::string repeats;
  for (int i = 0; i < 40; ++i) repeats += unit;
  std::string subjects;
  // Forty equal subjects give each of the four threads a chance to have warnings.
  for (int i = 0; i < 40; ++i) subjects += ">" + std::to_string(i) + "\n" + repeats + "\n";
  write("repeats.fa", subjects);
  write("repeats.q", ">named\n" + repeats + "\n");
  run("seqdbmake -i repeats.fa -n repeats -p F");
  const Outcome outcome =
      run("qmain -V T -p tquorlx -P 1 -F F -a 4 -b 1 -m 8 -d repeats -i repeats.q");
  std::istringstream warnings(outcome.err);
  int count = 0;
  for (std::string line; getline(warnings, line); ++count) {
    // A find that returns 0 means that the line begins with this text, so the name of the query
    // must not get lost in any thread.
    EXPECT_EQ(line.find("[qmain] WARNING: named: Reached max"), 0) << line;
  }
  // One warning for each subject, neither lost nor doubled, although -b 1 is given.
  EXPECT_EQ(count, 40);
}

TEST_F(QmainLegacy, ImpossibleWishesAreRefused) {
  struct Case {
    const char *options, *message;
  };
  // The line below already has -d proteins, which the cases with genes replace. /dev/full can be
  // opened, but on Linux each write to it fails, so that case tests an error that shows only while
  // the report is written.
  for (const Case& c : {Case{"-p quorlx -i gene.q -m 1", "not available with quorlx"},
                        {"-p quorlp -i protein.q -m 10", "-J option must be TRUE"},
                        {"-p quorlp -i protein.q -O x.asn", "-J option must be TRUE"},
                        {"-p quorlp -i protein.q -L 300,400", "outside of the query sequence"},
                        {"-p quorlp -i protein.q -L 30,20", "ends before it begins"},
                        {"-p quorlp -i protein.q -M NONE", "NONE"},
                        {"-p tquorlx -d genes -i gene.q -M NONE", "There is no score matrix NONE"},
                        {"-p quorln -d genes -i gene.q -n T -M NONE", "no score matrix NONE"},
                        {"-p quorlx -i gene.q -Q 99", "There is no genetic code 99"},
                        {"-p quorlp -i protein.q -f -1", "non-zero threshold required"},
                        {"-p quorlp -i protein.q -G 1 -E 1", "Gap existence"},
                        {"-p quorln -d genes -i gene.q -G 0 -E 0", "Greedy extension must be used"},
                        {"-p quorlp -i protein.q -o no/such/file", "Unable to open output file"},
                        {"-p quorlp -i protein.q -o /dev/full", "writ"}}) {
    const Outcome outcome = run(std::string("qmain -V T -C F -d proteins ") + c.options);
    EXPECT_NE(outcome.status, 0) << c.options;
    // Unlike a plain failure, each refusal has to say on the error stream what was wrong.
    EXPECT_NE(outcome.err.find(c.message), std::string::npos) << c.options << "\n" << outcome.err;
  }
}

}  // namespace
}  // namespace quorl
