// One search, one answer: whatever the number of threads, the volumes of the database and the way
// in which the queries are handed over.
#include <algorithm>
#include <cstring>
#include <sstream>
#include <vector>

#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

// Searches random databases with related queries in many ways and expects equal reports each time.
// The fixture builds the same sequences as one volume and as several, and keeps the queries as
// separate FASTA entries, so that tests can join, cut or hand them over one by one. A test mostly
// takes a plain run as its measure, checks that it holds enough hits to mean something, and
// compares the other runs with it. The file queries.fa is shared and rewritten, so a report has to
// be taken before the next write.
class SameAnswers : public ProgramTest {
 protected:
  // Proteins and genes with relatives among the queries, as one volume in "one" and as several in
  // "many".
  SameAnswers() {
    std::string proteins, genes;
    for (int i = 0; i < 1500; ++i) {
      const std::string name = std::to_string(i), protein = random_.protein(100 + i % 500);
      proteins += ">p" + name + " protein " + name + "\n" + protein + "\n";
      // Query numbers are multiples of 100 and so of 5, which puts the gene of each query's
      // protein into the database as well.
      if (i % 5 == 0) {
        genes += ">g" + name + " gene " + name + "\n" + random_.dna(3000) +
                 testing::coding_dna(protein) + "\n";
      }
      if (i % 100 == 0) {
        const std::string relative = random_.mutate(protein, 40, 5);
        protein_queries_.push_back(">q" + name + " a relative\n" + relative + "\n");
        gene_queries_.push_back(">d" + name + " its gene\n" + testing::coding_dna(relative) + "\n");
      }
    }
    write("proteins.fa", proteins);
    write("genes.fa", genes);
    for (const auto& [folder, size] : {std::pair("one", "100"), std::pair("many", "1")}) {
      const std::string make = std::string("mkdir -p ") + folder + " && cd " + folder +
                               " && seqdbmake -t test -o T -v " + size;
      EXPECT_EQ(run(make + " -i ../proteins.fa -n proteins").status, 0);
      EXPECT_EQ(run(make + " -i ../genes.fa -n genes -p F").status, 0);
    }
    // If "many" were not split, comparing it with "one" would tell nothing about volumes.
    EXPECT_TRUE(std::filesystem::exists("many/proteins.02.pin"));
    EXPECT_TRUE(std::filesystem::exists("many/genes.01.nin"));
  }

  // The report, but for the minute in which the database was made.
  static std::string search(const std::string& folder, const std::string& options) {
    Outcome outcome = run("cd " + folder + " && qmain " + options);
    EXPECT_EQ(outcome.status, 0) << options << "\n" << outcome.err;
    // Without such a line, date is the size of the report and erase removes nothing; with npos it
    // would throw.
    const size_t date = std::min(outcome.out.find("    Posted date: "), outcome.out.size());
    return outcome.out.erase(date, outcome.out.find('\n', date) - date);
  }

  // Without the statistics at the end, which are those of the whole run.
  static std::string body(const std::string& report) {
    return report.substr(0, report.find("  Database: "));
  }

  // The lines of a tabular report with an e-value below the limit.
  static std::vector<std::string> lines_within(const std::string& options, double limit) {
    // This hides the function of the same name in ProgramTest: it runs the search itself and
    // returns separate lines that can be counted. It searches in the test directory, not in "one"
    // or "many".
    std::istringstream lines(search(".", options));
    std::vector<std::string> within;
    for (std::string line; std::getline(lines, line);) {
      std::istringstream columns(line);
      std::string column;
      // The e-value is the eleventh column. Columns are split at any white space, so names must be
      // single words.
      for (int i = 0; i < 11; ++i) columns >> column;
      if (std::stod(column) < limit) within.push_back(line);
    }
    return within;
  }

  // The search of a file that has all the queries.
  static std::string with_all(const std::string& options, const std::vector<std::string>& queries) {
    std::string all;
    for (const std::string& query : queries) all += query;
    write("queries.fa", all);
    // The path is as seen from "one" or "many", where search() changes to. The line names the file
    // and not its content, so a caller can rewrite the file and use the line again.
    return options + " -i ../queries.fa";
  }

  std::vector<std::string> protein_queries_, gene_queries_;
  // Pointers let this table be set up before the constructor's body fills the two vectors.
  const std::vector<std::pair<const char*, const std::vector<std::string>*>> searches_ = {
      {"-p quorlp -d proteins", &protein_queries_},
      {"-p quorlp -d proteins -C F -e 1e-5", &protein_queries_},
      {"-p quorlp -d proteins -g F", &protein_queries_},
      {"-p quorln -d genes -r 2", &gene_queries_},
      {"-p quorln -d genes -n T -W 12 -e 1000", &gene_queries_},
      {"-p quorlx -d proteins", &gene_queries_},
      {"-p quorlx -d proteins -g F", &gene_queries_},
      {"-p tquorln -d genes -e 100", &protein_queries_},
      {"-p tquorlx -d genes -e 1e-5", &gene_queries_},
  };
  testing::RandomSequences random_;
};

TEST_F(SameAnswers, ForThreadsAndVolumes) {
  for (const auto& [options, queries] : searches_) {
    const std::string line = with_all(options, *queries);
    const std::string report = search("one", line);
    // Equal reports without hits would prove nothing.
    EXPECT_GT(std::ranges::count(report, '>'), 10) << options;
    EXPECT_TRUE(search("one", line + " -a 8") == report) << options;
    EXPECT_TRUE(search("many", line) == report) << options;
    EXPECT_TRUE(search("many", line + " -a 8") == report) << options;
  }
}

TEST_F(SameAnswers, ForQueriesByThemselves) {
  for (const auto& [options, queries] : searches_) {
    const std::string line = with_all(options, *queries);
    const std::string report = search("one", line);
    std::string one_by_one;
    for (const std::string& query : *queries) {
      write("queries.fa", query);
      one_by_one += body(search("one", line));
    }
    // The statistics are cut from both sides, since those of a joint run cover all queries while
    // each single run has its own.
    EXPECT_TRUE(one_by_one == body(report)) << options;
  }
}

// As the README shares a search between machines.
TEST_F(SameAnswers, ForPiecesThatAreSearchedAsJobs) {
  // Each title with n % 4 == 0 starts a new piece; n has grown by then, so titles 0, 4, 8 and 12
  // give 1/4, 5/4, 9/4 and 13/4, cut to pieces 0 to 3. The zeros in the names keep the pieces in
  // order for cat. The rm takes away the results of the search before, which would otherwise be
  // joined to these.
  const std::string cut =
      "rm -f piece*; awk '/^>/ && n++ % 4 == 0 "
      "{piece = sprintf(\"piece%04d.fa\", n / 4)} {print > piece}' queries.fa";
  for (const char* search :
       {"quorlp -d one/proteins", "quorln -r 2 -d one/genes", "quorlx -d one/proteins",
        "tquorln -d one/genes", "tquorlx -d one/genes"}) {
    // Looks for "tquorln" with its t, because a plain "quorln" takes the genes as queries.
    const bool is_protein = std::strstr(search, "quorlp") || std::strstr(search, "tquorln");
    std::string queries;
    for (const std::string& query : is_protein ? protein_queries_ : gene_queries_) queries += query;
    write("queries.fa", queries);
    const std::string line = std::string("qmain -m 8 -e 100 -p ") + search + " -i ";
    // xargs runs up to four searches at once, each with its own output file, and ends with a
    // status other than 0 if one of them fails.
    ASSERT_EQ(run(cut + " && ls piece*.fa | xargs -P 4 -I{} " + line + "{} -o {}.tsv").status, 0);
    const std::string hits = run(line + "queries.fa").out;
    EXPECT_GT(std::ranges::count(hits, '\n'), 15) << search;
    EXPECT_TRUE(run("cat piece*.tsv").out == hits) << search;
  }
}

// A strict limit shows what a default search shows within it, however far the last steps raise
// scores.
TEST_F(SameAnswers, ForStrictLimits) {
  // Relatives from good ones to those that are hardly found.
  std::string database, proteins, genes;
  for (int i = 0; i < 100; ++i) {
    const std::string protein = random_.protein(80 + 2 * i),
                      relative = random_.mutate(protein, 70, 8);
    // The 50 random letters in front keep the related part from starting at the first position of
    // the subject.
    database += ">s" + std::to_string(i) + "\n" + random_.protein(50) + protein + "\n";
    proteins += ">q" + std::to_string(i) + "\n" + relative + "\n";
    genes += ">q" + std::to_string(i) + "\n" + testing::coding_dna(relative) + "\n";
  }
  write("s.fa", database);
  write("q.fa", proteins);
  write("g.fa", genes);
  EXPECT_EQ(run("seqdbmake -i s.fa && seqdbmake -i g.fa -p F").status, 0);
  for (const char* options :
       {"-p quorlp -d s.fa -i q.fa", "-p quorlx -d s.fa -i g.fa", "-p tquorln -d g.fa -i q.fa",
        "-p tquorlx -d g.fa -i g.fa", "-p quorlp -d s.fa -i q.fa -g F -C F"}) {
    for (const char* limit : {"1e-3", "1e-10"}) {
      const std::string line = std::string(options) + " -F F -m 8 ";
      const double within = 0.9 * std::stod(limit);  // what is printed is rounded
      // Both lists are cut at the same value, 9e-4 for a limit of 1e-3, so hits close to the limit
      // don't decide the test.
      const auto strict = lines_within(line + "-e " + limit, within);
      EXPECT_GT(strict.size(), 20u) << line;
      EXPECT_EQ(strict, lines_within(line, within)) << line << limit;
    }
  }
}

// No match between two gaps is good by itself.
TEST_F(SameAnswers, ForStrictLimitsAndManyGaps) {
  const std::string genome = random_.dna(400000);
  std::string reads;
  for (size_t i = 0; i < 50; ++i) {
    reads += ">r" + std::to_string(i) + "\n";
    // Pieces of 13 bases start 14 apart, so one base of the genome is left out between neighbours.
    // A read has 8 * 13 = 104 bases from a stretch of 111, with seven gaps to bridge.
    for (size_t k = 0; k < 8; ++k) reads += genome.substr(5000 * i + 14 * k, 13);
    reads += "\n";
  }
  write("genome.fa", ">genome\n" + genome + "\n");
  write("reads.fa", reads);
  EXPECT_EQ(run("seqdbmake -i genome.fa -p F").status, 0);
  for (const std::string options : {"", " -V T", " -g F", " -g F -V T"}) {
    const std::string line = "-p quorln -d genome.fa -i reads.fa -F F -m 8" + options;
    const auto expected = lines_within(line, 1e-5);
    // Most of the 50 reads have to be found without the limit, or the comparison would be an empty
    // one.
    EXPECT_GT(expected.size(), 40u) << options;
    EXPECT_EQ(lines_within(line + " -e 1e-5", 1e-5), expected) << options;
  }
}

// The older engine joins the queries of a greedy search to one sequence.
TEST_F(SameAnswers, ForQueriesOfAGreedySearch) {
  const std::string search =
      "cd one && qmain -V T -n T -W 12 -e 1000 -m 8 -p quorln -d genes -i ../queries.fa";
  std::string all, one_by_one;
  for (size_t i = 0; i < gene_queries_.size(); ++i) {
    // Cuts the entry, title included, to 100 characters for the first query, 200 for the second
    // and so on. An entry that is shorter stays whole. The queries thus differ in length where
    // they are joined.
    const std::string query = gene_queries_[i].substr(0, 100 + 100 * i) + "\n";
    all += query;
    write("queries.fa", query);
    one_by_one += run(search).out;
  }
  EXPECT_GT(std::ranges::count(one_by_one, '\n'), 100);
  write("queries.fa", all);
  EXPECT_EQ(run(search).out, one_by_one);
}

// Here each query is a batch, but several look up their words together.
TEST_F(SameAnswers, ForBatchesThatAreSearchedTogether) {
  const auto number_behind = [](const std::string& report, const std::string& label) {
    int64_t number = 0;
    size_t i = report.find(label);
    EXPECT_NE(i, std::string::npos) << label;
    for (i += label.size(); i < report.size() && report[i] != '\n'; ++i) {
      // Skips the commas between thousands, so that "1,234" gives 1234. Up to the end of the line
      // there must be nothing but digits and commas.
      if (report[i] != ',') number = 10 * number + report[i] - '0';
    }
    return number;
  };
  const std::vector<std::string> labels = {
      "Number of Hits to DB: ", "Number of extensions: ", "Number of successful extensions: ",
      "Number of HSP's gapped: ", "Number of HSP's successfully gapped: "};
  std::vector<int64_t> sums(labels.size());
  std::string all, one_by_one;
  for (const std::string& query : protein_queries_) {
    all += query;
    write("queries.fa", query);
    const std::string report = search("one", "-p quorlp -d proteins -i ../queries.fa");
    one_by_one += body(report);
    // The counters at the end of a report cover the whole run, so those of the joint run must
    // equal the sums over the single ones.
    for (size_t i = 0; i < labels.size(); ++i) sums[i] += number_behind(report, labels[i]);
  }
  write("queries.fa", all);
  for (const char* threads : {"1", "8"}) {
    const std::string line = "qmain -p quorlp -d proteins -i ../queries.fa -a ";
    // The variable has to stand right before qmain, which search() leaves no place for, so the
    // line is run directly.
    const Outcome together = run("cd one && QUORL_MAXQUERY_SIZE=1 " + line + threads);
    EXPECT_TRUE(body(together.out) == one_by_one);
    for (size_t i = 0; i < labels.size(); ++i) {
      EXPECT_EQ(number_behind(together.out, labels[i]), sums[i]) << labels[i];
    }
  }
}

// Each thread prints the hits that it has found, while others search and print.
TEST_F(SameAnswers, ForReportsOfManyBatches) {
  std::string all;
  for (const std::string& query : gene_queries_) all += query;
  write("queries.fa", all);
  for (const char* view : {"0", "4", "8", "9"}) {
    const std::string line = std::string("cd one && QUORL_MAXQUERY_SIZE=1 qmain -p quorln -r 2 ") +
                             "-d genes -i ../queries.fa -m " + view + " -a ";
    const std::string report = run(line + "1").out;
    EXPECT_GT(std::ranges::count(report, '\n'), 10) << view;
    EXPECT_TRUE(run(line + "8").out == report) << view;
  }
}

// Threads share the subjects of one query, whose numbers have limits.
TEST_F(SameAnswers, ForLongReports) {
  write("queries.fa", protein_queries_[0] + protein_queries_[1]);
  const std::string line = "-p quorlp -d proteins -i ../queries.fa -e 10000 ";
  // The numbers for -v and -b differ on purpose: either one may be the larger, and either may be
  // 0.
  for (const char* options : {"-v 130 -b 80", "-v 0 -b 60", "-v 60 -b 0", "-v 90 -b 110 -T T",
                              "-m 8 -b 70", "-m 9 -b 250", "-m 4 -b 60", "-m 7"}) {
    const std::string report = search("one", line + options);
    EXPECT_GT(std::ranges::count(report, '\n'), 120) << options;
    EXPECT_TRUE(search("one", line + options + " -a 8") == report) << options;
  }
}

TEST_F(SameAnswers, MessagesWaitForTheQueriesBeforeThem) {
  // With threads, batches are read while others are still searched.
  std::string queries;
  // Each query is followed by an entry without letters, and the input ends in a line that is no
  // FASTA, so messages fall between the reports and at the end.
  for (const std::string& query : protein_queries_) queries += query + ">nothing\n\n";
  write("queries.fa", queries + "{ not FASTA\n");
  const std::string line =
      "cd one && QUORL_MAXQUERY_SIZE=300 qmain -p quorlp -d proteins -i ../queries.fa -a ";
  // With 2>&1 inside the line, messages go to the same file as the report, and comparing the two
  // outputs compares their order too.
  const Outcome plain = run(line + "1 2>&1"), threaded = run(line + "8 2>&1");
  EXPECT_NE(plain.status, 0);
  EXPECT_NE(plain.out.find("not in FASTA format"), std::string::npos);
  EXPECT_NE(plain.out.find("a relative"), std::string::npos);
  EXPECT_EQ(threaded.status, plain.status);
  EXPECT_TRUE(threaded.out == plain.out);
}

// Searches without gaps keep 400 hits of a subject, and a repeat has more.
TEST_F(SameAnswers, BesideAQueryWithManyHits) {
  testing::RandomSequences random;
  const std::string repeat = random.dna(90), gene = random.dna(60);
  std::string chromosome = gene;
  // The gene stands once at the front, followed by 500 copies of the repeat, each behind 30 random
  // bases. That is more than the 400 hits that are kept, and the repeat must not use up the place
  // of the gene's hit.
  for (int i = 0; i < 500; ++i) chromosome += random.dna(30) + repeat;
  write("chromosome.fa", ">chromosome\n" + chromosome + "\n");
  ASSERT_EQ(run("seqdbmake -i chromosome.fa -p F").status, 0);
  write("queries.fa", ">repeat\n" + repeat + "\n>gene\n" + gene + "\n");
  for (const char* options : {"-p quorln -g F", "-p tquorlx"}) {
    const std::string line = "qmain -d chromosome.fa -i queries.fa -F F -e 1e-5 ";
    const std::vector<ReportedHit> hits = read_hits(run(line + options).out);
    EXPECT_GE(std::ranges::count(hits, "repeat", &ReportedHit::query), 400) << options;
    EXPECT_GE(std::ranges::count(hits, "gene", &ReportedHit::query), 1) << options;
  }
}

// Of a chromosome only the surroundings of the hits are read again for their alignments; this one
// grows far out of them. Its two parts are a mismatch every tenth base and a stretch of mismatches
// apart that stops the first look.
TEST_F(SameAnswers, ForASequenceByItselfAndInAChromosome) {
  testing::RandomSequences random;
  const std::string query = random.dna(2000);
  std::string relative = query;
  // A becomes C and all else becomes A, so each changed base is a true mismatch.
  const auto change = [&relative](size_t i) { relative[i] = relative[i] == 'A' ? 'C' : 'A'; };
  // Bases 400 to 407 are the stretch of mismatches; from 415 on, every tenth base is changed, up
  // to 1995.
  for (size_t i = 400; i < 408; ++i) change(i);
  for (size_t i = 415; i < relative.size(); i += 10) change(i);
  write("query.fa", ">query\n" + query + "\n");
  std::vector<std::string> alignments;
  for (const int around : {0, 100000}) {
    write("subject.fa", ">subject\n" + random.dna(around) + relative + random.dna(around) + "\n");
    ASSERT_EQ(run("seqdbmake -i subject.fa -p F").status, 0);
    const Outcome outcome = run("qmain -p quorln -d subject.fa -i query.fa -F F -e 1e-20");
    const std::vector<ReportedHit> hits = read_hits(outcome.out);
    ASSERT_EQ(hits.size(), 1u) << outcome.out << outcome.err;
    // Neither the 400 bases before the stretch nor the 1592 behind it reach this length, so the
    // alignment must run across it.
    EXPECT_GT(hits[0].length, 1900);
    alignments.push_back(hits[0].query_letters + hits[0].subject_letters);
  }
  // Compares letters and not positions, since those in the subject move by the 100000 bases in
  // front.
  EXPECT_EQ(alignments[0], alignments[1]);
}

// Queries come through a pipe, which the search opens after the database.
TEST_F(SameAnswers, WhenAnotherDatabaseTakesThePlace) {
  write("queries.fa", protein_queries_[0] + protein_queries_[1]);
  // The long sequence in front moves each protein to another place in the new database, so that a
  // search which read from it would give another report.
  write("other.fa", ">other\n" + std::string(2000000, 'M') + "\n" + read("proteins.fa"));
  ASSERT_EQ(run("mkfifo pipe").status, 0);
  for (const char* size : {"100", "1"}) {
    const std::string make = std::string("seqdbmake -n db -o T -v ") + size;
    for (const char* program :
         {"qmain -p quorlp", "qmain -p quorlp -V T", "qmain -p quorlp -m 7", "qprofile -j 2"}) {
      ASSERT_EQ(run(make + " -i proteins.fa").status, 0);
      const std::string search = std::string(program) + " -d db -i ";
      const Outcome usual = run(search + "queries.fa");
      EXPECT_NE(usual.out.find("protein 100"), std::string::npos) << usual.err;
      // Opening the pipe for writing waits until the search opens it for reading. Then the
      // database is made anew under the same name while the search waits for its queries, as
      // descriptor 3 keeps the pipe open until cat has written them.
      const std::string replace = "(exec 3>pipe; " + make + " -i other.fa; cat queries.fa >&3) & ";
      // The status of the search is kept because wait would replace it. The wait lets the
      // background job end before the next round makes the database again.
      const Outcome replaced = run(replace + search + "pipe; status=$?; wait; exit $status");
      EXPECT_EQ(replaced.status, 0) << program << replaced.err;
      // Both runs start from the database made once above, so the whole output has to agree and
      // nothing is cut from it.
      EXPECT_TRUE(replaced.out == usual.out) << program << " " << size;
    }
  }
}

}  // namespace
}  // namespace quorl
