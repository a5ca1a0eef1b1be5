/*
 * Computes the final gapped alignments of the subjects found by a scan. For each result the stored
 * HSPs are copied into a working list and aligned best first; covered, duplicate and insignificant
 * ones are dropped, e-values are settled, and the survivors are written back with their alignment
 * records. Subject letters come from the caller or the database, and only as much of long ones is
 * read or translated as an alignment may reach. Several threads share the results by drawing
 * indices from a counter, each with its own search block and reader.
 */
#include "legacy_engine/results/traceback.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <limits>
#include <map>
#include <optional>

#include "legacy_engine/core/score_set.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/frameshift_align.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/hsps_by_place.h"
#include "legacy_engine/extend/linking.h"
#include "legacy_engine/extend/longer_gaps.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/greedy/extension.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/greedy/rescore.h"
#include "legacy_engine/results/identities.h"
#include "legacy_engine/results/subject_ids.h"
#include "legacy_engine/results/translated_stretch.h"
#include "legacy_engine/stats/parameters.h"
#include "legacy_engine/stats/score_block.h"
#include "runtime/threads/workers.h"

namespace quorl {

namespace {

// The letters that an HSP is aligned with. Positions of the subject are `shift` higher than theirs.
struct Stretch {
  // Null when the subject could not be read or translated, and then no alignment is tried.
  const uint8_t* letters;
  int32_t length, shift;
};

// Reads what is needed of nucleotide subjects. Neighbouring results of several queries have the
// same one.
class NucleotideReader {
 public:
  // The letters stay valid until a later call reads anew, as that replaces the buffer.
  Stretch read(const QuorlSearchBlk& search, int32_t oid, ResidueRange wanted) {
    const ReadDBFILE* database = search.database.get();
    if (oid != oid_) {
      oid_ = oid;
      length_ = readdb_get_sequence_length(database, oid);
      // An empty range, so the first request for a subject always reads.
      present_ = {0, -1};
      letters_read_ = 0;
    }
    wanted = {std::max(wanted.from, 0), std::min(wanted.to, length_ - 1)};
    if (wanted.from < present_.from || wanted.to > present_.to) {
      // All of it takes no longer than many stretches.
      letters_read_ += wanted.to - wanted.from + 1;
      // Requests are summed up until they reach the length of the subject. At a length of 10000
      // stretches of 4000 bring the sum to 4000, 8000 and 12000, so the third reads the whole
      // subject and later calls find everything present.
      present_ = letters_read_ < length_ ? wanted : ResidueRange{0, length_ - 1};
      uint8_t* buffer = nullptr;
      const bool is_read = readdb_get_stretches(database, oid, {&present_, 1}, /*for_engine=*/true,
                                                {1, kNuclSentinel}, &buffer) > 0;
      buffer_.reset(buffer);
      // After a failure nothing counts as present: this call gives null letters and the next one
      // tries again.
      if (!is_read) present_ = {0, -1};
    }
    if (present_.to < 0) return {};
    // The buffer begins with a sentinel, which the returned pointer skips.
    return {buffer_.get() + 1, present_.to - present_.from + 1, present_.from};
  }

 private:
  int32_t oid_ = -1;
  int32_t length_ = 0;
  ResidueRange present_ = {0, -1};
  int64_t letters_read_ = 0;  // of the subject
  Owned<uint8_t, std::free> buffer_;
};

// The subject of one result, as its HSPs are aligned with it.
class AlignedSubject {
 public:
  // Without letters the subject is read from the database.
  AlignedSubject(const QuorlSearchBlk& search, int32_t oid, SubjectLetters given,
                 NucleotideReader* reader)
      : search_(search), oid_(oid), letters_(given), reader_(*reader) {
    const ReadDBFILE* database = search.database.get();
    if (!given.empty()) {
      length_ = int32_t(given.size());
    } else if (translates_subject(search.program) || search.program == kLegacyQuorln) {
      // Only the length is needed for now; the letters follow for each HSP in around(). Other
      // subjects are fetched whole below.
      length_ = readdb_get_sequence_length(database, oid);
    } else {
      const uint8_t* residues = nullptr;
      length_ = readdb_get_sequence(database, oid, &residues);
      letters_ = {residues, size_t(length_)};
    }
  }

  int32_t length() const { return length_; }  // in its own letters

  // With all that its alignment can reach. Of a translation, much of which costs time, most
  // alignments need less: is_cut() tells when not.
  Stretch around(const QUORL_HSP& hsp, bool needs_all) {
    if (translates_subject(search_.program)) {
      return translated(hsp, needs_all ? reach_beyond(hsp) : 2 * look_ahead());
    }
    if (!letters_.empty()) return {letters_.data(), length_, 0};
    // The sums are formed in 64 bits, since an end plus a reach may exceed 32 bits in a long
    // subject.
    const int64_t reach = reach_beyond(hsp);
    return reader_.read(search_, oid_,
                        {int32_t(std::max<int64_t>(hsp.subject.offset - reach, 0)),
                         int32_t(std::min<int64_t>(hsp.subject.end + reach, length_ - 1))});
  }

  // Whether an alignment from first to last letter could have gone on in what was not translated.
  bool is_cut(const Stretch& stretch, int32_t first, int32_t last) const {
    // An end counts as cut only where the stretch stops short of the subject's own end. When
    // nothing was translated, `translated_` still has its zeros and the answer is no.
    return (translated_.from > 0 && first < look_ahead()) ||
           (translated_.to < translated_.subject_length && last >= stretch.length - look_ahead());
  }

 private:
  // How far an extension looks beyond its end. It loses score there, mostly faster than in a gap.
  int32_t look_ahead() const {
    constexpr int32_t kLeast = 100;
    const QUORL_ParameterBlk& parameters = search_.parameters;
    // With an X-drop of 60 and an extension cost of 1 this gives 100 + 4 * 60 = 340 letters. The
    // max() keeps a cost of 0 from dividing.
    const int64_t gap = parameters.gap_x_dropoff_final / std::max(parameters.gap_extend, 1);
    return int32_t(std::min<int64_t>(kLeast + 4 * gap, length_));
  }

  // How many letters beyond the HSP an alignment that begins in it may get. What it skips costs at
  // most all that the query can score and the X-drop.
  int64_t reach_beyond(const QUORL_HSP& hsp) const {
    const QUORL_ParameterBlk& parameters = search_.parameters;
    // Without a cost for each skipped letter there is no bound, so the whole subject is taken.
    if (parameters.greedy_params || parameters.gap_extend <= 0) return length_;
    const QUORL_SequenceBlk& sequence = *search_.contexts[hsp.context].query;
    const int64_t query =
        search_.program == kLegacyQuorln ? sequence.source_length : sequence.length;
    // For a query of 300 letters, a highest score of 11, an X-drop of 64 and gap costs of 11 and
    // 1, the cost is 3300 + 76 = 3376 and the reach 300 + 3376 + 1 = 3677 letters.
    const int64_t cost = query * highest_score() + parameters.gap_x_dropoff_final +
                         parameters.gap_open + parameters.gap_extend;
    return std::min<int64_t>(query + cost / parameters.gap_extend + 1, length_);
  }
  int32_t highest_score() const {
    const QUORL_ScoreBlk& block = *search_.score_block;
    // With a profile the highest score is that of its rows, not of the matrix.
    if (!search_.position_based || !block.pssm) return block.max_score;
    const SQuorlScoreMatrix& profile = block.pssm->pssm;
    return std::ranges::max(QuorlPSIMaxScoreGet(profile, 0, int32_t(profile.row_count())));
  }

  // Its frame, up to so many letters beyond the HSP.
  Stretch translated(const QUORL_HSP& hsp, int64_t margin) {
    // HSP positions count amino acids and the stretch counts bases. The beginning stays a multiple
    // of 3, so the frame is unchanged and the shift is a whole number: offset 400 with margin 340
    // gives base 180 and shift 60.
    const auto from = int32_t(std::max<int64_t>(3 * (hsp.subject.offset - margin), 0));
    const auto to = int32_t(std::min<int64_t>(3 * (hsp.subject.end + margin), length_));
    translated_ = {from, to, length_};
    if (!translate_stretch(search_, oid_, letters_, translated_, hsp.subject.frame, &bases_,
                           &protein_)) {
      return {nullptr, 0, 0};
    }
    // One sentinel on either side of the protein is left out of the pointer and the length.
    return {protein_.data() + 1, int32_t(protein_.size()) - 2, from / 3};
  }

  const QuorlSearchBlk& search_;
  int32_t oid_;
  SubjectLetters letters_;
  NucleotideReader& reader_;
  int32_t length_ = 0;
  BaseStretch translated_ = {};  // for the last HSP
  std::vector<uint8_t> bases_, protein_;
};

// Carries the HSPs of one result through the traceback. The steps share `hits_`, whose entries
// become null when dropped and are purged only when no index to them is in use any more.
class SubjectTraceback {
 public:
  SubjectTraceback(QuorlSearchBlk* search, QUORLResultHitlist* result, SubjectLetters letters,
                   NucleotideReader* reader, bool reverse = false)
      : search_(*search),
        result_(*result),
        reverse_(reverse),
        subject_(*search, result->subject_id, letters, reader),
        hits_(std::make_unique<QUORL_HitList>(&search->hsp_pool)) {
    hits_->is_counted = result->best_evalue <= search->parameters.reported_evalue();
  }

  void run() {
    collect_hits();
    RealQuorlGetGappedAlignmentTraceback();
    write_back();
  }

  // Aligns other hits of the subject.
  void align(std::unique_ptr<QUORL_HitList>* hits) {
    // The list changes places with the member for the time of the call, so that the methods work
    // on it and the caller gets it back aligned. E-values of linked sets and the result are left
    // alone.
    std::swap(*hits, hits_);
    align_hits();
    std::swap(*hits, hits_);
  }

 private:
  // Each linked set of a nucleotide search stays together, the HSPs of others mix.
  void collect_hits() {
    std::vector<QUORL_HSP*>& hits = hits_->hsp_array;
    size_t set_start = 0;
    for (const QUORLResultHsp& stored : result_.hsp_array) {
      // The sets lie one behind the other, so a change of the set's number marks a border. Looking
      // one back is valid because a hit has been taken already.
      const bool new_set = search_.program == kLegacyQuorln && !hits.empty() &&
                           stored.hspset_cnt != (&stored - 1)->hspset_cnt;
      if (new_set) {
        sort_from(set_start);
        set_start = hits.size();
      }
      hits.push_back(search_.hsp_pool.take());
      CopyResultHspToHSP(stored, hits.back());
    }
    sort_from(set_start);
  }
  void sort_from(size_t first) {
    std::vector<QUORL_HSP*>& hits = hits_->hsp_array;
    // The sort takes a whole vector, so the tail is sorted as a copy and put back.
    std::vector<QUORL_HSP*> set(hits.begin() + first, hits.end());
    sort_by_score(&set);
    std::ranges::copy(set, hits.begin() + first);
  }

  // Aligns the hits and leaves those that still count, the best first.
  void RealQuorlGetGappedAlignmentTraceback() {
    align_hits();
    // Alignments have changed the scores, and the inclusion check should meet the better HSPs
    // first.
    sort_by_score(&hits_->hsp_array);
    QUORLCheckHSPInclusion(hits_.get(), search_.parameters.is_ooframe);
    // passes() sets no significance limit for translated searches, so theirs is settled here, on
    // all HSPs together.
    if (translates_query(search_.program) || translates_subject(search_.program)) {
      judge_again();
    } else {
      drop_unreported();
    }
    sort_by_score(&hits_->hsp_array);
  }

  void align_hits() {
    prepare_gap_align(&search_, first_xdrop());
    // Holds indices into the array, not pointers. Nothing may be removed from the array while it
    // is in use.
    HspsByPlace earlier(hits_->hsp_array);
    for (size_t i = 0; i < hits_->hsp_array.size(); ++i) {
      QUORL_HSP*& hsp = hits_->hsp_array[i];
      // The order saves work: a covered HSP is never aligned, and passes() reads the pairs that
      // align() has just counted.
      if (is_covered(*hsp, earlier) || !align(hsp) || !passes(hsp)) {
        hits_->drop(hsp);
      } else {
        drop_duplicates(hsp, earlier);
        // The HSP itself may have lost against a duplicate and is null then.
        if (hsp) earlier.add(i);
      }
    }
    // Aligning a rest can displace further HSPs. They gather in the emptied list, and the loop
    // goes on until a round adds none.
    while (!displaced_.empty()) {
      for (const Displaced& one : std::exchange(displaced_, {})) align_rest(one, &earlier);
    }
    HspArrayPurge(&hits_->hsp_array);
    if (first_xdrop() < search_.parameters.gap_x_dropoff_final) extend_further();
  }

  // Those of nucleotides are extended twice: see longer_gaps.h.
  int32_t first_xdrop() const {
    const QUORL_ParameterBlk& parameters = search_.parameters;
    if (search_.program != kLegacyQuorln) return parameters.gap_x_dropoff_final;
    // With drops of 30 and 100 the first round uses 50. For other programs the first drop is the
    // final one, and extend_further() is not called.
    return std::max(parameters.gap_x_dropoff, parameters.gap_x_dropoff_final / 2);
  }

  void extend_further() {
    search_.gap_align->x_dropoff = search_.parameters.gap_x_dropoff_final;
    std::vector<QUORL_HSP**> hsps;
    for (QUORL_HSP*& hsp : hits_->hsp_array) {
      // Weak ones could only run into better ones.
      if (hsp->score > first_xdrop()) hsps.push_back(&hsp);
    }
    // The HSPs that come back as parts are dropped here, and the purge follows once no pointer
    // into the array is needed.
    const auto parts = follow_longer_gaps(std::move(hsps),
                                          [this](const QUORL_HSP& hsp) { return longer_hsp(hsp); });
    for (QUORL_HSP** hsp : parts) hits_->drop(*hsp);
    HspArrayPurge(&hits_->hsp_array);
  }

  std::optional<QUORL_HSP> longer_hsp(const QUORL_HSP& hsp) {
    const int32_t query_length = search_.contexts[hsp.context].query->source_length;
    // Reaching the edge of either sequence is enough to stop growth on that side. If both sides
    // are at an edge, a second extension can gain nothing.
    const bool has_start = hsp.query.offset == 0 || hsp.subject.offset == 0;
    const bool has_end = hsp.query.end == query_length || hsp.subject.end == subject_.length();
    if (has_start && has_end) return std::nullopt;
    // Works on a copy, so the shorter alignment remains when the longer one fails.
    QUORL_HSP longer = place_of(hsp);
    if (!align(&longer) || !passes(&longer)) return std::nullopt;
    return longer;
  }

  bool is_covered(const QUORL_HSP& hsp, const HspsByPlace& earlier) const {
    // Only HSPs over this one's subject offset can contain it. An alignment with frame shifts may
    // cross frames, so there the contexts needn't agree.
    return earlier.any_over(hsp.subject.offset, [&](const QUORL_HSP& other) {
      return (search_.parameters.is_ooframe || other.context == hsp.context) &&
             other.score >= hsp.score && lies_within(hsp, other);
    });
  }

  // Extends the HSP from its start point; the rest of a displaced one with the letters of an area.
  // False when it scores too low.
  bool align(QUORL_HSP* hsp, const AlignedArea* rest = nullptr, bool needs_all = false) {
    GapAlignBlk& align = *search_.gap_align;
    const Stretch stretch = subject_.around(*hsp, needs_all);
    if (!stretch.letters) return false;
    // Both at 0 means that no start point has been chosen yet.
    const bool has_start = hsp->query.gapped_start != 0 || hsp->subject.gapped_start != 0;
    // From here on the subject's positions count within the stretch, and the shift is added again
    // on success. When false is returned below they may stay shifted, as the callers let go of an
    // HSP that failed.
    hsp->subject.offset -= stretch.shift;
    hsp->subject.end -= stretch.shift;
    hsp->subject.gapped_start -= stretch.shift;
    set_sequences(search_, *hsp, stretch.letters, stretch.length, &align);
    // This way adds no shift back, so it relies on a shift of 0, which a protein subject held
    // whole has.
    if (search_.parameters.is_ooframe) return align_frames(hsp);

    if (!has_start ||
        !CheckStartForGappedAlignment(*hsp, align.query, align.subject, align.scores)) {
      hsp->query.gapped_start =
          GetStartForGappedAlignment(*hsp, align.query, align.subject, align.scores);
      // The new start lies on the diagonal of the HSP's beginning: with offsets 30 and 200 a query
      // start of 50 gives 50 + 200 - 30 = 220 in the subject.
      hsp->subject.gapped_start = hsp->query.gapped_start + hsp->subject.offset - hsp->query.offset;
    }
    AlignedArea area = {0, align.query_length, 0, align.subject_length};
    if (rest) {
      // The area of a rest counts in the whole subject, so the shift is taken off before it is cut
      // to the stretch.
      area =
          area.common_with({rest->query_begin, rest->query_end, rest->subject_begin - stretch.shift,
                            rest->subject_end - stretch.shift});
      if (!move_start_into(area, align, hsp)) return false;
    }
    align.q_start = hsp->query.gapped_start;
    align.s_start = hsp->subject.gapped_start;
    if (aligns_greedily()) {
      PerformGreedyAlignmentWithTraceback(&search_);
    } else {
      align_within(area, &align);
    }
    // The alignment came near an edge of the translation, so it is repeated with the full reach.
    // The HSP gets its old positions back first, because the new call shifts them again.
    // `needs_all` prevents a third round.
    if (!needs_all && subject_.is_cut(stretch, align.subject_start, align.subject_stop)) {
      hsp->subject.offset += stretch.shift;
      hsp->subject.end += stretch.shift;
      hsp->subject.gapped_start += stretch.shift;
      return this->align(hsp, rest, /*needs_all=*/true);
    }
    if (align.score < lowest_score()) return false;
    hsp->score = align.score;
    // Taken while the start still counts within the stretch; it points to the first aligned
    // letter.
    const uint8_t* subject = align.subject + align.subject_start;
    // The aligner's stops are inclusive and the HSP's ends exclusive. With a shift of 60, subject
    // letters 20 to 49 become offset 80 and end 110.
    hsp->query.set_extent(align.query_start, align.query_stop + 1);
    hsp->subject.gapped_start += stretch.shift;
    hsp->subject.set_extent(align.subject_start + stretch.shift,
                            align.subject_stop + stretch.shift + 1);
    hsp->gap_info = std::move(align.edit_block);
    hsp->gap_info->start2 += stretch.shift;
    hsp->gap_info->length2 += stretch.shift;
    // The greedy score ignores ambiguous letters. Scoring anew may also move the beginning of the
    // HSP, and the subject pointer has to follow it, or the pairs would be compared out of step.
    if (aligns_greedily()) {
      const int32_t start = hsp->subject.offset;
      if (!ReevaluateScoreWithAmbiguities(search_, subject, hsp)) return false;
      subject += hsp->subject.offset - start;
    }
    const uint8_t* query = search_.contexts[hsp->context].query->letters_to_compare();
    pairs_ = QuorlHSPGetNumIdentical(query + hsp->query.offset, subject, *hsp->gap_info);
    return true;
  }

  // Only alignments of nucleotides have to reach the score that the user wants.
  int32_t lowest_score() const {
    return search_.program == kLegacyQuorln ? search_.parameters.cutoff_s : 0;
  }

  // Other greedy searches are aligned like all.
  bool aligns_greedily() const {
    return search_.parameters.greedy_params &&
           !search_.parameters.greedy_params->dynamic_programming;
  }

  // Here the protein is the first sequence of the alignment.
  bool align_frames(QUORL_HSP* hsp) {
    GapAlignBlk& align = *search_.gap_align;
    // Query and subject change places for the aligner here, and again when the extents are copied
    // back below.
    align.q_start = hsp->subject.gapped_start;
    align.s_start = hsp->query.gapped_start;
    PerformGappedAlignmentWithTraceback(&align);
    if (align.score < lowest_score()) return false;
    hsp->score = align.score;
    pairs_ = OOFQuorlHSPGetNumIdentical(align.query + align.query_start,
                                        align.subject + align.subject_start, *align.edit_block);
    hsp->subject.set_extent(align.query_start, align.query_stop + 1);
    hsp->query.set_extent(align.subject_start, align.subject_stop + 1);
    hsp->gap_info = std::move(align.edit_block);
    return true;
  }

  // Gives the HSP its e-value. False when it is no better than chance.
  bool passes(QUORL_HSP* hsp) const {
    const QgreedyParameterBlk* greedy = search_.parameters.greedy_params.get();
    // In a greedy search the contexts belong to different queries, so each has its own block.
    // Other searches use that of the first context.
    const Quorl_KarlinBlk& karlin =
        search_.score_block->kbp_gap[greedy ? hsp->context : search_.first_context];
    const bool translated =
        translates_query(search_.program) || translates_subject(search_.program);
    // Clears the lowest bit, so 51 becomes 50. This has to come before the e-value is computed.
    if (search_.score_block->round_down) hsp->score &= ~1;
    if (!translated) {
      // Uses the score while it still has its scale, which is removed only further down.
      hsp->evalue = QuorlKarlinStoE_simple(hsp->score, &karlin, search_space_of(search_, *hsp));
      if (hsp->evalue > search_.parameters.cutoff_e) return false;
    }
    // The cutoff is a percentage: 90 identical pairs in 100 columns fail one of 95. Multiplying by
    // the length avoids a division by 0.
    if (greedy && 100.0f * pairs_.identical < greedy->identity_cutoff * pairs_.length) return false;
    hsp->num_ident = pairs_.identical;
    const double scale = search_.parameters.scaling_factor;
    // Takes the scale off and rounds to the nearest number: 5260 at a scale of 100 becomes (5260 +
    // 50) / 100 = 53.
    if (scale != 0 && scale != 1) hsp->score = int32_t((hsp->score + scale / 2) / scale);
    hsp->num = 1;
    if (translates_subject(search_.program) && search_.parameters.longest_intron > 0) {
      hsp->evalue = QuorlKarlinStoE_simple(hsp->score, &karlin, search_.search_space);
    }
    return true;
  }

  // An HSP that gave way to a better one, and where it may have another alignment.
  struct Displaced {
    QUORL_HSP hsp;
    AreaChoice areas;
  };

  // Drops an HSP beside a better one. What that has not is aligned later.
  void displace(QUORL_HSP*& hsp, const QUORL_HSP& better) {
    constexpr AlignedArea kEverything = {0, INT32_MAX, 0, INT32_MAX};
    // For nucleotides see longer_gaps.h. An alignment that changes frames has no diagonals.
    if (search_.program != kLegacyQuorln && !search_.parameters.is_ooframe) {
      // An HSP that was itself a rest may only look on within its own area, others in the whole of
      // both sequences.
      const auto own = own_areas_.find(hsp);
      const AlignedArea all = own != own_areas_.end() ? own->second : kEverything;
      for (const AreaChoice& areas : areas_left(area_of(*hsp), all, area_of(better))) {
        // Only place and context are stored, as the HSP goes back to the pool right after.
        displaced_.push_back({place_of(*hsp), areas});
      }
    }
    hits_->drop(hsp);
  }

  // Adds the better alignment of those in both areas, if it is good enough by itself.
  void align_rest(const Displaced& displaced, HspsByPlace* earlier) {
    QUORL_HSP best;
    AlignedArea best_area{};
    for (const AlignedArea& area : displaced.areas) {
      QUORL_HSP rest = place_of(displaced.hsp);
      // The cutoff is compared before passes(), which may scale the score down. The last
      // comparison also rejects scores of 0, so a best score of 0 below means that neither area
      // gave anything.
      if (!align(&rest, &area) || rest.score < search_.parameters.cutoff_s || !passes(&rest) ||
          rest.score <= best.score) {
        continue;
      }
      best = std::move(rest);
      best_area = area;
    }
    if (best.score == 0) return;
    QUORL_HSP* hsp = hits_->pool->take();
    *hsp = std::move(best);
    // Has to be noted first, since drop_duplicates() may displace this HSP at once and then looks
    // up its area.
    own_areas_[hsp] = best_area;
    drop_duplicates(hsp, *earlier);
    if (!hsp) return;
    // Added only now, so the HSP was not compared with itself.
    hits_->hsp_array.push_back(hsp);
    earlier->add(hits_->hsp_array.size() - 1);
  }

  // Without its alignment.
  static QUORL_HSP place_of(const QUORL_HSP& hsp) {
    QUORL_HSP place;
    place.context = hsp.context;
    place.query = hsp.query;
    place.subject = hsp.subject;
    return place;
  }

  // Of alignments with the same start or the same end the better one stays, or else the later.
  void drop_duplicates(QUORL_HSP*& hsp, const HspsByPlace& earlier) {
    std::vector<size_t> candidates;
    // A shared start or end means a shared subject position, so the HSPs over these two points
    // suffice. The union gives an index that is in both lists once.
    std::ranges::set_union(earlier.over(hsp->subject.offset), earlier.over(hsp->subject.end),
                           std::back_inserter(candidates));
    for (const size_t i : candidates) {
      QUORL_HSP*& other = hits_->hsp_array[i];
      if (!other || other->context != hsp->context || other->subject.frame != hsp->subject.frame) {
        continue;
      }
      const bool same_start =
          other->query.offset == hsp->query.offset && other->subject.offset == hsp->subject.offset;
      const bool same_end =
          other->query.end == hsp->query.end && other->subject.end == hsp->subject.end;
      if (!same_start && !same_end) continue;
      // The HSP is gone after this, so the loop must not go on. In the other case it stays and may
      // displace several.
      if (other->score > hsp->score) return displace(hsp, *other);
      displace(other, *hsp);
    }
  }

  // Only now: up to here a weak HSP may have covered another.
  void drop_unreported() {
    for (QUORL_HSP*& hsp : hits_->hsp_array) {
      if (hsp->evalue > search_.parameters.reported_evalue()) hits_->drop(hsp);
    }
    HspArrayPurge(&hits_->hsp_array);
  }

  // E-values of translated searches, where HSPs count together.
  void judge_again() {
    // The functions called here work on the hit list of the search block, so ours takes its place
    // until they are done.
    std::swap(search_.hit_list, hits_);
    search_.subject.length = subject_.length();
    const bool links = search_.parameters.sum_statistics;
    // Without sum statistics only the single e-values are computed, with them only the linking
    // runs. Both run, in this order, when a longest intron is set as well.
    if (!links || search_.parameters.longest_intron > 0) QuorlGetNonSumStatsEvalue(&search_);
    if (links) QuorlLinkHsps(&search_);
    reap_unreported(&search_);
    std::swap(search_.hit_list, hits_);
  }

  void write_back() {
    // A copy, because Lambda is changed and the block of the search must keep its own.
    Quorl_KarlinBlk karlin = search_.score_block->kbp_gap[search_.first_context];
    karlin.Lambda *= search_.parameters.scaling_factor;  // the scores have lost their scale
    result_.hsp_array.clear();
    // Clearing first makes all entries new, so nothing of the preliminary HSPs is left in them.
    result_.hsp_array.resize(hits_->hsp_array.size());
    result_.best_evalue = std::numeric_limits<double>::max();
    result_.high_score = 0;
    if (result_.hsp_array.empty()) return;  // names take time to read
    const Owned<SeqId, SeqIdSetFree> allowed(QuorlGetAllowedKxs(search_, result_.subject_id));
    const Owned<SeqId, SeqIdSetFree> ids(
        QuorlGetSubjectId(search_, result_, search_.parameters.all_subject_ids));
    // Where allowed numbers exist they replace the subject's identifiers.
    const SeqId* names = allowed ? allowed.get() : ids.get();
    ListBuilder<SeqAlignSetFree, SeqAlign> alignments;
    for (size_t i = 0; i < result_.hsp_array.size(); ++i) {
      QUORL_HSP* hsp = hits_->hsp_array[i];
      QUORLResultHsp& stored = result_.hsp_array[i];
      // Must come before alignment_of(), which takes the edit block from the stored HSP.
      CopyHSPToResultHsp(karlin, hsp, &stored);
      result_.best_evalue = std::min(result_.best_evalue, stored.e_value);
      result_.high_score = std::max(result_.high_score, stored.score);
      // With all identifiers asked for, each HSP gives an alignment for each name, otherwise just
      // for the first.
      for (const SeqId& name : each(names)) {
        alignments.append(alignment_of(&stored, &name, allowed.get()));
        if (!search_.parameters.all_subject_ids) break;
      }
    }
    result_.seqalign = alignments.release();
  }

  SeqAlign* alignment_of(QUORLResultHsp* hsp, const SeqId* subject_id, const SeqId* allowed) const {
    GapXEditBlock* block = hsp->gap_info.get();
    const int32_t query_length = search_.contexts[hsp->context].query->source_length;
    block->reverse = reverse_;
    block->original_length1 = query_length;
    // A strand that was searched alone counts the separator behind it.
    if (search_.program == kLegacyQuorln) block->length1 = query_length;
    block->original_length2 = subject_.length();
    // Each query of a greedy search has two contexts, so context 5 belongs to query 2.
    const SeqId* query_id = search_.parameters.greedy_params
                                ? search_.query_ids[hsp->context / 2].get()
                                : search_.query_id.get();
    SeqAlign* alignment =
        block->out_of_frame ? OOFGapXEditBlockToSeqAlign(*block, subject_id, query_id, query_length)
                            : GapXEditBlockToSeqAlign(block, subject_id, query_id);
    alignment->score = GetScoreSetFromQuorlResultHsp(*hsp, allowed);
    return alignment;
  }

  QuorlSearchBlk& search_;
  QUORLResultHitlist& result_;
  const bool reverse_;
  AlignedSubject subject_;
  std::unique_ptr<QUORL_HitList> hits_;
  AlignedPairs pairs_;  // of the last alignment
  // Filled by displace() and worked off at the end of align_hits().
  std::vector<Displaced> displaced_;
  std::map<const QUORL_HSP*, AlignedArea> own_areas_;  // of rests that became HSPs
};

void trace_back(QuorlSearchBlk* search, std::span<QUORLResultHitlist* const> results) {
  std::atomic<size_t> next = 0;
  // With no results the number of threads would be 0, and one less would wrap around in an
  // unsigned type.
  if (results.empty()) return;
  const size_t wanted = std::max<size_t>(search->parameters.number_of_threads, 1);
  const size_t threads = std::min(wanted, results.size());
  const auto others = blocks_of_helpers(*search, threads - 1);
  run_workers(int32_t(others.size()) + 1, [&](int32_t worker) {
    // Worker 0 uses the caller's block and the others one of their own, since the traceback writes
    // to the block.
    QuorlSearchBlk* block = worker > 0 ? others[worker - 1].get() : search;
    NucleotideReader reader;
    // Each index is handed out once, so no two workers touch the same result. A reader lives
    // through all results of its worker and can reuse a subject's letters.
    for (size_t i = next++; i < results.size(); i = next++) {
      SubjectTraceback(block, results[i], block->subject_letters, &reader).run();
    }
  });
}

}  // namespace

void QuorlGetGapAlgnTbck(QuorlSearchBlk* search, QUORLResultHitlist* result, SubjectLetters subject,
                         bool reverse) {
  NucleotideReader reader;
  SubjectTraceback(search, result, subject, &reader, reverse).run();
}

void trace_back_hits(QuorlSearchBlk* search) {
  // Only a carrier for the subject's number. The hits stay in the search's own list, and nothing
  // is written to this result.
  QUORLResultHitlist result;
  result.subject_id = search->subject_oid;
  NucleotideReader reader;
  SubjectTraceback(search, &result, search->subject_letters, &reader).align(&search->hit_list);
}

void QuorlGetGapAlgnTbckWithReaddb(QuorlSearchBlk* search,
                                   std::span<const std::unique_ptr<QUORLResultHitlist>> results) {
  std::vector<QUORLResultHitlist*> all;
  for (const auto& result : results) all.push_back(result.get());
  trace_back(search, all);
}

void SumQuorlGetGappedAlignmentEx(QuorlSearchBlk* search) {
  std::vector<QUORLResultHitlist*> all;
  for (const auto& query : search->query_results) {
    for (const auto& result : query->results) all.push_back(result.get());
  }
  // Brings the results that several queries have for one subject side by side, so that a reader
  // finds its letters still present.
  std::ranges::stable_sort(all, {}, &QUORLResultHitlist::subject_id);
  trace_back(search, all);
}

}  // namespace quorl
