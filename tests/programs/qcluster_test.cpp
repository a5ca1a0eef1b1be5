/*
 * Runs qcluster on random families of sequences and compares its clusters with those reached by
 * other ways. A run with -s saves the pairs of neighbours; NeighbourFile decodes them and groups
 * them itself, and further runs either read them with -r or search again without a file. The
 * results have to agree for the same thresholds. The fixture provides the usual input, in.fa, and
 * a random generator for the other inputs. The remaining tests deal with interrupted runs, the
 * naming and listing of sequences, and error messages.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <numeric>
#include <vector>

#include "tests/programs/killed_builds.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

// The file of neighbours, read by its format.
struct NeighbourFile {
  // Pairs are copied straight from the file, so the order and types of these fields are the
  // format: four integers and two doubles, 32 bytes without padding. query and subject are indices
  // into names and lengths; the two lengths are those of the aligned parts.
  struct Pair {
    int32_t query, subject, query_length, subject_length;
    // bits is the score of the whole alignment, not yet divided by its length; identity is a
    // percentage.
    double bits, identity;
  };
  std::vector<std::string> names;
  std::vector<int32_t> lengths;
  std::vector<Pair> pairs;
  // The pairs start here, which the test of interrupted runs uses to cut a file at chosen places.
  size_t header;  // bytes

  // The bytes must hold at least a complete header, since nothing is checked before the names and
  // lengths are read.
  explicit NeighbourFile(const std::string& bytes) {
    int32_t kind, size;
    std::memcpy(&kind, bytes.data(), 4);
    std::memcpy(&size, bytes.data() + 4, 4);
    size_t at = 8;
    // For kind 1 size counts numbers of 4 bytes each; otherwise it is the number of bytes of a
    // text with names separated by white space. Three numbers, for example, end at byte 20, their
    // lengths at 32, and there the pairs begin.
    if (kind == 1) {
      for (int32_t i = 0, number; i < size; ++i, at += 4) {
        std::memcpy(&number, bytes.data() + at, 4);
        names.push_back(std::to_string(number));
      }
    } else {
      std::istringstream text(bytes.substr(at, size));
      for (std::string name; text >> name;) names.push_back(name);
      at += size;
    }
    lengths.resize(names.size());
    std::memcpy(lengths.data(), bytes.data() + at, 4 * lengths.size());
    header = at + 4 * lengths.size();
    // A file that ends within a pair is reported here, but the division below rounds down, so the
    // whole pairs are still read.
    EXPECT_EQ((bytes.size() - header) % sizeof(Pair), 0);
    pairs.resize((bytes.size() - header) / sizeof(Pair));
    std::memcpy(pairs.data(), bytes.data() + header, pairs.size() * sizeof(Pair));
  }

  // The clusters of these thresholds, found in the plainest way.
  std::string clusters(double coverage, double score, bool both_sides) const {
    // group[i] is the number of the cluster that sequence i is in; at first each sequence is alone
    // in its own.
    std::vector<int> group(names.size());
    std::iota(group.begin(), group.end(), 0);
    for (const Pair& pair : pairs) {
      // Coverage is the aligned part of a sequence divided by its full length: 63 of 70 letters
      // are 0.9.
      const double query = double(pair.query_length) / lengths[pair.query];
      const double subject = double(pair.subject_length) / lengths[pair.subject];
      // If both sides have to be covered, the lesser coverage decides, otherwise the greater.
      const double covered = both_sides ? std::min(query, subject) : std::max(query, subject);
      const double bits = pair.bits / std::max(pair.query_length, pair.subject_length);
      // The score threshold has two meanings: below 3 it is bits for each letter of the longer
      // aligned part, from 3 on it is percent identity. So 1.75 is compared with bits and 50 with
      // identity.
      if (covered < coverage || (score < 3 ? bits : pair.identity) < score) continue;
      // The whole cluster of the subject is renumbered, so one link is enough to join two
      // clusters. The casts make copies: replace takes its values by reference, and
      // group[pair.subject] itself changes on the way.
      std::ranges::replace(group, int(group[pair.subject]), int(group[pair.query]));
    }
    std::map<int, std::vector<std::pair<int, std::string>>> members;  // longest first
    // Lengths are negated so that an ascending sort puts the longest first; names decide between
    // equal lengths, compared as text.
    for (size_t i = 0; i < names.size(); ++i) members[group[i]].emplace_back(-lengths[i], names[i]);
    std::vector<std::pair<int, std::vector<std::pair<int, std::string>>>> sorted;
    for (auto& [number, cluster] : members) {
      std::ranges::sort(cluster);
      // The negated size puts the largest cluster first. Clusters of equal size are compared by
      // their members, so the one with the longest first member leads.
      sorted.emplace_back(-int(cluster.size()), cluster);
    }
    std::ranges::sort(sorted);
    std::string lines;
    for (const auto& [size, cluster] : sorted) {
      // The space follows the last name too, as it does in the output of qcluster.
      for (const auto& [length, name] : cluster) lines += name + ' ';
      lines += '\n';
    }
    return lines;
  }
};

// TMPDIR points to a directory of the test's own, so that the destructor can see whether the runs
// left anything behind.
class Qcluster : public ProgramTest {
 protected:
  Qcluster() {
    // Families of close and far relatives, some of which are cut or longer than the others.
    std::string sequences;
    // Each of the 30 families has seven members, which makes the 210 queries that other tests look
    // for in the log. The ancestors have 60 to 437 letters.
    for (int i = 0; i < 30; ++i) {
      const std::string ancestor = random_.protein(60 + 13 * i);
      const std::string name = ">lcl|s" + std::to_string(i);
      for (const int percent : {0, 5, 20, 40, 60}) {
        sequences += name + "_" + std::to_string(percent) + " of a family\n" +
                     random_.mutate(ancestor, percent, 5) + "\n";
      }
      // The cut relative has 0.7 of the ancestor's letters, and the ancestor is at most 437 of the
      // 507 letters of the long one, 0.86. Both stay below the usual coverage of 0.9 on one side,
      // which sets -b T apart from -b F.
      sequences += name + "_cut\n" + ancestor.substr(0, ancestor.size() * 7 / 10) + "\n";
      sequences += name + "_long\n" + ancestor + random_.protein(70) + "\n";
    }
    write("in.fa", sequences);
    std::filesystem::create_directory("tmp");
    setenv("TMPDIR", (directory_.path() / "tmp").c_str(), 1);
  }
  // The variable is removed because the environment belongs to the process and would outlive this
  // fixture.
  ~Qcluster() override {
    EXPECT_TRUE(std::filesystem::is_empty("tmp"));
    unsetenv("TMPDIR");
  }

  // -v F keeps the progress lines out of the standard output, so what is returned is the clusters
  // and nothing else.
  static std::string clusters(const std::string& options) {
    const Outcome outcome = run("qcluster -v F " + options);
    EXPECT_EQ(outcome.status, 0) << options << "\n" << outcome.err;
    return outcome.out;
  }

  testing::RandomSequences random_;
};

TEST_F(Qcluster, GroupsNeighboursOfAllThresholds) {
  const std::string usual = clusters("-i in.fa -s all");
  const std::string file = read("all");
  const NeighbourFile stored(file);
  EXPECT_GT(stored.pairs.size(), 300);
  EXPECT_EQ(usual, stored.clusters(0.9, 1.75, true));
  // The number given with -a must change neither the clusters nor a single byte of the file.
  EXPECT_EQ(clusters("-i in.fa -a 4 -s parallel"), usual);
  EXPECT_EQ(read("parallel"), file);

  struct Case {
    double coverage, score;
    bool both_sides;
  };
  std::vector<std::string> different{usual};
  // Scores of 50 and 90 are percent identity, the others bits for each letter. With a coverage of
  // 0 or less, no pair is left out for its coverage.
  for (const auto& [coverage, score, both_sides] : std::vector<Case>{{0.9, 1.75, true},
                                                                     {0.9, 1.75, false},
                                                                     {0.5, 1.0, true},
                                                                     {0.95, 0.4, true},
                                                                     {0.8, 50, true},
                                                                     {0.8, 90, false},
                                                                     {0, 0, true},
                                                                     {-0.1, 1.5, true}}) {
    const std::string options = " -L " + std::to_string(coverage) + " -S " + std::to_string(score) +
                                (both_sides ? " -b T" : " -b F");
    const std::string expected = stored.clusters(coverage, score, both_sides);
    // Without a file most pairs are never aligned.
    EXPECT_EQ(clusters("-i in.fa -a 3" + options), expected) << options;
    EXPECT_EQ(clusters("-r all" + options), expected) << options;
    different.push_back(expected);
  }
  std::ranges::sort(different);
  // The first case repeats the usual thresholds, so at most eight of the nine results can differ.
  // Six are asked for, since thresholds that all gave the same clusters would prove little.
  EXPECT_GE(std::ranges::unique(different).begin() - different.begin(), 6);
}

// A relative that is just alike enough to be linked, and nowhere much more than elsewhere.
std::string barely_linked(const std::string& protein) {
  struct Letter {
    int score;     // with itself
    char partner;  // what it is changed to
    int loss;      // by that
  };
  // The scores are those of BLOSUM62: A with itself gives 4 and with S 1, a loss of 3.
  const std::map<char, Letter> letters = {
      {'A', {4, 'S', 3}}, {'C', {9, 'A', 9}}, {'D', {6, 'E', 4}},  {'E', {5, 'Q', 3}},
      {'F', {6, 'Y', 3}}, {'G', {6, 'A', 6}}, {'H', {8, 'Y', 6}},  {'I', {4, 'V', 1}},
      {'K', {5, 'R', 3}}, {'L', {4, 'I', 2}}, {'M', {5, 'L', 3}},  {'N', {6, 'D', 5}},
      {'P', {7, 'A', 8}}, {'Q', {5, 'E', 3}}, {'R', {5, 'K', 3}},  {'S', {4, 'A', 3}},
      {'T', {5, 'S', 4}}, {'V', {4, 'I', 1}}, {'W', {11, 'Y', 9}}, {'Y', {7, 'F', 4}}};
  constexpr double kNeeded = 4.55, kForAny = 12;  // 1.75 bits for each letter
  double spare = kForAny;
  // The sum is what the protein may lose in all before its score gets too low. Ten W have 10 * (11
  // - 4.55) + 12 = 76.5 to spare, 7.65 for each letter. Letters other than the twenty in the table
  // make at() throw.
  for (const char letter : protein) spare += letters.at(letter).score - kNeeded;
  const double for_each_letter = spare / double(protein.size());
  std::string relative;
  // From here on spare is what has been saved up and not yet spent. For the ten W it is 7.65 at
  // the first, which stays; at the second it is 15.3, enough for the loss of 9, so that becomes Y
  // and 6.3 is carried over. This spreads the changes evenly.
  spare = 0;
  for (const char letter : protein) {
    const auto& [score, partner, loss] = letters.at(letter);
    spare += for_each_letter;
    relative += loss <= spare ? partner : letter;
    if (loss <= spare) spare -= loss;
  }
  return relative;
}

// Without a file most pairs are told apart by their words.
TEST_F(Qcluster, GroupsByWordsAsByAlignments) {
  std::string sequences;
  const auto add = [&](int i, const std::string& protein) {
    sequences += ">" + std::to_string(i) + "\n" + protein + "\n";
  };
  // The 1500 pairs make 3000 sequences, numbered so that 2i and 2i + 1 belong together. Every
  // third protein may have up to 314 letters, the others up to 94.
  for (int i = 0; i < 1500; ++i) {
    std::string protein = random_.protein(15 + random_.below(i % 3 == 0 ? 300 : 80));
    add(2 * i, protein);
    protein = i % 2 == 0 ? barely_linked(protein) : random_.mutate(protein, random_.below(20), 4);
    // X, B, Z, J and U take turns: i = 0 gives X, 5 gives B, 10 gives Z. They are put in last
    // because barely_linked knows no such letters.
    if (i % 5 == 0) protein[random_.below(int(protein.size()))] = "XBZJU"[i / 5 % 5];
    add(2 * i + 1, protein);
  }
  write("many.fa", sequences);
  const std::string groups = clusters("-i many.fa -a 4 -s all");
  // Without any link there would be 3000 lines. The two bounds make sure that more than 300 but
  // fewer than 1200 joins take place, so that both outcomes are tested often.
  EXPECT_GT(std::ranges::count(groups, '\n'), 1800);
  EXPECT_LT(std::ranges::count(groups, '\n'), 2700);
  EXPECT_EQ(clusters("-i many.fa -a 4"), groups);
}

// A relative with just so many identical letters, whose others lie as far apart as can be: no other
// has fewer words in common with the protein.
std::string barely_identical(const std::string& protein, int percent,
                             testing::RandomSequences* random) {
  std::string relative;
  // The random start shifts the places of the changes. After that they come at even distances:
  // with 70 percent and a start of 0 the sum goes 30, 60, 90, 120, so the fourth letter is changed
  // and 20 is carried over.
  int differing = random->below(100);
  for (const char letter : protein) {
    differing += 100 - percent;
    if (differing < 100) {
      relative += letter;
      continue;
    }
    differing -= 100;
    const int kind = random->below(8);
    if (kind == 0) continue;  // a gap
    // Here the letter is kept and the one added next is an insertion; for kinds 2 to 7 the added
    // letter takes its place.
    if (kind == 1) relative += letter;
    // G becomes W and any other letter becomes G, so a replaced letter never stays the same.
    relative += letter == 'G' ? 'W' : 'G';
  }
  return relative;
}

TEST_F(Qcluster, GroupsByIdentityAsByAlignments) {
  std::string sequences;
  for (int i = 0; i < 1200; ++i) {
    const std::string protein = random_.protein(15 + random_.below(i % 3 == 0 ? 400 : 100));
    std::string relative = barely_identical(protein, 70 + random_.below(28), &random_);
    // Some relatives lose up to an eighth of their start. The least length of 15 keeps this call
    // in range: at 70 percent at most 5 letters drop out, and the 10 that remain still give
    // below(1).
    if (i % 7 == 0) relative = relative.substr(random_.below(int(relative.size()) / 8));
    if (i % 5 == 0) relative[random_.below(int(relative.size()))] = "XBZJU"[i / 5 % 5];
    std::vector<std::string> family = {protein, relative};
    // The copy is taken after the odd letters are put in, so it is identical to its model.
    if (i % 9 == 0) family.push_back(i % 2 == 0 ? protein : relative);  // a copy
    for (const std::string& one : family) {
      // The name is the number of sequences written so far; the right side is worked out before
      // anything is appended, so the new > is not counted.
      sequences += ">" + std::to_string(std::ranges::count(sequences, '>')) + "\n" + one + "\n";
    }
  }
  write("many.fa", sequences);
  clusters("-i many.fa -a 4 -s all");
  std::vector<std::string> different;
  for (const char* options : {"-S 95", "-S 90", "-S 90 -b F", "-S 85 -L 0.5", "-S 80",
                              "-S 80 -L 0.99", "-S 75", "-S 75 -L 0", "-S 70", "-S 50"}) {
    // The saved alignments give the expected clusters, and the next run has to find the same ones
    // from the sequences alone.
    different.push_back(clusters("-r all " + std::string(options)));
    EXPECT_EQ(clusters("-i many.fa -a 4 " + std::string(options)), different.back()) << options;
  }
  std::ranges::sort(different);
  EXPECT_GE(std::ranges::unique(different).begin() - different.begin(), 8);
}

TEST_F(Qcluster, TakesNoLongerForRepeats) {
  // All words of the long repeat are the same, so it matches itself at 200'000 times 200'000 pairs
  // of places. Following up each of them would not fit into the 10 seconds of processor time.
  write("repeat.fa", ">a\n" + std::string(200'000, 'Q') + "\n>b\n" + random_.protein(50) + "\n");
  const Outcome outcome = run("ulimit -t 10; qcluster -v F -i repeat.fa");
  EXPECT_EQ(outcome.out, "a \nb \n") << outcome.err;
}

TEST_F(Qcluster, GroupsNucleotidesOnBothStrands) {
  std::string sequences = ">lcl|short\nACGTACGTACGT\n";
  for (int i = 0; i < 30; ++i) {
    const std::string ancestor = random_.dna(200 + 40 * i);
    const std::string name = ">lcl|n" + std::to_string(i);
    // _b is a near copy of the opposite strand, so it can join _a only if both strands are
    // searched. _c is on the same strand but has changed ten times as much.
    sequences += name + "_a\n" + ancestor + "\n" + name + "_b\n" +
                 random_.mutate(testing::reverse_complement(ancestor), 2) + "\n" + name + "_c\n" +
                 random_.mutate(ancestor, 20) + "\n";
  }
  write("dna.fa", sequences);
  const std::string usual = clusters("-i dna.fa -p F -s all");
  const std::string file = read("all");
  const NeighbourFile stored(file);
  EXPECT_GE(stored.pairs.size(), 30);
  EXPECT_EQ(usual, stored.clusters(0.9, 1.75, true));
  // The line feeds on both sides make this a whole line, so n20_c must not be in that cluster.
  EXPECT_NE(usual.find("\nn20_a n20_b \n"), std::string::npos);
  EXPECT_NE(usual.find("\nshort \n"), std::string::npos);
  EXPECT_EQ(clusters("-i dna.fa -p F -a 4 -s all -C T"), usual);  // which begins again
  EXPECT_EQ(read("all"), file);
  EXPECT_EQ(clusters("-i dna.fa -p F -S 99"), stored.clusters(0.9, 99, true));
}

TEST_F(Qcluster, GoesOnWhereARunWasInterrupted) {
  const std::string usual = clusters("-i in.fa -s all");
  const std::string file = read("all");
  const size_t header = NeighbourFile(file).header;
  // Dividing by 64 before multiplying by 32 gives half of the pairs, rounded down to whole ones:
  // 11 pairs take 352 bytes, and 352 / 64 * 32 is 160, five pairs.
  const size_t middle = header + (file.size() - header) / 64 * 32;
  // The file is empty, ends after the header, after a whole pair, 13 bytes into the next, after
  // that one, or is complete.
  for (const size_t size : {size_t{0}, header, middle, middle + 13, middle + 32, file.size()}) {
    write("part", file.substr(0, size));
    EXPECT_EQ(clusters("-i in.fa -s part -C T"), usual) << size;
    EXPECT_EQ(read("part"), file) << size;
  }
  write("part", file.substr(0, middle));
  // The clusters would be right even if the run began anew, so the log has to show that it went on
  // from the query of the last saved pair.
  const int32_t next = NeighbourFile(read("part")).pairs.back().query + 1;
  EXPECT_NE(run("qcluster -i in.fa -s part -C T")
                .out.find(" Finish clustering of 210 queries, starting from query " +
                          std::to_string(next)),
            std::string::npos);
}

TEST_F(Qcluster, KeepsTheEarlierPairsUntilAllAreFound) {
  ASSERT_EQ(run("seqdbmake -i in.fa -o T -n db").status, 0);
  const std::string usual = clusters("-d db -s all");
  const std::string file = read("all");
  // Each round kills the run one change later than the round before, until a run ends before its
  // turn comes.
  for (int change = 1;; ++change) {
    write("all", "earlier");
    const testing::Killed killed = testing::kill_at(change, "qcluster -v F -d db -s all");
    if (killed == testing::Killed::kNotAllowed) GTEST_SKIP() << "programs can't be traced here";
    if (killed == testing::Killed::kTooLate) break;
    // The file still has its old contents, so the run had not yet put the new one in place. The
    // old one is removed to let -r come upon the unfinished pairs, which it has to report instead
    // of using.
    if (read("all") == "earlier") {
      std::filesystem::remove("all");
      EXPECT_NE(run("qcluster -r all").err.find("Complete it with -C T"), std::string::npos);
    }
    EXPECT_EQ(clusters("-d db -s all -C T"), usual) << change;
    EXPECT_EQ(read("all"), file) << change;
  }
  EXPECT_FALSE(std::filesystem::exists("all.unfinished"));
  // One run at a time writes it.
  EXPECT_EQ(run("exec 3>all.unfinished; flock 3; qcluster -d db -s all").status, 1);
}

TEST_F(Qcluster, SavesPairsWhereALinkLeadsAndLeavesThoseOfOthers) {
  ASSERT_EQ(run("mkdir disk && ln -s disk/pairs link").status, 0);
  clusters("-i in.fa -s link");
  const std::string pairs = read("disk/pairs");
  EXPECT_FALSE(pairs.empty());
  // The unfinished file lies beside the target of the link, not beside the link, and has to be
  // found there though the link now leads nowhere.
  std::filesystem::rename("disk/pairs", "disk/pairs.unfinished");
  EXPECT_NE(run("qcluster -r link").err.find("Complete it with -C T"), std::string::npos);

  write("mine.unfinished", "another's");
  if (::chown("mine.unfinished", 41000, 41000) != 0) return;  // only the administrator can
  clusters("-i in.fa -s mine");
  EXPECT_EQ(read("mine"), pairs);
  EXPECT_EQ(read("mine.unfinished"), "another's");
}

TEST_F(Qcluster, ShowsListedSequencesOnly) {
  clusters("-i in.fa -s all");
  // What links two of them is not in the list.
  write("list", "\xEF\xBB\xBFs20_0, s20_5;s20_cut\r\nunknown\t s21_long\r\n");
  // A byte order mark, commas, semicolons, tabs and both kinds of line ends are accepted, and an
  // unknown name is passed over. The single ones come longest first: s21_long has 333 + 70 = 403
  // letters, s20_cut 224.
  EXPECT_EQ(clusters("-r all -l list"), "s20_0 s20_5 \ns21_long \ns20_cut \n");
}

TEST_F(Qcluster, NamesSequencesByNumberWhenAllHaveOne) {
  const std::string one = random_.protein(80), other = random_.protein(90);
  write("numbers.fa", ">kx|12|vq|AB1.1| a\n" + one + "\n>kx|7|vq|AB2.1| b\n" + other +
                          "\n>kx|5|vq|AB3.1| c\n" + one + "\n");
  // 5 and 12 have the same sequence and are ordered as numbers. In mixed.fa one name is text,
  // which makes text of all of them, and there 12 comes before 5.
  EXPECT_EQ(clusters("-i numbers.fa -s file"), "5 12 \n7 \n");
  // This is kind 1 and three numbers. The length 8 is given because the string would otherwise end
  // at its first zero byte.
  EXPECT_EQ(read("file").substr(0, 8), std::string("\1\0\0\0\3\0\0\0", 8));
  write("list", "12 7");
  EXPECT_EQ(clusters("-r file -l list"), "7 \n12 \n");

  write("mixed.fa", read("numbers.fa") + ">lcl|text\n" + one + "\n");
  EXPECT_EQ(clusters("-i mixed.fa"), "12 5 text \n7 \n");
  EXPECT_EQ(clusters("-i mixed.fa -e F"),
            "kx|12|vq|AB1.1| kx|5|vq|AB3.1| lcl|text \nkx|7|vq|AB2.1| \n");
}

TEST_F(Qcluster, NamesSequencesAfterTheFileWhenTheyHaveNoName) {
  write("nameless.fa", ">\n" + random_.protein(50) + "\n");
  // Without TMPDIR the destructor's look into tmp says nothing about this run.
  unsetenv("TMPDIR");
  EXPECT_EQ(clusters("-i nameless.fa"), "1_nameless.fa \n");
}

TEST_F(Qcluster, TakesADatabaseAndLeavesIt) {
  EXPECT_EQ(run("seqdbmake -i in.fa -o T").status, 0);
  const std::string usual = clusters("-i in.fa");
  EXPECT_EQ(clusters("-d in.fa"), usual);
  // The database has the same name as in.fa. A run that makes a temporary one from that file must
  // not replace or remove it, which the last line checks by using it again.
  unsetenv("TMPDIR");
  EXPECT_EQ(clusters("-i in.fa"), usual);
  EXPECT_EQ(clusters("-d in.fa"), usual);
}

TEST_F(Qcluster, ReadsFurtherOptionsFromAFile) {
  const std::string usual = clusters("-i in.fa");
  // The option in the comment must be ignored although it stands more than 90 characters into the
  // line, where a reader that takes long lines in pieces could mistake it for a real one. Below it
  // stands on its own line and does change the clusters.
  const std::string comment = "# " + std::string(90, 'x') + " -e 1e-100\n";
  write("options", comment);
  EXPECT_EQ(clusters("-i in.fa -c options"), usual);
  write("options", comment + "-e 1e-100\n");
  EXPECT_NE(clusters("-i in.fa -c options"), usual);
  // Searches for single hits can't share their words; proteins have no frames to shift.
  for (const char* options : {"-P 1\n", "-A 0\n", "-A -3\n", "-w 2\n"}) {
    write("options", options);
    EXPECT_EQ(clusters("-i in.fa -c options"), usual) << options;
  }
}

TEST_F(Qcluster, TellsItsProgress) {
  const Outcome outcome = run("qcluster -i in.fa -o out -v progress");
  EXPECT_EQ(outcome.out, "");
  EXPECT_NE(read("progress").find(" Start clustering of 210 queries\n"), std::string::npos);
}

TEST_F(Qcluster, TellsWhichOptionsHaveNoEffect) {
  write("dna.fa", ">a\n" + random_.dna(50) + "\n");
  EXPECT_NE(run("qcluster -i in.fa -l in.fa").err.find("-l has no effect"), std::string::npos);
  EXPECT_NE(run("qcluster -i in.fa -L 90").err.find("-L is a part of 1"), std::string::npos);
  EXPECT_NE(run("qcluster -i dna.fa -p F -C T -s pairs").err.find("-C has no effect"),
            std::string::npos);
}

TEST_F(Qcluster, RefusesWhatItCannotDo) {
  write("twice.fa", ">lcl|a\n" + random_.protein(50) + "\n>lcl|a\n" + random_.protein(50) + "\n");
  write("other.fa", ">a\n" + random_.protein(50) + "\n>b\n" + random_.protein(50) + "\n");
  // Queries are counted from 0, so b with its two letters is number 1 and d, which is nothing but
  // X, is number 3.
  write("short.fa", ">lcl|a\n" + random_.protein(50) + "\n>lcl|b\nMK\n>lcl|c\n" +
                        random_.protein(50) + "\n>lcl|d\nXXXXXXXXXX\n");
  write("repeat.fa", read("other.fa") + ">lcl|c\n" + std::string(60, 'Q') + "\n");
  write("filter", "-F T\n");
  // Without the filter the run succeeds, so the later failure of c, which is nothing but Q, is due
  // to -F T.
  clusters("-i repeat.fa");
  // With -e F two sequences of the same name are accepted, and their pairs serve as the sound
  // beginning of the next two files.
  clusters("-i twice.fa -e F -s other");
  // The 32 bytes are one whole pair whose indices are far too large, while the 31 of the next file
  // fall one short of a pair.
  write("damaged", read("other") + std::string(32, '\x7F'));
  write("cut", read("other") + std::string(31, '\0'));
  write("below_zero", std::string("\1\0\0\0\1\0\0\0\7\0\0\0\xFF\xFF\xFF\xFF", 16));  // a length
  write("text", "no neighbours at all");
  EXPECT_EQ(run("seqdbmake -i other.fa -n rotten").status, 0);
  std::string residues = read("rotten.psq");
  // With two sequences of 50 letters byte 70 lies in the second, which is query number 1.
  residues[70] = '\xFF';
  write("rotten.psq", residues);
  for (const auto& [options, message] : std::vector<std::pair<std::string, std::string>>{
           {"-i none", "Unable to make a database of none"},
           {"-d none", "Unable to open database none"},
           {"-i in.fa -C T", "-C needs the neighbors file"},
           {"-i in.fa -C T -s other", "other belongs to other sequences"},
           {"-i in.fa -C T -s text", "text is damaged or no neighbors file"},
           {"-r text", "text is damaged or no neighbors file"},
           {"-r damaged", "damaged is damaged or no neighbors file"},
           {"-r below_zero", "below_zero is damaged or no neighbors file"},
           {"-r cut", "cut ends within a pair of neighbors"},
           {"-r none", "Unable to open neighbors file none for reading"},
           {"-r other -l none", "Unable to open id file none for reading"},
           {"-i in.fa -c none", "Cannot open advanced options configuration file none"},
           {"-i in.fa -s none/x", "Unable to open log file none/x for writing"},
           {"-i in.fa -o in.fa", "would replace the file in.fa"},
           {"-i in.fa -W 5", "Valid wordsize range is 2 to 3"},
           {"-i repeat.fa -c filter", "Failed to process query number 2: c\n"},
           {"-d rotten", "Failed to process query number 1"},
           {"-i twice.fa", "non-unique sequence identifiers"},
           {"-i short.fa", "Failed to process query number 1: b\n"},
           {"-i short.fa", "Failed to process query number 3: d\n"}}) {
    const Outcome outcome = run("qcluster " + options);
    EXPECT_EQ(outcome.status, 1) << options;
    EXPECT_NE(outcome.err.find(message), std::string::npos) << options << "\n" << outcome.err;
  }
  // The run with -C T was told to go on with this file and must have left it as it was.
  EXPECT_EQ(read("text"), "no neighbours at all");
  // Every write to /dev/full fails for lack of space, so the run must not end as if its clusters
  // had been written.
  EXPECT_NE(run("qcluster -i in.fa -v F -o /dev/full").status, 0);
  EXPECT_NE(run("qcluster -i in.fa -v F -s /dev/full").status, 0);
}

}  // namespace
}  // namespace quorl
