/*
 * Builds small maps in memory and checks what is read from them: rulers, gene names and places,
 * contigs, alignments, drawable items and bands. Two helpers wrap values in user objects, whose
 * type and label tell what a descriptor or annotation holds. Locations name other sequences by
 * identifier, so the owners of parts and contigs stay in scope while they are looked up. Many
 * results are positions, moved from a sequence to a stretch of a map or to a drawing offset.
 */
#include <gtest/gtest.h>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "record_utils/maps/aligned_summary.h"
#include "record_utils/maps/contig_places.h"
#include "record_utils/maps/equivalent_maps.h"
#include "record_utils/maps/map_genes.h"
#include "record_utils/maps/map_items.h"
#include "record_utils/maps/map_scale.h"
#include "seqaccess/records/map_records.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

// The single field gets a label but no value: a caller that needs one sets `choice` together with
// the matching member of `data`. The caller owns the result until it hands it to a descriptor
// list, an annotation or an owner.
UserObject* new_object(const char* type, const char* label) {
  UserObject* object = UserObjectNew();
  object->type = ObjectIdNew();
  object->type->str = Qel_StringSave(type);
  object->data = UserFieldNew();
  object->data->label = ObjectIdNew();
  object->data->label->str = Qel_StringSave(label);
  return object;
}

// The annotation keeps the head of the chain, and the true flag in its descriptor marks all
// alignments in that chain as history.
SeqAnnot* history_annotation(SeqAlign* aligns) {
  SeqAnnot* annot = SeqAnnotNew();
  annot->type = ANNOT_ALIGN;
  annot->data = aligns;
  UserObject* object = new_object("Hist Seqalign", "Hist Seqalign");
  object->data->choice = USERFIELD_BOOL;
  object->data->data.bool_value = true;
  annot->desc = ValNodeAddPointer(nullptr, ANNOTDESC_USER, object);
  return annot;
}

TEST(Maps, HaveRoundRulers) {
  // The values agree with a hundred times the argument, rounded up to 1, 2 or 5 with zeros: 300
  // gives 500, 100 stays, and 150000000 gives 200000000.
  EXPECT_EQ(calculate_ruler(3), 500);
  EXPECT_EQ(calculate_ruler(1), 100);
  EXPECT_EQ(calculate_ruler(1500000), 200000000);
  EXPECT_EQ(map_unit_label(12345, nullptr, true), "12K");
  EXPECT_EQ(map_unit_label(999, nullptr, true), "999");
  int32_t height = 10;
  // Only the first argument differs between the two calls: 105 is close enough to 100 to stay in
  // the stack, 150 is not. The height is read after both.
  EXPECT_FALSE(start_new_stack(105, 100, 1, &height, 20));
  EXPECT_TRUE(start_new_stack(150, 100, 1, &height, 20));
  EXPECT_EQ(height, 20);
}

TEST(Maps, FindGenesByAllTheirNames) {
  AnnotatedRecord record(100, false, SETCLASS_EQUIV);
  SeqFeat* gene = record.gene(on_dna(40, 60), "catA");
  record_of<GeneRef>(gene->data)->syn = ValNodeAddPointer(nullptr, 0, Qel_StringSave("tomA"));
  record.gene(on_dna(10, 20), "dogB");
  Bioseq* second = record.add_sequence("lcl|second", 100, true);
  GeneRef* data = GeneRefNew();
  data->locus = Qel_StringSave("catA");
  AnnotatedRecord::add(second, SEQFEAT_GENE, data, interval("lcl|second", 70, 75));

  // Names come gene by gene, locus before synonyms, in the order the genes were added and not by
  // position. The second catA is kept, as duplicates are not removed.
  EXPECT_EQ(BuildGeneList(record.top()),
            (std::vector<std::string>{"catA", "tomA", "dogB", "catA"}));
  // A part of a name finds nothing, while case is ignored and synonyms count. With two queries
  // `best` is the place of the first, from 40, and the outer bounds cover both genes, 10 to 60.
  EXPECT_FALSE(get_location_for_query(record.top(), {{"cat"}}));
  auto place = get_location_for_query(record.top(), {{"TOMA"}, {"dogb"}});
  ASSERT_TRUE(place);
  EXPECT_EQ(place->best.left, 40);
  EXPECT_EQ(place->left, 10);
  EXPECT_EQ(place->right, 60);

  // The second map is searched first.
  UserObject* order = new_object("Equiv Search Priority", "Priorities");
  order->data->choice = USERFIELD_INTS;
  // `num` must equal the length of the array. The priorities follow the order of the sequences,
  // and the lower number goes first: 5 for the first map, 1 for the second, whose catA starts at
  // 70.
  order->data->num = 2;
  order->data->data.pointer_value = array_of<int32_t>({5, 1});
  SeqDescrAddPointer(&record.set()->descr, DESCR_USER, order);
  place = get_location_for_query(record.top(), {{"catA"}});
  ASSERT_TRUE(place);
  EXPECT_EQ(place->best.left, 70);
}

// The map has no features: what is known of it stands in the records of its parts.
TEST(Maps, ShowTheGenesOfTheirParts) {
  const AnnotatedRecord part(100);
  part.gene(on_dna(40, 60), "catA");
  // The unknown segment fills positions 0 to 9 of the map, and the part follows from its base 30
  // on. A gene at 40 to 60 therefore lies at 10 + (40 - 30) = 20 to 10 + (60 - 30) = 40.
  SeqLoc* segments = interval("lcl|unknown", 0, 9);
  segments->next = on_dna(30, 99);
  const OwnedEntry map = make_assembled("lcl|map", REPR_SEG, segments, 80);
  EXPECT_EQ(BuildGeneList(map.get()), std::vector<std::string>{"catA"});
  const auto place = get_location_for_query(map.get(), {{"catA"}});
  ASSERT_TRUE(place);
  EXPECT_EQ(place->best.left, 20);
  EXPECT_EQ(place->best.right, 40);
  const auto genes = load_gdata_marks(part.top(), nullptr, 0, {{"CATA"}});
  ASSERT_EQ(genes.size(), 1u);
  EXPECT_EQ(genes[0].right, 60) << "on its own sequence";
}

TEST(Maps, LeadToTheirContigsByProportion) {
  const OwnedEntry map = make_sequence("gnl|MIT|1", std::string(100, 'A'));
  const OwnedEntry contig = make_sequence("lcl|contig", std::string(1000, 'A'));
  const OwnedEntry other = make_sequence("lcl|other", std::string(10, 'A'));
  sequence_of(map)->hist = SeqHistNew();
  sequence_of(map)->hist->assembly =
      make_standard({{interval("gnl|MIT|1", 50, 99), interval("lcl|contig", 0, 999)},
                     {interval("lcl|other", 0, 9), interval("gnl|MIT|1", 0, 49)}});
  const OwnedLocation stretch(interval("gnl|MIT|1", 40, 59));
  const Owned<SeqLoc, SeqLocSetFree> places(FindContigList(stretch.get()));
  ASSERT_TRUE(places && places->next && !places->next->next);
  // The stretch is split at 50, and the part on `other` comes first although its alignment is
  // second. Five map bases share one base there, so 40 to 49 become 8 to 9. On the contig each map
  // base takes 20, so offsets 0 to 9 become 0 to 180: the last base is scaled, not the end behind
  // it.
  EXPECT_EQ(SeqLocStart(places.get()), 8);
  EXPECT_EQ(SeqLocStop(places.get()), 9);
  EXPECT_EQ(SeqLocStart(places->next), 0);
  EXPECT_EQ(SeqLocStop(places->next), 180);
  EXPECT_EQ(FindContigList(nullptr), nullptr);
}

TEST(Maps, SummariseWhatWasAligned) {
  const OwnedEntry map = make_sequence("lcl|map", std::string(100, 'A'));
  const OwnedEntry relative = make_sequence("lcl|relative", std::string(100, 'A'));
  const auto aligned = [](int32_t start, int32_t length, double bits) {
    SeqAlign* align = make_dense({"map", "relative"}, {start, start}, {length});
    for (const auto& [name, value] : {std::pair("bit_score", bits), std::pair("e_value", 0.1)}) {
      Score* score = ScoreNew();
      score->id = ObjectIdNew();
      score->id->str = Qel_StringSave(name);
      score->choice = SCORE_REAL;
      score->value.real_value = value;
      score->next = align->score;
      align->score = score;
    }
    return align;
  };
  // All three alignments join in one summary with the highest bit score, 90. The ranges 10-19 and
  // 15-24 overlap and merge into 10-24, while 50-59 stays apart, which makes two covered ranges.
  SeqAlign* aligns = aligned(10, 10, 45);
  aligns->next = aligned(15, 10, 90);
  aligns->next->next = aligned(50, 10, 10);
  sequence_of(map)->annot = history_annotation(aligns);
  const MapSummary summary = collect_repeats_and_align(sequence_of(map));
  ASSERT_EQ(summary.aligned.size(), 1u);
  const AlignedSummary& one = summary.aligned[0];
  EXPECT_EQ(one.id, "relative");
  EXPECT_EQ(one.score, 90);
  EXPECT_EQ(one.status, 3);
  EXPECT_EQ(one.extremes.right, 59);
  ASSERT_EQ(one.covered.size(), 2u);
  EXPECT_EQ(one.covered[0].right, 24);
}

TEST(Maps, ShowWhatLiesAlongAStretch) {
  AnnotatedRecord record(100);
  record.gene(on_dna(40, 60), "catA");
  record.gene(on_dna(90, 95), "dogB");
  record.coding(joined(on_dna(40, 45), on_dna(52, 60)));
  MapSelection selection;
  selection.subtypes.set(FEATDEF_GENE).set(FEATDEF_CDS);
  selection.landmarks = {"catA"};
  const OwnedLocation stretch(on_dna(30, 69));
  // Positions are counted from the start of the stretch and moved by 1000, so 40 becomes 1000 + 40
  // - 30 = 1010. The gene at 90 lies outside and is left out, and the joined coding region keeps
  // its two intervals.
  const auto items = CollectItemForSeqLoc(record.entity(), stretch.get(), 1000, selection);
  std::string text;
  for (const MapItem& item : items) {
    text += item.label + (item.is_landmark ? "!" : "") + " " + std::to_string(item.extremes.left) +
            "-" + std::to_string(item.extremes.right) + "/" +
            std::to_string(item.intervals.size()) + "\n";
  }
  EXPECT_EQ(text, "dna 1000-1039/0\ncatA! 1010-1030/1\nCDS 1010-1030/2\n");
}

TEST(Maps, TakeItemsOutByTheirKind) {
  AnnotatedRecord record(100);
  SeqFeat* numbered = record.gene(on_dna(40, 60), "123");
  record.gene(on_dna(62, 64), "dogB");
  record.coding(on_dna(70, 71));
  auto* bin = DbtagNew();
  bin->db = Qel_StringSave("1000:1 Bin");
  bin->tag = ObjectIdNew();
  bin->tag->id = 17;
  record_of<GeneRef>(numbered->data)->db = ValNodeAddPointer(nullptr, 0, bin);
  MapSelection selection;
  selection.subtypes.set(FEATDEF_GENE).set(FEATDEF_CDS);
  const OwnedLocation all(on_dna(0, 99));
  auto items = CollectItemForSeqLoc(record.entity(), all.get(), 0, selection);
  ASSERT_EQ(items.size(), 4u);
  // Extraction moves the matching items out of `items`, so each call works on what the last one
  // left: four items, then three, then two. The limit of 2 takes the coding region of two bases
  // and leaves dogB with three.
  const auto genes = extract_node_list(
      &items, {.type = OBJ_SEQFEAT, .subtype = FEATDEF_GENE, .genes = MapItemKind::kNumberedGene});
  ASSERT_EQ(genes.size(), 1u);
  EXPECT_EQ(genes[0].bin_order, 17);
  EXPECT_EQ(extract_lollipop_feature(&items, 2).size(), 1u);
  EXPECT_EQ(items.size(), 2u);  // the sequence and the other gene

  const auto found = load_gdata_marks(record.top(), all.get(), 0, {{"dogB"}});
  const auto marks = convert_gdata_to_featnode(found, all.get(), 1000);
  ASSERT_EQ(marks.size(), 1u);
  EXPECT_EQ(marks[0].extremes.left, 1062);
  EXPECT_TRUE(marks[0].is_landmark);
}

TEST(Maps, KnowTheSitesAndTheHistoryOfOtherSequences) {
  const OwnedEntry map = make_sequence("lcl|map", std::string(100, 'A'));
  const OwnedEntry clone = make_sequence("lcl|clone", std::string(100, 'A'));
  SeqAlign* aligns = make_dense({"map", "clone"}, {60, 0}, {1});
  // This mark is aligned second but comes first in the result, as marks are ordered by position:
  // 30 - 20 = 10 goes before 60 - 20 = 40. Both belong to one entry for the clone.
  aligns->next = make_dense({"map", "clone"}, {30, 9}, {1});
  SeqAnnot* annot = SeqAnnotNew();
  annot->type = ANNOT_ALIGN;
  annot->data = aligns;
  UserObject* object = new_object("SegMap STS Alignment", "SegMap STS Alignment");
  object->data->choice = USERFIELD_INT;
  object->data->data.int_value = 2;
  annot->desc = ValNodeAddPointer(nullptr, ANNOTDESC_USER, object);
  sequence_of(map)->annot = annot;
  const OwnedLocation stretch(interval("lcl|map", 20, 79));
  const auto marked = CollectSegMapSTSAlign(sequence_of(map), stretch.get(), 0);
  ASSERT_EQ(marked.size(), 1u);
  EXPECT_EQ(marked[0].id, "clone");
  ASSERT_EQ(marked[0].marks.size(), 2u);
  EXPECT_EQ(marked[0].marks[0].position, 10);
  EXPECT_EQ(marked[0].marks[1].kind, 2);

  UserObject* history = new_object("History", "");
  // This field is known by a number, so the text label from the helper is freed and replaced by a
  // fresh identifier without text.
  ObjectIdFree(history->data->label);
  history->data->label = ObjectIdNew();
  history->data->label->id = 2;
  history->data->choice = USERFIELD_INT;
  history->data->data.int_value = 15;
  SeqDescrAddPointer(&sequence_of(map)->descr, DESCR_USER, history);
  // The number alone is not enough: 15 is known only together with its database.
  for (const auto& [id, known] : {std::pair("gnl|flybase|15", true),
                                  {"gnl|flybase|16", false},
                                  {"kx|15", false},
                                  {"lcl|15", false}}) {
    EXPECT_EQ(sequence_has_alignment(sequence_of(map), parse_id(id).get()), known) << id;
  }
}

TEST(Maps, BandsAreToldByTheirObjects) {
  const Owned<UserObject, UserObjectFree> centromere(new_object("CEN", "x"));
  // The type alone decides here, as the field has no value; the band below needs the text in its
  // field as well.
  EXPECT_EQ(get_band_type(centromere.get()), Band::centromere);
  const Owned<UserObject, UserObjectFree> band(new_object("band", "BandType"));
  band->data->choice = USERFIELD_STR;
  band->data->data.pointer_value = Qel_StringSave("GiemsaPos");
  EXPECT_EQ(get_band_type(band.get()), Band::giemsa_positive);
  EXPECT_EQ(get_band_type(nullptr), Band::none);
}

}  // namespace
}  // namespace quorl
