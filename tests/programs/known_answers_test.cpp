// The first searches of a new user, to the last digit. The numbers were worked out apart from these
// programs: word hits, composition of each pair, adjusted scores, linked sets, search spaces.
#include <filesystem>
#include <sstream>

#include "tests/programs/run_program.h"

namespace quorl {
namespace {

// Builds a database from an example FASTA file with seqdbmake, searches it with qmain and compares
// the hits of one query with a list written down here. Each `Search` is one parameter of the test
// and names the two files, the options and the expected hits. The tabular report goes through
// `hits_of`, which cuts it down to the form of the written lists, so that function and the lists
// must change together. The comparison is of one string, so the order of the hits counts as much
// as their numbers.
struct Search {
  std::string program, database, queries, options;
  std::string query;  // whose hits are listed
  std::string hits;   // subject, query range, subject range, E value and bits
};
// GoogleTest finds this by argument-dependent lookup, so it must stay in the namespace of
// `Search`. Without it a failure would show the parameter as raw bytes.
void PrintTo(const Search& search, std::ostream* out) {
  *out << search.program << " " << search.options << " with " << search.query;
}

// The hits of a tabular report, in its order.
std::string hits_of(const std::string& query, const std::string& report) {
  std::istringstream lines(report);
  std::string hits;
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string name, subject, skipped, word;
    words >> name >> subject;
    // The end of the name is enough, so a prefix before it does no harm. The underscore keeps
    // "piece_7" from matching "piece_17". An empty line leaves the name empty and is passed over
    // here, too.
    if (!name.ends_with(query)) continue;
    for (int i = 0; i < 4; ++i) words >> skipped;  // identities, length, mismatches, gaps
    // Only what follows the last bar is kept, so "a|b|RBFA_ANAMM" becomes "RBFA_ANAMM". Without a
    // bar, `rfind` returns `npos`, which plus 1 wraps to 0 and keeps the whole name.
    hits += subject.substr(subject.rfind('|') + 1);
    // Six words are left: two ends of the query range, two of the subject range, the E value and
    // the bits. A shorter line ends the loop early and then differs from the expected one.
    for (int i = 0; i < 6 && words >> word; ++i) hits += " " + word;
    hits += "\n";
  }
  return hits;
}

// The fixture is a test class already, so only the parameter interface is added; `TestWithParam`
// would bring in a second `Test` base.
class KnownAnswers : public ProgramTest, public testing::WithParamInterface<Search> {};

TEST_P(KnownAnswers, ToTheLastDigit) {
  const Search& search = GetParam();
  const std::filesystem::path examples = QUORL_SOURCE_DIR "/examples";
  // The commands below use the bare file names, so the files are copied to the working directory.
  // `copy_file` throws if the target exists, so the two names must differ.
  for (const std::string& file : {search.database, search.queries}) {
    std::filesystem::copy_file(examples / file, file);
  }
  // The file name alone decides the type. A database of any other name is built with "-p F", so
  // another protein file needs a change here.
  const bool proteins = search.database == "proteins.fa";
  ASSERT_EQ(run("seqdbmake -i " + search.database + (proteins ? "" : " -p F")).status, 0);
  const Outcome outcome = run("qmain -m 8 -p " + search.program + " -d " + search.database +
                              " -i " + search.queries + " " + search.options);
  EXPECT_EQ(hits_of(search.query, outcome.out), search.hits) << outcome.err;
}

// Each raw string starts right after its parenthesis and ends with a newline, as `hits_of` writes
// one after every hit. A range that runs downwards, like 275 to 228, lies on the reverse strand.
// In tquorln the query counts residues and the subject bases: 153 to 171 are 19 residues, 17276 to
// 17332 are 57 bases. The index in the test name keeps the three quorlp searches apart, as
// quorlp0, quorlp1 and quorlp4.
INSTANTIATE_TEST_SUITE_P(
    Examples, KnownAnswers,
    testing::Values(Search{"quorlp", "proteins.fa", "protein_queries.fa", "", "A0A0M1T666_KLEPN",
                           R"(C8T1I4_KLEPR 1 651 1 651 0.0 1084
A0A0K6KGZ6_BACIU 7 626 9 622 2e-108 382
PTU3C_STAAC 44 631 63 672 5e-97 344
PTU3C_STAAB 44 631 63 672 1e-96 343
LACY_STRTR 500 630 481 611 6e-24 102
E9Q720_MOUSE 360 404 131 175 0.33 26.6
A0A0D2RX88_GOSRA 567 594 152 179 8.9 21.9
)"},
                    Search{"quorlp", "proteins.fa", "protein_queries.fa", "-F F -C 1 -s T -e 1",
                           "RBFA_CHLSY", R"(F9N1I0_FINMA 1 115 1 116 1e-14 68.2
RBFA_FINM2 1 115 1 116 2e-14 67.4
RBFA_BLOFL 4 99 7 103 8e-14 65.5
H6Q592_WIGGL 5 112 8 116 4e-12 59.7
RBFA_SYNPW 5 127 6 132 3e-11 57.0
RBFA_CHLP8 5 113 4 112 8e-10 52.4
S5Z5H2_9SPIR 13 108 19 114 3e-09 50.4
RBFA_ANAMM 5 108 11 112 3e-07 43.5
A0A0F3NH86_ANAPH 3 109 9 113 7e-06 39.3
I7WED2_STRCB 39 114 243 314 3e-04 33.9
F5U222_STRAP 41 111 245 315 0.001 32.0
W1U036_STRAP 41 111 245 315 0.011 28.5
R3JKM4_ENTFL 27 95 232 297 0.21 24.3
R3KFD6_ENTFL 27 95 232 297 0.21 24.3
B1RTW0_UREPR 109 127 130 148 0.45 23.1
D8T849_SELML 31 78 44 88 0.94 22.3
)"},
                    Search{"tquorln", "genome.fa", "protein_queries.fa", "", "A0A0M1T666_KLEPN",
                           R"(stretch_1 41 466 17561 18841 2e-80 288
stretch_1 115 129 23988 24035 1.6 23.5
stretch_3 397 440 9459 9304 1.6 23.5
stretch_3 153 171 17276 17332 8.1 21.2
stretch_2 624 647 23575 23504 2.6 22.7
stretch_2 138 176 13124 13008 3.8 22.3
)"},
                    Search{"quorlx", "proteins.fa", "genome_queries.fa", "", "piece_17",
                           R"(MMP26_HUMAN 799 825 93 101 2.4 23.5
A0A0B6UZX1_CAMJU 275 228 109 124 5.3 22.3
M3IHM9_CANMX 106 174 275 297 5.3 22.3
A0A015U297_BACFG 416 363 343 360 6.9 21.9
A0A0C2QHY8_9CYAN 1292 1245 104 119 6.9 21.9
K1FLQ1_BACFG 416 363 343 360 6.9 21.9
)"},
                    Search{"quorlp", "proteins.fa", "protein_queries.fa", "-g F -C F -e 0.01",
                           "RBFA_CHLSY", R"(RBFA_FINM2 34 98 36 100 2e-12 51.1
RBFA_FINM2 5 40 5 40 2e-12 28.8
F9N1I0_FINMA 34 98 36 100 2e-12 51.1
F9N1I0_FINMA 5 40 5 40 2e-12 28.8
RBFA_BLOFL 4 54 7 57 3e-12 56.2
RBFA_BLOFL 58 83 63 88 3e-12 23.3
RBFA_SYNPW 31 86 34 89 2e-10 55.7
H6Q592_WIGGL 5 61 8 64 1e-09 53.4
RBFA_CHLP8 33 82 31 80 1e-07 39.9
RBFA_CHLP8 5 25 4 24 1e-07 23.7
S5Z5H2_9SPIR 32 82 39 89 2e-06 39.0
S5Z5H2_9SPIR 13 30 19 36 2e-06 20.5
RBFA_ANAMM 34 78 39 83 3e-05 30.2
RBFA_ANAMM 85 108 89 112 3e-05 24.7
I7WED2_STRCB 39 100 243 304 4e-05 38.1
F5U222_STRAP 41 110 245 314 8e-05 37.2
W1U036_STRAP 41 110 245 314 0.001 33.5
A0A0F3NH86_ANAPH 34 78 39 83 0.003 27.4
A0A0F3NH86_ANAPH 85 112 89 116 0.003 20.5
)"},
                    Search{"tquorlx", "genome.fa", "genome_queries.fa", "-e 0.1", "piece_32",
                           R"(stretch_1 2 199 6760 6957 1e-44 166
stretch_1 200 3 6958 6761 3e-42 159
stretch_1 199 2 6957 6760 4e-42 158
stretch_1 1 198 6759 6956 1e-41 157
stretch_1 3 200 6761 6958 2e-40 152
stretch_1 150 1 6908 6759 1e-33 130
stretch_1 28 153 26289 26164 0.029 26.3
)"},
                    Search{"quorln", "genome.fa", "genome_queries.fa", "-e 0.2", "piece_7",
                           R"(stretch_2 1 1500 19439 17939 0.0 2698
stretch_2 1371 1398 18041 18068 4e-07 48.1
stretch_3 1371 1400 16016 16045 1e-10 60.0
)"}),
    [](const auto& search) { return search.param.program + std::to_string(search.index); });

}  // namespace
}  // namespace quorl
