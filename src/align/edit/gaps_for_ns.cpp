#include "align/edit/gaps_for_ns.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include "align/edit/insert_delete.h"
#include "objects/annotation.h"
#include "objects/general.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/registry.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "seqaccess/features/index.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/feature_tables.h"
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

// A run of N that stands for a gap.
struct Gap {
  int32_t from, to;
  bool is_unknown;
  int32_t length() const { return is_unknown ? kUnknownLength : to - from + 1; }
  int32_t growth() const { return length() - (to - from + 1); }
};

std::vector<Gap> find_gaps(std::string_view letters, const RunLengths& lengths) {
  std::vector<Gap> gaps;
  for (size_t start = 0; (start = letters.find('N', start)) != letters.npos;) {
    const size_t end = std::min(letters.find_first_not_of('N', start), letters.size());
    const auto run = int32_t(end - start);
    if (lengths.NeedToConvert(run)) {
      gaps.push_back({int32_t(start), int32_t(end) - 1, lengths.IsGapUnknown(run)});
    }
    start = end;
  }
  return gaps;
}

// Where gaps are longer or shorter than their runs, all that lies on the sequence follows.
void FixGapLength(Bioseq* sequence, const std::vector<Gap>& gaps) {
  SequenceMove move{.sequence = sequence, .kept = {}};
  std::vector<ResidueChange> changes;
  int32_t from = 0, lands = 0;  // of what comes next
  const auto keep_until = [&](int32_t end) {
    if (from < end) move.kept.push_back({from, end - 1, lands});
    lands += end - from;
    from = end;
  };
  for (const Gap& gap : gaps) {
    const int32_t growth = gap.growth();
    if (growth == 0) continue;
    // What comes stands in front of the run, what goes at its end.
    keep_until(growth > 0 ? gap.from : gap.to + 1 + growth);
    changes.push_back({lands, growth});
    if (growth > 0) {
      lands += growth;
    } else {
      from -= growth;
    }
  }
  if (changes.empty()) return;
  keep_until(sequence->length);
  move_entity_features(move);
  for (SeqAnnot* annot : FindAlignSeqAnnotsForBioseq(sequence)) {
    annot->data = follow_changes(sequence->id, changes, static_cast<SeqAlign*>(annot->data));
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
  DeltaSeq* release() { return pieces_.release(); }

 private:
  SeqLit* add(int32_t length) {
    SeqLit* literal = SeqLitNew();
    literal->length = length;
    pieces_.add(DELTA_LITERAL, literal);
    return literal;
  }
  ListBuilder<DeltaSeqSetFree> pieces_;
};

}  // namespace

void ConvertNsToGaps(Bioseq* sequence, const std::optional<GapRuns>& runs) {
  if (!sequence || sequence->repr != REPR_RAW || sequence->mol == MOL_AA) return;
  const std::string letters = GetSequenceByBsp(sequence);
  const std::vector<Gap> gaps = find_gaps(letters, RunLengths(runs));
  int64_t length = std::ssize(letters);
  for (const Gap& gap : gaps) length += gap.growth();
  if (gaps.empty() || length > INT32_MAX) return;
  FixGapLength(sequence, gaps);

  DeltaBuilder pieces;
  size_t done = 0;  // letters that are in the pieces
  for (const Gap& gap : gaps) {
    pieces.AddSeqLitData(std::string_view(letters).substr(done, size_t(gap.from) - done));
    pieces.AddGap(gap.length(), gap.is_unknown);
    done = size_t(gap.to) + 1;
  }
  pieces.AddSeqLitData(std::string_view(letters).substr(done));

  sequence->seq_data = Qel_BSFree(static_cast<ByteStore*>(sequence->seq_data));
  sequence->seq_data_type = 0;
  sequence->repr = REPR_DELTA;
  sequence->seq_ext_type = SEQEXT_DELTA;
  sequence->length = int32_t(length);
  sequence->seq_ext = pieces.release();
  SeqMgrClearFeatureIndexes(ObjMgrGetEntityIDForPointer(sequence), nullptr);
  BioseqPack(sequence);
}

}  // namespace quorl
