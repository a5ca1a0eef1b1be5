#include "search_api/report/alignment_summary.h"

#include <string_view>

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
      sum.positive += profile->score(position, b) > 0;
    } else if (pair.is_protein && matrix && (*matrix)[a & 127][b & 127] > 0) {
      ++sum.positive;
    }
    position += a != '-';
  }
  return sum;
}

std::vector<Mismatch> CollectMismatchForAlign(const AlignedPair& pair) {
  const AlignedRow& master = pair.master;
  const int32_t step = (master.translated() ? 3 : 1) * (master.reversed() ? -1 : 1);
  int32_t position = master.reversed() ? master.to : master.from;
  std::vector<Mismatch> mismatches;
  for (size_t i = 0; i < master.letters.size(); ++i) {
    const char letter = pair.target.letters[i];
    if (master.letters[i] == '-') continue;
    if (letter != '-' && letter != master.letters[i]) {
      const bool is_base = std::string_view("ACGT").find(letter) != std::string_view::npos;
      mismatches.push_back({position, !pair.is_protein && !is_base});
    }
    position += step;
  }
  return mismatches;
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
  return own ? own : align->score;
}

std::string subject_ranges(const SeqAlign* first) {
  std::string ranges;
  for (const SeqAlign& align : each(first)) {
    if (&align != first && !same_subject(first, &align)) break;
    int32_t start, stop;
    uint8_t strand;
    if (!get_align_ends(&align, TxGetSubjectIdFromSeqAlign(&align), &start, &stop, &strand)) {
      continue;
    }
    if (!ranges.empty()) ranges += ",";
    ranges += std::to_string(start) + "-" + std::to_string(stop);
  }
  return ranges;
}

}  // namespace quorl
