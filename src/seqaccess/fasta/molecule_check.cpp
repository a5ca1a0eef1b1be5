/*
 * Counts letters, and those foreign to the molecule being read, over the first sequences of a file
 * and judges from them whether the wrong molecule was assumed. Reports of lost letters wait in
 * losses_ until the count is large enough, or until tell_losses(), warn() or the destructor asks
 * for them.
 */
#include "seqaccess/fasta/molecule_check.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "runtime/errors/error_post.h"
#include "seqaccess/residues/alphabet.h"

namespace quorl {

namespace {

constexpr int64_t kEnough = 10000;  // letters

}  // namespace

MoleculeCheck::MoleculeCheck(uint8_t alphabet) : reads_proteins_(IsAASeqCode(alphabet)) {
  constexpr std::string_view kBases = "ACGTUN";
  if (!reads_proteins_) return;
  // Needed for proteins only: there, nucleotides show as residues whose letters are bases, while
  // in nucleotides the removed letters are what is foreign.
  for (int i = 0; i < 256; ++i) {
    const char letter = char(extended_letter(alphabet, uint8_t(i)));
    is_base_[i] = kBases.find(letter) != kBases.npos;
  }
}

bool MoleculeCheck::is_sure() const { return letters_ >= kEnough; }

void MoleculeCheck::add(std::span<const uint8_t> residues, int64_t removed_letters) {
  if (is_sure()) return;
  add(std::ssize(residues) + removed_letters,
      reads_proteins_ ? std::ranges::count_if(residues, [this](uint8_t r) { return is_base_[r]; })
                      : removed_letters);
}

void MoleculeCheck::add(int64_t letters, int64_t foreign) {
  if (is_sure() || letters == 0) return;
  letters_ += letters;
  foreign_ += foreign;
  ++sequences_;
  odd_sequences_ += foreign > 0;
}

void MoleculeCheck::add_loss(const char* module, std::string text) {
  losses_.push_back({module, std::move(text)});
  if (is_sure()) tell_losses();
}

void MoleculeCheck::tell_losses() {
  // Emptied before anything is posted, so no loss is told twice. Losses of proteins read as
  // nucleotides are dropped, as warn() speaks for them.
  const std::vector<Loss> losses = std::exchange(losses_, {});
  if (!reads_proteins_ && is_other()) return;
  for (const auto& [module, text] : losses) {
    post_error(module, SEV_WARNING, 0, 0, "%s", text.c_str());
  }
}

bool MoleculeCheck::is_other() const {
  constexpr int64_t kFewest = 50;
  // Some nucleotides are ambiguous. A third of a protein is E, F, I, L, P or Q.
  const int64_t percent = reads_proteins_ ? 90 : 15;
  // Of 1000 letters read as nucleotides, 151 foreign ones are enough and 150 are not. More than
  // half of the sequences must have some, so one odd sequence can't decide.
  return letters_ >= kFewest && foreign_ * 100 > letters_ * percent &&
         2 * odd_sequences_ > sequences_;
}

void MoleculeCheck::warn(const char* source) {
  tell_losses();
  if (!is_other() || std::exchange(has_warned_, true)) return;
  post_error("FASTA", SEV_WARNING, 0, 0,
             reads_proteins_ ? "%s seems to hold nucleotides, but was read as proteins"
                             : "%s seems to hold proteins, but was read as nucleotides",
             source);
}

}  // namespace quorl
