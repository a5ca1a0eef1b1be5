// Where the older engine finds score matrices: in files that a directory of the user's holds, else
// among the built-in ones.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

namespace quorl {

struct QUORL_ScoreBlk;

// Fills the matrix by its name, which is taken in capitals, or from reward and penalty when the
// block does not read files. 1 or 2 for a malformed file; 4, with a message, when there is none.
int16_t QuorlScoreBlkMatFill(QUORL_ScoreBlk* block, const char* name);

int16_t QuorlScoreBlkMatRead(QUORL_ScoreBlk* block, FILE* file);  // 2: malformed

// The nucleotide matrix of the block's reward and penalty.
int16_t QuorlScoreBlkMatCreate(QUORL_ScoreBlk* block);

}  // namespace quorl
