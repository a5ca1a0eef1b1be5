// A growable buffer of bytes that is read and written at a position, like a file in memory.
//
// Residues, packed sequence data and octet strings live in byte stores. The content is one block,
// so that a reader may also scan it in place through bytes().
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/types.h"

namespace quorl {

struct ByteStore {
  std::vector<uint8_t> content;  // at most 2^31 - 1 bytes
  int32_t position = 0;          // of the next read or write, 0 to the length
  int32_t room = 0;              // bytes that writes here insert before they overwrite

  std::span<const uint8_t> bytes() const { return content; }
};

// Where Qel_BSSeek counts from.
enum : int { kSeekStart = 0, kSeekPosition = 1, kSeekEnd = 2 };

ByteStore* Qel_BSNew(int32_t capacity);
ByteStore* Qel_BSFree(ByteStore* store);
ByteStore* Qel_BSDup(const ByteStore* store);                  // with its position
ByteStore* Qel_BSDupAndSwapUint4(const ByteStore* store);      // each 4-byte word reversed
bool Qel_BSEqual(const ByteStore* a, const ByteStore* b);      // null equals empty
char* Qel_BSMerge(const ByteStore* store, void* destination);  // all; null: a new text

inline int32_t Qel_BSLen(const ByteStore* store) {
  return store ? static_cast<int32_t>(store->content.size()) : 0;
}
inline int32_t Qel_BSTell(const ByteStore* store) { return store ? store->position : 0; }
// 0, or 1 for a target outside the content and for a store that never had any capacity.
int Qel_BSSeek(ByteStore* store, int32_t offset, int origin);

int32_t Qel_BSRead(ByteStore* store, void* buffer, int32_t count);         // the number read
int32_t Qel_BSWrite(ByteStore* store, const void* bytes, int32_t count);   // the number written
int32_t Qel_BSInsert(ByteStore* store, const void* bytes, int32_t count);  // moves the rest up
int32_t Qel_BSInsertFromBS(ByteStore* store, ByteStore* source, int32_t count);
int32_t Qel_BSDelete(ByteStore* store, int32_t count);  // from the position on
// Makes room at the position: the next `count` bytes written there are inserted.
int32_t Qel_BSAdd(ByteStore* store, int32_t count, bool use_minimum_chunk);

// The next byte, or -1 at the end.
inline int Qel_BSGetByte(ByteStore* store) {
  if (!store || store->position >= Qel_BSLen(store)) return -1;
  store->room = 0;
  return store->content[store->position++];
}
// Writes one byte and returns the value; -1 cuts the content off at the position.
int Qel_BSPutByte(ByteStore* store, int value);

// Numbers are stored with their most significant byte first. Missing bytes read as 0.
uint16_t Qel_BSGetUint2(ByteStore* store);
uint32_t Qel_BSGetUint4(ByteStore* store);
bool Qel_BSPutUint2(ByteStore* store, uint16_t value);
bool Qel_BSPutUint4(ByteStore* store, uint32_t value);
// Arrays of such numbers; the results count whole numbers. Writing leaves the array byte-swapped.
int32_t Qel_BSUint2Read(ByteStore* store, uint16_t* values, int32_t count);
int32_t Qel_BSUint4Read(ByteStore* store, uint32_t* values, int32_t count);
int32_t Qel_BSUint2Write(ByteStore* store, uint16_t* values, int32_t count);
int32_t Qel_BSUint4Write(ByteStore* store, uint32_t* values, int32_t count);

}  // namespace quorl
