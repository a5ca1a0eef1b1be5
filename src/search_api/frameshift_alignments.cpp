#include "search_api/frameshift_alignments.h"

#include <algorithm>

#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "search_core/hsp/edit_script.h"
#include "search_core/hsp/hsp.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Walks an edit script and writes a segment for each run. Nucleotides are taken as they are, so
// that a shift of the frame is a short or an overlapping stretch of them.
class SegmentWriter {
 public:
  SegmentWriter(const Quorl_HSP* hsp, bool nucleotide_first, const SeqId* nucleotide_id,
                const SeqId* protein_id, int32_t nucleotide_length, int32_t protein_length)
      : nucleotide_first_(nucleotide_first),
        minus_((nucleotide_first ? hsp->query.frame : hsp->subject.frame) < 0),
        nucleotide_id_(nucleotide_id),
        protein_id_(protein_id),
        nucleotide_length_(nucleotide_length),
        protein_length_(protein_length),
        nucleotide_at_(nucleotide_first ? hsp->query.offset : hsp->subject.offset),
        protein_at_(nucleotide_first ? hsp->subject.offset : hsp->query.offset) {}

  void add(int32_t op, int32_t count) {
    switch (op) {
      case OpDel:
        write(take_protein(count), empty(nucleotide_id_));
        shifted_ = false;
        break;
      case OpSub:
        add_pairs(count);
        shifted_ = false;
        break;
      case OpIns:
        if (shifted_) add_pairs(1);
        write(empty(protein_id_), take_nucleotides(3 * count));
        shifted_ = false;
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

  StdSeg* segments() const { return first_; }

 private:
  static SeqLoc* empty(const SeqId* id) {
    return ValNodeAddPointer(nullptr, SEQLOC_EMPTY, SeqIdDup(id));
  }

  SeqLoc* take_protein(int32_t count) {
    const int32_t from = protein_at_;
    protein_at_ += count;
    return SeqLocIntNew(from, std::min(protein_at_, protein_length_) - 1, STRAND_UNKNOWN,
                        protein_id_);
  }

  SeqLoc* take_nucleotides(int32_t count) {
    int32_t from = nucleotide_at_;
    nucleotide_at_ += count;
    int32_t to = std::min(nucleotide_at_, nucleotide_length_) - 1;
    if (minus_) {
      std::swap(from, to);
      from = nucleotide_length_ - 1 - from;
      to = nucleotide_length_ - 1 - to;
    }
    SeqLoc* location = SeqLocIntNew(from, to, minus_ ? STRAND_MINUS : STRAND_PLUS, nucleotide_id_);
    last_nucleotides_ = record_of<SeqInt>(location);
    return location;
  }

  // Codons that would run over the end of the nucleotides are left out, with their residues.
  void add_pairs(int32_t count) {
    while (count > 0 && nucleotide_at_ + 3 * count > nucleotide_length_) --count;
    if (count == 0) return;
    SeqLoc* protein = take_protein(count);
    write(protein, take_nucleotides(3 * count));
  }

  void add_shift(int32_t op, int32_t count) {
    const int32_t shift = (op - OpSub) * count;
    if (shifted_) {
      SeqLoc* protein = take_protein(1);
      write(protein, take_nucleotides(op));
      return;
    }
    shifted_ = true;
    if (!last_nucleotides_) {
      if (shift > 0) write(empty(protein_id_), take_nucleotides(shift));
      return;
    }
    // The last stretch of nucleotides takes the shift.
    nucleotide_at_ += shift;
    SeqInt* last = last_nucleotides_;
    if (minus_) {
      last->from = nucleotide_length_ - nucleotide_at_;
      if (last->from > last->to) last->from -= 3;
    } else {
      last->to = nucleotide_at_ - 1;
      if (last->to < last->from) last->to += 3;
    }
  }

  void write(SeqLoc* protein, SeqLoc* nucleotides) {
    StdSeg* segment = StdSegNew();
    segment->dim = 2;
    const SeqId *first = nucleotide_first_ ? nucleotide_id_ : protein_id_,
                *second = nucleotide_first_ ? protein_id_ : nucleotide_id_;
    segment->ids = SeqIdDup(first);
    segment->ids->next = SeqIdDup(second);
    segment->loc = nucleotide_first_ ? nucleotides : protein;
    segment->loc->next = nucleotide_first_ ? protein : nucleotides;
    *next_ = segment;
    next_ = &segment->next;
  }

  const bool nucleotide_first_, minus_;
  const SeqId *nucleotide_id_, *protein_id_;
  const int32_t nucleotide_length_, protein_length_;
  int32_t nucleotide_at_, protein_at_;
  bool shifted_ = false;  // the last run was a shift of the frame
  SeqInt* last_nucleotides_ = nullptr;
  StdSeg* first_ = nullptr;
  StdSeg** next_ = &first_;
};

}  // namespace

SeqAlign* OOFQuorlHSPToSeqAlign(QuorlProgramNumber program, const Quorl_HSP* hsp,
                                const SeqId* query_id, const SeqId* subject_id,
                                int32_t query_length, int32_t subject_length) {
  const bool nucleotide_first = program == kQuorlx;
  SegmentWriter writer(hsp, nucleotide_first, nucleotide_first ? query_id : subject_id,
                       nucleotide_first ? subject_id : query_id,
                       nucleotide_first ? query_length : subject_length,
                       nucleotide_first ? subject_length : query_length);
  for (int32_t i = 0; i < hsp->edit_script->size; ++i) {
    writer.add(hsp->edit_script->ops[i], hsp->edit_script->counts[i]);
  }
  SeqAlign* align = SeqAlignNew();
  align->type = ALIGN_PARTIAL;
  align->dim = 2;
  align->segtype = SEGS_STD;
  align->segs = writer.segments();
  return align;
}

}  // namespace quorl
