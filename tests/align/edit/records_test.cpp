/*
 * Checks alignments as parts of records: hiding and sorting them in lists, cutting them by
 * columns, finding and replacing them in entries and submissions, and handing merged ones to the
 * object manager. The tests build small records in memory, call one function and compare starts,
 * segment lengths or columns. Much of it concerns ownership: whether a call changes its input,
 * gives back a new object or puts an alignment into an annotation decides what has to be freed
 * here.
 */
#include <gtest/gtest.h>

#include "align/alignment_access.h"
#include "align/blocks/conversion.h"
#include "align/boolean_segments.h"
#include "align/edit/cut_and_join.h"
#include "align/edit/diagonals.h"
#include "align/edit/entry_aligns.h"
#include "align/edit/insert_delete.h"
#include "align/edit/multiple.h"
#include "objects/annotation.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "seqaccess/records/align_scores.h"
#include "tests/align/random_alignments.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/submission.h"

namespace quorl {
namespace {

using OwnedAnnot = Owned<SeqAnnot, SeqAnnotFree>;

// Gives one start for each alignment in the chain, while the next function gives one length for
// each segment of a single alignment.
std::vector<int32_t> starts_of(const SeqAlign* aligns, int16_t row) {
  std::vector<int32_t> starts;
  for (const SeqAlign& align : each(aligns)) starts.push_back(SeqAlignStart(&align, row));
  return starts;
}
std::vector<int32_t> lengths_of(const SeqAlign* align) {
  const auto* dense = static_cast<const DenseSeg*>(align->segs);
  return {dense->lens, dense->lens + dense->numseg};
}

TEST(HiddenAlignments, ComeBack) {
  const OwnedAlign aligns =
      list_of({make_dense({"a", "b"}, {0, 0}, {4}), make_dense({"b", "a"}, {0, 0}, {4}),
               make_dense({"a", "b", "c"}, {0, 0, 0}, {4})});
  const OwnedId b = parse_id("lcl|b");
  // A pair with b in its second row is hidden by its type. With three rows, just the row of b is
  // taken out, so that alignment goes on with two.
  EXPECT_TRUE(SeqAlignIDCache(aligns.get(), b.get()));
  EXPECT_EQ(aligns->type, ALIGN_NOT_SET);
  EXPECT_EQ(aligns->next->type, ALIGN_PARTIAL);  // it has the sequence in its first row
  EXPECT_EQ(aligns->next->next->dim, 2);
  // No alignment has this identifier, so the call reports that it found nothing.
  EXPECT_FALSE(SeqAlignIDCache(aligns.get(), parse_id("lcl|x").get()));
  SeqAlignIDUncache(aligns.get(), b.get());
  EXPECT_EQ(aligns->type, ALIGN_PARTIAL);
  SeqAlignIDCache(aligns.get(), b.get());
  EXPECT_EQ(SeqAlignIDUncacheAll(aligns.get())->type, ALIGN_PARTIAL);
}

// Files can tell another number of rows for the alignment than for its segments.
TEST(HiddenAlignments, AreNeverFreed) {
  const OwnedAlign align(make_dense({"a", "b"}, {0, 0}, {4}));
  align->dim = 3;
  // The segments have two rows, and their count decides: the alignment is hidden like any pair,
  // although its own number would call for taking out a row.
  EXPECT_TRUE(SeqAlignIDCache(align.get(), parse_id("lcl|b").get()));
  EXPECT_EQ(align->type, ALIGN_NOT_SET);
}

TEST(SortedAlignments, HaveEachPartnerOnce) {
  // These records have to exist during the sort: the partner called "unknown" has none, and its
  // alignment is left out.
  const OwnedEntry sequences[] = {make_sequence("lcl|b", "ACGT"), make_sequence("lcl|c", "ACGT")};
  OwnedAlign aligns =
      list_of({make_dense({"a", "b"}, {30, 0}, {4}), make_dense({"a", "unknown"}, {20, 0}, {4}),
               make_dense({"a", "b"}, {10, 0}, {4}), make_dense({"a", "c"}, {40, 0}, {4})});
  // The list is given up before the call and the result is owned after it, so nothing is freed
  // twice.
  SeqAlign* list = aligns.release();
  aligns.reset(SortSeqAlign(&list));
  // Ordered by their start in the first row. Of the two alignments with b, the one at 10 stays and
  // the one at 30 goes.
  EXPECT_EQ(starts_of(aligns.get(), 0), (std::vector<int32_t>{10, 40}));
}

TEST(CompactAlignments, ChangeTheOrderOfTheirRows) {
  const OwnedAlign dense(make_dense({"a", "b", "c"}, {0, 10, -1, 5, -1, 7}, {5, 2}));
  SeqAlign* compact = SeqAlignDenseSegToBoolSeg(dense.get());
  SeqAlign* sorted = SortSeqAlignFromList(compact, {2, 3, 1});
  ASSERT_NE(sorted, nullptr);
  const OwnedAlign back(SeqAlignBoolSegToDenseSeg(sorted));
  // The numbers tell where each old row goes, counted from 1: a to the second place, b to the
  // third and c to the first. The first column therefore has c's gap, then a at 0 and b at 10.
  EXPECT_EQ(columns_of(back.get())[0], (std::vector<Residue>{kGap, 0, 20}));
  // Two rows cannot take the same place, so this is no order and nothing is made.
  EXPECT_EQ(SortSeqAlignFromList(compact, {1, 1, 2}), nullptr);
  CompSeqAlignFree(sorted);
  CompSeqAlignFree(compact);
}

TEST(Locations, BecomeRowsThatBeginTogether) {
  ListBuilder<ValNodeFree> nodes;
  const OwnedLocation locations[] = {OwnedLocation(interval("lcl|a", 10, 14)),
                                     OwnedLocation(interval("lcl|b", 20, 27, STRAND_MINUS)),
                                     OwnedLocation(interval("lcl|c", 0, 7))};
  // The nodes just point at the locations, which keep their owners.
  for (const OwnedLocation& location : locations) nodes.add(0, location.get());
  const OwnedAlign align(SeqLocToFastaSeqAlign(nodes.head()));
  // The shortest row has five residues and the others eight, so a second segment of three has a
  // gap in the first row.
  EXPECT_EQ(lengths_of(align.get()), (std::vector<int32_t>{5, 3}));
  const Columns columns = columns_of(align.get());
  EXPECT_EQ(columns.front(), (std::vector<Residue>{20, 2 * 27 + 1, 0}));
  EXPECT_EQ(columns.back(), (std::vector<Residue>{kGap, 2 * 20 + 1, 14}));
  EXPECT_TRUE(is_fasta_seqalign(align.get()));
}

TEST(Records, NeverHaveMoreRowsThanTheyCanCount) {
  const OwnedLocation row(interval("lcl|a", 0, 3));
  for (const bool fits : {true, false}) {
    // Tries the largest allowed number of rows and then one more, with each of the three ways to
    // build an alignment.
    const size_t rows = kMostRecordRows + !fits;
    ListBuilder<ValNodeFree> nodes;
    ListBuilder<SeqIdSetFree> ids;
    for (size_t i = 0; i < rows; ++i) {
      nodes.add(0, row.get());
      ids.append(local_id_make("a"));
    }
    const OwnedAlign align(SeqLocToFastaSeqAlign(nodes.head()));
    EXPECT_EQ(align != nullptr, fits);
    const Owned<SeqAnnot, SeqAnnotFree> texts(
        LocalAlignToSeqAnnotDimn(std::vector<std::string>(rows, "A"), ids.head(), {}, {}, true));
    EXPECT_EQ(texts != nullptr, fits);
    const OwnedAlign blocks(
        DeBlockify({AlignBlock{.stop = 0, .segments = std::vector<BlockSegment>(rows)}}));
    EXPECT_EQ(blocks != nullptr, fits);
  }
}

TEST(ColumnRanges, AreTakenOutOfLists) {
  const OwnedAlign aligns =
      list_of({make_dense({"a", "b"}, {0, 0}, {10}), make_dense({"a", "b"}, {50, 50}, {20})});
  // Both ends fall into the first alignment: columns 0 to 2 and 6 to 9 stay, and the second is not
  // touched.
  const OwnedAlign within(DeleteRegion({3, 5}, aligns.get()));
  EXPECT_EQ(starts_of(within.get(), 0), (std::vector<int32_t>{0, 6, 50}));
  const OwnedAlign across(DeleteRegion({3, 14}, aligns.get()));
  // The first alignment has just ten columns, so column 14 is looked for in the second and counted
  // from that one's own beginning: 50 + 15 gives 65.
  EXPECT_EQ(starts_of(across.get(), 0), (std::vector<int32_t>{0, 65}));
  // Neither alignment has a column 40, so the range has no end.
  EXPECT_EQ(DeleteRegion({3, 40}, aligns.get()), nullptr);
}

TEST(Ends, AreCutAndAdded) {
  const OwnedAlign align(make_dense({"a", "b"}, {-1, 0, 0, 5, 9, -1, -1, 14}, {5, 9, 3, 2}));
  SeqAlignMapOnFirstSeq(align.get());
  // The columns at either end in which the first row has a gap are gone; its own three unpaired
  // residues stay.
  EXPECT_EQ(lengths_of(align.get()), (std::vector<int32_t>{9, 3}));
  SeqAlignTrunc(align.get(), 2, 10);
  // Columns 2 to 10 stay: seven of the nine in the first segment and two of the three behind it.
  // The second row now begins at 5 + 2.
  EXPECT_EQ(lengths_of(align.get()), (std::vector<int32_t>{7, 2}));
  EXPECT_EQ(starts_of(align.get(), 1), std::vector<int32_t>{7});
  SeqAlignAddSeg(align.get(), 20, 30, 4);
  // The new segment starts at 20 and 30 with length 4, so its last column is 23 and 33.
  EXPECT_EQ(columns_of(align.get()).back(), (std::vector<Residue>{46, 66}));
}

TEST(AlignmentsOfEntries, AreFoundAndReplaced) {
  AnnotatedRecord record(30);
  record.add_sequence("lcl|protein", 9, false);
  SeqAnnot* annotation = record.set()->annot = SeqAnnotForSeqAlign(
      list_of({make_dense({"x", "y"}, {0, 0}, {4}), make_dense({"dna", "y"}, {0, 0}, {4})})
          .release());
  const AlignmentInEntry any = FindSeqAlignInSeqEntry(record.top());
  EXPECT_EQ(any.align, annotation->data);
  EXPECT_EQ(any.annotation, annotation);
  const SeqEntry* dna = record.set()->seq_set;
  // The annotation hangs on the set around the sequence, and its first alignment does not have
  // this sequence, so the second is the one to find.
  EXPECT_EQ(FindSeqAlignInSeqEntry(dna).align, any.align->next);
  EXPECT_EQ(FindSeqAlignInSeqEntry(dna->next).align, nullptr);

  // The annotation takes over this alignment, which is why it has no owner here.
  SeqAlign* other = make_dense({"dna", "z"}, {7, 0}, {4});
  EXPECT_TRUE(ReplaceSeqAlignInSeqEntry(record.entity(), 1, other));
  EXPECT_EQ(annotation->data, other);
}

TEST(AlignmentsOfEntries, LieInTheirOwnEntryOfASubmission) {
  SeqEntry* entries[] = {make_sequence("lcl|a", "ACGT").release(),
                         make_sequence("lcl|b", "ACGT").release()};
  SeqAlign* aligns[] = {make_dense({"a", "b"}, {0, 0}, {4}), make_dense({"b", "a"}, {0, 0}, {4})};
  for (int i = 0; i < 2; ++i) {
    record_of<Bioseq>(entries[i])->annot = SeqAnnotForSeqAlign(aligns[i]);
  }
  const OwnedSubmission submission = submission_of({entries[0], entries[1]});
  EXPECT_EQ(FindSeqAlignInSeqEntry(entries[0]).align, aligns[0]);
  // The alignment in the other entry has this sequence too, but a search from an entry keeps to
  // what lies in it. The search by sequence below finds both.
  EXPECT_EQ(FindSeqAlignInSeqEntry(entries[1]).align, aligns[1]);
  EXPECT_EQ(FindAlignSeqAnnotsForBioseq(record_of<Bioseq>(entries[1])).size(), 2u);

  const uint16_t entity = ObjMgrGetEntityIDForPointer(submission.get());
  SeqAlign* other = make_dense({"b", "z"}, {0, 0}, {4});
  // Alignments are numbered through the whole submission, so 2 is the one in the second entry.
  EXPECT_TRUE(ReplaceSeqAlignInSeqEntry(entity, 2, other));
  EXPECT_EQ(FindSeqAlignInSeqEntry(entries[0]).align, aligns[0]);
  EXPECT_EQ(FindSeqAlignInSeqEntry(entries[1]).align, other);
}

TEST(Procedures, MergePairsIntoARecordOfTheirOwn) {
  const OwnedEntry sequences[] = {make_sequence("lcl|a", std::string(30, 'A')),
                                  make_sequence("lcl|b", "ACGTA"), make_sequence("lcl|c", "ACGTA")};
  const OwnedAlign pairs =
      list_of({make_dense({"a", "c"}, {20, 0}, {5}), make_dense({"a", "b"}, {10, 0}, {5})});
  const ObjMgrProc procedure{};
  ObjMgrProcControl control{};
  control.proc = &procedure;
  control.input_data = pairs.get();
  EXPECT_EQ(MultSeqAlignFromPairSeqAlign(&control), OMRET_ERROR);  // of no type
  control.input_itemtype = OBJ_SEQALIGN;
  ASSERT_EQ(MultSeqAlignFromPairSeqAlign(&control), OMRET_DONE);
  EXPECT_EQ(starts_of(pairs.get(), 0), (std::vector<int32_t>{20, 10}));  // as they were
  auto* annotation = static_cast<SeqAnnot*>(control.output_data);
  ASSERT_NE(annotation, nullptr);
  EXPECT_EQ(ObjMgrGetEntityIDForPointer(annotation), control.output_entityID);
  const auto* merged = static_cast<const SeqAlign*>(annotation->data);
  EXPECT_EQ(merged->dim, 3);
  // The master is there from its first base, so up to here a column has the number of its base.
  // The pairs are taken by their start on the master, which puts b before c although c came first.
  EXPECT_EQ(columns_of(merged)[10], (std::vector<Residue>{20, 0, kGap}));
  EXPECT_EQ(columns_of(merged)[20], (std::vector<Residue>{40, kGap, 0}));
  // The output belongs to the caller, so each result is freed before the next call overwrites the
  // pointer.
  SeqAnnotFree(annotation);

  const OwnedAlign single(make_dense({"a", "b"}, {10, 0}, {5}));
  control.input_data = single.get();
  ASSERT_EQ(MultSeqAlignFromPairSeqAlign(&control), OMRET_DONE);
  annotation = static_cast<SeqAnnot*>(control.output_data);
  // A single alignment has nothing to merge, but the output must still be a copy, or freeing it
  // would take the input along.
  EXPECT_NE(annotation->data, single.get());
  EXPECT_EQ(columns_of(static_cast<const SeqAlign*>(annotation->data)), columns_of(single.get()));
  SeqAnnotFree(annotation);
}

TEST(Annotations, AreMergedAndMappedToBases) {
  const OwnedAnnot first(SeqAnnotForSeqAlign(make_dense({"a", "b"}, {0, 0}, {4})));
  const OwnedAnnot second(SeqAnnotForSeqAlign(make_dense({"a", "b"}, {4, 4}, {3})));
  EXPECT_EQ(SeqAnnotMerge(first.get(), nullptr, true), first.get());
  EXPECT_EQ(SeqAnnotMerge(first.get(), second.get(), true), first.get());
  const auto* merged = static_cast<const SeqAlign*>(first->data);
  // The second begins at 4 in both rows, right where the first ends, so the two become one
  // segment.
  EXPECT_EQ(lengths_of(merged), (std::vector<int32_t>{7}));

  const OwnedId ids(ids_of({"x", "y"}));
  SeqAnnot* annotations = first.get();
  EXPECT_EQ(aaSeqAnnot_to_dnaSeqAnnotFunc(&annotations, merged, ids.get(), {2, 1}), first.get());
  // The mapped alignment comes in a new annotation behind the first, and the one it was made from
  // keeps its seven residues.
  ASSERT_NE(first->next, nullptr);
  const auto* mapped = static_cast<const SeqAlign*>(first->next->data);
  // Frame 2 moves the first row to base 1, written as 2.
  EXPECT_EQ(columns_of(mapped)[0], (std::vector<Residue>{2, 0}));
  EXPECT_EQ(lengths_of(mapped), (std::vector<int32_t>{21}));
  EXPECT_EQ(lengths_of(merged), (std::vector<int32_t>{7}));
  // Takes the pointer out of the chain before freeing it, so the owner of the first annotation is
  // not left with a link to freed memory.
  SeqAnnotFree(std::exchange(first->next, nullptr));
}

}  // namespace
}  // namespace quorl
