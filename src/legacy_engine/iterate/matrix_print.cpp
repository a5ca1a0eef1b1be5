/*
 * Prints the matrix of a score block as a table with a row for each query position, followed by
 * its statistical parameters. Header and rows both go through kOrderedResidues, which gives
 * letters and scores the same order. With ProfileColumns each row goes on with the alignment data
 * of its position, which needs an entry for every matrix row.
 */
#include "legacy_engine/iterate/matrix_print.h"

#include "legacy_engine/iterate/iteration.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/engine/numeric.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

namespace {

// A R N D C Q E G H I L K M F P S T W Y V
void print_letters(const char* format, std::FILE* file) {
  for (const uint8_t letter : kOrderedResidues) std::fprintf(file, format, getRes(letter));
}

void print_column(const ProfileColumns& columns, size_t i, bool is_x, const int32_t* scores,
                  std::FILE* file) {
  for (const uint8_t letter : kOrderedResidues) {
    if (scores[letter] == kScoreMin) continue;
    std::fprintf(file, "%4d", QUORL_Nint(100 * columns.posWeightedFreqs[i][letter]));
  }
  std::fprintf(file, " %5.2f", columns.posInfoContent[i]);
  // An X has an interval length of 0, so this test also keeps it out of the division below.
  if (columns.posRowDepth[i] < 2 || is_x) {
    std::fprintf(file, "    0.00");
  } else {
    // A sum of 30 over 10 columns makes 3 distinct letters. With a weight sum of 0.9 and a
    // pseudocount of 6 the ratio is (3 - 1) * 0.9 / 6 = 0.30.
    const double distinct_letters = columns.posDistinctSums[i] / columns.posIntervalLength[i];
    std::fprintf(file, " %.2f",
                 (distinct_letters - 1) * columns.posRealWeightSum[i] / columns.pseudocount[i]);
  }
}

}  // namespace

// Needs block.pssm to be set. A restored matrix leaves the column vectors empty, so null has to be
// passed for them then.
void outputPosMatrix(const QUORL_ScoreBlk& block, const uint8_t* query,
                     const ProfileColumns* columns, std::FILE* file) {
  std::fputs(columns ? "\nLast position-specific scoring matrix computed, weighted observed "
                       "percentages rounded down, information per position, and relative weight "
                       "of gapless real matches to pseudocounts\n"
                     : "\nLast position-specific scoring matrix computed\n",
             file);
  std::fputs("         ", file);
  print_letters("  %c", file);
  if (columns) print_letters("   %c", file);

  const SQuorlScoreMatrix& matrix = block.pssm->pssm;
  for (size_t i = 0; i < matrix.row_count(); ++i) {
    std::fprintf(file, "\n%5ld %c   ", static_cast<long>(i + 1), getRes(query[i]));
    for (const uint8_t letter : kOrderedResidues) {
      const int32_t score = matrix[i][letter];
      // Three characters wide, like a score of up to two characters, so the columns stay aligned.
      if (score == kScoreMin) {
        std::fputs("-I ", file);
      } else {
        std::fprintf(file, "%2d ", score);
      }
    }
    if (columns) print_column(*columns, i, query[i] == kResidueX, matrix[i], file);
  }

  std::fputs("\n\n                      K         Lambda\n", file);
  const auto print_statistics = [file](const char* name, const Quorl_KarlinBlk& karlin) {
    std::fprintf(file, "%-21s%6.4f     %6.4f\n", name, karlin.K, karlin.Lambda);
  };
  print_statistics("Standard Ungapped", block.kbp_std.front());
  print_statistics("Standard Gapped", block.kbp_gap_std.front());
  print_statistics("PSI Ungapped", block.kbp_psi.front());
  print_statistics("PSI Gapped", block.kbp_gap_psi.front());
}

}  // namespace quorl
