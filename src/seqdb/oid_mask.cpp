/*
 * Bit masks over OIDs, either built in memory or laid over the bytes of a file. In both cases
 * `bits` is a mere view and `content` keeps the memory behind it alive.
 */
#include "seqdb/oid_mask.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <vector>

#include "runtime/byte_order.h"
#include "runtime/errors/error_post.h"
#include "seqdb/mapped_file.h"

namespace quorl {

namespace {

// Masks are stored in whole words of 32 bits.
size_t mask_size(int32_t highest) { return highest < 0 ? 0 : (size_t(highest) / 32 + 1) * 4; }

}  // namespace

int32_t OIDList::next(int32_t oid) const {
  if (oid < 0) oid = 0;
  if (oid > highest) return -1;
  const size_t end = size_t(highest) / 8 + 1;
  size_t at = size_t(oid) / 8;
  // Clears the bits of OIDs before the start: for 10, byte 1 is masked with 0x3F, which drops 8
  // and 9.
  uint8_t byte = bits[at] & (0xFF >> oid % 8);
  while (!byte) {
    ++at;
    while (at + 8 <= end && load_big_endian<uint64_t>(&bits[at]) == 0) at += 8;
    if (at >= end) return -1;
    byte = bits[at];
  }
  const int64_t member = int64_t(at) * 8 + std::countl_zero(byte);
  // The last byte may have bits set above `highest`; with highest 9, a hit at 12 means there is no
  // member left.
  return member <= highest ? int32_t(member) : -1;
}

bool OIDList::operator==(const OIDList& other) const {
  // Unsigned wrap makes this 0 for a highest of -1.
  const size_t size = (size_t(highest) + 8) / 8;
  return highest == other.highest && std::ranges::equal(bits.first(size), other.bits.first(size));
}

std::shared_ptr<OIDList> OIDListNew(int32_t highest) {
  // Highest 31 takes 4 bytes, 32 takes 8.
  auto bits = std::make_shared<std::vector<uint8_t>>(mask_size(highest));
  auto mask = std::make_shared<OIDList>();
  mask->highest = highest;
  mask->bits = *bits;
  mask->content = bits;
  return mask;
}

void OIDListAdd(OIDList* mask, int32_t oid) {
  // Valid just for masks from OIDListNew, whose content is this vector. The OID must lie in 0 to
  // `highest`, as nothing checks it here.
  auto& bits = *static_cast<std::vector<uint8_t>*>(mask->content.get());
  bits[size_t(oid) / 8] |= 0x80 >> oid % 8;
}

std::shared_ptr<OIDList> ReadOIDList(const std::string& path) {
  const MFILE file = QelOpenMFILE(path);
  const uint32_t highest =
      file.bytes.size() < 4 ? UINT32_MAX : load_big_endian<uint32_t>(file.bytes.data());
  // A file shorter than its first word has got UINT32_MAX and fails here too. Highest 9 needs 4 +
  // 2 bytes.
  if (highest > INT32_MAX || file.bytes.size() < 4 + size_t(highest) / 8 + 1) {
    post_error("readdb", SEV_ERROR, 0, 0, "Could not open OID mask %s\n", path.c_str());
    return nullptr;
  }
  auto mask = std::make_shared<OIDList>();
  mask->highest = int32_t(highest);
  mask->bits = file.bytes.subspan(4);
  mask->content = std::const_pointer_cast<void>(file.content);
  return mask;
}

}  // namespace quorl
