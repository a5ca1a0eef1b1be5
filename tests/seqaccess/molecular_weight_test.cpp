/*
 * Checks molecular weights of proteins and the fetching of residues as plain letters, by sequence,
 * accession, location or feature. Requests that can't be met give -1 for a weight and an empty
 * string for letters, so callers must test for these.
 */
#include "seqaccess/residues/molecular_weight.h"

#include <gtest/gtest.h>

#include "objects/features/feature.h"
#include "seqaccess/residues/fetched_letters.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(MolecularWeight, IsThatOfTheResiduesAndOneWater) {
  // With no residues only the water is left.
  EXPECT_NEAR(MolWtForStr(""), 18.0152, 1e-6);
  EXPECT_NEAR(MolWtForStr("a"), 89.09425, 1e-6);
  // Gaps and stops add nothing, while a letter without a definite weight spoils the whole result.
  EXPECT_EQ(MolWtForStr("M-K*"), MolWtForStr("MK"));
  for (const char* letters : {"MXK", "MJ", "O", "M K"}) EXPECT_EQ(MolWtForStr(letters), -1);

  const OwnedEntry protein = make_sequence("lcl|p", "MKV", false);
  EXPECT_EQ(MolWtForBsp(sequence_of(protein)), MolWtForStr("MKV"));
  const OwnedLocation part(interval("lcl|p", 1, 2));
  EXPECT_EQ(MolWtForLoc(part.get()), MolWtForStr("KV"));
  const OwnedEntry dna = make_sequence("lcl|d", "ACG");
  EXPECT_EQ(MolWtForBsp(sequence_of(dna)), -1);
}

TEST(FetchedLetters, AreOfTheKindThatIsAskedFor) {
  const OwnedEntry dna = make_sequence("emb|X12345.2|", "ACGT");
  const OwnedEntry protein = make_sequence("vq|AAA12345.1|", "MKV", false);
  EXPECT_EQ(GetDNAbyAccessionDotVersion("X12345.2"), "ACGT");
  // The accession exists but names a protein, so a request for DNA finds nothing.
  EXPECT_EQ(GetDNAbyAccessionDotVersion("AAA12345.1"), "");
  EXPECT_EQ(GetSequenceByIdOrAccnDotVer(sequence_of(protein)->id, nullptr, false), "MKV");
  EXPECT_EQ(GetDNAbyAccessionDotVersion(nullptr), "");
}

TEST(FetchedLetters, AreThoseUnderAFeature) {
  const OwnedEntry dna = make_sequence("lcl|d", "AACCGT");
  const Owned<SeqFeat, SeqFeatFree> feature(SeqFeatNew());
  EXPECT_EQ(GetSequenceByFeature(feature.get()), "");
  feature->location = interval("lcl|d", 1, 4, STRAND_MINUS);
  // Positions 1..4 hold ACCG, which reads CGGT on the other strand.
  EXPECT_EQ(GetSequenceByFeature(feature.get()), "CGGT");
}

// A small record can state any length.
TEST(FetchedLetters, AreNotMadeForALengthThatIsOnlyStated) {
  const OwnedEntry entry = make_sequence("lcl|v", "");
  Bioseq* sequence = sequence_of(entry);
  // A virtual sequence has no residues of its own, so each stated position reads as N.
  sequence->repr = REPR_VIRTUAL;
  sequence->length = 5;
  EXPECT_EQ(GetSequenceByBsp(sequence), "NNNNN");
  // The result is empty here, as filling it would take about two gigabytes.
  sequence->length = INT32_MAX;
  EXPECT_EQ(GetSequenceByBsp(sequence), "");
}

}  // namespace
}  // namespace quorl
