/*
 * Checks what an editor selects: the selection kept by the object manager, the pieces of edited
 * items, the comparison of their regions and the stepping through pattern matches. The selection
 * is global, so tests that fill it clear it at their end; otherwise it would leak into the next
 * test and outlive the sequences it names. ObjMgrSelect starts a new selection, ObjMgrAlsoSelect
 * adds to it, and AfterAlsoSelect then joins regions of the same item.
 */
#include "align/editor/selection.h"

#include <gtest/gtest.h>

#include "align/editor/pattern_marks.h"
#include "align/editor/regions.h"
#include "objects/features/feature.h"
#include "objmgr/registry.h"
#include "runtime/errors/messages.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

TEST(EditorSelection, RegionsOfAnItemThatOverlapOrTouchBecomeOne) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(100, 'A'));
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
  // Ends are inclusive: 10 to 20 and 21 to 30 share no position but leave none between them, so
  // they become 10 to 30. In the last case the second region contains the first.
  const struct {
    std::pair<int32_t, int32_t> first, second, expected;
  } cases[] = {{{10, 20}, {21, 30}, {10, 30}},
               {{10, 20}, {15, 30}, {10, 30}},
               {{12, 18}, {10, 20}, {10, 20}}};
  for (const auto& test : cases) {
    ObjMgrSelect(entity, 1, OBJ_BIOSEQ, REGION_LOCATION,
                 interval("lcl|a", test.first.first, test.first.second));
    ObjMgrAlsoSelect(entity, 1, OBJ_BIOSEQ, REGION_LOCATION,
                     interval("lcl|a", test.second.first, test.second.second));
    AfterAlsoSelect();
    EXPECT_EQ(checkOMss_for_itemtype(OBJ_BIOSEQ), 1);
    const SelStruct* left = getOMselect_for_itemtype(OBJ_BIOSEQ);
    ASSERT_NE(left, nullptr);
    EXPECT_EQ(SeqLocStart(left->region), test.expected.first);
    EXPECT_EQ(SeqLocStop(left->region), test.expected.second);
    EXPECT_EQ(getminpos_fromOMselect(OBJ_BIOSEQ), test.expected.first);
    // Nothing of this type is selected, which gives -1 rather than position 0.
    EXPECT_EQ(getminpos_fromOMselect(OBJ_SEQFEAT), -1);
  }

  // The manager doesn't see that an editor moves the end of one.
  ObjMgrSelect(entity, 1, OBJ_BIOSEQ, REGION_LOCATION, interval("lcl|a", 10, 20));
  ObjMgrAlsoSelect(entity, 1, OBJ_BIOSEQ, REGION_LOCATION, interval("lcl|a", 40, 50));
  ObjMgrAlsoSelect(entity, 2, OBJ_BIOSEQ, REGION_LOCATION, interval("lcl|a", 15, 60));
  // The first region now reaches 45 and overlaps 40 to 50, so the two join to 10 to 50. The region
  // of item 2 overlaps as well but stays, because only regions of one item are joined.
  static_cast<SeqInt*>(ObjMgrGetSelected()->region->data.pointer_value)->to = 45;
  EXPECT_TRUE(AfterAlsoSelect());
  EXPECT_EQ(GetNumberObjMgrSelect(), 2);
  EXPECT_EQ(getminpos_fromOMselect(OBJ_BIOSEQ), 10);
  for (const SelStruct& item : each(ObjMgrGetSelected())) {
    EXPECT_EQ(SeqLocStop(item.region), item.itemID == 1 ? 50 : 60);
  }
  // Equal positions of two sequences are two regions.
  ObjMgrSelect(entity, 1, OBJ_SEQFEAT, REGION_LOCATION, interval("lcl|a", 10, 20));
  ObjMgrAlsoSelect(entity, 1, OBJ_SEQFEAT, REGION_LOCATION, interval("lcl|b", 15, 30));
  EXPECT_FALSE(AfterAlsoSelect());
  EXPECT_EQ(GetNumberObjMgrSelect(), 2);
  ObjMgrDeSelectAll();
  // An empty selection is no error; there is simply nothing to join.
  EXPECT_FALSE(AfterAlsoSelect());
  EXPECT_EQ(is_selectedbyID(entity, 1, OBJ_BIOSEQ), nullptr);
}

TEST(EditorSelection, ItemsAreFoundAndRemovedByTheirPieces) {
  EditedItems items;
  items.push_back({3, {}});
  for (const auto& [from, to] : {std::pair(10, 19), {30, 39}}) {
    SelEdStruct piece;
    piece.entity_id = 1;
    piece.item_id = 7;
    piece.region.reset(interval("lcl|a", from, to));
    items[0].pieces.push_back(std::move(piece));
  }
  // A type of 255 also finds the item stored under type 3, while type 4 finds nothing. The
  // position picks the piece: 35 lies in the second, 25 in neither.
  EXPECT_EQ(get_feat_fromid(items, 255, 1, 7, 35), &items[0].pieces[1]);
  EXPECT_EQ(get_feat_fromid(items, 3, 1, 7, 25), nullptr);
  EXPECT_EQ(get_feat_fromid(items, 4, 1, 7, -1), nullptr);
  // Item 8 has no piece here, so hiding it must leave item 7 as it is.
  set_seqvisible(&items[0].pieces, 1, 8, false);
  EXPECT_TRUE(is_seqvisible(items[0].pieces, 1, 7));
  set_seqvisible(&items[0].pieces, 1, 7, false);
  EXPECT_FALSE(is_seqvisible(items[0].pieces, 1, 7));
  SelEdStruct piece;
  piece.entity_id = 1;
  piece.item_id = 7;
  piece.region.reset(interval("lcl|a", 18, 32));
  // The region 18 to 32 touches both pieces but lies within neither, so nothing is removed. With
  // 32 to 33 the second piece contains it, and the whole item goes, first piece included.
  EXPECT_FALSE(del_ssp_fromid(&items, 255, piece));
  piece.region.reset(interval("lcl|a", 32, 33));
  EXPECT_TRUE(del_ssp_fromid(&items, 255, piece));
  EXPECT_TRUE(items.empty());

  for (const uint16_t entity : {1, 2, 1}) {
    items.push_back({3, {}});
    items.back().pieces.emplace_back().entity_id = entity;
  }
  // Both the first and the last item belong to entity 1, so removal has to go on after the first
  // hit.
  SeqfeatlistFree_fromID(&items, 1);
  ASSERT_EQ(items.size(), 1u);
  EXPECT_EQ(items[0].pieces[0].entity_id, 2);
}

TEST(EditorRegions, MayShareTheirEnds) {
  const OwnedLocation region(interval("lcl|a", 10, 20));
  // The region compared is 10 to 20, and a single shared end already counts as overlap. The case
  // that starts at 20 therefore both overlaps and is behind. The last value is 20 - from + 1 if
  // the other starts after 10: 6 for 15, 1 for 20, 0 for 21 and -4 for 25. It is also 0 if the
  // other starts at 10 or earlier, so 0 alone doesn't tell the two apart.
  const struct {
    int32_t from, to;
    bool lies_within, overlaps, is_behind, ends_before;
    int32_t shared_start;
  } cases[] = {{10, 20, true, true, false, false, 0},  {9, 12, false, true, false, false, 0},
               {5, 10, false, true, false, true, 0},   {15, 30, false, true, false, false, 6},
               {20, 30, false, true, true, false, 1},  {21, 30, false, false, true, false, 0},
               {25, 30, false, false, true, false, -4}};
  for (const auto& test : cases) {
    const OwnedLocation other(interval("lcl|a", test.from, test.to));
    EXPECT_EQ(include_ssp(region.get(), other.get()), test.lies_within) << test.from;
    EXPECT_EQ(overlapp_ssp(region.get(), other.get()), test.overlaps) << test.from;
    EXPECT_EQ(precede_ssp(region.get(), other.get()), test.is_behind) << test.from;
    EXPECT_EQ(succeed_ssp(region.get(), other.get()), test.ends_before) << test.from;
    EXPECT_EQ(overlapp_startssp(region.get(), other.get()), test.shared_start) << test.from;
  }
}

TEST(EditorSelection, HoldsAllSequencesOfAnAlignment) {
  const OwnedEntry a = make_sequence("lcl|a", std::string(100, 'A'));
  const OwnedEntry b = make_sequence("lcl|b", std::string(100, 'C'));
  const OwnedAlign align(make_dense({"a", "b", "missing"}, {0, 0, 0}, {50}));
  const std::vector<EditedSequence> sequences = edited_sequences(align.get());
  // The third row names a sequence that was never made, and it is left out instead of giving an
  // entry without an item.
  ASSERT_EQ(sequences.size(), 2u);
  ObjMgrSelect(sequences[1].entity_id, sequences[1].item_id, OBJ_BIOSEQ, REGION_LOCATION,
               interval("lcl|b", 3, 5));
  SelectType(sequences, OBJ_BIOSEQ, 49);
  // The second sequence was already selected in part. It must not be counted twice, so the total
  // is two and not three.
  EXPECT_EQ(GetNumberObjMgrSelect(), 2);
  EXPECT_NE(is_selectedbyID(sequences[0].entity_id, kAnyNumber, kAnyNumber), nullptr);
  EXPECT_EQ(is_selectedbyID(kAnyNumber, kAnyNumber, OBJ_SEQFEAT), nullptr);
  ObjMgrDeSelectAll();
}

TEST(EditorSelection, FeaturesWithoutARegionGetTheirWholeExtent) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(100, 'A'));
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
  EditedItems items;
  items.push_back({SEQFEAT_CDREGION, {}});
  for (const auto& [from, to] : {std::pair(10, 19), {30, 39}}) {
    SelEdStruct piece;
    piece.entity_id = entity;
    piece.item_type = OBJ_SEQFEAT;
    piece.item_id = 4;
    piece.region.reset(interval("lcl|a", from, to, STRAND_MINUS));
    items[0].pieces.push_back(std::move(piece));
  }
  // Selected without a region, as when a whole feature is picked. The lookup finds no piece until
  // the next call but one has filled in the extent.
  ObjMgrSelect(entity, 4, OBJ_SEQFEAT, REGION_NONE, nullptr);
  EXPECT_EQ(getCDSselect(items, {}), nullptr);
  checkselecttarvixfeature_for_editor(items);
  EXPECT_EQ(getCDSselect(items, {}), &items[0].pieces[0]);
  EXPECT_EQ(checkCDSselect_forprotein(items, {}, false), 1);
  EXPECT_EQ(checkCDSselect_forprotein(items, {}, true), 0);
  const SelStruct* selected = getOMselect_for_itemtype(OBJ_SEQFEAT);
  ASSERT_NE(selected, nullptr);
  // The extent runs from the start of the first piece to the stop of the last, across the
  // positions 20 to 29 that belong to neither.
  EXPECT_EQ(SeqLocStart(selected->region), 10);
  EXPECT_EQ(SeqLocStop(selected->region), 39);

  const SelEdStruct piece = ss_to_ses(*selected);
  EXPECT_TRUE(is_samess_ses(*selected, piece));
  // Going to a piece and back must keep the position, since both forms describe the same
  // selection.
  const Owned<SelStruct, SelStructDelList> back(ses_to_ss(piece));
  EXPECT_TRUE(is_samepos(*back, *selected));
  ObjMgrDeSelectAll();
}

TEST(EditorSelection, ItemsAreCopiedOverOthers) {
  const Owned<SelStruct, SelStructDelList> chain(
      SelStructNew(1, 2, OBJ_SEQFEAT, interval("lcl|a", 10, 19)));
  SelStructAdd(chain.get(), SelStructNew(1, 3, OBJ_SEQFEAT, nullptr));
  const Owned<SelStruct, SelStructDel> copy(
      SelStructNew(7, 8, OBJ_BIOSEQ, interval("lcl|b", 0, 4)));
  // The target keeps its own place in a list: its link stays empty although the source has a
  // successor. The region is duplicated, so each item can free its own.
  ASSERT_EQ(SelStructCpy(*chain, copy.get()), copy.get());
  EXPECT_TRUE(is_samessp(*copy, *chain));
  EXPECT_TRUE(is_samepos(*copy, *chain));
  EXPECT_NE(copy->region, chain->region);
  EXPECT_EQ(copy->next, nullptr);

  // A plain copy of the struct still points to the chain's members and owns none of them. Clearing
  // the region here leaves the chain untouched.
  SelStruct without_region = *chain;
  without_region.region = nullptr;
  // A source without a region is refused before the target is changed, so the target still starts
  // at 10.
  EXPECT_EQ(SelStructCpy(without_region, copy.get()), nullptr);
  EXPECT_EQ(SeqLocStart(copy->region), 10);  // as it was
  EXPECT_EQ(SelStructDup(without_region), nullptr);
}

TEST(EditorSelection, PiecesAreCopiedWithoutTheirData) {
  SelEdStruct piece;
  piece.entity_id = 1;
  piece.item_id = 2;
  piece.item_type = OBJ_SEQFEAT;
  piece.region.reset(interval("lcl|a", 10, 19, STRAND_MINUS));
  piece.data = std::make_shared<int>(5);
  // The copy gets a region of its own, strand included, but not the attached data, which stays
  // with the original piece.
  SelEdStruct copy = SelEdStructDup(piece);
  EXPECT_TRUE(is_sameses(copy, piece));
  EXPECT_NE(copy.region, piece.region);
  EXPECT_EQ(SeqLocCompare(copy.region.get(), piece.region.get()), SEQLOC_COMP_EQUAL);
  EXPECT_EQ(SeqLocStrand(copy.region.get()), STRAND_MINUS);
  EXPECT_EQ(copy.data, nullptr);

  copy.label = "own";
  piece.region.reset();
  // Unlike SelStructCpy, this accepts a source without a region and clears the target's. The label
  // of the target survives.
  SelEdStructCpy(piece, &copy);
  EXPECT_EQ(copy.region, nullptr);
  EXPECT_EQ(copy.label, "own");
}

// Kept outside the test so that the hook, a lambda without captures, can reach it.
int beeps = 0;

TEST(EditorSelection, PatternMatchesAreSteppedThrough) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(100, 'A'));
  const OwnedAlign align(make_dense({"a", "missing"}, {0, 0}, {50}));
  ListBuilder<ValNodeFree> found;
  std::vector<OwnedLocation> locations;
  for (const auto& [name, from] :
       {std::pair("lcl|a", 10), {"lcl|other", 15}, {"lcl|a", 20}, {"lcl|a", 30}}) {
    locations.emplace_back(interval(name, from, from + 4));
    // The list only borrows the locations: ValNodeFree releases the nodes and not what they point
    // to. The vector owns the locations and must live as long as the list is read.
    found.add(0, locations.back().get());
  }
  const Owned<SelStruct, SelStructDelList> matches(
      SetupMatchPatList(found.head(), edited_sequences(align.get())));
  const auto start_of = [](const SelStruct* match) { return SeqLocStart(match->region); };
  const BeepHook hook = Qel_SetBeepHook([] { ++beeps; });

  const SelStruct* current = ShowNextPattern(matches.get(), nullptr, 0);
  EXPECT_EQ(start_of(current), 10);
  // The last argument skips matches that start before it: from 10 with 25, the match at 20 is
  // passed over and 30 is shown. The match shown is also selected, as the next check of the
  // selection proves.
  current = ShowNextPattern(matches.get(), current, 25);
  EXPECT_EQ(start_of(current), 30);
  EXPECT_EQ(getminpos_fromOMselect(OBJ_BIOSEQ), 30);
  // Stepping wraps around at both ends without a beep.
  EXPECT_EQ(start_of(ShowNextPattern(matches.get(), current, 0)), 10);
  EXPECT_EQ(start_of(ShowPrecPattern(matches.get(), current)), 20);
  EXPECT_EQ(start_of(ShowPrecPattern(matches.get(), matches.get())), 30);
  EXPECT_EQ(beeps, 0);
  // Duplicating the first match gives a list of one. Each step then leads back to the same match,
  // and each of the two calls beeps.
  const Owned<SelStruct, SelStructDelList> single(SelStructDup(*matches));
  EXPECT_EQ(ShowNextPattern(single.get(), single.get(), 0), single.get());
  EXPECT_EQ(ShowPrecPattern(single.get(), single.get()), single.get());
  EXPECT_EQ(beeps, 2);
  // The hook is global, so the previous one is put back for the tests that follow.
  Qel_SetBeepHook(hook);
  ObjMgrDeSelectAll();
}

// The dump goes to a file with a fixed name, so the test runs in a directory of its own.
class SelectionDump : public InTestDirectory {};

TEST_F(SelectionDump, IsAppended) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(100, 'A'));
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
  ObjMgrSelect(entity, 1, OBJ_BIOSEQ, REGION_LOCATION, interval("lcl|a", 3, 5));
  ObjMgrAlsoSelect(entity, 2, OBJ_SEQFEAT, REGION_NONE, nullptr);
  ObjMgrSelectPrint();
  ObjMgrDeSelectAll();
  // The second dump has nothing selected. It must still write its heading and closing blank line,
  // behind the first dump and not over it.
  ObjMgrSelectPrint();
  // Entity numbers depend on what was registered before, so the expected text is built from the
  // actual one. An item with a region lists sequence and ends; one without shows its region type.
  const std::string number = std::to_string(entity);
  EXPECT_EQ(read("LogFile"), "ObjMgrSelectPrint\nselstruc  " + number + " 1 2  lcl|a 3 5 \n" +
                                 "selstruc " + number + " 2 7 regiontype=0\n\n" +
                                 "ObjMgrSelectPrint\n\n");
}

}  // namespace
}  // namespace quorl
