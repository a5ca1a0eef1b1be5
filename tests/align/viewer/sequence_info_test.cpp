/*
 * Checks the texts that describe a sequence to a viewer, and the reading of a short stretch by its
 * id.
 */
#include "align/viewer/sequence_info.h"

#include <gtest/gtest.h>

#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(SequenceInfo, TellsWhatKindOfSequenceItIs) {
  const OwnedEntry entry = make_sequence("vq|X00001.1|", "ACGTA");
  // Topology and strandedness are set on the record itself, before the description is read from
  // it.
  sequence_of(entry)->topology = TOPOLOGY_CIRCULAR;
  sequence_of(entry)->strand = STRANDEDNESS_DS;
  const BspInfo info = ZENTIK_ReadBspDataForViewer(sequence_of(entry));
  EXPECT_EQ(info.id_text, "X00001");
  EXPECT_STREQ(info.repr_text, "Raw");
  EXPECT_STREQ(info.mol_text, "DNA");
  EXPECT_STREQ(info.topology_text, "Circular");
  EXPECT_STREQ(info.strand_text, "Double");
  EXPECT_STREQ(info.data_type_text, "IUPACna");
  EXPECT_TRUE(info.is_nucleotide);
  EXPECT_EQ(info.length, 5);

  const OwnedEntry gaps = sequence_with_gap();  // has no residues of its own
  EXPECT_STREQ(ZENTIK_ReadBspDataForViewer(sequence_of(gaps)).data_type_text, "Unknown");
  // Positions 1 to 3 are CGT, which reads ACG on the minus strand. An id without a record gives an
  // empty string, not a failure.
  EXPECT_EQ(ZENTIK_Read_Sequence(sequence_of(entry)->id, 1, 3, STRAND_MINUS), "ACG");
  EXPECT_EQ(ZENTIK_Read_Sequence(parse_id("lcl|missing").get(), 1, 3), "");
}

}  // namespace
}  // namespace quorl
