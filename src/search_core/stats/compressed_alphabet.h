// Amino acids in 10 or 15 groups of similar ones, for the lookup of long protein words.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "search_core/engine/residue_codes.h"
#include "search_core/stats/score_table.h"

namespace quorl {

struct SCompressedAlphabet {
  int32_t compressed_alphabet_size;                     // 10 or 15
  SQuorlScoreMatrix matrix;                             // [letter code][group]
  std::array<uint8_t, kAminoAcidCodes> compress_table;  // group of each letter; the size for none
};

// Scores are `scale_factor` times those in nats. None for a matrix without frequency data.
std::optional<SCompressedAlphabet> SCompressedAlphabetNew(const char* matrix, int32_t size,
                                                          double scale_factor);

}  // namespace quorl
