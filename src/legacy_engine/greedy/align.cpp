/*
 * Extends an alignment from a start point in one direction, keeping for each diagonal the furthest
 * query offset that a given number of differences, or a given cost, can reach. The entry point
 * scales the costs and picks the direction and the form of the letters; an inner search then
 * compares the first run of matches and chooses between the plain and the gap-cost method. Both
 * drop paths that fall too far behind the best score and, when a script is wanted, walk back
 * through the stored levels. Very long extensions are done in parts that are joined afterwards.
 * The working memory is shared by successive searches, so two must not use it at once.
 */
#include "legacy_engine/greedy/align.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "search_core/engine/sequence_block.h"
#include "search_core/extend/greedy/align.h"
#include "search_core/lookup/nucleotide_words.h"
#include "search_core/lookup/packed_bases.h"

namespace quorl {

namespace {

// Low enough that one step of a letter, which gives -1, still counts as unreachable.
constexpr int32_t kUnreachable = -2;

// How far paths with gap costs lead on one diagonal, as offsets in the query.
struct AffineCell {
  int32_t subject_alone = kUnreachable;  // ending with a letter of the subject against a gap
  int32_t pair = kUnreachable;           // ending in any way
  int32_t query_alone = kUnreachable;    // ending with a letter of the query against a gap
};

// One cell for each diagonal, level by level.
template <class Cell>
class Levels {
 public:
  struct Row {
    Cell* cells;
    int32_t first;  // diagonal

    // Diagonals may be negative; the row's first one is at index 0.
    Cell& operator[](int32_t diagonal) const { return cells[diagonal - first]; }
  };

  // Only the last `kept` levels will be looked at; 0: all.
  void start(size_t kept) {
    kept_ = kept;
    cells_.clear();
    levels_.clear();
  }
  void add(int32_t first, int32_t last) {
    constexpr size_t kManyCells = 1 << 14;
    // Erasing moves the cells that remain, so it waits until there are many of them instead of
    // happening at each level.
    if (kept_ > 0 && cells_.size() > kManyCells && levels_.size() > kept_) forget();
    levels_.push_back({cells_.size(), first});
    // New cells have their default value: 0 for plain offsets, unreachable for affine cells. A
    // range that ends before it begins adds a level without cells, which keeps level numbers and
    // indices in step.
    cells_.resize(cells_.size() + static_cast<size_t>(std::max(last - first + 1, 0)));
  }
  // Holds until the next level is added.
  Row operator[](int32_t level) {
    const auto& [begin, first] = levels_[static_cast<size_t>(level)];
    return {cells_.data() + begin, first};
  }

 private:
  // Entries of forgotten levels stay in the list so that a level is still found by its number, but
  // their positions no longer mean anything and must not be read.
  void forget() {
    const auto oldest = levels_.end() - static_cast<ptrdiff_t>(kept_);
    const size_t count = oldest->first;
    cells_.erase(cells_.begin(), cells_.begin() + static_cast<ptrdiff_t>(count));
    for (auto level = oldest; level != levels_.end(); ++level) level->first -= count;
  }

  size_t kept_ = 0;
  std::vector<Cell> cells_;
  std::vector<std::pair<size_t, int32_t>> levels_;  // the first cell and its diagonal
};

}  // namespace

struct GreedyAlignMem {
  Levels<int32_t> levels;
  Levels<AffineCell> affine_levels;
  std::vector<int32_t> scores;
};

GreedyAlignMem* GreedyAlignMemAlloc() { return new GreedyAlignMem; }

GreedyAlignMem* GreedyAlignMemFree(GreedyAlignMem* memory) {
  delete memory;
  return nullptr;
}

// Joins a run to the one before it when the kind is the same: 5 pairs and then 3 make one run of
// 8. Counts of 0 or less are dropped, so callers need not check for them.
void edit_script_more(std::vector<GapXEditScript>* script, uint8_t kind, int32_t count) {
  if (count <= 0) return;
  if (!script->empty() && script->back().op_type == kind) {
    script->back().count += count;
  } else {
    script->push_back({kind, count});
  }
}

namespace {

// Both sequences from the start point on, in the direction of the extension.
template <bool kBackwards, bool kPacked>
class Letters {
 public:
  // Backwards, the start point itself is left out. With q at 10 in a query of 30 letters, going
  // forward leaves the 20 letters from index 10 on, and going backwards the 10 letters from index
  // 9 down.
  Letters(const GreedySequences& sequences, int32_t q, int32_t s)
      : sequences_(sequences),
        q_(q),
        s_(s),
        query_length(kBackwards ? q : sequences.query_length - q),
        subject_length(kBackwards ? s : sequences.subject_length - s) {}

  // How many letters match from these offsets on. An ambiguous letter matches itself where the
  // subject has such letters; a separator never does.
  int32_t matches(int32_t i, int32_t j) const {
    const int32_t most = std::min(subject_length - i, query_length - j);
    if constexpr (kPacked) {
      const PackedQuery& query = *sequences_.packed_query;
      const PackedBases subject{sequences_.subject, sequences_.subject_length};
      constexpr auto count = kBackwards ? matches_before : matches_after;
      return count(query.bases(), query.ambiguous(), subject, place(q_, j), place(s_, i), most);
    } else {
      // Two separators would compare as equal, so the query's letter is also tested by itself.
      int32_t run = 0;
      while (run < most && query_letter(j + run) == subject_letter(i + run) &&
             query_letter(j + run) != kNuclSentinel) {
        ++run;
      }
      return run;
    }
  }
  bool is_behind_separator(int32_t j) const {
    return j > 0 && query_letter(j - 1) == kNuclSentinel;
  }

 private:
  static int32_t place(int32_t start, int32_t offset) {
    return kBackwards ? start - offset : start + offset;
  }
  // Backwards, offset 0 is the letter before the start point, hence the one taken off. The
  // separator test reads these letters too, so the unpacked query is needed even beside a packed
  // one.
  uint8_t query_letter(int32_t j) const { return sequences_.query[place(q_, j) - kBackwards]; }
  uint8_t subject_letter(int32_t i) const { return sequences_.subject[place(s_, i) - kBackwards]; }

  const GreedySequences& sequences_;
  const int32_t q_, s_;

 public:
  const int32_t query_length, subject_length;
};

// A diagonal is the subject offset less the query offset.
struct Point {
  int32_t level = 0;
  int32_t diagonal = 0;
  int32_t query_offset = 0;

  int32_t subject_offset() const { return query_offset + diagonal; }
  // Rises by 2 for a pair and by 1 for a gapped letter, so paths on different diagonals can be
  // compared by it.
  int32_t sum() const { return query_offset + subject_offset(); }
};

// The best score up to each level, and the point where it was reached.
class BestScores {
 public:
  // A level costs `unit`.
  BestScores(std::vector<int32_t>* scores, const GreedyCosts& costs, int32_t unit,
             int32_t first_run)
      : scores_(*scores), costs_(costs), unit_(unit), best_{0, 0, first_run} {
    // Where the last match that a path may have lost is looked for: so many levels back.
    const auto levels_back = static_cast<size_t>((costs.x_dropoff + costs.match / 2) / unit);
    // The zeros in front shift the list, so that index `level` holds the best score of levels_back
    // + 1 levels earlier. With a match of 2, a unit of 6 and a dropoff of 20, levels_back is 3 and
    // level 4 looks at the score of level 0.
    scores_.assign(levels_back + 1, 0);
    scores_.push_back(first_run * costs.match);
  }

  // The least sum of offsets that a path of this level may have.
  int32_t least_sum(int32_t level) const {
    // This is score_at solved for the sum, with the dropoff allowed below the earlier best. For a
    // match of 2, a unit of 6, level 4, an earlier best of 30 and a dropoff of 20 it gives 34,
    // whose score is 34 - 24 = 10. The match must be even and not 0.
    return (unit_ * level + scores_[static_cast<size_t>(level)] - costs_.x_dropoff) /
           (costs_.match / 2);
  }
  int32_t score_at(const Point& point) const {
    return point.sum() * (costs_.match / 2) - unit_ * point.level;
  }
  void end_level(const Point& furthest) {
    const int32_t score = score_at(furthest);
    // On a tie the earlier level stays the best. What is recorded never falls, as it is the best
    // so far and not the score of this level.
    if (score > scores_.back()) best_ = furthest;
    scores_.push_back(std::max(score, scores_.back()));
  }

  const Point& best() const { return best_; }

 private:
  std::vector<int32_t>& scores_;
  const GreedyCosts& costs_;
  const int32_t unit_;
  Point best_;
};

// Where the sequences end for the paths of later levels.
template <class Letters>
class QueryEnd {
 public:
  explicit QueryEnd(const Letters& letters) : letters_(letters), limit_(letters.query_length) {}

  // Whether a path that continues here has left its query.
  bool is_passed(int32_t j) {
    if (j > limit_) return true;
    if (!letters_.is_behind_separator(j)) return false;
    limit_ = j;
    return true;
  }

 private:
  const Letters& letters_;
  int32_t limit_;
};

// A mismatch and a gapped letter cost the same: a level has one difference more than the last one.
template <class Letters>
GreedyExtension QgreedyGreedyAlign(const Letters& letters, const GreedyCosts& costs,
                                   int32_t first_run, GreedyAlignMem* memory,
                                   std::vector<GapXEditScript>* script) {
  constexpr int32_t kNone = -1;
  BestScores scores(&memory->scores, costs, costs.match + costs.mismatch, first_run);
  QueryEnd query_end(letters);
  Levels<int32_t>& levels = memory->levels;
  // A level has room for the diagonals on either side that the next one marks.
  levels.start(script ? 0 : 2);
  levels.add(-2, 2);
  levels[0][0] = first_run;
  int32_t lower = -1, upper = 1;
  bool has_lower_end = false, has_upper_end = false;
  int32_t last_level = letters.subject_length / 2 + 1;
  if (script) last_level = std::min(last_level, kMostDifferences);  // it needs all levels
  int32_t level = 1;
  for (; level <= last_level; ++level) {
    levels.add(lower - 2, upper + 2);
    const auto last = levels[level - 1];
    const auto row = levels[level];
    // Cells start as 0, which would pass for a path at offset 0, so the edges are marked. At level
    // 1 these are the diagonals -2, -1, 1 and 2, which leaves only the first run on diagonal 0.
    for (int32_t k : {lower - 1, lower, upper, upper + 1}) last[k] = kNone;
    const int32_t least_sum = scores.least_sum(level);
    Point furthest{level, 0, 0};
    // The loop runs to the old bound, because `upper` is moved along to the last diagonal that is
    // still alive.
    const int32_t end = upper;
    for (int32_t k = lower; k <= end; ++k) {
      // From diagonal k - 1 a subject letter is skipped and the query offset stays; from k a
      // mismatch, and from k + 1 a skipped query letter, each move it by one. Offsets of 7, 7 and
      // 5 there give 8, through the mismatch.
      Point point{level, k, std::max(last[k - 1], std::max(last[k], last[k + 1]) + 1)};
      if (point.sum() < least_sum) {
        // At the lower edge the range shrinks; further in, the diagonal stays within the range and
        // is only marked as having no path.
        if (k == lower) {
          ++lower;
        } else {
          row[k] = kNone;
        }
        continue;
      }
      upper = k;
      if (query_end.is_passed(point.query_offset)) {
        // Lower diagonals would need still more of the query for the same subject letters, so the
        // range starts above this one and is no longer widened downwards. The end of the subject
        // does the same to the upper side.
        lower = k + 1;
        has_lower_end = true;
      } else {
        point.query_offset += letters.matches(point.subject_offset(), point.query_offset);
        if (point.query_offset == letters.query_length) {
          lower = k + 1;
          has_lower_end = true;
        }
        if (point.subject_offset() == letters.subject_length) {
          upper = k - 1;
          has_upper_end = true;
        }
      }
      row[k] = point.query_offset;
      if (point.sum() > furthest.sum()) furthest = point;
    }
    scores.end_level(furthest);
    if (upper < lower) break;
    if (!has_lower_end) --lower;
    if (!has_upper_end) ++upper;
  }

  Point end = scores.best();
  // With a script the search is long only if it ran out of levels while the best point was still
  // in the later half. An early best point means that the extension had ended by itself.
  const bool is_long = script ? level > kMostDifferences && end.level > kMostDifferences / 2
                              : end.level > kMostDifferences;
  if (script) {
    // A long script loses its last kSearchedAgain levels: the walk starts at the best point, then
    // throws away what it has gathered and moves the end back. The next part goes over that
    // stretch again.
    const int32_t end_level = end.level - (is_long ? kSearchedAgain : 0);
    int32_t k = end.diagonal;
    int32_t offset = end.query_offset;
    for (level = end.level; level > 0; --level) {
      if (level == end_level) {
        script->clear();
        end = {level, k, offset};
      }
      const auto last = levels[level - 1];
      // The walk has to undo the step that the forward loop took, so the comparisons mirror its
      // maximum. Runs are written from the end towards the start, and a mismatch counts as one of
      // the pairs.
      if (last[k - 1] > std::max(last[k], last[k + 1])) {
        edit_script_more(script, kPairs, offset - last[k - 1]);
        edit_script_more(script, kSecondOnly, 1);
        offset = last[--k];
      } else if (last[k + 1] >= last[k]) {
        edit_script_more(script, kPairs, offset - last[k + 1] - 1);
        edit_script_more(script, kFirstOnly, 1);
        offset = last[++k];
      } else {
        edit_script_more(script, kPairs, offset - last[k]);
        offset = last[k];
      }
    }
    edit_script_more(script, kPairs, first_run);
  }
  return {end.level, end.query_offset, end.subject_offset(), is_long};
}

// Levels count cost, in units of the greatest common divisor of all costs.
template <class Letters>
class AffineAligner {
 public:
  AffineAligner(const Letters& letters, const GreedyCosts& costs, GreedyAlignMem* memory)
      : letters_(letters), costs_(costs), scores_(memory->scores), levels_(memory->affine_levels) {
    // Costs are set against the sum of offsets, where each letter is worth half a match. A
    // mismatch uses two letters and so costs a whole match on top, a gapped letter half a match.
    // Match 2, mismatch 6, open 8 and extend 3 give 8, 8 and 4, hence a unit of 4, a mismatch of 2
    // levels, an extension of 1 and a gap's first letter of 3.
    mismatch_ = costs.match + costs.mismatch;
    extend_ = costs.gap_extend + costs.match / 2;
    unit_ = std::gcd(mismatch_, std::gcd(costs.gap_open, extend_));
    mismatch_ /= unit_;
    extend_ /= unit_;
    open_ = costs.gap_open / unit_ + extend_;
    look_back_ = std::max(mismatch_, open_);
  }

  GreedyExtension run(int32_t first_run, std::vector<GapXEditScript>* script) {
    BestScores scores(&scores_, costs_, unit_, first_run);
    QueryEnd query_end(letters_);
    levels_.start(script ? 0 : static_cast<size_t>(look_back_) + 1);
    // Empty ranges for the levels before 0 let the lookups go back look_back_ levels from the
    // start without a test.
    ranges_.assign(static_cast<size_t>(look_back_), {});
    add_level(0, 0);
    levels_[0][0].pair = first_run;
    ranges_.back() = {0, 0};

    Range next{-1, 1};
    Range allowed{INT32_MIN, INT32_MAX};
    // At 0 no level within reach has a live path, so no later one can be reached. A single empty
    // level proves nothing: if a mismatch costs 2 and a first gap letter 3, level 1 is empty but
    // level 2 is not.
    int32_t filled = 1;  // of the last look_back_ levels
    const int32_t many = extend_ * kMostDifferences;
    // Computed in 64 bits, since the product could overflow for a long subject.
    int64_t last_level = int64_t{extend_} * (letters_.subject_length / 2 + 1);
    if (script) last_level = std::min<int64_t>(last_level, many);
    int32_t level = 1;
    for (; level <= last_level; ++level) {
      add_level(next.lower, next.upper);
      Range live{next.lower, next.lower - 1};
      const int32_t least_sum = std::max(scores.least_sum(level), 0);
      Point furthest{level, 0, 0};
      for (int32_t k = next.lower; k <= next.upper; ++k) {
        AffineCell& cell = levels_[level][k];
        enter_gaps(level, k, least_sum, &cell);
        Point point{level, k, std::max(cell.subject_alone, cell.query_alone)};
        if (range(level - mismatch_).has(k)) {
          point.query_offset = std::max(point.query_offset, at(level - mismatch_, k).pair + 1);
        }
        // Dead diagonals at the lower edge narrow the live range; one in the middle keeps an
        // unreachable pair.
        if (point.query_offset < 0 || point.sum() < least_sum) {
          if (k == live.lower) ++live.lower;
          continue;
        }
        live.upper = k;
        if (query_end.is_passed(point.query_offset)) {
          allowed.lower = k + 1;
        } else {
          point.query_offset += letters_.matches(point.subject_offset(), point.query_offset);
          if (point.query_offset == letters_.query_length) allowed.lower = k + 1;
        }
        if (point.subject_offset() == letters_.subject_length) allowed.upper = k - 1;
        cell.pair = point.query_offset;
        if (point.sum() > furthest.sum()) furthest = point;
      }
      scores.end_level(furthest);
      // An empty range is left at its default. Its bounds here would look like real diagonals to
      // next_range and widen later levels.
      if (!live.empty()) {
        ranges_.back() = live;
        ++filled;
      }
      if (!range(level - look_back_).empty()) --filled;
      if (filled == 0) break;
      next = next_range(level + 1);
      // Diagonals beyond the end of a sequence stay closed for the rest of the search, as
      // `allowed` carries over from level to level.
      next.lower = std::max(next.lower, allowed.lower);
      next.upper = std::min(next.upper, allowed.upper);
    }
    Point end = scores.best();
    const bool is_long = script ? level > many && end.level > many / 2 : end.level > many;
    if (script) {
      end = trace_back(end, is_long ? extend_ * kSearchedAgain : 0, script);
      edit_script_more(script, kPairs, first_run);
    }
    return {scores.score_at(end), end.query_offset, end.subject_offset(), is_long};
  }

 private:
  // Diagonals with live paths.
  struct Range {
    // Halved limits can be moved by one without overflow and still lose every minimum or maximum
    // against a real range.
    int32_t lower = INT32_MAX / 2, upper = INT32_MIN / 2;

    bool empty() const { return lower > upper; }
    bool has(int32_t k) const { return lower <= k && k <= upper; }
  };
  const Range& range(int32_t level) const {
    return ranges_[static_cast<size_t>(level + look_back_)];
  }
  AffineCell at(int32_t level, int32_t k) {
    // The range is tested first because cells of earlier levels, or of levels below 0, may not
    // exist.
    return range(level).has(k) ? levels_[level][k] : AffineCell{};
  }
  void add_level(int32_t lower, int32_t upper) {
    levels_.add(lower, upper);
    ranges_.push_back({});
  }

  // A gap is either opened from a pair open_ levels back or made longer from the same kind of gap
  // extend_ levels back. A query letter comes from diagonal k + 1 and moves the offset by one, a
  // subject letter from k - 1 and leaves it. Entries below the least sum stay unreachable.
  void enter_gaps(int32_t level, int32_t k, int32_t least_sum, AffineCell* cell) {
    const int32_t after =
        std::max(at(level - open_, k + 1).pair, at(level - extend_, k + 1).query_alone);
    if (after >= 0 && 2 * (after + 1) + k >= least_sum) cell->query_alone = after + 1;
    const int32_t before =
        std::max(at(level - open_, k - 1).pair, at(level - extend_, k - 1).subject_alone);
    if (before >= 0 && 2 * before + k >= least_sum) cell->subject_alone = before;
  }

  // What can be reached from earlier levels.
  Range next_range(int32_t level) const {
    const Range &opened = range(level - open_), &extended = range(level - extend_);
    const Range& paired = range(level - mismatch_);
    return {std::min(paired.lower, std::min(opened.lower, extended.lower) - 1),
            std::max(paired.upper, std::max(opened.upper, extended.upper) + 1)};
  }

  // Leaves out the last levels, up to the next one with a pair: no gap may go on behind the end.
  // Gives that end.
  Point trace_back(const Point& best, int32_t left_out, std::vector<GapXEditScript>* script) {
    enum { kPair, kSubjectAlone, kQueryAlone } state = kPair;
    Point end = best;
    auto [level, k, offset] = best;
    while (level > 0) {
      if (state == kPair) {
        const Point point{level, k, offset};
        const AffineCell cell = at(level, k);
        const int32_t paired = at(level - mismatch_, k).pair;
        int32_t before;
        // Compares offsets before the mismatch adds its letter: 6 against a gap's 6 would lead to
        // 7, so the mismatch wins. The 0 keeps unreachable cells from being chosen.
        if (paired >= std::max({cell.subject_alone, cell.query_alone, 0})) {
          before = paired;
          level -= mismatch_;
        } else if (cell.query_alone < cell.subject_alone) {
          // Going over to a gap costs nothing by itself; the level changes below, when a letter of
          // the gap is taken off.
          before = cell.subject_alone;
          state = kSubjectAlone;
        } else {
          before = cell.query_alone;
          state = kQueryAlone;
        }
        // Waits for a point that ends in at least one pair, so the shortened script can't stop
        // inside a gap, whose opening cost would be charged again by the next part.
        if (left_out > 0 && point.level <= best.level - left_out && before < offset) {
          left_out = 0;
          script->clear();
          end = point;
        }
        edit_script_more(script, kPairs, offset - before);
        offset = before;
        continue;
      }
      const bool of_subject = state == kSubjectAlone;
      edit_script_more(script, of_subject ? kSecondOnly : kFirstOnly, 1);
      k += of_subject ? -1 : 1;
      if (!of_subject) --offset;
      const AffineCell longer = at(level - extend_, k);
      const int32_t extended = of_subject ? longer.subject_alone : longer.query_alone;
      // On a tie the gap goes on. Otherwise this was its first letter, and the walk returns to the
      // pairs before it.
      if (extended >= at(level - open_, k).pair) {
        level -= extend_;
      } else {
        level -= open_;
        state = kPair;
      }
    }
    return end;
  }

  const Letters& letters_;
  const GreedyCosts& costs_;
  std::vector<int32_t>& scores_;
  Levels<AffineCell>& levels_;
  std::vector<Range> ranges_;         // those before level 0 are empty
  int32_t mismatch_, extend_, open_;  // in units; a gap's first letter costs open_
  int32_t unit_;
  int32_t look_back_;
};

template <class Letters>
GreedyExtension search(const Letters& letters, const GreedyCosts& costs, GreedyAlignMem* memory,
                       std::vector<GapXEditScript>* script) {
  const int32_t first_run = letters.matches(0, 0);
  const bool affine = costs.has_gap_costs();
  // An exact run to the end of the subject needs no levels. With gap costs the end of the query is
  // enough as well.
  if (first_run == letters.subject_length || (affine && first_run == letters.query_length)) {
    if (script) edit_script_more(script, kPairs, first_run);
    // The result is a score with gap costs and a number of differences without them, hence the 0.
    return {affine ? first_run * costs.match : 0, first_run, first_run, false};
  }
  if (!affine) return QgreedyGreedyAlign(letters, costs, first_run, memory, script);
  return AffineAligner(letters, costs, memory).run(first_run, script);
}

template <bool kBackwards, bool kPacked>
GreedyExtension align(const GreedySequences& sequences, int32_t q, int32_t s,
                      const GreedyCosts& costs, GreedyAlignMem* memory,
                      std::vector<GapXEditScript>* script) {
  using Part = Letters<kBackwards, kPacked>;
  constexpr int32_t kForward = kBackwards ? -1 : 1;
  GreedyExtension all = search(Part(sequences, q, s), costs, memory, script);
  if (!script || !all.is_long) return all;
  // Within a part the script runs from its end back to the start point. After parts A, B and C the
  // order must be C, B, A, so earlier scripts are set aside and appended from the last to the
  // first.
  std::vector<std::vector<GapXEditScript>> before;  // the runs of the last part come first
  for (bool goes_on = true; goes_on;) {
    before.push_back(std::exchange(*script, {}));
    // The next part starts at the shortened end of the extension so far, in the same direction.
    const Part rest(sequences, q + kForward * all.query_extent, s + kForward * all.subject_extent);
    const GreedyExtension part = search(rest, costs, memory, script);
    all.result += part.result;
    all.query_extent += part.query_extent;
    all.subject_extent += part.subject_extent;
    goes_on = part.is_long;
  }
  for (; !before.empty(); before.pop_back()) {
    // Goes through edit_script_more so that runs of the same kind are joined where two parts meet.
    for (const auto& [kind, count] : before.back()) edit_script_more(script, kind, count);
  }
  return all;
}

}  // namespace

GreedyExtension QgreedyAffineGreedyAlign(const GreedySequences& sequences, int32_t q, int32_t s,
                                         bool backwards, const GreedyCosts& costs,
                                         GreedyAlignMem* memory,
                                         std::vector<GapXEditScript>* script) {
  // Half a match has to be a whole number.
  const int32_t factor = costs.match % 2 == 0 ? 1 : 2;
  const auto gap_cost = [&](int32_t cost) {
    return factor * affordable_gap_cost(cost, costs.match + costs.mismatch, costs.x_dropoff);
  };
  // Costs and dropoff are scaled together, which leaves the choice of path the same: 1, 3 and 20
  // become 2, 6 and 40.
  const GreedyCosts whole{factor * costs.match, factor * costs.mismatch, gap_cost(costs.gap_open),
                          gap_cost(costs.gap_extend), factor * costs.x_dropoff};
  const auto run = [&]<bool kBackwards>() {
    return sequences.packed_query
               ? align<kBackwards, true>(sequences, q, s, whole, memory, script)
               : align<kBackwards, false>(sequences, q, s, whole, memory, script);
  };
  if (script) script->clear();
  const GreedyExtension extension =
      backwards ? run.template operator()<true>() : run.template operator()<false>();
  // A forward script was gathered from its far end and is turned round. A backwards one has its
  // far end at the left and already reads in sequence order.
  if (script && !backwards) std::ranges::reverse(*script);
  return extension;
}

}  // namespace quorl
