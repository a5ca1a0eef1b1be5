// What the options of the database search change, against plain computations.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "search_core/stats/joint_probabilities.h"
#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"

namespace quorl {
namespace {

using testing::coding_dna;
using testing::exhaustive_score;
using testing::reverse_complement;

class QmainOptions : public ProgramTest {
 protected:
  // The report, which is the same for any number of threads.
  static std::string search(const std::string& options) {
    const Outcome outcome = run("qmain " + options);
    EXPECT_EQ(outcome.status, 0) << options << outcome.err;
    EXPECT_TRUE(run("qmain -a 4 " + options).out == outcome.out) << options;
    return outcome.out;
  }
  void make_database(const std::string& name, const std::vector<std::string>& sequences,
                     bool is_protein) {
    write(name + ".fa", fasta(sequences));
    ASSERT_EQ(run("seqdbmake -i " + name + ".fa -n " + name + (is_protein ? "" : " -p F")).status,
              0);
  }
  static std::string fasta(const std::vector<std::string>& sequences) {
    std::string text;
    for (size_t i = 0; i < sequences.size(); ++i) {
      text += ">s" + std::to_string(i) + "\n" + sequences[i] + "\n";
    }
    return text;
  }
  testing::RandomSequences random_;
};

// Rows of lambda, K and H as the report's end has them, the last one of the gapped scores.
std::string last_statistics(const std::string& report) {
  std::istringstream lines(report.substr(report.rfind("Lambda     K      H")));
  std::string line;
  std::getline(lines, line);
  std::getline(lines, line);
  std::istringstream numbers(line);
  std::string lambda, k;
  numbers >> lambda >> k;
  return lambda + " " + k;
}

TEST_F(QmainOptions, MatricesAndCostsDecideScoresAndStatistics) {
  struct Case {
    const char* options;
    const char* matrix;  // null for nucleotides
    int reward, penalty;
    testing::GapCosts gap;
    const char* statistics;
  };
  const std::string protein = random_.protein(300), dna = random_.dna(800);
  std::vector<std::string> proteins, genomes;
  for (int i = 0; i < 40; ++i) {
    proteins.push_back(random_.protein(200));
    genomes.push_back(random_.dna(2000));
    if (i % 10 == 0) {
      proteins.back() += random_.mutate(protein, 12, 5);
      genomes.back() += random_.mutate(dna, 4, 4) + random_.dna(100);
    }
  }
  make_database("proteins", proteins, true);
  make_database("genomes", genomes, false);
  write("protein.fa", fasta({protein}));
  write("dna.fa", fasta({dna}));
  for (const Case& c :
       {Case{"-M blosum62", "BLOSUM62", 0, 0, {11, 1}, "0.267 0.0410"},
        {"-M BLOSUM45", "BLOSUM45", 0, 0, {14, 2}, "0.195 0.0320"},
        {"-M BLOSUM50", "BLOSUM50", 0, 0, {13, 2}, "0.193 0.0350"},
        {"-M BLOSUM80", "BLOSUM80", 0, 0, {10, 1}, "0.299 0.0710"},
        {"-M BLOSUM90", "BLOSUM90", 0, 0, {10, 1}, "0.290 0.0750"},
        {"-M PAM30", "PAM30", 0, 0, {9, 1}, "0.294 0.110"},
        {"-M PAM70", "PAM70", 0, 0, {10, 1}, "0.291 0.0910"},
        {"-M PAM250", "PAM250", 0, 0, {14, 2}, "0.182 0.0240"},
        {"-G 8 -E 2", "BLOSUM62", 0, 0, {8, 2}, "0.264 0.0450"},
        {"-G 9", "BLOSUM62", 0, 0, {9, 1}, "0.206 0.0100"},
        {"-s T", "BLOSUM62", 0, 0, {11, 1}, "0.267 0.0410"},
        {"-G 2 -E 2", nullptr, 1, -3, {2, 2}, "1.37 0.700"},
        {"-G 0 -E 2", nullptr, 1, -3, {0, 2}, "1.25 0.420"},
        {"-r 1 -q -2", nullptr, 1, -2, {5, 2}, ""},
        {"-r 4 -q -5", nullptr, 4, -5, {12, 8}, ""},
        {"-r 5 -q -4 -G 10 -E 6", nullptr, 5, -4, {10, 6}, "0.163 0.0680"},
        {"-n T", nullptr, 1, -3, {5, 2}, ""},
        {"-n T -W 16 -r 1 -q -2 -G 1 -E 1", nullptr, 1, -2, {1, 1}, "1.14 0.260"}}) {
    SCOPED_TRACE(c.options);
    const std::string report = search((c.matrix ? "-p quorlp -C F -d proteins -i protein.fa "
                                                : "-p quorln -d genomes -i dna.fa ") +
                                      std::string("-F F -e 1e-10 ") + c.options);
    const std::vector<ReportedHit> hits = read_hits(report);
    EXPECT_EQ(hits.size(), 4u);
    const auto pair = [&](char a, char b) {
      if (c.matrix) return ZORVSM_GetScore(ZORVSM_GetStandardMatrix(c.matrix), a, b);
      return a == b ? c.reward : c.penalty;
    };
    for (const ReportedHit& hit : hits) {
      const size_t subject = std::stoul(hit.subject.substr(1));
      EXPECT_EQ(hit.score, c.matrix ? exhaustive_score(protein, proteins[subject], pair, c.gap)
                                    : exhaustive_score(dna, genomes[subject], pair, c.gap));
    }
    if (*c.statistics) {
      EXPECT_EQ(last_statistics(report), c.statistics);
    }
  }
}

// The best alignment of a protein with a gene whose reading frame may shift.
int score_across_frames(const std::string& protein, const std::string& dna, int shift) {
  constexpr int kNever = -1000000;
  const size_t columns = dna.size() + 1;  // by the end of the codon
  std::vector<int> row(columns, 0), gap_in_gene(columns, kNever);
  int best = 0;
  for (const char residue : protein) {
    std::vector<int> next(columns, 0), gap_in_protein(columns, kNever);
    for (size_t c = 0; c < columns; ++c) {
      gap_in_gene[c] = std::max(gap_in_gene[c] - 1, row[c] - 12);
      if (c >= 3) gap_in_protein[c] = std::max(gap_in_protein[c - 3] - 1, next[c - 3] - 12);
      int aligned = kNever;
      if (c >= 3) {
        int before = row[c - 3];
        for (const size_t step : {1, 2, 4, 5}) {
          if (c >= step) before = std::max(before, row[c - step] - shift);
        }
        aligned = before + testing::blosum62(residue, testing::translate(dna.substr(c - 3, 3))[0]);
      }
      next[c] = std::max({0, aligned, gap_in_gene[c], gap_in_protein[c]});
      best = std::max(best, next[c]);
    }
    row = next;
  }
  return best;
}

TEST_F(QmainOptions, AlignmentsCrossFrameShifts) {
  std::vector<std::string> proteins, genes;
  for (int i = 0; i < 4; ++i) {
    proteins.push_back(random_.protein(200));
    std::string gene = coding_dna(random_.mutate(proteins.back(), 15));
    gene.erase(181, i % 2 + 1);
    gene.insert(400, random_.dna(i / 2 + 1));
    gene = random_.dna(100 + i) + gene + random_.dna(50);
    genes.push_back(i % 2 == 0 ? gene : reverse_complement(gene));
  }
  make_database("proteins", proteins, true);
  make_database("genes", genes, false);
  for (const char* options :
       {"-p quorlx -d proteins -i genes.fa", "-p tquorln -d genes -i proteins.fa"}) {
    const auto hits = read_hits(search(std::string("-w 15 -F F -e 1e-20 ") + options));
    EXPECT_EQ(hits.size(), 4u) << options;
    for (const ReportedHit& hit : hits) {
      ASSERT_EQ(hit.query, hit.subject);
      const size_t i = std::stoul(hit.query.substr(1));
      const std::string gene = i % 2 == 0 ? genes[i] : reverse_complement(genes[i]);
      EXPECT_EQ(hit.score, score_across_frames(proteins[i], gene, 15)) << options << i;
    }
  }
}

// A search that starts from the frequencies behind a matrix finds what the matrix finds.
TEST_F(QmainOptions, CheckpointsTakeThePlaceOfTheMatrix) {
  const std::string protein = random_.protein(250), letters = "ARNDCQEGHILKMFPSTWYV";
  std::vector<std::string> genomes;
  for (int i = 0; i < 20; ++i) genomes.push_back(random_.dna(3000));
  genomes[3] += coding_dna(random_.mutate(protein, 30));
  genomes[8] += reverse_complement(coding_dna(random_.mutate(protein, 30)));
  make_database("genomes", genomes, false);
  write("protein.fa", fasta({protein}));
  const auto length = static_cast<int32_t>(protein.size());
  std::string checkpoint(reinterpret_cast<const char*>(&length), sizeof length);
  checkpoint += protein;
  for (const char residue : protein) {
    const size_t a = letters.find(residue);
    std::array<double, 20> row;
    double sum = 0;
    for (size_t b = 0; b < 20; ++b) {
      const size_t high = std::max(a, b), low = std::min(a, b);
      sum += row[b] = kBlosum62Joint[high * (high + 1) / 2 + low];
    }
    for (double& frequency : row) frequency /= sum;
    checkpoint.append(reinterpret_cast<const char*>(row.data()), sizeof row);
  }
  write("protein.chk", checkpoint);
  const std::string line = "-d genomes -i protein.fa -F F -e 1e-10 ";
  const auto by_matrix = read_hits(search("-p tquorln -C F " + line));
  ASSERT_EQ(by_matrix.size(), 2u);
  for (const char* engine : {"-V F ", "-V T "}) {
    const auto by_checkpoint =
        read_hits(search(std::string(engine) + "-p psitquorln -R protein.chk " + line));
    ASSERT_EQ(by_checkpoint.size(), 2u) << engine;
    for (size_t i = 0; i < 2; ++i) {
      EXPECT_EQ(by_checkpoint[i].subject, by_matrix[i].subject);
      EXPECT_EQ(by_checkpoint[i].where, by_matrix[i].where);
      EXPECT_NEAR(by_checkpoint[i].score, by_matrix[i].score, 0.08 * by_matrix[i].score);
    }
  }
  write("other.fa", fasta({random_.protein(250)}));
  EXPECT_NE(run("qmain -p psitquorln -R protein.chk -d genomes -i other.fa").status, 0);
}

TEST_F(QmainOptions, ChooseWhatIsSearchedAndShown) {
  // Two exons, the second one with a residue that only genetic code 4 knows.
  const std::string first = random_.protein(60), end = random_.protein(30),
                    second = random_.protein(30) + "W" + end;
  std::string exon = coding_dna(second);
  exon.replace(90, 3, "TGA");
  const std::string after = random_.dna(60), between = random_.dna(300),
                    gene = random_.dna(99) + coding_dna(first) + between + exon + after;
  make_database("protein", {first + second, random_.protein(500)}, true);
  make_database("gene", {gene, random_.dna(5000)}, false);
  write("reads.fa", fasta({gene, reverse_complement(gene)}));
  std::string lower = first + second;
  std::transform(lower.begin(), lower.begin() + 60, lower.begin(), tolower);
  write("protein.fa", fasta({lower}));

  struct Case {
    const char* options;
    std::vector<std::string> hits;  // query, frame, first position of the query
  };
  const std::string x = "-p quorlx -d protein -i reads.fa ",
                    t = "-p tquorln -C F -d gene -i protein.fa ";
  const auto found = [](const std::string& report) {
    std::vector<std::string> hits;
    for (const ReportedHit& hit : read_hits(report)) {
      hits.push_back(hit.query + " " + hit.where + " " + std::to_string(hit.query_from));
    }
    std::sort(hits.begin(), hits.end());
    return hits;
  };
  const std::vector<std::string> top = {"s0 +1 100", "s0 +1 580"};
  std::vector<std::string> bottom, both = top;
  const int length = static_cast<int>(gene.size());
  for (const int from : {580, 100}) {
    bottom.push_back("s1 -1 " + std::to_string(length + 1 - from));
  }
  std::sort(bottom.begin(), bottom.end());
  both.insert(both.end(), bottom.begin(), bottom.end());
  const std::string common = "-F F -e 1e-10 ";
  EXPECT_EQ(found(search(x + common)), both);
  EXPECT_EQ(found(search(x + common + "-S 1")), top);
  EXPECT_EQ(found(search(x + common + "-S 2")), bottom);
  EXPECT_EQ(found(search(x + common + "-S 1 -L 100,300")), (std::vector<std::string>{"s0 +1 100"}));
  EXPECT_EQ(found(search(t + common)), (std::vector<std::string>{"s0 +1 1", "s0 +1 61"}));
  EXPECT_EQ(found(search(t + common + "-U T")), (std::vector<std::string>{"s0 +1 61"}));

  // The codon means tryptophan where the right code is asked for.
  const auto identities = [](const std::string& report) {
    int sum = 0;
    for (const ReportedHit& hit : read_hits(report)) sum += hit.identities;
    return sum;
  };
  EXPECT_EQ(identities(search(x + common + "-S 1")), 120);
  EXPECT_EQ(identities(search(x + common + "-S 1 -Q 4")), 121);
  EXPECT_EQ(identities(search(t + common)), 120);
  EXPECT_EQ(identities(search(t + common + "-D 4")), 121);

  // Exons are linked over introns of the length that is allowed.
  for (const auto& [intron, linked] : {std::pair("0", false), {"600", true}, {"-1", false}}) {
    for (const std::string& line : {x, t}) {
      EXPECT_EQ(search(line + common + "-t " + intron).find("Expect(2)") != std::string::npos,
                linked)
          << line << intron;
    }
  }

  // An e-value is the search space times K exp(-lambda score).
  std::string table = search("-p quorlp -C F -F F -d protein -i protein.fa -Y 1e8 -m 8 -e 1e-10");
  std::istringstream columns(table);
  std::string word;
  for (int i = 0; i < 11; ++i) columns >> word;
  const int score = exhaustive_score(first + second, first + second, testing::blosum62, {11, 1});
  EXPECT_NEAR(std::log(std::stod(word)), std::log(1e8 * 0.041) - 0.267 * score, 0.4);
}

// Eight mismatches cost 12 bits. An alignment crosses them if it may lose more on its way.
TEST_F(QmainOptions, DropsDecideHowFarAlignmentsReach) {
  const std::string first = random_.protein(60), second = random_.protein(60);
  make_database("p", {first + "WWWWWWWW" + second}, true);
  write("p.q", fasta({first + "PPPPPPPP" + second}));
  const std::pair<const char*, size_t> cases[] = {{"", 1},
                                                  {"-X 5 -Z 8", 2},
                                                  {"-g F", 2},
                                                  {"-g F -y 15 -Y 1e9", 1},
                                                  {"-X 2147483647 -Z 2147483647", 1},
                                                  {"-X 2147483647 -Z 2147483647 -V T", 1}};
  for (const auto& [options, hits] : cases) {
    const std::string line = std::string("-p quorlp -d p -i p.q -F F -C F -e 1e-5 ") + options;
    EXPECT_EQ(read_hits(search(line)).size(), hits) << options;
  }
}

// The lines behind the last statistics, such as "S2: 40 (20.0 bits)", as numbers by their labels.
std::map<std::string, double> numbers_at_end(std::string report) {
  report.erase(0, report.find("\nMatrix: "));
  std::erase(report, ',');
  std::map<std::string, double> numbers;
  std::istringstream lines(report);
  for (std::string line; std::getline(lines, line);) {
    const size_t colon = line.find(':'), bits = line.find('(');
    if (colon == line.npos) continue;
    const std::string label = line.substr(0, colon);
    numbers[label] = std::atof(&line[colon + 1]);
    if (bits != line.npos) numbers[label + " bits"] = std::atof(&line[bits + 1]);
  }
  return numbers;
}

TEST_F(QmainOptions, NumbersAtTheEndOfAReportBelongTogether) {
  make_database("proteins", {random_.protein(3000), random_.protein(4000)}, true);
  make_database("genes", {random_.dna(9000), random_.dna(12000)}, false);
  const std::string first = random_.protein(120), second = random_.protein(150);
  write("first.fa", fasta({first}));
  write("second.fa", fasta({second}));
  write("both.fa", fasta({first, second}));
  struct Case {
    const char* options;
    double letters, adjusted, space;  // the space is that of the lengths unless it is given
  };
  for (const Case& c : {Case{"-p quorlp -d proteins", 7000, 2, 0},
                        {"-p quorlp -d proteins -g F -C F", 7000, 2, 0},
                        {"-p quorlp -d proteins -z 1000000", 1000000, 0, 0},
                        {"-p quorlp -d proteins -Y 5000000", 7000, 2, 5000000},
                        {"-p tquorln -d genes", 7000, 2, 0}}) {
    SCOPED_TRACE(c.options);
    const std::string report = search(std::string("-i first.fa -F F ") + c.options);
    auto end = numbers_at_end(report);
    EXPECT_EQ(end["Number of Sequences"], 2);
    EXPECT_EQ(end["Length of query"], 120);
    EXPECT_EQ(end["Length of database"], c.letters);
    const double adjustment = end["Length adjustment"];
    EXPECT_GT(adjustment, 0);
    EXPECT_EQ(end["Effective length of query"], 120 - adjustment);
    EXPECT_EQ(end["Effective length of database"], c.letters - c.adjusted * adjustment);
    const double space = end["Effective length of query"] * end["Effective length of database"];
    EXPECT_EQ(end["Effective search space used"], c.space ? c.space : space);
    std::istringstream statistics(last_statistics(report));
    double lambda, k;
    statistics >> lambda >> k;
    EXPECT_NEAR(end["S2 bits"], (end["S2"] * lambda - std::log(k)) / std::log(2), 0.1);
  }

  // Those of several batches are added up.
  const std::string line = "qmain -p quorlp -d proteins -F F -i ";
  auto sum = numbers_at_end(run("QUORL_MAXQUERY_SIZE=1 " + line + "both.fa").out);
  auto one = numbers_at_end(run(line + "first.fa").out);
  auto other = numbers_at_end(run(line + "second.fa").out);
  for (const char* count : {"Number of Hits to DB", "Number of extensions"}) {
    EXPECT_GT(one[count], 0);
    EXPECT_EQ(sum[count], one[count] + other[count]) << count;
  }
  EXPECT_EQ(numbers_at_end(run(line + "both.fa").out).count("Length of query"), 0u);
  write("dna.fa", fasta({random_.dna(200)}));
  auto minus = numbers_at_end(run("qmain -p quorln -d genes -S 2 -i dna.fa").out);
  EXPECT_EQ(minus["Length of query"], 200);
  auto small = numbers_at_end(run(line + "first.fa -f 11.5 -e 0.05").out);
  EXPECT_EQ(small["Neighboring words threshold"], 11.5);
  EXPECT_EQ(small.count("Number of sequences better than 5.0e-02"), 1u);
}

TEST_F(QmainOptions, ContradictionsAreRefused) {
  make_database("p", {random_.protein(100)}, true);
  make_database("n", {random_.dna(500)}, false);
  write("p.q", fasta({random_.protein(100)}));
  write("n.q", fasta({random_.dna(300)}));
  const std::pair<const char*, const char*> cases[] = {
      {"quorlp -f -1", "Non-zero threshold required"},
      {"quorlp -e -1", "expect value or cutoff score must be greater than zero"},
      {"quorlp -y -3", "x_dropoff must be greater than zero"},
      {"quorlp -v -1 -b -1", "No hits are being saved"},
      {"quorlp -K -1", "culling limit must be greater than or equal to zero"},
      {"quorlp -W 8", "Word-size must be less than 8"},
      {"quorlp -F D", "Dust filtering only supported with quorln"},
      {"quorlp -F 'S 1 2'", "Error parsing filter string: S 1 2"},
      {"quorlp -w 15", "Out-of-frame only permitted for quorlx and tquorln"},
      {"quorlp -M PAM100", "PAM100 is not a supported matrix"},
      {"quorlp -g F -s T", "Invalid option -s"},
      {"quorln -F S", "SEG filtering is not supported with quorln"},
      {"quorln -W 3", "Word-size must be 4 or greater"},
      {"quorln -G 1 -E 0", "QUORLN gap extension penalty cannot be 0"},
      {"quorln -r 3 -q -5", "reward/penalty combination not supported"},
      {"quorln -r 1 -q -1 -G 1 -E 1",
       "Gap existence and extension values 1 and 1 are not supported"},
      {"quorln -G 0 -E 0", "Greedy extension must be used"},
      {"quorlx -C 1", "Invalid option -C"},
      {"quorlx -Q 99", "genetic code 99"},
      {"quorlx -w -5", "frame shift penalty"},
      {"tquorln -C 2U", "unified p-values are currently only available for quorlp"},
      {"tquorln -w 15 -C T", "Invalid option -C"},
      {"tquorlx -W 6", "Word-size must be less than 6"},
      {"tquorlx -t 100", "Uneven gap linking of HSPs is allowed for"}};
  const std::map<std::string, const char*> inputs = {{"quorlp", " -d p -i p.q"},
                                                     {"quorln", " -d n -i n.q"},
                                                     {"quorlx", " -d p -i n.q"},
                                                     {"tquorln", " -d n -i p.q"},
                                                     {"tquorlx", " -d n -i n.q"}};
  for (const auto& [options, message] : cases) {
    const std::string line = options;
    const Outcome outcome = run("qmain -p " + line + inputs.at(line.substr(0, line.find(' '))));
    EXPECT_NE(outcome.status, 0) << options;
    EXPECT_NE(outcome.err.find(message), std::string::npos) << options << ": " << outcome.err;
  }
  // A search without the profile that it was given says so.
  const Outcome plain = run("qmain -p quorlp -R profile.chk -d p -i p.q");
  EXPECT_EQ(plain.status, 0);
  EXPECT_NE(plain.err.find("-R has no effect without -p psitquorln"), std::string::npos);
  // No two words lie farther apart than subjects are searched at once.
  EXPECT_EQ(run("qmain -p quorlp -A 2000000000 -d p -i p.q").status, 0);
}

}  // namespace
}  // namespace quorl
