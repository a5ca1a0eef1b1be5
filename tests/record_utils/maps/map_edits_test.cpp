/*
 * Edits restriction maps, numbered features and stretches of sequence, and places items on the
 * lines of a drawn map. Most edits report success as a bool, and the tests pair each accepted one
 * with a refused one at the border, such as a site equal to the length. Items are counted from 0,
 * so taking one out moves those behind it forward.
 */
#include <gtest/gtest.h>

#include "objects/descriptor.h"
#include "record_utils/maps/enzymes.h"
#include "record_utils/maps/map_lines.h"
#include "record_utils/maps/numbered_items.h"
#include "record_utils/maps/replaced_stretch.h"
#include "record_utils/maps/restriction_map.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/records/map_records.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

// Gives the sites in the order in which they are stored, without sorting, so that the test can
// check that order.
std::vector<int32_t> sites_on(const SeqFeat* enzyme) {
  std::vector<int32_t> sites;
  each_point(record_of<PackSeqPnt>(enzyme->location), [&](int32_t site) { sites.push_back(site); });
  return sites;
}

TEST(RestrictionMap, KeepsTheSitesOfEachEnzymeInOrder) {
  const OwnedEntry entry = make_assembled("lcl|plasmid", REPR_MAP, nullptr, 5000);
  Bioseq* map = sequence_of(entry);
  for (int32_t i = 0; i < 150; ++i) {  // more than one block of points
    // Since 37 and 150 share no factor, each site from 0 to 149 comes once but out of order: 0,
    // 37, 74, 111, 148, 35.
    EXPECT_TRUE(insert_new_rsite(map, "EcoRI", (i * 37) % 150));
  }
  EXPECT_TRUE(insert_new_rsite(map, "SmaI", 7));
  // The last site on a map of 5000 is 4999.
  EXPECT_FALSE(insert_new_rsite(map, "SmaI", 5000));
  const SeqFeat* enzyme = sequence_map(map);
  ASSERT_TRUE(enzyme && enzyme->next && !enzyme->next->next);
  std::vector<int32_t> sites = sites_on(enzyme);
  EXPECT_EQ(sites.size(), 150u);
  EXPECT_TRUE(std::ranges::is_sorted(sites));
  EXPECT_TRUE(delete_rsite(map, "ecori", 149));
  EXPECT_FALSE(delete_rsite(map, "EcoRI", 149));
  EXPECT_EQ(sites_on(enzyme).back(), 148);
  // The last argument is the number of the site and not its position: the only site of SmaI lies
  // at 7. With it the enzyme's feature goes, too.
  EXPECT_TRUE(delete_rsite(map, "SmaI", 0));
  EXPECT_EQ(sequence_map(map)->next, nullptr);

  const OwnedEntry letters = make_sequence("lcl|letters", "ACGT");
  EXPECT_FALSE(insert_new_rsite(sequence_of(letters), "EcoRI", 1));
}

TEST(RestrictionMap, FragmentsMayLieOverTheOrigin) {
  const OwnedId id = parse_id("lcl|plasmid");
  // Negative positions count back from the end: -10 is 90, so the fragment is 90 to 99 and then 0
  // to 4, 15 residues in two parts.
  const OwnedLocation over(make_range(-10, 4, 100, id.get()));
  EXPECT_EQ(SeqLocLen(over.get()), 15);
  EXPECT_EQ(SeqLocStart(SeqLocFindNext(over.get(), nullptr)), 90);
  const OwnedLocation plain(make_range(5, -1, 100, id.get()));
  EXPECT_EQ(plain->choice, SEQLOC_INT);
  EXPECT_EQ(SeqLocStop(plain.get()), 99);
  EXPECT_EQ(make_range(5, 100, 100, id.get()), nullptr);
}

TEST(RestrictionMap, SitesMayHaveAmbiguousLetters) {
  // Each row lists all that fits its base. An ambiguous base fits itself and plain bases but no
  // other ambiguous letter, so N and R don't match.
  const struct {
    char base;
    const char* fitting;
  } rows[] = {{'A', "ADHMNRVW"}, {'T', "TBDHKNWY"}, {'B', "BGTC"}, {'N', "NAGTC"}, {'-', "-"}};
  for (const auto& [base, fitting] : rows) {
    for (const char letter : std::string_view("ABCDGHKMNRSTVWY-")) {
      const bool fits = std::string_view(fitting).find(letter) != std::string_view::npos;
      EXPECT_EQ(check_match(base, letter), fits) << base << letter;
    }
  }
}

// The index of features goes, too: it would still lead to one that is freed.
TEST(NumberedItems, AreTakenOutOfTheirRecord) {
  AnnotatedRecord record(100);
  for (const char* locus : {"catA", "catB", "catC"}) record.gene(on_dna(0, 25), locus);
  record.index();
  SeqFeat* const last = get_bsp_feat(record.dna, 2);
  ASSERT_NE(last, nullptr);
  EXPECT_TRUE(DelNthFeat(record.dna, 1));
  // With catB gone, catC moves from number 2 to 1, and number 2 no longer exists.
  EXPECT_EQ(get_bsp_feat(record.dna, 1), last);
  EXPECT_FALSE(DelNthFeat(record.dna, 2));
  EXPECT_EQ(SeqMgrFeaturesAreIndexed(record.entity()), 0);
  EXPECT_TRUE(DelNthFeat(record.dna, 0));
  EXPECT_EQ(get_bsp_feat(record.dna), last);
  EXPECT_FALSE(DeleteNthAlign(record.dna, 0));
}

TEST(ReplacedStretch, KeepsTheNumbersOfBothEnds) {
  const OwnedEntry target = make_sequence("lcl|target", "AAAACCCCAA");
  const OwnedEntry source = make_sequence("lcl|source", "GGTTTTTTTTTTTTTCGG");
  Bioseq* changed = sequence_of(target);
  NumReal* scale = NumRealNew();
  scale->a = 2;
  auto* numbering = new_record<Numbering>();
  numbering->choice = NUMBERING_REAL;
  numbering->data.pointer_value = scale;
  SeqDescrAddPointer(&changed->descr, DESCR_NUM, numbering);
  const SeqId *to = changed->id, *from = sequence_of(source)->id;
  // The source has 18 letters, so 99 is outside it; a refusal must leave the target as it was.
  EXPECT_FALSE(SeqLocReplace(to, 4, 7, from, 2, 99, STRAND_PLUS));
  EXPECT_EQ(changed->length, 10);
  // Four letters give way to 14, so 10 becomes 20. The stretch is thirteen T and a C, which reads
  // as G and thirteen A on the minus strand.
  EXPECT_TRUE(SeqLocReplace(to, 4, 7, from, 2, 15, STRAND_MINUS));
  EXPECT_EQ(changed->length, 20);
  // Twice the residues now share the same range of numbers, so the step falls from 2 to 2 * 10 /
  // 20 = 1.
  EXPECT_EQ(getBioseqNumbering(changed)->a, 1);
  const auto* data = static_cast<const ByteStore*>(changed->seq_data);
  EXPECT_EQ(std::string(data->content.begin(), data->content.end()), "AAAAGAAAAAAAAAAAAAAA");
}

TEST(MapLines, HoldWhatDoesNotTouch) {
  MapLines lines;
  // Each call also puts its item on the line it returns, so later answers depend on earlier ones.
  // Between 10 and 12 only residue 11 is free, between 10 and 13 there are two.
  EXPECT_EQ(find_f_pos({0, 10}, &lines, 2), 0u);
  EXPECT_EQ(find_f_pos({12, 20}, &lines, 2), 1u);  // one residue too near
  EXPECT_EQ(find_f_pos({13, 20}, &lines, 2), 0u);
  const MapStretch group[] = {{30, 40}, {15, 50}};
  EXPECT_EQ(find_group_pos(group, &lines, 2), 1u);  // its second item has room on a new line only
  EXPECT_EQ(lines.size(), 3u);
}

}  // namespace
}  // namespace quorl
