/*
 * Counts what the columns of an aligned pair show, finds an alignment's scores and lists the
 * subject's ranges. The counts work on finished letters, while the other two read the alignment
 * record itself.
 */
#include "search_api/report/alignment_summary.h"

#include "objects/alignment.h"
#include "runtime/record.h"
#include "search_api/report/subject_pruning.h"
#include "seqaccess/gather/align_rows.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

TxAlignSum count_columns(const AlignedPair& pair, const DisplayMatrix* matrix,
                         const PositionScores* profile) {
  TxAlignSum sum;
  int32_t position = pair.master.from;
  sum.len = int32_t(pair.master.letters.size());
  for (int32_t i = 0; i < sum.len; ++i) {
    const char a = pair.master.scored_letter(i), b = pair.target.scored_letter(i);
    if (a == '-' || b == '-') {
      ++sum.gaps;
    } else if (a == b) {
      ++sum.identical;
    } else if (profile) {
      // The profile is asked by the master's position, and the matrix is then left aside even
      // where the score isn't positive.
      sum.positive += profile->score(position, b) > 0;
    } else if (pair.is_protein && matrix && (*matrix)[a & 127][b & 127] > 0) {
      ++sum.positive;
    }
    // Only the master's residues advance it, so gaps in the master keep the profile in step.
    position += a != '-';
  }
  return sum;
}

Score* find_score_in_align(const SeqAlign* align) {
  if (!align) return nullptr;
  Score* own = nullptr;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      own = static_cast<DenseDiag*>(align->segs)->scores;
      break;
    case SEGS_DENSEG:
      own = static_cast<DenseSeg*>(align->segs)->scores;
      break;
    case SEGS_STD:
      own = static_cast<StdSeg*>(align->segs)->scores;
      break;
    case SEGS_DISC:
      own = find_score_in_align(static_cast<SeqAlign*>(align->segs));
      break;
    default:
      return nullptr;
  }
  // Scores on the segments go before those on the alignment.
  return own ? own : align->score;
}

std::string subject_ranges(const SeqAlign* first) {
  std::string ranges;
  for (const SeqAlign& align : each(first)) {
    // Stops at the first other subject, so a subject's alignments must stand together.
    if (&align != first && !same_subject(first, &align)) break;
    int32_t start, stop;
    uint8_t strand;
    // An alignment whose ends can't be told is passed over.
    if (!get_align_ends(&align, TxGetSubjectIdFromSeqAlign(&align), &start, &stop, &strand)) {
      continue;
    }
    if (!ranges.empty()) ranges += ",";
    ranges += std::to_string(start) + "-" + std::to_string(stop);
  }
  return ranges;
}

}  // namespace quorl
