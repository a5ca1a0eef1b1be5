// The six-frame translation of packed bases in vectors, of as many whole blocks as there are.
#pragma once

#include <array>
#include <cstdint>

namespace quorl {

using CodonResidues = std::array<uint8_t, 64>;  // residues by packed codon

// Where a translation goes on. Codons are told apart by the phase of their first base.
struct FrameWriters {
  std::array<uint8_t*, 3> plus;   // the next residue of each forward frame
  std::array<uint8_t*, 3> minus;  // the next one of each reverse frame, written from its end
};

// Translate whole blocks from the first base on and return the number of bases that they begin
// with.
int32_t translate_blocks_avx2(const uint8_t* packed, int32_t length, const CodonResidues& forward,
                              const CodonResidues& reverse, FrameWriters* writers);
int32_t translate_blocks_avx512(const uint8_t* packed, int32_t length, const CodonResidues& forward,
                                const CodonResidues& reverse, FrameWriters* writers);

}  // namespace quorl
