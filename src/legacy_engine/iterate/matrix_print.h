// The position-specific matrix as a text that people read.
#pragma once

#include <cstdint>
#include <cstdio>

namespace quorl {

struct ProfileColumns;
struct QUORL_ScoreBlk;

// The scores of the block's position-specific matrix for the 20 amino acids, a line for each letter
// of the query, then its statistics; with `columns` also what the alignment showed.
void outputPosMatrix(const QUORL_ScoreBlk& block, const uint8_t* query,
                     const ProfileColumns* columns, std::FILE* file);

}  // namespace quorl
