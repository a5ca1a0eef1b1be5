/*
 * Carries the HSPs of one piece of a long subject into the hit list of the whole. Positions are
 * moved to subject coordinates first, since reaping and merging both compare them with the start
 * of the piece. Where two pieces overlap, an alignment may be found twice or cut in two; there an
 * HSP replaces, absorbs or continues another, and the rest just change lists. The pointers move,
 * so an HSP is in one list at a time.
 */
#include "legacy_engine/scan/pieces.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/hsp/hsp.h"

namespace quorl {

void AdjustOffsetsInQUORLHitList(QUORL_HitList* hits, int32_t piece_offset) {
  for (QUORL_HSP* hsp : hits->hsp_array) {
    hsp->subject.offset += piece_offset;
    hsp->subject.end += piece_offset;
    hsp->subject.gapped_start += piece_offset;
    if (hsp->gap_info) hsp->gap_info->start2 += piece_offset;
  }
}

void QuorlReapPartialHitlistByEvalue(QuorlSearchBlk* search, int32_t piece_offset) {
  constexpr double kSupport = 10;  // by which other HSPs may yet improve the e-value
  QUORL_HitList& hits = *search->hit_list;
  for (QUORL_HSP*& hsp : hits.hsp_array) {
    // May be the second half of an alignment that the piece before has cut, so its own e-value
    // says too little. For the piece at 4,999,900 this spares starts up to 5,000,000.
    if (hsp->subject.offset <= piece_offset + kPieceOverlap) continue;
    set_single_evalue(*search, hsp);
    if (hsp->evalue > kSupport * search->parameters.cutoff_e) hits.drop(hsp);
  }
  HspArrayPurge(&hits.hsp_array);
}

// ---- HSPs that two pieces have in common

namespace {

int32_t diagonal(int32_t query_position, int32_t subject_position) {
  return query_position - subject_position;
}

// Position alone isn't enough: a longer HSP with a lower score doesn't replace a better one inside
// it.
bool QUORLHspContained(const QUORL_HSP& a, const QUORL_HSP& b) {
  return b.score >= a.score && lies_within(a, b);
}

// Pairs of letters without gaps between them.
struct PairRun {
  size_t index;  // in the script
  int32_t query, subject, length;

  int32_t subject_end() const { return subject + length; }
};

std::vector<PairRun> pair_runs(const GapXEditBlock& block) {
  std::vector<PairRun> runs;
  int32_t query = block.start1;
  int32_t subject = block.start2;
  // Pairs advance both positions, a gap only one of them. From query 10 and subject 20, 5 pairs, 2
  // letters of the second only and 4 pairs give runs at 10/20 and 15/27.
  for (size_t i = 0; i < block.script.size(); ++i) {
    const auto [kind, count] = block.script[i];
    if (kind == kPairs) runs.push_back({i, query, subject, count});
    if (kind != kSecondOnly) query += count;
    if (kind != kFirstOnly) subject += count;
  }
  return runs;
}

// Lets the first alignment go on as the second one from where they first meet. False when they
// don't.
bool splice(GapXEditBlock* first, const GapXEditBlock& second) {
  const std::vector<PairRun> first_runs = pair_runs(*first);
  const std::vector<PairRun> second_runs = pair_runs(second);
  for (const PairRun& a : first_runs) {
    if (a.subject_end() < second.start2) continue;
    for (const PairRun& b : second_runs) {
      // Runs follow the subject, so no later one can meet this one either. Starting exactly at its
      // end still counts as meeting.
      if (b.subject > a.subject_end()) break;
      if (b.subject_end() <= a.subject ||
          diagonal(a.query, a.subject) != diagonal(b.query, b.subject)) {
        continue;
      }
      // The first script ends with this run, stretched to the end of the other, and the rest comes
      // from the second. Runs over subject 20 to 50 and 40 to 65 become one of 45 pairs.
      first->script.resize(a.index + 1);
      first->script.back().count = b.subject_end() - a.subject;
      first->script.insert(first->script.end(),
                           second.script.begin() + static_cast<ptrdiff_t>(b.index) + 1,
                           second.script.end());
      return true;
    }
  }
  return false;
}

// Joins two HSPs of one diagonal. What they have in common counts once.
void add_score(const QuorlSearchBlk& search, const QUORL_HSP& second, QUORL_HSP* first) {
  first->score += second.score;
  first->num_ident += second.num_ident;
  // Needs the old end of the first HSP, so its extent may only be set afterwards. The caller's
  // tests keep this from being negative or longer than the second.
  const int32_t shared = first->query.end - second.query.offset;
  if (search.program == kLegacyQuorln) {  // to be scored once more with its ambiguities
    first->score -= shared * search.score_block->match_reward;
    return;
  }
  const PairScores scores = pair_scores_of(search);
  const uint8_t* query = search.contexts[static_cast<size_t>(first->context)].query->sequence;
  // HSPs have subject coordinates by now, but the sequence pointer stands at the start of the
  // piece in hand, in which the second was found.
  const uint8_t* subject =
      search.subject.sequence + (second.subject.offset - search.subject.offset);
  for (int32_t i = 0; i < shared; ++i) {
    const int32_t position = second.query.offset + i;
    first->score -= scores(query, position, subject[i]);
    first->num_ident -= query[position] == subject[i];
  }
}

// Lets the first HSP, which the end of its piece has cut, go on as the second one. False when the
// second doesn't continue it.
bool QUORLMergeHsps(const QuorlSearchBlk& search, QUORL_HSP* first, const QUORL_HSP& second) {
  const auto goes_on = [](const QUORL_Seg& a, const QUORL_Seg& b) {
    return a.offset <= b.offset && a.end <= b.end;
  };
  if (!goes_on(first->query, second.query) || !goes_on(first->subject, second.subject)) {
    return false;
  }
  if (first->gap_info && second.gap_info) {
    if (!splice(first->gap_info.get(), *second.gap_info)) return false;
  } else {
    // Others with gaps are aligned once more on the whole subject.
    const bool has_gaps = search.parameters.gapped && !search.parameters.greedy_params;
    // Without scripts both can only form one straight run, so they must touch or overlap on the
    // same diagonal.
    if (has_gaps || first->query.end < second.query.offset ||
        diagonal(first->query.end, first->subject.end) !=
            diagonal(second.query.offset, second.subject.offset)) {
      return false;
    }
    add_score(search, second, first);
  }
  first->query.set_extent(first->query.offset, second.query.end);
  first->subject.set_extent(first->subject.offset, second.subject.end);
  if (first->gap_info) {
    first->gap_info->length1 = first->query.length;
    first->gap_info->length2 = first->subject.length;
  }
  return true;
}

// Looks through the HSPs where both pieces overlap.
void merge_overlap(const QuorlSearchBlk& search, QUORL_HitList* collected, QUORL_HitList* found,
                   int32_t piece_offset) {
  constexpr int32_t kDiagonalsApart = 9;  // what gaps in the overlap may make
  struct Candidate {
    int32_t diagonal;
    QUORL_HSP** hsp;
  };
  // Points into the found array, so that entries can be emptied or exchanged in place. The array
  // must keep its size until the purge below.
  std::vector<Candidate> candidates;
  for (QUORL_HSP*& hsp : found->hsp_array) {
    if (hsp->subject.offset >= piece_offset + kPieceOverlap) continue;
    candidates.push_back({diagonal(hsp->query.offset, hsp->subject.offset), &hsp});
  }
  std::ranges::stable_sort(candidates, {}, &Candidate::diagonal);

  for (QUORL_HSP*& old : collected->hsp_array) {
    if (old->subject.end <= piece_offset) continue;
    // Gaps shift the diagonal along an HSP, so the old end is compared with new starts. Query 300
    // and subject 1000 give -700, and starts from -709 to -691 are tried.
    const int32_t end_diagonal = diagonal(old->query.end, old->subject.end);
    auto candidate = std::ranges::lower_bound(candidates, end_diagonal - kDiagonalsApart, {},
                                              &Candidate::diagonal);
    for (; candidate != candidates.end() && candidate->diagonal <= end_diagonal + kDiagonalsApart;
         ++candidate) {
      QUORL_HSP*& hsp = *candidate->hsp;
      // The collected list also has HSPs of earlier frames, whose positions mean other letters.
      // Empty entries went to an earlier HSP.
      if (!hsp || hsp->query.frame != old->query.frame ||
          hsp->subject.frame != old->subject.frame) {
        continue;
      }
      // The new HSP takes over the place in the collected list. The loop stops because its range
      // of diagonals belonged to the one dropped.
      if (QUORLHspContained(*old, *hsp)) {
        collected->drop(old);
        std::swap(old, hsp);
        break;
      }
      if (QUORLHspContained(*hsp, *old) || QUORLMergeHsps(search, old, *hsp)) found->drop(hsp);
    }
  }
  HspArrayPurge(&found->hsp_array);
}

}  // namespace

void QUORLMergeHitLists(const QuorlSearchBlk& search, QUORL_HitList* collected,
                        QUORL_HitList* found, int32_t piece_offset) {
  // A piece at offset 0 is the first of its frame and overlaps none before it.
  if (piece_offset > 0) merge_overlap(search, collected, found, piece_offset);
  std::vector<QUORL_HSP*>& hsps = collected->hsp_array;
  hsps.insert(hsps.end(), found->hsp_array.begin(), found->hsp_array.end());
  found->hsp_array.clear();

  const int32_t limit = search.parameters.hsp_num_max;
  // Greedy searches limit the HSPs of each query in the end.
  if (limit <= 0 || search.parameters.greedy_params || collected->hspcnt() <= limit) return;
  std::ranges::stable_sort(
      hsps, [](const QUORL_HSP* a, const QUORL_HSP* b) { return score_compare_hsps(a, b) < 0; });
  for (auto hsp = hsps.begin() + limit; hsp != hsps.end(); ++hsp) collected->drop(*hsp);
  HspArrayPurge(&collected->hsp_array);
}

}  // namespace quorl
