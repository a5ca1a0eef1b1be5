// Databases that others take the place of: whatever happens, a name stands for one whole database.
#include <filesystem>

#include "tests/programs/killed_builds.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

class ReplacedDatabases : public ProgramTest {
 protected:
  ReplacedDatabases() {
    write("small.fa", sequences("s", 20, 50));
    write("large.fa", sequences("l", 2, 130'000));  // two volumes
  }
  std::string sequences(const std::string& name, int count, int length) {
    std::string fasta;
    for (int i = 0; i < count; ++i) {
      fasta += ">" + name + std::to_string(i) + "\n" + random_.protein(length) + "\n";
    }
    return fasta;
  }

  testing::RandomSequences random_;
};

TEST_F(ReplacedDatabases, AreWholeWhereverABuildIsKilled) {
  testing::expect_whole_after_kills(
      run, {"seqdbmake -i large.fa -n x -v 1", "seqdbmake -i small.fa -n x -o T"},
      "seqdbfetch -d x -D 1 -l 0");
}

TEST_F(ReplacedDatabases, TakeTheirPlacesTogetherWithTheNamesOfTheirInputs) {
  std::filesystem::create_directory("in");
  write("in/a.fa", sequences("a", 3, 50));
  write("b.fa", sequences("b", 2, 50));
  // The letters of the inputs never change, only where in the database they are.
  testing::expect_whole_after_kills(
      run, {"seqdbmake -i 'in/a.fa b.fa' -n x", "seqdbmake -i 'b.fa in/a.fa' -n x"},
      "seqdbfetch -d in/a.fa -D 1");
  EXPECT_EQ(run("ls -d in/*new*").out, "");

  // An input may be gone when the next run finishes what a killed one has left.
  int change = 1;
  while (testing::kill_at(change, "seqdbmake -i 'in/a.fa b.fa' -n x") == testing::Killed::kYes &&
         !std::filesystem::exists("x.pnew")) {
    ++change;
  }
  std::filesystem::remove_all("in");
  EXPECT_EQ(run("seqdbmake -i b.fa -n x").status, 0);
  EXPECT_EQ(run("ls -d x.?new*").out, "");
}

TEST_F(ReplacedDatabases, TakeTheNamesOfTheirFormerInputsWithThem) {
  for (const char* name : {"a", "b", "c"}) write(name, sequences(name, 3, 50));
  write("mine.pal", "TITLE mine\nDBLIST x\nFIRST_OID 1\nLAST_OID 2\n");
  write("odd.pal", "TITLE odd.00\nDBLIST \"\"\nFIRST_OID 1\nLAST_OID 1\nNSEQ 1\nLENGTH 1\n");
  testing::expect_whole_after_kills(
      run, {"seqdbmake -i 'a b' -n x", "seqdbmake -i 'c b' -n x"},
      "for name in a b; do seqdbfetch -d $name -D 1 || echo none; done");
  EXPECT_EQ(run("ls *.pal").out, "b.pal\nc.pal\nmine.pal\nodd.pal\n");

  // One of several volumes may be replaced, too. Only names that lead there go with it.
  write("long", sequences("long", 2, 130'000));
  ASSERT_EQ(run("seqdbmake -i 'long b' -n x -v 1 && seqdbmake -i a -n x.00").status, 0);
  EXPECT_EQ(run("ls *.pal").out, "b.pal\nmine.pal\nodd.pal\nx.pal\n");
  EXPECT_EQ(run("seqdbfetch -d x -D 1 | grep -o '[a-z]*[0-9]$'").out,
            "a0\na1\na2\nlong1\nb0\nb1\nb2\n");
}

// Where it isn't known that they have to go.
TEST_F(ReplacedDatabases, AreNotTakenForThoseOfFormerInputs) {
  for (const std::string letter : {"p", "n"}) {
    const std::string build = letter == "p" ? "seqdbmake " : "seqdbmake -p F ";
    run("rm -rf old new; mkdir old new");
    for (const char* name : {"old/a", "old/b", "new/a", "new/b"}) {
      write(name, ">" + std::string(name) + "\n" + random_.dna(50 + random_.below(50)) + "\n");
    }
    ASSERT_EQ(run(build + "-i 'old/a old/b' -n x").status, 0);
    EXPECT_EQ(run("seqdbfetch -d old/b -D 1").status, 0);
    ASSERT_EQ(run(build + "-i 'new/a new/b' -n x").status, 0);
    const Outcome outcome = run("seqdbfetch -d old/b -D 1");
    EXPECT_EQ(outcome.out, "");
    EXPECT_NE(outcome.err.find("The alias file of old/b is for sequences"), std::string::npos)
        << outcome.err;
    run("rm x.*");
  }
}

TEST_F(ReplacedDatabases, MayBeAliasFilesOverSeveralVolumes) {
  write("kx.fa",
        ">kx|1 a\n" + random_.protein(130'000) + "\n>kx|2 b\n" + random_.protein(130'000) + "\n");
  write("all", "1\n2\n");
  write("none", "3\n");
  ASSERT_EQ(run("seqdbmake -i kx.fa -n x -o T -v 1 && seqdbmake -i x -F all -L part").status, 0);
  const std::string before = run("seqdbfetch -d part -I T").out;
  EXPECT_NE(before.find(" 2 sequences"), std::string::npos) << before;
  EXPECT_EQ(run("seqdbmake -i x -F none -L part").status, 1);
  EXPECT_EQ(run("seqdbfetch -d part -I T").out, before);
  // A database takes the place of all files that a name stands for.
  ASSERT_EQ(run("seqdbmake -i x -F all -L y && seqdbmake -i large.fa -n y -v 1").status, 0);
  EXPECT_NE(run("seqdbfetch -d y -D 1 -l 0").out.find(" l1\n"), std::string::npos);
}

TEST_F(ReplacedDatabases, AreWholeWhileSeveralBuildsReplaceThem) {
  const std::string build = "seqdbmake -n x -v 1 -o T -l log$job -i ";
  testing::expect_whole_during_builds(run, {build + "small.fa", build + "large.fa"},
                                      "seqdbfetch -d x -D 1 -l 0");
}

TEST_F(ReplacedDatabases, AreWholeThroughLinksToTheirFiles) {
  std::filesystem::create_directory("links");
  for (const char* file :
       {"pal", "pin", "phr", "psq", "00.pin", "00.phr", "00.psq", "01.pin", "01.phr", "01.psq"}) {
    std::filesystem::create_symlink(std::string("../x.") + file, std::string("links/x.") + file);
  }
  const std::string build = "seqdbmake -n x -v 1 -l log$job -i ";
  testing::expect_whole_during_builds(run, {build + "small.fa", build + "large.fa"},
                                      "(cd links; seqdbfetch -d x -D 1 -l 0)");
}

// The two databases differ only in their order, so that parts of both would pass for a whole.
TEST_F(ReplacedDatabases, AreWholeOrMissingInACopyAfterAKill) {
  const std::string one = sequences("a", 3, 50), two = sequences("b", 3, 50);
  write("0.fa", one + two);
  write("1.fa", two + one);
  const std::string look = "seqdbfetch -d x -D 1 -l 0";
  std::array<std::string, 2> whole;
  for (const int i : {0, 1}) {
    const std::string number = std::to_string(i);
    ASSERT_EQ(
        run("seqdbmake -n x -i " + number + ".fa; mkdir " + number + "; cp x.p* " + number).status,
        0);
    whole[i] = run(look).out;
  }
  int missing = 0;
  for (int change = 1;; ++change) {
    const testing::Killed killed = testing::kill_at(change, "seqdbmake -n x -i 0.fa");
    if (killed == testing::Killed::kNotAllowed) GTEST_SKIP() << "programs can't be traced here";
    if (killed == testing::Killed::kTooLate) break;
    const Outcome copy = run("rm -rf copy; mkdir copy; cp x.p* copy; cd copy; " + look);
    missing += copy.out.empty();
    EXPECT_TRUE(copy.out.empty() ? !copy.err.empty() : std::ranges::count(whole, copy.out))
        << change;
    // A copy that is put back holds, whatever was on its way.
    EXPECT_EQ(run("cp 1/x.* .; " + look).out, whole[1]) << change;
  }
  EXPECT_GT(missing, 0);
}

TEST_F(ReplacedDatabases, StayWhenTheNameOfAnInputIsPutBackAfterAKill) {
  write("a.fa", sequences("a", 3, 50));
  write("b.fa", sequences("b", 2, 50));
  write("bad", "no record");
  const std::string look = "seqdbfetch -d x -D 1";
  const std::string build = "seqdbmake -n x -i ";
  ASSERT_EQ(run(build + "'b.fa a.fa'").status, 0);
  const std::string first = run(look).out;
  ASSERT_EQ(run(build + "'a.fa b.fa'; cp a.fa.pal old").status, 0);
  const std::string second = run(look).out;
  for (int change = 1;; ++change) {
    const testing::Killed killed = testing::kill_at(change, build + "'b.fa a.fa'");
    if (killed == testing::Killed::kNotAllowed) GTEST_SKIP() << "programs can't be traced here";
    if (killed == testing::Killed::kTooLate) break;
    EXPECT_NE(run("cp old a.fa.pal; " + build + "bad -a T").status, 0);
    const std::string found = run(look).out;
    EXPECT_TRUE(found == first || found == second) << change << found;
  }
}

// Two databases are made of them, and in each the first one lies in other volumes.
TEST_F(ReplacedDatabases, ShareTheNamesOfTheirInputs) {
  write("a.fa", sequences("a", 5, 100'000));
  write("b.fa", sequences("b", 3, 120'000));
  const std::string build = "seqdbmake -n x$job -v 1 -l log$job -i ";
  testing::expect_whole_during_builds(run, {build + "'a.fa b.fa'", build + "'b.fa a.fa'"},
                                      "seqdbfetch -d a.fa -D 1");
}

TEST_F(ReplacedDatabases, MayBeInputsOfEachOther) {
  for (const char* name : {"a", "b", "c"}) write(name, sequences(name, 3, 50));
  // Each has begun when the other one ends, unless it waits.
  write("both", R"(
    make() {
      (cat b; timeout 2 sh -c "until [ -e $1.plock ]; do sleep 0.02; done") |
        timeout 20 seqdbmake -i "$1 stdin" -n $2 -l log$2
    }
    make a c & make c a && wait $!)");
  EXPECT_EQ(run("sh ./both").status, 0);
}

TEST_F(ReplacedDatabases, WaitForABuildThatTheirInputComesAfter) {
  write("both", R"(
    (timeout 0.5 sh -c 'until [ -e x.plock ]; do sleep 0.02; done'
     seqdbmake -i large.fa -n x -l first; cat small.fa) | timeout 20 seqdbmake -i stdin -n x)");
  EXPECT_EQ(run("sh ./both").status, 0);
  EXPECT_NE(run("seqdbfetch -d x -I T").out.find(" 20 sequences"), std::string::npos);
}

TEST_F(ReplacedDatabases, WaitForTheBuildThatBeganFirst) {
  // The input of the first one ends when the second one has said that it waits.
  write("both", R"(
    (cat large.fa; timeout 20 sh -c 'until grep -q waiting second; do sleep 0.02; done') |
      seqdbmake -i stdin -n x -l first &
    timeout 20 sh -c 'until [ -e x.plock ]; do sleep 0.02; done'
    seqdbmake -i small.fa -n x 2>second && wait $!)");
  EXPECT_EQ(run("touch second; sh ./both").status, 0);
  EXPECT_EQ(read("second"), "[seqdbmake] WARNING: Another run is making x: waiting for its end\n");
  EXPECT_NE(read("first").find("SUCCESS"), std::string::npos);
  EXPECT_NE(run("seqdbfetch -d x -I T").out.find(" 20 sequences"), std::string::npos);
}

}  // namespace
}  // namespace quorl
