/*
 * Cuts a part out of a record by writing it as ASN.1 and reading it back, then looks at what came
 * along from the rest of the record. The level decides whether the result is the sequence alone or
 * a set around it. The tests care most that descriptors and the coding region from outside are
 * included, and that no feature appears twice.
 */
#include "seqaccess/features/entry_excerpt.h"

#include <gtest/gtest.h>

#include "objects/descriptor.h"
#include "runtime/asn/stream.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/submission.h"

namespace quorl {
namespace {

// Gives null if nothing was written. The output is closed before the store is opened for reading,
// so that all of it has arrived.
OwnedEntry excerpt(SeqEntry* record, const char* id, int16_t level) {
  ByteStore* text = Qel_BSNew(0);
  AsnIoBS* out = AsnIoBSOpen("w", text);
  const bool written = SeqEntryAsnOut(record, parse_id(id).get(), level, out->stream);
  AsnIoBSClose(out);
  OwnedEntry entry;
  if (written) {
    AsnIoBS* in = AsnIoBSOpen("r", text);
    entry.reset(SeqEntryAsnRead(in->stream, nullptr));
    AsnIoBSClose(in);
  }
  Qel_BSFree(text);
  return entry;
}

// The cast only satisfies each_feature(); nothing is changed.
int count(const SeqAnnot* annotations, uint8_t type) {
  int found = 0;
  each_feature(const_cast<SeqAnnot*>(annotations),
               [&](const SeqFeat& feature) { found += feature.data.choice == type; });
  return found;
}

TEST(EntryExcerpt, TakesAlongWhatAppliesFromOutside) {
  AnnotatedRecord record(300);
  Bioseq* protein = record.add_sequence("lcl|protein", 20, false);
  record.gene(on_dna(0, 99), "abc");
  record.coding(on_dna(0, 62), "lcl|protein");
  BioseqSet* set = record.set();
  SeqDescrAddPointer(&set->descr, DESCR_TITLE, Qel_StringSave("of the set"));
  SeqDescrAddPointer(&protein->descr, DESCR_TITLE, Qel_StringSave("own"));

  // A protein alone gets the title of the set ahead of its own, and the coding region that names
  // it as product, but not the gene at the same place.
  const OwnedEntry alone = excerpt(record.top(), "lcl|protein", EXCERPT_SEQUENCE);
  ASSERT_NE(alone, nullptr);
  ASSERT_EQ(alone->choice, ENTRY_SEQ);
  const Bioseq* written = sequence_of(alone);
  EXPECT_EQ(count(written->annot, SEQFEAT_CDREGION), 1) << "the coding region that made it";
  EXPECT_EQ(count(written->annot, SEQFEAT_GENE), 0);
  ASSERT_NE(written->descr, nullptr);
  EXPECT_STREQ(static_cast<char*>(written->descr->data.pointer_value), "of the set");
  ASSERT_NE(written->descr->next, nullptr);
  EXPECT_STREQ(static_cast<char*>(written->descr->next->data.pointer_value), "own");

  const OwnedEntry dna = excerpt(record.top(), "lcl|dna", EXCERPT_SEGMENTED_SET);
  ASSERT_NE(dna, nullptr);
  EXPECT_EQ(dna->choice, ENTRY_SEQ) << "there is no segmented set";
  EXPECT_EQ(count(sequence_of(dna)->annot, SEQFEAT_CDREGION), 1) << "its own, once";

  // The whole set has the gene and the coding region, 2 features in all.
  const OwnedEntry both = excerpt(record.top(), "lcl|dna", EXCERPT_PUB_SET);
  ASSERT_NE(both, nullptr);
  EXPECT_EQ(both->choice, ENTRY_SET);
  EXPECT_EQ(VisitFeaturesInSep(both.get(), nullptr, nullptr), 2);
  EXPECT_EQ(excerpt(record.top(), "lcl|unknown", EXCERPT_RECORD), nullptr);
}

TEST(EntryExcerpt, TakesTheMakerThatLiesNowhere) {
  AnnotatedRecord record(300);
  record.add_sequence("lcl|protein", 20, false);
  // The region lies on a sequence that isn't in the record, so it can be found only by its
  // product.
  record.coding(interval("lcl|elsewhere", 0, 62), "lcl|protein");
  const OwnedEntry alone = excerpt(record.top(), "lcl|protein", EXCERPT_SEQUENCE);
  ASSERT_NE(alone, nullptr);
  EXPECT_EQ(count(sequence_of(alone)->annot, SEQFEAT_CDREGION), 1);
  const OwnedEntry all = excerpt(record.top(), "lcl|protein", EXCERPT_RECORD);
  ASSERT_NE(all, nullptr);
  EXPECT_EQ(VisitFeaturesInSep(all.get(), nullptr, nullptr), 1) << "once";
}

TEST(EntryExcerpt, IsOfTheRightEntryOfASubmission) {
  AnnotatedRecord record(300);
  record.gene(on_dna(0, 99), "abc");
  SeqEntry* entry = record.release();
  // The wanted entry comes second, behind one that doesn't have the sequence.
  const OwnedSubmission submission =
      submission_of({make_sequence("lcl|other", "ACGT").release(), entry});
  const OwnedEntry all = excerpt(entry, "lcl|dna", EXCERPT_RECORD);
  ASSERT_NE(all, nullptr);
  EXPECT_EQ(VisitFeaturesInSep(all.get(), nullptr, nullptr), 1);
}

}  // namespace
}  // namespace quorl
