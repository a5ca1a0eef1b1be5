/*
 * Builds records in memory, indexes them and compares what the index answers with known features,
 * descriptors and sequences. Most tests add everything first, call index() once and then ask,
 * since features are found through what the last indexing saw. Walks over features are turned into
 * short lines of text by the helpers at the top, so that order, numbering and places are checked
 * in one comparison. The last tests take the contents of a sequence away, as the object manager
 * does to save memory, and look at what the index does then.
 */
#include "seqaccess/features/index.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "objects/descriptor.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entries.h"
#include "objmgr/load_cache.h"
#include "objmgr/types_procs.h"
#include "objmgr/user_data.h"
#include "seqaccess/titles/title.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/submission.h"

namespace quorl {
namespace {

std::string described(const FeatureIndexContext& context) {
  std::string text = std::to_string(context.position) + " #" + std::to_string(context.item_id) +
                     " " + context.label + " " + std::to_string(context.left) + ".." +
                     std::to_string(context.right) + " [";
  for (int32_t i = 0; i < context.interval_count; ++i) {
    text += (i ? " " : "") + std::to_string(context.intervals[2 * i]) + "-" +
            std::to_string(context.intervals[2 * i + 1]);
  }
  return text + "]";
}

// A visitor that adds one line to the string passed as user data. Returning true lets the walk go
// on.
bool describe(SeqFeat*, FeatureIndexContext* context) {
  *static_cast<std::string*>(context->user_data) += described(*context) + "\n";
  return true;
}

// Without a location the features of the whole sequence are listed.
std::string features_on(Bioseq* sequence, const SeqLoc* location = nullptr) {
  std::string text;
  SeqMgrExploreFeatures(sequence, &text, describe, location, nullptr, nullptr);
  return text;
}

// The labels in the order of a walk.
template <class Next>
std::string walked(Next next) {
  std::string labels;
  FeatureIndexContext context;
  // Starts from null and hands back the last feature together with the same context, which
  // therefore has to outlive the single call.
  for (const SeqFeat* feature = nullptr; (feature = next(feature, &context));) {
    labels += (labels.empty() ? "" : " ") + std::string(context.label);
  }
  return labels;
}

TEST(FeatureIndex, KeepsWhatHoldsOthersFirst) {
  const AnnotatedRecord record(1000);
  // The features are added in an order far from the expected one. Item numbers follow the adding,
  // positions follow the place: the lower left end first, then the longer feature, and at the same
  // extent gene, mRNA and coding region.
  record.coding(on_dna(100, 399))->comment = Qel_StringSave("cds");
  record.rna(on_dna(100, 399), RNA_MRNA);
  record.gene(on_dna(100, 399), "geneB");
  record.gene(joined(on_dna(50, 59), on_dna(90, 99)), "geneA");
  record.gene(on_dna(100, 499, STRAND_MINUS), "GENEA");
  ASSERT_EQ(record.index(), record.entity());
  EXPECT_EQ(features_on(record.dna),
            "1 #4 geneA 50..99 [50-59 90-99]\n"
            "2 #5 GENEA 100..499 [499-100]\n"
            "3 #3 geneB 100..399 [100-399]\n"
            "4 #2 mRNA 100..399 [100-399]\n"
            "5 #1 cds 100..399 [100-399]\n");
  // Only the feature that reaches to 499 touches this location; the others end at 399 or before.
  const OwnedLocation beyond(on_dna(400, 900));
  EXPECT_EQ(features_on(record.dna, beyond.get()), "2 #5 GENEA 100..499 [499-100]\n");

  const std::string backwards = [&] {
    std::string text;
    // One flag for each kind of feature, so that only genes are visited. Backwards the order goes
    // by the right end, 499, 399 and 99, and isn't the forward order reversed; the printed
    // positions are still the forward ones.
    bool genes[256] = {};
    genes[FEATDEF_GENE] = true;
    SeqMgrExploreFeaturesRev(record.dna, &text, describe, nullptr, nullptr, genes);
    return text;
  }();
  EXPECT_EQ(backwards,
            "2 #5 GENEA 100..499 [499-100]\n"
            "3 #3 geneB 100..399 [100-399]\n"
            "1 #4 geneA 50..99 [50-59 90-99]\n");

  Bioseq* dna = record.dna;
  EXPECT_EQ(walked([&](const SeqFeat* previous, FeatureIndexContext* context) {
              return SeqMgrGetNextFeature(dna, previous, SEQFEAT_GENE, 0, context);
            }),
            "geneA GENEA geneB");
  // By item number the walk gives the features as they were added.
  EXPECT_EQ(walked([&](const SeqFeat* previous, FeatureIndexContext* context) {
              return SeqMgrGetNextFeatureByID(dna, previous, 0, 0, context);
            }),
            "cds mRNA geneB geneA GENEA");
}

TEST(FeatureIndex, FindsFeaturesByEachOfTheirNames) {
  const AnnotatedRecord record(1000);
  // The name "abc" is the locus of two genes, once in capitals, and the locus tag of a third, so a
  // search has to look at both kinds of name and ignore case.
  SeqFeat* const a = record.gene(on_dna(700, 800), "abc", "T_1");
  SeqFeat* const b = record.gene(on_dna(100, 200), "ABC", "T_2");
  SeqFeat* const c = record.gene(on_dna(300, 400), "T_1", "abc");
  SeqFeat* const d = record.gene(on_dna(500, 600), "other");
  for (SeqFeat* feature : {c, d}) {
    ObjectId* id = ObjectIdNew();
    // Both identifiers have the number 12, but c has a string too, and the string is what counts
    // for it. So "12" finds d below, and "id-c" finds c.
    if (feature == c) id->str = Qel_StringSave("Id-C");
    id->id = 12;
    feature->id.choice = FEATID_LOCAL;
    feature->id.value.pointer_value = id;
  }
  record.index();
  Bioseq* dna = record.dna;
  const uint16_t entity = record.entity();
  FeatureIndexContext context;

  EXPECT_EQ(SeqMgrGetGeneByLocusTag(dna, "t_2", &context), b);
  // After a search by locus tag the label in the context is the tag and not the locus "ABC".
  EXPECT_STREQ(context.label, "T_2");
  EXPECT_EQ(SeqMgrGetGeneByLocusTag(dna, "T_3", &context), nullptr);
  EXPECT_EQ(SeqMgrGetFeatureByLabel(dna, "OTHER", SEQFEAT_GENE, 0, nullptr), d);
  EXPECT_EQ(SeqMgrGetFeatureByLabel(dna, "other", SEQFEAT_RNA, 0, nullptr), nullptr);
  EXPECT_EQ(SeqMgrGetFeatureByLabel(dna, " ", 0, 0, nullptr), nullptr);

  int32_t found = 0;
  // The matches come by place, at 100, 300 and 700, and the null is for asking beyond the last
  // one. The number found is still 3 after that miss.
  const std::vector<SeqFeat*> by_any_name{b, c, a, nullptr};
  for (int32_t n = 0; n < 4; ++n) {
    EXPECT_EQ(FindNthGeneOnBspByLabelOrLocusTag(dna, "abc", n, &found, nullptr), by_any_name[n]);
  }
  EXPECT_EQ(found, 3);
  EXPECT_EQ(FindNthGeneOnBspByLabelOrLocusTag(dna, "abc", 2, nullptr, &context), a);
  // On the sequence itself this gene is the fourth, behind those at 100, 300 and 500.
  EXPECT_LE(context.position, 2) << "a place among the labels";

  EXPECT_EQ(SeqMgrGetFeatureByFeatID(entity, nullptr, "id-c", nullptr, &context), c);
  EXPECT_EQ(SeqMgrGetFeatureByFeatID(entity, nullptr, "12", nullptr, &context), d);
  EXPECT_EQ(SeqMgrGetFeatureByFeatID(entity, nullptr, nullptr, &c->id, &context), c);
  // When a text is given, it decides: "13" fits nothing, and the identifier passed beside it isn't
  // tried.
  EXPECT_EQ(SeqMgrGetFeatureByFeatID(entity, nullptr, "13", &c->id, &context), nullptr);
  EXPECT_EQ(SeqMgrGetFeaturesWithIds(entity).size(), 2u);

  // A feature can be asked for by item number, by position or by its pointer. Item 3 is the gene
  // at 300, which is second by position.
  EXPECT_EQ(SeqMgrGetDesiredFeature(entity, nullptr, 3, 0, nullptr, &context), c);
  EXPECT_EQ(context.position, 2);
  EXPECT_EQ(SeqMgrGetDesiredFeature(0, dna, 0, 4, nullptr, &context), a);
  EXPECT_EQ(SeqMgrGetDesiredFeature(0, dna, 0, 5, nullptr, &context), nullptr);
  EXPECT_EQ(SeqMgrGetDesiredFeature(entity, nullptr, 0, 0, d, &context), d);
  EXPECT_EQ(context.item_id, 4u);
}

TEST(FeatureIndex, LeadsFromCodingRegionsToProteinsAndBack) {
  AnnotatedRecord record(1000);
  Bioseq* protein = record.add_sequence("lcl|prot", 100, false);
  // The region has 150 + 153 = 303 bases, which are 100 codons for the protein and one for the
  // stop.
  SeqFeat* coding = record.coding(joined(on_dna(100, 249), on_dna(300, 452)), "lcl|prot");
  AnnotatedRecord::protein_name(protein, interval("lcl|prot", 0, 49), "signal");
  SeqFeat* whole = AnnotatedRecord::protein_name(protein, interval("lcl|prot", 0, 99), "enzyme");
  AnnotatedRecord::protein_name(protein, interval("lcl|prot", 0, 99), "mature", PROT_MATURE);
  record.index();
  FeatureIndexContext context;
  // The "signal" covers only half of the protein, and "mature" covers all of it but is marked as
  // processed, so "enzyme" is the best.
  EXPECT_EQ(SeqMgrGetBestProteinFeature(protein, &context), whole);
  // The 100 residues take 300 bases: 150 up to 249, and 150 more from 300 to 449. The stop codon
  // at 450 to 452 isn't part of the protein.
  EXPECT_EQ(context.dna_stop, 449);
  EXPECT_EQ(SeqMgrGetCDSgivenProduct(protein, &context), coding);
  // The region is labelled with the name of its protein, and the context names the sequence that
  // the region lies on, not the one that was asked about.
  EXPECT_STREQ(context.label, "enzyme");
  EXPECT_EQ(context.bioseq, record.dna);
  EXPECT_EQ(SeqMgrGetRNAgivenProduct(protein, nullptr), nullptr);
  ASSERT_EQ(SeqMgrGetSfpProductList(protein).size(), 1u);
  EXPECT_EQ(SeqMgrGetCDSgivenProduct(record.dna, nullptr), nullptr);

  SeqMgrClearFeatureIndexes(record.entity(), nullptr);
  // Clearing leaves no time of indexing behind, and a second call reports that there was nothing
  // to clear.
  EXPECT_EQ(SeqMgrFeaturesAreIndexed(record.entity()), 0);
  EXPECT_EQ(SeqMgrGetCDSgivenProduct(protein, nullptr), nullptr);
  EXPECT_FALSE(SeqMgrClearFeatureIndexes(record.entity(), nullptr));
}

// Then the first one anywhere in the record tells the name.
TEST(FeatureIndex, NamesACodingRegionWhoseProteinHasNoFeatures) {
  AnnotatedRecord record(1000);
  for (const char* id : {"lcl|named", "lcl|nameless"}) {
    record.add_sequence(id, 100, false);
    record.coding(on_dna(100, 399), id);
  }
  // Both names are kept in the table of the DNA but lie on lcl|named, which has no table of its
  // own. The first one wins, though it covers just 3 residues and the second covers all.
  AnnotatedRecord::protein_name(record.dna, interval("lcl|named", 7, 9), "first");
  AnnotatedRecord::protein_name(record.dna, interval("lcl|named", 0, 99), "second");
  record.index();
  FeatureIndexContext context;
  EXPECT_TRUE(SeqMgrGetDesiredFeature(0, record.dna, 1, 0, nullptr, &context));
  EXPECT_STREQ(context.label, "first");
  EXPECT_TRUE(SeqMgrGetDesiredFeature(0, record.dna, 2, 0, nullptr, &context));
  // No name lies on this protein, so the label falls back to the kind of feature.
  EXPECT_STREQ(context.label, "CDS");
}

TEST(FeatureIndex, HasAGeneAcrossTheOriginOnBothSides) {
  const AnnotatedRecord record(1000, true);
  // The part before the origin gets places below zero: 900 - 1000 = -100. So the extent is
  // -100..99 without a break, while the intervals keep their places on the sequence.
  SeqFeat* gene = record.gene(joined(on_dna(900, 999), on_dna(0, 99)), "dnaA");
  record.rna(joined(on_dna(0, 49, STRAND_MINUS), on_dna(950, 999, STRAND_MINUS)), RNA_TRNA);
  record.index();
  EXPECT_EQ(features_on(record.dna),
            "1 #1 dnaA -100..99 [900-999 0-99]\n"
            "2 #2 tRNA -50..49 [49-0 999-950]\n");
  // The locations 10 to 60 and 910 to 960 lie on either side of the origin, and both must find the
  // same gene.
  for (const int32_t place : {10, 910}) {
    const OwnedLocation near(on_dna(place, place + 50));
    EXPECT_EQ(SeqMgrGetOverlappingGene(near.get(), nullptr), gene);
  }
  const OwnedLocation across(joined(on_dna(990, 999), on_dna(0, 9))), far(on_dna(200, 250));
  EXPECT_EQ(SeqMgrGetOverlappingGene(across.get(), nullptr), gene);
  EXPECT_EQ(SeqMgrGetOverlappingGene(far.get(), nullptr), nullptr);
}

TEST(FeatureIndex, CanBeBuiltForTheOtherStrand) {
  const AnnotatedRecord record(1000);
  record.gene(joined(on_dna(100, 149), on_dna(200, 249)), "abc");
  // With 1000 bases a place x becomes 999 - x, so 100..149 turns into 850..899 and 200..249 into
  // 750..799.
  SeqMgrIndexFeaturesEx(record.entity(), nullptr, true, nullptr);
  EXPECT_EQ(features_on(record.dna), "1 #1 abc 750..899 [850-899 750-799]\n");

  // Whoever turns a strand must know it.
  record.gene(on_dna(10, 19, STRAND_UNKNOWN), "def");
  SeqMgrIndexFeaturesEx(record.entity(), nullptr, true, nullptr);
  FeatureIndexContext context;
  ASSERT_TRUE(SeqMgrGetFeatureByLabel(record.dna, "def", 0, 0, &context));
  EXPECT_EQ(context.strand, STRAND_PLUS);
}

TEST(FeatureIndex, LeavesOutWhatItCannotPlace) {
  const AnnotatedRecord record(1000);
  // Five of the seven genes can't be placed: one lies on a sequence outside the record, three have
  // no usable location, and one begins before the sequence. One that runs past the end is kept
  // with its full extent, and one with its ends swapped is put in order. The genes left out still
  // use up item numbers, so the two that remain are 6 and 7.
  record.gene(interval("lcl|nowhere", 1, 2), "lost");
  record.gene(nullptr, "unplaced");
  record.gene(null_location(), "void");
  record.gene(joined(), "empty");
  record.gene(on_dna(-20, 5), "before");
  record.gene(on_dna(990, 2000), "beyond");
  record.gene(on_dna(60, 50), "turned");
  // Starts to collect before the indexing, which posts one message for each gene that is left out.
  const CollectedPosts posts;
  record.index();
  EXPECT_EQ(features_on(record.dna),
            "1 #7 turned 50..60 [50-60]\n"
            "2 #6 beyond 990..2000 [990-2000]\n");
  ASSERT_EQ(posts.texts().size(), 5u);
  EXPECT_EQ(posts.texts()[0],
            "SeqMgr indexing feature location problem - Feature: lost - Location "
            "[lcl|nowhere:2-3] - Record [lcl|dna]");
}

TEST(FeatureIndex, IsTheSameWhenItIsBuiltAgain) {
  AnnotatedRecord record(5000, true);
  Bioseq* protein = record.add_sequence("lcl|prot", 100, false);
  AnnotatedRecord::protein_name(protein, interval("lcl|prot", 0, 99), "enzyme");
  for (int32_t i = 0; i < 60; ++i) {
    // The 120 features share 11 starting places, so ties are everywhere, and the labels differ
    // only in case. For i = 1 the place is 37 % 11 * 400 = 1600, and the gene runs to 1701. An
    // order that depended on chance would show up here.
    const int32_t from = i * 37 % 11 * 400;
    record.gene(on_dna(from, from + 100 + i % 3), i % 2 ? "same" : "SAME", "tag");
    record.coding(on_dna(from, from + 100), i == 7 ? "lcl|prot" : nullptr);
  }
  // Collects both the order by place and the order by label, as each has its own ties to settle.
  const auto all = [&] {
    std::string text = features_on(record.dna) + features_on(protein);
    FeatureIndexContext context;
    for (const SeqFeat* feature = nullptr;
         (feature = SeqMgrGetNextFeatureByLabel(record.dna, feature, 0, 0, &context));) {
      text += std::to_string(context.item_id) + " ";
    }
    return text;
  };
  record.index();
  const std::string first = all();
  record.index();
  EXPECT_EQ(all(), first);
}

TEST(FeatureIndex, KnowsTheItemsOfTheWholeEntity) {
  AnnotatedRecord record(100);
  Bioseq* other = record.add_sequence("lcl|other", 50, true);
  // Puts the new title at the head of the list and returns it.
  const auto add_descriptor = [](SeqDescr** list, const char* text) {
    SeqDescr* title = SeqDescrNew(nullptr);
    title->choice = DESCR_TITLE;
    title->data.pointer_value = Qel_StringSave(text);
    title->next = *list;
    return *list = title;
  };
  auto* set = record_of<BioseqSet>(record.top());
  SeqDescr* of_set = add_descriptor(&set->descr, "set");
  SeqDescr* of_other = add_descriptor(&other->descr, "other");
  // Comes before the note, because adding the gene creates the annotation that the note is hung
  // on.
  SeqFeat* gene =
      AnnotatedRecord::add(other, SEQFEAT_GENE, GeneRefNew(), interval("lcl|other", 1, 2));
  AnnotDesc* note = SeqDescrNew(nullptr);
  note->choice = ANNOTDESC_COMMENT;
  note->data.pointer_value = Qel_StringSave("note");
  other->annot->desc = note;
  const uint16_t entity = record.index();

  DescriptorIndexContext context;
  // Descriptors are numbered through the whole entity: the one of the set is 1 and the one of the
  // second sequence is 2.
  EXPECT_EQ(SeqMgrGetDesiredDescriptor(entity, nullptr, 2, 0, nullptr, &context), of_other);
  EXPECT_EQ(context.level, 1);
  EXPECT_EQ(SeqMgrGetDesiredDescriptor(entity, nullptr, 0, 0, of_set, &context), of_set);
  EXPECT_EQ(context.item_id, 1u);
  // Seen from a sequence, its own descriptors come first and those of the set around it follow. So
  // here the set's is second, though its item number is 1.
  EXPECT_EQ(SeqMgrGetDesiredDescriptor(0, other, 0, 2, nullptr, &context), of_set);
  EXPECT_EQ(context.level, 1);
  // Item 2 belongs to the other sequence and doesn't apply to this one.
  EXPECT_EQ(SeqMgrGetDesiredDescriptor(0, record.dna, 2, 0, nullptr, &context), nullptr);
  const auto count = [](SeqDescr*, DescriptorIndexContext*) { return true; };
  // The result is the number of descriptors visited: both in the entity, but only the set's for
  // the DNA, which has none of its own.
  EXPECT_EQ(SeqMgrVisitDescriptors(entity, nullptr, count, nullptr), 2);
  EXPECT_EQ(SeqMgrExploreDescriptors(record.dna, nullptr, count, nullptr), 1);

  AnnotDescIndexContext note_context;
  EXPECT_EQ(SeqMgrGetDesiredAnnotDesc(entity, nullptr, 1, &note_context), note);
  EXPECT_EQ(SeqMgrGetNextAnnotDesc(other, nullptr, ANNOTDESC_COMMENT, &note_context), note);
  EXPECT_EQ(SeqMgrGetNextAnnotDesc(other, note, 0, &note_context), nullptr);

  BioseqIndexContext sequence;
  ASSERT_TRUE(SeqMgrGetBioseqContext(other, &sequence));
  // The DNA is the first sequence of the set, so this one is the second.
  EXPECT_EQ(sequence.position, 2);
  EXPECT_EQ(sequence.parent_set, set);
  EXPECT_EQ(
      SeqMgrVisitFeatures(
          entity, nullptr, [](SeqFeat*, FeatureIndexContext*) { return true; }, nullptr, nullptr),
      1);
  EXPECT_EQ(SeqMgrGetDesiredFeature(entity, nullptr, 1, 0, nullptr, nullptr), gene);
}

TEST(FeatureIndex, TakesAllEntriesOfASubmission) {
  OwnedEntry first = make_sequence("lcl|one", "ACGT"), second = make_sequence("lcl|two", "ACGT");
  // The pointers are taken now, as the entries are released to the submission further down.
  Bioseq* sequences[] = {sequence_of(first), sequence_of(second)};
  AnnotatedRecord::add(sequences[0], SEQFEAT_GENE, GeneRefNew(), interval("lcl|one", 0, 1));
  AnnotatedRecord::add(sequences[1], SEQFEAT_GENE, GeneRefNew(), interval("lcl|two", 2, 3));
  for (Bioseq* sequence : sequences) {
    SeqDescrAddPointer(&sequence->descr, DESCR_TITLE, Qel_StringSave("title"));
  }
  const OwnedSubmission submission = submission_of({first.release(), second.release()});
  const uint16_t entity = ObjMgrGetEntityIDForPointer(submission.get());
  EXPECT_EQ(GetTopSeqEntryForEntityID(entity), submission->data);
  // The two entries stand side by side with no set around them, so the indexing has to go on from
  // the first to the second.
  ASSERT_EQ(SeqMgrIndexFeatures(entity, nullptr), entity);
  for (Bioseq* sequence : sequences) {
    FeatureIndexContext context;
    EXPECT_TRUE(SeqMgrGetNextFeature(sequence, nullptr, 0, 0, &context));
  }
  const auto explore = [&](BioseqVisitor visit) {
    return SeqMgrExploreBioseqs(entity, nullptr, nullptr, visit, true, true, true);
  };
  EXPECT_EQ(explore([](Bioseq*, BioseqIndexContext*) { return true; }), 2);
  // A visitor that returns false stops the walk, and the sequence it stopped at is counted.
  EXPECT_EQ(explore([](Bioseq*, BioseqIndexContext*) { return false; }), 1);
  const auto visit = [](SeqDescr*, DescriptorIndexContext*) { return true; };
  EXPECT_EQ(SeqMgrVisitDescriptors(entity, nullptr, visit, nullptr), 2);
  EXPECT_TRUE(SeqMgrClearFeatureIndexes(entity, nullptr));
  FeatureIndexContext context;
  // Asks for the second sequence, since clearing must reach beyond the first entry as well.
  EXPECT_FALSE(SeqMgrGetNextFeature(sequences[1], nullptr, 0, 0, &context));
}

TEST(FeatureIndex, ForgetsContentsThatWereFreedToSaveMemory) {
  AnnotatedRecord record(100);
  Bioseq* protein = record.add_sequence("lcl|prot", 10, false);
  AnnotatedRecord::protein_name(protein, interval("lcl|prot", 0, 9), "enzyme");
  record.coding(on_dna(0, 29), "lcl|prot");
  const uint16_t entity = record.index();
  // Marks the record as one whose contents may be dropped. Six newer ones are enough to push it
  // out of the cache, which the check of annot below confirms.
  ObjMgrSetTempLoad(nullptr, record.dna);
  std::vector<OwnedEntry> newer;
  for (int i = 0; i < 6; ++i) {
    newer.push_back(make_sequence(("lcl|newer" + std::to_string(i)).c_str(), "A"));
    ObjMgrSetTempLoad(nullptr, sequence_of(newer.back()));
  }
  ASSERT_EQ(record.dna->annot, nullptr);
  // The entity still counts as indexed, but its features have been freed. Each lookup from here on
  // must come back empty rather than return a pointer into freed memory.
  EXPECT_NE(SeqMgrFeaturesAreIndexed(entity), 0);
  FeatureIndexContext context;
  EXPECT_EQ(features_on(record.dna), "");
  EXPECT_EQ(SeqMgrGetNextFeature(record.dna, nullptr, 0, 0, &context), nullptr);
  EXPECT_EQ(SeqMgrGetDesiredFeature(entity, nullptr, 1, 0, nullptr, &context), nullptr);
  EXPECT_EQ(SeqMgrGetCDSgivenProduct(protein, &context), nullptr);
  EXPECT_EQ(SeqMgrGetBestProteinFeature(protein, &context), nullptr);
  EXPECT_TRUE(SeqMgrGetSfpProductList(protein).empty());
  // A search by location has no sequence passed to it and must notice the loss too.
  const OwnedLocation inside(on_dna(3, 5));
  EXPECT_EQ(SeqMgrGetOverlappingCDS(inside.get(), &context), nullptr);
}

// Makes the protein "lcl|kept" with a name.
int16_t fetch_protein(ObjMgrProcControl* control) {
  // For other identifiers it leaves the output unset, which tells the caller that it has nothing
  // to offer.
  if (!SeqIdMatch(static_cast<SeqId*>(control->input_data), parse_id("lcl|kept").get())) {
    return OMRET_OK;
  }
  SeqEntry* entry = make_sequence("lcl|kept", "MKK", false).release();
  auto* protein = record_of<Bioseq>(entry);
  AnnotatedRecord::protein_name(protein, interval("lcl|kept", 0, 2), "enzyme");
  control->output_data = protein;
  control->output_entityID = ObjMgrGetEntityIDForChoice(entry);
  return OMRET_DONE;
}

TEST(FeatureIndex, IsBuiltAgainWhenTheContentsAreBack) {
  // Registers the function above as a source of sequences, so that the locks below can bring
  // lcl|kept in, and bring its contents back later.
  ObjMgrProcLoad(OMPROC_FETCH, "Kept", "Kept", OBJ_SEQID, 0, OBJ_BIOSEQ, 0, nullptr, fetch_protein,
                 0);
  const OwnedId id = parse_id("lcl|kept");
  Bioseq* protein = BioseqLockById(id.get());
  ASSERT_TRUE(protein);
  // The title comes from the name feature on the protein.
  EXPECT_EQ(definition_line(protein, {}), "enzyme");
  // A locked sequence has to stay in memory, so it is unlocked before the newer ones can push it
  // out.
  BioseqUnlock(protein);
  std::vector<OwnedEntry> newer;
  for (int i = 0; i < 6; ++i) {
    newer.push_back(make_sequence(("lcl|newer" + std::to_string(i)).c_str(), "A"));
    ObjMgrSetTempLoad(nullptr, sequence_of(newer.back()));
  }
  ASSERT_EQ(protein->annot, nullptr);
  // The contents went but the Bioseq itself stayed, so locking fills the same object again. Its
  // features are new ones, and an index made from the old ones can't serve for the title.
  ASSERT_EQ(BioseqLockById(id.get()), protein);
  EXPECT_EQ(definition_line(protein, {}), "enzyme");
  BioseqUnlock(protein);
  // The newer entries are freed by their owners first. After the cache is emptied, protein must
  // not be used any more.
  newer.clear();
  ObjMgrFreeCache(kAllLoaded);
}

}  // namespace
}  // namespace quorl
