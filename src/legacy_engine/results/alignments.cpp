/*
 * Turns ungapped results into alignment records. For each subject a RecordBuilder finds the
 * identifiers to report, makes one record for each, and has its SegmentBuilder turn every HSP into
 * a segment. Searches that translate either side get standard segments, whose locations count
 * bases; the others get dense diagonals. `reverse` swaps the rows, which has to happen alike for
 * identifiers, starts, strands and locations. QUORLHspToStdSeg() uses the same SegmentBuilder for
 * a single HSP.
 */
#include "legacy_engine/results/alignments.h"

#include <utility>

#include "align/alignment_access.h"
#include "legacy_engine/core/score_set.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/results/subject_ids.h"
#include "legacy_engine/stats/score_block.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr uint8_t kPartialAlignment = 2;  // type of these records

uint8_t strand_of(int16_t frame) {
  return frame > 0 ? STRAND_PLUS : frame < 0 ? STRAND_MINUS : STRAND_UNKNOWN;
}

// One side of an HSP on its whole sequence.
struct Side {
  int16_t frame;
  int32_t offset, length;
  int32_t sequence_length;  // in nucleotides for a translation

  // Offsets on the minus strand count from the far end of the sequence: offset 10 and length 20 in
  // a sequence of 100 start at 70 on the plus strand.
  int32_t start() const {  // untranslated
    return frame < 0 ? sequence_length - offset - length : offset;
  }
  SeqLoc* interval(const SeqId* id) const {  // translated, or a protein
    if (frame == 0) return SeqLocIntNew(offset, offset + length - 1, STRAND_UNKNOWN, id);
    // Turns residues into bases on the plus strand. Frame 2, offset 10 and length 5 cover bases 31
    // to 45. In frame -1 of 100 bases, offset 0 and length 5 cover 85 to 99, so the first codon
    // lies at the end.
    const int32_t from =
        frame > 0 ? 3 * offset + frame - 1 : sequence_length + frame - 3 * (offset + length) + 1;
    return SeqLocIntNew(from, from + 3 * length - 1, strand_of(frame), id);
  }
};

// Without a database the length comes from `info`, which must then be there.
int32_t length_of(const QuorlSearchBlk& search, int32_t subject, const QUORLSubjectInfo* info) {
  return search.database ? readdb_get_sequence_length(search.database.get(), subject)
                         : info->length;
}

// Makes the segments of one subject.
class SegmentBuilder {
 public:
  SegmentBuilder(const QuorlSearchBlk& search, int32_t subject, int32_t subject_length,
                 bool reverse)
      : search_(search),
        allowed_(QuorlGetAllowedKxs(search, subject)),
        subject_length_(subject_length),
        reverse_(reverse) {}

  // Without gaps both rows are equally long, so the query's length serves for the whole diagonal.
  DenseDiag* FillInDenseDiagInfo(const QUORLResultHsp& hsp, const SeqId* id) const {
    DenseDiag* diagonal = DenseDiagNew();
    diagonal->dim = 2;
    diagonal->len = hsp.query_length;
    diagonal->id = row_ids(id);
    diagonal->starts = new_array<int32_t>(2);
    diagonal->strands = new_array<uint8_t>(2);
    // Used as a row number: the query is row 0, or row 1 when reversed, and the subject takes the
    // other.
    const int query_row = reverse_;
    diagonal->starts[query_row] = query_side(hsp).start();
    diagonal->starts[1 - query_row] = subject_side(hsp).start();
    for (int row : {0, 1}) {
      const int16_t frame = row == query_row ? hsp.query_frame : hsp.subject_frame;
      // Frame 0 counts as plus here, whereas strand_of() calls it unknown.
      diagonal->strands[row] = frame < 0 ? STRAND_MINUS : STRAND_PLUS;
    }
    diagonal->scores = GetScoreSetFromQuorlResultHsp(hsp, allowed_.get());
    return diagonal;
  }

  // The two locations form a chain whose order must match that of row_ids(), since nothing else
  // tells the rows apart.
  StdSeg* FillInStdSegInfo(const QUORLResultHsp& hsp, const SeqId* id) const {
    StdSeg* segment = StdSegNew();
    segment->dim = 2;
    segment->ids = row_ids(id);
    SeqLoc* query = query_side(hsp).interval(search_.query_id.get());
    SeqLoc* subject = subject_side(hsp).interval(id);
    segment->loc = reverse_ ? subject : query;
    segment->loc->next = reverse_ ? query : subject;
    segment->scores = GetScoreSetFromQuorlResultHsp(hsp, allowed_.get());
    return segment;
  }

 private:
  Side query_side(const QUORLResultHsp& hsp) const {
    return {hsp.query_frame, hsp.query_offset, hsp.query_length,
            search_.contexts[hsp.context].query->source_length};
  }
  Side subject_side(const QUORLResultHsp& hsp) const {
    return {hsp.subject_frame, hsp.subject_offset, hsp.subject_length, subject_length_};
  }
  // The identifiers in the order of the rows.
  SeqId* row_ids(const SeqId* subject_id) const {
    // Duplicates are linked, so the chains that the search and the caller hold keep their own
    // `next`, and each segment has identifiers of its own.
    SeqId* first = SeqIdDup(reverse_ ? subject_id : search_.query_id.get());
    first->next = SeqIdDup(reverse_ ? search_.query_id.get() : subject_id);
    return first;
  }

  // Held by reference, so the search must outlive the builder.
  const QuorlSearchBlk& search_;
  const Owned<SeqId, SeqIdSetFree> allowed_;
  const int32_t subject_length_;
  const bool reverse_;
};

class RecordBuilder {
 public:
  RecordBuilder(const QuorlSearchBlk& search, const QUORLResultHitlist& result,
                const UngappedAlignmentOptions& options)
      : search_(search),
        result_(result),
        options_(options),
        segments_(search, result.subject_id,
                  length_of(search, result.subject_id, result.subject_info.get()),
                  options.reverse) {}

  // A record for each identifier that the subject is reported under.
  SeqAlign* records() const {
    // An identifier from the database's subset comes first; the subject's general identifiers are
    // looked up only when there is none.
    Owned<SeqId, SeqIdSetFree> ids(
        QuorlGetFirstKxofSubset(search_.database.get(), result_.subject_id));
    if (!ids) {
      ids.reset(QuorlGetSubjectId(search_, result_, search_.parameters.all_subject_ids,
                                  options_.local_ids));
    }
    ListBuilder<SeqAlignSetFree, SeqAlign> records;
    for (const SeqId& id : each(ids.get())) records.append(record(&id));
    return records.release();
  }

 private:
  SeqAlign* record(const SeqId* id) const {
    const std::span<const QUORLResultHsp> hsps(result_.hsp_array);
    if (!options_.discontinuous) return FillInSegsInfo(hsps, id);
    ListBuilder<SeqAlignSetFree, SeqAlign> parts;
    // A part is a run of neighbours with the same hspset_cnt, so the HSPs of a set must stand
    // together: counts 1, 1, 2 give parts of two and one. The first HSP always equals itself, so
    // each round moves on by at least one.
    for (size_t start = 0, end = 0; start < hsps.size(); start = end) {
      while (end < hsps.size() && hsps[end].hspset_cnt == hsps[start].hspset_cnt) ++end;
      parts.append(FillInSegsInfo(hsps.subspan(start, end - start), id));
    }
    return SAM_NewSeqAlign(kPartialAlignment, SEGS_DISC, parts.release(), 2);
  }

  // One translated side is enough to need standard segments, because a dense diagonal has a single
  // length for both rows and can't count residues in one and bases in the other.
  SeqAlign* FillInSegsInfo(std::span<const QUORLResultHsp> hsps, const SeqId* id) const {
    if (translates_query(search_.program) || translates_subject(search_.program)) {
      ListBuilder<StdSegFree, StdSeg> segments;
      for (const QUORLResultHsp& hsp : hsps) segments.append(segments_.FillInStdSegInfo(hsp, id));
      return SAM_NewSeqAlign(kPartialAlignment, SEGS_STD, segments.release(), 2);
    }
    ListBuilder<DenseDiagFree, DenseDiag> diagonals;
    for (const QUORLResultHsp& hsp : hsps) diagonals.append(segments_.FillInDenseDiagInfo(hsp, id));
    return SAM_NewSeqAlign(kPartialAlignment, SEGS_DENDIAG, diagonals.release(), 2);
  }

  const QuorlSearchBlk& search_;
  const QUORLResultHitlist& result_;
  const UngappedAlignmentOptions& options_;
  const SegmentBuilder segments_;
};

}  // namespace

// Each entry must be non-null. A subject with several identifiers adds several records, which stay
// together in the chain.
SeqAlign* GetSeqAlignForResultHitList(const QuorlSearchBlk& search,
                                      std::span<const std::unique_ptr<QUORLResultHitlist>> results,
                                      const UngappedAlignmentOptions& options) {
  ListBuilder<SeqAlignSetFree, SeqAlign> records;
  for (const auto& result : results) {
    records.append(RecordBuilder(search, *result, options).records());
  }
  return records.release();
}

StdSeg* QUORLHspToStdSeg(const QuorlSearchBlk& search, QUORL_HSP* hsp, const SeqId* subject_id,
                         bool reverse) {
  const int32_t subject = search.subject_oid;
  const QUORL_ScoreBlk& scores = *search.score_block;
  // The statistics follow the kind of search: those for gapped scores when it allows gaps,
  // otherwise the ungapped ones.
  const auto& blocks = search.parameters.gapped ? scores.kbp_gap : scores.kbp;
  QUORLResultHsp result;
  CopyHSPToResultHsp(blocks[static_cast<size_t>(search.first_context)], hsp, &result);
  // The temporary result ends with this call, so the gap information it holds goes back to the
  // caller's HSP.
  hsp->gap_info = std::move(result.gap_info);
  const int32_t length = length_of(search, subject, search.subject_info.get());
  return SegmentBuilder(search, subject, length, reverse).FillInStdSegInfo(result, subject_id);
}

}  // namespace quorl
