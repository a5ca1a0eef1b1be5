// Residue by residue in and out of stored bytes, whatever the number of bits.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "seqaccess/residues/alphabet.h"

namespace quorl {

// Calls visit(residue) for the first `length` residues until it gives false. Data that is shorter
// than stated ends early.
template <class Visit>
void unpack_residues(std::span<const uint8_t> data, uint8_t code, int64_t length, Visit visit) {
  const int per_byte = residues_per_byte(code), bits = 8 / per_byte;
  const int64_t whole = std::min<int64_t>(data.size(), length / per_byte);
  if (per_byte == 1) {
    for (int64_t i = 0; i < whole; ++i) {
      if (!visit(data[i])) return;
    }
    return;
  }
  auto visit_byte = [&](uint8_t byte, int count) {
    for (int shift = 8 - bits; count > 0; --count, shift -= bits) {
      if (!visit(uint8_t(byte >> shift & ((1 << bits) - 1)))) return false;
    }
    return true;
  };
  for (int64_t i = 0; i < whole; ++i) {
    if (!visit_byte(data[i], per_byte)) return;
  }
  if (whole < int64_t(data.size())) visit_byte(data[whole], int(length % per_byte));
}

// Packs residues into bytes, the first in the highest bits.
class ResiduePacker {
 public:
  ResiduePacker(std::vector<uint8_t>& out, uint8_t code)
      : out_(out), bits_(8 / residues_per_byte(code)), shift_(8 - bits_) {}

  void add(uint8_t residue) {
    byte_ |= uint8_t(residue << shift_);
    if ((shift_ -= bits_) < 0) flush();
  }
  // Writes a last byte that is only partly filled.
  void finish() {
    if (shift_ != 8 - bits_) flush();
  }

 private:
  void flush() {
    out_.push_back(byte_);
    byte_ = 0;
    shift_ = 8 - bits_;
  }

  std::vector<uint8_t>& out_;
  const int bits_;
  int shift_;
  uint8_t byte_ = 0;
};

}  // namespace quorl
