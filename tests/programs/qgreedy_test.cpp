// The search for nearly identical nucleotides as its users run it, on both engines.
#include <algorithm>
#include <set>
#include <sstream>
#include <vector>

#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

// Splits a program's output into lines and leaves out those that begin with #, so that counts and
// comparisons see the other lines only. A newline at the end adds no empty line, but blank lines
// further up are kept.
std::vector<std::string> lines_of(const std::string& text) {
  std::vector<std::string> lines;
  std::stringstream in(text);
  for (std::string line; std::getline(in, line);) {
    if (!line.starts_with("#")) lines.push_back(line);
  }
  return lines;
}

// GoogleTest builds the fixture anew for each test, so every test starts with the database
// "contigs" and with reads.fa, and writes further files of its own beside them. Read i comes from
// contig i, which is what the expected pairs rest on.
class Qgreedy : public ProgramTest {
 protected:
  Qgreedy() {
    std::string contigs, reads;
    for (int i = 0; i < 12; ++i) {
      // Contigs 0, 3, 6 and 9 have 380 bases, the other eight have 3000. A read is cut from 300
      // bases at offset 10 or 1000, so its window ends at 310 or 1300 and stays inside the contig.
      const std::string contig = random_.dna(i % 3 == 0 ? 380 : 3000);
      contigs += ">contig" + std::to_string(i) + " of a genome\n" + contig + "\n";
      std::string read = random_.mutate(contig.substr(i % 3 == 0 ? 10 : 1000, 300), 3, 3);
      // Reads with odd numbers are turned round, so all twelve are found only if both strands are
      // searched.
      if (i % 2 == 1) read = testing::reverse_complement(read);
      reads += ">read" + std::to_string(i) + " of contig" + std::to_string(i) + "\n" + read + "\n";
    }
    write("contigs.fa", contigs);
    write("reads.fa", reads);
    // ASSERT macros return from the function and can't be used in a constructor, so a failure here
    // is recorded and the test still runs.
    EXPECT_EQ(run("seqdbmake -i contigs.fa -p F -o T -n contigs").status, 0);
  }
  // The function returns a value, which rules out ASSERT here as well. After a failed run the
  // caller still gets whatever was printed, and the options are shown with the failure.
  static std::string search(const std::string& options) {
    const Outcome outcome = run("qgreedy -d contigs -i reads.fa " + options);
    EXPECT_EQ(outcome.status, 0) << options << outcome.err;
    return outcome.out;
  }
  // "read1 contig1" of each line.
  static std::set<std::string> pairs(const std::string& table) {
    // A set makes the order of lines and several hits of one pair irrelevant.
    std::set<std::string> pairs;
    for (const std::string& line : lines_of(table)) {
      std::stringstream in(line);
      std::string query, subject;
      in >> query >> subject;
      // The subject may be written as "lcl|contig1" or as "contig1"; without the four letters of
      // the prefix both give the same pair.
      if (subject.starts_with("lcl|")) subject.erase(0, 4);
      pairs.insert(query + " " + subject);
    }
    return pairs;
  }

  testing::RandomSequences random_;
};

TEST_F(Qgreedy, FindsWhereReadsComeFrom) {
  // The sets must be equal, so a chance hit of a read on a foreign contig fails the test just as a
  // missing pair does.
  std::set<std::string> expected;
  for (int i = 0; i < 12; ++i) {
    expected.insert("read" + std::to_string(i) + " contig" + std::to_string(i));
  }
  for (const char* options :
       {"-D 3", "-m 8", "-D 3 -V T", "-m 8 -V T", "-m 8 -D 4 -V T", "-D 3 -G 5 -E 2 -n T",
        "-D 3 -G 5 -E 2 -n T -V T", "-D 3 -W 11 -t 18 -e 1e-20", "-D 3 -W 11 -t 18 -e 1e-20 -V T",
        "-D 3 -W 12 -t 21 -N 2 -A 40 -e 1e-20 -V T"}) {
    EXPECT_EQ(pairs(search(options)), expected) << options;
  }
}

// Lines come from three places: a report, the search that prints early, and the older engine.
TEST_F(Qgreedy, FillsTheColumnsOfALineAlikeWhereverItIsMade) {
  // Keeps a line from its second tab on, so query and subject drop out and only the columns of
  // values are compared. A multiset ignores the order but still counts equal rows, which a set
  // would merge.
  const auto columns = [](const std::string& table) {
    std::multiset<std::string> rows;
    for (const std::string& line : lines_of(table)) {
      if (!line.starts_with('#')) rows.insert(line.substr(line.find('\t', line.find('\t') + 1)));
    }
    return rows;
  };
  const std::multiset<std::string> expected = columns(search("-m 8"));
  // One line for each read. Without this check, empty tables from every run would agree with each
  // other and pass.
  EXPECT_EQ(expected.size(), 12u);
  for (const char* options : {"-D 3", "-D 3 -V T"}) {
    EXPECT_EQ(columns(search(options)), expected) << options;
  }
}

TEST_F(Qgreedy, IsAlsoAnOptionOfTheUsualSearch) {
  const std::string options = " -p quorln -d contigs -i reads.fa -n T ";
  for (const char* engine : {"-V F", "-V T", "-V T -a 4"}) {
    const Outcome lines = run("qmain -m 8" + options + engine);
    EXPECT_EQ(lines.status, 0) << lines.err;
    // Only the pairs are compared here, not the columns of values.
    EXPECT_EQ(pairs(lines.out), pairs(search("-D 3"))) << engine;
  }
  const std::string report = run("qmain -V T" + options).out;
  for (int i = 0; i < 12; ++i) {
    const std::string number = std::to_string(i);
    // The space behind the number keeps "read1" from matching the heading of read10 or read11.
    const size_t query = report.find("Query= read" + number + " ");
    ASSERT_NE(query, std::string::npos) << report;
    // Looking from the heading onwards ignores a contig that was listed for an earlier query.
    EXPECT_NE(report.find(">contig" + number + " ", query), std::string::npos) << report;
  }
}

// The whole text is compared, so hits have to come in the same order too, not just in the same
// number.
TEST_F(Qgreedy, WritesTheSameWithAnyNumberOfThreads) {
  for (const char* options : {"-D 0", "-D 1", "-D 3 -V T", "-D 3", "-m 8 -V T", "-V T -m 0"}) {
    EXPECT_EQ(search(std::string(options) + " -a 1"), search(std::string(options) + " -a 8"))
        << options;
  }
}

TEST_F(Qgreedy, TellsHowManyReadsWereSearched) {
  for (const char* options : {"", "-M 500", "-D 3", "-V T"}) {
    // The line has to be the very last of the output, and the count covers all twelve reads.
    const std::string report = search(std::string("-R T ") + options);
    EXPECT_TRUE(report.ends_with("Qgreedy run finished, processed 12 queries\n")) << options;
  }
}

TEST_F(Qgreedy, NumbersTheQueriesOfAnXmlReportByTheirPlace) {
  // This random sequence goes in front of the reads, which makes read0 the second query.
  write("strange.fa", ">strange\n" + random_.dna(200) + "\n");
  for (const std::string engine : {"", " -V T"}) {
    const std::string options = "qgreedy -d contigs -m 7 -M 300" + engine;
    const std::string report = run("cat strange.fa reads.fa | " + options + " -i stdin").out;
    const size_t name = report.find("<Iteration_query-def>read0 ");
    ASSERT_NE(name, report.npos) << report;
    // Searching backwards from the name finds the nearest number before it, the one that belongs
    // to the same query.
    const size_t number = report.rfind("<Iteration_iter-num>", name);
    // The tag has 20 characters, so 22 take in the number and the bracket behind it; a 20 or 21
    // would not pass for 2.
    EXPECT_EQ(report.substr(number, 22), "<Iteration_iter-num>2<") << engine;

    // A query without hits still has to yield a message and a closed document.
    const std::string none = run(options + " -i strange.fa").out;
    EXPECT_NE(none.find("<Iteration_message>No hits found<"), none.npos) << engine;
    EXPECT_TRUE(none.ends_with("</QuorlOutput>\n")) << engine << none;
  }
}

// There are enough hits for several threads to align those of one sequence. The filter sees a
// random base for each N, which decides whether the repeat around it is masked.
TEST_F(Qgreedy, SharesManyReadsAmongThreads) {
  const std::string genome = random_.dna(300000);
  std::string reads;
  for (int i = 0; i < 700; ++i) {
    // The last read starts at 400 * 699 = 279600 and its window ends at 279800, inside the genome.
    std::string read = random_.mutate(genome.substr(400 * i, 200), 4, 2);
    if (i % 2 == 1) read = testing::reverse_complement(read);
    // Read i gets i % 30 triplets from base 40 on, every third of them NCN and the others ACA. The
    // longest such repeat has 29 triplets and ends at base 127, so reads range from no repeat at
    // all to one of 87 bases.
    for (int k = 0; k < i % 30; ++k) read.replace(40 + 3 * k, 3, k % 3 ? "ACA" : "NCN");
    reads += ">read" + std::to_string(i) + "\n" + read + "\n";
  }
  write("genome.fa", ">genome\n" + genome + "\n");
  write("many.fa", reads);
  ASSERT_EQ(run("seqdbmake -i genome.fa -p F -o T -n genome").status, 0);
  for (const char* options : {"qgreedy -D 3", "qgreedy -D 3 -G 5 -E 2", "qgreedy -D 3 -V T",
                              "qmain -p quorln -n T -m 0", "qmain -p quorln -m 8"}) {
    const std::string command = std::string(options) + " -d genome -i many.fa -a ";
    const Outcome one = run(command + "1"), eight = run(command + "8");
    // With 700 reads this makes sure that there is enough output for the comparison below to mean
    // something.
    EXPECT_GT(lines_of(one.out).size(), 600u) << options << one.err;
    // EXPECT_EQ would print both long outputs after a mismatch, EXPECT_TRUE doesn't.
    EXPECT_TRUE(one.out == eight.out) << options;
  }
  for (const char* threads : {"1", "8"}) {
    // The number is used twice, as the end of the file name and as the count of threads: "-Q
    // masked8 -a 8".
    run(std::string("qgreedy -d genome -i many.fa -V T -o report -Q masked") + threads + " -a " +
        threads);
  }
  EXPECT_TRUE(read("masked1") == read("masked8"));
}

TEST_F(Qgreedy, ShowsTheEndsOfHits) {
  const std::string letters = random_.dna(400);
  write("whole.fa", ">whole\n" + letters + "\n");
  std::string part = letters.substr(100, 200);
  // The letter changes whatever it was, so there is exactly one mismatch, at base 51 of the part
  // and base 151 of the whole.
  part[50] = part[50] == 'A' ? 'C' : 'A';
  write("part.fa", ">part\n" + part + "\n>back\n" + testing::reverse_complement(part) + "\n");
  ASSERT_EQ(run("seqdbmake -i whole.fa -p F -o T -n whole").status, 0);
  const auto record = [](const std::string& options) {
    return run("qgreedy -d whole -i part.fa -F F " + options).out;
  };
  // The ends are written as subject start, query start, subject end, query end. Offset 100 and
  // length 200 give 101 to 300 on the subject, and the reversed copy runs from 200 down to 1. The
  // last number counts the differences.
  EXPECT_EQ(record("-D 0"),
            "'whole'=='+part' (101 1 300 200) 1\n"
            "'whole'=='-back' (101 200 300 1) 1\n");
  // With 1 for a match and -3 for a mismatch, 199 matches and one mismatch give 199 - 3 = 196.
  EXPECT_EQ(record("-D 0 -G 5 -E 2"),  // the score
            "'whole'=='+part' (101 1 300 200) 196\n"
            "'whole'=='-back' (101 200 300 1) 196\n");
  // Bases 31 to 150 of the query lie at 131 to 250 of the subject and include the mismatch at 51.
  // With -S 1 the reversed copy has no hit.
  EXPECT_EQ(record("-D 0 -L 31,150 -S 1"), "'whole'=='+part' (131 31 250 150) 1\n");
  const std::string segments = record("-D 1 -S 1");
  EXPECT_EQ(segments,
            "\n#'>whole'=='+part' (101 1 300 200) 1\n"
            "a {\n  s 1\n  b 101 1\n  e 300 200\n  l 101 1 300 200 (100)\n}\n");
  // 199 of 200 bases agree, which is 99.5 percent, though the segment shows it rounded as 100. The
  // limit is applied to the exact value: 99.5 keeps the hit and 99.6 drops it.
  EXPECT_EQ(record("-D 1 -S 1 -p 99.5"), segments);
  EXPECT_EQ(record("-D 1 -S 1 -p 99.6"), "");
}

// Each of the matches between the gaps leads to the whole hit.
TEST_F(Qgreedy, ShowsTheEndsOfAHitOnce) {
  const std::string letters = random_.dna(600);
  std::string read = letters;
  // Deletes 14 single bases, at 560, 520 and so on down to 40. Going from the end to the front
  // leaves the positions still to come unchanged.
  for (size_t at = 560; at > 30; at -= 40) read.erase(at, 1);
  write("whole.fa", ">whole\n" + letters + "\n");
  write("read.fa", ">read\n" + read + "\n");
  ASSERT_EQ(run("seqdbmake -i whole.fa -p F -o T -n whole").status, 0);
  // The read keeps 600 - 14 = 586 bases. Each gap of one base costs 5 + 2 = 7, so the score is 586
  // - 14 * 7 = 488. A second line for the same hit would break the equality.
  EXPECT_EQ(run("qgreedy -d whole -i read.fa -F F -W 12 -D 0 -G 5 -E 2").out,
            "'whole'=='+read' (1 1 600 586) 488\n");
}

TEST_F(Qgreedy, SearchesAPartOfTheQueries) {
  // Both ways of writing lines count positions on the whole query.
  const auto starts = [](const std::string& table) {
    std::vector<std::string> starts;
    for (const std::string& line : lines_of(table)) {
      std::stringstream in(line);
      std::string field;
      // The seventh column is the start on the query; the loop overwrites the field until it gets
      // there.
      for (int i = 0; i < 7; ++i) in >> field;
      starts.push_back(field);
    }
    std::ranges::sort(starts);
    return starts;
  };
  const std::vector<std::string> expected = starts(search("-m 8 -F F -L 41,200"));
  EXPECT_EQ(expected.size(), 12u);
  EXPECT_EQ(starts(search("-D 3 -F F -L 41,200")), expected);
}

TEST_F(Qgreedy, RestrictsTheSearchToAList) {
  std::string contigs;
  for (int i = 1; i <= 3; ++i) {
    contigs += ">kx|" + std::to_string(i) + "|gb|AB00000" + std::to_string(i) + ".1|\n" +
               random_.dna(300) + "\n";
  }
  write("named.fa", contigs);
  // The list names 3 before 1, but the hits are expected in the order of the queries and the
  // database. Sequence 2 is searched for too and must not find itself.
  write("list", "3\n1\n");
  ASSERT_EQ(run("seqdbmake -i named.fa -p F -o T -n named").status, 0);
  const Outcome outcome = run("qgreedy -d named -i named.fa -D 0 -S 1 -F F -l list");
  EXPECT_EQ(outcome.out,
            "'1'=='+1' (1 1 300 300) 0\n"
            "'3'=='+3' (1 1 300 300) 0\n");
}

TEST_F(Qgreedy, PrintsMaskedQueries) {
  const std::string letters = random_.dna(60);
  write("repeats.fa", ">query with repeats\n" + letters + std::string(30, 'A') + letters + "\n");
  EXPECT_EQ(run("qgreedy -d contigs -i repeats.fa -Q masked -o report").status, 0);
  // The query has 60 + 30 + 60 = 150 letters, written 50 to a line. The middle line holds the last
  // 10 letters of the first copy, the 30 masked ones and the first 10 of the second copy.
  EXPECT_EQ(read("masked"), ">query with repeats\n" + letters.substr(0, 50) + "\n" +
                                letters.substr(50) + std::string(30, 'N') + letters.substr(0, 10) +
                                "\n" + letters.substr(10) + "\n");
  EXPECT_NE(read("report").find("No hits found"), std::string::npos);
}

TEST_F(Qgreedy, CountsIdenticalLettersBehindMasks) {
  write("low.fa", ">low\n" + random_.dna(500) + std::string(16, 'A') + random_.dna(500) + "\n");
  ASSERT_EQ(run("seqdbmake -i low.fa -p F").status, 0);
  for (const std::string options : {"-D 3", "-V T -n T -G 5 -E 2 -D 3", "-V T -n T -G 5 -E 2 -m 8",
                                    "-V T -G 5 -E 2 -D 3", "-V T -G 5 -E 2 -m 8"}) {
    // If the 16 masked letters didn't count as identical, 1000 of 1016 would be 98.4 percent, and
    // -p 99 would drop the hit.
    const std::string found = run("qgreedy -d low.fa -i low.fa -S 1 -p 99 -X 90 " + options).out;
    EXPECT_NE(found.find("low\t100.00\t1016\t"), std::string::npos) << options << found;
  }
  const std::string segments =
      run("qgreedy -d low.fa -i low.fa -S 1 -p 99 -X 90 -D 1 -G 5 -E 2").out;
  EXPECT_NE(segments.find("l 1 1 1016 1016 (100)"), std::string::npos) << segments;
}

TEST_F(Qgreedy, HoldsXDropsToWhatAlignmentsCanLose) {
  for (const std::string engine : {"-V F ", "-V T "}) {
    // Every negative value has to act alike, however large.
    EXPECT_EQ(search(engine + "-D 3 -X -5000"), search(engine + "-D 3 -X -1"));
    // 2000000000 still fits into an int of 32 bits, but twice as much doesn't, so careless
    // arithmetic on it would overflow.
    EXPECT_EQ(pairs(search(engine + "-D 3 -X 2000000000")), pairs(search(engine + "-D 3")));
  }
}

TEST_F(Qgreedy, AlignsWithGapsFromMatchesAtTheEndOfARead) {
  const std::string contig = random_.dna(300);
  std::string reads;
  for (size_t start = 100; start < 104; ++start) {  // words lie at every fourth base
    std::string read = contig.substr(start, 40);
    // The three changes leave exact stretches of 8, 7, 7 and 15 bases. Only the last, from base 25
    // to the end, has room for a word of 12, so the alignment has to grow backwards over all the
    // mismatches.
    for (size_t i : {8, 16, 24}) read[i] = read[i] == 'A' ? 'C' : 'A';
    reads += ">read" + std::to_string(start) + "\n" + read + "\n";
  }
  write("contig.fa", ">contig\n" + contig + "\n");
  write("ends.fa", reads);
  ASSERT_EQ(run("seqdbmake -i contig.fa -p F -n contig").status, 0);
  for (const char* output : {"-D 3", "-m 8"}) {
    const std::string found =
        run(std::string("qgreedy -V T -d contig -i ends.fa -F F -W 12 -n T -G 5 -E 2 ") + output)
            .out;
    std::set<std::string> scores;
    const std::vector<std::string> lines = lines_of(found);
    // The score is the last column. Where a read starts relative to the words must not change it,
    // so the four reads share one score.
    for (const std::string& line : lines) scores.insert(line.substr(line.rfind('\t')));
    EXPECT_EQ(lines.size(), 4u) << found;
    EXPECT_EQ(scores.size(), 1u) << found;
  }
}

TEST_F(Qgreedy, AlignsThousandsOfDifferencesToTheEnd) {
  const std::string chromosome = random_.dna(150000);
  write("chromosome.fa", ">chromosome\n" + chromosome + "\n");
  std::string relative = random_.mutate(chromosome.substr(100, 149800), 2, 1);
  // The first and last 100 bases stay unchanged, so that an alignment can reach both ends of both
  // sequences.
  relative = chromosome.substr(0, 100) + relative + chromosome.substr(149900);
  write("relative.fa", ">relative\n" + relative + "\n");
  ASSERT_EQ(run("seqdbmake -i chromosome.fa -p F -n chromosome").status, 0);
  // Start and end on the query, then on the subject. Together with the single line demanded below,
  // this rules out an alignment that stops early or falls into pieces.
  const std::string ends = "\t1\t" + std::to_string(relative.size()) + "\t1\t150000\t";
  for (const std::string program : {"qgreedy -D 2", "qmain -p quorln -n T"}) {
    for (const std::string options : {" -V F", " -V T", " -V T -a 3"}) {
      const std::string table =
          run(program + options + " -d chromosome -i relative.fa -F F -m 8").out;
      const std::vector<std::string> lines = lines_of(table);
      ASSERT_EQ(lines.size(), 1) << program << options << "\n" << table;
      EXPECT_NE(lines[0].find(ends), std::string::npos) << program << options << "\n" << table;
    }
  }
}

TEST_F(Qgreedy, LimitsTheHitsOfASubject) {
  const std::string unit = random_.dna(100);
  write("twice.fa", ">twice\n" + unit + random_.dna(200) + unit + "\n");
  write("units.fa", ">unit1\n" + unit + "\n>unit2\n" + unit.substr(0, 80) + "\n");
  ASSERT_EQ(run("seqdbmake -i twice.fa -p F -o T -n twice").status, 0);
  // Each of the two queries matches both copies of the unit, which gives four lines. With -H 1
  // each query keeps one hit on the subject, which gives two.
  for (const char* output : {"-D 0", "-D 3 -V T", "-m 8 -V T", "-m 8 -D 2"}) {
    const std::string search = std::string("qgreedy -d twice -i units.fa -F F ") + output;
    EXPECT_EQ(lines_of(run(search).out).size(), 4u) << output;
    EXPECT_EQ(lines_of(run(search + " -H 1").out).size(), 2u) << output;
  }
}

TEST_F(Qgreedy, LimitsTheHitsOfAQueryAsBesideOthers) {
  const std::string repeat = random_.dna(2000), other = ">other\n" + random_.dna(100) + "\n";
  std::string repeats;
  for (int i = 0; i < 40; ++i) repeats += random_.mutate(repeat, 5, 10) + random_.dna(200);
  write("repeats.fa", ">repeats\n" + repeats + "\n");
  ASSERT_EQ(run("seqdbmake -i repeats.fa -p F -n repeats").status, 0);
  for (const char* engine : {"F", "T"}) {
    const std::string search =
        std::string("qgreedy -d repeats -i repeat.fa -W 12 -F F -m 8 -e 1e-9 -H 20 -V ") + engine;
    // The second query is random and should add no lines. The file is written again without it
    // below, and the command, which names the same file, must give the same 20 hits in the same
    // order.
    write("repeat.fa", ">repeat\n" + repeat + "\n" + other);
    const std::vector<std::string> beside = lines_of(run(search).out);
    write("repeat.fa", ">repeat\n" + repeat + "\n");
    EXPECT_EQ(beside.size(), 20u) << engine;
    EXPECT_EQ(lines_of(run(search).out), beside) << engine;
  }
}

TEST_F(Qgreedy, FailsWithAMessage) {
  // The options come behind -d contigs and -i reads.fa, so a second -d or -i has to replace the
  // first. The dot is a directory, which can't be opened for writing, and the word size of 1000
  // exceeds reads of about 300 bases.
  const struct {
    const char *options, *message;
  } cases[] = {
      {"-D 4", "-J option must be TRUE"},
      {"-D 5 -V T", "-J option must be TRUE"},
      {"-D 6", "Unknown type of output: -D 6"},
      {"-d missing", "missing"},
      {"-i missing", "missing"},
      {"-D 0 -o .", "Unable to open output file"},
      {"-W 11 -t 17", "template length must be 16, 18, or 21"},
      {"-W 11 -t 17 -D 0", "Failed to construct a lookup table"},
      {"-W 16 -t 16 -D 0", "Failed to construct a lookup table"},
      {"-W 1000 -D 0", "All queries are shorter than word size"},
      {"-D 0 -L 5000,6000", "outside of the query sequence range"},
      {"-o reads.fa", "would replace the file reads.fa"},
  };
  const std::string reads = read("reads.fa");
  for (const auto& [options, message] : cases) {
    const Outcome outcome = run(std::string("qgreedy -d contigs -i reads.fa ") + options);
    EXPECT_NE(outcome.status, 0) << options;
    // The message may be on either stream.
    EXPECT_NE((outcome.out + outcome.err).find(message), std::string::npos)
        << options << "\n"
        << outcome.out << outcome.err;
  }
  // The refused -o reads.fa must not have emptied or changed the input.
  EXPECT_EQ(read("reads.fa"), reads);
}

TEST_F(Qgreedy, TellsWhenAnOptionHasNoEffect) {
  const std::string search = "qgreedy -d contigs -i reads.fa -J T ";
  // -J T is needed for -D 4, which is refused without it.
  for (const char* options : {"-D 0 -Q masked", "-D 3 -O aligns", "-D 4 -O aligns"}) {
    const Outcome outcome = run(search + options);
    EXPECT_EQ(outcome.status, 0) << options;
    EXPECT_NE(outcome.err.find("has no effect without -D 2"), std::string::npos) << options;
  }
  // Without -D both options do have an effect, so there is nothing to warn about.
  EXPECT_EQ(run(search + "-Q masked -O aligns").err, "");
}

}  // namespace
}  // namespace quorl
