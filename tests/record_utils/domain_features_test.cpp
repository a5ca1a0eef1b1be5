/*
 * Turns alignments between a query and domain profiles into hits and region features, then thins
 * out and removes those features. The helpers build profiles whose titles carry the names, and
 * alignments that refer to them by id, so a profile has to stay alive while its hits are read.
 * Scores travel from the alignment into a user object on the feature, where the tests read them
 * back.
 */
#include "record_utils/domain_features.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

#include "objects/alignment.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "runtime/lists/value_node.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

// The title is copied because the record owns its descriptors and frees them.
OwnedEntry profile(const std::string& collection, const std::string& accession, const char* title) {
  OwnedEntry entry = make_sequence(("gnl|" + collection + "|" + accession).c_str(), "MKV", false);
  ValNodeAddPointer(&sequence_of(entry)->descr, DESCR_TITLE, Qel_StringSave(title));
  return entry;
}

// The choice says which member of the value holds, so both are changed together from the integer
// that make_score sets.
Score* real_score(const char* name, double value) {
  Score* score = make_score(name, 0);
  score->choice = SCORE_REAL;
  score->value.real_value = value;
  return score;
}

// The query's letters from `start` on against the whole profile.
SeqAlign* alignment(const char* profile, int32_t start, int32_t score, double evalue) {
  // One segment with two rows: the query comes first in ids and starts, the profile second, and
  // the order must agree. A start of 5 covers 5 to 7 on the query.
  DenseSeg* segments = DenseSegNew();
  segments->dim = 2;
  segments->numseg = 1;
  segments->ids = parse_id("lcl|dna").release();
  segments->ids->next = parse_id(profile).release();
  segments->starts = array_of<int32_t>({start, 0});
  segments->lens = array_of<int32_t>({3});
  SeqAlign* align = make_align(SEGS_DENSEG, 2, segments);
  align->score = make_score("score", score, real_score("e_value", evalue));
  // The scores form a chain of score, e_value and bit_score, the last being half of the first.
  align->score->next->next = real_score("bit_score", score / 2.0);
  return align;
}

TEST(DomainFeatures, TitlesAreReadAsTheirCollectionWritesThem) {
  // The accession comes from the id, except for PELMAX, where the title begins with it: 7 becomes
  // cd00180. Where no short name is found, as for TyrKc and KOG1, the accession stands in. The
  // definition ends at a full stop for Pfam, at a semicolon for Vaviz and PELMAX and at a comma
  // for Load, while KOG keeps its whole title. A Pfam title without a separator is all short name.
  const struct {
    const char *collection, *accession, *title;
    std::array<const char*, 3> expected;  // accession, short name, definition
  } cases[] = {
      {"Pfam",
       "pfam00069",
       "pkinase, Protein kinase domain. More.",
       {"pfam00069", "pkinase", "Protein kinase domain"}},
      {"Vaviz",
       "vaviz00220",
       "S_TKc, Serine kinases; more",
       {"vaviz00220", "S_TKc", "Serine kinases"}},
      {"Vaviz", "TyrKc", "Tyrosine kinases; more", {"TyrKc", "TyrKc", "Tyrosine kinases"}},
      {"Load", "LOAD_x", "x, an x, more", {"LOAD_x", "x", "an x"}},
      {"PELMAX", "7", "cd00180, STKc, kinases; more", {"cd00180", "STKc", "kinases"}},
      {"KOG", "KOG1", "whole, title.", {"KOG1", "KOG1", "whole, title."}},
      {"Pfam", "pfam1", "no separator", {"pfam1", "no separator", ""}},
  };
  for (const auto& [collection, accession, title, expected] : cases) {
    const OwnedEntry subject = profile(collection, accession, title);
    const std::string id = std::string("gnl|") + collection + "|" + accession;
    const Owned<SeqAlign, SeqAlignFree> align(alignment(id.c_str(), 5, 40, 1e-5));
    const auto hits = RPSBgetPelmaxHits(align.get());
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_EQ(hits[0].accession, expected[0]) << title;
    EXPECT_EQ(hits[0].short_name, expected[1]) << title;
    EXPECT_EQ(hits[0].definition, expected[2]) << title;
    EXPECT_EQ(hits[0].start, 5);
    EXPECT_EQ(hits[0].stop, 7);
    EXPECT_EQ(hits[0].score, 40);
  }
}

TEST(DomainFeatures, ScoresAreKeptWhereNoOtherUserObjectIs) {
  const Owned<SeqFeat, SeqFeatFree> feature(SeqFeatNew());
  EXPECT_EQ(GetPelmaxUserObjectScore(feature.get()), 0);
  // Asking for the object also makes it and ties it to the feature, as the score is then read
  // through the feature.
  UserObject* object = GetPelmaxUserObject(feature.get());
  ASSERT_NE(object, nullptr);
  AddFieldToPelmaxUserObject(object, "score", nullptr, 7, 0);
  EXPECT_EQ(GetPelmaxUserObjectScore(feature.get()), 7);
  // The object owns its type's text, so the old one is freed before another takes its place.
  Qel_MemFree(object->type->str);
  object->type->str = Qel_StringSave("another");
  // A foreign user object is neither replaced nor handed out.
  EXPECT_EQ(GetPelmaxUserObject(feature.get()), nullptr);
}

TEST(DomainFeatures, DomainsAreAddedOnceAndCanBeRemoved) {
  // Both profiles must live until the regions are made, because the definitions are read from
  // their titles. The second has an empty definition, which becomes "undefined PELMAX".
  const OwnedEntry first = profile("PELMAX", "1", "cd1, one, first domain; x");
  const OwnedEntry second = profile("PELMAX", "2", "cd2, two, ; x");
  AnnotatedRecord record(100);
  record.gene(on_dna(1, 9), "abc");
  SeqAlign* chain = alignment("gnl|PELMAX|1", 10, 40, 1e-5);
  chain->next = alignment("gnl|PELMAX|1", 10, 60, 1e-9);  // better
  chain->next->next = alignment("gnl|PELMAX|2", 10, 50, 1e-5);
  chain->next->next->next = alignment("gnl|PELMAX|1", 30, 20, 0.5);  // too weak
  const Owned<SeqAlign, SeqAlignSetFree> alignments(chain);
  // With a limit of 0.01 the hit with an e-value of 0.5 is left out and the other three become
  // features, in an annotation of their own behind that of the gene.
  AnnotateRegionsFromPELMAX(record.dna, alignments.get(), 0.01);
  SeqAnnot* added = record.dna->annot->next;
  ASSERT_NE(added, nullptr);
  EXPECT_EQ(added->desc->choice, ANNOTDESC_CREATE_DATE);

  const auto scores = [&] {
    // The features change between calls, so the index is built again each time before it is
    // searched.
    record.index();
    std::string text;
    FeatureIndexContext context;
    for (SeqFeat* feature = nullptr;
         (feature = GetNextPELMAXFeature(record.dna, feature, &context));) {
      text += std::to_string(GetPelmaxUserObjectScore(feature)) + " " +
              static_cast<char*>(feature->data.value.pointer_value) + "; ";
    }
    return text;
  };
  EXPECT_EQ(scores(), "40 first domain; 60 first domain; 50 undefined PELMAX; ");
  // Two hits of cd1 lie on the same place, 10 to 12, and the one with 60 wins over the one with
  // 40. The hit with 50 is on that place too but belongs to another domain.
  RemoveDuplicatePELMAXs(record.top());
  const std::string left = scores();
  EXPECT_NE(left.find("60 first domain"), std::string::npos) << left;
  EXPECT_NE(left.find("50 undefined PELMAX"), std::string::npos) << left;
  EXPECT_EQ(left.find("40"), std::string::npos) << left;

  FreePELMAXRegions(record.top());
  EXPECT_EQ(scores(), "");
  EXPECT_EQ(record.dna->annot->next, nullptr);  // the annotation is empty
  // The gene's annotation is untouched, so only domain features were removed.
  EXPECT_EQ(static_cast<SeqFeat*>(record.dna->annot->data)->data.choice, SEQFEAT_GENE);
}

}  // namespace
}  // namespace quorl
