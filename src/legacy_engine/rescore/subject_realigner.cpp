/*
 * Gives composition-based realignment the letters of one subject window at a time and aligns them
 * with the older engine's gapped extension. Kappa_MatchingSequenceInitialize() has to pick the
 * subject first, then get_subject_range() fills a window, which the two aligning methods read.
 * Both work in positions relative to the window and leave their outcome in the shared align_, from
 * which Kappa_NewAlignFromGapAlign() builds a match in positions of the whole sequences.
 */
#include "legacy_engine/rescore/subject_realigner.h"

#include <algorithm>
#include <utility>

#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/extend/xdrop_align.h"
#include "legacy_engine/results/translated_stretch.h"

namespace quorl {

// The final drop-off given here is only a starting value: both aligning methods replace it with
// that of their gap costs before they extend.
SubjectRealigner::SubjectRealigner(QuorlSearchBlk* search, const SQuorlScoreMatrix& matrix,
                                   KeepSubject keep_subject)
    : search_(*search),
      align_(*prepare_gap_align(search, search->parameters.gap_x_dropoff_final)),
      keep_subject_(std::move(keep_subject)) {
  align_.scores.rows = matrix;
  align_.discontinuous = false;
}

SubjectRealigner::~SubjectRealigner() = default;

// For a translated subject only the length is read here, since get_subject_range() translates each
// window by itself. A length of zero or less counts as failure.
bool SubjectRealigner::Kappa_MatchingSequenceInitialize(int32_t oid) {
  oid_ = oid;
  const ReadDBFILE* database = search_.database.get();
  if (translates_subject(search_.program)) {
    subject_length_ = readdb_get_sequence_length(database, oid);
  } else {
    const uint8_t* letters = nullptr;
    subject_length_ = readdb_get_sequence(database, oid, &letters);
    protein_ = {letters, static_cast<size_t>(subject_length_)};
  }
  return subject_length_ > 0;
}

int32_t SubjectRealigner::get_subject_range(QuorlCompo_Window* window,
                                            const QuorlCompo_Alignment& match,
                                            bool may_be_near_identical) {
  if (translates_subject(search_.program)) {
    const QuorlCompo_Range& range = window->subject_range;
    // Frames 2 and -2 have a shift of 1. The end moves by it so that the last codon is whole:
    // residues 10 to 50 in frame 2 need bases 30 to 151, whose codons run from 31. The cap keeps
    // the stretch within the subject.
    const int32_t shift = std::abs(range.frame) - 1;
    const int32_t end = std::min(3 * range.end + shift, subject_length_);
    std::vector<uint8_t> translation;
    if (!translate_stretch(search_, oid_, {}, {3 * range.begin, end, subject_length_},
                           static_cast<int16_t>(range.frame), &bases_, &translation)) {
      return -1;
    }
    residues_.take_translation(std::move(translation));
  } else {
    residues_.take_protein(protein_);
  }
  // The letters must be in the window before the masking, which is handed the window.
  window->subject = residues_.letters();
  return residues_.mask_low_complexity(*window, match, may_be_near_identical);
}

// The alignment that the aligner holds, as positions of the whole sequences.
QuorlCompo_Alignment SubjectRealigner::Kappa_NewAlignFromGapAlign(const QuorlCompo_Window& window,
                                                                  QuorlCompo_AdjustRule rule) {
  const int32_t query = window.query->origin;
  const int32_t subject = window.subject_range.begin;
  // Needs an edit block from a finished alignment. The match takes it over below, so each call
  // needs a new alignment before it.
  GapXEditBlock& block = *align_.edit_block;
  block.start2 += subject;
  block.length2 += subject;
  block.original_length1 = window.query->residues.length;
  block.original_length2 = subject_length_;
  // The aligner's stops are inclusive and the match's ends are not, hence the + 1: with a window
  // that begins at 100, a subject start of 5 and a stop of 24 become 105 and 125.
  return {align_.score,
          rule,
          window.query_index,
          query + align_.query_start,
          query + align_.query_stop + 1,
          subject + align_.subject_start,
          subject + align_.subject_stop + 1,
          window.subject_range.frame,
          align_.edit_block.release()};
}

// Aligns anew from a start inside `area`, taken from the old HSP where that still scores well
// enough. The match's context must still be its result HSP here, not an edit block.
bool SubjectRealigner::realign_with_xdrop(const QuorlCompo_Window& window, const AlignedArea& area,
                                          const QuorlCompo_Alignment& match,
                                          QuorlCompo_AdjustRule rule,
                                          const QuorlCompo_GapCosts& gap_costs,
                                          QuorlCompo_Alignment* realigned) {
  QUORL_HSP hsp;
  CopyResultHspToHSP(*static_cast<const QUORLResultHsp*>(match.context), &hsp);
  for (auto [side, origin] : {std::pair(&hsp.query, window.query->origin),
                              std::pair(&hsp.subject, window.subject_range.begin)}) {
    // The aligner sees only the window's letters, so whole-sequence positions would point past
    // them: offset 130 in a window from 100 becomes 30.
    side->offset -= origin;
    side->end -= origin;
    side->gapped_start -= origin;
  }
  align_.query = window.query->residues.data;
  align_.query_length = window.query->residues.length;
  align_.query_frame = 0;
  align_.subject = window.subject.data;
  align_.subject_length = window.subject.length;
  align_.subject_frame = hsp.subject.frame;
  if (!CheckStartForGappedAlignment(hsp, align_.query, align_.subject, align_.scores)) {
    // The new subject start keeps to the diagonal of the HSP's offsets: with offsets 10 and 30, a
    // query start of 25 gives 45.
    hsp.query.gapped_start =
        GetStartForGappedAlignment(hsp, align_.query, align_.subject, align_.scores);
    hsp.subject.gapped_start = hsp.query.gapped_start + hsp.subject.offset - hsp.query.offset;
  }
  // Without a usable start in the area nothing is aligned, and `realigned` stays as it was.
  if (!move_start_into(area, align_, &hsp)) return false;
  align_.q_start = hsp.query.gapped_start;
  align_.s_start = hsp.subject.gapped_start;
  align_.x_dropoff = gap_costs.x_dropoff;
  align_within(area, &align_);
  *realigned = Kappa_NewAlignFromGapAlign(window, rule);
  return true;
}

// Recovers the path of a local alignment whose ends and score are already known, by extending from
// its start over no more than the letters up to its end.
int32_t SubjectRealigner::extend_sw_alignment(const QuorlCompo_Window& window,
                                              const LocalScore& start, const LocalScore& end,
                                              QuorlCompo_AdjustRule rule,
                                              const QuorlCompo_GapCosts& gap_costs,
                                              QuorlCompo_Alignment* alignment) {
  const int32_t query_start = start.query_position;
  const int32_t subject_start = start.subject_position;
  align_.x_dropoff = gap_costs.x_dropoff;
  XDropExtent extent;
  // A path that dips deeper than the drop-off allows needs a larger one. None loses all it scores.
  for (;;) {
    // Each round extends from the beginning again, so the operations of the round before have to
    // go.
    align_.operations.clear();
    extent = SEMI_G_ALIGN(
        window.query->residues.data + query_start - 1, window.subject.data + subject_start - 1,
        end.query_position - query_start + 1, end.subject_position - subject_start + 1,
        &align_.operations, &align_, query_start - 1, false);
    if (extent.score >= end.score || align_.x_dropoff >= end.score) break;
    // With a drop-off of 40 and a score of 150 to reach, the rounds use 40, 80 and 160 at most.
    // The lower bound of 1 lets a drop-off of zero grow instead of looping forever.
    align_.x_dropoff = std::max(2 * align_.x_dropoff, 1);
  }
  align_.score = extent.score;
  align_.query_start = query_start;
  // The extent counts letters, so a start of 5 and an extent of 10 give an inclusive stop of 14.
  align_.query_stop = query_start + extent.first - 1;
  align_.subject_start = subject_start;
  align_.subject_stop = subject_start + extent.second - 1;
  align_.edit_block = TracebackToGapXEditBlock(extent.first, extent.second, align_.operations,
                                               query_start, subject_start);
  GapXEditBlock& block = *align_.edit_block;
  // These lengths must be set before the match is made, which adds the window's begin to length2.
  block.length1 = window.query->residues.length;
  block.length2 = window.subject.length;
  block.frame2 = static_cast<int16_t>(window.subject_range.frame);
  block.translate2 = align_.translate2;
  *alignment = Kappa_NewAlignFromGapAlign(window, rule);
  return 0;
}

bool SubjectRealigner::would_keep_subject(int32_t query_index, double evalue, int32_t score) {
  return keep_subject_(query_index, evalue, score);
}

// Only for the context of a new alignment, which is an edit block; that of an old match is a
// result HSP and must not come here.
void SubjectRealigner::free_traceback(void* context) {
  delete static_cast<GapXEditBlock*>(context);
}

}  // namespace quorl
