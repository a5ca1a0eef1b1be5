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
  // The same by count, where `foreign` letters can't be of the molecule that is read.
  void add(int64_t letters, int64_t foreign);

  // Are the letters those of the other molecule?
  bool is_other() const;
  void warn(const char* source) const;  // posts a warning when they are

 private:
  const bool reads_proteins_;
  std::array<bool, 256> is_base_{};  // amino acids with the letter of a nucleotide
  int64_t letters_ = 0, foreign_ = 0;
};

}  // namespace quorl
