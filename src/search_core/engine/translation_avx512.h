// The six-frame translation of packed bases, 192 at a time where the processor can look up 64
// codons in one step.
#pragma once

#include <array>
#include <cstdint>

namespace quorl {

using CodonTable = std::array<uint8_t, 64>;  // residues by packed codon

// Where a translation goes on. Codons are told apart by the phase of their first base.
struct FrameWriters {
  std::array<uint8_t*, 3> plus;   // the next residue of each forward frame
  std::array<uint8_t*, 3> minus;  // the next one of each reverse frame, written from its end
};

// Translates whole blocks from the first base on and returns the number of bases that they begin
// with.
int32_t translate_blocks_avx512(const uint8_t* packed, int32_t length, const CodonTable& forward,
                                const CodonTable& reverse, FrameWriters* writers);

}  // namespace quorl
