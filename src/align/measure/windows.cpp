#include "align/measure/windows.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "align/alignment_access.h"
#include "align/span.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "search_core/engine/residue_codes.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// What one column adds to a window.
struct ColumnCounts {
  int32_t mismatches = 0, gaps = 0, identities = 0;
};

ColumnCounts counts_of(char a, char b, bool is_protein, bool ignore_ambiguous) {
  if (a == '-' || b == '-') return {.gaps = 1};
  const char unknown = is_protein ? 'X' : 'N';
  if (a != b) return {.mismatches = !(ignore_ambiguous && (a == unknown || b == unknown))};
  const bool tells_something =
      is_protein ? a != 'X' && a != '*' && a != 'Z' : a == 'A' || a == 'C' || a == 'G' || a == 'T';
  return {.identities = tells_something};
}

void extend(WindowExtremes* extremes, int32_t count) {
  extremes->min = std::min(extremes->min, count);
  extremes->max = std::max(extremes->max, count);
}

constexpr int32_t kOutside = std::numeric_limits<int32_t>::min();
constexpr int32_t kAgainstGap = kOutside / 2;

// The score of each query position, and what a gap behind it costs.
struct QueryScores {
  std::vector<int32_t> columns, insertions;
};

class WindowScorer {
 public:
  WindowScorer(const SegmentTable& table, int query_row, const AlignedText& text,
               int32_t query_length, const WindowScoring& scoring)
      : scoring_(scoring),
        scores_{std::vector<int32_t>(query_length, kOutside), std::vector<int32_t>(query_length)} {
    int32_t column = 0, last = kNone;  // the lower query position next to an insertion
    for (size_t i = 0; i < table.size(); ++i) {
      const int32_t length = table.length(i);
      const SegmentTable::Cell& query = table.cell(i, query_row);
      const bool has_subject = !table.cell(i, 1 - query_row).is_gap();
      if (query.is_gap()) {
        if (last != kNone) {
          // An insertion may have several segments.
          int32_t& cost = scores_.insertions[last];
          cost -= length * scoring.gap_extend + (cost == 0 ? scoring.gap_open : 0);
        }
      } else {
        const bool minus = query.strand == STRAND_MINUS;
        int32_t run = 0;
        used_.extend({query.start, query.start + length - 1});
        for (int32_t j = 0; j < length; ++j) {
          last = minus ? query.start + length - 1 - j : query.start + j;
          if (last >= query_length) continue;
          const char a = text.rows[query_row][column + j], b = text.rows[1 - query_row][column + j];
          int32_t& score = scores_.columns[last];
          is_local_ &= score == kOutside || score == kAgainstGap || !has_subject;
          if (!has_subject) {
            score = kAgainstGap;
          } else {
            score = scoring.matrix ? (*scoring.matrix)[a & 127][b & 127] : 0;
          }
          run = has_subject && a == b ? run + 1 : 0;
          if (run > best_run_) {
            best_run_ = run;
            best_run_start_ = minus ? last : last - run + 1;
          }
        }
        if (minus) last = query.start - 1;
        last = std::min(last, query_length - 1);
      }
      column += length;
    }
  }

  bool is_local() const { return is_local_; }
  WindowScores scores() const {
    WindowScores result{{}, best_run_, best_run_start_};
    const int32_t length = int32_t(scores_.columns.size());
    const int32_t places = length - scoring_.start - scoring_.window + 1, step = scoring_.step;
    if (!scoring_.matrix || scoring_.window < 1) return result;
    for (int32_t place = 0; place < places; place += step) {
      const int32_t start = scoring_.start + place;
      const bool is_outside = used_.common({start, start + scoring_.window - 1}).empty();
      result.scores.push_back(is_outside ? 0 : window_at(start));
    }
    return result;
  }

 private:
  double window_at(int32_t start) const {
    int64_t sum = 0;
    int32_t gap = 0;       // columns so far
    bool is_open = false;  // is there something before the gap?
    const int32_t end = start + scoring_.window;
    for (int32_t position = start; position < end; ++position) {
      const int32_t score = scores_.columns[position];
      if (score == kAgainstGap) {
        if (is_open) sum -= scoring_.gap_extend + (gap == 0 ? scoring_.gap_open : 0);
        gap += is_open;
        continue;
      }
      gap = 0;
      is_open = score != kOutside;
      if (!is_open) continue;
      sum += score;
      if (position + 1 < end && scores_.columns[position + 1] > kAgainstGap) {
        sum += scores_.insertions[position];
      }
    }
    if (gap > 0) sum += scoring_.gap_open + int64_t{gap} * scoring_.gap_extend;
    return double(sum);
  }

  const WindowScoring scoring_;
  QueryScores scores_;
  Span used_;  // what the alignment has of the query
  int32_t best_run_ = 0, best_run_start_ = kNone;
  bool is_local_ = true;
};

WindowScores refuse(Severity severity, const char* text) {
  post_error("salstat", severity, 0, 0, "%s", text);
  return {};
}

// Why there is no matrix of its own for the pair; null for two nucleotides.
const char* lack_of_matrix(const Bioseq& query, const Bioseq& subject) {
  if (is_nucleotide(query.mol)) {
    return is_nucleotide(subject.mol) ? nullptr : "quorlx Matrix Creation not implemented\n";
  }
  if (is_nucleotide(subject.mol)) return "tquorln Matrix Creation not implemented\n";
  return "SeqAlignWindowScore: Protein Alignment Stats requires Matrix for Seq_code_zorveaa\n";
}

}  // namespace

WindowStats SeqAlignWindowStats(const SeqAlign* align, Bioseq* first, Bioseq* second,
                                int32_t window, bool ignore_ambiguous) {
  WindowStats stats;
  if (!align || align->segtype != SEGS_DENSEG || !align->segs || !first || !second) return stats;
  const auto& dense = *static_cast<const DenseSeg*>(align->segs);
  const AlignedText text = read_pair(dense, first, second);
  if (text.rows.empty()) return stats;
  const SegmentTable table(dense);
  for (size_t i = 0; i < table.size(); ++i) {
    stats.gap_segments += !table.is_aligned(i);
    if (table.cell(i, 0).is_gap() && table.cell(i, 1).is_gap()) {
      refuse(SEV_WARNING, "Illegal seqalign with gaps on both sequences \n!");
    }
  }
  stats.align_len = table.columns();
  stats.window = std::min(window, stats.align_len);

  const char unknown = text.is_protein ? 'X' : 'N';
  std::vector<ColumnCounts> columns;
  for (int32_t i = 0; i < stats.align_len; ++i) {
    const char a = text.rows[0][i], b = text.rows[1][i];
    columns.push_back(counts_of(a, b, text.is_protein, ignore_ambiguous));
    if (columns.back().gaps) continue;
    const bool identical = a == b && (ignore_ambiguous || a != unknown);
    ++(identical ? stats.identical : stats.mismatched);
  }
  if (stats.window < 1) return stats;
  ColumnCounts now;
  const auto move = [&](const ColumnCounts& column, int32_t by) {
    now.mismatches += by * column.mismatches;
    now.gaps += by * column.gaps;
    now.identities += by * column.identities;
  };
  for (int32_t i = 0; i < stats.align_len; ++i) {
    move(columns[i], 1);
    if (i >= stats.window) move(columns[i - stats.window], -1);
    if (i + 1 < stats.window) continue;
    extend(&stats.mismatches, now.mismatches);
    extend(&stats.gaps, now.gaps);
    extend(&stats.differences, now.gaps + now.mismatches);
    extend(&stats.identities, now.identities);
  }
  return stats;
}

WindowScores SeqAlignWindowScoreFN(const SeqAlign* align, Bioseq* query, Bioseq* subject,
                                   const WindowScoring& given) {
  if (!align || !align->segs) return {};
  if (align->segtype != SEGS_DENSEG) {
    post_error("salstat", SEV_ERROR, 0, 0, "SeqAlignWindowScore: unsupported SeqAlign Type %d\n",
               align->segtype);
    return {};
  }
  if (given.gap_open < 0 || given.gap_extend < 0) {
    return refuse(SEV_ERROR, "SeqAlignWindowScore: Gap penalties must be positive\n");
  }
  if (!query) refuse(SEV_ERROR, "SeqAlignWindowFN: Query Bioseq is NULL! Not allowed\n");
  if (!subject) refuse(SEV_ERROR, "SeqAlignWindowFN: Subject Bioseq is NULL! Not allowed\n");
  if (!query || !subject || given.start < 0 || given.start >= query->length) return {};
  WindowScoring scoring = given;
  scoring.step = std::max(scoring.step, 1);
  const int query_row = SeqAlignBioseqsOrder(align, query, subject).first == 1 ? 1 : 0;
  const auto& dense = *static_cast<const DenseSeg*>(align->segs);
  const AlignedText text = read_pair(dense, query, subject);
  if (text.rows.empty()) return {};
  const WindowScorer scorer(SegmentTable(dense), query_row, text, query->length, scoring);
  if (!scorer.is_local()) {
    return refuse(SEV_ERROR, "Invalid non-local Seq-Align cannot be used with this routine\n");
  }
  return scorer.scores();
}

WindowScores SeqAlignWindowScore(const SeqAlign* align, Bioseq* query, Bioseq* subject,
                                 const WindowScoring& given) {
  if (!align) return {};
  const bool is_turned = SeqAlignBioseqsOrder(align, query, subject).first == 1;
  Owned<Bioseq, BioseqUnlock> locked[2];
  Bioseq** const sequences[] = {&query, &subject};
  for (int i : {0, 1}) {
    if (*sequences[i]) continue;
    const SeqId* id = SeqAlignId(align, int16_t(is_turned ? 1 - i : i));
    if (!id) {
      return refuse(SEV_WARNING, i == 0 ? "Could not lock query Bioseq by ID from SeqAlign\n"
                                        : "Could not lock subject Bioseq by ID from SeqAlign\n");
    }
    locked[i].reset(*sequences[i] = BioseqLockById(id));
    if (!locked[i]) return refuse(SEV_WARNING, "NULL Bioseq\n");
  }
  if (given.matrix) return SeqAlignWindowScoreFN(align, query, subject, given);
  if (const char* text = lack_of_matrix(*query, *subject)) return refuse(SEV_WARNING, text);
  WindowScoring scoring = given;
  const DisplayMatrix matrix = DNAScoringMatrix(given.mismatch, given.match);
  scoring.matrix = &matrix;
  return SeqAlignWindowScoreFN(align, query, subject, scoring);
}

DisplayMatrix DNAScoringMatrix(int32_t mismatch, int32_t match) {
  DisplayMatrix matrix;
  for (auto& row : matrix) row.fill(mismatch);
  for (const char a : std::string_view("ACGTMRWSYKVHDBN")) {
    for (const char b : std::string_view("ACGTMRWSYKVHDBN")) {
      const unsigned x = IUPACNA_TO_ZORV4NA[uint8_t(a)], y = IUPACNA_TO_ZORV4NA[uint8_t(b)];
      const int pairs = std::popcount(x) * std::popcount(y), shared = std::popcount(x & y);
      matrix[a][b] = (match * shared + (pairs - shared) * mismatch) / pairs;
    }
  }
  return matrix;
}

}  // namespace quorl
