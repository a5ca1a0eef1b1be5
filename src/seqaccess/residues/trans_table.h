// Translation by genetic code, three table look-ups a codon, with ambiguous bases.
#pragma once

#include <array>
#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// A machine whose state is the last three bases. A codon whose expansions disagree is B, Z or J
// where the amino acids are that close, else X.
struct TransTable {
  static constexpr int kStates = 1 + 15 * 15 * 15;  // 0 is the start, as if two N had been read
  enum Strand { plus, minus };                      // minus: the codon's reverse complement

  int16_t gen_code;
  char aa_codes[65];     // codons in the order of T, C, A, G
  char start_codes[65];  // "M" for a start codon, else "-"
  std::array<int16_t, kStates> next_base;
  std::array<std::array<char, 2>, kStates> amino_acid;
  std::array<std::array<char, 2>, kStates> orf_start;
  std::array<uint8_t, 256> base_index;  // of letters and of four-bit values

  // The state after one more base.
  int next(int state, uint8_t base) const { return next_base[state] + base_index[base]; }
  int codon(const char* letters) const {
    return next(next(next(0, uint8_t(letters[0])), uint8_t(letters[1])), uint8_t(letters[2]));
  }
};

// The table of a genetic code, made on first use and shared by all threads. Codes 0 and 8 are 1, 7
// is 4, unknown ones are the standard code.
const TransTable* PersistentTransTableByGenCode(int16_t gen_code);
const TransTable* PersistentTransTableByCdRegion(const SeqFeat* coding_region);

// Calls back for every codon of a nucleotide, on both strands.
using TransTableMatch = void (*)(int32_t position, char residue, bool atg_start,
                                 bool alternative_start, bool stop, int16_t frame, uint8_t strand,
                                 void* data);
void TransTableProcessBioseq(const TransTable* table, TransTableMatch match, void* data,
                             Bioseq* sequence);

}  // namespace quorl
