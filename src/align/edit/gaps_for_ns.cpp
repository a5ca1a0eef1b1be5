#include "align/edit/gaps_for_ns.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>
#include <utility>

#include "align/edit/insert_delete.h"
#include "align/edit/insert_letters.h"
#include "objects/annotation.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "seqaccess/gather/stack_interval.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/sequence_edit.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/fetched_letters.h"

namespace quorl {

namespace {

constexpr int32_t kUnknownLength = 100;  // that gaps of unknown length have by convention

class RunLengths {
 public:
  explicit RunLengths(const std::optional<GapRuns>& runs)
      : unknown_(std::abs(runs ? runs->unknown_length : 0)),
        known_(std::abs(runs ? runs->known_length : 0)),
        longer_unknown_(runs && runs->unknown_length < 0),
        longer_known_(!runs || runs->known_length < 0) {}

  // Does a run stand for a gap?
  bool NeedToConvert(int32_t length) const {
    return may_be_unknown(length) || (longer_known_ ? length >= known_ : length == known_);
  }
  // And is the length of that gap unknown?
  bool IsGapUnknown(int32_t length) const {
    if (length == unknown_) return true;
    if (length == known_ || !may_be_unknown(length)) return false;
    // Both mean "and all above": the longer of the two lengths decides.
    return !longer_known_ || known_ < unknown_ || length < known_;
  }

 private:
  bool may_be_unknown(int32_t length) const {
    return longer_unknown_ ? length >= unknown_ : length == unknown_;
  }

  const int32_t unknown_, known_;
  const bool longer_unknown_, longer_known_;
};

// Calls change(alignments) for each annotation that aligns the sequence; it gives the new list.
template <class Change>
void change_alignments(Bioseq* sequence, Change change) {
  for (SeqAnnot* annot : FindAlignSeqAnnotsForBioseq(sequence)) {
    annot->data = change(static_cast<SeqAlign*>(annot->data));
  }
}

// Gives the run at `position` the length of unknown gaps, in everything that lies on the sequence.
void FixGapLength(Bioseq* sequence, int32_t position, int32_t length) {
  if (length > kUnknownLength) {
    const StackInterval beyond(position + kUnknownLength, position + length - 1, STRAND_PLUS,
                               sequence->id);
    SeqDeleteByLoc(beyond, true, false);
    change_alignments(sequence, [&](SeqAlign* all) { return SeqAlignDeleteByLoc(beyond, all); });
  } else if (length < kUnknownLength) {
    const int32_t missing = kUnknownLength - length;
    insertchar(std::string(size_t(missing), 'N'), position, sequence->id, sequence->mol, false);
    const StackInterval added(position, position + missing - 1, STRAND_PLUS, sequence->id);
    change_alignments(sequence, [&](SeqAlign* all) { return SeqAlignInsertByLoc(added, all); });
  }
}

class DeltaBuilder {
 public:
  void AddSeqLitData(std::string_view letters) {
    if (letters.empty()) return;
    SeqLit* literal = add(int32_t(letters.size()));
    ByteStore* data = Qel_BSNew(int32_t(letters.size()));
    AddBasesToByteStore(data, std::string(letters).c_str());
    literal->seq_data = data;
    literal->seq_data_type = SEQCODE_IUPACNA;
  }
  void AddGap(int32_t length, bool is_unknown) {
    SeqLit* literal = add(length);
    if (!is_unknown) return;
    literal->fuzz = IntFuzzNew();
    literal->fuzz->choice = FUZZ_LIM;
  }
  int32_t length() const { return length_; }
  DeltaSeq* release() { return pieces_.release(); }

 private:
  SeqLit* add(int32_t length) {
    SeqLit* literal = SeqLitNew();
    literal->length = length;
    pieces_.add(DELTA_LITERAL, literal);
    length_ += length;
    return literal;
  }
  ListBuilder<DeltaSeqSetFree> pieces_;
  int32_t length_ = 0;
};

}  // namespace

void ConvertNsToGaps(Bioseq* sequence, const std::optional<GapRuns>& runs) {
  if (!sequence || sequence->repr != REPR_RAW || sequence->mol == MOL_AA) return;
  const std::string letters = GetSequenceByBsp(sequence);
  const RunLengths lengths(runs);
  // The pieces get the residues: with each gap only what lies on the sequence has to move.
  auto* residues = static_cast<ByteStore*>(std::exchange(sequence->seq_data, nullptr));
  sequence->repr = REPR_VIRTUAL;
  DeltaBuilder pieces;
  size_t done = 0;  // letters that are in the pieces
  for (size_t start = 0; (start = letters.find('N', start)) != letters.npos;) {
    const size_t end = std::min(letters.find_first_not_of('N', start), letters.size());
    const auto length = int32_t(end - start);
    if (lengths.NeedToConvert(length)) {
      pieces.AddSeqLitData(std::string_view(letters).substr(done, start - done));
      const bool is_unknown = lengths.IsGapUnknown(length);
      if (is_unknown) FixGapLength(sequence, pieces.length(), length);
      pieces.AddGap(is_unknown ? kUnknownLength : length, is_unknown);
      done = end;
    }
    start = end;
  }
  if (done == 0) {
    sequence->seq_data = residues;
    sequence->repr = REPR_RAW;
    return;
  }
  pieces.AddSeqLitData(std::string_view(letters).substr(done));

  Qel_BSFree(residues);
  sequence->seq_data_type = 0;
  sequence->repr = REPR_DELTA;
  sequence->seq_ext_type = SEQEXT_DELTA;
  sequence->length = pieces.length();
  sequence->seq_ext = pieces.release();
  BioseqPack(sequence);
}

}  // namespace quorl
