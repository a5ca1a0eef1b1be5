/*
 * Exercises a growable byte buffer that has a current position shared by its reading, writing,
 * inserting and deleting calls. The tests build stores through one helper or start them empty,
 * move the position, make a change and compare the bytes with the expected text. Because the calls
 * advance that position, many steps depend on where the previous one stopped. An owning handle
 * frees the stores when a test ends.
 */
#include "runtime/byte_store.h"

#include <gtest/gtest.h>

#include <string>

#include "runtime/memory.h"
#include "runtime/record.h"

namespace quorl {
namespace {

using Store = Owned<ByteStore, Qel_BSFree>;

// The write moves the position along, so the returned store stands at its end. Tests that work
// elsewhere seek first.
Store store_of(const std::string& text) {
  Store store(Qel_BSNew(static_cast<int32_t>(text.size())));
  Qel_BSWrite(store.get(), text.data(), static_cast<int32_t>(text.size()));
  return store;
}

std::string content(const Store& store) {
  return std::string(store->content.begin(), store->content.end());
}

TEST(ByteStore, WritesOverwriteAndThenExtend) {
  const Store store = store_of("0123456789");
  // Three back from the end of ten bytes is 7. The five bytes then replace "789" and add two more,
  // which leaves the position at 12, the new end, where reading gives -1.
  EXPECT_EQ(Qel_BSSeek(store.get(), -3, kSeekEnd), 0);
  EXPECT_EQ(Qel_BSTell(store.get()), 7);
  EXPECT_EQ(Qel_BSWrite(store.get(), "abcde", 5), 5);
  EXPECT_EQ(content(store), "0123456abcde");
  EXPECT_EQ(Qel_BSGetByte(store.get()), -1);
  EXPECT_EQ(Qel_BSTell(store.get()), 12);
}

TEST(ByteStore, SeeksOnlyWithinTheContent) {
  const Store store = store_of("0123456789");
  Qel_BSSeek(store.get(), 4, kSeekStart);
  EXPECT_EQ(Qel_BSSeek(store.get(), 1, kSeekEnd), 1);
  EXPECT_EQ(Qel_BSSeek(store.get(), 11, kSeekStart), 1);
  // From position 4 this would reach -1. A refused seek returns 1 and leaves the position as it
  // was, so the next byte read is still '4'.
  EXPECT_EQ(Qel_BSSeek(store.get(), -5, kSeekPosition), 1);
  EXPECT_EQ(Qel_BSSeek(store.get(), 0, 3), 1);
  EXPECT_EQ(Qel_BSTell(store.get()), 4);
  EXPECT_EQ(Qel_BSGetByte(store.get()), '4');

  const Store bare(Qel_BSNew(0));
  // Without content even offset 0 is refused. One stored byte is enough to make the same seek
  // succeed.
  EXPECT_EQ(Qel_BSSeek(bare.get(), 0, kSeekStart), 1);
  EXPECT_EQ(Qel_BSPutByte(bare.get(), 'x'), 'x');
  EXPECT_EQ(Qel_BSSeek(bare.get(), 0, kSeekStart), 0);
}

TEST(ByteStore, InsertsAndDeletesAtThePosition) {
  const Store store = store_of("0123456789");
  Qel_BSSeek(store.get(), 5, kSeekStart);
  EXPECT_EQ(Qel_BSInsert(store.get(), "abc", 3), 3);
  EXPECT_EQ(content(store), "01234abc56789");
  EXPECT_EQ(Qel_BSTell(store.get()), 8);
  EXPECT_EQ(Qel_BSDelete(store.get(), 2), 2);
  EXPECT_EQ(content(store), "01234abc789");
  // Position 8 of eleven bytes leaves three to delete, so the result is 3 and not the 99 asked
  // for.
  EXPECT_EQ(Qel_BSDelete(store.get(), 99), 3);
  Qel_BSSeek(store.get(), 4, kSeekStart);
  // Putting -1 stores nothing but cuts the content off at the position, here after four bytes.
  EXPECT_EQ(Qel_BSPutByte(store.get(), -1), -1);
  EXPECT_EQ(content(store), "0123");
  EXPECT_EQ(Qel_BSTell(store.get()), 4);

  const Store source = store_of("xyz");
  Qel_BSSeek(source.get(), 1, kSeekStart);
  Qel_BSSeek(store.get(), 0, kSeekStart);
  EXPECT_EQ(Qel_BSInsertFromBS(store.get(), source.get(), 2), 2);
  EXPECT_EQ(content(store), "yz0123");
}

TEST(ByteStore, AddedRoomTakesWritesBeforeTheContentDoes) {
  const Store store = store_of("0123456789");
  Qel_BSSeek(store.get(), 5, kSeekStart);
  // The room is two bytes wide and does not show in the content. 'a' and 'b' fill it and push
  // nothing out, then 'c' and 'd' overwrite '5' and '6'.
  EXPECT_EQ(Qel_BSAdd(store.get(), 2, false), 2);
  EXPECT_EQ(content(store), "0123456789");
  Qel_BSPutByte(store.get(), 'a');
  Qel_BSWrite(store.get(), "bcd", 3);
  EXPECT_EQ(content(store), "01234abcd789");
}

TEST(ByteStore, NumbersAreStoredBigEndian) {
  const Store store(Qel_BSNew(0));
  EXPECT_TRUE(Qel_BSPutUint4(store.get(), 0x01020304));
  EXPECT_TRUE(Qel_BSPutUint2(store.get(), 0x0506));
  EXPECT_EQ(content(store), std::string("\1\2\3\4\5\6"));
  Qel_BSSeek(store.get(), 0, kSeekStart);
  EXPECT_EQ(Qel_BSGetUint4(store.get()), 0x01020304u);
  EXPECT_EQ(Qel_BSGetUint4(store.get()), 0x05060000u);  // two bytes are missing

  uint16_t values[4] = {};
  Qel_BSSeek(store.get(), 0, kSeekStart);
  // Six bytes hold three values, so the count is 3 although four were asked for.
  EXPECT_EQ(Qel_BSUint2Read(store.get(), values, 4), 3);
  EXPECT_EQ(values[2], 0x0506);
  const Store copy(Qel_BSNew(0));
  EXPECT_EQ(Qel_BSUint2Write(copy.get(), values, 3), 3);
  EXPECT_TRUE(Qel_BSEqual(store.get(), copy.get()));

  const Store swapped(Qel_BSDupAndSwapUint4(store.get()));
  // Just the complete group of four is reversed. The two bytes left over keep their order.
  EXPECT_EQ(content(swapped), std::string("\4\3\2\1\5\6"));
}

TEST(ByteStore, CopiesMergesAndCompares) {
  const Store store = store_of("abc");
  Qel_BSSeek(store.get(), 1, kSeekStart);
  const Store copy(Qel_BSDup(store.get()));
  // The copy takes over the position as well, so it goes on at offset 1.
  EXPECT_EQ(Qel_BSGetByte(copy.get()), 'b');
  EXPECT_TRUE(Qel_BSEqual(store.get(), copy.get()));
  EXPECT_FALSE(Qel_BSEqual(store.get(), store_of("abd").get()));
  EXPECT_FALSE(Qel_BSEqual(store.get(), nullptr));
  // A store that was given room but no content equals a null one, unlike the store with "abc"
  // above.
  EXPECT_TRUE(Qel_BSEqual(Store(Qel_BSNew(10)).get(), nullptr));
  char* text = Qel_BSMerge(store.get(), nullptr);
  EXPECT_STREQ(text, "abc");
  Qel_MemFree(text);
}

}  // namespace
}  // namespace quorl
