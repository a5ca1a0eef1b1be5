/*
 * Aligns two occurrences of one pattern from end to end and sums the score. The pattern is first
 * placed in each occurrence, by words for very long patterns and by alternatives for the others.
 * Then a walk from left to right pairs the pattern's letters and hands the stretches between them
 * to align_wildcards, which falls back on a banded dynamic program when the lengths differ. The
 * steps share two counters of letters already aligned, and both operations and scores are taken
 * relative to them, so they must run in sequence order.
 */
#include "search_core/extend/pattern/region.h"

#include <algorithm>

#include "search_core/extend/xdrop_core.h"
#include "search_core/pattern/compile.h"
#include "search_core/pattern/match.h"

namespace quorl {

namespace {

// Good for one run only: the counters are not set back and the result is moved out. It keeps
// references to its arguments, which have to outlive it.
class OccurrenceAligner {
 public:
  OccurrenceAligner(const PatternOccurrence& query, const PatternOccurrence& subject,
                    const CompiledPattern& pattern, const PairScores& scores, const GapCosts& gaps)
      : query_(query), subject_(subject), pattern_(pattern), scores_(scores), gaps_(gaps) {}

  PatternRegion run() {
    // Both ways of placing return false before they align anything, so the fallback still starts
    // at the first letter and covers both occurrences whole.
    const bool placed = pattern_.kind == kPatternVeryLong ? follow_words() : follow_alternatives();
    if (!placed) align_wildcards(query_.size, subject_.size);
    return std::move(region_);
  }

 private:
  // Letters of the pattern pair up; between them the wildcards of both alternatives are aligned.
  bool follow_alternatives() {
    const PatternPlace q = find_alternative(query_.letters(), query_.size, pattern_);
    const PatternPlace s = find_alternative(subject_.letters(), subject_.size, pattern_);
    if (q.last < q.first || s.last < s.first) return false;
    const auto wildcards = [this](int32_t from, int32_t last) {
      int32_t count = 0;
      while (from + count <= last && pattern_.is_wildcard(static_cast<size_t>(from + count))) {
        ++count;
      }
      return count;
    };
    // Each round takes the wildcards at i and at j, then one letter that both share. The indices
    // can drift apart: with two wildcards in the query's alternative and three in the subject's,
    // align_wildcards(2, 3) is called and j ends one ahead of i.
    for (int32_t i = q.first, j = s.first; i <= q.last || j <= s.last; ++i, ++j) {
      const int32_t query_run = wildcards(i, q.last);
      const int32_t subject_run = wildcards(j, s.last);
      align_wildcards(query_run, subject_run);
      i += query_run;
      j += subject_run;
      // A run of wildcards may end an alternative, and then no letter is left to pair.
      if (i <= q.last && j <= s.last) pair_letter(static_cast<size_t>(i));
    }
    return true;
  }

  bool follow_words() {
    const std::vector<int32_t> q_starts = place_words(query_.letters(), query_.size, pattern_);
    const std::vector<int32_t> s_starts = place_words(subject_.letters(), subject_.size, pattern_);
    if (q_starts.empty() || s_starts.empty()) return false;
    size_t position = 0;
    for (size_t w = 0; w < q_starts.size(); ++w) {
      while (pattern_.positions[position] < 0) ++position;
      const int32_t count = pattern_.very_long->parts[w].position_count;
      for (int32_t i = 0; i < count; ++i, ++position) {
        // A skipped position is not lost: its letters stay uncounted and fall into the next call
        // of align_wildcards.
        if (pattern_.joins_gap(position)) continue;
        // Starts and counters both count from the beginning of the occurrence. With 4 letters done
        // in each and a word at 6 and 8, this aligns 2 letters with 4. For adjoining letters both
        // counts are 0.
        align_wildcards(q_starts[w] + i - q_done_, s_starts[w] + i - s_done_);
        pair_letter(position);
      }
    }
    align_wildcards(query_.size - q_done_, subject_.size - s_done_);
    return true;
  }

  void pair_letter(size_t position) {
    // Recorded before pair_letters moves the counters, which still point at this pair.
    if (pattern_.positions[position] > pattern_.wildcard) {
      region_.free_pairs.push_back({query_.start + q_done_, subject_.start + s_done_});
    }
    pair_letters(1);
  }

  void pair_letters(int32_t count) {
    GapPrelimEditBlockAdd(&region_.operations, OpSub, count);
    for (int32_t i = 0; i < count; ++i) region_.score += pair_score(i, i);
    q_done_ += count;
    s_done_ += count;
  }

  // Of the letters that many after those that are aligned.
  int32_t pair_score(int32_t i, int32_t j) const {
    // The query goes in whole with a position in the sequence, because position-specific scores
    // are looked up by that position and not by the letter.
    return scores_(query_.sequence, query_.start + q_done_ + i, subject_.letters()[s_done_ + j]);
  }

  // Aligns the next letters of both occurrences from end to end, within a narrow band.
  void align_wildcards(int32_t n, int32_t f) {
    // Equal lengths are paired straight through, without trying whether gaps would score better.
    if (n == f) {
      pair_letters(n);
      return;
    }
    if (n == 0 || f == 0) {
      GapPrelimEditBlockAdd(&region_.operations, OpIns, n);
      GapPrelimEditBlockAdd(&region_.operations, OpDel, f);
      // One of the counts is 0, so this is the cost of a single gap: 3 letters at open 11 and
      // extend 1 cost 14.
      region_.score -= gaps_.open + (n + f) * gaps_.extend;
    } else {
      s_Align(n, f);
    }
    // Moved only now, since s_Align scores its pairs relative to the old counters.
    q_done_ += n;
    s_done_ += f;
  }

  // Global alignment with affine gaps. Take n = 1, f = 2, a first gap letter at 12 and pair scores
  // of 4 and 6 with the two subject letters: pairing the first gives 4 - 12 = -8, the second -12 +
  // 6 = -6, so the result is a deletion, then a pair.
  void s_Align(int32_t n, int32_t f) {
    constexpr int32_t kBand = 5;
    // Bounds for j - i. Including 0 and f - n keeps the first and last cell inside the band
    // however much the lengths differ: n = 2 and f = 9 give -2 to 7.
    const int32_t low = std::min({std::max(-kBand, -n), 0, f - n});
    const int32_t high = std::max({std::min(kBand, f), 0, f - n});
    const int32_t gap_next = gaps_.extend;
    const int32_t gap_first = gaps_.open + gap_next;
    struct Cell {
      // Cells outside the band keep this value, so no path through them wins.
      int32_t best = kGapMinusInfinity;
      int32_t ins = kGapMinusInfinity;
      int32_t del = kGapMinusInfinity;
      int32_t op = OpSub;
      bool ins_continues = false;
      bool del_continues = false;
    };
    const size_t row_size = static_cast<size_t>(f) + 1;
    std::vector<Cell> cells((static_cast<size_t>(n) + 1) * row_size);
    const auto cell = [&](int32_t i, int32_t j) -> Cell& {
      return cells[static_cast<size_t>(i) * row_size + static_cast<size_t>(j)];
    };
    cell(0, 0).best = 0;
    for (int32_t i = 0; i <= n; ++i) {
      for (int32_t j = std::max(i + low, 0); j <= std::min(i + high, f); ++j) {
        Cell& at = cell(i, j);
        if (i == 0 && j == 0) continue;
        if (i > 0 && j > 0) {
          at.best = cell(i - 1, j - 1).best + pair_score(i - 1, j - 1);
        }
        if (j > 0) {
          const Cell& left = cell(i, j - 1);
          // Tells the trace whether the gap was already open one cell earlier. On a tie it goes on
          // rather than opening anew.
          at.del_continues = left.del - gap_next >= left.best - gap_first;
          at.del = std::max(left.del - gap_next, left.best - gap_first);
        }
        if (i > 0) {
          const Cell& above = cell(i - 1, j);
          at.ins_continues = above.ins - gap_next >= above.best - gap_first;
          at.ins = std::max(above.ins - gap_next, above.best - gap_first);
        }
        // Strict comparisons: on a tie a pair is preferred to a gap, and a deletion to an
        // insertion.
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

    region_.score += cell(n, f).best;

    GapPrelimEditBlock backward;
    int32_t op = cell(n, f).op;
    for (int32_t i = n, j = f; i > 0 || j > 0;) {
      const Cell& at = cell(i, j);
      GapPrelimEditBlockAdd(&backward, op, 1);
      // Read before i and j move, as the flag belongs to the cell being left. Only when the gap
      // was opened here does the next cell's own best operation count.
      const bool continues = (op == OpDel && at.del_continues) || (op == OpIns && at.ins_continues);
      if (op != OpDel) --i;
      if (op != OpIns) --j;
      if (!continues) op = cell(i, j).op;
    }
    // The trace ran from the end to the start, so its runs are added in reverse.
    for (auto run = backward.edit_ops.rbegin(); run != backward.edit_ops.rend(); ++run) {
      GapPrelimEditBlockAdd(&region_.operations, run->op, run->count);
    }
  }

  const PatternOccurrence& query_;
  const PatternOccurrence& subject_;
  const CompiledPattern& pattern_;
  const PairScores& scores_;
  const GapCosts& gaps_;
  PatternRegion region_;
  int32_t q_done_ = 0;  // letters of the occurrences that are aligned
  int32_t s_done_ = 0;
};

}  // namespace

PatternRegion align_of_pattern(const PatternOccurrence& query, const PatternOccurrence& subject,
                               const CompiledPattern& pattern, const PairScores& scores,
                               const GapCosts& gaps) {
  return OccurrenceAligner(query, subject, pattern, scores, gaps).run();
}

}  // namespace quorl
