/*
 * Checks the list of selected items, how their regions merge, shrink and split, and which messages
 * go to listeners on the way. The fixture registers one sequence of 100 residues and a listener
 * that writes each message into heard, while selected turns the list into text of the same form.
 * Selection and clipboard are global, so the fixture clears the selection after each test. Color
 * messages and the ownership of the clipboard have tests of their own.
 */
#include "objmgr/selection.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "objmgr/user_data.h"
#include "runtime/errors/error_post.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

std::vector<std::string> heard;  // "+1[0,9]": the item, and its region if there is one

// Other kinds of messages leave the sign null and are not recorded, so registering or deleting
// records adds nothing to the list.
int16_t listen(const ObjMgrMessage* message) {
  const char* sign = message->message == OMMSG_SELECT     ? "+"
                     : message->message == OMMSG_DESELECT ? "-"
                     : message->message == OMMSG_SETCOLOR ? "colour "
                                                          : nullptr;
  if (!sign) return OMRET_OK;
  std::string text = sign + std::to_string(message->itemID);
  if (message->region) {
    text += "[" + std::to_string(SeqLocStart(message->region)) + "," +
            std::to_string(SeqLocStop(message->region)) + "]";
  }
  heard.push_back(text);
  return OMRET_OK;
}

class Selection : public testing::Test {
 protected:
  void SetUp() override {
    ErrSetMessageLevel(SEV_MAX);
    entry_ = make_sequence("lcl|selected", std::string(100, 'A'));
    entity_ = ObjMgrGetEntityIDForChoice(entry_.get());
    ObjMgrAddUserData(entity_, 7, OMPROC_VIEW, 1)->messagefunc = listen;
    // Cleared last, so that a test sees only the messages that it causes itself.
    heard.clear();
  }
  void TearDown() override { ObjMgrDeSelectAll(); }

  SeqLoc* part(int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
    return interval("lcl|selected", from, to, strand);
  }
  // The region is not freed here after the call, unlike in deselect, which owns the region that it
  // passes and frees it.
  void also_select(SeqLoc* region, uint32_t item = 1) {
    ObjMgrAlsoSelect(entity_, item, OBJ_BIOSEQ, REGION_LOCATION, region);
  }
  bool deselect(int32_t from, int32_t to, uint32_t item = 1) {
    const OwnedLocation region(part(from, to));
    return ObjMgrDeSelect(entity_, item, OBJ_BIOSEQ, REGION_LOCATION, region.get());
  }
  // While it builds the text, it also checks that each item's prev points to the item before it,
  // so every comparison of the list tests the links too.
  static std::string selected() {
    std::string text;
    const SelStruct* previous = nullptr;
    for (const SelStruct& item : each(ObjMgrGetSelected())) {
      EXPECT_EQ(item.prev, previous);
      previous = &item;
      text += std::to_string(item.itemID);
      if (item.region) {
        text += "[" + std::to_string(SeqLocStart(item.region)) + "," +
                std::to_string(SeqLocStop(item.region)) + "]";
      }
      text += " ";
    }
    return text;
  }

  OwnedEntry entry_;
  uint16_t entity_ = 0;
};

using Heard = std::vector<std::string>;

TEST_F(Selection, OneItemAtATime) {
  EXPECT_TRUE(ObjMgrSelect(entity_, 1, OBJ_SEQFEAT, REGION_NONE, nullptr));
  // Selecting what is already the only selection succeeds but sends nothing.
  EXPECT_TRUE(ObjMgrSelect(entity_, 1, OBJ_SEQFEAT, REGION_NONE, nullptr));
  EXPECT_EQ(heard, (Heard{"+1"}));
  EXPECT_TRUE(ObjMgrSelect(entity_, 2, OBJ_SEQFEAT, REGION_NONE, nullptr));
  // The old item is let go before the new one is announced.
  EXPECT_EQ(heard, (Heard{"+1", "-1", "+2"}));
  EXPECT_EQ(selected(), "2 ");
  // An entity number that isn't registered is refused.
  EXPECT_FALSE(ObjMgrSelect(uint16_t(entity_ + 100), 1, OBJ_SEQFEAT, REGION_NONE, nullptr));
  EXPECT_FALSE(ObjMgrDeSelect(entity_, 1, 0, REGION_NONE, nullptr));
  // Zeros for the item and its type stand for any, so this removes item 2.
  EXPECT_TRUE(ObjMgrDeSelect(entity_, 0, 0, REGION_NONE, nullptr));
  EXPECT_EQ(ObjMgrGetSelected(), nullptr);
}

TEST_F(Selection, RegionsOfAnItemGrowTogether) {
  // The regions are added one after the other to item 1, and expected is the list that remains.
  struct Case {
    std::vector<std::pair<int32_t, int32_t>> regions;
    uint8_t strand;
    const char* expected;
  };
  const Case cases[] = {
      {{{10, 20}, {21, 30}}, STRAND_PLUS, "1[10,30] "},  // next to each other
      {{{10, 20}, {5, 9}}, STRAND_PLUS, "1[5,20] "},     //
      {{{10, 20}, {15, 30}}, STRAND_PLUS, "1[10,30] "},  // overlapping
      {{{10, 20}, {5, 30}}, STRAND_PLUS, "1[5,30] "},    // covering
      {{{10, 20}, {22, 30}}, STRAND_PLUS, "1[10,20] 1[22,30] "},
      {{{10, 20}, {22, 30}, {21, 21}}, STRAND_PLUS, "1[10,30] "},  // closing the gap
      {{{10, 20}, {30, 40}, {15, 50}}, STRAND_PLUS, "1[10,50] "},  // covering another one, too
      {{{10, 30}, {10, 15}}, STRAND_PLUS, "1[10,15] "},            // drawing back
      {{{10, 30}, {15, 20}}, STRAND_PLUS, "1[10,20] "},            //
      {{{10, 30}, {15, 20}}, STRAND_MINUS, "1[15,30] "},
  };
  for (const Case& test : cases) {
    ObjMgrDeSelectAll();
    for (const auto& [from, to] : test.regions) also_select(part(from, to, test.strand));
    EXPECT_EQ(selected(), test.expected);
  }
  ObjMgrDeSelectAll();
  heard.clear();
  also_select(part(10, 30));
  also_select(part(10, 15));
  // Cutting back is told as a deselection of just the part that was lost, 16 to 30.
  EXPECT_EQ(heard, (Heard{"+1[10,30]", "-1[16,30]"}));
}

TEST_F(Selection, APartCanBeTakenOut) {
  also_select(part(10, 30), 2);
  // Only 10 to 15 of this region is selected, and a region that isn't selected as a whole is
  // refused.
  EXPECT_FALSE(deselect(5, 15, 2));
  // Taking 15 to 18 out of 10 to 30 leaves 10 to 14 and 19 to 30, two entries in the list.
  EXPECT_TRUE(deselect(15, 18, 0)) << "of any item";
  EXPECT_EQ(selected(), "2[10,14] 2[19,30] ") << "the rest belongs to the same item";
  // At the edge of a region nothing is split: 19 to 30 becomes 21 to 30, and 10 to 14 becomes 10
  // to 11.
  EXPECT_TRUE(deselect(19, 20, 2));
  EXPECT_TRUE(deselect(12, 14, 2));
  EXPECT_EQ(selected(), "2[10,11] 2[21,30] ");
  // The caller may use the region that it finds in the list.
  const SelStruct first = *ObjMgrGetSelected();
  EXPECT_TRUE(ObjMgrDeSelect(entity_, 2, OBJ_BIOSEQ, REGION_LOCATION, first.region));
  EXPECT_EQ(selected(), "2[21,30] ");
}

TEST_F(Selection, GoesWithItsEntity) {
  OwnedEntry other = make_sequence("lcl|other", "ACGT");
  const uint16_t other_entity = ObjMgrGetEntityIDForChoice(other.get());
  also_select(part(1, 2));
  ObjMgrAlsoSelect(other_entity, 5, OBJ_SEQFEAT, REGION_NONE, nullptr);
  ObjMgrAlsoSelect(other_entity, 6, OBJ_SEQFEAT, REGION_NONE, nullptr);
  // The message concerns item 5 alone, so item 6 of the same entity stays selected until the whole
  // entity goes.
  ObjMgrSendMsg(OMMSG_DELETE, other_entity, 5, OBJ_SEQFEAT);
  EXPECT_EQ(selected(), "1[1,2] 6 ");
  other.reset();
  EXPECT_EQ(selected(), "1[1,2] ");
}

TEST_F(Selection, ListenersMayChangeIt) {
  // This listener empties the list while the manager is still working through it, so the manager
  // must not hold on to an item across a message.
  ObjMgrAddUserData(entity_, 8, OMPROC_VIEW, 1)->messagefunc = [](const ObjMgrMessage* message) {
    if (message->message == OMMSG_DESELECT) ObjMgrDeSelectAll();
    return int16_t{OMRET_OK};
  };
  for (uint32_t item : {1, 2, 3}) {
    ObjMgrAlsoSelect(entity_, item, OBJ_SEQFEAT, REGION_NONE, nullptr);
  }
  // Items 1 and 3 have to go, and the first message about that clears the list. Item 2 goes with
  // it, yet the call counts as done.
  EXPECT_TRUE(ObjMgrSelect(entity_, 2, OBJ_SEQFEAT, REGION_NONE, nullptr));
  EXPECT_EQ(ObjMgrGetSelected(), nullptr);
}

TEST_F(Selection, ColoursAreOnlyTold) {
  const uint8_t red[] = {255, 0, 0};
  EXPECT_TRUE(ObjMgrSetColor(entity_, 4, OBJ_SEQFEAT, REGION_NONE, nullptr, red));
  // Without a color there is nothing to tell, and the call fails.
  EXPECT_FALSE(ObjMgrSetColor(entity_, 4, OBJ_SEQFEAT, REGION_NONE, nullptr, nullptr));
  EXPECT_EQ(heard, (Heard{"colour 4"}));
  EXPECT_EQ(ObjMgrGetSelected(), nullptr);
}

TEST_F(Selection, TheClipboardOwnsOneEntity) {
  // Both entries are released, because the clipboard takes over what is put on it.
  SeqEntry* first = make_sequence("lcl|first", "ACGT").release();
  SeqEntry* second = make_sequence("lcl|second", "ACGT").release();
  // The fixture's own address was never registered, so it leads to no entity.
  EXPECT_FALSE(ObjMgrAddToClipBoard(0, this));
  EXPECT_TRUE(ObjMgrAddToClipBoard(0, first->data.pointer_value));
  EXPECT_EQ(ObjMgrGetClipBoard()->choice, first);
  EXPECT_TRUE(ObjMgrAddToClipBoard(0, first->data.pointer_value)) << "nothing to do";
  // An entity number does as well as a pointer. The new entity replaces the first, which the
  // clipboard frees.
  EXPECT_TRUE(ObjMgrAddToClipBoard(ObjMgrGetEntityIDForChoice(second), nullptr));
  EXPECT_EQ(ObjMgrGetClipBoard()->choice, second);
  EXPECT_EQ(BioseqFindCore(parse_id("lcl|first").get()), nullptr) << "it was freed";
  // Freeing the entry directly also empties the clipboard, so no stale pointer stays there.
  // Freeing an empty clipboard succeeds.
  SeqEntryFree(second);
  EXPECT_EQ(ObjMgrGetClipBoard(), nullptr);
  EXPECT_TRUE(ObjMgrFreeClipBoard());
}

}  // namespace
}  // namespace quorl
