/*
 * Turns the edit script of an alignment whose reading frame shifts into a chain of two-row
 * segments, each with a protein and a nucleotide location, one of them empty at a gap.
 * OOFQuorlHSPToSeqAlign sorts query and subject into nucleotide and protein rows, then
 * frameshift_alignment feeds the runs in order to a SegmentWriter. The writer keeps a running
 * position for each row, and a shift mostly resizes the last nucleotide interval. finish() must
 * follow the last run, since a shift may still be waiting for its pair.
 */
#include "search_api/frameshift_alignments.h"

#include <algorithm>
#include <vector>

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "search_core/hsp/hsp.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Walks an edit script and writes a segment for each run. Nucleotides are taken as they are, so
// that a shift of the frame is a short or an overlapping stretch of them.
class SegmentWriter {
 public:
  // Only refers to the rows, so they must outlive the writer. next_ starts out pointing into the
  // object itself, so a copy would append to the wrong chain.
  explicit SegmentWriter(const FrameshiftRows& rows)
      : rows_(rows), nucleotide_at_(rows.nucleotide_start), protein_at_(rows.protein_start) {}

  void add(int32_t op, int32_t count) {
    switch (op) {
      case OpDel:
        finish_shift();
        write(take_protein(count), empty(rows_.nucleotide_id));
        break;
      case OpSub:
        add_pairs(count);
        shifted_ = false;
        break;
      case OpIns:
        finish_shift();
        write(empty(rows_.protein_id), take_nucleotides(3 * count));
        break;
      case OpShiftBack2:
      case OpShiftBack1:
      case OpShiftFwd1:
      case OpShiftFwd2:
        add_shift(op, count);
        break;
      default:
        break;
    }
  }

  StdSeg* finish() {
    finish_shift();
    return first_;
  }

 private:
  static SeqLoc* empty(const SeqId* id) {
    return ValNodeAddPointer(nullptr, SEQLOC_EMPTY, SeqIdDup(id));
  }

  SeqLoc* take_protein(int32_t count) {
    const int32_t from = protein_at_;
    protein_at_ += count;
    return SeqLocIntNew(from, std::min(protein_at_, rows_.protein_length) - 1, STRAND_UNKNOWN,
                        rows_.protein_id);
  }

  // Positions count along the strand that is read, but intervals are stored in plus-strand order.
  // With length 100, position 10 and count 6, the minus strand gives 84 to 89.
  SeqLoc* take_nucleotides(int32_t count) {
    int32_t from = nucleotide_at_;
    nucleotide_at_ += count;
    int32_t to = std::min(nucleotide_at_, rows_.nucleotide_length) - 1;
    if (rows_.minus) {
      std::swap(from, to);
      from = rows_.nucleotide_length - 1 - from;
      to = rows_.nucleotide_length - 1 - to;
    }
    SeqLoc* location =
        SeqLocIntNew(from, to, rows_.minus ? STRAND_MINUS : STRAND_PLUS, rows_.nucleotide_id);
    last_nucleotides_ = record_of<SeqInt>(location);
    return location;
  }

  // Codons that would run over the end of the nucleotides are left out, with their residues.
  void add_pairs(int32_t count) {
    while (count > 0 && nucleotide_at_ + 3 * count > rows_.nucleotide_length) --count;
    // With 5 nucleotides left, a run of 2 pairs shrinks to 1. With fewer than 3 left nothing is
    // written and neither position moves.
    if (count == 0) return;
    SeqLoc* protein = take_protein(count);
    write(protein, take_nucleotides(3 * count));
  }

  // A shift leads to a pair. A run of pairs that follows has counted it.
  void finish_shift() {
    if (shifted_) add_pairs(1);
    shifted_ = false;
  }

  void add_shift(int32_t op, int32_t count) {
    const int32_t shift = (op - OpSub) * count;
    // A second shift in a row gets its own segment: one residue against as many nucleotides as the
    // operation's value. shifted_ stays set, so a pair is still due.
    if (shifted_) {
      SeqLoc* protein = take_protein(1);
      write(protein, take_nucleotides(op));
      return;
    }
    shifted_ = true;
    // Without an earlier interval to resize, a forward shift is written against an empty protein
    // location and a backward one is dropped.
    if (!last_nucleotides_) {
      if (shift > 0) write(empty(rows_.protein_id), take_nucleotides(shift));
      return;
    }
    // The last stretch of nucleotides takes the shift.
    nucleotide_at_ += shift;
    SeqInt* last = last_nucleotides_;
    if (rows_.minus) {
      // The reading end is the low end here: with length 100, moving the position from 16 to 17
      // lowers from 84 to 83.
      last->from = rows_.nucleotide_length - nucleotide_at_;
      if (last->from > last->to) last->from -= 3;
    } else {
      last->to = nucleotide_at_ - 1;
      // A backward shift longer than the interval would put its end before its start, so the
      // interval gets three nucleotides back while nucleotide_at_ keeps the shift.
      if (last->to < last->from) last->to += 3;
    }
  }

  void write(SeqLoc* protein, SeqLoc* nucleotides) {
    StdSeg* segment = StdSegNew();
    segment->dim = 2;
    const SeqId *first = rows_.nucleotide_first ? rows_.nucleotide_id : rows_.protein_id,
                *second = rows_.nucleotide_first ? rows_.protein_id : rows_.nucleotide_id;
    segment->ids = SeqIdDup(first);
    segment->ids->next = SeqIdDup(second);
    segment->loc = rows_.nucleotide_first ? nucleotides : protein;
    segment->loc->next = rows_.nucleotide_first ? protein : nucleotides;
    *next_ = segment;
    next_ = &segment->next;
  }

  const FrameshiftRows& rows_;
  int32_t nucleotide_at_, protein_at_;
  bool shifted_ = false;  // the last run was a shift of the frame
  SeqInt* last_nucleotides_ = nullptr;
  StdSeg* first_ = nullptr;
  StdSeg** next_ = &first_;
};

}  // namespace

SeqAlign* frameshift_alignment(const FrameshiftRows& rows, std::span<const GapPrelimEditOp> runs) {
  SegmentWriter writer(rows);
  for (const auto& [op, count] : runs) writer.add(op, count);
  return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_STD, writer.finish(), 2);
}

SeqAlign* OOFQuorlHSPToSeqAlign(QuorlProgramNumber program, const Quorl_HSP* hsp,
                                const SeqId* query_id, const SeqId* subject_id,
                                int32_t query_length, int32_t subject_length) {
  std::vector<GapPrelimEditOp> runs;
  for (int32_t i = 0; i < hsp->edit_script->size; ++i) {
    runs.push_back({hsp->edit_script->ops[i], hsp->edit_script->counts[i]});
  }
  FrameshiftRows rows{query_id,          subject_id,          query_length,         subject_length,
                      hsp->query.offset, hsp->subject.offset, hsp->query.frame < 0, true};
  // Only for kQuorlx is the query the nucleotide row. Otherwise the roles swap, and
  // nucleotide_first with them, so the query stays the first row.
  if (program != kQuorlx) {
    rows = {subject_id,          query_id,          subject_length,         query_length,
            hsp->subject.offset, hsp->query.offset, hsp->subject.frame < 0, false};
  }
  return frameshift_alignment(rows, runs);
}

}  // namespace quorl
