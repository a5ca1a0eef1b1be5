#include "seqaccess/residues/molecular_weight.h"

#include <gtest/gtest.h>

#include "seqaccess/residues/fetched_letters.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(MolecularWeight, IsThatOfTheResiduesAndOneWater) {
  EXPECT_NEAR(MolWtForStr(""), 18.0152, 1e-6);
  EXPECT_NEAR(MolWtForStr("a"), 89.09425, 1e-6);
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
  EXPECT_EQ(GetDNAbyAccessionDotVersion("AAA12345.1"), "");
  EXPECT_EQ(GetSequenceByIdOrAccnDotVer(sequence_of(protein)->id, nullptr, false), "MKV");
  EXPECT_EQ(GetDNAbyAccessionDotVersion(nullptr), "");
}

}  // namespace
}  // namespace quorl
