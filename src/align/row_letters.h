// The letters of a sequence where an alignment uses it, read once.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// Letters from..to (inclusive), on the minus strand reversed and complemented. They may be fewer
// than that when the sequence is shorter.
std::string read_letters(Bioseq* sequence, int32_t from, int32_t to, uint8_t strand);

// The same of a sequence by its identifier, on the plus strand. An end below 0 or outside stands
// for that of the sequence. "" when it can't be had, and for ranges of fewer than two letters.
std::string load_seq_data(const SeqId* id, int32_t from, int32_t to);

class RowLetters {
 public:
  RowLetters() = default;  // of a sequence that can't be had
  RowLetters(Bioseq* sequence, int32_t from, int32_t to);

  int32_t sequence_length() const { return sequence_length_; }  // 0 without a sequence
  bool is_protein() const { return is_protein_; }
  // Appends a stretch as the strand reads it; "?" stands for letters that are not there.
  void add(int32_t from, int32_t to, uint8_t strand, std::string* text) const;

 private:
  int32_t first_ = 0;  // position of the first letter
  std::string letters_;
  int32_t sequence_length_ = 0;
  bool is_protein_ = false;
};

}  // namespace quorl
