// The database search as its users run it, in every view.

#include <algorithm>
#include <vector>

#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

using testing::coding_dna;
using testing::reverse_complement;
using testing::translate;

std::vector<std::string> split(const std::string& text, char separator) {
  std::vector<std::string> parts;
  std::stringstream in(text);
  for (std::string part; std::getline(in, part, separator);) parts.push_back(part);
  return parts;
}

bool contains(const std::string& text, const std::string& part) {
  return text.find(part) != std::string::npos;
}

// What stands in the elements of that name, in their order.
std::vector<std::string> elements(const std::string& xml, const std::string& name) {
  std::vector<std::string> values;
  const std::string open = "<" + name + ">";
  for (size_t at = 0; (at = xml.find(open, at)) != xml.npos;) {
    at += open.size();
    values.push_back(xml.substr(at, xml.find("</" + name + ">", at) - at));
  }
  return values;
}

// One aligned sequence: its range, from above to where it is read backwards, and its letters.
struct Row {
  int from = 0, to = 0;
  std::string letters;
  bool operator==(const Row&) const = default;
};
struct Hit {
  Row query, subject;
  bool operator==(const Hit&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Hit& hit) {
  for (const Row* row : {&hit.query, &hit.subject}) {
    out << "\n" << row->from << " " << row->letters << " " << row->to;
  }
  return out;
}

std::vector<Hit> hits_of_xml(const std::string& xml) {
  const auto numbers = [&](const char* name) { return elements(xml, std::string("Hsp_") + name); };
  const auto q_from = numbers("query-from"), q_to = numbers("query-to"), q = numbers("qseq");
  const auto s_from = numbers("hit-from"), s_to = numbers("hit-to"), s = numbers("hseq");
  std::vector<Hit> hits;
  for (size_t i = 0; i < q.size(); ++i) {
    hits.push_back({{std::stoi(q_from[i]), std::stoi(q_to[i]), q[i]},
                    {std::stoi(s_from[i]), std::stoi(s_to[i]), s[i]}});
  }
  return hits;
}

std::vector<Hit> hits_of_text(const std::string& report) {
  std::vector<Hit> hits;
  for (const ReportedHit& hit : read_hits(report)) {
    hits.push_back({{hit.query_from, hit.query_to, hit.query_letters},
                    {hit.subject_from, hit.subject_to, hit.subject_letters}});
    for (Row* row : {&hits.back().query, &hits.back().subject}) {
      std::transform(row->letters.begin(), row->letters.end(), row->letters.begin(), toupper);
    }
  }
  return hits;
}

struct Search {
  const char *program, *database, *queries;
  bool query_is_translated, subject_is_translated;
};
constexpr Search kSearches[] = {{"quorlp", "prot", "prot.q", false, false},
                                {"quorln", "nucl", "nucl.q", false, false},
                                {"quorlx", "prot", "nucl.q", true, false},
                                {"tquorln", "nucl", "prot.q", false, true},
                                {"tquorlx", "nucl", "nucl.q", true, true}};

class Qmain : public ProgramTest {
 protected:
  Qmain() {
    for (int i = 0; i < 3; ++i) genes_.push_back(random_.protein(150));
    // Both strands of the second sequence code for a gene.
    contigs_ = {random_.dna(900), random_.dna(1000) + coding_dna(genes_[0]) + random_.dna(500) +
                                      reverse_complement(coding_dna(genes_[1])) + random_.dna(300)};
    add("prot.fa", "gene", genes_);
    add("nucl.fa", "contig", contigs_);
    add("prot.q", "relative", relatives(genes_));
    add("nucl.q", "piece",
        relatives({contigs_[1].substr(990, 470), reverse_complement(contigs_[1].substr(100, 1500)),
                   contigs_[1].substr(1940, 470)}));
    EXPECT_EQ(run("seqdbmake -i prot.fa -o T -n prot").status, 0);
    EXPECT_EQ(run("seqdbmake -i nucl.fa -p F -o T -n nucl").status, 0);
  }

  static void add(const std::string& file, const std::string& name,
                  const std::vector<std::string>& sequences) {
    std::string fasta;
    for (size_t i = 0; i < sequences.size(); ++i) {
      fasta += ">" + name + std::to_string(i) + " number " + std::to_string(i) + "\n" +
               sequences[i] + "\n";
    }
    write(file, fasta);
  }
  static std::string search(const Search& search, const std::string& options) {
    const Outcome outcome = run(std::string("qmain -p ") + search.program + " -d " +
                                search.database + " -i " + search.queries + " " + options);
    EXPECT_EQ(outcome.status, 0) << search.program << options << outcome.err;
    return outcome.out;
  }

  std::vector<std::string> relatives(std::vector<std::string> sequences) {
    for (std::string& sequence : sequences) sequence = random_.mutate(sequence, 12, 15);
    return sequences;
  }

  testing::RandomSequences random_;
  std::vector<std::string> genes_, contigs_;
};

// The same hits in the XML report, in the alignments of the text and in the lines of the table, and
// the letters that stand at those places in the sequences.
TEST_F(Qmain, ViewsAgree) {
  for (const Search& kind : kSearches) {
    SCOPED_TRACE(kind.program);
    const std::string xml = search(kind, "-F F -m 7");
    std::vector<Hit> hits = hits_of_xml(xml);
    ASSERT_GE(hits.size(), 2u);
    const bool nucleotides = kind.program == std::string("quorln");
    for (Hit& hit : hits) {  // text and table read queries forwards
      if (!nucleotides || hit.query.from < hit.query.to) continue;
      for (Row* row : {&hit.query, &hit.subject}) {
        std::swap(row->from, row->to);
        std::string turned;
        for (size_t i = row->letters.size(); i-- > 0;) {
          turned += "TGCA-"[std::string_view("ACGT-").find(row->letters[i])];
        }
        row->letters = turned;
      }
    }
    EXPECT_EQ(hits_of_text(search(kind, "-F F")), hits);

    const std::vector<std::string> lines = split(search(kind, "-F F -m 8"), '\n');
    ASSERT_EQ(lines.size(), hits.size());
    const auto identities = elements(xml, "Hsp_identity"),
               positives = elements(xml, "Hsp_positive"), midlines = elements(xml, "Hsp_midline");
    std::vector<std::string> last;
    for (size_t i = 0; i < lines.size(); ++i) {
      const std::vector<std::string> columns = split(lines[i], '\t');
      // The hits of one subject stand in the order of their E values.
      if (i > 0 && last[0] == columns[0] && last[1] == columns[1]) {
        EXPECT_LE(std::stod(last[10]), std::stod(columns[10]));
      }
      last = columns;
      const auto number = [&](int column) { return std::stoi(columns[column - 1]); };
      const Hit& hit = hits[i];
      EXPECT_EQ((std::vector{number(7), number(8), number(9), number(10)}),
                (std::vector{hit.query.from, hit.query.to, hit.subject.from, hit.subject.to}));
      EXPECT_EQ(number(4), int(hit.query.letters.size()));
      EXPECT_EQ(std::stol(positives[i]),
                std::ranges::count_if(midlines[i], [](char mark) { return mark != ' '; }));
      EXPECT_NEAR(std::stod(columns[2]), 100 * std::stod(identities[i]) / number(4), 0.011);

      const std::string file = std::string(kind.database) + ".fa";
      const auto letters = [](const std::string& fasta, const std::string& name, const Row& row,
                              bool translated) {
        const size_t start = fasta.find('\n', fasta.find(">" + name + " ")) + 1;
        std::string part =
            fasta.substr(start + std::min(row.from, row.to) - 1, std::abs(row.to - row.from) + 1);
        if (row.from > row.to) part = reverse_complement(part);
        return translated ? translate(part) : part;
      };
      const auto without_gaps = [](std::string text) {
        std::erase(text, '-');
        return text;
      };
      EXPECT_EQ(without_gaps(hit.query.letters),
                letters(read(kind.queries), columns[0], hit.query, kind.query_is_translated));
      EXPECT_EQ(without_gaps(hit.subject.letters),
                letters(read(file), columns[1], hit.subject, kind.subject_is_translated));
    }
  }
}

TEST_F(Qmain, HasTwelveViews) {
  for (const Search& kind : kSearches) {
    std::string name = kind.program;
    std::transform(name.begin(), name.end(), name.begin(), toupper);
    std::vector<std::string> beginnings(7, name + " ");
    beginnings.insert(beginnings.end(),
                      {"<?xml version=\"1.0\"?>\n<!DOCTYPE QuorlOutput PUBLIC ",
                       read(kind.queries).substr(1, 6), "# " + name, "Seq-annot ::= {", "0"});
    for (int view = 0; view <= 11; ++view) {
      if (kind.query_is_translated && view >= 1 && view <= 6) continue;
      const std::string options = "-m " + std::to_string(view);
      EXPECT_TRUE(search(kind, options).starts_with(beginnings[view])) << name << options;
    }
    // The records hold every digit.
    EXPECT_TRUE(search(kind, "-m 11 -a 4") == search(kind, "-m 11")) << name;
  }
}

// Identities as dots, insertions in columns of their own, and blunt ends where the name says so.
TEST_F(Qmain, AnchoredViewsAreAsTheirNamesSay) {
  write("q.fa", ">q\nMKWVTFISLLFLFSSAYSRGVFRRDAHKSEVAHRFKDLGEENFKA\n");
  write("two.fa",
        ">all\nMKWVTFISLLFLFSSAYSRGVFRRDWHAHKSEVAHRFKDLGEENFKA\n"
        ">part\nWVTFISLLFLFSSAYSRGVFRRDAHKSETAHRFKDLGEE\n");
  ASSERT_EQ(run("seqdbmake -i two.fa -o T -n two").status, 0);
  const char* const rows[] = {"part 1    ............................T..........     39\n",
                              "part 1    WVTFISLLFLFSSAYSRGVFRRDAHKSETAHRFKDLGEE     39\n",
                              "part 1    .......................--.....T..........     39\n",
                              "part 1    WVTFISLLFLFSSAYSRGVFRRD--AHKSETAHRFKDLGEE     39\n",
                              "part 1  --WVTFISLLFLFSSAYSRGVFRRDAHKSETAHRFKDLGEE---- 39\n",
                              "part 1  --WVTFISLLFLFSSAYSRGVFRRD--AHKSETAHRFKDLGEE---- 39\n"};
  for (int view = 1; view <= 6; ++view) {
    const std::string report =
        run("qmain -p quorlp -d two -i q.fa -F F -m " + std::to_string(view)).out;
    EXPECT_TRUE(contains(report, rows[view - 1])) << view << report;
  }
  // The second block has one letter of the subject.
  write("begin.fa", ">begin\n" + genes_[0].substr(0, 61) + "\n");
  ASSERT_EQ(run("seqdbmake -i begin.fa -o T -n begin").status, 0);
  const std::string blocks = run("qmain -p quorlp -d begin -i prot.fa -F F -e 1e-9 -m 2").out;
  EXPECT_TRUE(contains(blocks, std::string("\nbegin 61 ") + genes_[0][60] + " 61\n"));
}

TEST_F(Qmain, ReportsSayHowTheyCameAbout) {
  write("kx.fa", ">kx|7|tr|A1|X one\n" + genes_[0] + "\n");
  ASSERT_EQ(run("seqdbmake -i kx.fa -o T -n kx").status, 0);
  const std::string line = "qmain -p quorlp -d kx -i kx.fa -F F -C ";
  const std::string plain = run(line + "F").out;
  const std::pair<const char*, const char*> cases[] = {
      {"1", "Reference for composition-based statistics"},
      {"1", "Method: Composition-based stats."},
      {"2", "Reference for compositional score matrix adjustment"},
      {"2", "Method: Compositional matrix adjust."},
      {"F -g F", "(bits) Value  N"},
      {"F -I T", ">kx|7|tr|A1|X one"},
      {"F -m 2", "\nA1 "},
      {"F -m 2 -I T", "\n7 "},
      {"F -m 9 -J T", "# Query: kx|7|tr|A1|X one"},
      {"F -m 8 -n T", "A1\tA1\t100.00"}};
  for (const auto& [option, text] : cases) {
    EXPECT_TRUE(contains(run(line + option).out, text)) << option << text;
    EXPECT_FALSE(contains(plain, text)) << text;
  }
  // The letters at the end are those of all databases that are named there.
  EXPECT_TRUE(contains(run("qmain -p quorlp -d 'kx prot' -i kx.fa").out, "  Database: kx; prot\n"));
}

TEST_F(Qmain, ShowsAsManySubjectsAsAreAskedFor) {
  add("six.fa", "similar", relatives(std::vector(6, genes_[0])));
  write("q.fa", ">q\n" + genes_[0] + "\n");
  ASSERT_EQ(run("seqdbmake -i six.fa -o T -n six").status, 0);
  const std::pair<const char*, int> cases[] = {{"-v 3 -b 0", 3},
                                               {"-v 4 -b 1", 5},
                                               {"-v 0 -b 2", 2},
                                               {"-m 8 -b 2", 2},
                                               {"-m 9 -v 9 -b 4", 4}};
  for (const auto& [options, shown] : cases) {
    const std::string report = run(std::string("qmain -p quorlp -d six -i q.fa ") + options).out;
    int found = 0;
    for (size_t at = 0; (at = report.find("similar", at)) != report.npos; ++at) ++found;
    EXPECT_EQ(found, shown) << options;
  }
}

TEST_F(Qmain, RecordsOfQueriesWithoutHitsHaveStatistics) {
  write("q.fa", ">q\nWWWWCCCCHHHH\n");
  const std::string xml = run("qmain -p quorlp -d prot -i q.fa -m 7 -F F -C F -g F").out;
  EXPECT_EQ(elements(xml, "Iteration_message"), std::vector<std::string>{"No hits found"});
  // A batch without any hits ends with its statistics alone.
  EXPECT_EQ(elements(xml, "Iteration_iter-num"), (std::vector<std::string>{"1", "1"}));
  for (const std::string& lambda : elements(xml, "Statistics_lambda")) {
    EXPECT_GT(std::stod(lambda), 0.1);
  }
}

TEST_F(Qmain, RecordsTellTheStatisticsOfEachQuery) {
  write("q.fa", ">a\n" + genes_[0] + "\n>b\n" + genes_[1].substr(20) + "\n");
  for (const char* program : {"quorlp -d prot", "tquorln -d nucl", "quorlp -g F -C F -d prot"}) {
    const std::string line = std::string("qmain -i q.fa -m 7 -p ") + program;
    const std::string together = run(line).out, alone = run("QUORL_MAXQUERY_SIZE=1 " + line).out;
    for (const char* element :
         {"Statistics_hsp-len", "Statistics_eff-space", "Statistics_lambda"}) {
      const std::vector<std::string> values = elements(together, element);
      ASSERT_EQ(values.size(), 2u) << program;
      EXPECT_GT(std::stod(values[1]), 0) << program;
      EXPECT_EQ(values, elements(alone, element)) << program;
    }
  }
}

TEST_F(Qmain, PrintsLinesWhileItSearches) {
  std::vector<std::string> many;
  for (int i = 0; i < 3000; ++i) {
    many.push_back(random_.mutate(genes_[i % 3], 60));
    if (i % 100 == 50) many.back() += random_.protein(33000);  // is searched alone
  }
  add("many.fa", "p", many);
  ASSERT_EQ(run("seqdbmake -i many.fa -o T -n many").status, 0);
  const std::string line = "qmain -n T -m 8 -p quorlp -d many -i prot.q";
  const std::string streamed = run(line).out;
  std::vector<int> subjects;
  for (const std::string& hit : split(streamed, '\n')) {
    const size_t label = hit.find("\tp");
    if (label != hit.npos) subjects.push_back(std::stoi(hit.substr(label + 2)));
  }
  EXPECT_GT(subjects.size(), 1000u);
  EXPECT_TRUE(std::is_sorted(subjects.begin(), subjects.end()));
  EXPECT_TRUE(run(line + " -a 4").out == streamed);

  // The same lines as those of a finished search, in another order.
  const auto sorted = [](const std::string& text) {
    std::vector<std::string> lines;
    for (const std::string& line : split(text, '\n')) {
      if (line[0] != '#') lines.push_back(line);
    }
    std::sort(lines.begin(), lines.end());
    return lines;
  };
  for (const char* options :
       {"quorln -d nucl", "quorln -g F -d nucl", "quorlx -d prot", "tquorlx -d nucl"}) {
    const std::string search = std::string("qmain -n T -F F -i nucl.q -p ") + options;
    const auto lines = sorted(run(search + " -m 8").out);
    EXPECT_FALSE(lines.empty()) << options;
    EXPECT_EQ(lines, sorted(run(search + " -m 9").out)) << options;
  }
}

TEST_F(Qmain, LinesThatComeEarlyTellTheSame) {
  const std::string protein =
      genes_[0].substr(0, 60) + std::string(14, 'S') + genes_[0].substr(60, 60);
  write("low.fa", ">low\n" + protein + "\n");
  ASSERT_EQ(run("seqdbmake -i low.fa -o T").status, 0);
  for (const char* options : {"", " -g F"}) {
    const Outcome outcome =
        run(std::string("qmain -n T -m 8 -p quorlp -d low.fa -i low.fa -F S -O records") + options);
    EXPECT_TRUE(contains(outcome.out, "\n# Query: low\n")) << outcome.out;
    EXPECT_TRUE(contains(outcome.out, "\nlow\tlow\t100.00\t")) << outcome.out;
    EXPECT_TRUE(contains(outcome.err, "records stays empty")) << outcome.err;
  }
  write("named.fa", ">name title\nWCWCWHMWCWHCMWCHWMCWHMCWHMWCW\n");
  const std::string line = "qmain -n T -m 8 -p quorlp -d low.fa -i named.fa";
  EXPECT_TRUE(contains(run(line).err, "WARNING: lcl|name: ")) << run(line).err;
  EXPECT_TRUE(contains(run(line).err, "-C and -s have no effect")) << run(line).err;
  EXPECT_FALSE(contains(run(line + " -C F").err, "no effect"));
}

TEST_F(Qmain, ShowsMaskedLetters) {
  // Lower-case letters are masked where the option asks for it.
  std::string gene = genes_[0], dna = coding_dna(gene);
  std::string masked = gene;
  for (int i = 20; i < 30; ++i) {
    masked[i] = 'X';
    gene[i] = char(tolower(gene[i]));
    for (int base = 0; base < 3; ++base) {
      dna[3 * i + base] = char(tolower(dna[3 * i + base]));
    }
  }
  std::string turned(dna.rbegin(), dna.rend());
  for (char& base : turned) base = "TGCAtgca"[std::string_view("ACGTacgt").find(base)];
  write("gene.fa", ">q\n" + gene + "\n");
  write("read.fa", ">q\nACGTACGTAC" + dna + "\n");
  write("turned.fa", ">q\nAC" + turned + "ACGTAC\n");
  // A part of the query has the frames of the whole.
  const std::string end = " -L 1," + std::to_string(turned.size() + 3);
  for (const std::string& search :
       {std::string("quorlp -i gene.fa"), std::string("quorlx -i read.fa"),
        std::string("quorlx -i read.fa -L 6,0"), std::string("quorlx -i read.fa -V T -L 4,-1"),
        std::string("quorlx -i turned.fa"), "quorlx -i turned.fa" + end,
        "quorlx -i turned.fa -V T" + end}) {
    const std::string line = "qmain -m 7 -d prot -F F -C F -p " + search;
    EXPECT_EQ(elements(run(line).out, "Hsp_qseq").at(0), genes_[0]) << search;
    EXPECT_EQ(elements(run(line + " -U T").out, "Hsp_qseq").at(0), masked) << search;
  }

  // Low complexity is masked unless the filter is off, or works on the words only.
  std::string repeat;
  while (repeat.size() < 40) repeat += "AT";
  write("low.fa", ">q\n" + genes_[0] + std::string(20, 'Q') + genes_[1] + "\n");
  write("repeat.fa",
        ">q\n" + contigs_[1].substr(0, 400) + repeat + contigs_[1].substr(400, 400) + "\n");
  ASSERT_EQ(run("seqdbmake -i low.fa -o T -n low").status, 0);
  ASSERT_EQ(run("seqdbmake -i repeat.fa -p F -o T -n low").status, 0);
  const std::pair<const char*, bool> filters[] = {{"T", true}, {"F", false}, {"m L", false}};
  for (const auto& [filter, is_masked] : filters) {
    const std::string options = std::string(" -d low -m 7 -F '") + filter + "'";
    const std::string proteins = run("qmain -p quorlp -i low.fa" + options).out;
    const std::string bases = run("qmain -p quorln -i repeat.fa" + options).out;
    EXPECT_EQ(elements(proteins, "Parameters_filter").at(0), filter);
    EXPECT_EQ(contains(elements(proteins, "Hsp_qseq").at(0), "XXXXXXXXXXXX"), is_masked) << filter;
    EXPECT_EQ(contains(elements(bases, "Hsp_qseq").at(0), repeat), !is_masked) << filter;
  }
}

// Lower case and low complexity in one query, whichever of its strands is searched.
TEST_F(Qmain, MasksHoldOnBothStrands) {
  const std::string first = random_.dna(150), second = random_.dna(100), third = random_.dna(150),
                    run_of_a(16, 'A');
  write("one.fa", ">s\n" + first + run_of_a + second + "CCGTCATGCA" + third + "\n");
  ASSERT_EQ(run("seqdbmake -i one.fa -p F -n one").status, 0);
  write("plus.fa", ">q\n" + first + run_of_a + second + "ccgtcatgca" + third + "\n");
  write("minus.fa", ">q\n" + reverse_complement(third) + "tgcatgacgg" +
                        reverse_complement(first + run_of_a + second) + "\n");
  const std::string masked = first + std::string(16, 'N') + second + std::string(10, 'N') + third;
  for (const char* query : {"plus.fa", "plus.fa -S 1", "minus.fa", "minus.fa -S 2"}) {
    const std::string line = std::string("qmain -p quorln -d one -U T -m 7 -i ") + query;
    EXPECT_EQ(elements(run(line).out, "Hsp_qseq"), std::vector{masked}) << query;
  }
  EXPECT_EQ(elements(run("qmain -p quorln -d one -U T -m 7 -i plus.fa -L 21,400").out, "Hsp_qseq"),
            std::vector{masked.substr(20, 380)});
}

TEST_F(Qmain, MasksRepeatsOfADatabase) {
  write("q.fa", ">q\n" + contigs_[1].substr(1000, 420) + "\n");
  const std::string line = "qmain -p quorln -d nucl -i q.fa -e 1e-9 -m 7 -F ";
  const std::string repeat = contigs_[1].substr(1100, 200);
  for (const std::string& stored : {repeat, reverse_complement(repeat)}) {
    write("repeat.fa", ">r\n" + stored + "\n");
    ASSERT_EQ(run("seqdbmake -i repeat.fa -p F -o T -n repeat").status, 0);
    // No alignment crosses so long a mask.
    EXPECT_EQ(elements(run(line + "'R -d repeat'").out, "Hsp_qseq"),
              (std::vector{contigs_[1].substr(1300, 120), contigs_[1].substr(1000, 100)}));
  }
  const Outcome missing = run(line + "'R -d none'");
  EXPECT_NE(missing.status, 0);
  EXPECT_NE(missing.err, "");
}

TEST_F(Qmain, SearchesManyQueriesInBatches) {
  write("short.q", read("prot.q") + ">short\nMKV\n");
  const std::string line = "qmain -p quorlp -d prot -i short.q -m ";
  const std::string together = run(line + "7").out,
                    apart = run("QUORL_MAXQUERY_SIZE=1 " + line + "7").out;
  EXPECT_EQ(elements(apart, "Iteration_iter-num"), (std::vector<std::string>{"1", "2", "3", "4"}));
  EXPECT_EQ(elements(apart, "Hsp_qseq"), elements(together, "Hsp_qseq"));
  EXPECT_EQ(elements(apart, "Hsp_evalue"), elements(together, "Hsp_evalue"));
  // One that can't be searched doesn't keep the others from it.
  write("unknown.q", ">x\nXXXXXXXXXXXX\n" + read("prot.q"));
  const Outcome others = run("QUORL_MAXQUERY_SIZE=1 qmain -p quorlp -d prot -i unknown.q -m 7");
  EXPECT_EQ(elements(others.out, "Hsp_qseq"), elements(together, "Hsp_qseq"));
  EXPECT_TRUE(contains(others.err, "x: Could not calculate"));
  // Queries that end before the range are passed over, whatever batch they are in.
  EXPECT_EQ(hits_of_xml(run("QUORL_MAXQUERY_SIZE=1 " + line + "7 -L 11,100").out).at(0).query.from,
            11);
}

TEST_F(Qmain, WritesRecordsBesideTheReport) {
  const std::string records = search(kSearches[0], "-m 10");
  EXPECT_TRUE(records.starts_with("Seq-annot ::= {"));
  const std::string report = search(kSearches[0], "");
  EXPECT_EQ(search(kSearches[0], "-O records"), report);
  EXPECT_EQ(read("records"), records);
}

TEST_F(Qmain, StartsFromCheckpoints) {
  // Each position prefers its residue. Both formats hold the same frequencies.
  const std::string& gene = genes_[0];
  const std::string_view letters = "-ABCDEFGHIKLMNPQRSTVWXYZU*OJ", in_file = "ARNDCQEGHILKMFPSTWYV";
  const auto bytes_of = [](const auto& value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof value);
  };
  const auto length = int32_t(gene.size());
  std::string file = bytes_of(length) + gene, record;
  for (const char residue : gene) {
    for (const char letter : in_file) file += bytes_of(letter == residue ? 0.62 : 0.02);
    for (const char letter : letters) {
      const int hundredths = in_file.find(letter) == in_file.npos ? 0 : letter == residue ? 62 : 2;
      record += (record.empty() ? "{" : ",\n{") + std::to_string(hundredths) + ", 10, -2}";
    }
  }
  const std::string size = std::to_string(length);
  write("gene.fa", ">q\n" + gene + "\n");
  write("gene.chk", file);
  write("gene.asnt", "PssmWithParameters ::= { pssm { numRows 28, numColumns " + size +
                         ", query seq { id { local str \"q\" }, inst { repr raw, mol aa, length " +
                         size + ", seq-data iupacaa \"" + gene +
                         "\" } }, intermediateData { freqRatios { " + record + " } } } }\n");
  const std::string line = "qmain -p psitquorln -d nucl -i gene.fa -F F -e 1e-9 -m 8 -R gene.";
  const Outcome from_file = run(line + "chk"), from_record = run(line + "asnt");
  EXPECT_TRUE(from_file.out.starts_with("q\tcontig1\t100.00\t150\t0\t0\t1\t150\t1001\t1450\t"))
      << from_file.out << from_file.err;
  EXPECT_EQ(from_record.out, from_file.out) << from_record.err;
}

TEST_F(Qmain, TellsSequencesOfOneNameApart) {
  const std::string first = genes_[0].substr(0, 100), second = genes_[1].substr(0, 110);
  write("same.fa", ">same first\n" + first + "\n>same second\n" + second + "\n");
  write("same.q", ">same query\n" + second + first + "\n");
  ASSERT_EQ(run("seqdbmake -i same.fa -o T -n same").status, 0);
  for (const char* options : {"-J F", "-J T", "-J F -V T", "-J T -V T"}) {
    const std::string line =
        std::string("qmain -p quorlp -d same -i same.q -F F -e 1e-9 ") + options;
    const std::string report = run(line + " -m 7").out;
    EXPECT_EQ(elements(report, "Hsp_hseq"), (std::vector{second, first})) << options;
    EXPECT_EQ(elements(report, "Hit_def"), (std::vector<std::string>{"second", "first"}));
    EXPECT_EQ(elements(report, "Hit_id"), (std::vector<std::string>{"lcl|same", "lcl|same"}));
    EXPECT_TRUE(run(line + " -m 8").out.starts_with("same\tsame\t100.00\t110\t0\t0\t1\t110\t"));
    EXPECT_TRUE(contains(run(line + " -m 2").out, "same 1   " + second.substr(0, 60) + " 60\n"));
  }
  // Only the case of their letters may tell names apart.
  write("same.fa", ">same first\n" + first + "\n>SAME second\n" + second + "\n");
  ASSERT_EQ(run("seqdbmake -i same.fa -o T -n same").status, 0);
  for (const char* engine : {"F", "T"}) {
    const std::string line =
        std::string("qmain -p quorlp -d same -i same.q -F F -e 1e-9 -V ") + engine;
    const std::string report = run(line + " -m 7").out;
    EXPECT_EQ(elements(report, "Hsp_hseq"), (std::vector{second, first})) << engine;
    EXPECT_EQ(elements(report, "Hit_id"), (std::vector<std::string>{"lcl|SAME", "lcl|same"}));
    EXPECT_TRUE(contains(run(line + " -m 8").out, "\nsame\tsame\t100.00\t100\t")) << engine;
  }
  // Loaded by its number, the better hit also answers to the accession.
  write("same.fa", ">tr|A1|X first\n" + first + "\n>kx|7|tr|A1|X second\n" + second + "\n");
  ASSERT_EQ(run("seqdbmake -i same.fa -o T -n same").status, 0);
  // A query that is also in the database keeps its title to itself.
  write("own.q", ">tr|A1|X mine\n" + first + "\n");
  for (const char* engine : {"F", "T"}) {
    const std::string line =
        std::string("qmain -p quorlp -d same -F F -e 1e-9 -m 7 -V ") + engine + " -i ";
    EXPECT_EQ(elements(run(line + "same.q").out, "Hsp_hseq"), (std::vector{second, first}));
    const std::string own = run(line + "own.q -J T").out;
    EXPECT_EQ(elements(own, "Hit_def"), std::vector<std::string>{"first"}) << engine;
  }
}

TEST_F(Qmain, TellsSequencesWithoutNamesApart) {
  for (const char* name : {"1", "2"}) {
    write(name, std::string(">") + name + "\n" + genes_[0] + "\n");
    ASSERT_EQ(run(std::string("seqdbmake -i ") + name).status, 0);
  }
  const std::string line = "qmain -p quorlp -d '1 2' -i prot.q -e 1e-9 -F F ";
  const auto ids = elements(run(line + "-m 7").out, "Hit_id");
  ASSERT_EQ(ids.size(), 2u);
  EXPECT_NE(ids[0], ids[1]);
  const std::string rows = run(line + "-m 1").out, page = run(line + "-T T").out;
  for (const char* place : {"0", "1"}) {
    EXPECT_TRUE(contains(rows, std::string("\n") + place + "   1 ")) << rows;
    const std::string anchor = std::string("gnl|QZ_ORD_ID|") + place + ">";
    EXPECT_TRUE(contains(page, "<a href = #" + anchor)) << page;
    EXPECT_TRUE(contains(page, "<a name = " + anchor)) << page;
  }
}

TEST_F(Qmain, PagesHoldNoMarkupFromOutside) {
  write("evil.fa", ">gene<script>alert(1)</script> <img src=x onerror=alert(2)> & \"more\"\n" +
                       genes_[0] + "\n");
  ASSERT_EQ(run("seqdbmake -i evil.fa -o T -t '<b>title' -n evil").status, 0);
  const std::string page = run("qmain -p quorlp -d evil -i evil.fa -T T").out;
  EXPECT_TRUE(contains(page, "&lt;img src=x onerror=alert(2)&gt; &amp; &quot;more&quot;"));
  for (const char* markup : {"<script", "<img", "<b>title"}) {
    EXPECT_FALSE(contains(page, markup)) << markup << page;
  }
  EXPECT_TRUE(page.starts_with("<HTML>\n"));
  EXPECT_TRUE(page.ends_with("</HTML>\n"));
}

TEST_F(Qmain, FailsWithAMessage) {
  write("twice.fa", ">a\n" + genes_[0] + "\n>A\n" + genes_[1] + "\n");
  const std::pair<const char*, const char*> cases[] = {
      {"-d none", "Unable to open none"},
      {"-d nucl", "Unable to open nucl"},
      {"-p blurb", "Program name undefined: \"blurb\""},
      {"-i none.fa", "quorl: Unable to open input file none.fa"},
      {"-o no/such/file", "Unable to open output file no/such/file"},
      {"-O no/such/file", "Unable to open output file no/such/file"},
      {"-m 12", "alignment view options"},
      {"-M NONE", "NONE is not a supported matrix"},
      {"-G 3 -E 7", "Gap existence and extension values of 3 and 7 not supported"},
      {"-C x", "invalid argument for composition-based statistics"},
      {"-e 0 -e -1", "expect value"},
      {"-J T -i twice.fa", "Duplicate IDs detected"},
      {"-n T -m 8 -i twice.fa", "Duplicate IDs detected"},
      {"-p quorlx -i nucl.q -m 1", "not supported for quorlx or tquorlx"},
      {"-p quorlx -i nucl.q -s T", "Invalid option -s"},
      {"-p psitquorln -d nucl", "requires that a checkpoint file be specified"},
      {"-o /dev/full", "writ"},
      {"-o /dev/full -m 7", "writ"},
      {"-o /dev/full -m 8", "writ"},
      {"-o /dev/full -m 11", "writ"},
      {"-o /dev/full -m 8 -n T", "writ"},
      {"-O /dev/full", "writ"}};
  for (const auto& [options, message] : cases) {
    const Outcome outcome = run(std::string("qmain -p quorlp -d prot -i prot.q ") + options);
    EXPECT_NE(outcome.status, 0) << options;
    EXPECT_TRUE(contains(outcome.err, message)) << options << ": " << outcome.err;
    EXPECT_EQ(outcome.out, "") << options;
  }
  // The search begins when nobody reads any more.
  const Outcome unread =
      run("(trap '' PIPE; while env echo; do :; done; "
          "qmain -p quorlp -d prot -i prot.q; echo $? >status) | true");
  EXPECT_NE(read("status"), "0\n");
  EXPECT_TRUE(contains(unread.err, "File write error")) << unread.err;
  write("empty.fa", "");
  EXPECT_EQ(run("qmain -p quorlp -d prot -i empty.fa").status, 0);
}

}  // namespace
}  // namespace quorl
