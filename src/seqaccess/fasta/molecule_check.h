// Notices files that are read as the wrong molecule: nucleotides pass for proteins of few amino
// acids, and proteins lose the letters that stand for no nucleotide. That is told once, in place of
// what each of them lost.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace quorl {

class MoleculeCheck {
 public:
  explicit MoleculeCheck(uint8_t alphabet);  // of the residues, one a byte
  ~MoleculeCheck() { tell_losses(); }
  MoleculeCheck(const MoleculeCheck&) = delete;
  MoleculeCheck& operator=(const MoleculeCheck&) = delete;

  // A sequence, and how many letters were left out of it. The first thousands of letters count.
  void add(std::span<const uint8_t> residues, int64_t removed_letters);
  // The same by count, where `foreign` letters can't be of the molecule that is read.
  void add(int64_t letters, int64_t foreign);

  // What to say of the letters that the last sequence lost. It waits until enough letters tell the
  // molecule, or for tell_losses().
  void add_loss(const char* module, std::string text);
  void tell_losses();

  // Are the letters of most sequences those of the other molecule?
  bool is_other() const;
  // Tells the losses that wait and, once, that they are.
  void warn(const char* source);

 private:
  struct Loss {
    const char* module;
    std::string text;
  };

  bool is_sure() const;

  const bool reads_proteins_;
  std::array<bool, 256> is_base_{};  // amino acids with the letter of a nucleotide
  int64_t letters_ = 0, foreign_ = 0;
  int32_t sequences_ = 0, odd_sequences_ = 0;  // those with foreign letters
  std::vector<Loss> losses_;
  bool has_warned_ = false;
};

}  // namespace quorl
