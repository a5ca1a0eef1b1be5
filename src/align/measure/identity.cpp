#include "align/measure/identity.h"

#include <algorithm>
#include <utility>

#include "align/aligned_text.h"
#include "align/alignment_access.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "search_core/engine/residue_codes.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

void warn(const char* text) { post_error("salstat", SEV_WARNING, 0, 0, "%s", text); }

template <class... Values>
void warn(const char* format, Values... values) {
  post_error("salstat", SEV_WARNING, 0, 0, format, values...);
}

const char* kind_name(uint8_t kind) {
  return kind == SEGS_DENDIAG ? "DenseDiag" : kind == SEGS_STD ? "StdSeg" : "PackSeg";
}
bool is_unsupported(const SeqAlign& align) {
  return align.segtype == SEGS_DENDIAG || align.segtype == SEGS_STD || align.segtype == SEGS_PACKED;
}

const DenseSeg* dense_of(const SeqAlign& align) {
  return align.segtype == SEGS_DENSEG ? static_cast<const DenseSeg*>(align.segs) : nullptr;
}
// With a second row to compare the first one with, at positions that there can be.
const DenseSeg* pair_of(const SeqAlign& align) {
  const DenseSeg* dense = dense_of(align);
  return dense && rows_of(dense->dim) >= 2 && has_possible_range(*dense) ? dense : nullptr;
}

bool share_base(char a, char b) {
  return IUPACNA_TO_ZORV4NA[uint8_t(a)] & IUPACNA_TO_ZORV4NA[uint8_t(b)];
}

Span range_of(const SeqLoc* location) { return {SeqLocStart(location), SeqLocStop(location)}; }

Alignability alignability(const IdentityCounts& counts, int32_t overlap) {
  Alignability result{.overlap_len = overlap, .counts = counts};
  if (overlap > 0) result.percent = std::min(100.0 * counts.matches / overlap, 100.0);
  return result;
}

}  // namespace

IdentityCounts& IdentityCounts::operator+=(const IdentityCounts& other) {
  for (auto count :
       {&IdentityCounts::align_len, &IdentityCounts::matches, &IdentityCounts::mismatches,
        &IdentityCounts::partials, &IdentityCounts::gap_len}) {
    this->*count = clamped_position(int64_t{this->*count} + other.*count);
  }
  return *this;
}

IdentityCounts DenseSegStats(const DenseSeg& dense, Bioseq* first, Bioseq* second) {
  const SegmentTable table(dense);
  IdentityCounts counts;
  for (size_t i = 0; i < table.size(); ++i) {
    counts.align_len += table.length(i);
    if (table.cell(i, 0).is_gap() || table.cell(i, 1).is_gap()) counts.gap_len += table.length(i);
  }
  if (!first || !second) return counts;
  const AlignedText text = read_pair(dense, first, second);
  if (text.rows.empty()) return counts;
  for (size_t i = 0; i < text.rows[0].size(); ++i) {
    const char a = text.rows[0][i], b = text.rows[1][i];
    if (a == '-' || b == '-') continue;
    if (a == b) {
      ++counts.matches;
    } else {
      ++counts.mismatches;
      counts.partials += text.is_protein || share_base(a, b);
    }
  }
  return counts;
}

IdentityCounts SeqAlignSimpleStats(const SeqAlign* align, Bioseq* first, Bioseq* second) {
  IdentityCounts counts;
  if (!align || !align->segs) return counts;
  if (const DenseSeg* dense = pair_of(*align)) return DenseSegStats(*dense, first, second);
  if (align->segtype == SEGS_DISC) {
    for (const SeqAlign& member : each(static_cast<const SeqAlign*>(align->segs))) {
      counts += SeqAlignSimpleStats(&member, first, second);
    }
  } else if (is_unsupported(*align)) {
    const char* kind = kind_name(align->segtype);
    warn("%sStats not yet implemented for %s SeqAlign\n", kind, kind);
  }
  return counts;
}

IdentityCounts SeqAlignCountMismatches(const SeqAlign* align, Bioseq* first, Bioseq* second) {
  AlignedRange ranges[2];
  if (SeqAlignStartStop(&ranges[0], &ranges[1], align, first, second)) {
    return SeqAlignSimpleStats(align, first, second);
  }
  warn("problems computing alignment min/max for 1 sub-seqalign\n");
  return {};
}

IdentityCounts SeqAlignListCountMismatches(const SeqAlign* aligns, Bioseq* first, Bioseq* second) {
  IdentityCounts counts;
  for (const SeqAlign& align : each(aligns)) {
    counts += SeqAlignCountMismatches(&align, first, second);
  }
  return counts;
}

std::optional<IdentityCounts> BestSeqAlignStats(const SeqAlign* aligns, Bioseq* first,
                                                Bioseq* second) {
  const SeqAlign* best = nullptr;
  int32_t longest = -1;
  for (const SeqAlign& align : each(aligns)) {
    AlignedRange ranges[2];
    if (!SeqAlignStartStop(&ranges[0], &ranges[1], &align, first, second)) {
      warn("BestSeqAlignStats: Alignment is only gaps\n");
    } else if (ranges[1].stop - ranges[1].start >= longest) {
      longest = ranges[1].stop - ranges[1].start;
      best = &align;
    }
  }
  if (best) return SeqAlignSimpleStats(best, first, second);
  warn("BestSeqAlignStats: No good SeqAlign\n");
  return std::nullopt;
}

std::vector<int32_t> SeqAlignGapList(const SeqAlign* align) {
  std::vector<int32_t> gaps;
  if (!align) return gaps;
  if (const DenseSeg* dense = pair_of(*align)) {
    const SegmentTable table(*dense);
    for (size_t i = 0; i < table.size(); ++i) {
      if (table.cell(i, 0).is_gap() || table.cell(i, 1).is_gap()) gaps.push_back(table.length(i));
    }
  } else if (is_unsupported(*align)) {
    warn("SeqAlignGapList not implemented for %s SeqAlign\n", kind_name(align->segtype));
  }
  return gaps;
}

std::vector<int32_t> SeqAlignListGapList(const SeqAlign* aligns) {
  std::vector<int32_t> gaps;
  for (const SeqAlign& align : each(aligns)) {
    const std::vector<int32_t> own = SeqAlignGapList(&align);
    gaps.insert(gaps.end(), own.begin(), own.end());
  }
  return gaps;
}

int32_t SeqAlignGapCount(const SeqAlign* align) {
  const DenseSeg* dense = editable_segments(align);
  if (!dense) return 0;
  const SegmentTable table(*dense);
  int64_t gaps = 0;
  for (size_t i = 0; i < table.size(); ++i) {
    gaps += table.length(i) *
            int64_t(std::ranges::count_if(table.segment(i), &SegmentTable::Cell::is_gap));
  }
  return clamped_position(gaps);
}

std::optional<LongestSegment> SeqAlignLongestSegment(const SeqAlign* align) {
  std::optional<LongestSegment> longest;
  const auto offer = [&](const AlignPiece& a, const AlignPiece& b) {
    if (a.start < 0 || b.start < 0 || (longest && a.length() <= longest->length)) return;
    longest = {a.length(), a.start, b.start, a.strand, b.strand};
  };
  if (!align || !align->segs) return longest;
  if (align->segtype == SEGS_DENDIAG) {
    for (const DenseDiag& diagonal : each(static_cast<const DenseDiag*>(align->segs))) {
      if (rows_of(diagonal.dim) < 2) continue;
      offer(diagonal_piece(diagonal, 0), diagonal_piece(diagonal, 1));
    }
  } else if (const DenseSeg* dense = pair_of(*align)) {
    const DenseTable table{*dense};
    for (int i = 0; i < dense->numseg; ++i) offer(table.piece(i, 0), table.piece(i, 1));
  }
  return longest;
}

std::optional<LongestSegment> SeqAlignListLongestSegment(const SeqAlign* aligns) {
  std::optional<LongestSegment> longest;
  for (const SeqAlign& align : each(aligns)) {
    const auto own = SeqAlignLongestSegment(&align);
    if (own && (!longest || own->length >= longest->length)) longest = own;
  }
  return longest;
}

int32_t overlap_length(const SeqAlign* align, const Span& first, const Span& second) {
  const auto segment = SeqAlignLongestSegment(align);
  if (!segment) return 0;
  const auto placed = [](int64_t from, int64_t to) {
    return Span{clamped_position(from), clamped_position(to)};
  };
  Span shared;  // the second stretch on the first sequence
  if ((segment->strand1 == STRAND_MINUS) == (segment->strand2 == STRAND_MINUS)) {
    const int64_t distance = segment->start1 - segment->start2;
    shared = placed(second.from + distance, second.to + distance);
  } else {
    const int64_t sum = int64_t{segment->start1} + segment->start2 + segment->length - 1;
    shared = placed(sum - second.to, sum - second.from);
  }
  return std::max(first.common(shared).length(), 0);
}

int32_t SeqAlignOverlapLen(const SeqAlign* align, const Bioseq* first, const Bioseq* second) {
  if (!first || !second) return 0;
  if (SeqAlignBioseqsOrder(align, first, second).first == 1) std::swap(first, second);
  return overlap_length(align, {0, first->length - 1}, {0, second->length - 1});
}

int32_t SeqAlignOverlapLenByLoc(const SeqAlign* align, const SeqLoc* first, const SeqLoc* second) {
  if (!first || !second) return 0;
  if (row_of(SeqIdPtrFromSeqAlign(align), SeqLocId(first)) == 1) std::swap(first, second);
  return overlap_length(align, range_of(first), range_of(second));
}

Alignability SeqAlignAlignability(const SeqAlign* align, Bioseq* first, Bioseq* second) {
  if (!align) return {};
  return alignability(SeqAlignCountMismatches(align, first, second),
                      SeqAlignOverlapLen(align, first, second));
}

Alignability AlignabilityByLoc(const SeqAlign* align, const SeqLoc* first, const SeqLoc* second) {
  if (!align || !first || !second) return {};
  const Owned<Bioseq, BioseqUnlock> a(BioseqLockById(SeqLocId(first)));
  const Owned<Bioseq, BioseqUnlock> b(BioseqLockById(SeqLocId(second)));
  return alignability(SeqAlignCountMismatches(align, a.get(), b.get()),
                      SeqAlignOverlapLenByLoc(align, first, second));
}

}  // namespace quorl
