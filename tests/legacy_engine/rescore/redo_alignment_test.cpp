// Searches of the older engine whose results are rescored: composition-based, exhaustively, or
// both.
#include "legacy_engine/rescore/redo_alignment.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <utility>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/engine.h"
#include "objects/alignment.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqdb/write/sequence_input.h"
#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// One way of rescoring: the composition mode as the options take it, whether to rescore
// exhaustively, and the number of threads.
struct Method {
  uint8_t composition;
  bool exhaustive;
  int16_t threads = 1;
};

class RescoredSearches : public InTestDirectory {
 protected:
  // Returns nothing because ASSERT_EQ needs a void function. A failure leaves this helper but not
  // the test that called it.
  void make_database(const std::string& fasta, bool is_protein) {
    write("in.fa", fasta);
    SDMOptions wanted;
    wanted.input = "in.fa";
    wanted.base_name = "db";
    wanted.is_protein = is_protein;
    auto options = SDMOptionsNew(std::move(wanted));
    ASSERT_EQ(FastaToQuorlDB(&*options), kInputDone);
  }

  // A line for each alignment: the subject's number, its strand and first position, the raw score
  // and how the scores were fitted.
  std::string search(const char* program, const std::string& protein, const Method& method) {
    const OwnedEntry entry = make_sequence("lcl|query", protein, false);
    const OwnedOptions options(QUORLOptionNew(program, true));
    options->filter_spec = Qel_StringSave("F");
    // Unrelated random sequences hardly ever reach so low an e-value, so the results hold just the
    // planted similarities.
    options->expect_value = options->user_expect_value = 1e-6;
    options->composition_mode = method.composition;
    options->local_optimal = method.exhaustive;
    options->thread_count = method.threads;
    const Owned<SeqLoc, SeqLocFree> query(whole_location(sequence_of(entry)->id));
    QuorlErrorList errors;
    const Owned<SeqAlign, SeqAlignSetFree> found(BioseqQuorlEngineByLoc({.query = query.get(),
                                                                         .program = program,
                                                                         .database = "db",
                                                                         .reader = nullptr,
                                                                         .allowed = {}},
                                                                        options.get(), nullptr,
                                                                        &errors));
    EXPECT_TRUE(errors.empty());
    std::string lines;
    // The lines keep the order of the alignments, so comparing two texts compares the ranking as
    // well.
    for (const SeqAlign& alignment : each(found.get())) lines += line_of(alignment);
    return lines;
  }

  testing::RandomSequences random_;

 private:
  static std::string line_of(const SeqAlign& alignment) {
    const SeqId* subject = TxGetSubjectIdFromSeqAlign(&alignment);
    // The cast relies on subjects having a general identifier with a number. The databases here
    // are made without asking for identifiers to be parsed, and their subjects are numbered from
    // 0.
    std::string line = std::to_string(static_cast<Dbtag*>(subject->data.pointer_value)->tag->id);
    // Translated searches give segments of this type, with the query's location first and the
    // subject's behind it. For protein subjects the strand and position are left out of the line.
    if (alignment.segtype == SEGS_STD) {
      const SeqLoc* place = static_cast<StdSeg*>(alignment.segs)->loc->next;
      line += SeqLocStrand(place) == STRAND_MINUS ? " -" : " +";
      line += std::to_string(SeqLocStart(place));
    }
    for (const Score& score : each(alignment.score)) {
      const std::string name = score.id->str;
      if (name == "score") line += " " + std::to_string(score.value.int_value);
      if (name == "comp_adjustment_method")
        line += " method " + std::to_string(score.value.int_value);
    }
    return line + "\n";
  }
};

TEST_F(RescoredSearches, AlignTranslatedSubjectsOnBothStrands) {
  const std::string protein = random_.protein(150);
  // A full alignment without gaps scores each letter against itself, so the expected raw score is
  // the sum of these.
  int score = 0;
  for (char letter : protein) score += testing::blosum62(letter, letter);
  // Nine bases of stop codons in the gene's own frame keep the alignment from running on into the
  // random bases, which would change the score.
  const std::string stop = "TAATAATAA", gene = stop + testing::coding_dna(protein) + stop;
  // The first codon begins at 1001 + 9 = 1010. On the reversed subject the gene is preceded by the
  // 700 random bases and the 9 of the stop, so its lowest position is 709.
  const std::string forward = random_.dna(1001) + gene + random_.dna(700);
  make_database(">a\n" + random_.dna(3000) + "\n>b\n" + forward + "\n>c\n" +
                    testing::reverse_complement(forward) + "\n",
                false);
  // Equal subjects: the later one first. 709 bases stand behind the gene's last codon.
  const std::string expected = "2 -709 " + std::to_string(score) + " method 0\n1 +1010 " +
                               std::to_string(score) + " method 0\n";
  // Without adjustment for composition the raw score is exact, so the whole text can be compared.
  // Subject 0 is only random and must not appear.
  EXPECT_EQ(search("tquorln", protein, {0, true}), expected);
  // Adjusting for composition changes the scores, so just the places and the method are checked.
  // Mode 1 reports method 1, and modes 2 and 3 report method 2.
  for (uint8_t mode : {1, 2, 3}) {
    const std::string found = search("tquorln", protein, {mode, false});
    EXPECT_NE(found.find(" +1010 "), std::string::npos) << found;
    EXPECT_NE(found.find(" -709 "), std::string::npos) << found;
    EXPECT_NE(found.find(mode == 1 ? "method 1" : "method 2"), std::string::npos) << found;
  }
}

TEST_F(RescoredSearches, GiveTheSameWithAnyNumberOfThreads) {
  const std::string protein = random_.protein(200);
  std::string fasta;
  // The degree of mutation runs from 20 to 69 and repeats three times over the 150 subjects, which
  // gives strong and weak hits to be ranked. The 30 random letters in front shift the similar
  // part.
  for (int i = 0; i < 150; ++i) {
    fasta += ">" + std::to_string(i) + "\n" + random_.protein(30) +
             random_.mutate(protein, 20 + i % 50, 10) + "\n";
  }
  make_database(fasta, true);
  for (const Method method : {Method{1, false}, {2, false}, {0, true}, {2, true}}) {
    const std::string one = search("quorlp", protein, method);
    // With only a few hits, equal results would say little about how the work of several threads
    // is put together.
    EXPECT_GT(std::ranges::count(one, '\n'), 100);
    EXPECT_EQ(search("quorlp", protein, {method.composition, method.exhaustive, 4}), one);
  }
}

}  // namespace
}  // namespace quorl
