/*
 * Checks two helpers for FASTA text: one guesses whether the text is nucleotides, the other makes
 * a title line from a sequence's identifiers and description.
 */
#include "legacy_engine/results/fasta_text.h"

#include <gtest/gtest.h>

#include "objects/descriptor.h"
#include "objects/sequence.h"
#include "runtime/lists/value_node.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(FastaTexts, AreNucleotidesByTheirFirstSequence) {
  EXPECT_TRUE(FastaCheckDna(">MKVLW protein?\nACGTACGTTGCA\n>next\nMKVLWWERTY\n"));
  EXPECT_TRUE(FastaCheckDna("ACGTACGTTGCA"));
  // Letters in the title line don't count, and neither does the second sequence.
  EXPECT_FALSE(FastaCheckDna(">ACGT\nMKVLWWERTYIPLK\n>next\nACGTACGTACGTACGTACGT\n"));
  // Only the beginning decides: nine tenths of these letters are W, but the first hundred are all
  // A.
  EXPECT_TRUE(FastaCheckDna(std::string(100, 'A') + std::string(900, 'W')));
}

TEST(FastaTitles, FollowTheIdentifiers) {
  const auto title_of = [](const char* ids, const std::string& title) {
    const OwnedEntry entry = make_sequence(ids, "ACGT");
    Bioseq* sequence = sequence_of(entry);
    ValNodeCopyStr(&sequence->descr, DESCR_TITLE, title.c_str());
    return getFastaStyleTitle(sequence);
  };
  EXPECT_EQ(title_of("kx|12|vq|P1.1|", " a protein"), "kx|12|vq|P1.1| a protein");
  // A local identifier is left out of the title, while others stand in front of it.
  EXPECT_EQ(title_of("lcl|mine", "a protein"), "a protein");
  // The whole line is cut to 255 characters, identifier included.
  EXPECT_EQ(title_of("kx|12", std::string(400, 'x')).size(), 255u);
  EXPECT_EQ(getFastaStyleTitle(nullptr), "");
}

}  // namespace
}  // namespace quorl
