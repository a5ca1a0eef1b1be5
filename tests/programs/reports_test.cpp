// What reports say of a search: the same in each program, view and engine.
#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

// Runs the search programs on small random databases and checks what their reports state:
// well-formed pages, counts below a limit, record names, positives and messages. The fixture
// writes six proteins with their genes and relatives and builds the databases p, kx and n from
// them. Each test then puts together command lines, often once per engine with -V F and -V T, and
// picks counts and numbers out of the captured output with the helpers ahead of the fixture.
int count(std::string_view text, std::string_view part) {
  int count = 0;
  // Each step goes past the whole match, so matches don't overlap, and part must not be empty, or
  // the search would stay where it is.
  for (size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) ++count;
  return count;
}

// The number behind the first such text; -1 when there is none.
int number_behind(const std::string& report, const std::string& text) {
  const size_t at = report.find(text);
  // atoi stops at the first character that is no digit: behind "Positives = " it reads 90 from
  // "90/150".
  return at == report.npos ? -1 : std::atoi(report.c_str() + at + text.size());
}

// What is wrong with a page: tags within their like, or closed in another order than they were
// opened, and links to places that it doesn't have.
std::string faults_of(const std::string& page) {
  constexpr std::string_view kAnchor = "a name = ", kLink = "a href = #";
  std::string faults;
  std::vector<std::string> open;
  std::set<std::string> anchors, links;
  for (size_t at = 0; (at = page.find('<', at)) != page.npos;) {
    const std::string tag = page.substr(at + 1, page.find('>', at) - at - 1);
    // Goes on from the last character of the tag, so that the same '<' isn't found twice: for
    // "<PRE>" at 5 the next search starts at 8.
    at += tag.size();
    const std::string name = tag.substr(0, tag.find(' '));
    // These stand without a closing tag, so they must not wait for one on the stack.
    if (name == "P" || name == "HR" || name == "BR") continue;
    if (name.starts_with('/')) {
      // After a wrong closing tag the stack no longer fits the page, so the check ends here with
      // the faults found so far.
      if (open.empty() || open.back() != name.substr(1)) return faults + "<" + tag + "> too early";
      open.pop_back();
      continue;
    }
    if (std::ranges::count(open, name)) faults += "<" + tag + "> again\n";
    // A tag within its like is pushed as well, since its own closing tag has to find it on top.
    open.push_back(name);
    if (tag.starts_with(kAnchor)) anchors.insert(tag.substr(kAnchor.size()));
    if (tag.starts_with(kLink)) links.insert(tag.substr(kLink.size()));
  }
  for (const std::string& name : open) faults += "<" + name + "> stays open\n";
  // Links are checked after the whole page is read, as a link may come before its anchor.
  for (const std::string& link : links) {
    if (!anchors.contains(link)) faults += "nothing at " + link + "\n";
  }
  // A page without links is reported too, or else links written in another form would pass unseen.
  return faults + (links.empty() ? "no links\n" : "");
}

// Proteins and their genes. Each protein has a relative, and a record of three names and numbers.
class Reports : public ProgramTest {
 protected:
  Reports() {
    std::string proteins, numbered, genes, relatives, reads;
    for (int i = 0; i < 6; ++i) {
      const std::string protein = random_.protein(150), gene = testing::coding_dna(protein);
      // The first record of protein i has the number 10 * i + 1, and the second has the same
      // digits with a 2 behind them. Protein 2 thus has 21 and 212, and protein 0 has 1 and 12.
      const std::string name = std::to_string(i), number = std::to_string(10 * i + 1);
      proteins += ">p" + name + " a <title>\n" + protein + "\n";
      // The character \x01 parts the two records of one sequence. Its escape ends there because k
      // is no hexadecimal digit.
      numbered += ">kx|" + number + "|vq|A" + name + ".1| first\x01kx|" + number + "2|vq|B" + name +
                  ".1| second\n" + protein + "\n";
      genes += ">g" + name + "\n" + gene + "\n";
      relatives += ">q" + name + "\n" + random_.mutate(protein, 30) + "\n";
      reads += ">r" + name + "\n" + random_.mutate(gene, 5) + "\n";
    }
    write("p", proteins);
    write("kx", numbered);
    write("n", genes);
    write("p.fa", relatives);
    write("n.fa", reads);
    write("none.fa", ">none\n" + random_.protein(60) + "\n");
    EXPECT_EQ(run("seqdbmake -i p -o T; seqdbmake -i kx -o T; seqdbmake -i n -o T -p F").status, 0);
  }

  testing::RandomSequences random_;
};

TEST_F(Reports, PagesAreWellFormed) {
  std::vector<std::string> lines = {
      "qpair -p quorlp -i p.fa -j p -D 0", "qmain -p quorlx -d p -i n.fa",
      "qmain -p quorlx -d p -i n.fa -w 10", "qmain -p quorlp -d kx -i p.fa -v 4 -b 1 -e 1000",
      "qmain -p quorln -d n -i n.fa -n T -a 4"};
  // Three searches in three views add nine lines to the five above, which makes 28 pages with both
  // engines.
  for (const char* search : {"qmain -p quorlp -d p -i p.fa", "qmain -p quorlp -d kx -i p.fa",
                             "qgreedy -d n -i n.fa -W 12 -R T"}) {
    for (const char* view : {" -m 0", " -m 1", " -m 6"})
      lines.push_back(search + std::string(view));
  }
  for (const std::string& line : lines) {
    for (const char* engine : {" -V F", " -V T"}) {
      const std::string page = run(line + engine + " -T T").out;
      const std::string faults = faults_of(page);
      // A pair has no table whose scores could lead to its alignment.
      EXPECT_EQ(faults, line.starts_with("qpair") ? "no links\n" : "") << line << engine << page;
      // An empty page would also give "no links", just what is expected of qpair, so the frame is
      // checked by itself.
      EXPECT_TRUE(page.starts_with("<HTML>\n") && page.ends_with("</HTML>\n")) << line << engine;
    }
  }
  EXPECT_EQ(faults_of(run("qprofile -d p -i p.fa -j 3 -T T").out), "");
}

TEST_F(Reports, StrictLimitsCountWhatIsListed) {
  // Keeps q0 alone, because number_behind reads the first count of a report and that has to be the
  // one of this query.
  write("one.fa", read("p.fa").substr(0, read("p.fa").find(">q1")));
  for (const std::string search : {"qmain -p quorlp -V F", "qmain -p quorlp -V T", "qprofile"}) {
    const std::string line = search + " -d p -i one.fa";
    EXPECT_EQ(number_behind(run(line + " -e 1e-5").out, "better than 1.0e-05: "), 1) << line;
    // The count must be 0 and not -1, which would mean that the line is missing.
    EXPECT_EQ(number_behind(run(line + " -e 1e-200").out, "better than 1.0e-200: "), 0) << line;
  }
  // The last alignment counts, which follows a gap that the first one ends at.
  const std::string half = random_.protein(100), other_half = random_.protein(100);
  write("whole.fa", ">whole\n" + half + other_half + "\n");
  write("gap", ">gap\n" + half + random_.protein(40) + other_half + "\n");
  ASSERT_EQ(run("seqdbmake -i gap").status, 0);
  for (const std::string engine : {" -V F", " -V T"}) {
    const std::string line = "qmain -p quorlp -d gap -i whole.fa -F F -C F -e 1e-80" + engine;
    EXPECT_EQ(number_behind(run(line).out, "better than 1.0e-80: "), 1) << line;
  }
  const std::string pair = run("qpair -p quorlp -i none.fa -j p -e 0.001").out;
  EXPECT_EQ(count(pair, "No hits found"), 1) << pair;
  EXPECT_EQ(number_behind(pair, "better than 1.0e-03: "), 0) << pair;
  // No limit is no limit for either engine.
  const std::string all = "qmain -p quorlp -d p -i one.fa -e 1000 -b 50";
  for (const char* engine : {" -V F", " -V T"}) {
    // The database has six sequences, so 50 cuts nothing off and -1 has to give the same report.
    EXPECT_EQ(run(all + engine + " -v -1").out, run(all + engine + " -v 50").out) << engine;
  }
}

TEST_F(Reports, RecordsHaveTheNameThatWasAskedFor) {
  // These are the second records of proteins 0 and 2, so the names that start with A must not
  // appear.
  write("some.kx", "12\n212\n");
  for (const char* adjustment : {" -C F", " -C T"}) {
    const std::string line =
        std::string("qmain -p quorlp -d kx -i p.fa -e 1e-5 -l some.kx") + adjustment;
    const std::string table = run(line + " -m 8").out, text = run(line).out;
    EXPECT_EQ(count(table, "\tkx|12|vq|B0.1|\t"), 1) << table;
    EXPECT_EQ(count(table, "\tkx|212|vq|B2.1|\t"), 1) << table;
    EXPECT_EQ(count(text, "\n>vq|B0.1| second\n"), 1) << text;
    EXPECT_EQ(count(table + text, "vq|A"), 0) << text;
  }
  for (const char* options : {"-D 3 -V F", "-D 3 -V T", "-m 8"}) {
    const std::string table = run(std::string("qgreedy -d n -i n.fa -W 12 -f T ") + options).out;
    EXPECT_EQ(count(table, "r0\tg0\t"), 1) << options << table;
  }
}

TEST_F(Reports, AllViewsKnowTheMatrix) {
  for (const char* engine : {" -V F", " -V T"}) {
    std::set<int> matches;
    for (const char* matrix : {"BLOSUM62", "PAM250"}) {
      const std::string line =
          std::string("qmain -p quorlp -d p -i p.fa -F F -C F -M ") + matrix + engine;
      const int positives = number_behind(run(line).out, "Positives = ");
      EXPECT_EQ(number_behind(run(line + " -m 7").out, "<Hsp_positive>"), positives) << line;
      matches.insert(positives);
    }
    // Were the number missing from both views, they would agree on -1, but then the set would hold
    // one value instead of two.
    EXPECT_EQ(matches.size(), 2u);
  }
}

TEST_F(Reports, WhatIsWrongWithAllQueriesIsToldOnce) {
  for (const char* engine : {" -V F", " -V T"}) {
    const std::string messages = run(std::string("qmain -p quorlp -d p -i n.fa") + engine).err;
    EXPECT_EQ(count(messages, "\n"), 1) << messages;
    EXPECT_EQ(count(messages, "seems to hold nucleotides"), 1) << messages;
  }
}

}  // namespace
}  // namespace quorl
