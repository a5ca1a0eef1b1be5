// Searches in rounds: what they find, what they start from and what they write.
#include <algorithm>
#include <cctype>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "tests/programs/killed_builds.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

// A family whose members have kept less than half of their ancestor's letters, each of them others,
// among proteins that have nothing to do with it.
class ProfileSearches : public ProgramTest {
 protected:
  ProfileSearches() {
    const std::string ancestor = random_.protein(110);
    write("query.fa", ">query\n" + random_.mutate(ancestor, 60) + "\n");
    std::string database;
    for (int i = 0; i < 60; ++i) {
      const std::string after = random_.protein(40), relative = random_.mutate(ancestor, 60);
      database +=
          ">member" + std::to_string(i) + "\n" + random_.protein(40) + relative + after + "\n";
    }
    for (int i = 0; i < 400; ++i) {
      database += ">other" + std::to_string(i) + "\n" + random_.protein(250) + "\n";
    }
    write("family", database);
    EXPECT_EQ(run("seqdbmake -i family -p T").status, 0);
  }

  // The hits of each round as tabular lines.
  std::vector<std::string> rounds(const std::string& options) {
    const Outcome outcome = run("qprofile -d family -m 9 " + options);
    EXPECT_EQ(outcome.status, 0) << options << outcome.err;
    std::vector<std::string> found;
    std::istringstream lines(outcome.out);
    for (std::string line; std::getline(lines, line);) {
      if (line.starts_with("# Iteration")) found.emplace_back();
      if (line.find('\t') != std::string::npos) found.back() += line + "\n";
    }
    return found;
  }

  testing::RandomSequences random_;
};

// The subjects of tabular lines with an e-value below 0.001.
std::set<std::string> certain_subjects(const std::string& lines) {
  std::set<std::string> subjects;
  std::istringstream input(lines);
  for (std::string line; std::getline(input, line);) {
    std::istringstream columns(line);
    std::vector<std::string> column(12);
    for (std::string& text : column) columns >> text;
    if (std::stod(column[10]) < 0.001) subjects.insert(column[1]);
  }
  return subjects;
}

TEST_F(ProfileSearches, FindInLaterRoundsWhatNoSingleSequenceFinds) {
  const std::vector<std::string> found = rounds("-i query.fa -j 3");
  ASSERT_EQ(found.size(), 3u);
  EXPECT_LT(certain_subjects(found[0]).size(), 10u);
  std::set<std::string> family;
  for (int i = 0; i < 60; ++i) family.insert("member" + std::to_string(i));
  EXPECT_EQ(certain_subjects(found[2]), family);

  // Without a limit the rounds end when nothing new is found.
  const std::string report = run("qprofile -d family -i query.fa -j 0").out;
  EXPECT_NE(report.find("\nCONVERGED!\n"), std::string::npos);
  EXPECT_NE(report.find("\nResults from round 4\n"), std::string::npos);
  EXPECT_EQ(report.find("\nResults from round 5\n"), std::string::npos);
}

// Subjects that are not reported belong to the profile all the same.
TEST_F(ProfileSearches, FindTheSameWithinAStricterLimit) {
  const std::string expected = lines_within(rounds("-i query.fa -j 3").back(), 1e-15);
  EXPECT_NE(expected, "");
  EXPECT_EQ(rounds("-i query.fa -j 3 -e 1e-15").back(), expected);
}

TEST_F(ProfileSearches, GoOnFromACheckpointWithTheRoundThatWroteIt) {
  std::string with_selenocysteine = read("query.fa");
  with_selenocysteine[20] = 'U';  // searched as X
  write("query.fa", with_selenocysteine);
  for (const std::string kind : {"0", "1", "2"}) {
    const std::string name = "saved" + kind;
    const std::vector<std::string> found =
        rounds("-i query.fa -t 1 -j 3 -J T -u " + kind + " -C " + name);
    // The others have their own, with its name.
    const std::string query = kind == "0" ? "-i query.fa" : "-q " + kind;
    EXPECT_EQ(rounds(query + " -t 1 -R " + name).at(0), found.at(2)) << kind;
  }
  const size_t query_length = read("query.fa").size() - std::string_view(">query\n\n").size();
  // A frequency whose exponent is lost is next to nothing, which no search writes.
  for (const std::string& damage : {std::string("head -c 5000 saved0 >bad"),
                                    "cp saved0 bad; printf '\\0\\0' | dd of=bad bs=1 seek=" +
                                        std::to_string(4 + query_length + 6) + " conv=notrunc"}) {
    const Outcome outcome = run(damage + "; qprofile -d family -i query.fa -R bad");
    EXPECT_EQ(outcome.status, 1) << damage;
    EXPECT_NE(outcome.err.find("Error recovering from checkpoint"), std::string::npos) << damage;
  }
}

TEST_F(ProfileSearches, KeepTheEarlierCheckpointUntilTheNewOneIsComplete) {
  for (const std::string kind : {"0", "2"}) {
    const std::string search =
        "qprofile -d family -i query.fa -j 2 -J T -o /dev/null -C saved -u " + kind;
    ASSERT_EQ(run(search).status, 0);
    const std::string complete = read("saved");
    write("saved", "earlier");
    bool was_earlier = false;
    for (int change = 1;; ++change) {
      const testing::Killed killed = testing::kill_at(change, search);
      if (killed == testing::Killed::kNotAllowed) GTEST_SKIP() << "programs can't be traced here";
      if (killed == testing::Killed::kTooLate) break;
      const std::string saved = read("saved");
      EXPECT_TRUE(saved == complete || saved == "earlier") << kind << " " << change;
      was_earlier |= saved == "earlier";
    }
    EXPECT_TRUE(was_earlier);
    EXPECT_EQ(read("saved"), complete);
  }
}

TEST_F(ProfileSearches, MakeOfAnAlignmentWhatTheyMakeOfTheirHits) {
  // Ends that all share make every hit reach from end to end.
  const auto with_ends = [](const std::string& middle) { return "WCWHW" + middle + "WHWCW"; };
  const std::string middle = random_.protein(100), query = with_ends(middle);
  std::vector<std::string> rows = {query};
  std::string database;
  for (int i = 0; i < 7; ++i) {
    rows.push_back(with_ends(random_.mutate(middle, 40)));
    database += ">relative\n" + rows.back() + "\n";
  }
  write("query.fa", ">query\n" + query + "\n");
  write("family", database);
  EXPECT_EQ(run("seqdbmake -i family").status, 0);
  const std::string search = "qprofile -d family -i query.fa -m 8 -t F ";
  const Outcome second_round = run(search + "-j 2 -Q found");
  EXPECT_EQ(second_round.status, 0) << second_round.err;

  // Two blocks, the query in the last row.
  std::string alignment;
  for (const size_t from : {0, 60}) {
    for (size_t i = rows.size(); i-- > 0;) {
      alignment += "row" + std::to_string(i) + "  " + rows[i].substr(from, 60) + "\n";
    }
    alignment += "\n";
  }
  write("alignment", alignment);
  const Outcome restart = run(search + "-B alignment -Q given");
  EXPECT_EQ(restart.status, 0) << restart.err;
  EXPECT_NE(read("given"), "");
  EXPECT_EQ(read("given"), read("found"));
  EXPECT_TRUE(second_round.out.ends_with(restart.out));
}

TEST_F(ProfileSearches, TellThatASingleRoundMakesNoProfile) {
  const Outcome single = run("qprofile -d family -i query.fa -C one.chk -Q one.txt");
  EXPECT_NE(single.err.find("-C writes no checkpoint"), std::string::npos) << single.err;
  EXPECT_NE(single.err.find("-Q writes no matrix"), std::string::npos) << single.err;
  EXPECT_EQ(run("qprofile -d family -i query.fa -j 2 -C two.chk -Q two.txt").err, "");
  EXPECT_NE(read("two.txt"), "");
  // A restart has a profile from the start.
  EXPECT_EQ(run("qprofile -d family -i query.fa -t 1 -R two.chk -Q restarted.txt").err.find("-Q"),
            std::string::npos);
  EXPECT_NE(read("restarted.txt"), "");
}

TEST_F(ProfileSearches, AreOrdinarySearchesInTheFirstRound) {
  for (const std::string options : {"", " -s T"}) {
    for (const std::string mode : {"0", "1"}) {
      const Outcome ordinary =
          run("qmain -p quorlp -d family -i query.fa -F F -m 8 -C " + mode + options);
      EXPECT_EQ(rounds("-i query.fa -t " + mode + options).at(0), ordinary.out) << mode << options;
    }
  }
}

TEST_F(ProfileSearches, ShowAsManySubjectsInEveryView) {
  const std::string xml = run("qprofile -d family -i query.fa -m 7 -j 2 -b 3").out;
  int subjects = 0;
  for (size_t at = 0; (at = xml.find("<Hit>", at)) != std::string::npos; ++at) ++subjects;
  EXPECT_EQ(subjects, 6) << xml;
}

// Those that the profile was made from and those that are new are listed apart.
TEST_F(ProfileSearches, ListAsManySubjectsAsAreAskedForInBothTables) {
  for (const int subjects : {3, 40}) {
    const std::string report =
        run("qprofile -d family -i query.fa -j 2 -b 0 -v " + std::to_string(subjects)).out;
    const size_t round = report.find("Results from round 2");
    const size_t known = report.find("Sequences used in model", round);
    const size_t others = report.find("Sequences not found previously", round);
    ASSERT_LT(known, others);
    ASSERT_NE(others, std::string::npos);
    int listed = 0;
    for (size_t at = known; (at = report.find("member", at)) != std::string::npos; ++at) ++listed;
    EXPECT_EQ(listed, subjects) << report.substr(round);
    // Both sets of statistics have the same title.
    EXPECT_EQ(report.find("Gapped\n"), std::string::npos) << report.substr(round);
  }
}

// What a profile has found may score badly against the query's own letters.
TEST_F(ProfileSearches, ShowRowsWithoutAJudgementOfTheirLetters) {
  const std::string report = run("qprofile -d family -i query.fa -m 2 -j 2").out;
  std::istringstream lines(report);
  int rows = 0;
  for (std::string line; std::getline(lines, line);) {
    if (line.empty() || !isdigit(line[0])) continue;  // subjects without names are numbered
    ++rows;
    EXPECT_TRUE(std::none_of(line.begin(), line.end(), islower)) << line;
  }
  EXPECT_GT(rows, 50) << report;
}

TEST_F(ProfileSearches, MayBeginWithAPattern) {
  const std::string motif = "WCDHKPW";
  std::string query, database = ">without\n" + random_.protein(400) + "\n";
  for (const std::string half : {"a", "b"}) {
    const std::string before = random_.protein(60), after = random_.protein(60);
    query += before + motif + after;
    for (int i = 0; i < 5; ++i) {
      database += ">" + half + std::to_string(i) + "\n" + random_.mutate(before, 55) + motif +
                  random_.mutate(after, 55) + "\n";
    }
  }
  write("query.fa", ">query\n" + query + "\n");
  write("family", database);
  ASSERT_EQ(run("seqdbmake -i family -p T").status, 0);
  write("pattern", "ID  MOTIF\nPA  W-C-x-H-[KR]-x-W.\n/\nID  PART\nPA  D-H-K-P.\n/\n");
  const std::string search = "-i query.fa -p patseedp -k pattern -j 4 ";
  const std::vector<std::string> found = rounds(search);
  ASSERT_EQ(found.size(), 2u);  // the second one finds nobody else
  for (const std::string& round : found) EXPECT_EQ(certain_subjects(round).size(), 10u) << round;
  const std::string report = run("qprofile -d family " + search).out;
  for (const std::string place :
       {"1 at position 61", "2 at position 188", "3 at position 63", "4 at position 190"}) {
    EXPECT_NE(report.find("Significant alignments for pattern occurrence " + place + "\n"),
              std::string::npos)
        << place;
  }
  EXPECT_NE(report.find("Results from round 2"), std::string::npos);
  std::istringstream table(run("qprofile -d family -m 8 " + search).out);
  for (std::string line; std::getline(table, line);) {
    EXPECT_EQ(std::ranges::count(line, '\t'), 11) << line;
  }
  // Of each of the four places, alignments with subjects that are listed, should any be.
  const std::pair<const char*, int> cases[] = {{"-v 2 -b 5", 2}, {"-v 0 -b 3", 3}, {"-b 0", 0}};
  for (const auto& [options, most] : cases) {
    const std::string once =
        run("qprofile -d family -i query.fa -p patseedp -k pattern " + std::string(options)).out;
    int shown = 0;
    for (size_t at = 0; (at = once.find("\n>", at)) != std::string::npos; ++at) ++shown;
    EXPECT_EQ(shown, 4 * most) << options << once;
  }
}

// Queries of one file go through their rounds together, each as far as it leads.
TEST_F(ProfileSearches, TellOfEachQueryWhatTheyTellOfItAlone) {
  const std::vector<std::string> queries = {
      read("query.fa"), ">query\n" + random_.protein(90) + "\n", ">unknown\nXXXXXXXXXXXXXXXX\n",
      ">query\n" + random_.protein(30) + read("query.fa").substr(7), ">short\nMKV\n"};
  std::string all;
  for (const std::string& query : queries) all += query;
  write("all.fa", all);
  for (const std::string options : {"", " -J T -m 8 -h 1e-6", " -t 1 -F T -v 3"}) {
    const std::string search = "qprofile -d family -j 4" + options;
    Outcome alone;
    for (const std::string& query : queries) {
      write("one.fa", query);
      const Outcome outcome = run(search + " -i one.fa");
      alone.out += outcome.out;
      alone.err += outcome.err;
    }
    EXPECT_NE(alone.err.find("SetUpQuorlSearch failed"), std::string::npos);
    for (const std::string threads : {"1", "3"}) {
      const Outcome together = run(search + " -i all.fa -a " + threads);
      EXPECT_EQ(together.out, alone.out) << options;
      EXPECT_EQ(together.err, alone.err) << options;
    }
  }
}

TEST_F(ProfileSearches, DoNotDependOnThreads) {
  for (const std::string options : {"", " -s T"}) {
    const std::string search = "qprofile -d family -i query.fa -j 3 -e 100 -v 30 -b 30" + options;
    EXPECT_EQ(run(search + " -a 5").out, run(search).out) << options;
  }
}

TEST_F(ProfileSearches, RefuseWhatCantBeDone) {
  const struct {
    std::string options, reason;
  } cases[] = {
      {"-i nowhere", "Unable to open input file nowhere"},
      {"-i query.fa -m 10", "-J option must be TRUE for ASN.1 output"},
      {"-i query.fa -u 1 -C saved.asnt", "-J option must be TRUE for scoremat output"},
      {"-i query.fa -l nowhere.kx", "Unable to open file nowhere.kx"},
      {"-i query.fa -W 65539", "Valid wordsize range is 2 to 3"},
      {"-i query.fa -t 9", "invalid argument for composition-based statistics"},
      {"-q 1", "No restart file specified"},
      {"-i query.fa -C query.fa", "would replace the file query.fa"},
      {"-i query.fa -j 2 -C /dev/full", "File write error"},
      {"-i query.fa -R family", "Error recovering from checkpoint"},
      {"-i query.fa -B family", "Error recovering from checkpoint"},
  };
  const std::string query = read("query.fa");
  for (const auto& [options, reason] : cases) {
    const Outcome outcome = run("qprofile -d family " + options);
    EXPECT_GT(outcome.status, 0) << options;
    EXPECT_NE(outcome.err.find(reason), std::string::npos) << options << ": " << outcome.err;
  }
  EXPECT_EQ(read("query.fa"), query);
}

}  // namespace
}  // namespace quorl
