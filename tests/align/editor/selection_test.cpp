#include "align/editor/selection.h"

#include <gtest/gtest.h>

#include "objmgr/registry.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(EditorSelection, RegionsOfAnItemThatOverlapOrTouchBecomeOne) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(100, 'A'));
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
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
    EXPECT_EQ(GetNumberObjMgrSelect(OBJ_BIOSEQ), 1);
    const SelStruct* left = getOMselect_for_itemtype(OBJ_BIOSEQ);
    ASSERT_NE(left, nullptr);
    EXPECT_EQ(SeqLocStart(left->region), test.expected.first);
    EXPECT_EQ(SeqLocStop(left->region), test.expected.second);
    EXPECT_EQ(getminpos_fromOMselect(OBJ_BIOSEQ), test.expected.first);
    EXPECT_EQ(getminpos_fromOMselect(OBJ_SEQFEAT), -1);
  }
  ObjMgrDeSelectAll();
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
  EXPECT_EQ(get_feat_fromid(items, 255, 1, 7, 35), &items[0].pieces[1]);
  EXPECT_EQ(get_feat_fromid(items, 3, 1, 7, 25), nullptr);
  EXPECT_EQ(get_feat_fromid(items, 4, 1, 7, -1), nullptr);
  SelEdStruct piece;
  piece.entity_id = 1;
  piece.item_id = 7;
  piece.region.reset(interval("lcl|a", 18, 32));
  EXPECT_FALSE(del_ssp_fromid(&items, 255, piece));
  piece.region.reset(interval("lcl|a", 32, 33));
  EXPECT_TRUE(del_ssp_fromid(&items, 255, piece));
  EXPECT_TRUE(items.empty());
}

}  // namespace
}  // namespace quorl
