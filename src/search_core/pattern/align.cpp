/*
 * Aligns sequences around occurrences of a pattern that both contain. The scoring pass pairs every
 * query occurrence with every subject hit, extends over the flanks alone and saves the pairs that
 * reach the cutoff. The traceback pass extends one such pair again, this time recording
 * operations, and then aligns the two occurrences with each other. Results travel through the
 * shared gap workspace: its left block takes the left flank and then the occurrences, its right
 * block the right flank, and the edit script is made from the two in that order.
 */
#include "search_core/pattern/align.h"

#include <algorithm>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/diagonals.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/xdrop_align.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/pattern/compile.h"
#include "search_core/pattern/match.h"

namespace quorl {

namespace {

// An occurrence of the pattern, and the sequence that it stands in.
struct Occurrence {
  const uint8_t* sequence;
  int32_t length;  // of the sequence
  int32_t start;
  int32_t size;  // of the occurrence

  // One past the last letter, so it is also the position where the right flank begins.
  int32_t end() const { return start + size; }
  const uint8_t* letters() const { return sequence + start; }
};

// Extends a pair of occurrences over the letters on both sides. The occurrences themselves do not
// score. With traceback the operations go into the workspace's blocks.
void align_flanks(const Occurrence& query, const Occurrence& subject, bool with_traceback,
                  QUORL_GapAlignStruct* gap_align, const QuorlScoringParameters* score_params) {
  int32_t q_covered = 0;
  int32_t s_covered = 0;
  int32_t score = 0;
  // A side where either sequence has no letters left is not extended: it adds no score, and the
  // alignment ends at the occurrence there.
  if (query.start > 0 && subject.start > 0) {
    score = Quorl_SemiGappedAlign(query.sequence, subject.sequence, query.start, subject.start,
                                  &q_covered, &s_covered, !with_traceback, gap_align->rev_prelim,
                                  gap_align, score_params, query.start, false, true, nullptr);
  }
  gap_align->query_start = query.start - q_covered;
  gap_align->subject_start = subject.start - s_covered;

  // Without this, the left flank's coverage would be added to the stops when the right side is
  // skipped.
  q_covered = s_covered = 0;
  // The pointers stand on the last letter of each occurrence, one before the flank, while the
  // lengths count the flank only. An occurrence at 10 of 5 letters in a sequence of 30 gives a
  // pointer to 14 and 15 letters, 15 to 29.
  if (query.end() < query.length && subject.end() < subject.length) {
    score += Quorl_SemiGappedAlign(query.sequence + query.end() - 1,
                                   subject.sequence + subject.end() - 1, query.length - query.end(),
                                   subject.length - subject.end(), &q_covered, &s_covered,
                                   !with_traceback, gap_align->fwd_prelim, gap_align, score_params,
                                   query.end() - 1, false, false, nullptr);
  }
  // The stops are exclusive, like end().
  gap_align->query_stop = query.end() + q_covered;
  gap_align->subject_stop = subject.end() + s_covered;
  gap_align->score = score;
}

std::vector<uint8_t> unpack(const QuorlSequenceBlk& subject) {
  // Aligners may read a letter past either end.
  std::vector<uint8_t> letters(static_cast<size_t>(subject.length) + 2, kNuclSentinel);
  for (int32_t i = 0; i < subject.length; ++i) {
    // Four letters share a byte, the first in the highest bits: 0x1B gives 0, 1, 2, 3. Letter i
    // goes to index i + 1, behind the leading sentinel.
    letters[static_cast<size_t>(i) + 1] = (subject.sequence[i / 4] >> (6 - 2 * (i % 4))) & 3;
  }
  return letters;
}

}  // namespace

int16_t PHIGetGappedScore(QuorlProgramNumber program, const QuorlSequenceBlk* query,
                          const QuorlQueryInfo* query_info, const QuorlSequenceBlk* subject,
                          QUORL_GapAlignStruct* gap_align,
                          const QuorlScoringParameters* score_params,
                          const QuorlExtensionParameters* /*ext_params*/,
                          const QuorlHitSavingParameters* hit_params,
                          const QuorlInitHitList* init_hits, Quorl_HSPList** hsp_list,
                          QuorlGappedStats* gapped_stats, bool* /*fence_hit*/) {
  if (!query || !subject || !gap_align || !score_params || !hit_params || !init_hits || !hsp_list) {
    return -1;
  }
  if (init_hits->hits.empty()) return 0;
  if (!*hsp_list) {
    *hsp_list =
        Quorl_HSPListNew(QuorlHspNumMax(score_params->options->gapped, hit_params->options));
  }
  // Declared outside the branch because `letters` points into it until the last extension is done.
  std::vector<uint8_t> unpacked;
  const uint8_t* letters = subject->sequence;
  if (program == kPhiQuorln) {
    unpacked = unpack(*subject);
    letters = unpacked.data() + 1;
  }

  const SPHIQueryInfo* pattern = query_info->pattern_info;
  for (int32_t i = 0; i < pattern->count; ++i) {
    const Occurrence in_query{query->sequence, query->length, pattern->occurrences[i].offset,
                              pattern->occurrences[i].length};
    // The two offsets of a hit both lie in the subject: 40 and 47 stand for an occurrence at 40
    // with 8 letters.
    for (const QuorlInitialHit& hit : init_hits->hits) {
      // A pattern hit holds the occurrence's first and last subject position.
      const Occurrence in_subject{letters, subject->length, hit.query_offset,
                                  hit.subject_offset - hit.query_offset + 1};
      if (gapped_stats) ++gapped_stats->gapped_extensions;
      align_flanks(in_query, in_subject, false, gap_align, score_params);
      // The score compared here comes from the flanks alone, so a pair without letters on either
      // side has 0.
      if (gap_align->score < hit_params->cutoff_min) continue;
      Quorl_HSP* hsp;
      Quorl_HSPInit(gap_align->query_start, gap_align->query_stop, gap_align->subject_start,
                    gap_align->subject_stop, in_query.start, in_subject.start, 0,
                    query_info->contexts[0].frame, subject->frame, gap_align->score, nullptr, &hsp);
      // Records which query occurrence was used and how long the subject's is. The ranges of the
      // alignment include the flanks and don't tell either.
      hsp->pattern_info = core_new<QuorlHSPPatternInfo>();
      *hsp->pattern_info = {i, in_subject.size};
      Quorl_HSPListSaveHSP(*hsp_list, hsp);
    }
  }
  Quorl_HSPListSortByScore(*hsp_list);
  return 0;
}

// ---- Aligning the occurrences with each other

namespace {

// Writes the operations that align two occurrences, from left to right. The two done counters
// always advance together with the operations written, and each step takes the next letters from
// them. The occurrences, scores and parameters are held by reference and must outlive the object.
class OccurrenceAligner {
 public:
  OccurrenceAligner(const Occurrence& query, const Occurrence& subject, const PairScores& scores,
                    const QuorlScoringParameters& score_params, GapPrelimEditBlock* block)
      : query_(query), subject_(subject), scores_(scores), params_(score_params), block_(block) {}

  void run(const SPHIPatternSearchBlk* pattern_blk) {
    // Both ways give up before they write anything, so the fallback still starts at the first
    // letter of each occurrence.
    const bool placed = pattern_blk->kind == kPatternVeryLong ? follow_words(pattern_blk)
                                                              : follow_alternatives(pattern_blk);
    if (!placed) align_wildcards(query_.size, subject_.size);
  }

 private:
  // Letters of the pattern pair up; between them the wildcards of both alternatives are aligned.
  bool follow_alternatives(const SPHIPatternSearchBlk* pattern_blk) {
    const PatternPlace q = find_alternative(query_.letters(), query_.size, pattern_blk);
    const PatternPlace s = find_alternative(subject_.letters(), subject_.size, pattern_blk);
    // An empty range of positions means that the occurrence could not be assigned to an
    // alternative.
    if (q.last < q.first || s.last < s.first) return false;
    const std::vector<int32_t>& positions = pattern_blk->positions;
    const auto wildcards = [&positions](int32_t from, int32_t last) {
      int32_t count = 0;
      while (from + count <= last &&
             positions[static_cast<size_t>(from + count)] == kPatternWildcard) {
        ++count;
      }
      return count;
    };
    // For a query alternative of letter, two wildcards, letter and a subject alternative of
    // letter, wildcard, letter, this pairs the first letters, aligns two letters with one, then
    // pairs the last letters. The loop runs until both alternatives are used up, so wildcards at
    // the end of only one are still aligned. It relies on both having the same fixed letters in
    // the same order.
    for (int32_t i = q.first, j = s.first; i <= q.last || j <= s.last; ++i, ++j) {
      const int32_t query_run = wildcards(i, q.last);
      const int32_t subject_run = wildcards(j, s.last);
      align_wildcards(query_run, subject_run);
      i += query_run;
      j += subject_run;
      if (i <= q.last && j <= s.last) pair_letters(1);
    }
    return true;
  }

  bool follow_words(const SPHIPatternSearchBlk* pattern_blk) {
    const std::vector<int32_t> q_starts = place_words(query_.letters(), query_.size, pattern_blk);
    const std::vector<int32_t> s_starts =
        place_words(subject_.letters(), subject_.size, pattern_blk);
    if (q_starts.empty() || s_starts.empty()) return false;
    auto position = pattern_blk->positions.begin();
    for (size_t w = 0; w < q_starts.size(); ++w) {
      // Negative entries stand between the words and are skipped. The iterator is never reset, so
      // the words must be visited in pattern order.
      position = std::find_if(position, pattern_blk->positions.end(),
                              [](int32_t set) { return set >= 0; });
      const int32_t count = pattern_blk->very_long->parts[w].position_count;
      for (int32_t i = 0; i < count; ++i, ++position) {
        // A wildcard inside a word isn't aligned at once; its letter waits for the next fixed one.
        if (*position == kPatternWildcard) continue;
        // Everything since the last fixed letter is aligned first. If both counters stand at 4 and
        // the next word starts at 10 in the query and 12 in the subject, 6 letters are aligned
        // with 8.
        align_wildcards(q_starts[w] + i - q_done_, s_starts[w] + i - s_done_);
        pair_letters(1);
      }
    }
    // Letters after the last fixed one, which no later step would pick up.
    align_wildcards(query_.size - q_done_, subject_.size - s_done_);
    return true;
  }

  void pair_letters(int32_t count) {
    GapPrelimEditBlockAdd(block_, OpSub, count);
    q_done_ += count;
    s_done_ += count;
  }

  // Aligns the next letters of both occurrences from end to end, within a narrow band.
  void align_wildcards(int32_t n, int32_t f) {
    // Equal lengths are paired straight through without looking at scores, so gaps arise only
    // where the lengths differ.
    if (n == f) {
      pair_letters(n);
      return;
    }
    // One of the two counts is 0 here. OpIns uses up query letters and OpDel subject letters.
    if (n == 0 || f == 0) {
      GapPrelimEditBlockAdd(block_, OpIns, n);
      GapPrelimEditBlockAdd(block_, OpDel, f);
    } else {
      s_Align(n, f);
    }
    q_done_ += n;
    s_done_ += f;
  }

  // Global alignment with affine gap costs. Each cell keeps the best score overall and the best
  // ones ending in either kind of gap, and the path is read back from the last cell.
  void s_Align(int32_t n, int32_t f) {
    constexpr int32_t kBand = 5;
    // The band limits j - i. It is widened to hold diagonals 0 and f - n, since the path must run
    // from the first corner to the last: for n = 20 and f = 8 it goes from -12 to 5.
    const int32_t low = std::min({std::max(-kBand, -n), 0, f - n});
    const int32_t high = std::max({std::min(kBand, f), 0, f - n});
    const int32_t gap_next = params_.gap_extend;
    const int32_t gap_first = params_.gap_open + gap_next;
    struct Cell {
      // Cells outside the band keep these values, so no path is drawn through them.
      int32_t best = kGapMinusInfinity;
      int32_t ins = kGapMinusInfinity;
      int32_t del = kGapMinusInfinity;
      int32_t op = OpSub;
      bool ins_continues = false;
      bool del_continues = false;
    };
    const size_t row_size = static_cast<size_t>(f) + 1;
    // The matrix is stored whole, not just the band, so memory grows with n times f.
    std::vector<Cell> cells((static_cast<size_t>(n) + 1) * row_size);
    const auto cell = [&](int32_t i, int32_t j) -> Cell& {
      return cells[static_cast<size_t>(i) * row_size + static_cast<size_t>(j)];
    };
    cell(0, 0).best = 0;
    for (int32_t i = 0; i <= n; ++i) {
      for (int32_t j = std::max(i + low, 0); j <= std::min(i + high, f); ++j) {
        Cell& at = cell(i, j);
        if (i == 0 && j == 0) continue;
        // The counters still stand before this stretch; align_wildcards moves them only after the
        // path is written.
        if (i > 0 && j > 0) {
          at.best =
              cell(i - 1, j - 1).best + scores_(query_.sequence, query_.start + q_done_ + i - 1,
                                                subject_.letters()[s_done_ + j - 1]);
        }
        if (j > 0) {
          const Cell& left = cell(i, j - 1);
          // On a tie the open gap is continued rather than a new one started.
          at.del_continues = left.del - gap_next >= left.best - gap_first;
          at.del = std::max(left.del - gap_next, left.best - gap_first);
        }
        if (i > 0) {
          const Cell& above = cell(i - 1, j);
          at.ins_continues = above.ins - gap_next >= above.best - gap_first;
          at.ins = std::max(above.ins - gap_next, above.best - gap_first);
        }
        // Both comparisons are strict, so a tie goes to the pair of letters first, then to OpDel,
        // then to OpIns.
        if (at.del > at.best) {
          at.best = at.del;
          at.op = OpDel;
        }
        if (at.ins > at.best) {
          at.best = at.ins;
          at.op = OpIns;
        }
      }
    }

    GapPrelimEditBlock backward;
    int32_t op = cell(n, f).op;
    for (int32_t i = n, j = f; i > 0 || j > 0;) {
      const Cell& at = cell(i, j);
      GapPrelimEditBlockAdd(&backward, op, 1);
      // The flag belongs to the cell being left, so it is read before i and j move. While a gap
      // continues, the operation is kept even if the next cell's own best came another way;
      // otherwise that cell's best decides.
      const bool continues = (op == OpDel && at.del_continues) || (op == OpIns && at.ins_continues);
      if (op != OpDel) --i;
      if (op != OpIns) --j;
      if (!continues) op = cell(i, j).op;
    }
    // The path was collected from its end, so its runs are copied in reverse.
    for (auto run = backward.edit_ops.rbegin(); run != backward.edit_ops.rend(); ++run) {
      GapPrelimEditBlockAdd(block_, run->op, run->count);
    }
  }

  const Occurrence& query_;
  const Occurrence& subject_;
  const PairScores& scores_;
  const QuorlScoringParameters& params_;
  GapPrelimEditBlock* block_;
  int32_t q_done_ = 0;  // letters of the occurrences that are aligned
  int32_t s_done_ = 0;
};

}  // namespace

int16_t PHIGappedAlignmentWithTraceback(const uint8_t* query, const uint8_t* subject,
                                        QUORL_GapAlignStruct* gap_align,
                                        const QuorlScoringParameters* score_params, int32_t q,
                                        int32_t s, int32_t query_length, int32_t subject_length,
                                        int32_t query_pattern_length,
                                        int32_t subject_pattern_length,
                                        const SPHIPatternSearchBlk* pattern_blk) {
  if (!gap_align || !score_params || !pattern_blk) return -1;
  const Occurrence in_query{query, query_length, q, query_pattern_length};
  const Occurrence in_subject{subject, subject_length, s, subject_pattern_length};
  // A skipped flank writes nothing, so operations of an earlier alignment would otherwise remain
  // in its block.
  GapPrelimEditBlockReset(gap_align->rev_prelim);
  GapPrelimEditBlockReset(gap_align->fwd_prelim);
  // Must come before the occurrences are aligned, because their operations are appended to the
  // left flank's in the same block. Nothing is unpacked here, so the subject must hold one letter
  // per byte.
  align_flanks(in_query, in_subject, true, gap_align, score_params);
  OccurrenceAligner(in_query, in_subject, gap_align->scores, *score_params, gap_align->rev_prelim)
      .run(pattern_blk);
  // The workspace owns one script at a time; a caller that wants to keep the previous one has to
  // take it out before this call.
  GapEditScriptDelete(gap_align->edit_script);
  gap_align->edit_script =
      Quorl_PrelimEditBlockToGapEditScript(gap_align->rev_prelim, gap_align->fwd_prelim);
  return 0;
}

}  // namespace quorl
