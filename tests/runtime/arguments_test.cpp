/*
 * Feeds made-up command lines to the argument reader and compares the values, messages and usage
 * text that come out. The fixture owns a table of seven options, and its parse() frees the values
 * of the last run, installs the new words and reads them into the table. Messages arrive through a
 * hook that stores the text in `shown`. The hook and the installed command line belong to the
 * process and not to the fixture, so each is reset when a test is done with it. The last tests
 * split a line into words and find the program's own path without the fixture.
 */
#include "runtime/settings/arguments.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "runtime/errors/messages.h"
#include "runtime/memory.h"
#include "runtime/settings/command_line.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// Global because the hook is a plain function pointer, whose lambda cannot capture the fixture.
std::string shown;

class Arguments : public testing::Test {
 protected:
  Arguments() {
    Qel_SetMessageHook([](int, int, const char*, const char* text) {
      shown = text;
      return 0;
    });
  }
  // The body runs before the members are destroyed, so the process lets go of words_ while it
  // still exists.
  ~Arguments() override {
    Qel_FreeArgs(std::size(options_), options_);
    Qel_SetMessageHook(nullptr);
    Qel_SetupArguments(0, nullptr);
  }

  // The result, with the message in `shown`.
  bool parse(std::vector<const char*> words) {
    // Lets one test parse several times without leaking the strings of the run before or seeing
    // its values.
    Qel_FreeArgs(std::size(options_), options_);
    shown.clear();
    words_ = std::move(words);
    // Messages count from the program name as 0: in "-i a b" the stray "b" is argument #3.
    words_.insert(words_.begin(), "demo");
    Qel_SetupArguments(static_cast<int>(words_.size()), const_cast<char**>(words_.data()));
    return Qel_GetArgs("demo 1.0", std::size(options_), options_);
  }

  std::vector<const char*> words_;
  // The columns are name, default, lower and upper bound, optional, letter and kind. An option
  // with neither a default nor the optional mark must be given, which here is Output alone.
  // Verbosity is a boolean with a range, so it counts how often it occurs.
  Arg options_[7] = {
      {"Input", "stdin", nullptr, nullptr, false, 'i', kArgFileIn},
      {"Number", "3", "-10", "10", false, 'n', kArgInteger},
      {"E-value", nullptr, "-1", nullptr, true, 'e', kArgReal},
      {"Filter", "F", nullptr, nullptr, false, 'F', kArgBoolean},
      {"Verbosity", "0", "0", "3", false, 'v', kArgBoolean},
      {"Data", nullptr, "Seq-entry", nullptr, true, 'd', kArgDataIn},
      {"Output", nullptr, nullptr, nullptr, false, 'o', kArgFileOut},
  };
  Arg &input_ = options_[0], &number_ = options_[1], &real_ = options_[2], &flag_ = options_[3],
      &count_ = options_[4], &output_ = options_[6];
};

TEST_F(Arguments, ComeFromTheCommandLineOverTheDefaults) {
  // A value may be joined to its letter, as in "-oout", and a negative number after a space is a
  // value and not the next option. A bare -F turns the flag on.
  ASSERT_TRUE(parse({"-oout", "-e", "-.5e-1", "-v", "-v", "-F", "-v"})) << shown;
  EXPECT_STREQ(input_.strvalue, "stdin");
  EXPECT_DOUBLE_EQ(real_.floatvalue, -0.05);
  EXPECT_STREQ(output_.strvalue, "out");
  EXPECT_EQ(number_.intvalue, 3);
  EXPECT_EQ(flag_.intvalue, 1);
  EXPECT_EQ(count_.intvalue, 3);
  // The later -o wins. Nothing remains of the first run: -e is not given and has no default, so it
  // is 0 again.
  ASSERT_TRUE(parse({"-o", "a", "-n", "-5", "-o", "b", "-F", "f"})) << shown;
  EXPECT_STREQ(output_.strvalue, "b");
  EXPECT_EQ(number_.intvalue, -5);
  EXPECT_EQ(flag_.intvalue, 0);
  EXPECT_EQ(real_.floatvalue, 0);
}

TEST_F(Arguments, TellHowANumberIsReadThatOtherTextFollows) {
  // Reading stops at the comma, so the value is 0; parsing succeeds, but the message tells the
  // user what was understood. The same happens to "1.5e0" where an integer is wanted, while a
  // space behind the number is passed over in silence.
  ASSERT_TRUE(parse({"-o", "x", "-e", "0,001"}));
  EXPECT_NE(shown.find("-e 0,001 is read as 0"), std::string::npos) << shown;
  ASSERT_TRUE(parse({"-o", "x", "-n1.5e0"}));
  EXPECT_NE(shown.find("-n 1.5e0 is read as 1"), std::string::npos) << shown;
  ASSERT_TRUE(parse({"-o", "x", "-n", "7 ", "-e", "1e-3"}));
  EXPECT_EQ(shown, "");
}

TEST_F(Arguments, AreRefusedWithAMessage) {
  // 4294967297 is 2^32 + 1, which cut to 32 bits would be 1 and lie within the range. "nan"
  // compares false with any bound, and "1e999" overflows where no upper bound could stop it, so
  // both need a check of their own.
  const struct {
    std::vector<const char*> words;
    const char* message;
  } cases[] = {
      {{"-i", "a", "b"},
       "ERROR: Arguments must start with '-' (the offending argument #3 was: 'b')"},
      {{"-x1"}, "ERROR: Invalid argument: -x1"},
      {{"-o", "-n"}, "ERROR: No argument value given for Output"},
      {{"-n", "11"}, "ERROR: Number [11] is bad or out of range [-10 to 10]"},
      {{"-n", "x"}, "ERROR: Number [x] is bad or out of range [-10 to 10]"},
      {{"-n", "4294967297"}, "ERROR: Number [4294967297] is bad or out of range [-10 to 10]"},
      {{"-e", "-2"}, "ERROR: E-value [-2] is bad or out of range [-1 to ?]"},
      {{"-e", "nan"}, "ERROR: E-value [nan] is bad or out of range [-1 to ?]"},
      {{"-e", "1e999"}, "ERROR: E-value [1e999] is bad or out of range [-1 to ?]"},
      {{"-F", "maybe"}, "ERROR: Filter [maybe] must be one of {'T', 't', 'F', 'f'} or omitted"},
      {{"-v", "-v", "-v", "-v"}, "ERROR: Verbosity allowed no more than 3 times"},
      {{"-i", "a"}, "ERROR: Output was not given an argument"},
  };
  for (const auto& each : cases) {
    EXPECT_FALSE(parse(each.words)) << each.message;
    EXPECT_EQ(shown, each.message);
    // A refusal leaves no values behind, not even for the rows that gave -i or could have used its
    // default.
    EXPECT_EQ(input_.strvalue, nullptr);
  }
}

TEST_F(Arguments, AreExplainedWhenNoneAreGivenOrOnRequest) {
  const std::string usage =
      "\ndemo 1.0   arguments:\n\n"
      "  -i  Input [File In]\n    default = stdin\n"
      "  -n  Number [Integer]\n    default = 3\n    range from -10 to 10\n"
      "  -e  E-value [Real]  Optional\n    range from -1 to ?\n"
      "  -F  Filter [T/F]\n    default = F\n"
      "  -v  Verbosity [T/F]\n    default = 0\n    range from 0 to 3\n"
      "  -d  Data [Data In]  Optional\n    Data Type = Seq-entry\n"
      "  -o  Output [File Out]\n\n";
  for (const std::vector<const char*>& words :
       {std::vector<const char*>{}, {"--help"}, {"-"}, {"?"}}) {
    // The usage goes to standard output and not through the message hook.
    testing::internal::CaptureStdout();
    EXPECT_FALSE(parse(words));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), usage);
  }
  // Once Output is optional nothing has to be given, so an empty command line is valid and the
  // defaults are used.
  output_.optional = true;
  EXPECT_TRUE(parse({}));
  EXPECT_EQ(number_.intvalue, 3);
}

TEST(CommandLine, SplitsAsAShellDoes) {
  int argc;
  char** argv;
  // A bar follows each word, which makes an empty word visible as "||".
  auto split = [&](const char* line, bool ignore_quotes) {
    EXPECT_TRUE(Qel_ParseCmdLineArguments("demo", line, &argc, &argv, ignore_quotes));
    std::string joined;
    for (int i = 0; i < argc; ++i) joined += std::string(argv[i]) + "|";
    EXPECT_EQ(argv[argc], nullptr);
    Qel_FreeCmdLineArguments(argv);
    return joined;
  };
  EXPECT_EQ(split(" -i 'a b' c", false), "demo|-i|a b|c|");
  EXPECT_EQ(split("-i 'a b' c", true), "demo|-i|'a|b'|c|");
  // Unlike in a shell, a closing quote ends the word, so "a"b gives two words. A quote left open
  // runs to the end of the line and keeps its spaces.
  EXPECT_EQ(split("\"a\"b '' 'open end ", false), "demo|a|b||open end |");
  EXPECT_EQ(split("  \t", false), "demo|");
  EXPECT_FALSE(Qel_ParseCmdLineArguments("demo", "a", nullptr, &argv, false));
}

TEST(CommandLine, TellsWhereTheProgramLies) {
  const TestDirectory directory;
  std::filesystem::create_directories("work/bin");
  std::filesystem::current_path("work");
  // Copied into a string, because setenv may make the pointer from getenv invalid before the value
  // is put back.
  const std::string old_path = std::getenv("PATH");
  setenv("PATH", ("/nowhere:bin:" + old_path).c_str(), 1);
  std::ofstream("bin/demo").flush();
  std::filesystem::permissions("bin/demo", std::filesystem::perms::owner_all);

  auto path_of = [](const char* command, size_t size = 1024) {
    char* argv[] = {const_cast<char*>(command), nullptr};
    Qel_SetupArguments(1, argv);
    // The old content shows that a buffer of size 1, with room for the terminator alone, is
    // emptied and not left as it was.
    char buffer[1024] = "old";
    Qel_ProgramPath(buffer, size);
    // argv is local to this lambda, so the process must forget it before the return.
    Qel_SetupArguments(0, nullptr);
    return std::string(buffer);
  };
  const std::string here = std::filesystem::current_path();
  const std::string above = std::filesystem::current_path().parent_path();
  EXPECT_EQ(path_of("/usr/bin/demo"), "/usr/bin/demo");
  EXPECT_EQ(path_of("./bin/demo"), here + "/bin/demo");
  EXPECT_EQ(path_of(".././/demo"), above + "/demo");
  // Only the "./" is taken off; the dot that begins ".hidden" belongs to the name.
  EXPECT_EQ(path_of("./.hidden/demo"), here + "/.hidden/demo");
  // A bare name is looked up in PATH. It is found through the relative entry "bin", and the result
  // is made absolute. A name found nowhere is placed in the working directory, as the next line
  // shows.
  EXPECT_EQ(path_of("demo"), here + "/bin/demo");
  EXPECT_EQ(path_of("nobody"), here + "/nobody");
  EXPECT_EQ(path_of("demo", 1), "");

  setenv("PATH", old_path.c_str(), 1);
}

}  // namespace
}  // namespace quorl
