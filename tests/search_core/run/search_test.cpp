// Whole searches over small databases in memory.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"
#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using testing::blosum62;
using testing::coding_dna;
using testing::exhaustive_score;
using testing::MemoryDatabase;
using testing::RandomSequences;
using testing::reverse_complement;
using testing::SearchOptions;
using testing::SearchOutcome;

TEST(Search, StrongProteinHitsScoreLikeAnExhaustiveAlignment) {
  RandomSequences random;
  const std::string query = random.protein(250);
  std::vector<std::string> subjects;
  for (int i = 0; i < 300; ++i) subjects.push_back(random.protein(100 + random.below(400)));
  // Every thirtieth subject holds a relative between random ends, which makes ten of them with
  // oids 0, 30, up to 270. The later ones are mutated more strongly, with 30 + i / 10 going from
  // 30 to 57.
  for (int i = 0; i < 300; i += 30) {
    subjects[i] = random.protein(40) + random.mutate(query, 30 + i / 10, 10) + random.protein(60);
  }
  MemoryDatabase database(subjects, true);
  for (const int32_t composition_mode : {0, 2}) {
    SearchOptions options(kQuorlp);
    options.ext->composition_mode = composition_mode;
    const SearchOutcome found = testing::search({query}, database, options);
    ASSERT_EQ(0, found.status);
    // Random subjects may turn up as well, but they must come after the ten relatives.
    ASSERT_GE(found.lists().size(), 10u);
    for (size_t i = 0; i < 10; ++i) {
      const Quorl_HSPList* list = found.lists()[i];
      EXPECT_EQ(0, list->oid % 30);
      // Mode 2 adjusts the scores to the composition of the sequences, so plain BLOSUM62 scores
      // say nothing about its results. There the test checks just which subjects come first.
      if (composition_mode == 0) {
        EXPECT_EQ(exhaustive_score(query, subjects[list->oid], blosum62, {11, 1}),
                  list->hsps[0]->score);
      }
    }
  }
}

TEST(Search, NucleotideHitsComeFromBothStrands) {
  RandomSequences random;
  const std::string query = random.dna(600);
  std::vector<std::string> subjects;
  for (int i = 0; i < 50; ++i) subjects.push_back(random.dna(5000));
  // One relative lies on the plus strand of subject 7 and one on the minus strand of subject 9, so
  // the two best lists must have different contexts.
  subjects[7].replace(1000, 600, random.mutate(query, 5, 5));
  subjects[9].replace(3001, 600, reverse_complement(random.mutate(query, 5, 5)));
  MemoryDatabase database(subjects, false);
  // The match, mismatch and gap scores here have to agree with the defaults of the search options,
  // or the exhaustive score would measure something else.
  const auto score = [](char a, char b) { return a == b ? 1 : -3; };
  for (const bool greedy_table : {false, true}) {
    SearchOptions options(kQuorln);
    QUORL_FillLookupTableOptions(options.lookup, kQuorln, greedy_table, 0, greedy_table ? 16 : 11);
    const SearchOutcome found = testing::search({query}, database, options);
    ASSERT_EQ(0, found.status);
    ASSERT_GE(found.lists().size(), 2u);
    std::vector<int32_t> contexts;
    for (int i = 0; i < 2; ++i) {
      const Quorl_HSPList* list = found.lists()[i];
      const Quorl_HSP& hsp = *list->hsps[0];
      contexts.push_back(hsp.context);
      // Context 0 is the query as given and context 1 its reverse complement. The strand that was
      // aligned must be scored, since the other one does not match the subject.
      const std::string strand = hsp.context == 0 ? query : reverse_complement(query);
      EXPECT_EQ(exhaustive_score(strand, subjects[list->oid], score, {5, 2}), hsp.score);
    }
    // Which strand gives the better hit depends on the mutations, so the order is not checked.
    std::ranges::sort(contexts);
    EXPECT_EQ((std::vector<int32_t>{0, 1}), contexts);
  }
}

// The same protein relation, seen by each program that translates.
TEST(Search, TranslatedSearchesFindProteinsInTheirFrames) {
  RandomSequences random;
  const std::string protein = random.protein(200);
  const std::string relative = random.mutate(protein, 25);
  std::vector<std::string> proteins, genomes;
  for (int i = 0; i < 40; ++i) {
    proteins.push_back(random.protein(300));
    genomes.push_back(random.dna(3000));
  }
  proteins[5].replace(50, 200, relative);
  // The gene starts at offset 1001, and 1001 % 3 + 1 = 3.
  genomes[11].replace(1001, 600, coding_dna(relative));                      // frame 3
  genomes[12].replace(1001, 600, reverse_complement(coding_dna(relative)));  // minus strand
  // The single base in front puts the codons in frame 2, which is context 1 because contexts count
  // from 0.
  const std::string gene = "A" + coding_dna(protein) + "CC";                 // frame 2
  MemoryDatabase protein_db(proteins, true);
  MemoryDatabase genome_db(genomes, false);
  const struct {
    QuorlProgramNumber program;
    const std::string& query;
    MemoryDatabase& database;
    std::vector<int32_t> subjects;
    // False turns gaps off for the case. The last program is tried without gaps alone, as the
    // options check refuses it a gapped search.
    bool gapped;
  } cases[] = {
      {kQuorlx, gene, protein_db, {5}, true},
      {kQuorlx, gene, protein_db, {5}, false},
      {kTquorln, protein, genome_db, {11, 12}, true},
      {kTquorln, protein, genome_db, {11, 12}, false},
      {kTquorlx, gene, genome_db, {11, 12}, false},
  };
  for (const auto& [program, query, database, subjects, gapped] : cases) {
    SearchOptions options(program);
    if (!gapped) options.ungapped();
    options.score->out_of_frame = !gapped && program == kTquorln;  // means nothing without gaps
    const SearchOutcome found = testing::search({query}, database, options);
    ASSERT_EQ(0, found.status) << program;
    ASSERT_GE(found.lists().size(), subjects.size()) << program;
    std::vector<int32_t> oids;
    // The relatives must be the first lists; weaker chance hits may follow them.
    for (size_t i = 0; i < subjects.size(); ++i) {
      const Quorl_HSPList* list = found.lists()[i];
      oids.push_back(list->oid);
      const Quorl_HSP& hsp = *list->hsps[0];
      if (Quorl_QueryIsTranslated(program)) {
        EXPECT_EQ(1, hsp.context) << program;
      }
      if (Quorl_SubjectIsTranslated(program)) {
        // On the minus strand, frames count from the far end. The gene ends at 1601 of 3000, so
        // 1399 bases come before it there, and 1399 % 3 + 1 = 2 gives frame -2.
        EXPECT_EQ(list->oid == 11 ? 3 : -((3000 - 1601) % 3 + 1), hsp.subject.frame) << program;
      }
      EXPECT_LT(hsp.evalue, 1e-20);
    }
    std::ranges::sort(oids);
    EXPECT_EQ(subjects, oids) << program;
  }
}

TEST(Search, ResultsDoNotDependOnThreads) {
  RandomSequences random;
  std::vector<std::string> queries, proteins, genomes;
  for (int i = 0; i < 5; ++i) queries.push_back(random.protein(150));
  for (int i = 0; i < 1500; ++i) {
    proteins.push_back(random.protein(50 + random.below(300)));
    // Each query gets 30 relatives among the proteins: 150 subjects shared out over five queries.
    if (i % 10 == 0)
      proteins.back() += random.mutate(queries[i / 10 % 5], 20 + random.below(50), 10);
  }
  for (int i = 0; i < 100; ++i) {
    genomes.push_back(random.dna(3000) + coding_dna(random.mutate(queries[i % 5], 40)));
  }
  MemoryDatabase protein_db(proteins, true);
  MemoryDatabase genome_db(genomes, false);
  // The three programs cover a protein search, a translated one and a nucleotide one. The last
  // needs its queries as DNA, so they are written out as genes.
  for (const QuorlProgramNumber program : {kQuorlp, kTquorln, kQuorln}) {
    std::vector<std::string> texts = queries;
    if (program == kQuorln) {
      for (std::string& text : texts) text = coding_dna(text);
    }
    MemoryDatabase& database = program == kQuorlp ? protein_db : genome_db;
    std::string expected;
    // The run that is not in stages must come first, since it sets the expected text. One thread
    // in stages then shows a change caused by the stages apart from one caused by the threads.
    for (const auto& [threads, in_stages] :
         {std::pair{1, false}, {1, true}, {2, true}, {7, true}}) {
      SearchOptions options(program);
      options.threads = threads;
      options.in_stages = in_stages;
      // With 30 or 20 relatives per query, some must be dropped. Which ten stay must not depend on
      // the thread that finishes first.
      options.hit->hit_list_size = 10;  // fewer than there are relatives
      const SearchOutcome found = testing::search(texts, database, options);
      ASSERT_EQ(0, found.status);
      if (!in_stages) expected = found.describe();
      EXPECT_EQ(expected, found.describe()) << program << " with " << threads << " threads";
      // Without this, runs that all find nothing would count as equal.
      EXPECT_FALSE(found.hsps().empty());
    }
  }
}

// One subject has all the work, so the other threads help with its frames and hits.
TEST(Search, ThreadsShareALongSubject) {
  RandomSequences random;
  const std::vector<std::string> queries = {random.protein(200), random.protein(150)};
  std::string genome = random.dna(100000);
  for (int i = 0; i < 12; ++i) {
    const std::string gene = coding_dna(random.mutate(queries[i % 2], 20, 10));
    // Every third gene is turned around, so both strands have hits to share out. The genes and the
    // random stretches add up to one subject of roughly 346,000 bases.
    genome += (i % 3 ? gene : reverse_complement(gene)) + random.dna(20000 + i);
  }
  MemoryDatabase database({genome}, false);
  std::string expected;
  // The run with one thread comes first because it sets the text that eight threads must
  // reproduce.
  for (const int32_t threads : {1, 8}) {
    SearchOptions options(kTquorln);
    options.threads = threads;
    const SearchOutcome found = testing::search(queries, database, options);
    ASSERT_EQ(0, found.status);
    if (threads == 1) expected = found.describe();
    EXPECT_EQ(expected, found.describe());
    EXPECT_GE(found.hsps().size(), 10u);
  }
}

TEST(Search, ThreadsShareAChromosomeFullOfRepeats) {
  RandomSequences random;
  const auto tandem = [](int copies) {
    std::string repeat;
    while (copies-- > 0) repeat += "ACCGT";
    return repeat;
  };
  std::vector<std::string> queries;
  for (int i = 0; i < 12; ++i) queries.push_back(random.dna(300 + 100 * i));
  queries[3] += tandem(60);  // each of its words has 60 hits in the query
  std::string genome;
  for (int i = 0; i < 600; ++i) {
    const std::string repeat = random.mutate(queries[random.below(12)], 2 + random.below(20), 5);
    // Two thirds of the copies lie on the plus strand and the others on the minus strand, with up
    // to a few hundred random bases between them.
    genome += random.dna(random.below(500)) + (i % 3 ? repeat : reverse_complement(repeat));
    // Six stretches of 2,500 bases each repeat the same five letters. Against the tandem in query
    // 3 they give a flood of word hits in one place.
    if (i % 100 == 99) genome += tandem(500);
  }
  MemoryDatabase database({genome}, false);
  for (const int32_t word_size : {11, 28}) {  // the second makes room for hits that overlap
    std::string expected;
    for (const int32_t threads : {1, 8}) {
      SearchOptions options(kQuorln);
      QUORL_FillLookupTableOptions(options.lookup, kQuorln, false, 0, word_size);
      options.threads = threads;
      const SearchOutcome found = testing::search(queries, database, options);
      ASSERT_EQ(0, found.status);
      if (threads == 1) expected = found.describe();
      // A plain comparison keeps a failure from printing both descriptions, which can be very
      // long.
      EXPECT_TRUE(expected == found.describe()) << "words of " << word_size;
      EXPECT_GE(found.hsps().size(), 20u);
    }
  }
}

TEST(Search, OddSequencesAreSearchedQuietly) {
  RandomSequences random;
  const std::string protein = random.protein(100);
  const std::string dna = coding_dna(protein);
  // Each database has one real relative, the protein at index 4 and its gene at index 5. Around
  // them are subjects that are empty, too short to matter, or made of a single letter.
  const std::vector<std::string> proteins = {"",
                                             "M",
                                             "MKVLA",
                                             std::string(500, 'X'),
                                             protein,
                                             std::string(300, '*'),
                                             std::string(400, 'A')};
  const std::vector<std::string> genomes = {
      "", "A", "ACG", "ACGTACGTA", std::string(999, 'N'), dna, std::string(400, 'A')};
  MemoryDatabase protein_db(proteins, true);
  MemoryDatabase genome_db(genomes, false);
  for (const QuorlProgramNumber program : {kQuorlp, kQuorln, kQuorlx, kTquorln, kTquorlx}) {
    MemoryDatabase& database = Quorl_SubjectIsProtein(program) ? protein_db : genome_db;
    const bool nucleotide_query = Quorl_QueryIsNucleotide(program);
    for (const bool gapped : {true, false}) {
      // The options check reports an error for this combination, so there would be no search to
      // look at.
      if (gapped && program == kTquorlx) continue;
      SearchOptions options(program);
      if (!gapped) options.ungapped();
      // The second query has no statistics of its own; the search goes on without it.
      const SearchOutcome found = testing::search(
          {nucleotide_query ? dna : protein, std::string(60, nucleotide_query ? 'N' : 'X'),
           nucleotide_query ? "ACGTTGCA" : "MKVW"},
          database, options);
      EXPECT_EQ(0, found.status) << program << found.message;
      ASSERT_FALSE(found.lists(0).empty()) << program;
      // The best subject must be the relative in the letters of its database: the protein for
      // quorlp and quorlx, the gene for the other three. For tquorln, a protein query, the
      // expression thus gives dna.
      EXPECT_EQ(database.letters(found.lists(0)[0]->oid),
                nucleotide_query == (program != kQuorlx) ? (program == kQuorlx ? protein : dna)
                                                         : (program == kTquorln ? dna : protein));
      EXPECT_TRUE(found.lists(1).empty());
    }
  }
}

// Subjects are cut at 4,999,900 letters; an alignment across the cut comes out whole.
TEST(Search, LongSubjectsAreSearchedInChunks) {
  RandomSequences random;
  const std::string query = random.dna(400);
  std::string genome = random.dna(5200000);
  // This copy covers 4,999,700 to 5,000,100, with 200 letters on each side of the cut. The next
  // copy lies wholly behind the cut and shows that offsets are counted from the start of the
  // subject, not of the chunk.
  genome.replace(4999900 - 200, 400, random.mutate(query, 3));
  genome.replace(5100000, 400, random.mutate(query, 3));
  MemoryDatabase database({genome}, false);
  for (const bool gapped : {true, false}) {
    SearchOptions options(kQuorln);
    if (!gapped) options.ungapped();
    const SearchOutcome found = testing::search({query}, database, options);
    ASSERT_EQ(0, found.status);
    std::vector<std::pair<int32_t, int32_t>> ranges;
    for (const Quorl_HSP* hsp : found.hsps()) {
      // Chance hits score far less than 100. Half an alignment can pass the limit, so the count of
      // two also fails if the first copy comes out in pieces.
      if (hsp->score > 100) ranges.emplace_back(hsp->subject.offset, hsp->subject.end);
    }
    std::ranges::sort(ranges);
    ASSERT_EQ(2u, ranges.size());
    // Mutations near an end can shorten an alignment by a few letters.
    EXPECT_NEAR(4999700, ranges[0].first, 10);
    EXPECT_NEAR(5000100, ranges[0].second, 10);
    EXPECT_NEAR(5100000, ranges[1].first, 10);
  }
}

// The short match behind a gap in the long one is extended over it, and falls off again.
TEST(Search, UngappedAlignmentsAreReportedOnce) {
  RandomSequences random;
  const std::string query = random.dna(300);
  std::string subject = random.dna(500);
  // Letters 50 to 160 of the query now lie at 100 to 210 of the subject.
  subject.replace(100, 111, query, 50, 111);
  // Three mismatches leave 100 matching letters, then 8 more from 203 to 210, enough for a word of
  // 7. At 1 for a match and -3 for a mismatch, going over the gap gives 100 - 9 + 8 = 99, less
  // than 100 alone. So both hits end up as the alignment that ends at 200, which must be reported
  // once.
  for (const size_t i : {200, 201, 202}) subject[i] = subject[i] == 'A' ? 'C' : 'A';
  MemoryDatabase database({subject, random.dna(5000)}, false);
  SearchOptions options(kQuorln);
  options.ungapped();
  QUORL_FillLookupTableOptions(options.lookup, kQuorln, false, 0, 7);
  const SearchOutcome found = testing::search({query}, database, options);
  ASSERT_EQ(0, found.status);
  const auto long_matches = std::ranges::count_if(
      found.hsps(), [](const Quorl_HSP* hsp) { return hsp->subject.end == 200; });
  EXPECT_EQ(1, long_matches) << found.describe();
}

TEST(Search, SingleSubjectsHaveStatisticsOfTheirOwn) {
  RandomSequences random;
  const std::string query = random.protein(120);
  MemoryDatabase database(
      {random.mutate(query, 40), random.protein(500) + random.mutate(query, 40)}, true);
  // The database then gives no total length to compute e-values from. Both relatives must still
  // come out clearly significant, the second one behind 500 random letters.
  database.without_totals = true;
  const SearchOutcome found = testing::search({query}, database, SearchOptions(kQuorlp));
  ASSERT_EQ(0, found.status);
  ASSERT_EQ(2u, found.lists().size());
  for (const Quorl_HSPList* list : found.lists()) EXPECT_LT(list->hsps[0]->evalue, 1e-10);
}

// Half a database searched is no success.
TEST(Search, EndsWithAStatusWhenItCannotGoOn) {
  RandomSequences random;
  const std::string query = random.protein(100);
  // All 20 subjects equal the query, so the readable half alone would give perfect hits. The
  // status has to be an error all the same.
  MemoryDatabase database(std::vector<std::string>(20, query), true);
  for (const int32_t threads : {1, 3}) {
    SearchOptions options(kQuorlp);
    options.threads = threads;
    database.unreadable_from = 10;
    EXPECT_NE(0, testing::search({query}, database, options).status);
    // The same database then works again, so a failure must leave nothing behind. The interrupted
    // search below relies on this too: its status can come from the interrupt alone.
    database.unreadable_from = INT32_MAX;
    EXPECT_EQ(0, testing::search({query}, database, options).status);
  }
  SearchOptions options(kQuorlp);
  options.interrupt = [](SQuorlProgress*) { return true; };
  const SearchOutcome stopped = testing::search({query}, database, options);
  EXPECT_EQ(kStatusInterrupted, stopped.status);
  // Hits found before the stop are not handed out.
  EXPECT_TRUE(stopped.hsps().empty());
}

}  // namespace
}  // namespace quorl
