// What goes into a database comes out again, letter by letter.
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

using DatabaseRoundTrip = ProgramTest;

// FASTA with the line length of seqdbfetch.
std::string entry(const std::string& title, const std::string& letters) {
  std::string text = ">" + title + "\n";
  for (size_t at = 0; at < letters.size(); at += 80) text += letters.substr(at, 80) + "\n";
  return text;
}

TEST_F(DatabaseRoundTrip, KeepsTitlesAndLetters) {
  testing::RandomSequences random;
  std::string proteins = entry("lcl|all every letter", "ABCDEFGHIJKLMN*OPQRSTUVWXYZ");
  std::string bases = entry("lcl|all every letter", "ACGTRYKMSWBDHVN");
  std::string wanted_entries;
  for (int i = 1; i <= 400; ++i) {
    const std::string title = "lcl|s" + std::to_string(i) + " number " + std::to_string(i);
    const std::string protein = entry(title, random.protein(i));
    proteins += protein;
    if (i == 7) wanted_entries = protein;
    if (i == 399) wanted_entries = protein + wanted_entries;
    std::string dna = random.dna(i * 7);
    for (int odd = 0; odd < i % 6; ++odd) {  // single ambiguous letters, and runs of them
      const int at = random.below(int(dna.size()));
      dna.replace(at, 1, std::string(odd * odd * odd + 1, "NRYKMSWBDHV"[random.below(11)]));
    }
    bases += entry(title, dna);
  }
  write("p.fa", proteins);
  write("n.fa", bases);
  for (const std::string name : {"p", "n"}) {
    const std::string is_protein = name == "p" ? " -p T" : " -p F";
    for (const char* volumes : {"", " -v 1"}) {
      ASSERT_EQ(run("seqdbmake -o T -n db -i " + name + ".fa" + is_protein + volumes).status, 0);
      EXPECT_TRUE(run("seqdbfetch -d db -D 1" + is_protein).out == read(name + ".fa"));
    }
    // A database of the dump is the same one.
    ASSERT_EQ(run("seqdbfetch -d db -D 1 -o dump.fa" + is_protein).status, 0);
    ASSERT_EQ(run("seqdbmake -o T -n again -i dump.fa" + is_protein).status, 0);
    for (const char* ending : {"sq", "hr", "sd", "si"}) {
      EXPECT_TRUE(read("again." + name + ending) == read("db." + name + ending)) << ending;
    }
  }
  // Each one is found by its name, in the order asked for.
  EXPECT_EQ(run("seqdbfetch -d db -p T -s s399,s7").out, wanted_entries);
}

}  // namespace
}  // namespace quorl
