// Records that contradict themselves, as files with a flipped bit hold them.
#include <gtest/gtest.h>

#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/titles/title.h"
#include "tests/printed.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(DamagedRecords, MayBeBuiltOfSomethingElseThanTheySay) {
  ErrSetMessageLevel(SEV_MAX);
  const char* extensions[] = {
      "seg { whole local str \"x\" }", "ref feat local str \"x\"",
      "map { { data gene { locus \"x\" } , location whole local str \"x\" } }",
      "delta { literal { length 8 , seq-data iupacna \"ACGTACGT\" } }"};
  for (const char* repr : {"raw", "seg", "ref", "map", "delta", "other"}) {
    for (const char* extension : extensions) {
      SCOPED_TRACE(std::string(repr) + " with " + extension);
      const std::string text =
          std::string("Seq-entry ::= seq { id { local str \"y\" } , inst { repr ") + repr +
          " , mol dna , length 8 , ext " + extension + " } }";
      AsnIoMem* memory = AsnIoMemOpen("r", text.data(), text.size());
      const OwnedEntry entry(SeqEntryAsnRead(memory->stream, nullptr));
      AsnIoMemClose(memory);
      ASSERT_TRUE(entry);
      SeqMgrLinkSeqEntry(entry.get(), 0, nullptr);
      Bioseq* sequence = sequence_of(entry);

      int items = 0;
      GatherObjectsInEntity(
          ObjMgrGetEntityIDForChoice(entry.get()), 0, nullptr,
          [](const VisitedItem* item) { return ++*static_cast<int*>(item->user_data) > 0; }, &items,
          nullptr);
      EXPECT_GT(items, 0);
      EXPECT_GE(BioseqGetSegLens(sequence, nullptr), 0);
      BioseqPack(sequence);
      SpreadGapsInDeltaSeq(sequence);
      EXPECT_NE(definition_line(sequence, {}), "");
      const OwnedLocation elsewhere(interval("lcl|z", 3, 5));
      EXPECT_EQ(GetOffsetInBioseq(elsewhere.get(), sequence, OFFSET_LEFT_END), -1);
      const std::string fasta = printed(
          [&](std::FILE* file) { SeqEntrysToFasta(entry.get(), file, true, FASTA_EXPANDED); });
      const bool is_whole =
          std::string(repr) == "delta" && std::string(extension).starts_with(repr);
      EXPECT_EQ(fasta.find("ACGTACGT") != fasta.npos, is_whole) << fasta;
    }
  }
}

}  // namespace
}  // namespace quorl
