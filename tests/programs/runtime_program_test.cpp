// What every program of the suite has from the runtime, seen from the outside. letter_counter is
// linked with threads, letter_counter_single without.
#include "tests/programs/run_program.h"

namespace quorl {
namespace {

// Runs letter_counter and its build without threads on a small FASTA file and compares output,
// messages, exit status and log with fixed texts. The fixture writes s.fa, and the tests add
// settings files or arguments to it. The expected counts follow from the letters in that file, so
// a change there changes them in several tests.
class RuntimeProgram : public ProgramTest {
 protected:
  RuntimeProgram() {
    // By default A, C, G and T count: 4 + 2 here and 8 in each of the 2000 lines below, 16006 in
    // all. N occurs 1 + 2 * 2000 = 4001 times and the stop once.
    std::string text = ">a\nACGT\nAC*N\n";
    for (int i = 0; i < 2000; ++i) text += "ACGTACGTNN\n";
    write("s.fa", text);
  }
};

TEST_F(RuntimeProgram, CountsTheSameWithAnyNumberOfThreads) {
  for (const char* line : {"letter_counter -i s.fa", "letter_counter -i s.fa -a 8",
                           "letter_counter_single -i s.fa -a 8"}) {
    const Outcome outcome = run(line);
    EXPECT_EQ(outcome.status, 0) << line;
    EXPECT_EQ(outcome.out, "16006\n") << line;
    EXPECT_EQ(outcome.err, "") << line;
  }
  EXPECT_FALSE(std::filesystem::exists("error.log"));
}

TEST_F(RuntimeProgram, TellsItsArgumentsAndWhatIsWrongWithThem) {
  Outcome outcome = run("letter_counter --help");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_TRUE(outcome.out.starts_with("\nletter_counter 1.0   arguments:\n\n  -i  FASTA file"));
  outcome = run("letter_counter -i s.fa -a 0");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_EQ(outcome.err,
            "[letter_counter] ERROR: Number of threads [0] is bad or out of range [1 to 64]\n");
}

TEST_F(RuntimeProgram, ReadsItsSettings) {
  write(".letter_counterrc", "[Count]\nLetters = N\n");
  EXPECT_EQ(run("letter_counter -i s.fa").out, "4001\n");
  EXPECT_EQ(run("letter_counter -i s.fa -l '*'").out, "1\n");
  write(".zorvrc", "[ErrorProcessing]\nSEV_FATAL = \"Stop: \"\nEO_MSG_CODES = yes\n");
  EXPECT_EQ(run("letter_counter -i none").err,
            "[letter_counter] Stop:  counter [003.000]  Cannot read none\n");
}

TEST_F(RuntimeProgram, LogsFromAllThreads) {
  EXPECT_EQ(run("letter_counter -i s.fa -a 4 -L run.log").status, 0);
  const std::string log = read("run.log");
  EXPECT_TRUE(log.starts_with("\n========================[ ")) << log;
  EXPECT_TRUE(
      log.ends_with("]========================\n"
                    "WARNING: counter [002.001] line 2 holds a stop\n"))
      << log;
  EXPECT_EQ(run("DEBUG_PRINTOUT=stdout letter_counter -i s.fa").out,
            "WARNING: counter [002.001] line 2 holds a stop\n16006\n");
}

TEST_F(RuntimeProgram, NeverCallsAFailureSuccess) {
  Outcome outcome = run("letter_counter -i none");
  EXPECT_EQ(outcome.status, 3);
  EXPECT_EQ(outcome.err, "[letter_counter] FATAL ERROR: Cannot read none\n");
  // This redirection stands inside the parentheses that run() adds, so it wins over the one to
  // .out. Each write to /dev/full fails for want of space, which the exit status has to show.
  outcome = run("letter_counter -i s.fa >/dev/full");
  EXPECT_EQ(outcome.status, 1);
  EXPECT_EQ(outcome.err, "[letter_counter] ERROR: File write error\n");
}

}  // namespace
}  // namespace quorl
