// Fills the matrix of a score block: from reward and penalty, from a built-in matrix, or from a
// matrix file.
#pragma once

#include <cstdint>
#include <cstdio>

#include "search_core/stats/score_table.h"

namespace quorl {

struct QuorlScoreBlk;

// The directory of a matrix file, with its last separator, in memory that the caller frees; null
// when no directory has the matrix.
using QuorlMatrixPath = char* (*)(const char* matrix, bool protein);

// Also sets the lowest and the highest score. -1 for a matrix that is neither built in nor found,
// 2 for a malformed file. `find_path` may be null.
int16_t Quorl_ScoreBlkMatrixFill(QuorlScoreBlk* block, QuorlMatrixPath find_path);

void QuorlScoreBlkNuclMatrixCreate(QuorlScoreBlk* block);
int16_t QuorlScoreBlkProteinMatrixLoad(QuorlScoreBlk* block);              // 1: not built in
int16_t QuorlScoreBlkProteinMatrixRead(QuorlScoreBlk* block, FILE* file);  // 2: malformed
void QuorlScoreBlkMaxScoreSet(QuorlScoreBlk* block);

// The scores of all pairs of nucleotide codes. One that stands for several bases matches with their
// average: the nearest number, or in the older engine the next one towards zero.
enum class AverageScore { kNearest, kTowardsZero };
SQuorlScoreMatrix QuorlScoreBlkMatCreateEx(int32_t penalty, int32_t reward, AverageScore average);

}  // namespace quorl
