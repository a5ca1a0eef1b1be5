// The second stage as whole searches see it, with every method of alignment.
#include <gtest/gtest.h>

#include "search_core/hsp/edit_script.h"
#include "tests/random_sequences.h"
#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using testing::coding_dna;
using testing::MemoryDatabase;
using testing::RandomSequences;
using testing::SearchOptions;
using testing::SearchOutcome;

// Searches one query against subjects held in memory. The program decides whether these are read
// as proteins or as nucleotides. The database ends with this call, so callers work with the
// outcome alone.
SearchOutcome find_hits(const std::string& query, const std::vector<std::string>& subjects,
                        const SearchOptions& options) {
  MemoryDatabase database(subjects, Quorl_SubjectIsProtein(options.program));
  return testing::search({query}, database, options);
}

// The first part of the subject is translated around the hit only. An alignment that leaves it is
// made again on the whole frame.
TEST(Traceback, TranslatedSubjectsAlignLikeTheirProteins) {
  RandomSequences random;
  for (int round = 0; round < 5; ++round) {
    const std::string query = random.protein(2500);
    std::string relative = random.mutate(query, 30, 5);
    // Fifteen unrelated residues break the similarity without changing the length, so the
    // alignment has to get across a stretch that costs score.
    relative.replace(700, 15, random.protein(15));
    const std::string left = random.protein(1200), right = random.protein(1300);
    const std::string protein = left + relative + right;

    const SearchOptions protein_options(kQuorlp);
    const SearchOutcome expected = find_hits(query, {protein}, protein_options);
    ASSERT_FALSE(expected.hsps().empty());
    for (const bool minus : {false, true}) {
      const SearchOptions options(kTquorln);
      // The genome codes for the protein from its first base on, so frame 1 gives back the same
      // protein. Offsets in the subject count residues of that frame and can be compared with
      // those of the protein search directly.
      std::string genome = coding_dna(protein);
      // On the other strand the gene is read from the far end of the genome. Only the frame
      // changes, to -1, while score and offsets must stay.
      if (minus) genome = testing::reverse_complement(genome);
      const SearchOutcome found = find_hits(query, {genome}, options);
      ASSERT_FALSE(found.hsps().empty());
      const Quorl_HSP &a = *expected.hsps()[0], &b = *found.hsps()[0];
      EXPECT_EQ(a.score, b.score);
      EXPECT_EQ(a.query.offset, b.query.offset);
      EXPECT_EQ(a.subject.offset, b.subject.offset);
      EXPECT_EQ(a.subject.end, b.subject.end);
      EXPECT_EQ(b.subject.frame, minus ? -1 : 1);
    }
  }
}

TEST(Traceback, GreedyAndDynamicProgrammingFindTheSameNucleotideHits) {
  RandomSequences random;
  const std::string query = random.dna(1000);
  std::vector<std::string> subjects;
  for (int i = 0; i < 20; ++i) {
    // The two numbers run through 0 to 3 and 0 to 2, so the relatives go from exact copies to
    // slightly changed ones: subject 7 gets 7 / 5 = 1 and 7 % 3 = 1.
    subjects.push_back(random.dna(500) + random.mutate(query, i / 5, i % 3) + random.dna(500));
  }
  // Subject 3 gets 0 for both numbers and is otherwise an exact copy. The ambiguous base lies at
  // 900 - 500 = 400 of the related part, well inside the alignment.
  subjects[3][900] = 'N';
  for (const int32_t open : {0, 5}) {  // without and with gap costs of their own
    SearchOptions plain(kQuorln), greedy(kQuorln);
    QUORL_FillScoringOptions(plain.score, kQuorln, false, -2, 1, nullptr, 5, 2);
    // An open cost of 0 comes with an extension cost of 0, which leaves the greedy method without
    // gap costs of its own. With 5 it gets 5 and 2, the same as the plain search.
    QUORL_FillScoringOptions(greedy.score, kQuorln, true, -2, 1, nullptr, open, open ? 2 : 0);
    QUORL_FillExtensionOptions(greedy.ext, kQuorln, true, 0, 0);
    const SearchOutcome expected = find_hits(query, subjects, plain);
    const SearchOutcome found = find_hits(query, subjects, greedy);
    ASSERT_EQ(found.status, 0) << found.message;
    ASSERT_EQ(found.lists().size(), 20u);
    for (const Quorl_HSPList* list : found.lists()) {
      const Quorl_HSP& hsp = *list->hsps[0];
      const auto lists = expected.lists();
      // Slightly different scores can put the subjects into another order, so the partner is
      // looked up by its oid and not by its rank.
      const auto same =
          std::find_if(lists.begin(), lists.end(),
                       [list](const Quorl_HSPList* other) { return other->oid == list->oid; });
      ASSERT_NE(same, lists.end());
      // Both methods may place gaps and ends a little differently, so positions and identities
      // only have to be close.
      EXPECT_NEAR((*same)->hsps[0]->query.offset, hsp.query.offset, 20);
      EXPECT_NEAR((*same)->hsps[0]->subject.end, hsp.subject.end, 20);
      EXPECT_NEAR((*same)->hsps[0]->identities, hsp.identities, 20);
      // Scores are comparable only when both searches charge the same for gaps.
      if (open != 0) {
        EXPECT_EQ((*same)->hsps[0]->score, hsp.score);
      }
    }
  }
}

// The alignment of the weaker piece crosses the gap to the stronger one and ends, or begins, where
// that one does.
TEST(Traceback, APieceKeepsWhatItsBetterNeighbourHasNot) {
  const auto with_composition = [](SearchOptions& options) { options.ext->composition_mode = 2; };
  const auto greedy = [](SearchOptions& options) {
    // With these costs a gap of 20 bases takes 5 + 2 * 20 = 45, while the 40 matches of the weaker
    // piece bring only 40.
    QUORL_FillScoringOptions(options.score, kQuorln, true, -3, 1, nullptr, 5, 2);
    QUORL_FillExtensionOptions(options.ext, kQuorln, true, 0, 0);
  };
  // The gap costs more than the weaker piece scores, but less than alignments may lose.
  const std::string_view kBases = "ACGGTCATTCGAACGTTAGCCATGCAAGTCTGACCTAGGA",
                         kResidues = "MDEKRAQSTYF";
  const struct {
    const char* name;
    QuorlProgramNumber program;
    void (*change)(SearchOptions&);
    std::string_view weak;
    int gap;
  } cases[] = {{"nucleotides", kQuorln, [](SearchOptions&) {}, kBases, 20},
               {"greedy", kQuorln, greedy, kBases, 20},
               {"proteins", kQuorlp, [](SearchOptions&) {}, kResidues, 50},
               {"composition", kQuorlp, with_composition, kResidues, 50}};
  for (const auto& [name, program, change, weak, gap] : cases) {
    constexpr int kStrong = 200;
    RandomSequences random;
    const auto letters = [&, program = program](int length) {
      return program == kQuorlp ? random.protein(length) : random.dna(length);
    };
    const std::string a(weak), b = letters(kStrong), between = letters(gap);
    const auto length = static_cast<int32_t>(a.size());
    // The extra letters lie once in the query and once in the subject, with the weaker piece first
    // and then last. This way the shared part has to be cut off at either end of the alignment. In
    // the third order of the nucleotides the weaker piece begins at 200 + 20 = 220 in the query
    // and at 200 in the subject.
    const struct {
      std::string query, subject;
      int32_t query_begin, subject_begin;  // of the weaker piece
    } orders[] = {{a + between + b, a + b, 0, 0},
                  {a + b, a + between + b, 0, 0},
                  {b + between + a, b + a, kStrong + gap, kStrong},
                  {b + a, b + between + a, kStrong, kStrong + gap}};
    for (const auto& [query, subject, query_begin, subject_begin] : orders) {
      SCOPED_TRACE(std::string(name) + " " + std::to_string(&query - &orders[0].query));
      SearchOptions options(program);
      change(options);
      options.hit->expect_value = 0.01;
      const SearchOutcome found = find_hits(query, {subject}, options);
      ASSERT_EQ(found.hsps().size(), 2u) << found.message;
      // The stronger piece ranks first and keeps all of its matches.
      EXPECT_GE(found.hsps()[0]->identities, kStrong);
      const Quorl_HSP& hsp = *found.hsps()[1];
      // The second alignment may reach a little beyond the weaker piece, but must cover it fully
      // in both sequences.
      EXPECT_LE(hsp.query.offset, query_begin);
      EXPECT_GE(hsp.query.end, query_begin + length);
      EXPECT_LE(hsp.subject.offset, subject_begin);
      EXPECT_GE(hsp.subject.end, subject_begin + length);
      EXPECT_GE(hsp.identities, length);
      // This shows that the shared part was cut away. The 40 bases allow 40 to 44 identities,
      // whereas an alignment that kept the stronger piece too would have about 240.
      EXPECT_LT(hsp.identities, length + 5);
    }
  }
}

// The stretch in the middle costs more than the first extension may lose, but not the last one.
TEST(Traceback, AlignmentsReachFurtherThanTheFirstExtension) {
  RandomSequences random;
  for (const int32_t size : {50, 60}) {  // the longer side is aligned first
    // The sides have 50 and 60 residues, then 60 and 50, so each of them is the longer one once.
    const std::string left = random.protein(size), right = random.protein(110 - size);
    const SearchOptions options(kQuorlp);
    // Both stretches are 25 long, so the alignment needs no gap. The M in front shifts the subject
    // by one, which keeps its offsets apart from those of the query.
    const SearchOutcome found = find_hits(left + std::string(25, 'W') + right,
                                          {"M" + left + std::string(25, 'G') + right}, options);
    ASSERT_EQ(found.hsps().size(), 1u);
    const Quorl_HSP& hsp = *found.hsps()[0];
    EXPECT_EQ(hsp.query.offset, 0);
    EXPECT_EQ(hsp.query.end, 135);
    EXPECT_EQ(hsp.subject.offset, 1);
    EXPECT_EQ(hsp.subject.end, 136);
    // The 135 columns hold 50 + 60 matching residues, and none of the 25 pairs of W and G is an
    // identity.
    EXPECT_EQ(hsp.identities, 110);
  }
}

// The intron shifts the frame, so that no alignment can cross it.
TEST(Traceback, ExonsAreSignificantTogether) {
  RandomSequences random;
  const std::string first = random.protein(22), second = random.protein(20);
  const std::string exon1 = random.dna(200) + coding_dna(first);
  const std::string exon2 = coding_dna(second) + random.dna(200);
  // The first exon codes from base 200 and ends at 266. The second begins at 366, after 100 bases.
  // As 200 % 3 is 2 and 366 % 3 is 0, the two are read in different frames.
  const std::string gene = exon1 + random.dna(100) + exon2, protein = first + second;
  for (const QuorlProgramNumber program : {kQuorlx, kTquorln}) {
    const SearchOptions options(program);
    options.hit->expect_value = 1e-3;
    // The DNA is the query for one program and the subject for the other, so both directions of
    // translation go through the same checks.
    const auto hits = [&, program = program](const std::string& dna) {
      return program == kQuorlx ? find_hits(dna, {protein}, options)
                                : find_hits(protein, {dna}, options);
    };
    const SearchOutcome both = hits(gene), one = hits(exon1), other = hits(exon2);
    ASSERT_EQ(both.hsps().size(), 2u) << program;
    // Each exon must also be found alone, because its own e-value is the measure for the linked
    // pair below.
    ASSERT_EQ(one.hsps().size(), 1u) << program;
    ASSERT_EQ(other.hsps().size(), 1u) << program;
    for (const Quorl_HSP* hsp : both.hsps()) {
      EXPECT_EQ(hsp->linked_count, 2);
      // Linked hits share the e-value of their group, which has to be over a thousand times
      // smaller than that of the better exon alone.
      EXPECT_EQ(hsp->evalue, both.hsps()[0]->evalue);
      EXPECT_LT(hsp->evalue, std::min(one.hsps()[0]->evalue, other.hsps()[0]->evalue) / 1000);
    }
  }
}

TEST(Traceback, SmithWatermanFindsAtLeastWhatExtensionsFind) {
  RandomSequences random;
  const std::string query = random.protein(200);
  std::vector<std::string> subjects;
  for (int i = 0; i < 20; ++i) {
    // The first number grows from 0 to 76, so the subjects fade from close to distant relatives of
    // the query.
    subjects.push_back(random.protein(100) + random.mutate(query, 4 * i, 10) + random.protein(50));
  }
  const SearchOptions words(kQuorlp);
  SearchOptions exhaustive(kQuorlp);
  // Both stages have to be switched, since each has a method of its own.
  exhaustive.ext->prelim_method = kExtendSmithWaterman;
  exhaustive.ext->traceback_method = kExtendSmithWatermanFull;
  const SearchOutcome expected = find_hits(query, subjects, words);
  const SearchOutcome found = find_hits(query, subjects, exhaustive);
  ASSERT_EQ(found.status, 0) << found.message;
  ASSERT_GE(found.lists().size(), expected.lists().size());
  for (size_t i = 0; i < expected.lists().size(); ++i) {
    // Lists are compared by rank, not by subject. Extensions look at only a part of the possible
    // alignments, so the exhaustive search may score higher but not lower.
    EXPECT_GE(found.lists()[i]->hsps[0]->score, expected.lists()[i]->hsps[0]->score);
  }
  // For the closest relative the extensions already find the best alignment, so here the scores
  // must be equal.
  EXPECT_EQ(found.lists()[0]->hsps[0]->score, expected.lists()[0]->hsps[0]->score);
}

TEST(Traceback, OutOfFrameAlignmentsCrossFrameShifts) {
  RandomSequences random;
  const std::string protein = random.protein(300);
  // One base too many after half of the gene.
  std::string gene = coding_dna(protein);
  // The gene has 3 * 300 = 900 bases, so the extra one follows codon 150. In the genome the first
  // half is read from base 301 and the second from 301 + 451 = 752, which is one frame further on.
  gene.insert(450, "A");
  const std::string genome = random.dna(301) + gene + random.dna(400);
  const struct {
    QuorlProgramNumber program;
    const std::string &query, &subject;
  } cases[] = {{kTquorln, protein, genome}, {kQuorlx, genome, protein}};
  for (const auto& [program, query, subject] : cases) {
    for (const bool minus : {false, true}) {
      SearchOptions options(program);
      options.score->out_of_frame = true;
      options.score->frame_shift_penalty = 20;
      const bool query_is_genome = program == kQuorlx;
      const std::string turned = testing::reverse_complement(genome);
      // Only the genome is turned around, on whichever side of the search it stands. The protein
      // is passed on as it is.
      const SearchOutcome found =
          find_hits(query_is_genome && minus ? turned : query,
                    {!query_is_genome && minus ? turned : subject}, options);
      ASSERT_EQ(found.status, 0) << found.message;
      ASSERT_FALSE(found.hsps().empty()) << program << minus;
      const Quorl_HSP& hsp = *found.hsps()[0];
      ASSERT_NE(hsp.edit_script, nullptr);
      int shifts = 0;
      for (int32_t run = 0; run < hsp.edit_script->size; ++run) {
        // Operations whose value is a multiple of three stay in frame. Every other run counts as
        // one shift, and the single extra base should cause exactly one.
        shifts += hsp.edit_script->ops[run] % 3 != 0;
      }
      EXPECT_EQ(shifts, 1) << program << minus;
      // More than 290 of the 300 residues can only match if the alignment goes on behind the
      // shift, as either half has just 150. A few residues next to it may be lost.
      EXPECT_GT(hsp.identities, 290) << program << minus;
    }
  }
}

TEST(Traceback, OutOfFrameAlignmentsReachTheLastCodon) {
  RandomSequences random;
  const std::string protein = random.protein(40);
  for (const int bases_behind : {0, 1, 2}) {
    // The gene has 120, 121 or 122 bases, so the last codon ends at the edge of the sequence or
    // one or two bases before it. On the reverse strand the extra bases come first in the genome.
    const std::string gene = coding_dna(protein) + random.dna(bases_behind);
    for (const std::string& genome : {gene, testing::reverse_complement(gene)}) {
      for (const auto program : {kTquorln, kQuorlx}) {
        SearchOptions options(program);
        options.score->out_of_frame = true;
        options.score->frame_shift_penalty = 20;
        const SearchOutcome found = program == kQuorlx ? find_hits(genome, {protein}, options)
                                                       : find_hits(protein, {genome}, options);
        ASSERT_FALSE(found.hsps().empty()) << program << bases_behind;
        // All 40 residues have to match. An extension that stopped one codon early would give 39.
        EXPECT_EQ(found.hsps()[0]->identities, 40) << program << bases_behind;
      }
    }
  }
}

}  // namespace
}  // namespace quorl
