// Builds of a database that are killed at each of their changes to files in turn, and builds that
// overlap.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <filesystem>
#include <string>
#include <system_error>

#include "tests/programs/run_program.h"

namespace quorl::testing {

// Sanitizers write to a pipe to learn whether memory can be read.
inline bool writes_to_pipe(pid_t program, uint64_t call, uint64_t file) {
  if (call != SYS_write && call != SYS_writev) return false;
  const std::string link = "/proc/" + std::to_string(program) + "/fd/" + std::to_string(file);
  std::error_code error;
  return std::filesystem::read_symlink(link, error).string().starts_with("pipe:");
}

// A machine has only some of the older calls.
inline bool changes_files(uint64_t call) {
  static constexpr uint64_t kCalls[] = {
      SYS_write,    SYS_writev, SYS_mkdirat, SYS_unlinkat, SYS_renameat2, SYS_symlinkat,
#ifdef SYS_renameat
      SYS_renameat,
#endif
#ifdef SYS_rename
      SYS_mkdir,    SYS_rmdir,  SYS_unlink,  SYS_rename,   SYS_symlink,
#endif
  };
  return std::ranges::count(kCalls, call);
}

enum class Killed { kYes, kTooLate, kNotAllowed };

// Runs a program up to its n-th change, from 1.
inline Killed kill_at(int change, const std::string& line) {
  const pid_t child = ::fork();
  if (child == 0) {
    if (::ptrace(PTRACE_TRACEME) != 0) ::_exit(0);
    ::setenv("ASAN_OPTIONS", "detect_leaks=0", 1);  // that would have to trace it, too
    ::execl("/bin/sh", "sh", "-c", ("exec " + line + " >.out 2>.err </dev/null").c_str(), nullptr);
  }
  int status;
  ::waitpid(child, &status, 0);
  if (!WIFSTOPPED(status)) return Killed::kNotAllowed;
  ::ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
  constexpr int kCall = SIGTRAP | 0x80;
  while (WIFSTOPPED(status)) {
    const int stop = WSTOPSIG(status);
    __ptrace_syscall_info call;
    if (stop == kCall && ::ptrace(PTRACE_GET_SYSCALL_INFO, child, sizeof call, &call) > 0 &&
        call.op == PTRACE_SYSCALL_INFO_ENTRY && changes_files(call.entry.nr) &&
        !writes_to_pipe(child, call.entry.nr, call.entry.args[0]) && --change == 0) {
      ::kill(child, SIGKILL);
    }
    ::ptrace(PTRACE_SYSCALL, child, nullptr, stop == kCall || stop == SIGTRAP ? 0 : stop);
    ::waitpid(child, &status, 0);
  }
  return WIFSIGNALED(status) ? Killed::kYes : Killed::kTooLate;
}

// Two builds take turns with one name, each killed at its first change, then at its second, until
// both end by themselves. What `look` prints must always be that of one of them as a whole.
template <class Run>
void expect_whole_after_kills(Run run, const std::array<std::string, 2>& builds,
                              const std::string& look) {
  std::array<std::string, 2> whole;
  for (int i : {0, 1}) {
    ASSERT_EQ(run(builds[i]).status, 0) << builds[i];
    whole[i] = run(look).out;
  }
  ASSERT_NE(whole[0], whole[1]);
  std::string current = whole[1];
  int replaced = 0;
  for (int change = 1, ended = 0; ended < 2; ++change) {
    ended = 0;
    for (int i : {0, 1}) {
      const Killed killed = kill_at(change, builds[i]);
      if (killed == Killed::kNotAllowed) GTEST_SKIP() << "programs can't be traced here";
      ended += killed == Killed::kTooLate;
      const Outcome outcome = run(look);
      ASSERT_EQ(outcome.status, 0) << builds[i] << " " << change << outcome.err;
      ASSERT_TRUE(outcome.out == current || outcome.out == whole[i]) << builds[i] << " " << change;
      replaced += killed == Killed::kYes && outcome.out == whole[i];
      current = outcome.out;
    }
  }
  EXPECT_GT(replaced, 0) << "none was killed while it took the place of the other";
  EXPECT_EQ(current, whole[1]);
  EXPECT_EQ(run("ls -d *.?new* *.?lock").out, "") << "left by those that were killed";
}

// Two jobs at once make one database, then the other, of the same name. "$job" is their number.
template <class Run>
void expect_whole_during_builds(Run run, const std::array<std::string, 2>& builds,
                                const std::string& look) {
  // A build that fails prints a line, and so does a search that fails or finds anything else.
  const Outcome outcome = run("first() { " + builds[0] + "; }; second() { " + builds[1] +
                              "; }; look() { " + look + " | cksum; }" + R"(
    first && a=$(look)
    second && b=$(look)
    for job in 1 2; do
      (for i in 1 2 3 4 5 6 7 8 9 10; do first && second || echo failed; done
       : >done$job) 2>messages &
    done
    until [ -e done1 ] && [ -e done2 ]; do
      found=$(look)
      [ "$found" = "$a" ] || [ "$found" = "$b" ] || echo "$found"
    done
    wait
    [ "$a" != "$b" ] || echo the same)");
  EXPECT_EQ(outcome.out + outcome.err, "");
  EXPECT_EQ(run("ls -d *.?new* *.?lock").out, "");
}

}  // namespace quorl::testing
