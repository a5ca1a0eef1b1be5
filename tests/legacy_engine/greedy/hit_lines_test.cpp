// Hits that are written as lines while the search runs.
#include "legacy_engine/greedy/hit_lines.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/front/two_sequences.h"
#include "objects/alignment.h"
#include "runtime/files/printed.h"
#include "search_api/report/tabular_report.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/fetch_procedure.h"
#include "seqdb/write/sequence_input.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// The name is for the test output alone. For a translated search of nucleotides against
// nucleotides, proteins is false, because it describes the letters that are stored.
struct Kind {
  const char *name, *program;
  bool gapped, proteins;
};
// GoogleTest finds this function by its name and would otherwise print the raw bytes of the
// struct.
void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.name; }

class HitLines : public InTestDirectory, public ::testing::WithParamInterface<Kind> {
 protected:
  static std::vector<std::string> sorted_lines(const std::string& text) {
    std::vector<std::string> lines;
    // Text behind the last newline is left out, so an unfinished line would be missing from the
    // comparison.
    for (size_t start = 0, end; (end = text.find('\n', start)) != text.npos; start = end + 1) {
      lines.push_back(text.substr(start, end - start));
    }
    std::ranges::sort(lines);
    return lines;
  }
  // Takes over the alignments and frees them after printing; the query still belongs to the
  // caller.
  static std::vector<std::string> report(SeqAlign* found, Bioseq* query) {
    const Owned<SeqAlign, SeqAlignSetFree> aligns(found);
    return sorted_lines(printed([&](std::FILE* file) {
      QuorlPrintTabularResults(aligns.get(), query, {.subjects = 100}, file);
    }));
  }
};

TEST_P(HitLines, AreThoseOfTheReport) {
  const auto [name, program, gapped, proteins] = GetParam();
  testing::RandomSequences random;
  const std::string letters = proteins ? random.protein(400) : random.dna(900);
  std::string sequences;
  for (int i = 0; i < 12; ++i) {
    sequences +=
        ">lcl|s" + std::to_string(i) + " a subject\n" + random.mutate(letters, 2 * i, 3) + "\n";
  }
  write("in.fa", sequences);
  auto input = SDMOptionsNew({.input = "in.fa", .base_name = "db", .parse_ids = true});
  input->is_protein = proteins;
  FastaToQuorlDB(&*input);

  const OwnedEntry entry = make_sequence("lcl|query", letters, !proteins);
  Bioseq* query = sequence_of(entry);
  // Both searches get a stretch that starts at 30, so a difference in how they count positions
  // would show in the lines. Its end at 350 fits the 400 residues as well as the 900 bases.
  const OwnedLocation stretch(SeqLocIntNew(30, 350, 0, query->id));
  const OwnedOptions options(QUORLOptionNew(program, gapped));
  options->thread_count = 3;
  EngineQuery what;
  what.query = stretch.get();
  what.program = program;
  what.database = "db";
  // Subjects can be fetched by their ids from here until the report is written. The line writer
  // below runs after this has been switched off, so it has to manage without.
  ReadDBBioseqFetchEnable("test", "db", !proteins, true);
  const std::vector<std::string> reported =
      report(BioseqQuorlEngineByLoc(what, options.get(), nullptr, nullptr), query);
  ReadDBBioseqFetchDisable();
  // At least as many lines as there are subjects, so that two empty lists cannot pass as equal.
  EXPECT_GE(reported.size(), 12);
  const std::string lines = printed([&](std::FILE* file) {
    // The writer lives inside the lambda, so it is gone before the printed text is used.
    HitLineWriter writer(file, QuorlPrintAlignInfo);
    BioseqQuorlEngineByLoc(what, options.get(), nullptr, nullptr,
                           {.tick = {}, .results = [&](QuorlSearchBlk* search) {
                              writer.add(*search);
                              return 0;
                            }});
  });
  EXPECT_EQ(sorted_lines(lines), reported);
  // This looks at the unsorted text. Hits stand in the order of the database, although three
  // threads search it; sorted as text, s10 would come before s2.
  EXPECT_LT(lines.find("\ts2\t"), lines.find("\ts10\t"));

  // The same without a database.
  const OwnedEntry other = make_sequence("lcl|other", random.mutate(letters, 10, 3), !proteins);
  // This stretch has 341 letters and the one of the query 321.
  const OwnedLocation part(SeqLocIntNew(50, 390, 0, sequence_of(other)->id));
  options->filter_spec = Qel_StringSave("T");  // or the shorter one is the query
  std::string found;
  // The callback formats the hits straight from the search block. The second call below has no
  // callback and returns alignments, which go through the report for comparison. The text is
  // assigned and not appended, so one call has to bring all the hits of this single subject.
  QuorlTwoSequencesByLoc(stretch.get(), part.get(), program, options.get(), nullptr, nullptr,
                         [&](QuorlSearchBlk* search) {
                           found = QuorlPrintAlignInfo(*search);
                           return 0;
                         });
  EXPECT_NE(found, "");
  EXPECT_EQ(sorted_lines(found), report(QuorlTwoSequencesByLoc(stretch.get(), part.get(), program,
                                                               options.get(), nullptr, nullptr),
                                        query));
}

INSTANTIATE_TEST_SUITE_P(All, HitLines,
                         ::testing::Values(Kind{"Proteins", "quorlp", true, true},
                                           Kind{"UngappedProteins", "quorlp", false, true},
                                           Kind{"Nucleotides", "quorln", true, false},
                                           Kind{"TranslatedNucleotides", "tquorlx", false, false}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace quorl
