// Numbers sequences by their identifiers, so that thousands can be told apart by a number.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "objects/ids/seqid.h"
#include "runtime/record.h"

namespace quorl {

class IdNumbers {
 public:
  // From 0: that of the first one that matches, else a new number.
  int32_t number_of(const SeqId* id);
  size_t size() const { return ids_.size(); }

 private:
  std::vector<Owned<SeqId, SeqIdFree>> ids_;
  std::unordered_map<std::string, std::vector<int32_t>> by_text_;
};

}  // namespace quorl
