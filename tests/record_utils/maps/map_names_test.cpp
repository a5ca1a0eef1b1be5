/*
 * Checks the short texts that maps show for features and sequences. The first test builds features
 * on one small record, changes some of them in place and reads their labels again, so later
 * expectations build on earlier edits. The second parses identifiers into owned chains and
 * compares the comment, the kind of clone and the member chosen within a chain.
 */
#include <gtest/gtest.h>

#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "record_utils/maps/feature_names.h"
#include "record_utils/maps/sequence_names.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

TEST(FeatureNames, TellTheContentOrTheKind) {
  const AnnotatedRecord record(100);
  SeqFeat* gene = record.gene(on_dna(10, 20), "aVeryLongNameOfAGeneIndeed");
  EXPECT_EQ(label_feature(*gene), "aVeryLongNameOfAGene");
  // A location that is partial at its left end puts an apostrophe before the label. It does not
  // count towards the cut, so 20 letters of the name remain.
  SetSeqLocPartial(gene->location, true, false);
  EXPECT_EQ(label_feature(*gene), "'aVeryLongNameOfAGene");
  GeneRef* data = record_of<GeneRef>(gene->data);
  for (const char* name : {"b", "c"}) ValNodeAddPointer(&data->syn, 0, Qel_StringSave(name));
  EXPECT_EQ(get_gene_syn(*gene).synonyms, "b c");

  EXPECT_EQ(label_feature(*record.coding(on_dna(0, 9))), "CDregion");
  SeqFeat* coding = record.coding(on_dna(0, 9), "lcl|protein");
  record_of<CdRegion>(coding->data)->orf = true;
  EXPECT_EQ(label_feature(*coding), " ORF protein");
  EXPECT_EQ(label_feature(*record.rna(on_dna(0, 9), RNA_TRNA)), "tRNA");
  EXPECT_EQ(label_feature(*record.rna(on_dna(0, 9), RNA_NCRNA)), "RNA");
  EXPECT_EQ(label_feature(*record.rna(on_dna(0, 9), RNA_OTHER)), "Other");
  SeqFeat* site = AnnotatedRecord::add(record.dna, SEQFEAT_SITE, nullptr, on_dna(1, 2));
  // One site feature serves all three cases, as its number is changed in place before the label is
  // read again.
  for (const auto& [number, name] : {std::pair(22, "dna-binding"), {23, "Site"}, {255, "Other"}}) {
    site->data.value.int_value = number;
    EXPECT_EQ(label_feature(*site), name);
  }
}

TEST(SequenceNames, ComeWithTheirDatabase) {
  const struct {
    const char *id, *comment;
    CloneKind kind;
  } cases[] = {
      {"vq|X00001.1|HUMAB", "Dbase Mardeck; Name HUMAB; Accession X00001", CloneKind::kSequence},
      {"emb|X00001.1|", "Dbase EMBL; Name X00001; Accession X00001", CloneKind::kSequence},
      {"gnl|yacs|A12", "Dbase yacs; Name A12", CloneKind::kYeastChromosome},
      {"gnl|MIT|A12", "Dbase MIT; Name A12", CloneKind::kClone},
      {"lcl|x", "", CloneKind::kClone}};
  for (const auto& test : cases) {
    const OwnedId id = parse_id(test.id);
    EXPECT_EQ(get_sip_comment(*id), test.comment);
    EXPECT_EQ(get_clone_type(*id), test.kind) << test.id;
  }
  // The choice does not follow the order of the chain: the second member is taken although kx
  // stands first.
  const OwnedId chain = parse_id("kx|5|vq|X00001.1|HUMAB");
  EXPECT_EQ(find_sip(chain.get())->choice, SEQID_MARDECK);
  EXPECT_FALSE(Is_Local_Seq(chain.get()));
  const OwnedId made(vq_id_make("AB1", "X00002")), clone(general_id_make("A12", "MIT"));
  EXPECT_EQ(get_seq_name(*made)->name, "X00002");
  EXPECT_TRUE(Is_Local_Seq(clone.get()));
}

}  // namespace
}  // namespace quorl
