// Two stretches of sequences, on whatever strand.
#include "legacy_engine/front/two_sequences.h"

#include <gtest/gtest.h>

#include <string>

#include "legacy_engine/core/options.h"
#include "runtime/text/text.h"
#include "tests/legacy_engine/alignment_text.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Each alignment that is found becomes text, joined in the order of the list, so an empty string
// means that the search found nothing. A frame shift cost of 0 also turns frame shift alignment
// off, and another value turns it on.
std::string alignments(const SeqLoc* first, const SeqLoc* second, const char* program, bool gapped,
                       int32_t frame_shift_cost = 0) {
  const OwnedOptions options(QUORLOptionNew(program, gapped));
  options->frame_shift_alignment = frame_shift_cost != 0;
  options->frame_shift_cost = frame_shift_cost;
  options->filter_spec = Qel_StringSave("F");
  // Random letters can match by chance. This strict limit keeps such hits out, which the
  // comparisons with an empty text depend on.
  options->expect_value = 1e-20;
  const Owned<SeqAlign, SeqAlignSetFree> aligns(
      QuorlTwoSequencesByLoc(first, second, program, options.get()));
  std::string text;
  for (const SeqAlign& align : each(aligns.get())) text += testing::text_of(&align);
  return text;
}

TEST(TwoStretches, AreNucleotidesOfTheStrandsThatTheyName) {
  testing::RandomSequences random;
  const std::string shared = random.dna(100);
  // The shared letters are 30 to 129 here, and 0 to 99 in the other two sequences, where the last
  // one has them as their reverse complement.
  const OwnedEntry first = make_sequence("lcl|first", random.dna(30) + shared);
  const OwnedEntry same = make_sequence("lcl|same", shared + random.dna(40));
  const OwnedEntry turned =
      make_sequence("lcl|turned", testing::reverse_complement(shared) + random.dna(50));
  // An unknown strand is the plus strand.
  for (const uint8_t a : {STRAND_UNKNOWN, STRAND_PLUS, STRAND_MINUS, STRAND_BOTH}) {
    for (const uint8_t b : {STRAND_UNKNOWN, STRAND_PLUS, STRAND_MINUS, STRAND_BOTH}) {
      SCOPED_TRACE(std::to_string(a) + " " + std::to_string(b));
      const OwnedLocation here(interval("lcl|first", 30, 129, a));
      const bool both = a == STRAND_BOTH || b == STRAND_BOTH;
      // Unknown counts as plus, so the strands differ when exactly one side is minus. With plus
      // and minus the same letters are not found and the turned ones are. With both strands on
      // either side, the two searches both find something.
      const bool alike = (a == STRAND_MINUS) == (b == STRAND_MINUS);
      const OwnedLocation there(interval("lcl|same", 0, 99, b));
      EXPECT_EQ(alignments(here.get(), there.get(), "quorln", true) != "", both || alike);
      const OwnedLocation opposite(interval("lcl|turned", 0, 99, b));
      EXPECT_EQ(alignments(here.get(), opposite.get(), "quorln", true) != "", both || !alike);
    }
  }
}

TEST(TwoStretches, HaveTheFramesOfBothStrandsWhenTheyAreTranslated) {
  testing::RandomSequences random;
  const std::string protein = random.protein(80);
  const OwnedEntry query = make_sequence("lcl|protein", protein, false);
  const OwnedEntry relative = make_sequence("lcl|relative", testing::coding_dna(protein));
  // 80 residues take 240 bases, so the coding part runs from 70 to 70 + 240 - 1 = 309.
  const OwnedEntry genome =
      make_sequence("lcl|genome", random.dna(70) + testing::coding_dna(protein) + random.dna(20));
  // The strand of the subject does not narrow a translated search: the expected alignment is on
  // the plus strand in both rounds.
  for (const uint8_t strand : {STRAND_PLUS, STRAND_MINUS}) {
    const OwnedLocation place(interval("lcl|genome", 70, 309, strand));
    const OwnedLocation residues(interval("lcl|protein", 0, 79));
    EXPECT_EQ(alignments(residues.get(), place.get(), "tquorln", true),
              "protein:0-79 genome:70-309+\n");
    const OwnedLocation bases(interval("lcl|relative", 0, 239, STRAND_BOTH));
    // Position 0 means that the text begins with this alignment. Others may follow it, so the
    // whole text is not compared.
    EXPECT_EQ(alignments(bases.get(), place.get(), "tquorlx", false)
                  .find("relative:0-239+ genome:70-309+\n"),
              0u);
  }
}

TEST(TwoStretches, ChangeTheirFrameOnlyInGappedAlignmentsOfATranslatedQuery) {
  testing::RandomSequences random;
  const std::string protein = random.protein(120);
  std::string gene = testing::coding_dna(protein);
  // One more base after 60 codons moves residues 60 to 119 into the next frame. The gene then has
  // 361 bases, hence the interval up to 360.
  gene.insert(180, "A");
  const OwnedEntry bases = make_sequence("lcl|gene", gene);
  const OwnedEntry residues = make_sequence("lcl|protein", protein, false);
  const OwnedLocation nucleotides(interval("lcl|gene", 0, 360, STRAND_BOTH));
  const OwnedLocation letters(interval("lcl|protein", 0, 119));
  constexpr int32_t kCost = 10;
  EXPECT_NE(alignments(nucleotides.get(), letters.get(), "quorlx", true, kCost),
            alignments(nucleotides.get(), letters.get(), "quorlx", true));
  EXPECT_EQ(alignments(nucleotides.get(), letters.get(), "quorlx", false, kCost),
            alignments(nucleotides.get(), letters.get(), "quorlx", false));
  // Now the protein is the query, so the cost has to leave the output alone, with gaps and
  // without.
  for (const bool gapped : {false, true}) {
    EXPECT_EQ(alignments(letters.get(), nucleotides.get(), "tquorln", gapped, kCost),
              alignments(letters.get(), nucleotides.get(), "tquorln", gapped));
  }
}

}  // namespace
}  // namespace quorl
