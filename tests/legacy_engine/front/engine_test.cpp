// Searches of small databases with whole sequences, and with profiles.
#include "legacy_engine/front/engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/results/hit_extent.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/alignment.h"
#include "search_api/profile_parameters.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/score_block.h"
#include "seqdb/write/writer.h"
#include "tests/collected_posts.h"
#include "tests/random_sequences.h"
#include "tests/search_core/profile_database.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// Writes databases into the directory of the test, where the engine then opens them by their base
// name. The helpers use ASSERT, which leaves only the helper, so after a failed set-up the test
// still runs on.
class LegacyEngine : public InTestDirectory {
 protected:
  static void write_database(const char* name, const std::vector<std::string>& sequences,
                             bool are_proteins) {
    auto options = SDMOptionsNew({.input = "none", .base_name = name, .is_protein = are_proteins});
    OwnedSDMWriter writer = SeqdbmakeInit(&*options);
    for (size_t i = 0; i < sequences.size(); ++i) {
      // Subjects are called s0, s1 and so on by their place in the list.
      const std::string id = "lcl|s" + std::to_string(i);
      const OwnedEntry entry = make_sequence(id.c_str(), sequences[i], !are_proteins);
      ASSERT_EQ(SDMAddBioseq(writer.get(), sequence_of(entry)), kSdmAdded);
    }
    // The database must be closed before a search opens it; the writer is given up here.
    ASSERT_EQ(SeqdbmakeClose(std::move(writer)), 0);
  }

  // Profiles that score as the letters of the sequences do.
  void write_profiles(const char* name, const std::vector<std::string>& sequences) {
    // A profile search needs the plain sequence database as well as the three profile files, all
    // under the same base name.
    write_database(name, sequences, /*are_proteins=*/true);
    QuorlScoreBlk block(kZorvstdaa, 1);
    block.matrix_name = "BLOSUM62";
    // Fills the matrix from which the profiles are built, so that a profile scores a letter as
    // BLOSUM62 would score it against the original sequence.
    ASSERT_EQ(Quorl_ScoreBlkMatrixFill(&block, nullptr), 0);
    std::vector<std::vector<uint8_t>> codes;
    ProfileParameters parameters;
    parameters.matrix = "BLOSUM62";
    parameters.gap_open = 11;
    parameters.gap_extend = 1;
    for (const std::string& letters : sequences) {
      codes.emplace_back();
      // The profile files are built from residue codes, not from the characters that the sequence
      // database was given.
      for (const char letter : letters) codes.back().push_back(protein_code(letter));
      parameters.profiles.push_back({int32_t(letters.size()), 0.041});
    }
    const testing::ProfileDatabase files(codes, block.matrix, {});
    const auto write_numbers = [](const std::string& path, const std::vector<int32_t>& numbers) {
      // The numbers are written as they lie in memory, so these files have the byte order of the
      // machine that runs the test.
      write(path, std::string(reinterpret_cast<const char*>(numbers.data()),
                              numbers.size() * sizeof numbers[0]));
    };
    write_numbers(name + std::string(".rps"), files.profile_file);
    write_numbers(name + std::string(".loo"), files.lookup_file);
    std::FILE* file = std::fopen((name + std::string(".aux")).c_str(), "w");
    ASSERT_TRUE(write_profile_parameters(file, parameters));
    // Closing also writes out what is still buffered; a search before that could read an
    // incomplete file.
    std::fclose(file);
  }

  testing::RandomSequences random_;
};

TEST_F(LegacyEngine, TellsWhatHitsCoverOfAQuery) {
  const std::string a = random_.dna(150), b = random_.dna(200);
  // The second and third subjects cover b only in part, as bases 0 to 119 and 80 to 199, the
  // latter on the other strand. Their hits overlap by 40 bases and have to be merged into one
  // stretch.
  write_database("pieces", {a, b.substr(0, 120), testing::reverse_complement(b.substr(80))}, false);
  const OwnedEntry query =
      make_sequence("lcl|q", random_.dna(100) + a + random_.dna(60) + b + random_.dna(50));
  const OwnedOptions options(QUORLOptionNew("quorln", true));
  // Strict enough that chance hits in the random bases should not add stretches of their own.
  options->expect_value = 1e-6;
  std::unique_ptr<QuorlOtherReturns> returns;
  const Owned<SeqLoc, SeqLocSetFree> covered(BioseqHitRangeEngine(
      sequence_of(query), {.program = "quorln", .database = "pieces", .allowed = {}}, options.get(),
      &returns, nullptr));
  // a starts after 100 random bases and ends at 249. Another 60 follow, so b covers 310 to 509.
  const std::vector<std::pair<int32_t, int32_t>> expected = {{100, 249}, {310, 509}};
  size_t count = 0;
  for (const SeqLoc& stretch : each(covered.get())) {
    // Stops before expected is read past its end if more stretches than expected were found.
    ASSERT_LT(count, expected.size());
    // By chance a match may go on a little.
    EXPECT_NEAR(SeqLocStart(&stretch), expected[count].first, 3);
    EXPECT_NEAR(SeqLocStop(&stretch), expected[count++].second, 3);
  }
  EXPECT_EQ(count, expected.size());
  ASSERT_TRUE(returns);
  EXPECT_GT(returns->search_space, 0);
}

TEST_F(LegacyEngine, SearchesProfilesWhenItsOptionsSaySo) {
  const std::vector<std::string> domains = {random_.protein(90), random_.protein(140)};
  write_profiles("domains", domains);
  // The domains appear in reverse order: domains[1] at 70 to 209 and, after 30 random residues,
  // domains[0] at 240 to 329.
  const std::string letters = random_.protein(70) + domains[1] + random_.protein(30) + domains[0];
  const OwnedEntry protein = make_sequence("lcl|protein", letters, false);
  // The 31 bases in front shift the coding part out of the first reading frame, so the domain is
  // found only if other frames are translated too.
  const OwnedEntry gene =
      make_sequence("lcl|gene", random_.dna(31) + testing::coding_dna(domains[0]));
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  // This option makes it a profile search; the program name stays quorlp, even for the DNA query
  // further down.
  options->profile_db_search = true;
  options->expect_value = 1e-6;
  EngineQuery what{.program = "quorlp", .database = "domains", .allowed = {}};

  using Starts = std::vector<int32_t>;  // on the query, without those letters that fit by chance
  const auto starts = [](SeqAlign* found) {
    // Takes ownership of the chain, so a result can be passed in directly and is freed on return.
    const Owned<SeqAlign, SeqAlignSetFree> aligns(found);
    Starts starts;
    for (const SeqAlign& align : each(aligns.get())) {
      const HitExtent extent = QUORLHSPSegmentFromSeqAlign(align);
      // The difference stays the same wherever on a diagonal the alignment begins: one from query
      // 73 and profile position 3 also gives 70.
      starts.push_back(extent.query_from - extent.subject_from);
    }
    return starts;
  };
  std::unique_ptr<QuorlOtherReturns> returns;
  EXPECT_EQ(starts(BioseqQuorlEngine(sequence_of(protein), what, options.get(), &returns, nullptr)),
            (Starts{70, 240}));
  ASSERT_TRUE(returns && returns->gapped);
  EXPECT_EQ(returns->databases->number_seqs, 2);
  EXPECT_EQ(
      starts(BioseqQuorlEngine(sequence_of(gene), what, options.get(), nullptr, nullptr)).size(),
      1u);

  // The range is that of domains[0], so only the hit at 70 remains. The identifier differs from
  // that of the query, which shows that the mask is applied by position alone.
  const OwnedLocation lower_case(interval("lcl|as in the file", 240, 329));
  options->lowercase_mask = lower_case.get();
  EXPECT_EQ(starts(BioseqQuorlEngine(sequence_of(protein), what, options.get(), nullptr, nullptr)),
            Starts{70});
  // Without the mask, the failure below can only come from the missing database.
  options->lowercase_mask = nullptr;

  const CollectedPosts posts;
  what.database = "none";
  EXPECT_FALSE(BioseqQuorlEngine(sequence_of(protein), what, options.get(), nullptr, nullptr));
  EXPECT_NE(posts.lines().find("Failure to initialize RPS: quorlp none"), std::string::npos);
}

TEST_F(LegacyEngine, AlignsTheBestSubjectsThatTheUserWants) {
  for (const bool proteins : {false, true}) {
    const std::string letters = proteins ? random_.protein(100) : random_.dna(200);
    const char* name = proteins ? "proteins" : "bases";
    write_database(name, std::vector(5, letters), proteins);
    // The query equals all five subjects, so any limit on the results comes from the options and
    // not from weak hits.
    const OwnedEntry query = make_sequence("lcl|query", letters, !proteins);
    const OwnedOptions options(QUORLOptionNew(proteins ? "quorlp" : "quorln", true));
    options->max_subjects = 2;
    // Kept outside the lambda so that the counters and messages of the last run can be read after
    // its alignments are gone. Each call sets up a new search, which is why nothing adds up
    // between the runs.
    std::unique_ptr<QuorlSearchBlk> search;
    const auto count_subjects = [&] {
      search = QUORLSetUpSearchWithReadDb(
          sequence_of(query), {.program = options->program, .database = name, .allowed = {}},
          options.get());
      const Owned<SeqAlign, SeqAlignSetFree> aligns(BioseqQuorlEngineCore(search.get(), *options));
      return std::ranges::distance(each(aligns.get()));
    };
    EXPECT_EQ(count_subjects(), 2);
    // Of nucleotides all that were found count, of proteins those that are reported.
    EXPECT_EQ(search->counters.sequences_better, proteins ? 2 : 5);
    EXPECT_TRUE(search->error_list.empty());

    options->max_aligned_subjects = 1;  // HSPs; the subject with the next one is the last
    EXPECT_EQ(count_subjects(), 2);
    // Exactly one message is expected: the list was empty after the first run, and this search
    // started with its own.
    EXPECT_EQ(QuorlErrorToString(search->error_list),
              "WARNING: EngineCore: Only alignments to 2 best database sequences returned\n");
  }
}

TEST_F(LegacyEngine, GivesHspsOfAProfileAlignmentsOfTheirOwn) {
  const std::string letters = random_.protein(200);
  write_database("relatives",
                 {random_.mutate(letters.substr(0, 90), 20) + random_.protein(40) +
                  random_.mutate(letters.substr(110), 20)},
                 /*are_proteins=*/true);
  const OwnedEntry query = make_sequence("lcl|query", letters, false);
  const OwnedLocation whole(whole_location(sequence_of(query)->id));
  const OwnedOptions options(QUORLOptionNew("quorlp", /*gapped=*/false));
  options->expect_value = 1e-6;
  const auto search = QUORLSetUpSearchByLocWithReadDbEx(
      {.query = whole.get(), .program = "quorlp", .database = "relatives", .allowed = {}},
      options.get());
  ASSERT_TRUE(search && !search->query_invalid);
  QUORL_ScoreBlk& block = *search->score_block;
  // The profile has to be put in between the set-up and the search, since the set-up creates the
  // score block that holds it.
  SQuorlScoreMatrix& rows = block.pssm.emplace().pssm;
  rows = SQuorlScoreMatrix(letters.size(), kAminoAcidCodes);
  for (size_t i = 0; i < letters.size(); ++i) {
    // Each row is the matrix row of the query letter at that place, so the profile scores like the
    // plain matrix and the expected hits do not depend on special numbers.
    std::copy_n(block.matrix[protein_code(letters[i])], kAminoAcidCodes, rows[i]);
  }
  const Owned<SeqAlign, SeqAlignSetFree> aligns(BioseqQuorlEngineCore(search.get(), *options));
  std::vector<int32_t> shifts;
  for (const SeqAlign& align : each(aligns.get())) {
    // segs is an untyped pointer, so the kind must be checked before the cast; a wrong cast would
    // read some other structure.
    ASSERT_EQ(align.segtype, SEGS_DENSEG);
    const auto& segments = *static_cast<const DenseSeg*>(align.segs);
    // Without gaps an alignment is a single segment, so the two related pieces must come as two
    // alignments and not as one that spans the random part.
    EXPECT_EQ(segments.numseg, 1);
    shifts.push_back(segments.starts[1] - segments.starts[0]);
  }
  // Which piece scores higher depends on the random mutations, so the order is removed before
  // comparing.
  std::ranges::sort(shifts);
  EXPECT_EQ(shifts, (std::vector<int32_t>{0, 20}));
}

TEST(LegacyContexts, HaveNoResidueThatLowerCaseLettersTouch) {
  const OwnedEntry query = make_sequence("lcl|dna", testing::RandomSequences().dna(300));
  const OwnedOptions options(QUORLOptionNew("quorlx", true));
  // Three bases that are exactly one codon in the first frame, since 30 is a multiple of 3, but
  // that straddle two codons in the second.
  const OwnedLocation lower_case(interval("lcl|dna", 30, 32));
  options->lowercase_mask = lower_case.get();
  const OwnedLocation whole(whole_location(sequence_of(query)->id));
  const auto search = QUORLSetUpSearchByLoc(whole.get(), "quorlx", 0, nullptr, options.get());
  const auto masked = [&](size_t context) {
    std::vector<int32_t> places;
    const QUORL_SequenceBlk& frame = *search->contexts[context].query;
    for (int32_t i = 0; i < frame.length; ++i) {
      if (frame.sequence[i] == kResidueX) places.push_back(i);
    }
    return places;
  };
  // Residue 10 of the first frame covers bases 30 to 32. In the second frame residue 9 covers 28
  // to 30 and residue 10 covers 31 to 33, so both are touched.
  EXPECT_EQ(masked(0), (std::vector<int32_t>{10}));
  EXPECT_EQ(masked(1), (std::vector<int32_t>{9, 10}));
  // This context reads the other strand. Its residue 89 covers places 267 to 269 from that end,
  // which are bases 32 down to 30 of the query.
  EXPECT_EQ(masked(3), (std::vector<int32_t>{89}));

  // A genetic code that cannot be used still yields a search object, but one marked as invalid.
  options->query_gencode = 77;
  const CollectedPosts posts;
  EXPECT_TRUE(
      QUORLSetUpSearchByLoc(whole.get(), "quorlx", 0, nullptr, options.get())->query_invalid);
}

TEST(LegacyContexts, MaskASingleLetterOnlyOfAWholeSequence) {
  const OwnedEntry query = make_sequence("lcl|protein", std::string(60, 'L'), false);
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  const OwnedLocation lower_case(interval("lcl|protein", 7, 7));
  options->lowercase_mask = lower_case.get();
  const auto is_masked = [](const QuorlSearchBlk& search) {
    // Looks at the residues as the search would use them, after masking, and not at the record,
    // which keeps its L.
    return search.contexts[0].query->sequence[7] == kResidueX;
  };
  EXPECT_TRUE(
      is_masked(*QUORLSetUpSearch(sequence_of(query), "quorlp", 0, nullptr, options.get())));
  // The location spans the same 60 residues, yet going through it leaves the one-letter mask
  // without effect. The two ways of setting up are not interchangeable here.
  const OwnedLocation whole(whole_location(sequence_of(query)->id));
  EXPECT_FALSE(is_masked(*QUORLSetUpSearchByLoc(whole.get(), "quorlp", 0, nullptr, options.get())));
}

TEST(LegacySearchSpace, IsKnownBeforeTheSearch) {
  testing::RandomSequences random;
  const OwnedEntry protein = make_sequence("lcl|protein", random.protein(400), false);
  const OwnedEntry dna = make_sequence("lcl|dna", random.dna(400));
  for (const char* program : {"quorlp", "quorln"}) {
    for (const bool gapped : {true, false}) {
      const OwnedOptions options(QUORLOptionNew(program, gapped));
      // Replaces the number of sequences, while 9000 is passed as the total length. No database is
      // named, so the space has to follow from these numbers alone.
      options->db_count_override = 30;
      const OwnedLocation query(
          interval(std::string_view(program) == "quorln" ? "lcl|dna" : "lcl|protein", 0, 399));
      const double found =
          QUORLSetUpSearchByLoc(query.get(), program, 9000, nullptr, options.get())->search_space;
      const double expected = QUORLCalculateSearchSpace(options.get(), 30, 9000, 400);
      // The set-up and the separate calculation may differ by 3 percent, so a change to either one
      // has to keep them in step.
      EXPECT_NEAR(expected / found, 1, 0.03) << program << (gapped ? " with gaps" : "");
      // The plain product of the lengths, 3,600,000, would mean that no length correction had been
      // applied.
      EXPECT_LT(found, 400 * 9000);
    }
  }
}

TEST(LegacySetUp, CallsAWholeQueryByItsBestIdentifier) {
  // The record carries two identifiers, a local one and kx|777; the set-up must choose the second
  // although the local one comes first.
  const OwnedEntry query = make_sequence("lcl|protein|kx|777", "MKVLAAGIVTGWWYRHQPLE", false);
  const auto search = QUORLSetUpSearch(sequence_of(query), "quorlp", 0, nullptr, nullptr);
  EXPECT_FALSE(search->query_invalid);
  EXPECT_TRUE(SeqIdMatch(search->query_id.get(), parse_id("kx|777").get()));
}

TEST(LegacySetUp, KnowsOnlyItsOwnPrograms) {
  const OwnedEntry query = make_sequence("lcl|protein", "MKVLAAGIVTGWWYRHQPLE", false);
  const CollectedPosts posts;
  const auto search = QUORLSetUpSearch(sequence_of(query), "qdomain", 0, nullptr, nullptr);
  // An unknown program gives no null pointer but a search marked as invalid, so callers have to
  // look at the flag before they use the result.
  EXPECT_TRUE(search->query_invalid);
  EXPECT_TRUE(posts.lines().starts_with("Only quorln, quorlp, quorlx, tquorln tquorlx is allowed"));
}

TEST_F(LegacyEngine, SearchesNothingWithoutAQuery) {
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  const EngineQuery what{.program = "quorlp", .database = "none", .allowed = {}};
  // A null query must lead to an empty result and not to a crash.
  EXPECT_FALSE(BioseqQuorlEngine(nullptr, what, options.get(), nullptr, nullptr));
}

}  // namespace
}  // namespace quorl
