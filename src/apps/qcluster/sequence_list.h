// The sequences of a database in their order: how they are called in the output, and how long they
// are. Everything else goes by their ordinal numbers.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "seqdb/reader.h"

namespace quorl {

struct SequenceList {
  std::vector<int32_t> numbers;    // when every sequence has one
  std::vector<std::string> names;  // else
  std::vector<int32_t> lengths;

  int32_t count() const { return static_cast<int32_t>(lengths.size()); }
  bool is_numeric() const { return names.empty(); }
  std::string name(int32_t i) const { return is_numeric() ? std::to_string(numbers[i]) : names[i]; }
};
// Ends the program when two sequences have the same identifier.
SequenceList list_sequences(const ReadDBFILE* database);

std::span<const uint8_t> letters_of(const ReadDBFILE* database, int32_t sequence);

}  // namespace quorl
