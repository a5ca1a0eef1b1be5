/*
 * Checks linked lists, numbered lists, rings, the heap sort and number texts against results
 * worked out beforehand. The ValNode tests build a list from integers with numbers, change it
 * through the library and read it back with values, so that one vector comparison covers order and
 * length. A list whose head may change is held as a raw pointer and freed by hand, while finished
 * ones sit in an owner. Comparing by tens lets nodes that count as equal still be told apart.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "runtime/lists/heap_sort.h"
#include "runtime/lists/node_list.h"
#include "runtime/lists/ring_list.h"
#include "runtime/lists/value_node.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/number_text.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

using List = Owned<ValNode, ValNodeFree>;

// The last digit becomes the node's choice, so 21 is stored with choice 1.
List numbers(std::initializer_list<int> values) {
  ValNode* head = nullptr;
  for (const int value : values) ValNodeAddInt(&head, value % 10, value);
  return List(head);
}

std::vector<int> values(const ValNode* list) {
  std::vector<int> result;
  for (const ValNode& node : each(list)) result.push_back(node.data.int_value);
  return result;
}

// Integer division makes 20, 21 and 22 equal, as each gives 2.
int by_tens(ValNode* const* a, ValNode* const* b) {
  return (*a)->data.int_value / 10 - (*b)->data.int_value / 10;
}

TEST(ValNode, NewNodesGoToTheEndOfTheirList) {
  List list = numbers({1, 2, 3});
  ValNodeNew(list->next)->data.int_value = 4;
  EXPECT_EQ(values(list.get()), (std::vector{1, 2, 3, 4}));
  ValNode* none = nullptr;
  EXPECT_EQ(ValNodeCopyStr(&none, 1, nullptr), nullptr);
  EXPECT_EQ(none, nullptr);
}

TEST(ValNode, FindsAndExtractsByChoice) {
  // Released from its owner because extraction moves the head: node 11 goes to another list, and
  // an owner would free it a second time.
  ValNode* list = numbers({11, 2, 21, 3, 31}).release();
  // The search begins behind the given node, so 11 is passed over; -1 then accepts any choice.
  EXPECT_EQ(ValNodeFindNext(list, list, 1)->data.int_value, 21);
  EXPECT_EQ(ValNodeFindNext(list, list, -1)->data.int_value, 2);
  // Without a starting node the head is searched too. 257 finds choice 1 because 257 = 256 + 1 and
  // the low eight bits decide.
  EXPECT_EQ(ValNodeFindNext(list, nullptr, 257)->data.int_value, 11);
  const List ones(ValNodeExtractList(&list, 1));
  EXPECT_EQ(values(ones.get()), (std::vector{11, 21, 31}));
  EXPECT_EQ(values(list), (std::vector{2, 3}));
  const List two(ValNodeExtract(&list, 2));
  EXPECT_EQ(values(two.get()), std::vector{2});
  EXPECT_EQ(values(list), std::vector{3});
  ValNodeFree(list);
}

TEST(ValNode, SortKeepsTheHeapSortsOrderOfEquals) {
  // Worked out by hand from the procedure.
  const List list(ValNodeSort(numbers({10, 11, 12}).release(), by_tens));
  // Equal keys cause no sifting, so the exchanges alone show: swapping first and last gives 12,
  // 11, 10, then swapping the first two gives 11, 12, 10. A stable sort would fail here.
  EXPECT_EQ(values(list.get()), (std::vector{11, 12, 10}));
}

TEST(ValNode, InsertUniquePurgeAndCompare) {
  ValNode* list = nullptr;
  for (const int value : {20, 10, 21, 30, 22, 5}) {
    ValNode* node = ValNodeNew(nullptr);
    node->data.int_value = value;
    // A new node goes behind its equals, so 21 lands after 20, and 22 after 21.
    ValNodeInsert(&list, node, by_tens);
  }
  EXPECT_EQ(values(list), (std::vector{5, 10, 20, 21, 22, 30}));

  const List prefix = numbers({5, 10});
  EXPECT_EQ(ValNodeCompare(prefix.get(), list, by_tens), -1);
  EXPECT_EQ(ValNodeCompare(list, prefix.get(), by_tens), 1);
  EXPECT_EQ(ValNodeCompare(list, prefix.get(), nullptr), 0);

  ValNodeUnique(&list, by_tens, ValNodeFree);
  EXPECT_EQ(values(list), (std::vector{5, 10, 20, 30}));
  // A true answer removes the node: 5, 10 and 30 leave remainders, 20 does not.
  ValNodePurge(
      &list, [](ValNode* node) { return node->data.int_value % 20 != 0; }, nullptr);
  EXPECT_EQ(values(list), std::vector{20});
  ValNodeFree(list);
}

TEST(ValNode, CopiesShareTheDataAndMergeJoinsTexts) {
  ValNode* texts = nullptr;
  ValNodeCopyStr(&texts, 3, "ab");
  ValNodeAddPointer(&texts, 4, nullptr);
  ValNodeCopyStr(&texts, 5, "c");
  const List copy(ValNodeCopyPtr(texts));
  EXPECT_EQ(ValNodeLen(copy.get()), 3);
  EXPECT_EQ(copy->choice, 3);
  // Both lists point at the same texts, so one of them alone may free these: the copy gives up its
  // nodes, the original its nodes and data.
  EXPECT_EQ(copy->data.pointer_value, texts->data.pointer_value);
  char* merged = ValNodeMergeStrs(texts);
  EXPECT_STREQ(merged, "abc");
  Qel_MemFree(merged);
  ValNodeFreeData(texts);
}

TEST(NodeList, KeepsCopiesByNumber) {
  Owned<ValNode, NodeListFree> list(NodeListNew());
  int number = 7;
  // Entries count from 1. Writing number 5 into an empty list makes 1 to 4 exist as empty entries,
  // which fail to read and clear the buffer.
  EXPECT_TRUE(NodeListWrite(list.get(), 5, &number, sizeof number));
  EXPECT_EQ(NodeListLen(list.get()), 5);
  int read = -1;
  EXPECT_FALSE(NodeListRead(list.get(), 3, &read, sizeof read));
  EXPECT_EQ(read, 0);
  number = 8;
  EXPECT_TRUE(NodeListInsert(list.get(), 5, &number, sizeof number));
  EXPECT_TRUE(NodeListRead(list.get(), 6, &read, sizeof read));
  EXPECT_EQ(read, 7);
  // The list has six entries here, and insertion refuses to leave a gap, though writing may.
  EXPECT_FALSE(NodeListInsert(list.get(), 9, &number, sizeof number));
  EXPECT_FALSE(NodeListReplace(list.get(), 7, &number, sizeof number));
  EXPECT_FALSE(NodeListDelete(list.get(), 7));
  EXPECT_TRUE(NodeListDelete(list.get(), 5));
  EXPECT_TRUE(NodeListRead(list.get(), 5, &read, sizeof read));
  EXPECT_EQ(read, 7);
  EXPECT_FALSE(NodeListWrite(list.get(), 5, &number, 0));
  EXPECT_FALSE(NodeListRead(list.get(), 5, &read, sizeof read));
}

// Sorts the same 200 entries once as raw bytes and once through pointers. With 20 possible keys
// many entries are equal, and place, the original position, shows whether both sorts leave equals
// in the same order.
TEST(HeapSort, SortsAnySizeOfEntryInTheSameOrder) {
  struct Entry {
    int16_t key;
    int16_t place;
    uint8_t filler[7];
  };
  std::vector<Entry> entries;
  std::vector<const Entry*> pointers;
  uint32_t random = 1;
  for (int16_t i = 0; i < 200; ++i) {
    random = random * 1103515245 + 12345;
    entries.push_back({static_cast<int16_t>((random >> 16) % 20), i, {}});
  }
  // The pointers need entries that stay put while the other sort moves bytes about.
  const std::vector<Entry> unsorted = entries;
  for (const Entry& entry : unsorted) pointers.push_back(&entry);

  Qel_HeapSort(entries.data(), entries.size(), sizeof(Entry), [](const void* a, const void* b) {
    return static_cast<const Entry*>(a)->key - static_cast<const Entry*>(b)->key;
  });
  heap_sort(pointers, [](const Entry* a, const Entry* b) { return a->key - b->key; });
  for (size_t i = 0; i < entries.size(); ++i) {
    EXPECT_EQ(entries[i].place, pointers[i]->place);
    EXPECT_LE(entries[i > 0 ? i - 1 : 0].key, entries[i].key);
  }
}

TEST(RingList, StaysClosedWhileItChanges) {
  int data[] = {3, 1, 2};
  const auto value = [](const RingNode* node) { return *static_cast<int*>(node->data); };
  const auto by_value = [](RingNode* a, RingNode* b) {
    return *static_cast<int*>(a->data) - *static_cast<int*>(b->data);
  };
  RingNode* ring = ListInsert(&data[0], nullptr);
  EXPECT_EQ(ListInsertPrev(&data[1], ring), ring);
  ListInsertPrev(&data[2], ring);
  EXPECT_EQ(value(ring->next), 1);
  ring = ListSort(ring, by_value, kAscending);
  EXPECT_EQ(value(ring), 1);
  EXPECT_EQ(value(ring->next), 2);
  EXPECT_EQ(value(ring->prev), 3);
  ring = ListSort(ring, by_value, kDescending);
  EXPECT_EQ(value(ring), 3);
  ring = ListDelete(ring);
  EXPECT_EQ(value(ring), 2);
  EXPECT_EQ(ring->next->next, ring);
  ListBreakRing(ring);
  EXPECT_EQ(ring->prev, nullptr);
  // The open list 2, 1 becomes 1, 2, so ring, still at 2, is now the last node.
  ListSwapAdj(ring, ring->next);
  EXPECT_EQ(value(ring->prev), 1);
  ring = ListDelete(ring);  // the last: gives the one before it
  EXPECT_EQ(value(ring), 1);
  EXPECT_EQ(ListDelete(ring), nullptr);
}

TEST(RingList, CopiesTexts) {
  char a[] = "a", b[] = "b";
  RingNode* ring = ListInsert(a, nullptr);
  ListInsert(b, ring);
  RingNode* copy = ListStrCopy(ring);
  EXPECT_STREQ(static_cast<char*>(copy->next->data), "b");
  EXPECT_NE(copy->data, ring->data);
  EXPECT_EQ(copy->next->next, copy);
  ListStrDel(copy);
  ListDelete(ListDelete(ring));
}

TEST(NumberText, GroupsDigitsAndShowsSigns) {
  EXPECT_STREQ(Qel_Ltostr(1234567, kCommas), "1,234,567");
  EXPECT_STREQ(Qel_Ltostr(10000, kCommasWhenLarge), "10000");
  EXPECT_STREQ(Qel_Ltostr(10001, kCommasWhenLarge), "10,001");
  EXPECT_STREQ(Qel_Ltostr(999, kCommas), "999");
  // The magnitude of the smallest value does not fit its own signed type, so plain negation would
  // overflow.
  EXPECT_STREQ(Qel_Ltostr(INT32_MIN, kCommas), "-2,147,483,648");
  EXPECT_STREQ(Qel_Int8tostr(INT64_MAX, kCommas | kPlusSign), "+9,223,372,036,854,775,807");
  EXPECT_STREQ(Qel_Int8tostr(INT64_MIN, 0), "-9223372036854775808");
  EXPECT_STREQ(Qel_Ultostr(UINT32_MAX, 0), "4294967295");
  EXPECT_STREQ(Qel_Ltostr(0, kPlusSign), "0");
  EXPECT_EQ(Qel_Lwidth(10000, kCommasWhenLarge), 6);
  EXPECT_EQ(Qel_Lwidth(-5, 0), 2);
  EXPECT_EQ(Qel_Lwidth(5, kPlusSign), 2);
  EXPECT_EQ(Qel_Ulwidth(UINT32_MAX, kCommas), 13);
}

TEST(NumberText, TenResultsLiveAtATime) {
  std::vector<const char*> texts;
  for (int i = 0; i < 10; ++i) texts.push_back(Qel_Ltostr(i, 0));
  for (int i = 0; i < 10; ++i) EXPECT_STREQ(texts[i], std::to_string(i).c_str());
  // Compares addresses, not texts: the eleventh result reuses the first buffer, so a caller must
  // copy a text it wants to keep longer.
  EXPECT_EQ(Qel_Ltostr(10, 0), texts[0]);
}

}  // namespace
}  // namespace quorl
