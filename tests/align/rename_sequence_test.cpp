/*
 * Checks that a new identifier reaches the places that name a sequence: its own identifier list,
 * the locations of features, the parts of sequences built from it, and the rows of alignments.
 * Each test builds a small record, submission or alignment, renames something in it and reads the
 * names back as text through names_of and name_of. What names another sequence has to stay as it
 * was, so the tests place such neighbours beside the renamed one.
 */
#include "align/rename_sequence.h"

#include <gtest/gtest.h>

#include "objects/graph.h"
#include "seqaccess/residues/seq_stream.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/submission.h"

namespace quorl {
namespace {

std::string names_of(const SeqId* ids) {
  std::string text;
  // A space follows the last identifier too, so the expected texts end with one.
  for (const SeqId& id : each(ids)) text += single_id_text(id, SEQID_TEXT_FASTA_SHORT) + " ";
  return text;
}
std::string name_of(const SeqLoc* location) { return names_of(SeqLocId(location)); }

TEST(RenamedSequences, KeepTheirOtherIdentifiers) {
  const OwnedEntry entry = make_sequence("kx|5|lcl|old", "ACGTACGTAC");
  Bioseq* sequence = sequence_of(entry);
  auto* data = CdRegionNew();
  data->code_break = CodeBreakNew();
  data->code_break->loc = interval("lcl|old", 3, 5);
  SeqFeat* coding =
      AnnotatedRecord::add(sequence, SEQFEAT_CDREGION, data, interval("lcl|old", 0, 8));
  coding->product = interval("lcl|protein", 0, 2);
  SeqFeat* elsewhere =
      AnnotatedRecord::add(sequence, SEQFEAT_COMMENT, nullptr, interval("lcl|other", 0, 8));
  // Only identifiers equal to the old one are exchanged. The sequence keeps kx|5, and the product
  // and the feature on lcl|other keep their names, although they belong to the same record.
  ReplaceSeqIdWithSeqId(parse_id("lcl|old").get(), parse_id("lcl|new").get(), entry.get());
  EXPECT_EQ(names_of(sequence->id), "kx|5 lcl|new ");
  EXPECT_EQ(name_of(coding->location), "lcl|new ");
  EXPECT_EQ(name_of(data->code_break->loc), "lcl|new ");
  EXPECT_EQ(name_of(coding->product), "lcl|protein ");
  EXPECT_EQ(name_of(elsewhere->location), "lcl|other ");
  // The lookup has to follow the new name and forget the old one, or later searches by identifier
  // would miss the sequence.
  EXPECT_EQ(BioseqFind(parse_id("lcl|new").get()), sequence);
  EXPECT_EQ(BioseqFind(parse_id("lcl|old").get()), nullptr);

  // This way replaces the whole identifier list, so kx|5 goes as well, and the features on the
  // sequence follow.
  BioseqReplaceID(sequence, parse_id("lcl|only").get());
  EXPECT_EQ(names_of(sequence->id), "lcl|only ");
  EXPECT_EQ(name_of(coding->location), "lcl|only ");
  // No old identifier is given here: locations in the annotation are renamed whatever they named,
  // so even the feature on lcl|other changes.
  SeqAnnotReplaceID(sequence->annot, parse_id("lcl|all").get());
  EXPECT_EQ(name_of(elsewhere->location), "lcl|all ");
}

TEST(RenamedSequences, StayPartOfOthers) {
  using Rename = void (*)(SeqEntry*);
  const Rename ways[] = {
      [](SeqEntry*) {
        BioseqReplaceID(BioseqFind(parse_id("lcl|dna").get()), parse_id("lcl|new").get());
      },
      [](SeqEntry* entry) {
        ReplaceSeqIdWithSeqId(parse_id("lcl|dna").get(), parse_id("lcl|new").get(), entry);
      },
  };
  // Each way gets a fresh record, because renaming changes it and the second way needs lcl|dna to
  // be there again.
  for (const Rename rename : ways) {
    AnnotatedRecord record(10);
    Bioseq* other = record.add_sequence("lcl|other", 10, true);
    const SeqFeat* gene = record.gene(joined(on_dna(3, 9), interval("lcl|other", 0, 2)), "x");
    Bioseq* segmented = record.add_sequence("lcl|segmented", 0, true);
    // Neither this sequence nor the scaffold has letters of its own. Both are added with length 0,
    // then get a location on the DNA as their content and its length of 10.
    segmented->repr = REPR_SEG;
    segmented->seq_ext_type = SEQEXT_SEG;
    segmented->seq_ext = on_dna(0, 9);
    segmented->length = 10;
    Bioseq* scaffold = record.add_sequence("lcl|scaffold", 0, true);
    scaffold->repr = REPR_DELTA;
    scaffold->seq_ext_type = SEQEXT_DELTA;
    scaffold->seq_ext = ValNodeAddPointer(nullptr, DELTA_LOC, on_dna(0, 9));
    scaffold->length = 10;

    rename(record.top());
    // The letters can only be read if the location inside was renamed along with the DNA; a
    // location that still said lcl|dna would lead nowhere.
    EXPECT_EQ(streamed_letters(segmented, 0), "AAAAAAAAAA");
    EXPECT_EQ(streamed_letters(scaffold, 0), "AAAAAAAAAA");
    std::string names;
    for (const SeqLoc& part : parts_of(gene->location)) names += name_of(&part);
    // Of the two parts of the gene's location, only the one on the DNA changes.
    EXPECT_EQ(names, "lcl|new lcl|other ");
    EXPECT_EQ(names_of(other->id), "lcl|other ");
  }
}

TEST(RenamedSequences, LeaveTheOthersOfTheirRecord) {
  AnnotatedRecord record(30);
  Bioseq* second = record.add_sequence("lcl|second", 20, true);
  Bioseq* protein = record.add_sequence("lcl|protein", 9, false);
  const SeqFeat* gene = record.gene(on_dna(3, 9), "x");
  SeqEntryReplaceSeqID(record.top(), parse_id("lcl|dna").get());
  // The caller doesn't choose the new identifier, so the test only asks that it differs from the
  // old one and that the gene uses the same.
  EXPECT_NE(names_of(record.dna->id), "lcl|dna ");
  EXPECT_EQ(name_of(gene->location), names_of(record.dna->id));
  EXPECT_EQ(names_of(second->id), "lcl|second ");
  EXPECT_EQ(names_of(protein->id), "lcl|protein ");
}

TEST(RenamedSequences, KeepTheirFeaturesInLaterEntriesOfASubmission) {
  SeqEntry* entry = make_sequence("lcl|b", "ACGT").release();
  auto* sequence = record_of<Bioseq>(entry);
  const SeqFeat* gene =
      AnnotatedRecord::add(sequence, SEQFEAT_GENE, GeneRefNew(), interval("lcl|b", 0, 1));
  // The sequence stands in the second entry, so a search for features that stopped after the first
  // would leave the gene with lcl|b.
  const OwnedSubmission submission =
      submission_of({make_sequence("lcl|a", "ACGT").release(), entry});
  BioseqReplaceID(sequence, parse_id("lcl|new").get());
  EXPECT_EQ(name_of(gene->location), "lcl|new ");
}

TEST(RenamedRows, AreFoundInEveryKindOfSegments) {
  const OwnedAlign aligns(make_dense({"a", "b", "a"}, {0, 0, 0}, {4}));
  aligns->next = make_standard({{interval("lcl|a", 0, 3), interval("lcl|b", 0, 3)}});
  auto* standard = static_cast<StdSeg*>(aligns->next->segs);
  standard->ids = ids_of({"a", "b"});
  SeqAlignReplaceId(parse_id("lcl|a").get(), parse_id("lcl|x").get(), aligns.get());
  // Only the first row named lcl|a is renamed, even though the third is the same sequence. The
  // next alignment in the list is handled as well.
  EXPECT_EQ(names_of(static_cast<const DenseSeg*>(aligns->segs)->ids), "lcl|x lcl|b lcl|a ");
  EXPECT_EQ(names_of(standard->ids), "lcl|x lcl|b ");
}

TEST(RenamedRows, GetAccessionsForNumbers) {
  const OwnedEntry known = make_sequence("kx|77|vq|X00001.2|NAME", "ACGT");
  const OwnedAlign align(make_dense({"a", "b"}, {0, 0}, {4}));
  auto* dense = static_cast<DenseSeg*>(align->segs);
  SeqIdSetFree(dense->ids);
  // The list is built from one number and one local name. The accession comes from the loaded
  // record that has the number, and lcl|b stays because it isn't a number.
  dense->ids = SeqIdParse("kx|77");
  dense->ids->next = SeqIdParse("lcl|b");
  SAM_ReplaceGI(align.get());
  EXPECT_EQ(names_of(dense->ids), "vq|X00001.2|NAME lcl|b ");
}

}  // namespace
}  // namespace quorl
