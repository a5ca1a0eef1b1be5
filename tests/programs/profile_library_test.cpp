// From checkpoints to a matrix library, and from there to a profile database.
#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "legacy_engine/iterate/checkpoint.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/residue_freqs.h"
#include "tests/programs/killed_builds.h"
#include "tests/programs/run_program.h"

namespace quorl {
namespace {

// Each test starts with a directory lib that holds a library of two profiles: set.pn lists the
// checkpoints, set.sn the queries, and the programs find both through -P lib/set. The paths are
// relative, so the test's own directory has to stay the current one.
class ProfileLibraries : public ProgramTest {
 protected:
  // A profile NAME.chk that likes the letters of its query NAME.csq.
  static void make_profile(const std::string& name, std::string_view letters) {
    ScoreTable<double> frequencies(letters.size(), kAminoAcidCodes);
    std::vector<uint8_t> query;
    for (size_t i = 0; i < letters.size(); ++i) {
      query.push_back(protein_code(letters[i]));
      for (uint8_t letter : trueCharPositions) {
        // The background gets 0.6 of the weight and the query's letter the other 0.4, so a row
        // adds up to one if the background does. This line assigns and the one after the loop
        // adds, so their order matters.
        frequencies[i][letter] = 0.6 * QUORL_GetStandardAaProbabilities()[letter];
      }
      frequencies[i][query[i]] += 0.4;
    }
    ASSERT_TRUE(posTakeCheckpoint(frequencies, query.data(), (name + ".chk").c_str(), nullptr));
    write(name + ".csq", ">" + name + "\n" + std::string(letters));  // no line feed at the end
  }
  ProfileLibraries() {
    std::filesystem::create_directory("lib");
    // The two queries have 32 and 20 letters, and the sizes that the tests expect are worked out
    // from these numbers.
    make_profile("lib/a", "MKWVTFISLLFLFSSAYSRGVFRRDAHKSEVA");
    make_profile("lib/b", "WCWHMYWCWPPGGAWCWHMY");
    // The entries are named without lib/ because they are looked up in the directory of the list.
    write("lib/set.pn", "a.chk\nb.chk\n");
    write("lib/set.sn", "a.csq\nb.csq\n");
  }
};

TEST_F(ProfileLibraries, BecomeDatabases) {
  const Outcome built = run("mtxbuild -P lib/set -z 1000000 -S 100");
  ASSERT_EQ(built.status, 0) << built.err;
  EXPECT_EQ(read("lib/set.mn"), "a.mtx\nb.mtx\n");
  const std::string parameters = read("lib/set.aux");
  EXPECT_EQ(parameters.substr(0, 14), "BLOSUM62\n11\n1\n");
  // 1000000 and 100.000000 are the values given with -z and -S, and 32 is the length of lib/a, the
  // longer query.
  EXPECT_NE(parameters.find("\n32\n1000000\n100.000000\n32\n"), std::string::npos) << parameters;
  // The 49 characters are three lines with their line feeds: 3 for the length, 33 for the query
  // and 13 for the number.
  EXPECT_EQ(read("lib/a.mtx").substr(0, 49),
            "32\nMKWVTFISLLFLFSSAYSRGVFRRDAHKSEVA\n2.670000e-03\n");

  const Outcome gathered = run("mtxprep -P lib/set");
  ASSERT_EQ(gathered.status, 0) << gathered.err;
  // The 32 + 20 + 2 rows of 104 bytes take 5616 bytes and the rest 20, which makes 5636. The .mat
  // file further down goes without the two extra rows: 52 * 104 is 5408.
  EXPECT_EQ(read("lib/set.rps").size(), 8 + 4 * 3 + 104 * (32 + 20 + 2));
  EXPECT_GT(read("lib/set.loo").size(), 36 + 8 + 32769 * 16);
  EXPECT_EQ(read("lib/set"),
            ">lib/a\nMKWVTFISLLFLFSSAYSRGVFRRDAHKSEVA\n>lib/b\nWCWHMYWCWPPGGAWCWHMY\n");
  // Searches that are under way keep the earlier files.
  EXPECT_EQ(
      run("cp lib/set.loo old; exec 3<lib/set.loo; mtxprep -P lib/set -f 20; cmp old - <&3").status,
      0);
  ASSERT_EQ(run("mtxprep -P lib/set -r F").status, 0);
  EXPECT_EQ(read("lib/set.mat").size(), 104 * (32 + 20));

  // Shorter files keep nothing of the longer ones that they take the place of.
  ASSERT_EQ(run("mtxbuild -P lib/set -z 1000000 -S 1").status, 0);
  // This file was written over the one for -S 100, while the next build has no a.mtx to replace.
  // Any bytes left over from the first would make the two differ.
  const std::string rebuilt = read("lib/a.mtx");
  ASSERT_EQ(run("rm lib/a.mtx && mtxbuild -P lib/set -z 1000000 -S 1").status, 0);
  EXPECT_EQ(rebuilt, read("lib/a.mtx"));
}

TEST_F(ProfileLibraries, AreRefusedWithTheReason) {
  struct Case {
    const char* damage;  // a shell line
    const char* program;
    const char* message;
  };
  // The library is built first because some of the cases damage the .mtx and .aux files that come
  // from it.
  ASSERT_EQ(run("mtxbuild -P lib/set -z 1").status, 0);
  // For instance, the checkpoint of b belongs to 20 letters, so it must be noticed when b.csq gets
  // the 32 letters of a. A lone : does nothing in the shell; in those two cases it is the value of
  // -S that is refused.
  for (const Case& c : {
           Case{"rm lib/set.pn", "mtxbuild -z 1", "Unable to open profiles file lib/set.pn"},
           Case{"echo c.csq >>lib/set.sn", "mtxbuild -z 1",
                "Sequences file has 3 entries; Matrices file has 2 entries"},
           Case{"rm lib/b.csq", "mtxbuild -z 1", "Unable to open file lib/b.csq"},
           Case{"truncate -s 3000 lib/b.chk", "mtxbuild -z 1",
                "Unable to recover checkpoint from lib/b.chk"},
           Case{"cp lib/a.csq lib/b.csq", "mtxbuild -z 1",
                "old query has length 20, new query has length 32"},
           Case{":", "mtxbuild -z 1 -S 1e12", "difference is >= allowed score range"},
           Case{":", "mtxbuild -z 1 -S -1", "The scaling factor must be positive"},
           Case{"truncate -s 3000 lib/b.mtx", "mtxprep", "Matrix file lib/b.mtx is damaged"},
           Case{"cp lib/a.mtx lib/b.mtx", "mtxprep", "Matrix file lib/b.mtx is damaged"},
           Case{"head -n 9 lib/set.aux >x; mv x lib/set.aux", "mtxprep", "lacks parameters"},
           Case{"mkdir lib/set.loo", "mtxprep", "Unable to open lookup file lib/set.loo"},
           Case{"mv lib/b.csq lib/set; sed -i s/b.csq/set/ lib/set.sn", "mtxprep",
                "lib/set is itself a source file"},
           Case{": >lib/set.mn; : >lib/set.sn", "mtxprep", "The library has no profiles"},
           Case{"mtxprep -P lib/set -r F; cp lib/set.mat old; mtxbuild -P lib/set -z 1 -S 10; "
                "mv old lib/set.mat",
                "profscan -i lib/a.csq", "set.mat is not that of the last mtxbuild"},
           Case{"mtxprep -P lib/set -r F; cp lib/set.pn lib/other.pn; cp lib/set.sn lib/other.sn; "
                "mtxbuild -P lib/other -z 1 -S 10",
                "profscan -i lib/a.csq", "Matrix file lib/a.mtx was made for another library"},
           Case{"mtxprep -P lib/set -r F; rm lib/b.csq", "profscan -i lib/a.csq",
                "Unable to open sequence file lib/b.csq"},
           Case{"mtxprep -P lib/set -r F; rm lib/b.mtx", "profscan -i lib/a.csq -e 1e-9",
                "Unable to open matrix file lib/b.mtx"},
           Case{"mtxprep -P lib/set -r F; sed -i 's/^WCWH/WCWH /' lib/b.csq",
                "profscan -i lib/a.csq", "for file lib/b.csq length in sequence file is 4"},
           Case{"mtxprep -P lib/set -r F; echo @read >lib/reads.fq", "profscan -i lib/reads.fq",
                "lib/reads.fq is not in FASTA format"},
       }) {
    // The copy is put back after the run, so no case sees the damage of another. If sound still
    // existed, cp would put lib inside it instead of making a plain copy, hence the rm.
    ASSERT_EQ(run("rm -rf sound; cp -r lib sound").status, 0);
    run(c.damage);
    const Outcome outcome = run(std::string(c.program) + " -P lib/set");
    run("rm -r lib; mv sound lib");
    EXPECT_EQ(outcome.status, 1) << c.damage;
    EXPECT_NE(outcome.err.find(c.message), std::string::npos) << c.damage << outcome.err;
  }
  // This comes after the loop because the file lies outside lib and would stay in force for the
  // cases. It points to the current directory, where the next line puts a matrix with an x in
  // place of a score.
  write(".zorvrc", "[zorv]\ndata=.\n");
  write("BLOSUM62", "   A  R\nA  4  x\nR -1  5\n");
  EXPECT_NE(run("mtxbuild -P lib/set -z 1").err.find("check the matrix BLOSUM62"),
            std::string::npos);
}

TEST_F(ProfileLibraries, StayAsTheyAreWhenARunFails) {
  // mtxprep runs both with and without -r F, so that the files of either kind are there to be
  // compared later.
  ASSERT_EQ(run("mtxbuild -P lib/set -z 1; mtxprep -P lib/set; mtxprep -P lib/set -r F").status, 0);
  ASSERT_EQ(run("cp -r lib before").status, 0);
  // With XFSZ ignored, a write beyond the limit fails with an error instead of ending the program
  // by a signal, much as on a full disk. The number of blocks is appended to this string.
  const std::string full_disk = "trap '' XFSZ; ulimit -f ";
  // The last two lines change lib and before alike, so that a difference can come from the program
  // alone. The program stands last in each line because -P lib/set is appended.
  for (const std::string& line :
       {std::string("mtxbuild -z 1 -U NONE"), full_disk + "2; mtxbuild -z 1 -S 10",
        full_disk + "100; mtxprep -f 20", full_disk + "2; mtxprep -r F",
        std::string("rm lib/b.csq before/b.csq; mtxbuild -z 1 -S 10"),
        std::string("truncate -s 0 lib/b.mtx before/b.mtx; mtxprep -f 20")}) {
    EXPECT_NE(run(line + " -P lib/set").status, 0) << line;
    // diff -r also names files that exist on one side, so a temporary file left in lib would fail
    // this too.
    EXPECT_EQ(run("diff -r before lib").out, "") << line;
  }
}

// The two builds differ in -S alone, whose value is written to set.aux. The library is read from a
// copy, so that the output of mtxprep does not get into lib.
TEST_F(ProfileLibraries, AreWholeWhereverARunIsKilled) {
  // It is mtxprep that goes on with them.
  testing::expect_whole_after_kills(
      run, {"mtxbuild -P lib/set -z 1 -S 10", "mtxbuild -P lib/set -z 1 -S 100"},
      "rm -rf copy; cp -r lib copy; mtxprep -P copy/set -r F && cat copy/set.aux copy/set.mat");
}

// With -r F an empty library is accepted, whereas plain mtxprep refuses one, as the cases above
// show.
TEST_F(ProfileLibraries, MayBeEmpty) {
  write("lib/set.pn", "");
  write("lib/set.sn", "");
  ASSERT_EQ(run("mtxbuild -P lib/set -z 7 && mtxprep -P lib/set -r F").status, 0);
  // The length reported is the one given to profscan, not the 7 of the build, and the search space
  // is zero even for a length of 5.
  for (const auto& [option, length] : {std::pair{"0", "0.0"}, {"5", "5.0"}}) {
    const Outcome found = run(std::string("profscan -P lib/set -i lib/a.csq -z ") + option);
    EXPECT_EQ(found.status, 0) << found.err;
    EXPECT_NE(found.out.find("No hits found"), std::string::npos) << found.out;
    EXPECT_NE(found.out.find(std::string("Effective length of test sequences: ") + length +
                             "\nEffective search space size: 0.0\n"),
              std::string::npos)
        << found.out;
  }
}

}  // namespace
}  // namespace quorl
