// Notices files that are read as the wrong molecule: nucleotides pass for proteins of few amino
// acids, and proteins lose the letters that stand for no nucleotide.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace quorl {

class MoleculeCheck {
 public:
  explicit MoleculeCheck(uint8_t alphabet);  // of the residues, one a byte

  // A sequence, and how many letters were left out of it. The first thousands of letters count.
  void add(std::span<const uint8_t> residues, int64_t removed_letters);

  // Posts a warning when the letters are those of the other molecule.
  void warn(const char* source) const;

 private:
  const bool reads_proteins_;
  std::array<bool, 256> is_base_{};  // amino acids with the letter of a nucleotide
  int64_t letters_ = 0, foreign_ = 0;
};

}  // namespace quorl
