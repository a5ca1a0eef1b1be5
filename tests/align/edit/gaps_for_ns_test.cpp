/*
 * Checks that runs of N in a sequence become gaps, and that features and alignments on that
 * sequence keep pointing at the same letters. Sequences are built from plain text and converted in
 * place, then written as a short list of pieces. Since a gap of unknown length gets 100 positions
 * whatever the run had, everything behind it moves, and the expected numbers follow from those
 * differences.
 */
#include "align/edit/gaps_for_ns.h"

#include <gtest/gtest.h>

#include "align/edit/diagonals.h"
#include "align/segment_table.h"
#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/residue_data.h"
#include "seqaccess/residues/seq_stream.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// "ACGT 5 ACGT": the pieces, gaps by their length, with "?" when that is unknown.
std::string pieces_of(const Bioseq* sequence) {
  // The conversion makes a delta sequence, so any other form means that no run was taken.
  // Returning here also keeps the loop below from reading parts that are not there.
  if (sequence->repr != REPR_DELTA) return "not changed";
  std::string text;
  for (const DeltaSeq& piece : each(sequence_delta_parts(sequence))) {
    const auto* literal = record_of<SeqLit>(&piece);
    if (!text.empty()) text += ' ';
    // A literal with data is letters; without data it is a gap, and fuzz marks its length as
    // unknown.
    if (literal->seq_data) {
      text += "letters:" + std::to_string(literal->length);
    } else {
      text += (literal->fuzz ? "?" : "") + std::to_string(literal->length);
    }
  }
  return text;
}

TEST(RunsOfN, BecomeTheGapsThatTheyStandFor) {
  struct {
    int run;
    std::optional<GapRuns> runs;
    const char* pieces;
  } const cases[] = {
      {5, std::nullopt, "letters:4 5 letters:4"},
      {100, GapRuns{100, 5}, "letters:4 ?100 letters:4"},
      {5, GapRuns{100, 5}, "letters:4 5 letters:4"},
      {7, GapRuns{100, 5}, "not changed"},
      {30, GapRuns{-20, 0}, "letters:4 ?100 letters:4"},
      {130, GapRuns{-20, 0}, "letters:4 ?100 letters:4"},
      {19, GapRuns{-20, 0}, "not changed"},
      {19, GapRuns{-20, -10}, "letters:4 19 letters:4"},
      {21, GapRuns{-20, -10}, "letters:4 ?100 letters:4"},
      {25, GapRuns{-20, -30}, "letters:4 ?100 letters:4"},
      {31, GapRuns{-20, -30}, "letters:4 31 letters:4"},
  };
  // The first number of the pair picks gaps of unknown length, the second those of known length. A
  // positive number asks for that very length, a negative one for a least length, and 0 for none.
  // With -20 and -30, 25 is unknown but 31 is known: the higher limit wins. Without a pair, the
  // run becomes a gap of its own length.
  for (const auto& one : cases) {
    SCOPED_TRACE(one.run);
    const OwnedEntry entry = make_sequence("lcl|a", "ACGT" + std::string(one.run, 'N') + "ACGT");
    ConvertNsToGaps(sequence_of(entry), one.runs);
    EXPECT_EQ(pieces_of(sequence_of(entry)), one.pieces);
  }
}

TEST(RunsOfN, TakeFeaturesAndAlignmentsWithThem) {
  const std::string before =
      "ACGT" + std::string(30, 'N') + "CCCC" + std::string(120, 'N') + "GATTACA";
  const OwnedEntry entry = make_sequence("lcl|a", before);
  Bioseq* sequence = sequence_of(entry);
  SeqFeat* feature = SeqFeatNew();
  feature->data.choice = SEQFEAT_COMMENT;
  feature->location = interval("lcl|a", 158, 164);  // the last letters
  SeqAnnot* features = SeqAnnotNew();
  features->type = ANNOT_FTABLE;
  features->data = feature;
  SeqAnnot* aligned = SeqAnnotNew();
  aligned->type = ANNOT_ALIGN;
  aligned->data = make_dense({"a", "b"}, {0, 0}, {165});
  features->next = aligned;
  // Both annotations hang on the sequence, where the conversion finds them, and are freed with its
  // entry.
  sequence->annot = features;

  ConvertNsToGaps(sequence, GapRuns{-20, 0});
  EXPECT_EQ(pieces_of(sequence), "letters:4 ?100 letters:4 ?100 letters:7");
  EXPECT_EQ(sequence->length, 215);
  // The first gap grows by 70 and the second shrinks by 20, so 158 moves to 208.
  EXPECT_EQ(SeqLocStart(feature->location), 208);
  EXPECT_EQ(streamed_letters(feature->location, 0), "GATTACA");
  // The last letters of both sequences still stand together.
  const auto* dense = static_cast<const DenseSeg*>(static_cast<SeqAlign*>(aligned->data)->segs);
  // The last segment must end at the new length in the first row and at the old one in the second,
  // which was not converted.
  const int last = dense->numseg - 1;
  EXPECT_EQ(dense->starts[2 * last] + dense->lens[last], 215);
  EXPECT_EQ(dense->starts[2 * last + 1] + dense->lens[last], 165);
}

// A gap of 30 becomes one of 100, and one of 130, too.
TEST(RunsOfN, AreFollowedByAlignmentsOfEveryKind) {
  const OwnedEntry entry = make_sequence(
      "lcl|a", "ACGT" + std::string(30, 'N') + "GATTACA" + std::string(130, 'N') + "CC");
  const OwnedId ids(ids_of({"a", "b"}));
  SeqAnnot* annotation = sequence_of(entry)->annot = SeqAnnotNew();
  annotation->type = ANNOT_ALIGN;
  SeqAlign* set = set_of({make_dense({"a", "b"}, {0, 0}, {173})}).release();
  SeqAlign* diagonals =
      make_align(SEGS_DENDIAG, 2, DenseDiagCreate(ids.get(), {0, 200}, 173, {1, STRAND_MINUS}));
  SeqAlign* standard = make_standard({{interval("lcl|a", 0, 172), interval("lcl|b", 0, 172)}});
  annotation->data = set;
  // The three forms stand in one chain, so a single conversion has to go through all of them.
  set->next = diagonals;
  diagonals->next = standard;

  ConvertNsToGaps(sequence_of(entry), GapRuns{-20, 0});
  EXPECT_EQ(pieces_of(sequence_of(entry)), "letters:4 ?100 letters:7 ?100 letters:2");
  const SegmentTable member(
      *static_cast<const DenseSeg*>(static_cast<const SeqAlign*>(set->segs)->segs));
  EXPECT_EQ(member.range(0), (Span{0, 212}));
  EXPECT_EQ(member.range(1), (Span{0, 172}));
  std::vector<std::vector<int32_t>> left;
  for (const DenseDiag& one : each(static_cast<const DenseDiag*>(diagonals->segs))) {
    left.push_back({one.starts[0], one.starts[1], one.len});
  }
  // The new 70 positions come at the front of the first gap, 4 to 73, and have no partner. The
  // middle piece is 30 + 7 + 100 long. The last 30 positions of the second gap go, and with them
  // partners 231 to 202, so the closing two letters stand at 211.
  EXPECT_EQ(left, (std::vector<std::vector<int32_t>>{{0, 369, 4}, {74, 232, 137}, {211, 200, 2}}));
  const SeqLoc* row = static_cast<const StdSeg*>(standard->segs)->loc;
  EXPECT_EQ(SeqLocStart(row), 0);
  EXPECT_EQ(SeqLocStop(row), 212);
}

}  // namespace
}  // namespace quorl
