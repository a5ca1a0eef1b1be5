// Databases in directories that other users may write to, too.
#include <sys/stat.h>

#include <filesystem>

#include "tests/programs/killed_builds.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

// What a directory allows. In the second one, as in /tmp, nobody replaces another's files.
constexpr mode_t kOpen = 0777, kSticky = 01777;

// Plays several users on one set of files, which takes the rights of the administrator. Commands
// without as() run as the administrator, the others as the numbered user.
class SharedDirectories : public ProgramTest {
 protected:
  void SetUp() override {
    // Running true as another user also finds out whether setpriv exists and may change the user
    // here. If not, the tests are skipped rather than failed.
    if (::geteuid() != 0 || run(as(1) + "true").status != 0) {
      GTEST_SKIP() << "only the administrator can become another user";
    }
    // Others may not reach the directory that the programs lie in.
    std::filesystem::create_directory("bin");
    for (const std::string program : {"seqdbmake", "seqdbfetch"}) {
      std::filesystem::copy_file(QUORL_PROGRAM_DIR "/" + program, "bin/" + program);
    }
    const std::string path = std::getenv("PATH");
    // The path must be absolute, since some commands change to another directory first, and in
    // front, so that the copies are found before other programs of the same name.
    setenv("PATH", (std::filesystem::absolute("bin").string() + ":" + path).c_str(), 1);
    for (const char* name : {"a", "b", "evil"}) {
      write(name + std::string(".fa"), ">" + std::string(name) + "\n" + random_.protein(50) + "\n");
    }
    ::chmod(".", kOpen);
  }
  static std::string as(int user) {
    // Users 1 and 2 become 41001 and 41002 in one group. The administrator's further groups are
    // dropped, or they could grant access that a plain user lacks.
    const std::string id = std::to_string(41000 + user);
    return "setpriv --reuid=" + id + " --regid=41000 --clear-groups ";
  }
  static std::string make(const std::string& input, const std::string& name) {
    return "seqdbmake -o T -i " + input + ".fa -n " + name;
  }
  static std::string sequences(const std::string& database) {
    // Opening a pipe that nobody writes to would wait forever; the time limit turns that into
    // missing output.
    return run("timeout 20 seqdbfetch -D 1 -d " + database).out;
  }

  testing::RandomSequences random_;
};

TEST_F(SharedDirectories, LeadNobodyAstray) {
  static constexpr const char* kPlanted[] = {
      "ln -s ../home/key x.plock; ln -s ../home/key x.plock.41001",
      "ln -s ../home x.pnew",
      "mkdir -p x.pnew/..above/home; cp ../evil.fa x.pnew/..above/home/key; cp ../evil.p* x.pnew",
      "mkdir x.pnew x.pnew.1; ln -s ../../home x.pnew/..above; ln -s ../home x.pnew.1/home",
      "mkfifo x.pal",
  };
  ASSERT_EQ(run(make("evil", "evil") + " && mkdir home && echo secret >home/key").status, 0);
  // The key belongs to user 1, who runs the builds below. A build that followed a planted link
  // would therefore have the right to change it, and file permissions alone wouldn't hide the
  // mistake.
  ASSERT_EQ(run("chmod 600 home/key; chown -R 41001 home").status, 0);
  ASSERT_EQ(run("rm seqdbmake.log; " + as(2) + "ln -s home/key seqdbmake.log").status, 0);
  for (const mode_t mode : {kOpen, kSticky}) {
    for (const std::string planted : kPlanted) {
      SCOPED_TRACE(planted);
      ASSERT_EQ(run("rm -rf shared; mkdir shared").status, 0);
      ::chmod("shared", mode);
      ASSERT_EQ(run(as(1) + make("a", "shared/x")).status, 0);
      const std::string old = sequences("shared/x");
      ASSERT_EQ(run("cd shared; " + as(2) + "sh -c '" + planted + "'").status, 0);
      // In the sticky directory the old database must read the same even before the new build. In
      // the open one user 2 may replace any file, so nothing is promised until then.
      if (mode == kSticky) {
        EXPECT_EQ(sequences("shared/x"), old);
      }
      // Two ends are allowed: the build succeeds and the database holds b, or, in the sticky
      // directory only, it fails with a message and the old one stays whole.
      const Outcome made = run(as(1) + "timeout 20 " + make("b", "shared/x"));
      if (made.status == 0) {
        EXPECT_EQ(sequences("shared/x").substr(0, 7), ">lcl|b ");
      } else {
        EXPECT_EQ(mode, kSticky);  // where it can't be removed
        EXPECT_NE(made.err.find("ERROR: Could not write shared/x.p"), std::string::npos);
        EXPECT_EQ(sequences("shared/x"), old);
      }
      // Content, mode and the list of files are all compared, so writing, changing rights, adding
      // and removing through a link would each be noticed.
      EXPECT_EQ(run("cat home/key; stat -c %a home/key; ls home").out, "secret\n600\nkey\n");
    }
  }
}

// What each has there is a part of the database that somebody else makes or has made.
TEST_F(SharedDirectories, GiveNobodyThePartsOfOthers) {
  const auto in_shared = [](int user, const std::string& line) {
    return run("cd shared; " + as(user) + "sh -c '" + line + "'").status;
  };
  ASSERT_EQ(run("mkdir shared home; chmod 1777 shared; chown 41001 home").status, 0);
  ASSERT_EQ(run(make("a", "a") + "; " + make("evil", "evil")).status, 0);
  ASSERT_EQ(run(as(1) + make("a", "shared/x") + "; " + as(1) + make("a", "home/x")).status, 0);
  const std::string old = sequences("shared/x");

  // The alias belongs to user 2 and the volume beside it to user 1, so readers must pass over the
  // alias.
  EXPECT_EQ(in_shared(2, "echo DBLIST ../evil >x.pal"), 0);
  EXPECT_EQ(sequences("shared/x"), old);

  // A killed run of the first user has left the link, and not what it led to.
  EXPECT_EQ(in_shared(1, "ln -s ../shared/y.pnew ../home/x.pnew"), 0);
  // User 2 now creates the very directory that user 1's link leads to. Reading home/x must not
  // take the alias in it for user 1's own.
  EXPECT_EQ(in_shared(2, "mkdir y.pnew; echo DBLIST ../evil >y.pnew/x.pal"), 0);
  EXPECT_EQ(sequences("home/x"), old);

  // Both have made a new database at once: that of the second user has no index of names.
  EXPECT_EQ(in_shared(1, "mkdir z.pnew; for i in ../a.p*; do cp $i z.pnew/z.${i##*.}; done"), 0);
  EXPECT_EQ(in_shared(2, "for i in pin phr psq; do cp ../evil.$i z.$i; done"), 0);
  EXPECT_EQ(sequences("shared/z"), sequences("evil"));
  // The index in z.pnew knows the name a, but it belongs to user 1's database. Finding a here
  // would mean that it had been combined with user 2's sequences.
  EXPECT_EQ(run("seqdbfetch -d shared/z -s a").out, "");
}

TEST_F(SharedDirectories, LetUsersTakeTurns) {
  testing::expect_whole_after_kills(run, {as(1) + make("a", "x"), as(2) + make("b", "x")},
                                    "seqdbfetch -d x -D 1");
}

TEST_F(SharedDirectories, HoldNobodyUpAfterAKill) {
  // With this umask the remains of the killed run are closed to user 2. The exec puts seqdbmake in
  // place of the shell, so that it is the process that gets killed.
  const std::string secretive = as(1) + "sh -c 'umask 077; exec " + make("a", "x") + "'";
  for (const mode_t mode : {kOpen, kSticky}) {
    ::chmod(".", mode);
    if (testing::kill_at(5, secretive) == testing::Killed::kNotAllowed) {
      GTEST_SKIP() << "programs can't be traced here";
    }
    // Makes sure that the kill left a lock or a working directory behind; otherwise the next build
    // would have nothing to overcome.
    EXPECT_NE(run("ls -d x.plock* x.pnew*").out, "");
    EXPECT_EQ(run(as(2) + "timeout 20 " + make("b", "x")).status, 0);
    EXPECT_EQ(sequences("x").substr(0, 7), ">lcl|b ");
    run("rm -rf x.*");
  }
}

}  // namespace
}  // namespace quorl
