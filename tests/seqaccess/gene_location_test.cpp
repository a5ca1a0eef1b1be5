/*
 * Builds a 500-base record for each combination of molecule type, origin and organism, then runs
 * CorrectGeneFeatLocation on it. On an mRNA, a gene that covers only part of the sequence is
 * stretched to the whole and a warning is posted. The exception is a record that has both the
 * artificial origin and the organism "Synthetic Construct". Each round makes its own record and
 * its own collector, so no warning carries over.
 */
#include "seqaccess/records/gene_location.h"

#include <gtest/gtest.h>

#include "objects/descriptor.h"
#include "objects/organism.h"
#include "objmgr/entries.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

TEST(GeneLocation, ReachesOverAWholeMessenger) {
  constexpr char kWarning[] = "Incorrect gene location: [3..400] instead of [0..499]. Fixed.\n";
  struct {
    uint8_t biomolecule, origin;
    const char *organism, *warning;
  } const cases[] = {
      {BIOMOL_MRNA, ORIGIN_NATURAL, "Synthetic Construct", kWarning},
      {BIOMOL_MRNA, ORIGIN_ARTIFICIAL, "Homo sapiens", kWarning},
      {BIOMOL_MRNA, ORIGIN_ARTIFICIAL, "Synthetic Construct", ""},
      {BIOMOL_GENOMIC, ORIGIN_NATURAL, "Homo sapiens", ""},
  };
  for (const auto& one : cases) {
    const CollectedPosts posts;
    const AnnotatedRecord record(500);
    auto* info = MolInfoNew();
    info->biomol = one.biomolecule;
    SeqDescrAddPointer(&record.dna->descr, DESCR_MOLINFO, info);
    auto* source = BioSourceNew();
    source->origin = one.origin;
    source->org = OrgRefNew();
    source->org->taxname = Qel_StringSave(one.organism);
    SeqDescrAddPointer(&record.set()->descr, DESCR_SOURCE, source);
    const SeqFeat* short_gene = record.gene(on_dna(3, 400), "catA");
    const SeqFeat* whole_gene = record.gene(on_dna(0, 499), "catB");
    const SeqFeat* coding = record.coding(on_dna(3, 400));

    CorrectGeneFeatLocation(SeqMgrGetSeqEntryForData(record.dna));
    EXPECT_EQ(posts.lines(), one.warning);
    // An empty warning starts with the terminator, so its first character tells whether a change
    // is expected.
    const bool stretched = *one.warning;
    EXPECT_EQ(SeqLocStart(short_gene->location), stretched ? 0 : 3);
    EXPECT_EQ(SeqLocStop(short_gene->location), stretched ? 499 : 400);
    // These two stay as they were in each case: 0..499 is 500 bases, 3..400 is 398.
    EXPECT_EQ(SeqLocLen(whole_gene->location), 500);
    EXPECT_EQ(SeqLocLen(coding->location), 398);
  }
}

}  // namespace
}  // namespace quorl
