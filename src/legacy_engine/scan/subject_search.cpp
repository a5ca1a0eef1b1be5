/*
 * Runs the whole search of one subject and leaves its HSPs in the search's hit list. An optional
 * first pass stops at the first frame with a hit and only then starts the final one. That one goes
 * through all frames and their pieces: words are found and extended, sorted by score and, where
 * the program calls for it, scored with gaps. Results of separate pieces or frames gather in a
 * second list, which changes places with the hit list at the end.
 */
#include "legacy_engine/scan/subject_search.h"

#include <algorithm>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/greedy/word_finder.h"
#include "legacy_engine/scan/pieces.h"
#include "legacy_engine/scan/subject_frames.h"
#include "legacy_engine/stats/cutoffs.h"
#include "legacy_engine/words/word_finders.h"

namespace quorl {

namespace {

// Finds the HSPs without gaps of the piece in hand.
int32_t QuorlExtendWordSearch(QuorlSearchBlk* search, bool two_hits) {
  return two_hits ? QuorlWordFinder_mh(search) : QuorlWordFinder(search);
}

class SubjectSearch {
 public:
  SubjectSearch(QuorlSearchBlk* search, int32_t length, const uint8_t* residues)
      : search_(*search), frames_(search, length, residues) {
    // Both lists are created once, then emptied and used again for each subject.
    for (auto* list : {&search_.hit_list, &search_.collected_hits}) {
      if (!*list) *list = std::make_unique<QUORL_HitList>(&search_.hsp_pool);
      QuorlHitListPurge(list->get());
    }
  }

  // The first pass only looks for a reason to search the subject at all.
  void QUORLPerform2PassSearch() {
    search_.first_pass_running = true;
    search_.current_finder = search_.first_pass_finder.get();
    const bool found = frames_.any([this] {
      // Set for each frame, as the first pass keeps nothing from one to the next.
      search_.reset_hit_list = true;
      return QuorlExtendWordSearch(&search_, true) > 0;
    });
    if (found) QUORLPerformFinalSearch();
  }

  void QUORLPerformFinalSearch() {
    search_.first_pass_running = false;
    search_.current_finder = search_.second_pass_finder.get();
    search_.reset_hit_list = true;
    frames_.any([this] {
      search_frame();
      search_.reset_hit_list = false;
      // Never true, so that no frame is left out.
      return false;
    });
    // Callers look in hit_list, while the HSPs were gathered in the other.
    if (collects_) std::swap(search_.hit_list, search_.collected_hits);
  }

 private:
  void search_frame() {
    QUORL_SequenceBlk& subject = search_.subject;
    if (!search_.parameters.gapped && search_.program != kLegacyQuorln) {
      // Must come before the pieces, which shorten subject.length; here it is still that of the
      // whole frame.
      CalculateSecondCutoffScore(&search_, subject.length);
    }
    ++search_.counters.second_pass_sequences;
    // True from 5,000,000 letters on: the second piece then starts at 4,999,900 and has at least
    // the 100 letters of overlap.
    const bool has_pieces = frames_.piece_count() > 1;
    // Pieces and the frames of gapped searches are scored one by one, so what they find is kept
    // apart. Of frames that differ by a letter only the longer ones may have pieces.
    collects_ |=
        has_pieces || (search_.program != kLegacyTquorlx && translates_subject(search_.program));
    frames_.each_piece([&] {
      search_piece(subject.frame);
      if (has_pieces) {
        AdjustOffsetsInQUORLHitList(search_.hit_list.get(), subject.offset);
        QuorlReapPartialHitlistByEvalue(&search_, subject.offset);
      }
      if (collects_) {
        // Has to run while the piece is in hand, since joining two HSPs may read its letters
        // again. It leaves the hit list empty for the next piece or frame.
        QUORLMergeHitLists(search_, search_.collected_hits.get(), search_.hit_list.get(),
                           subject.offset);
      }
    });
  }

  void search_piece(int16_t frame) {
    if (search_.parameters.greedy_params) {
      QgreedyWordFinder(&search_);
    } else {
      QuorlExtendWordSearch(&search_, search_.parameters.multiple_hits);
    }
    QUORL_HitList& hits = *search_.hit_list;
    if (hits.hsp_array.empty()) return;
    if (!hits.do_not_reallocate) {
      const bool has_many_queries = search_.parameters.greedy_params != nullptr;
      has_many_queries ? sort_each_query(&hits.hsp_array, score_compare_hsps)
                       : sort_by_score(&hits.hsp_array);
    }
    const QUORL_SequenceBlk& piece = search_.subject;
    // Translated and protein searches get a preliminary round before the gapped scores proper.
    // Nucleotide searches do so only without sum statistics and greedy extension; otherwise the
    // scores of the word finder stand.
    if (search_.parameters.gapped && search_.program != kLegacyQuorln) {
      QuorlPreliminaryGappedScore(&search_, piece.sequence, piece.length, frame);
      QuorlGetGappedScore(&search_, piece.length, piece.sequence, frame);
    } else if (search_.program == kLegacyQuorln && !search_.parameters.sum_statistics &&
               !search_.parameters.greedy_params) {
      QuorlNTPreliminaryGappedScore(&search_, piece.sequence, piece.length);
      QuorlNTGetGappedScore(&search_, piece.length, piece.sequence);
    }
  }

  QuorlSearchBlk& search_;
  SubjectFrames frames_;
  bool collects_ = false;  // what is found goes to the search's collected_hits
};

}  // namespace

void QUORLPerformSearch(QuorlSearchBlk* search, int32_t length, const uint8_t* residues) {
  // Built before the length is tested, so that an empty subject also leaves empty lists instead of
  // the HSPs of the one before.
  SubjectSearch subject(search, length, residues);
  if (length <= 0) return;
  if (search->parameters.two_pass) {
    subject.QUORLPerform2PassSearch();
  } else {
    subject.QUORLPerformFinalSearch();
  }
}

bool QUORLPerformSearchWithReadDb(QuorlSearchBlk* search, int32_t oid) {
  const uint8_t* residues = nullptr;
  const int32_t length = readdb_get_sequence(search->database.get(), oid, &residues);
  // Counts at least one letter: with an adjustment of 50, a length of 300 adds 250 and one of 30
  // adds 1.
  search->counters.searched_length += std::max(length - search->length_adjustment, 1);
  // take_subject() later copies this number into the result.
  search->subject_oid = oid;
  QUORLPerformSearch(search, length, residues);
  return residues != nullptr;
}

}  // namespace quorl
