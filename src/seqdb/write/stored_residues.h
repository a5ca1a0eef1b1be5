// Residues as a database stores them: one byte for an amino acid, two bits for a nucleotide with
// the ambiguous ones in a list.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace quorl {

class StoredResidues {
 public:
  // `long_form`: ambiguities may be listed for sequences of any length.
  StoredResidues(bool is_protein, bool long_form)
      : is_protein_(is_protein), long_form_(long_form) {}

  // Takes over residues of any alphabet, or points at them where they can stay as they are. False
  // when they can't be converted.
  bool set(uint8_t alphabet, std::span<const uint8_t> residues, int32_t length);

  // Without what follows them in the file: a zero byte for proteins, and for nucleotides the byte
  // with the last residues and their number.
  std::span<const uint8_t> bytes() const { return bytes_; }
  uint8_t last_byte() const { return last_byte_; }
  std::span<const uint32_t> ambiguities() const { return ambiguities_; }  // their count in front

 private:
  bool set_protein(uint8_t alphabet, std::span<const uint8_t> residues, int32_t length);
  bool set_nucleotide(uint8_t alphabet, std::span<const uint8_t> residues, int32_t length);

  const bool is_protein_, long_form_;
  std::span<const uint8_t> bytes_;
  uint8_t last_byte_ = 0;
  std::vector<uint32_t> ambiguities_;
  std::vector<uint8_t> converted_, packed_;  // what `bytes_` may point into
};

}  // namespace quorl
