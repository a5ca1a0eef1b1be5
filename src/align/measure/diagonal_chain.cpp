#include "align/measure/diagonal_chain.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "align/alignment_access.h"
#include "align/edit/diagonals.h"
#include "align/segment_table.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

int32_t integer_score(const Score* scores) {
  for (const Score& score : each(scores)) {
    const bool is_it = score.id && Qel_StringCmp(score.id->str, "score") == 0;
    if (is_it && score.choice == SCORE_INT) return score.value.int_value;
  }
  return 0;
}

struct Diagonal {
  explicit Diagonal(const DenseDiag& d)
      : source(&d),
        starts{d.starts[0], d.starts[1]},
        length(d.len),
        score(integer_score(d.scores)) {
    const uint8_t a = diagonal_piece(d, 0).strand, b = diagonal_piece(d, 1).strand;
    minus = (a == STRAND_MINUS) != (b == STRAND_MINUS);
  }
  const DenseDiag* source;
  int32_t starts[2];
  int32_t length, score;
  bool minus;  // its rows run against each other
  int32_t end(int row) const { return starts[row] + length - 1; }
  bool lies_in(const Diagonal& other, int row) const {
    return other.starts[row] <= starts[row] && end(row) <= other.end(row);
  }
};
using Chain = std::vector<Diagonal>;

// Positions of both sequences that accepted diagonals have.
class Marks {
 public:
  int32_t count(const Diagonal& diagonal, int row) const {
    const Stretches& marked = marked_[row];
    const int64_t begin = diagonal.starts[row], end = begin + diagonal.length;
    auto at = marked.upper_bound(begin);
    if (at != marked.begin()) --at;
    int64_t count = 0;
    for (; at != marked.end() && at->first < end; ++at) {
      count += std::max<int64_t>(0, std::min(at->second, end) - std::max(at->first, begin));
    }
    return int32_t(count);
  }
  void set(const Diagonal& diagonal) {
    for (int row : {0, 1}) {
      Stretches& marked = marked_[row];
      int64_t begin = diagonal.starts[row], end = begin + diagonal.length;
      auto at = marked.upper_bound(begin);
      if (at != marked.begin() && std::prev(at)->second >= begin) begin = (--at)->first;
      while (at != marked.end() && at->first <= end) {
        end = std::max(end, at->second);
        at = marked.erase(at);
      }
      marked.emplace_hint(at, begin, end);
    }
  }
  bool overlap(const Diagonal& diagonal) const {
    const int32_t covered[] = {count(diagonal, 0), count(diagonal, 1)};
    const int32_t most = std::max(covered[0], covered[1]);
    const double shares[] = {double(covered[0]) / diagonal.length,
                             double(covered[1]) / diagonal.length};
    return std::max(shares[0], shares[1]) >= 0.95 || std::min(shares[0], shares[1]) > 0.7 ||
           diagonal.length - most < std::min(diagonal.length - 10, 50);
  }
  int64_t total(int row) const {
    int64_t total = 0;
    for (const auto& [begin, end] : marked_[row]) total += end - begin;
    return total;
  }

 private:
  using Stretches = std::map<int64_t, int64_t>;  // begin and end of each, which don't touch
  Stretches marked_[2];
};

// Where a diagonal would stand in a chain that is ordered on both rows; nothing when it doesn't
// fit, or in an empty chain.
std::optional<size_t> place_in(const Chain& chain, const Diagonal& diagonal, bool minus) {
  for (const Diagonal& other : chain) {
    if (other.length < diagonal.length) continue;
    if (diagonal.lies_in(other, 0) || diagonal.lies_in(other, 1)) return std::nullopt;
  }
  const auto in_order = [minus](const Diagonal& a, const Diagonal& b) {
    return a.end(0) <= b.end(0) && (minus ? b.end(1) <= a.end(1) : a.end(1) <= b.end(1));
  };
  size_t place = 0;
  while (place < chain.size() && chain[place].end(0) < diagonal.end(0)) ++place;
  if (chain.empty()) return std::nullopt;
  if (place < chain.size() && !in_order(diagonal, chain[place])) return std::nullopt;
  if (place > 0 && !in_order(chain[place - 1], diagonal)) return std::nullopt;
  return place;
}

bool insert(Chain* chain, const Diagonal& diagonal, bool minus) {
  const std::optional<size_t> place = place_in(*chain, diagonal, minus);
  if (place) chain->insert(chain->begin() + ptrdiff_t(*place), diagonal);
  return place.has_value();
}

// The places of the longest run that doesn't fall; equal values extend it.
std::vector<size_t> longest_run(const std::vector<int32_t>& values) {
  std::vector<size_t> tops;  // the last place of the best run of each length
  std::vector<ptrdiff_t> before(values.size(), -1);
  for (size_t i = 0; i < values.size(); ++i) {
    const auto top =
        std::ranges::upper_bound(tops, values[i], {}, [&](size_t at) { return values[at]; });
    if (top != tops.begin()) before[i] = ptrdiff_t(*std::prev(top));
    if (top == tops.end()) {
      tops.push_back(i);
    } else {
      *top = i;
    }
  }
  std::vector<size_t> run;
  for (ptrdiff_t at = tops.empty() ? -1 : ptrdiff_t(tops.back()); at >= 0;
       at = before[size_t(at)]) {
    run.push_back(size_t(at));
  }
  std::ranges::reverse(run);
  return run;
}

// Leaves an order-preserving part: the longest run on the second row, or what can be inserted one
// after the other when the batch mostly runs the other way.
void order_batch(Chain* batch, bool minus) {
  if (batch->size() < 2) return;
  Chain greedy{batch->front()};
  for (size_t i = 1; i < batch->size(); ++i) insert(&greedy, (*batch)[i], minus);
  std::ranges::stable_sort(*batch, [](const Diagonal& a, const Diagonal& b) {
    return a.end(0) != b.end(0) ? a.end(0) < b.end(0) : a.length > b.length;
  });
  std::vector<int32_t> values;
  for (const Diagonal& diagonal : *batch) {
    values.push_back(minus ? diagonal.starts[1] : diagonal.end(1));
  }
  const std::vector<size_t> rising = longest_run(values);
  std::ranges::reverse(values);
  std::vector<size_t> falling = longest_run(values);
  for (size_t& place : falling) place = batch->size() - 1 - place;
  std::ranges::reverse(falling);
  const bool has_run = minus ? falling.size() > rising.size() : rising.size() >= falling.size();
  if (!has_run) {
    *batch = std::move(greedy);
    return;
  }
  Chain run;
  for (const size_t place : minus ? falling : rising) run.push_back((*batch)[place]);
  *batch = std::move(run);
}

// Batch after batch, by score: a new one begins where scores fall below a third of its first one.
Chain build_chain(const Chain& diagonals, bool minus) {
  if (diagonals.size() < 2) return diagonals;
  Chain chain;
  Marks marks;
  for (size_t i = 0; i < diagonals.size();) {
    const int32_t head = diagonals[i].score;
    Chain batch;
    for (; i < diagonals.size(); ++i) {
      const int32_t score = diagonals[i].score;
      const bool is_next = score == 0 ? head != 0 : head / score > 2;
      if (is_next) break;
      const bool fits = chain.empty() || place_in(chain, diagonals[i], minus);
      if (fits && !marks.overlap(diagonals[i])) batch.push_back(diagonals[i]);
    }
    order_batch(&batch, minus);
    const bool is_first = chain.empty();
    for (const Diagonal& diagonal : batch) {
      if (is_first) {
        chain.push_back(diagonal);
      } else if (!insert(&chain, diagonal, minus)) {
        continue;
      }
      marks.set(diagonal);
    }
  }
  return chain;
}

}  // namespace

ChainedDiagonals FilterSeqAlign(const SeqAlign* align, const SeqId* sequence) {
  if (!align || !sequence || align->segtype != SEGS_DENDIAG || !align->segs) return {};
  if (!BioseqFind(sequence)) {
    post_error("salstat", SEV_WARNING, 0, 0, "Fail to find Bioseq for s_sip");
    return {};
  }
  Chain diagonals;
  int row = kNoRow;
  for (const DenseDiag& diagonal : each(static_cast<const DenseDiag*>(align->segs))) {
    if (rows_of(diagonal.dim) != 2 || !has_possible_range(diagonal)) continue;
    int place = 0;
    for (const SeqId& id : each(row == kNoRow ? diagonal.id : nullptr)) {
      if (SeqIdMatch(&id, sequence)) row = place;
      ++place;
    }
    diagonals.emplace_back(diagonal);
  }
  if (row != 0 && row != 1) {
    post_error("salstat", SEV_ERROR, 0, 0, "error in finding the right order\n");
    return {};
  }
  std::ranges::stable_sort(diagonals, std::greater<>(), &Diagonal::score);

  constexpr size_t kBest = 10;
  Marks by_strand[2];
  for (size_t i = 0; i < std::min(kBest, diagonals.size()); ++i) {
    by_strand[diagonals[i].minus].set(diagonals[i]);
  }
  const bool minus = by_strand[0].total(row) <= by_strand[1].total(row);
  Marks marks;
  Chain distinct;
  for (const Diagonal& diagonal : diagonals) {
    if (diagonal.minus != minus || marks.overlap(diagonal)) continue;
    marks.set(diagonal);
    distinct.push_back(diagonal);
  }
  ChainedDiagonals chained{{}, minus};
  for (const Diagonal& diagonal : build_chain(distinct, minus)) {
    chained.diagonals.push_back(diagonal.source);
  }
  return chained;
}

SeqAlign* SeqAlignConvertDspToDdpList(const SeqAlign* aligns) {
  ListBuilder<DenseDiagFree, DenseDiag> diagonals;
  for (const SeqAlign& align : each(aligns)) {
    const auto* dense = static_cast<const DenseSeg*>(align.segs);
    if (align.segtype != SEGS_DENSEG || !dense || rows_of(dense->dim) != 2) continue;
    const SegmentTable table(*dense);
    for (size_t i = 0; i < table.size(); ++i) {
      if (!table.is_aligned(i) || table.length(i) <= 0) continue;
      const auto cells = table.segment(i);
      DenseDiag* diagonal =
          diagonals.append(DenseDiagCreate(dense->ids, {cells[0].start, cells[1].start},
                                           table.length(i), {cells[0].strand, cells[1].strand}));
      diagonal->scores = ScoreNew();
      diagonal->scores->id = new_text_id("score");
      diagonal->scores->choice = SCORE_INT;
      diagonal->scores->value.int_value = integer_score(align.score);
    }
  }
  if (diagonals.empty()) return nullptr;
  return SAM_NewSeqAlign(ALIGN_NOT_SET, SEGS_DENDIAG, diagonals.release(), 0);
}

SeqAlign* FilterDenseSegAlign(const SeqAlign* aligns, const SeqId* sequence) {
  Owned<SeqAlign, SeqAlignFree> all(SeqAlignConvertDspToDdpList(aligns));
  if (!all) return nullptr;
  const ChainedDiagonals chosen = FilterSeqAlign(all.get(), sequence);
  if (chosen.diagonals.empty()) return nullptr;
  const std::set<const DenseDiag*> wanted(chosen.diagonals.begin(), chosen.diagonals.end());
  ListBuilder<DenseDiagFree, DenseDiag> kept;
  for (DenseDiag& diagonal : each(static_cast<DenseDiag*>(std::exchange(all->segs, nullptr)))) {
    diagonal.next = nullptr;
    if (wanted.contains(&diagonal)) {
      kept.append(&diagonal);
    } else {
      DenseDiagFree(&diagonal);
    }
  }
  all->segs = kept.release();
  return all.release();
}

}  // namespace quorl
