#include "seqaccess/fasta/molecule_check.h"

#include <algorithm>
#include <string_view>

#include "runtime/errors/error_post.h"
#include "seqaccess/residues/alphabet.h"

namespace quorl {

namespace {

constexpr int64_t kEnough = 10000;  // letters

}  // namespace

MoleculeCheck::MoleculeCheck(uint8_t alphabet) : reads_proteins_(IsAASeqCode(alphabet)) {
  constexpr std::string_view kBases = "ACGTUN";
  if (!reads_proteins_) return;
  for (int i = 0; i < 256; ++i) {
    const char letter = char(extended_letter(alphabet, uint8_t(i)));
    is_base_[i] = kBases.find(letter) != kBases.npos;
  }
}

void MoleculeCheck::add(std::span<const uint8_t> residues, int64_t removed_letters) {
  if (letters_ >= kEnough) return;
  add(std::ssize(residues) + removed_letters,
      reads_proteins_ ? std::ranges::count_if(residues, [this](uint8_t r) { return is_base_[r]; })
                      : removed_letters);
}

void MoleculeCheck::add(int64_t letters, int64_t foreign) {
  if (letters_ >= kEnough) return;
  letters_ += letters;
  foreign_ += foreign;
}

bool MoleculeCheck::is_other() const {
  constexpr int64_t kFewest = 50;
  // Some nucleotides are ambiguous. A third of a protein is E, F, I, L, P or Q.
  const int64_t percent = reads_proteins_ ? 90 : 15;
  return letters_ >= kFewest && foreign_ * 100 > letters_ * percent;
}

void MoleculeCheck::warn(const char* source) const {
  if (!is_other()) return;
  post_error("FASTA", SEV_WARNING, 0, 0,
             reads_proteins_ ? "%s seems to hold nucleotides, but was read as proteins"
                             : "%s seems to hold proteins, but was read as nucleotides",
             source);
}

}  // namespace quorl
