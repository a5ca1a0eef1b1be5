/*
 * Searches the same reads one at a time and in batches, on one thread and on four, and demands the
 * same text for each read. The text holds a dot for each progress call, the parameters and the
 * alignments, so a difference in any of them shows. A run reads a batch from the file, adds its
 * reads to a QueryBatch, may search ahead, and then asks the engine for each read in turn.
 */
#include "legacy_engine/front/query_batch.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/scan/joint_scan.h"
#include "objects/location.h"
#include "runtime/math/random.h"
#include "runtime/text/text.h"
#include "search_api/query_reader.h"
#include "seqaccess/records/location_records.h"
#include "seqdb/write/sequence_input.h"
#include "tests/legacy_engine/alignment_text.h"
#include "tests/random_sequences.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class LegacyReads : public InTestDirectory {
 protected:
  // Reads of a long subject. Some have repeats with ambiguous bases, of which the filter sees
  // random ones.
  void make(int32_t letters, int count) {
    testing::RandomSequences random;
    const std::string genome = random.dna(letters);
    // The short subject is letters 9000-11999 of the long one, so a read from there can match
    // both.
    write("in.fa", ">long\n" + genome + "\n>short\n" + genome.substr(9000, 3000) + "\n");
    auto options = SDMOptionsNew({.input = "in.fa", .base_name = "db", .is_protein = false});
    FastaToQuorlDB(&*options);
    std::string reads;
    for (int i = 0; i < count; ++i) {
      // Starts stay below letters - 1000, so a full 500 letters follow each of them.
      std::string read = random.mutate(genome.substr(random.below(letters - 1000), 500), 8, 5);
      if (i % 5 == 0) read += "ACACNCACANACNCACACACANNNACACACACNACACACNNNNNNNNCACACACACACNCAC";
      reads += ">read" + std::to_string(i) + "\n" + read + "\n";
    }
    write("reads.fa", reads);
  }

  // What a report would tell of each read, when so many letters of them are searched together.
  static std::vector<std::string> search(const char* program, int32_t letters, int16_t threads,
                                         bool ahead = false) {
    // The same seed before each run gives ambiguous bases the same random letters; otherwise runs
    // could differ in what the filter masks.
    Qel_RandomSeed(1);
    const OwnedOptions options(QUORLOptionNew(program, std::string(program) == "quorln"));
    options->filter_spec = Qel_StringSave("T");
    options->thread_count = threads;
    std::FILE* file = std::fopen("reads.fa", "r");
    auto memory = std::make_unique<SubjectMemory>();
    std::vector<std::string> found;
    for (int32_t counter = 1;;) {
      SeqLoc* read = nullptr;
      QUORL_GetQuerySeqLoc(file, {.nucleotide = true, .letters = letters}, &counter, &read,
                           nullptr);
      const Owned<SeqLoc, SeqLocSetFree> queries(read);
      if (!read) break;
      // A limit of one letter puts each read in a batch of its own, and fresh memory keeps it
      // apart from what earlier reads left behind.
      if (letters == 1) memory = std::make_unique<SubjectMemory>();  // without an index
      QueryBatch batch(memory.get());
      for (const SeqLoc& query : each(read)) batch.add(&query, nullptr);
      EngineQuery what;
      what.program = program;
      what.database = "db";
      if (ahead) {
        // The batch is given program, database and options here, before it searches ahead.
        batch.begin(what, options.get());
        batch.search_ahead();
      }
      what.batch = &batch;
      for (const SeqLoc& query : each(read)) {
        std::unique_ptr<QuorlOtherReturns> returns;
        what.query = &query;
        // The reference holds only until the next emplace_back, so text and tick are used within
        // this round alone.
        std::string& text = found.emplace_back();
        const auto tick = [&text](int32_t, int32_t) {
          text += '.';
          return 0;
        };
        const Owned<SeqAlign, SeqAlignSetFree> aligns(
            BioseqQuorlEngineByLoc(what, options.get(), &returns, nullptr, {tick, {}}));
        text += returns->parameters;
        for (const SeqAlign& align : each(aligns.get())) text += testing::text_of(&align);
      }
      // Comes while the list still exists; queries frees the list itself at the end of the round.
      FreeSeqLocSetComponents(read);
    }
    std::fclose(file);
    return found;
  }

  static void expect_the_same_in_batches(const char* program, size_t reads) {
    const std::vector<std::string> alone = search(program, 1, 1);
    ASSERT_EQ(alone.size(), reads);
    EXPECT_EQ(alone.back().front(), '.') << "no progress";
    EXPECT_NE(alone.back().find(" 0:"), std::string::npos) << "no alignment with the long subject";
    EXPECT_EQ(search(program, 40000, 1), alone);
    EXPECT_EQ(search(program, 40000, 4), alone);
    EXPECT_EQ(search(program, 40000, 4, /*ahead=*/true), alone);
  }
};

// Enough that the later ones are looked up in an index of the subject.
TEST_F(LegacyReads, FindTheSameInBatchesOfAnySizeWithAnyThreads) {
  // 400 reads of about 500 letters are some 200000, so a limit of 40000 makes several batches.
  make(250000, 400);
  expect_the_same_in_batches("quorln", 400);
}

// Of a subject this long, several threads search all frames at the same time.
TEST_F(LegacyReads, FindTheSameInTheFramesOfALongSubject) {
  make(1100000, 6);
  expect_the_same_in_batches("tquorlx", 6);
}

}  // namespace
}  // namespace quorl
