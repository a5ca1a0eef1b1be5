// The letters of the subject in hand as the database has them. The scan reads ambiguous bases as if
// they were certain.
#pragma once

#include <cstdint>
#include <vector>

namespace quorl {

struct QuorlSearchBlk;

class SubjectBases {
 public:
  // One letter a byte, from `start` on. Null when they can't be read. They hold until the next
  // call.
  const uint8_t* read(const QuorlSearchBlk& search, int32_t start, int32_t length);

 private:
  std::vector<uint8_t> bases_;
};

}  // namespace quorl
