// Services on whole records: what they find, add and change there.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entries.h"
#include "objmgr/user_data.h"
#include "record_utils/edit/new_items.h"
#include "record_utils/edit/replace_text.h"
#include "record_utils/entries.h"
#include "record_utils/feature_findings.h"
#include "record_utils/fields/constraints.h"
#include "record_utils/fields/field_values.h"
#include "record_utils/genes.h"
#include "record_utils/sources.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/records/bioseq_access.h"
#include "tests/record_utils/small_records.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

std::string location_on(const char* id, int from, int to) {
  return "location int { from " + std::to_string(from) + ", to " + std::to_string(to) +
         ", strand plus, id local str \"" + id + "\" }";
}
// The text starts with a comma because `sequence_text` puts it straight behind the "inst" member.
std::string annotation(const std::string& features) {
  return ", annot { { data ftable { " + features + " } } }";
}

// A nucleotide with two genes, one named by a coding region elsewhere, and its protein.
std::string gene_record() {
  // Tests address these features by their place here, 0 to 6, and the protein's own feature
  // follows as 7. A new feature in the middle would shift the indices and the item numbers that
  // tests expect.
  const std::string features =
      "{ data gene { locus \"abcA\", locus-tag \"T_1\" }, " + location_on("dna", 0, 299) + " }, " +
      "{ data gene { locus \"abcB\", pseudo TRUE }, " + location_on("dna", 500, 899) + " }, " +
      "{ data cdregion { }, product whole local str \"protein\", " + location_on("dna", 0, 299) +
      " }, " + "{ data cdregion { }, " + location_on("dna", 500, 799) + " }, " +
      "{ data cdregion { }, " + location_on("dna", 0, 29) +
      ", xref { { data gene { locus \"abcB\" } } } }, " + "{ data cdregion { }, " +
      location_on("dna", 0, 29) + ", xref { { data gene { } } } }, " +
      "{ data rna { type rRNA, ext name \"16S ribosomal RNA\" }, " + location_on("dna", 950, 990) +
      " }";
  // The two genetic codes differ so that a test can tell which one was chosen. The clone occurs
  // twice and germline has an empty name, which gives the field tests a repeated value and a value
  // without text.
  const std::string source =
      "source { genome mitochondrion, org { taxname \"Felis catus\", orgname { name virus \"\", "
      "mod { { subtype strain, subname \"ATCC 123\" } }, gcode 1, mgcode 2 } }, "
      "subtype { { subtype germline, name \"\" }, { subtype clone, name \"a\" }, "
      "{ subtype clone, name \"b\" } } }, comment \"Felis comment\"";
  // The source stands on the set and not on a sequence, so functions that are given the nucleotide
  // must look upwards to find it.
  return "set { class nuc-prot, descr { " + source + " }, seq-set { " +
         sequence_text("dna", "dna", 1000, "", annotation(features)) + ", " +
         sequence_text("protein", "aa", 99, "",
                       annotation("{ data prot { name { \"catase\" } }, " +
                                  location_on("protein", 0, 98) + " }")) +
         " } }";
}

std::vector<SeqFeat*> features_of(SeqEntry* entry) {
  std::vector<SeqFeat*> features;
  each_feature_in(entry, [&](SeqFeat& feature) { features.push_back(&feature); });
  return features;
}

TEST(Genes, BelongToTheFeaturesThatNameThemOrLieOnThem) {
  const TextRecord record(gene_record());
  record.index();
  const std::vector<SeqFeat*> all = features_of(record.entry());
  SeqFeat *gene = all[0], *pseudogene = all[1];
  // This coding region has the same range as the first gene. The next lies within the pseudogene,
  // 500 to 799 in 500 to 899, while the RNA at 950 to 990 touches neither gene.
  EXPECT_EQ(GetGeneForFeature(all[2]), gene);
  EXPECT_EQ(GetGeneForFeature(all[3]), pseudogene);
  EXPECT_EQ(GetGeneForFeature(all[4]), pseudogene);  // by name
  // An empty gene reference overrides the overlap: the region lies at 0 to 29, within the first
  // gene, and still gets none.
  EXPECT_EQ(GetGeneForFeature(all[5]), nullptr);     // it says that it has none
  EXPECT_EQ(GetGeneForFeature(all[6]), nullptr);
  EXPECT_FALSE(IsPseudo(all[2]));
  // The coding region has no pseudo mark of its own; it takes it from its gene.
  EXPECT_TRUE(IsPseudo(all[3]));
  EXPECT_TRUE(IsPseudo(pseudogene));
  EXPECT_FALSE(IsPseudo(all[6]));
}

TEST(Genes, WithoutTheirNameStandAsReportsListThem) {
  std::string genes = "{ data gene { locus-tag \"T_1\" }, " + location_on("dna", 0, 9) + " }";
  for (const char* locus : {"a", "b", "c"}) {
    genes += ", { data gene { locus \"" + std::string(locus) + "\" }, " +
             location_on("dna", 20, 29) + " }";
  }
  const TextRecord record(sequence_text("dna", "dna", 100, "", annotation(genes)));
  std::string loci;
  for (const SeqFeat* gene : genes_without_locus_tag(record.entry(), false)) {
    // A null locus must not be added to a string. The gene that has no locus carries a tag, so the
    // list leaves it out.
    loci += gene_of(gene)->locus;
  }
  // The order of the record is a, b, c, but the first gene of the list is moved to its end.
  EXPECT_EQ(loci, "bca");
}

TEST(Sources, TellTheGeneticCode) {
  const TextRecord record(gene_record());
  const SequenceSource source = BioseqToGeneticCode(FindNucBioseq(record.entry()));
  EXPECT_STREQ(source.taxname, "Felis catus");
  // The source has code 1 for the nucleus and 2 for mitochondria; the mitochondrial genome selects
  // the second.
  EXPECT_EQ(source.genetic_code, 2);
  EXPECT_TRUE(source.mitochondrial);
  EXPECT_EQ(BioseqToGeneticCode(nullptr).source, nullptr);
}

TEST(Fields, AreReadFromTheirObjects) {
  const TextRecord record(gene_record());
  record.index();
  SeqEntry* entry = record.entry();
  Bioseq* dna = FindNucBioseq(entry);
  // A bar follows each value, which tells one empty value, "|", from no value at all, "".
  const auto values = [&](uint16_t type, void* object, FieldType field) {
    std::string text;
    for (const std::string& value : GetMultipleFieldValuesForObject(type, object, field)) {
      text += value + "|";
    }
    return text;
  };
  EXPECT_EQ(values(OBJ_BIOSEQ, dna, {FIELD_SOURCE, SOURCEFIELD_CLONE}), "a|b|");
  EXPECT_EQ(values(OBJ_BIOSEQ, dna, {FIELD_SOURCE, SOURCEFIELD_GERMLINE}), "|");
  EXPECT_EQ(values(OBJ_BIOSEQ, dna, {FIELD_SOURCE, SOURCEFIELD_LOCATION}), "mitochondrion|");
  EXPECT_EQ(values(OBJ_BIOSEQ, dna, {FIELD_SOURCE, SOURCEFIELD_ISOLATE}), "");
  // The record has no molecule descriptor, so the class comes from the sequence instance.
  EXPECT_EQ(values(OBJ_BIOSEQ, dna, {FIELD_MOLINFO, MOLINFOFIELD_CLASS}), "DNA|");
  const std::vector<SeqFeat*> all = features_of(entry);
  const FieldType product{FIELD_FEATURE, FEATUREFIELD_PRODUCT};
  // The name is not in the coding region: it is read from the protein feature on the product
  // sequence. The RNA has its name in itself, and the last region has no product and gives
  // nothing.
  EXPECT_EQ(values(OBJ_SEQFEAT, all[2], product), "catase|");
  EXPECT_EQ(values(OBJ_SEQFEAT, all[6], product), "16S ribosomal RNA|");
  EXPECT_EQ(values(OBJ_SEQFEAT, all[3], product), "");

  std::string fields;
  // Each field is listed once, even clone with its two values. The order is not that of the
  // record, where the strain comes first.
  for (const FieldType& field : GetSourceQualSampleFieldList(entry)) {
    fields += SummarizeFieldType(field) + " ";
  }
  EXPECT_EQ(fields, "taxname clone germline strain ");

  const Owned<ValNode, FreeObjectList> objects(GetObjectListForFieldType(FIELD_SOURCE, entry));
  ASSERT_TRUE(objects);
  // In the list `choice` gives the type of the object and the pointer leads to the object itself,
  // here the source descriptor. Later calls need both.
  void* source = objects->data.pointer_value;
  EXPECT_EQ(objects->choice, OBJ_SEQDESC);
  const FieldType collection{FIELD_SOURCE, SOURCEFIELD_CULTURE_COLLECTION};
  // With `add_qual` the second value stands beside the first instead of changing it.
  for (const char* value : {"ATCC:123", "DSM:5"}) {
    EXPECT_TRUE(
        SetFieldValueForObject(OBJ_SEQDESC, source, collection, value, ExistingText::add_qual));
  }
  EXPECT_EQ(values(OBJ_SEQDESC, source, collection), "ATCC:123|DSM:5|");
  // Replacing changes only the first of the two values and leaves DSM:5 as it is.
  SetFieldValueForObject(OBJ_SEQDESC, source, collection, "X:1", ExistingText::replace);
  EXPECT_EQ(values(OBJ_SEQDESC, source, collection), "X:1|DSM:5|");

  // Case is ignored unless asked for, so "felis" matches the start of "Felis catus".
  const StringConstraint cats{.match_text = "felis", .match_location = MatchAt::start};
  StringConstraint no_cats = cats;
  no_cats.not_present = true;
  // All constraints of a set must hold: the name matches and the sequence has an rRNA feature.
  EXPECT_TRUE(DoesObjectMatchConstraintChoiceSet(
      OBJ_BIOSEQ, dna,
      {SourceConstraint{SOURCEFIELD_TAXNAME, cats}, SequenceConstraint{FEATDEF_RRNA}}));
  EXPECT_FALSE(DoesObjectMatchConstraintChoiceSet(
      OBJ_BIOSEQ, dna, {SourceConstraint{SOURCEFIELD_TAXNAME, no_cats}}));
  // Without a text the constraint asks only whether the field is there, and this source has no
  // isolate.
  EXPECT_FALSE(DoesObjectMatchConstraintChoiceSet(
      OBJ_BIOSEQ, dna, {SourceConstraint{SOURCEFIELD_ISOLATE, std::nullopt}}));
  EXPECT_FALSE(
      DoesObjectMatchConstraintChoiceSet(OBJ_BIOSEQ, dna, {SequenceConstraint{FEATDEF_MRNA}}));
}

TEST(RecordTexts, AreFoundAndReplacedInAllItems) {
  const TextRecord record(gene_record());
  const std::string_view words[] = {"felis", "ase"};
  std::string found;
  const auto note = [&](uint32_t item_id, uint16_t item_type) {
    found += std::to_string(item_type) + ":" + std::to_string(item_id) + " ";
  };
  FindStringsInEntity(record.entity(), words, {}, note);
  // Pairs read type:item. The source and the comment are descriptors 1 and 2, and "catase" stands
  // in the eighth feature, behind the seven of the nucleotide. Asked for whole words, the search
  // drops it, as "ase" is only its end.
  EXPECT_EQ(found, "4:1 4:2 7:8 ");
  found.clear();
  FindStringsInEntity(record.entity(), words, {.whole_word = true}, note);
  EXPECT_EQ(found, "4:1 4:2 ");

  record.index();
  const std::string before = record.text();
  // The result counts changed texts, not letters: "catase" has two but counts once. The seven are
  // both genes, the gene reference to abcB, the RNA name, "catase", the taxname and one clone.
  EXPECT_EQ(FindReplaceInEntity(record.entity(), "a", "A", {.case_sensitive = true}), 7);
  // Changed texts make the feature index stale, so the replacement removes it.
  EXPECT_EQ(SeqMgrFeaturesAreIndexed(record.entity()), 0);
  const std::string after = record.text();
  EXPECT_NE(after.find("\"cAtAse\""), std::string::npos);
  EXPECT_NE(after.find("str \"dna\""), std::string::npos);  // identifiers stay
  // There is one text more on the way back, because the strain "ATCC 123" had a capital A from the
  // start.
  EXPECT_EQ(FindReplaceInEntity(record.entity(), "A", "a", {.case_sensitive = true}), 8);
}

TEST(NewItems, JoinARecord) {
  TextRecord nucleotide(sequence_text("dna", "dna", 1000));
  TextRecord protein(sequence_text("protein", "aa", 100));
  SeqEntry* entry = nucleotide.entry();
  const uint16_t entity = nucleotide.entity();
  Bioseq* dna = FindNucBioseq(entry);
  // Option, user data and lock are set before the records are joined, to check below that all
  // three survive the change of the entry.
  ObjMgrSetOptions(OMOPT_FREE_IF_NO_LISTENER, entity);
  ObjMgrAddUserData(entity, 7, 0, 7)->data.int_value = 42;
  ObjMgrLock(OBJ_BIOSEQ, dna, true);

  // The joined record will own the protein, so its first owner has to give it up; otherwise it
  // would be freed twice.
  SeqEntry* member = protein.release();
  AddSeqEntryToSeqEntry(entry, member);
  // The entry turns into a set in place, and its former sequence becomes a member. Pointers to the
  // entry and to the sequence stay valid, and the entity number is kept for both members.
  EXPECT_EQ(entry->choice, ENTRY_SET);
  EXPECT_EQ(ObjMgrGetEntityIDForPointer(dna), entity);
  EXPECT_EQ(ObjMgrGetEntityIDForPointer(member->data.pointer_value), entity);
  EXPECT_EQ(GetTopSeqEntryForEntityID(entity), entry);
  EXPECT_TRUE(ObjMgrTestOptions(OMOPT_FREE_IF_NO_LISTENER, entity));
  ASSERT_TRUE(ObjMgrGetUserData(entity, 7, 0, 7));
  EXPECT_EQ(ObjMgrGetUserData(entity, 7, 0, 7)->data.int_value, 42);
  // Unlocking returns the locks that remain, so 0 shows that the one lock taken before the join
  // was still counted.
  EXPECT_EQ(ObjMgrLock(OBJ_BIOSEQ, dna, false), 0);
  EXPECT_EQ(GetSeqEntryParent(member).record, entry->data.pointer_value);
  EXPECT_EQ(GetBestTopParentForData(entity, dna), entry);

  // Sequences are counted from 1. Data, location and product are filled in by hand and must be
  // complete before the index is built, as the lookup by product below relies on it.
  SeqFeat* coding = CreateNewFeature(FindNthBioseq(entry, 1), SEQFEAT_CDREGION, nullptr);
  coding->data.value.pointer_value = CdRegionNew();
  coding->location = CreateWholeInterval(FindNthBioseq(entry, 1));
  SetSeqFeatProduct(coding, record_of<Bioseq>(member));
  SeqDescr* comment = CreateNewDescriptor(entry, DESCR_COMMENT);
  comment->data.pointer_value = Qel_StringSave("new");
  nucleotide.index();
  EXPECT_EQ(SeqMgrGetCDSgivenProduct(record_of<Bioseq>(member), nullptr), coding);
  const std::string text = nucleotide.text();
  // Nucleotide and protein together make the set a nuc-prot one, and the comment lands on the set,
  // ahead of its members.
  EXPECT_NE(text.find("class nuc-prot , descr { comment \"new\" } , seq-set { seq { id { local str "
                      "\"dna\" }"),
            std::string::npos)
      << text;
  ObjMgrClearOptions(OMOPT_FREE_IF_NO_LISTENER, entity);
}

TEST(Entries, KnowTheTranscriptsOfAGenome) {
  const auto gene_on = [](const char* id) {
    return annotation("{ data gene { locus \"x\" }, " + location_on(id, 0, 9) + " }");
  };
  const TextRecord record(
      "set { class gen-prod-set, seq-set { " +
      sequence_text("dna", "dna", 100, "", gene_on("dna")) + ", set { class nuc-prot, seq-set { " +
      sequence_text("rna", "rna", 50, "molinfo { biomol mRNA }", gene_on("rna")) + ", " +
      sequence_text("protein", "aa", 15, "", gene_on("protein")) + " } } } }");
  // Only for numbers 1 to 3, in the order DNA, RNA, protein; past the last sequence the search
  // returns null, which is why 4 is checked directly below.
  const auto sequence = [&](int n) { return record_of<Bioseq>(FindNthBioseq(record.entry(), n)); };
  EXPECT_FALSE(IsmRNASequenceInGenProdSet(sequence(1)));
  EXPECT_TRUE(IsmRNASequenceInGenProdSet(sequence(2)));
  EXPECT_FALSE(IsmRNASequenceInGenProdSet(sequence(3)));
  EXPECT_EQ(FindNthBioseq(record.entry(), 4), nullptr);
  // Without a callback the visitors just return their counts: three genes in the whole record, one
  // fewer for the other visitor.
  EXPECT_EQ(VisitGenProdSetFeatures(record.entry(), nullptr, nullptr), 2);
  EXPECT_EQ(VisitFeaturesInSep(record.entry(), nullptr, nullptr), 3);

  record.index();
  const OwnedLocation both =
      several(SEQLOC_MIX, interval("lcl|rna", 0, 5), interval("lcl|protein", 0, 5));
  // A location across RNA and protein leads to the nucleotide of their common set, while one on a
  // single sequence leads to that sequence, even a protein. Another entity number finds nothing.
  EXPECT_EQ(GetBioseqGivenSeqLoc(both.get(), record.entity()), sequence(2));
  const OwnedLocation one(CreateWholeInterval(FindNthBioseq(record.entry(), 3)));
  EXPECT_EQ(GetBioseqGivenSeqLoc(one.get(), record.entity()), sequence(3));
  EXPECT_EQ(GetBioseqGivenSeqLoc(one.get(), uint16_t(record.entity() + 1)), nullptr);
  auto* inner = static_cast<BioseqSet*>(GetSeqEntryParent(FindNthBioseq(record.entry(), 2)).record);
  // The inner set is represented by its nucleotide; the outer one has no representative.
  EXPECT_EQ(GetRepresentativeBioseqFromBioseqSet(inner), sequence(2));
  EXPECT_EQ(GetRepresentativeBioseqFromBioseqSet(record_of<BioseqSet>(record.entry())), nullptr);
}

}  // namespace
}  // namespace quorl
