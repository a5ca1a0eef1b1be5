/*
 * Keeps a byte vector with a position and lets callers read, overwrite, insert and delete there.
 * Reads and writes move the position on, and the number functions go through the same two calls
 * after reversing bytes. The third piece of state, room, is granted by Qel_BSAdd and used up by
 * Qel_BSWrite; reading, deleting or moving elsewhere cancels it. The length stays within a signed
 * 32-bit number, so calls that would pass that limit do less or nothing and report it in their
 * result. Most functions take a null store as an empty one.
 */
#include "runtime/byte_store.h"

#include <algorithm>
#include <limits>

#include "runtime/byte_order.h"
#include "runtime/memory.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr int32_t kMaxLength = std::numeric_limits<int32_t>::max();
constexpr int32_t kMinimumChunk = 1024;

// Appends with doubled capacity, and never less than a chunk for bytes that come one at a time.
void append(std::vector<uint8_t>& content, const uint8_t* bytes, size_t count) {
  const size_t needed = content.size() + count;
  if (needed > content.capacity()) {
    // Doubling keeps the cost of many small writes low. With 1000 bytes used of 1024, adding 100
    // needs 1100 and reserves 2048.
    content.reserve(std::max<size_t>({needed, 2 * content.capacity(), kMinimumChunk}));
  }
  content.insert(content.end(), bytes, bytes + count);
}

template <class Number>
Number read_number(ByteStore* store) {
  // The zeros stand in for bytes that the store no longer has. If only 01 02 03 are left, a 4-byte
  // number reads as 0x01020300.
  uint8_t bytes[sizeof(Number)] = {};
  Qel_BSRead(store, bytes, sizeof bytes);
  return load_big_endian<Number>(bytes);
}

template <class Number>
bool write_number(ByteStore* store, Number value) {
  store_big_endian(&value, value);
  return Qel_BSWrite(store, &value, sizeof value) == sizeof value;
}

template <class Number>
int32_t read_numbers(ByteStore* store, Number* values, int32_t count) {
  constexpr int32_t kSize = sizeof(Number);
  // The cap keeps the byte count within 32 bits: at 4 bytes each, at most 536870911 numbers. With
  // 10 bytes left the result is 2 numbers, although the position moves by all 10.
  const int32_t read = Qel_BSRead(store, values, std::min(count, kMaxLength / kSize) * kSize);
  for (Number& value : std::span(values, read / kSize)) value = load_big_endian<Number>(&value);
  return read / kSize;
}

template <class Number>
int32_t write_numbers(ByteStore* store, Number* values, int32_t count) {
  constexpr int32_t kSize = sizeof(Number);
  // A negative count has to become 0 before it is used as the length of the span.
  count = std::clamp(count, 0, kMaxLength / kSize);
  for (Number& value : std::span(values, count)) store_big_endian(&value, value);
  return Qel_BSWrite(store, values, count * kSize) / kSize;
}

}  // namespace

ByteStore* Qel_BSNew(int32_t capacity) {
  auto* store = new ByteStore;
  store->content.reserve(std::max(capacity, 0));
  return store;
}

ByteStore* Qel_BSFree(ByteStore* store) {
  delete store;
  return nullptr;
}

ByteStore* Qel_BSDup(const ByteStore* store) {
  if (!store) return nullptr;
  auto* copy = new ByteStore(*store);
  // Room belongs to a pending insertion in the original, so writes to the copy overwrite from the
  // start.
  copy->room = 0;
  return copy;
}

ByteStore* Qel_BSDupAndSwapUint4(const ByteStore* store) {
  ByteStore* copy = Qel_BSDup(store);
  if (!copy) return nullptr;
  // Words are counted from the start of the content, not from the position. Of 10 bytes, the last
  // 2 stay as they are.
  for (size_t at = 0; at + 4 <= copy->content.size(); at += 4) {
    std::reverse(copy->content.begin() + at, copy->content.begin() + at + 4);
  }
  return copy;
}

bool Qel_BSEqual(const ByteStore* a, const ByteStore* b) {
  // A null store has length 0, so two nulls, or a null and an empty store, are equal. Positions do
  // not count.
  if (!a || !b) return Qel_BSLen(a) == Qel_BSLen(b);
  return a->content == b->content;
}

char* Qel_BSMerge(const ByteStore* store, void* destination) {
  if (!store) return nullptr;
  auto* merged = static_cast<char*>(destination);
  // A destination passed in must hold the whole content and gets no byte beyond it; a new block is
  // one byte longer. The position plays no part and does not move.
  if (!merged) merged = new_array<char>(store->content.size() + 1);
  std::copy(store->content.begin(), store->content.end(), merged);
  return merged;
}

int Qel_BSSeek(ByteStore* store, int32_t offset, int origin) {
  if (!store || store->content.capacity() == 0) return 1;
  // 64 bits, so that position plus offset cannot overflow before the range check.
  int64_t target = offset;
  if (origin == kSeekPosition) {
    target += store->position;
  } else if (origin == kSeekEnd) {
    target += Qel_BSLen(store);
  } else if (origin != kSeekStart) {
    return 1;
  }
  if (target < 0 || target > Qel_BSLen(store)) return 1;
  // A seek to the present position keeps the room, which lets a caller seek between Qel_BSAdd and
  // the write.
  if (target != store->position) store->room = 0;
  store->position = static_cast<int32_t>(target);
  return 0;
}

int32_t Qel_BSRead(ByteStore* store, void* buffer, int32_t count) {
  if (!store || count <= 0) return 0;
  count = std::min(count, Qel_BSLen(store) - store->position);
  std::copy_n(store->content.begin() + store->position, count, static_cast<uint8_t*>(buffer));
  store->position += count;
  if (count > 0) store->room = 0;
  return count;
}

// Writes in three steps: insert into the room, overwrite what follows, append the rest. With 10
// bytes, position 4 and room 3, a write of 12 inserts 3, overwrites 6 and appends 3, which leaves
// 16 bytes. The result is smaller than count only when the store reaches its greatest length.
int32_t Qel_BSWrite(ByteStore* store, const void* bytes, int32_t count) {
  if (!store || count <= 0) return 0;
  const auto* from = static_cast<const uint8_t*>(bytes);
  std::vector<uint8_t>& content = store->content;
  const int32_t start = store->position;

  const int32_t inserted = std::min({count, store->room, kMaxLength - Qel_BSLen(store)});
  if (inserted > 0) {
    content.insert(content.begin() + start, from, from + inserted);
    store->position += inserted;
    store->room -= inserted;
  }
  const int32_t overwritten = std::min(count - inserted, Qel_BSLen(store) - store->position);
  std::copy_n(from + inserted, overwritten, content.begin() + store->position);
  store->position += overwritten;

  const int32_t done = inserted + overwritten;
  const int32_t appended = std::min(count - done, kMaxLength - Qel_BSLen(store));
  if (appended > 0) append(content, from + done, appended);
  store->position += appended;
  return store->position - start;
}

int Qel_BSPutByte(ByteStore* store, int value) {
  // Only -1 cuts; the byte 255 has to be passed as 255. The large count is reduced to what follows
  // the position.
  if (value == -1) {
    Qel_BSDelete(store, kMaxLength);
    return -1;
  }
  const auto byte = static_cast<uint8_t>(value);
  const int32_t length = Qel_BSLen(store);
  // Room is granted only in front of existing bytes, so a byte at the end can be pushed without
  // looking at it.
  if (store && store->position == length && length < kMaxLength &&
      store->content.size() < store->content.capacity()) {  // what most writers do
    store->content.push_back(byte);
    ++store->position;
    return value;
  }
  return Qel_BSWrite(store, &byte, 1) == 1 ? value : -1;
}

int32_t Qel_BSInsert(ByteStore* store, const void* bytes, int32_t count) {
  // Takes all bytes or none, unlike Qel_BSWrite, which writes as many as fit.
  if (!store || count <= 0 || count > kMaxLength - Qel_BSLen(store)) return 0;
  const auto* from = static_cast<const uint8_t*>(bytes);
  store->content.insert(store->content.begin() + store->position, from, from + count);
  store->position += count;
  return count;
}

int32_t Qel_BSInsertFromBS(ByteStore* store, ByteStore* source, int32_t count) {
  if (!store || !source || count <= 0) return 0;
  // The bytes pass through a buffer of their own, so source and store may be the same. The
  // source's position moves on even if the insertion is then refused.
  std::vector<uint8_t> bytes(std::min(count, Qel_BSLen(source) - source->position));
  Qel_BSRead(source, bytes.data(), static_cast<int32_t>(bytes.size()));
  return Qel_BSInsert(store, bytes.data(), static_cast<int32_t>(bytes.size()));
}

int32_t Qel_BSDelete(ByteStore* store, int32_t count) {
  if (!store || count <= 0) return 0;
  count = std::min(count, Qel_BSLen(store) - store->position);
  const auto start = store->content.begin() + store->position;
  store->content.erase(start, start + count);
  // Asks for the memory back. Once the capacity is 0, Qel_BSSeek returns 1 even for offset 0.
  if (store->content.empty()) store->content.shrink_to_fit();
  store->room = 0;
  return count;
}

int32_t Qel_BSAdd(ByteStore* store, int32_t count, bool use_minimum_chunk) {
  if (!store || count <= 0) return 0;
  if (use_minimum_chunk) count = std::max(count, kMinimumChunk);
  count = std::min(count, kMaxLength - Qel_BSLen(store));
  store->content.reserve(store->content.size() + count);
  // At the end no room is needed, since writes there append anyway. Elsewhere it adds up over
  // calls, with the sum held below the 32-bit limit: 100 left and 1024 more make 1124.
  if (store->position < Qel_BSLen(store))
    store->room = std::min(store->room, kMaxLength - count) + count;
  return count;
}

uint16_t Qel_BSGetUint2(ByteStore* store) { return read_number<uint16_t>(store); }
uint32_t Qel_BSGetUint4(ByteStore* store) { return read_number<uint32_t>(store); }
bool Qel_BSPutUint2(ByteStore* store, uint16_t value) { return write_number(store, value); }
bool Qel_BSPutUint4(ByteStore* store, uint32_t value) { return write_number(store, value); }

int32_t Qel_BSUint2Read(ByteStore* store, uint16_t* values, int32_t count) {
  return read_numbers(store, values, count);
}
int32_t Qel_BSUint4Read(ByteStore* store, uint32_t* values, int32_t count) {
  return read_numbers(store, values, count);
}
int32_t Qel_BSUint2Write(ByteStore* store, uint16_t* values, int32_t count) {
  return write_numbers(store, values, count);
}
int32_t Qel_BSUint4Write(ByteStore* store, uint32_t* values, int32_t count) {
  return write_numbers(store, values, count);
}

}  // namespace quorl
