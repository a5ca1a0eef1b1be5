/*
 * Scores the HSPs of one subject with gaps, in two stages that share the search's gap_align. The
 * preliminary test extends HSPs until one is good enough and marks the hit list; the scoring stage
 * empties unmarked lists and otherwise gives HSPs their gapped extents, scores and e-values.
 * Extensions made by the test are kept in gap_align's tried list, so that scoring need not repeat
 * them. Both stages rely on HSPs in order of falling score. The remaining functions prepare
 * extensions, choose start points and remove HSPs contained in others.
 */
#include "legacy_engine/extend/subject_scoring.h"

#include <algorithm>
#include <span>
#include <utility>

#include "legacy_engine/extend/frameshift_align.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/hsps_by_place.h"
#include "legacy_engine/stats/parameters.h"
#include "runtime/lists/heap_sort.h"
#include "search_core/extend/gapped_extension.h"
#include "search_core/extend/gapped_limits.h"
#include "search_core/extend/traceback.h"
#include "search_core/hsp/hsp.h"

namespace quorl {

// ---- Preparing an extension

PairScores pair_scores_of(const QuorlSearchBlk& search) {
  // Position-specific scores take precedence, but need both the flag and a matrix; otherwise the
  // rows of the general matrix serve.
  const QUORL_ScoreBlk& block = *search.score_block;
  if (search.position_based && block.pssm) return PairScores::of_positions(block.pssm->pssm);
  PairScores scores;
  scores.rows = block.matrix;
  return scores;
}

// Greedy searches take the space of the HSP's own context, so the context must be set before this
// is called.
double search_space_of(const QuorlSearchBlk& search, const QUORL_HSP& hsp) {
  if (!search.parameters.greedy_params) return search.search_space;
  return search.contexts[static_cast<size_t>(hsp.context)].search_space;
}

// Three times the letters are counted for a translated subject: 1,000,000 letters with a factor of
// 1 and a subject length of 500 give 2,000, or 6,000 when translated. The length must not be 0.
double GetDbSubjRatio(const QuorlSearchBlk& search, int32_t subject_length) {
  const double letters = double(search.db_length) * search.context_factor;
  return (translates_subject(search.program) ? 3 * letters : letters) / subject_length;
}

// Creates the block once per search and refreshes its settings on later calls. The tried list is
// left alone here, as it carries extensions from the preliminary test to the scoring. Sequences
// are not set: that is left to set_sequences, which reads out_of_frame from here.
GapAlignBlk* prepare_gap_align(QuorlSearchBlk* search, int32_t x_dropoff) {
  if (!search->gap_align) search->gap_align = std::make_unique<GapAlignBlk>();
  const QUORL_ParameterBlk& parameters = search->parameters;
  GapAlignBlk* align = search->gap_align.get();
  align->gap_open = parameters.gap_open;
  align->gap_extend = parameters.gap_extend;
  align->decline_align = parameters.decline_align;
  align->x_dropoff = x_dropoff;
  align->shift_penalty = parameters.shift_pen;
  align->scores = pair_scores_of(*search);
  align->out_of_frame = parameters.is_ooframe;
  align->discontinuous = parameters.discontinuous;
  align->translate1 = translates_query(search->program);
  align->translate2 = translates_subject(search->program);
  align->seed_run = 0;
  return align;
}

void set_sequences(const QuorlSearchBlk& search, const QUORL_HSP& hsp, const uint8_t* subject,
                   int32_t subject_length, GapAlignBlk* align) {
  // Out of frame the sides are swapped: the subject becomes the first sequence and the strand of
  // the translated query the second. Whoever reads the resulting extents must swap them back.
  if (align->out_of_frame) {
    align->query = subject;
    align->query_length = subject_length;
    align->query_frame = hsp.subject.frame;
    align->subject = search.query_dnap->strand(hsp.query.frame);
    align->subject_length = search.query_dnap->length;
    align->subject_frame = hsp.query.frame;
    return;
  }
  const QUORL_SequenceBlk& query = *search.contexts[static_cast<size_t>(hsp.context)].query;
  align->query = query.sequence;
  // The first strand of nucleotides is followed by the others.
  align->query_length = search.program == kLegacyQuorln ? query.source_length : query.length;
  align->query_frame = hsp.query.frame;
  align->subject = subject;
  align->subject_length = subject_length;
  align->subject_frame = hsp.subject.frame;
}

int32_t GetStartForGappedAlignment(const QUORL_HSP& hsp, const uint8_t* query,
                                   const uint8_t* subject, const PairScores& scores) {
  return QuorlGetStartForGappedAlignment(query, subject, scores, hsp.query.offset, hsp.query.length,
                                         hsp.subject.offset, hsp.subject.length);
}

bool CheckStartForGappedAlignment(const QUORL_HSP& hsp, const uint8_t* query,
                                  const uint8_t* subject, const PairScores& scores) {
  const auto side = [](const QUORL_Seg& segment) {
    return QuorlHSPSegment{segment.frame, segment.offset, segment.end, segment.gapped_start};
  };
  // Fields that are not copied stay zero through the braces.
  Quorl_HSP place{};
  place.query = side(hsp.query);
  place.subject = side(hsp.subject);
  return QUORL_CheckStartForGappedAlignment(&place, query, subject, scores);
}

// Keeps a start point that is already in the area, otherwise seeks one in what the area leaves of
// the HSP. On false the HSP is unchanged. The sequences and scores in align must have been set for
// this HSP.
bool move_start_into(const AlignedArea& area, const GapAlignBlk& align, QUORL_HSP* hsp) {
  if (area.contains({hsp->query.gapped_start, hsp->subject.gapped_start})) return true;
  const auto start = start_of_rest(area, area_of(*hsp), align.query, align.subject, align.scores);
  if (!start) return false;
  hsp->query.gapped_start = start->query;
  hsp->subject.gapped_start = start->subject;
  return true;
}

// Limits may coincide, so two HSPs of equal extent lie within each other, and the order in which
// callers go through them decides which one stays. Of the frames just the signs are compared.
bool lies_within(const QUORL_HSP& inner, const QUORL_HSP& outer) {
  const auto within = [](const QUORL_Seg& a, const QUORL_Seg& b) {
    return a.offset >= b.offset && a.end <= b.end && frame_sign(a.frame) == frame_sign(b.frame);
  };
  return within(inner.query, outer.query) && within(inner.subject, outer.subject);
}

namespace {

// By a place in the query, then by that in the subject. Absent HSPs come last.
int compare_places(const QUORL_HSP* a, const QUORL_HSP* b, int32_t QUORL_Seg::*place) {
  if (!a || !b) return Int4Compare(!a, !b);
  const int by_query = Int4Compare(a->query.*place, b->query.*place);
  return by_query ? by_query : Int4Compare(a->subject.*place, b->subject.*place);
}
int query_offset_compare_hsp(const QUORL_HSP* a, const QUORL_HSP* b) {
  return compare_places(a, b, &QUORL_Seg::offset);
}
int query_end_compare_hsp(const QUORL_HSP* a, const QUORL_HSP* b) {
  return compare_places(a, b, &QUORL_Seg::end);
}

// Of HSPs that are equal in this order the best one stays, of equally good ones the last.
void drop_duplicates(QUORL_HitList* hits, int (*order)(const QUORL_HSP*, const QUORL_HSP*)) {
  std::vector<QUORL_HSP*>& hsps = hits->hsp_array;
  heap_sort(hsps, order);
  // Sorting puts equal places side by side, so the first different place ends the inner loop.
  // Scores 50, 60, 60 at one place and frame: the first falls to the second, the second to the
  // third, and the third stays. Dropping empties the slot, hence the tests for null.
  for (size_t i = 0; i < hsps.size(); ++i) {
    for (size_t j = i + 1; j < hsps.size() && hsps[i]; ++j) {
      if (!hsps[j]) continue;
      if (order(hsps[i], hsps[j]) != 0) break;
      // Not a duplicate, but one may still follow at the same place.
      if (frame_sign(hsps[i]->query.frame) != frame_sign(hsps[j]->query.frame) ||
          hsps[i]->subject.frame != hsps[j]->subject.frame) {
        continue;
      }
      hits->drop(hsps[j]->score < hsps[i]->score ? hsps[j] : hsps[i]);
    }
  }
}

// HSPs that share a start are thinned out first, then those that share an end. Both passes leave
// the list in order of place, so it is sorted by score again before the empty slots are closed.
void CheckGappedAlignmentsForOverlap(QUORL_HitList* hits) {
  drop_duplicates(hits, query_offset_compare_hsp);
  drop_duplicates(hits, query_end_compare_hsp);
  sort_by_score(&hits->hsp_array);
  HspArrayPurge(&hits->hsp_array);
}

// ---- One subject

class SubjectScorer {
 public:
  // The kind of letters decides more than the extension routine: packed bases are judged by
  // e-value, proteins by score.
  enum Letters { kProtein, kPackedBases };

  // The hit list must exist, since it is dereferenced here.
  SubjectScorer(QuorlSearchBlk* search, const uint8_t* subject, int32_t subject_length,
                Letters letters)
      : search_(*search),
        parameters_(search->parameters),
        hits_(*search->hit_list),
        align_(*prepare_gap_align(search, search->parameters.gap_x_dropoff)),
        subject_(subject),
        subject_length_(subject_length),
        letters_(letters) {}

  // Whether an HSP of the frame is good enough, with or without gaps. The best one comes first.
  bool finds_good_hsp(int16_t frame) {
    // Entries are found by HSP address, so leftovers could be mistaken for results of new HSPs.
    align_.tried.clear();
    bool is_first = true;
    for (QUORL_HSP* hsp : hits_.hsp_array) {
      if (frame != 0 && hsp->subject.frame != frame) continue;
      // If the best one isn't good without gaps, the weaker ones can't be either, so this test is
      // made once.
      if (std::exchange(is_first, false) && is_good(hsp->score, *hsp)) {
        ++search_.counters.prelim_gap_no_contest;
        return true;
      }
      // Ends the search rather than skipping the HSP, which is right just because scores fall
      // along the list.
      if (hsp->score < parameters_.gap_trigger) return false;
      ++search_.counters.prelim_gap_attempts;
      if (is_hopeless(hsp)) continue;
      align_.tried.emplace_back(hsp, extend(hsp));
      if (is_good(align_.tried.back().second.score, *hsp)) {
        ++search_.counters.prelim_gap_passed;
        return true;
      }
    }
    return false;
  }

  // Gives the HSPs of the frame, which come first, their gaps and e-values.
  void QuorlGappedScoreInternal(int16_t frame) {
    // The HSPs of the frame must be sorted by falling score and without empty slots. Drops leave
    // empty slots behind, which the caller has to close. An HSP enters the index after it has its
    // gapped extent, so later ones are compared with finished alignments.
    HspsByPlace scored(hits_.hsp_array);
    for (size_t i = 0; i < hits_.hsp_array.size(); ++i) {
      QUORL_HSP*& hsp = hits_.hsp_array[i];
      if (frame != 0 && hsp->subject.frame != frame) break;
      const auto contains = [&](const QUORL_HSP& other) {
        // Compares the other's gapped score with this one's score before gaps.
        return other.score >= hsp->score && lies_within(*hsp, other);
      };
      if (scored.any_over(hsp->subject.offset, contains)) {
        hits_.drop(hsp);
        continue;
      }
      // Weak HSPs have to prove themselves with gaps; those at or above the cutoff skip both
      // tests.
      const bool is_weak = hsp->score < parameters_.cutoff_without_gaps;
      if (is_weak && is_hopeless(hsp)) {
        hits_.drop(hsp);
        continue;
      }
      ++search_.counters.real_gap_number;
      const GappedExtent extent = extent_of(hsp);
      if (is_weak && !is_good(extent.score, *hsp)) {
        hits_.drop(hsp);
        continue;
      }
      // Stops are the last letters, ends lie one behind: a stop of 59 gives the end 60.
      hsp->query.set_extent(extent.query_start, extent.query_stop + 1);
      hsp->subject.set_extent(extent.subject_start, extent.subject_stop + 1);
      hsp->score = extent.score;
      // Holds for strong HSPs too, whose gapped score has not been checked so far.
      if (letters_ == kProtein && hsp->score < parameters_.cutoff_s) {
        hits_.drop(hsp);
        continue;
      }
      hsp->evalue = evalue(hsp->score, *hsp);
      scored.add(i);
    }
    // The entries point to HSPs of this subject and must not outlive it.
    align_.tried.clear();
  }

 private:
  bool is_good(int32_t score, const QUORL_HSP& hsp) const {
    return letters_ == kPackedBases ? evalue(score, hsp) <= parameters_.cutoff_e
                                    : score >= parameters_.cutoff_s;
  }
  double evalue(int32_t score, const QUORL_HSP& hsp) const {
    const QUORL_ScoreBlk& block = *search_.score_block;
    // The statistics are those of the first context whatever the HSP's own is; the search space
    // can still depend on the HSP.
    const auto& karlin = letters_ == kPackedBases ? block.kbp : block.kbp_gap;
    return QuorlKarlinStoE_simple(score, &karlin[static_cast<size_t>(search_.first_context)],
                                  search_space_of(search_, hsp));
  }

  // What the preliminary test has found, or else a new extension.
  GappedExtent extent_of(QUORL_HSP* hsp) {
    const auto tried =
        std::ranges::find(align_.tried, hsp, &decltype(align_.tried)::value_type::first);
    return tried != align_.tried.end() ? tried->second : extend(hsp);
  }

  // Whether it is no good one with gaps either, as far as that shows without an extension.
  bool is_hopeless(QUORL_HSP* hsp) {
    if (letters_ != kPackedBases) return false;
    prepare(hsp);
    const int32_t limit = limit_of_nt_alignment(align_);
    return limit != GappedLimits::kUnknown && !is_good(limit, *hsp);
  }

  // Extends the HSP from its seed, with gaps, and notes where that was.
  GappedExtent extend(QUORL_HSP* hsp) {
    prepare(hsp);
    if (letters_ == kPackedBases) {
      PerformNtGappedAlignment(&align_);
    } else {
      PerformGappedAlignment(&align_);
    }
    if (!align_.out_of_frame) return align_;
    // Swaps the extents back, because out of frame the subject was aligned as the first sequence.
    return {align_.score, align_.subject_start, align_.subject_stop, align_.query_start,
            align_.query_stop};
  }
  // Can run twice for one HSP, for the limit and then for the extension. The second run has to
  // find the same seed. It also writes the seed into the HSP, where later stages can read it.
  void prepare(QUORL_HSP* hsp) {
    set_sequences(search_, *hsp, subject_, subject_length_, &align_);
    int32_t& query_seed = hsp->query.gapped_start;
    int32_t& subject_seed = hsp->subject.gapped_start;
    if (align_.out_of_frame) {
      // Here the subject is the first sequence. The hit may begin or end where the frame shifts.
      const int32_t pairs = start_in_frame(*hsp);
      // Three query bases go with one subject letter: offsets 20 and 60 with 5 pairs give the
      // seeds 25 and 75.
      align_.q_start = subject_seed = hsp->subject.offset + pairs;
      align_.s_start = query_seed = hsp->query.offset + 3 * pairs;
      return;
    }
    if (letters_ == kProtein) {
      query_seed = GetStartForGappedAlignment(*hsp, align_.query, subject_, align_.scores);
      // The hit has no gaps yet, so both seeds lie on its diagonal: offsets 10 and 40 with query
      // seed 25 give subject seed 55.
      subject_seed = query_seed + hsp->subject.offset - hsp->query.offset;
    } else if (std::min(query_seed, subject_seed) < 0) {
      // The seed of a short word can lie before a sequence. It stays the last base of a byte.
      query_seed += kBasesPerByte;
      subject_seed += kBasesPerByte;
    }
    align_.q_start = query_seed;
    align_.s_start = subject_seed;
    if (letters_ == kPackedBases) stay_on_strand(*hsp);
  }

  // Where the best pairs of the hit are, counted from its first one.
  int32_t start_in_frame(const QUORL_HSP& hsp) {
    // Takes every third letter of the strand, so that the hit's codons stand side by side like the
    // subject's letters. Both pointers begin at the hit, which is why the offsets are 0 and the
    // result counts from there.
    codons_.clear();
    for (int32_t i = 0; i < hsp.subject.length; ++i) {
      codons_.push_back(align_.subject[hsp.query.offset + 3 * i]);
    }
    return QuorlGetStartForGappedAlignment(codons_.data(), subject_ + hsp.subject.offset,
                                           align_.scores, 0, hsp.subject.length, 0,
                                           hsp.subject.length);
  }

  // The strands of the query stand behind each other, with a letter between them.
  void stay_on_strand(const QUORL_HSP& hsp) {
    // With offsets 0, 101 and 202, a hit at 150 gets the begin 101 and the end 201, which leaves
    // out the separating letter. So query_length holds an end position here, not a length. The
    // offsets need a closing entry behind the last strand, as *next is read.
    const auto next = std::ranges::upper_bound(search_.query_offsets, hsp.query.offset);
    align_.query_begin = *(next - 1);
    align_.query_length = *next - 1;
  }

  QuorlSearchBlk& search_;
  const QUORL_ParameterBlk& parameters_;
  QUORL_HitList& hits_;
  // Belongs to the search, so its tried list survives from one scorer to the next.
  GapAlignBlk& align_;
  const uint8_t* subject_;
  int32_t subject_length_;
  Letters letters_;
  std::vector<uint8_t> codons_;  // of a hit that may change its frame
};

bool has_hits(const QuorlSearchBlk& search) {
  return search.hit_list && !search.hit_list->hsp_array.empty();
}

// Empties a list that the preliminary test has not marked.
bool deserves_scoring(const QuorlSearchBlk& search) {
  if (!has_hits(search)) return false;
  if (!search.hit_list->further_process) QuorlHitListPurge(search.hit_list.get());
  return search.hit_list->further_process;
}

}  // namespace

bool QuorlPreliminaryGappedScore(QuorlSearchBlk* search, const uint8_t* subject,
                                 int32_t subject_length, int16_t frame) {
  // The list isn't sorted here and must come in order of falling score. Frame 0 stands for all
  // frames. A failure leaves the mark as it is, so one set for another frame remains.
  if (!has_hits(*search)) return false;
  SubjectScorer scorer(search, subject, subject_length, SubjectScorer::kProtein);
  if (!scorer.finds_good_hsp(frame)) return false;
  return search->hit_list->further_process = true;
}

bool QuorlNTPreliminaryGappedScore(QuorlSearchBlk* search, const uint8_t* packed_subject,
                                   int32_t subject_length) {
  if (!has_hits(*search)) return false;
  SubjectScorer scorer(search, packed_subject, subject_length, SubjectScorer::kPackedBases);
  if (!scorer.finds_good_hsp(0)) return false;
  return search->hit_list->further_process = true;
}

void QuorlGetGappedScore(QuorlSearchBlk* search, int32_t subject_length, const uint8_t* subject,
                         int16_t frame) {
  if (!deserves_scoring(*search)) return;
  QUORL_HitList* hits = search->hit_list.get();
  // Brings the HSPs of the frame to the front and sorts just these, because the scoring stops at
  // the first of another frame. The check for duplicates afterwards covers the whole list.
  const auto others = std::partition(
      hits->hsp_array.begin(), hits->hsp_array.end(),
      [frame](const QUORL_HSP* hsp) { return frame == 0 || hsp->subject.frame == frame; });
  heap_sort(std::span(hits->hsp_array.begin(), others), score_compare_hsps);
  SubjectScorer(search, subject, subject_length, SubjectScorer::kProtein)
      .QuorlGappedScoreInternal(frame);
  CheckGappedAlignmentsForOverlap(hits);
}

void QuorlNTGetGappedScore(QuorlSearchBlk* search, int32_t subject_length,
                           const uint8_t* packed_subject) {
  if (!deserves_scoring(*search)) return;
  QUORL_HitList* hits = search->hit_list.get();
  // Unlike the protein path, this one removes no HSPs for a shared start or end, and doesn't sort
  // again by the gapped scores.
  sort_by_score(&hits->hsp_array);
  SubjectScorer(search, packed_subject, subject_length, SubjectScorer::kPackedBases)
      .QuorlGappedScoreInternal(0);
  HspArrayPurge(&hits->hsp_array);
}

bool QuorlGetGappedScoreWithReaddb(QuorlSearchBlk* search, int32_t oid) {
  const uint8_t* subject = nullptr;
  const int32_t length = readdb_get_sequence(search->database.get(), oid, &subject);
  if (subject) QuorlGetGappedScore(search, length, subject, 0);
  // Tells whether the sequence could be read, not whether HSPs are left.
  return subject != nullptr;
}

// Earlier HSPs win whatever their scores, so the caller's order decides what stays; of two with
// equal extent the later one goes. Out of frame an HSP may lie in one of another context, though
// the signs of the frames must still agree.
void QUORLCheckHSPInclusion(QUORL_HitList* hits, bool out_of_frame) {
  std::vector<QUORL_HSP*>& hsps = hits->hsp_array;
  HspsByPlace kept(hsps);
  for (size_t i = 0; i < hsps.size(); ++i) {
    const auto contains = [&](const QUORL_HSP& other) {
      return (out_of_frame || other.context == hsps[i]->context) && lies_within(*hsps[i], other);
    };
    if (kept.any_over(hsps[i]->subject.offset, contains)) {
      hits->drop(hsps[i]);
    } else {
      kept.add(i);
    }
  }
  HspArrayPurge(&hits->hsp_array);
}

// Appends ranges with inclusive ends, counted on the forward strand. For a query of 100 letters,
// offset 10 and length 20 give 10 to 29 on the forward strand, and 70 to 89 when the frame is
// negative.
void QuorlHitRangeLoad(const QuorlSearchBlk& search, const QUORLResultHitlist& result,
                       std::vector<SSeqRange>* ranges) {
  for (const QUORLResultHsp& hsp : result.hsp_array) {
    const int32_t end = hsp.query_offset + hsp.query_length;
    const int32_t length = search.contexts[static_cast<size_t>(hsp.context)].query->source_length;
    if (hsp.query_frame < 0) {
      ranges->push_back({length - end, length - hsp.query_offset - 1});
    } else {
      ranges->push_back({hsp.query_offset, end - 1});
    }
  }
}

}  // namespace quorl
