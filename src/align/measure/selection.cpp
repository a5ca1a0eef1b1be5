#include "align/measure/selection.h"

#include <algorithm>
#include <array>
#include <vector>

#include "align/alignment_access.h"
#include "align/coverage_filter.h"
#include "align/measure/sorting.h"
#include "align/span.h"
#include "objects/ids/seqid.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

class UsedResidues {
 public:
  explicit UsedResidues(int32_t most) : most_(most) {}

  // Takes the alignment's residues when all are free. The first one sets the strands.
  bool take(const SeqAlign& align, const RowPair& rows) {
    const std::array<int32_t, 2> numbers = {rows.first, rows.second};
    std::array<std::vector<AlignPiece>, 2> pieces;
    for (int i : {0, 1}) pieces[i] = pieces_of(align, numbers[i]);
    if (pieces[0].empty() && pieces[1].empty()) return false;
    for (int i : {0, 1}) {
      if (strands_[i] == kNotSet && !pieces[i].empty()) strands_[i] = is_minus(pieces[i][0].strand);
      for (const AlignPiece& piece : pieces[i]) {
        if (is_minus(piece.strand) != strands_[i]) return false;
        if (uses_[i].in(piece.start, piece.stop).most >= most_) return false;
      }
    }
    bool uses_once = true;
    for (int i : {0, 1}) {
      for (const AlignPiece& piece : pieces[i]) {
        uses_[i].add(piece.start, piece.stop);
        uses_once &= uses_[i].in(piece.start, piece.stop).most <= most_;
      }
    }
    if (!uses_once) {
      post_error("salstat", SEV_WARNING, 0, 0,
                 "SeqAlign maps more than once bases in the subject\n");
    }
    return uses_once;
  }

 private:
  static constexpr int32_t kNotSet = -1;
  const int32_t most_;
  std::array<int32_t, 2> strands_ = {kNotSet, kNotSet};  // is the row on the minus strand?
  std::array<Coverage, 2> uses_;
};

void give_or_free(SeqAlign* aligns, SeqAlign** rejected) {
  if (rejected) {
    *rejected = aligns;
  } else {
    SeqAlignSetFree(aligns);
  }
}

bool overlap(const RangePair& a, const RangePair& b) {
  const auto [first, second] = SeqAlignStartStopOverlap(a, b);
  if (first == 0 && second == 0) return false;
  if (first == second) {  // it could be cut instead
    post_error("salstat", SEV_WARNING, 0, 0, "One Alignment may be truncated due to repeats\n");
  }
  return true;
}

}  // namespace

SeqAlign* SeqAlignNonOverlap(SeqAlign* aligns, const Bioseq* first, const Bioseq* second,
                             SeqAlign** rejected, int32_t most) {
  if (!aligns || !aligns->next) return aligns;
  UsedResidues used(most);
  ListBuilder<SeqAlignSetFree, SeqAlign> kept, others;
  for (SeqAlign& align : each(SeqAlignSortByLength(aligns))) {
    align.next = nullptr;
    const bool fits = used.take(align, SeqAlignBioseqsOrder(&align, first, second));
    (fits || kept.empty() ? kept : others).append(&align);
  }
  give_or_free(others.release(), rejected);
  return SeqAlignSortByStart(kept.release(), 0);
}

SeqAlign* SeqAlignNonRedundant(SeqAlign* aligns, const Bioseq* first, const Bioseq* second,
                               SeqAlign** rejected) {
  if (!aligns || !aligns->next) return aligns;
  SeqAlign* left = nullptr;
  ListBuilder<SeqAlignSetFree, SeqAlign> kept, others;
  kept.append(SeqAlignNonOverlap(aligns, first, second, &left, 1));
  std::vector<RangePair> taken;
  const auto take = [&](const SeqAlign& align, auto is_free) {
    RangePair own;
    const bool known = SeqAlignStartStop(&own[0], &own[1], &align, first, second);
    if (!known || !is_free(own)) return false;
    taken.push_back(own);
    return true;
  };
  for (const SeqAlign& align : each(kept.head())) {
    take(align, [](const RangePair&) { return true; });
  }
  for (SeqAlign& align : each(left)) {
    align.next = nullptr;
    const bool fits = take(align, [&](const RangePair& own) {
      return std::ranges::none_of(taken, [&](const auto& other) { return overlap(own, other); });
    });
    (fits ? kept : others).append(&align);
  }
  give_or_free(others.release(), rejected);
  return kept.release();
}

std::array<int32_t, 2> SeqAlignStartStopOverlap(const RangePair& a, const RangePair& b) {
  std::array<int32_t, 2> lengths;
  for (int i : {0, 1}) {
    const Span shared = Span{a[i].start, a[i].stop}.common({b[i].start, b[i].stop});
    lengths[i] = std::max(clamped_position(int64_t{shared.to} - shared.from + 1), 0);
  }
  return lengths;
}

SeqAlign* SelectLongestSeqAlign(SeqAlign* aligns) {
  if (!aligns || !aligns->next) return aligns;
  SeqAlign* longest = aligns;
  for (SeqAlign& align : each(aligns)) {
    if (SeqAlignLength(&align) > SeqAlignLength(longest)) longest = &align;
  }
  for (SeqAlign& align : each(aligns)) {
    align.next = nullptr;
    if (&align != longest) SeqAlignFree(&align);
  }
  return longest;
}

SeqAlign* SeqAlignSameIdMerge(SeqAlign* aligns) {
  if (!aligns || !aligns->next) return aligns;
  const auto same_sequences = [](const SeqAlign& a, const SeqAlign& b) {
    for (const int16_t row : {0, 1}) {
      if (!SeqIdMatch(SeqAlignId(&a, row), SeqAlignId(&b, row))) return false;
    }
    return true;
  };
  ListBuilder<SeqAlignSetFree, SeqAlign> sets;
  SeqAlign* last = nullptr;
  for (SeqAlign& align : each(aligns)) {
    align.next = nullptr;
    if (last && same_sequences(*last, align)) {
      last->next = &align;
    } else {
      sets.append(SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DISC, &align, align.dim));
    }
    last = &align;
  }
  return sets.release();
}

}  // namespace quorl
