// Sequences that are read one after another. They are copied from the file in pieces, into the same
// memory each time: to map its pages can take longer than a small search.
#pragma once

#include <cstdint>
#include <vector>

namespace quorl {

struct ReadDBFILE;

class ResidueWindow {
 public:
  // As readdb_get_sequence, while those up to `end` (exclusive) are read in their order. What was
  // given stays until one is asked for that lies behind all before.
  int32_t get(const ReadDBFILE* reader, int32_t oid, int32_t end, const uint8_t** residues);
  // Whether they lie here, not in the mapped file.
  bool holds(const uint8_t* residues) const {
    return bytes_.data() <= residues && residues < bytes_.data() + bytes_.size();
  }
  // To be called before earlier ones are read again.
  void clear() { end_oid_ = 0; }

 private:
  bool read(const ReadDBFILE& volume, int32_t oid, int32_t end);

  std::vector<uint8_t> bytes_;
  int64_t start_ = 0;                    // in the file
  int32_t first_oid_ = 0, end_oid_ = 0;  // of those that are there
};

}  // namespace quorl
