/*
 * Tests the search for features by how they overlap a location. Two tests draw random extents and
 * compare the answer with a slow one worked out here; the others use small records whose answers
 * follow from the coordinates. In the tests with a record, index() comes after the last feature is
 * added, and only then are questions asked. Positions start at 0 and both ends belong to a
 * stretch, so on a circle of 400 bases -10..5 means the last ten and the first six.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <vector>

#include "objects/features/feature_definitions.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/features/overlap_links.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

// A stretch that may run over the origin: then `left` is below 0.
struct Stretch {
  int32_t left, right;
  bool minus;
  SeqFeat* gene = nullptr;
};

// Genes and questions for them.
class RandomGenes {
 public:
  RandomGenes(uint32_t seed, int32_t length) : random_(seed), length_(length) {}

  int32_t below(int32_t limit) { return int32_t(random_() % uint32_t(limit)); }
  Stretch stretch(int32_t longest) {
    const int32_t left = below(length_), right = left + below(longest);
    const bool minus = below(2) == 0;
    // Both ends move by the whole length, which keeps right - left: on 400 bases 390..405 becomes
    // -10..5.
    return right < length_ ? Stretch{left, right, minus}
                           : Stretch{left - length_, right - length_, minus};
  }
  // In one piece, with a gap, or in two pieces over the origin.
  SeqLoc* location(const Stretch& place) {
    const uint8_t strand = place.minus ? STRAND_MINUS : STRAND_PLUS;
    // A single base can't be divided, and a stretch over the origin can't be one interval, so
    // chance decides only for the rest: two in three stay whole.
    if (place.left == place.right || (place.left >= 0 && below(3) != 0)) {
      return on_dna(place.left, place.right, strand);
    }
    const bool over_origin = place.left < 0;
    // Away from the origin, 10..20 is cut into 10..15 and 16..20. Over it, -10..5 on 400 bases
    // becomes 390..399 and 0..5, so there the second piece starts at the cut itself.
    const int32_t cut = over_origin ? 0 : (place.left + place.right) / 2;
    SeqLoc* first = over_origin ? on_dna(place.left + length_, length_ - 1, strand)
                                : on_dna(place.left, cut, strand);
    SeqLoc* second = on_dna(cut + !over_origin, place.right, strand);
    // Pieces are listed in reading order, and the minus strand is read from the high end down.
    return place.minus ? joined(second, first) : joined(first, second);
  }

 private:
  std::mt19937 random_;
  const int32_t length_;
};

bool is_around(const Stretch& gene, const Stretch& query, int32_t shift) {
  return gene.left + shift <= query.left && gene.right + shift >= query.right;
}

// How much longer the shortest gene around the query is; -1 for none.
int32_t plain_search(const std::vector<Stretch>& genes, const Stretch& query, int32_t length) {
  int32_t best = -1;
  for (const Stretch& gene : genes) {
    // A gene over the origin lies on both sides of it.
    const bool around =
        is_around(gene, query, 0) || (gene.left < 0 && is_around(gene, query, length));
    // The excess is at least 0 for a gene around the query, so -1 is free to mean none. On 400
    // bases, gene -10..5 moved by 400 is 390..405 and holds 395..398 with 15 - 3 = 12 more.
    const int32_t more = gene.right - gene.left - (query.right - query.left);
    if (around && gene.minus == query.minus && (best < 0 || more < best)) best = more;
  }
  return best;
}

TEST(OverlappingFeatures, AreThoseOfAPlainSearch) {
  for (uint32_t seed = 0; seed < 60; ++seed) {
    const int32_t length = seed % 2 ? 4000 : 400;
    RandomGenes random(seed, length);
    const AnnotatedRecord record(length, true);
    std::vector<Stretch> genes;
    for (int32_t count = random.below(80); count >= 0; --count) {
      const int32_t longest = length / (random.below(4) == 0 ? 2 : 20);
      Stretch place = random.stretch(longest);
      place.gene = record.gene(random.location(place), "x");
      genes.push_back(place);
    }
    ASSERT_NE(record.index(), 0);
    for (int question = 0; question < 200; ++question) {
      const Stretch query = random.stretch(random.below(2) ? 4 : length / 10);
      const OwnedLocation location(random.location(query));

      FeatureIndexContext context;
      const SeqFeat* best = SeqMgrGetOverlappingFeature(location.get(), FEATDEF_GENE, nullptr,
                                                        nullptr, OVERLAP_CONTAINED, &context);
      const int32_t expected = plain_search(genes, query, length);
      // Genes of equal length may tie, so the excess is compared and not the gene. The context is
      // read only after a hit.
      ASSERT_EQ(best ? context.right - context.left - (query.right - query.left) : -1, expected)
          << "seed " << seed << ", " << query.left << ".." << query.right;

      // Multisets, so that a gene visited twice, say from both sides of the origin, makes the
      // comparison fail.
      std::multiset<const SeqFeat*> visited, touched;
      SeqMgrGetAllOverlappingFeatures(
          location.get(), FEATDEF_GENE, nullptr, OVERLAP_EXTREMES, &visited,
          [](SeqFeat* gene, FeatureIndexContext* found) {
            static_cast<decltype(visited)*>(found->user_data)->insert(gene);
            return true;
          });
      for (const Stretch& gene : genes) {
        const auto lies_on = [&](int32_t shift) {
          return gene.right + shift >= query.left && gene.left + shift <= query.right;
        };
        // If just one of the two runs over the origin, the gene is moved to the query's side: on
        // 400 bases 385..395 becomes -15..-5 and touches the query -10..5. If both do, they share
        // the origin and need no shift.
        const bool touches = lies_on(0) || ((gene.left < 0) != (query.left < 0) &&
                                            lies_on(gene.left < 0 ? length : -length));
        if (touches && gene.minus == query.minus) touched.insert(gene.gene);
      }
      ASSERT_EQ(visited, touched) << "seed " << seed;
    }
  }
}

TEST(OverlappingFeatures, AreLinkedToTheLastOneThatReachesThem) {
  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    std::vector<IndexedFeature> features(random() % 12);
    FeatureSelection selection;
    for (IndexedFeature& feature : features) {
      feature.left = int32_t(random() % 12);
      // Two in three features have 1 to 3 bases, the others up to 12, so that long ones can reach
      // past several short ones.
      feature.right = feature.left + int32_t(random() % 3 ? random() % 3 : random() % 12);
      selection.items.push_back(&feature);
    }
    // At the same start the longer feature goes first, so one that encloses another precedes it.
    // Equal extents may fall in either order, since links hold places and not features.
    std::ranges::sort(selection.items, {}, [](const IndexedFeature* item) {
      return std::pair(item->left, -item->right);
    });
    std::vector<int32_t> links(features.size(), -1);
    for (size_t i = 0; i < links.size(); ++i) {
      const IndexedFeature& outer = *selection.items[i];
      // A later i overwrites an earlier one, so the last feature that reaches j remains. For 0..9,
      // 1..2 and 4..5 the links are -1, 0 and 0: the second ends before the third begins.
      for (size_t j = i + 1; j < links.size(); ++j) {
        const IndexedFeature& item = *selection.items[j];
        // Starts don't decrease from here on, so no later item can be reached either.
        if (item.left > outer.right) break;
        links[j] = int32_t(i);
      }
    }
    link_overlaps(&selection);
    ASSERT_EQ(selection.links, links) << "round " << round;
  }
}

TEST(OverlappingFeatures, AreFoundByKindOfOverlap) {
  const AnnotatedRecord record(1000);
  // Two transcripts of three exons each, and a short one.
  const SeqFeat* first =
      record.rna(joined(on_dna(100, 199), on_dna(300, 399), on_dna(500, 599)), RNA_MRNA);
  const SeqFeat* second =
      record.rna(joined(on_dna(100, 199), on_dna(310, 399), on_dna(500, 619)), RNA_MRNA);
  const SeqFeat* single = record.rna(on_dna(320, 380), RNA_MRNA);
  record.index();
  struct Case {
    SeqLoc* query;
    int16_t overlap;
    const SeqFeat* found;
  };
  const auto three = [](int32_t second_exon, int32_t end) {
    return joined(on_dna(150, 199), on_dna(second_exon, 399), on_dna(500, end));
  };
  // At 210..220 the query is inside both long transcripts but in their first intron, so it is
  // contained without being a subset. Both fit there and at 312..318, and the first is expected,
  // which spans 500 bases against 520.
  const Case cases[] = {
      {on_dna(350, 700), OVERLAP_EXTREMES, second},
      {on_dna(350, 700), OVERLAP_CONTAINED, nullptr},
      {on_dna(210, 220), OVERLAP_CONTAINED, first},
      {on_dna(210, 220), OVERLAP_SUBSET, nullptr},
      {on_dna(312, 318), OVERLAP_SUBSET, first},
      {on_dna(600, 610), OVERLAP_SUBSET, second},
      {three(300, 550), OVERLAP_INTERNAL_BOUNDARIES, first},
      {three(310, 550), OVERLAP_INTERNAL_BOUNDARIES, second},
      {three(320, 550), OVERLAP_INTERNAL_BOUNDARIES, nullptr},
      {on_dna(200, 299), OVERLAP_INTERVALS, nullptr},
      {on_dna(190, 299), OVERLAP_INTERVALS, first},
      {on_dna(310, 399), OVERLAP_EQUAL_INTERVAL, second},
      {on_dna(320, 380), OVERLAP_EQUAL_EXTREMES, single},
      {on_dna(100, 619), OVERLAP_EQUAL_EXTREMES, second},
      {on_dna(100, 619, STRAND_MINUS), OVERLAP_EQUAL_EXTREMES, nullptr},
      {on_dna(100, 619), 7, nullptr},
  };
  for (const Case& test : cases) {
    const OwnedLocation query(test.query);
    const SeqFeat* found = SeqMgrGetOverlappingFeature(query.get(), FEATDEF_MRNA, nullptr, nullptr,
                                                       test.overlap, nullptr);
    EXPECT_EQ(found, test.found) << "case " << &test - cases;
  }
  // The measure is the excess at both ends: 320 - 100 and 599 - 380. Swapped, the longer one isn't
  // inside the shorter one, which gives -1.
  EXPECT_EQ(TestFeatOverlap(single, first, OVERLAP_CONTAINED), 220 + 219);
  EXPECT_EQ(TestFeatOverlap(first, single, OVERLAP_CONTAINED), -1);
}

// Only some kinds have a second item in the index for what lies behind the origin.
TEST(OverlappingFeatures, MayRunOverTheOriginOfACircle) {
  const AnnotatedRecord record(1000, true);
  const SeqFeat* coding = record.coding(joined(on_dna(900, 999), on_dna(0, 99)));
  const SeqFeat* mrna =
      record.rna(joined(on_dna(0, 199, STRAND_MINUS), on_dna(850, 999, STRAND_MINUS)), RNA_MRNA);
  record.index();
  // 890..960 overlaps the coding region but begins ten bases before it, so it isn't contained.
  const OwnedLocation end(on_dna(950, 960)), start(on_dna(50, 60)), outside(on_dna(890, 960)),
      end_on_minus(on_dna(900, 999, STRAND_MINUS));
  EXPECT_EQ(SeqMgrGetOverlappingCDS(end.get(), nullptr), coding);
  EXPECT_EQ(SeqMgrGetOverlappingCDS(start.get(), nullptr), coding);
  EXPECT_EQ(SeqMgrGetOverlappingCDS(outside.get(), nullptr), nullptr);
  EXPECT_EQ(SeqMgrGetOverlappingmRNA(end_on_minus.get(), nullptr), mrna);
}

// Positions that begin anew at the origin are in order, others are not.
TEST(OverlappingFeatures, OfAWholeCircleLieAroundItsOrigin) {
  const AnnotatedRecord record(1000, true);
  const SeqFeat* plasmid = record.gene(on_dna(0, 999), "all");
  record.index();
  // Counted over the origin this is -50..49, which by plain numbers isn't inside 0..999, yet the
  // gene of the whole circle must be found.
  const OwnedLocation over_origin(joined(on_dna(950, 999), on_dna(0, 49)));
  EXPECT_EQ(SeqMgrGetOverlappingGene(over_origin.get(), nullptr), plasmid);
  EXPECT_EQ(SeqMgrGetOverlappingGene(OwnedLocation(on_dna(10, 20)).get(), nullptr), plasmid);
}

TEST(OverlappingFeatures, LieInTheIntronsOfAGeneOverTheOrigin) {
  const AnnotatedRecord record(1000, true);
  const SeqFeat* gene =
      record.gene(joined(on_dna(700, 750), on_dna(800, 999), on_dna(0, 99)), "gene");
  // Its parts step down twice on the plus strand, whereas a location over the origin steps down
  // once. So 430..440 must not count as its intron.
  record.gene(joined(on_dna(500, 550), on_dna(400, 420), on_dna(300, 310)), "disordered");
  record.index();
  const OwnedLocation in_intron(on_dna(760, 770)), between(on_dna(430, 440));
  EXPECT_EQ(SeqMgrGetOverlappingGene(in_intron.get(), nullptr), gene);
  EXPECT_EQ(SeqMgrGetOverlappingGene(between.get(), nullptr), nullptr);
}

// A gene on both strands is no gene of what merely lies between its parts.
TEST(OverlappingFeatures, MayBeTransSpliced) {
  const AnnotatedRecord record(1000);
  SeqFeat* gene = record.gene(joined(on_dna(100, 199), on_dna(400, 499, STRAND_MINUS)), "rps12");
  record.index();
  const OwnedLocation on_minus(on_dna(420, 450, STRAND_MINUS)), between(on_dna(250, 300)),
      on_plus(on_dna(420, 450));
  EXPECT_EQ(SeqMgrGetOverlappingGene(on_minus.get(), nullptr), nullptr);
  // The record isn't indexed again, so the lookup has to take the exception from the feature at
  // the time of the question.
  gene->except = true;
  gene->except_text = Qel_StringSave("Trans-splicing");
  EXPECT_EQ(SeqMgrGetOverlappingGene(on_minus.get(), nullptr), gene);
  EXPECT_EQ(SeqMgrGetOverlappingGene(on_plus.get(), nullptr), nullptr);
  EXPECT_EQ(SeqMgrGetOverlappingGene(between.get(), nullptr), nullptr);
}

// Two selections may hold the same features, at other places.
TEST(OverlappingFeatures, OfSeveralSelectionsDontMix) {
  const AnnotatedRecord record(10000);
  record.rna(on_dna(0, 5000), RNA_TRNA);
  for (int32_t i = 1; i < 20; ++i) record.rna(on_dna(100 * i, 100 * i + 20), RNA_RRNA);
  const SeqFeat* last = record.rna(on_dna(3000, 3100), RNA_TRNA);
  record.index();
  const FeatureSelection transfer = SeqMgrBuildFeatureIndex(record.dna, 0, FEATDEF_TRNA);
  const FeatureSelection all = SeqMgrBuildFeatureIndex(record.dna, SEQFEAT_RNA, 0);
  EXPECT_EQ(transfer.items.size(), 2u);
  EXPECT_EQ(all.items.size(), 21u);
  const OwnedLocation inside(on_dna(3010, 3020)), beside(on_dna(3200, 3210));
  int32_t position = 0;
  EXPECT_EQ(SeqMgrGetOverlappingFeature(inside.get(), FEATDEF_TRNA, &transfer, &position,
                                        OVERLAP_CONTAINED, nullptr),
            last);
  EXPECT_EQ(position, 2);
  // The last item that starts before 3200 is 3000..3100, which ends too early, so the search has
  // to get back to 0..5000. That item is second in one selection and 21st in the other, so links
  // of one would mislead in the other.
  for (const FeatureSelection* selection : {&transfer, &all}) {
    FeatureIndexContext context;
    ASSERT_TRUE(SeqMgrGetOverlappingFeature(beside.get(), FEATDEF_TRNA, selection, &position,
                                            OVERLAP_CONTAINED, &context));
    EXPECT_EQ(position, 1);
    EXPECT_EQ(context.right, 5000);
  }
  EXPECT_EQ(SeqMgrGetFeatureInIndex(record.dna, transfer, 2, nullptr), last);
  EXPECT_EQ(SeqMgrGetFeatureInIndex(record.dna, transfer, 3, nullptr), nullptr);
}

}  // namespace
}  // namespace quorl
