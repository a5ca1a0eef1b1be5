// Subsets of a database volume: one bit for each OID, the first in the highest bit of the first
// byte.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace quorl {

// OIDs count from the first sequence of the volume that the mask is attached to.
struct OIDList {
  int32_t highest = -1;           // OIDs above it are outside
  std::span<const uint8_t> bits;  // reaches at least to the highest OID
  std::shared_ptr<void> content;  // what holds the bits

  bool contains(int32_t oid) const {
    return oid >= 0 && oid <= highest && (bits[oid >> 3] >> (7 - (oid & 7)) & 1);
  }
  // The first member from `oid` on, or -1: for (i = mask.next(0); i >= 0; i = mask.next(i + 1)).
  int32_t next(int32_t oid) const;
  bool operator==(const OIDList& other) const;
};

// A mask without members for OIDs up to `highest`, and adding one. Only such masks can be changed.
std::shared_ptr<OIDList> OIDListNew(int32_t highest);
void OIDListAdd(OIDList* mask, int32_t oid);

// Null after an error message when the file can't be read or ends too early.
std::shared_ptr<OIDList> ReadOIDList(const std::string& path);

}  // namespace quorl
