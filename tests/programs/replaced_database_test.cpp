// Databases that others take the place of: whatever happens, a name stands for one whole database.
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

TEST_F(ReplacedDatabases, AreWholeWhileSeveralBuildsReplaceThem) {
  // A build that fails prints a line, and so does a search that fails or finds anything else.
  write("race", R"(
    build() { seqdbmake -i $1.fa -n x -v 1 -o T -l log$job; }
    look() { seqdbfetch -d x -D 1 -l 0 | cksum; }
    build small && small=$(look)
    build large && large=$(look)
    for job in 1 2; do
      (for i in 1 2 3 4 5 6 7 8 9 10; do build small && build large || echo failed; done
       : >done$job) 2>log &
    done
    until [ -e done1 ] && [ -e done2 ]; do
      found=$(look)
      [ "$found" = "$small" ] || [ "$found" = "$large" ] || echo "$found"
    done
    wait)");
  const Outcome outcome = run("sh ./race");
  EXPECT_EQ(outcome.out + outcome.err, "");
  EXPECT_EQ(run("ls -d x.?new* x.?lock").out, "");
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
