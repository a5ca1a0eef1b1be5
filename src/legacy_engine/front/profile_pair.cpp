/*
 * Lets a protein query score by a profile when it is compared with single sequences.
 * Q2SPssmSetupSearch checks the profile against the query's location, makes scores from
 * frequencies if there is no matrix, and puts the location's rows into the search's score block.
 * FittedProfile works on that same block: it swaps in scores fitted to one subject and puts the
 * old ones back when it is destroyed. Q2SPssmMultipleQueries sets a query up once and runs it
 * against each subject in turn.
 */
#include "legacy_engine/front/profile_pair.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/mask_locations.h"
#include "legacy_engine/front/query_filter.h"
#include "legacy_engine/front/two_sequences.h"
#include "legacy_engine/stats/score_block.h"
#include "runtime/errors/error_post.h"
#include "search_core/engine/options.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/pssm/pssm_scaling.h"
#include "search_core/stats/profile_rescale.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

// The false result lets callers report and fail in one statement. The text goes through "%s", so a
// percent sign in it isn't read as a format.
bool complain(int severity, const std::string& text) {
  post_error("", severity, 0, 0, "%s", text.c_str());
  return false;
}

// The whole sequence of a location as the search would have it: filtered, with the location's own
// letters as they are searched.
std::vector<uint8_t> whole_query(const QuorlSearchBlk& search, const SeqLoc* query) {
  const Owned<SeqLoc, SeqLocFree> whole(whole_location(SeqLocId(query)));
  const std::string letters =
      streamed_letters(whole.get(), STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL);
  std::vector<uint8_t> residues(letters.size());
  for (size_t i = 0; i < letters.size(); ++i) {
    residues[i] = AMINOACID_TO_ZORVSTDAA[uint8_t(letters[i])];
    if (residues[i] != kResidueU) continue;
    residues[i] = kResidueX;
    complain(SEV_WARNING,
             "Selenocysteine (U) at position " + std::to_string(i + 1) + " replaced by X");
  }
  const Owned<SeqLoc, SeqLocSetFree> masks(
      QuorlSeqLocFilter(whole.get(), search.parameters.filter_string.c_str()));
  QuorlMaskTheResidues(residues, kResidueX, masks.get(), 0, false);
  const QUORL_SequenceBlk& searched = *search.contexts.front().query;
  // Copied last, so that within the location the search's own letters replace those filtered as
  // part of the whole. For 50-149 in 300 letters, only those 100 come from the search.
  std::copy_n(searched.sequence, searched.length, residues.begin() + SeqLocStart(query));
  return residues;
}

// Scores from the frequencies of these letters, as fine as those of the search. Empty when they
// can't be had.
SQuorlScoreMatrix Q2SCalculateScaledPSSM(QuorlSearchBlk* search, const uint8_t* letters,
                                         const ScoreTable<double>& frequencies) {
  _PSIInternalPssmData matrix(frequencies.row_count());
  matrix.freq_ratios = frequencies;
  const double scale = search->parameters.scaling_factor;
  const int32_t status = _PSICreateAndScalePssmFromFrequencyRatios(
      &matrix, letters, search->score_block.get(), scale == 1 ? kPSSM_NoProfscanScaling : scale);
  return status == 0 ? std::move(matrix.pssm) : SQuorlScoreMatrix();
}

// The same from the frequencies of the query or of its whole sequence.
SQuorlScoreMatrix Q2SCalculatePSSM(QuorlSearchBlk* search, const SeqLoc* query,
                                   const ScoreTable<double>& frequencies) {
  const QUORL_SequenceBlk& searched = *search->contexts.front().query;
  // The number of rows tells what the frequencies belong to. For a location of 100 letters in a
  // protein of 300, 100 rows go with the searched letters and 300 with the whole sequence; any
  // other number gives no scores.
  if (frequencies.row_count() == size_t(searched.length)) {
    return Q2SCalculateScaledPSSM(search, searched.sequence, frequencies);
  }
  const std::vector<uint8_t> residues = whole_query(*search, query);
  if (frequencies.row_count() != residues.size()) return {};
  return Q2SCalculateScaledPSSM(search, residues.data(), frequencies);
}

template <class T>
ScoreTable<T> rows_from(const ScoreTable<T>& table, size_t first, size_t count) {
  ScoreTable<T> rows(count, table.column_count());
  for (size_t i = 0; i < count; ++i) std::copy_n(table[first + i], table.kStride, rows[i]);
  return rows;
}

}  // namespace

bool Q2SPssmSetupSearch(QuorlSearchBlk* search, const SeqLoc* query, const QUORL_Matrix& profile) {
  if (search->program != kLegacyQuorlp) {
    return complain(SEV_ERROR, "Q2SPssmSetupSearch: only quorlp is supported");
  }
  const size_t rows = profile.pos_matrix.empty() ? profile.position_freqs.row_count()
                                                 : profile.pos_matrix.row_count();
  const auto length = static_cast<size_t>(SeqLocLen(query));
  const auto start = static_cast<size_t>(SeqLocStart(query));
  // As many rows as letters are taken to be the location's own. Otherwise row 0 belongs to the
  // first letter of the whole sequence, and the rows must reach the location's end. For 50-149,
  // 100 rows are used as they are, 300 are trimmed, and 120 are refused, being fewer than 150.
  if (rows != length && rows < start + length) {
    return complain(SEV_WARNING,
                    "Ignoring PSSM because it seems not to correspond to query sequence (query "
                    "length  = " +
                        std::to_string(length) +
                        ", PSSM's number of rows = " + std::to_string(rows) + ")");
  }
  // A start and a length pick out the right rows only when the letters lie in one unbroken run.
  if (rows != length && query->choice != SEQLOC_INT) {
    return complain(SEV_ERROR, "Q2SVerifyPSSM: SeqLocPtr is not a SEQLOC_INT, cannot trim matrix");
  }
  QUORL_ScoreBlk& block = *search->score_block;
  double karlin_k = profile.karlin_k;
  SQuorlScoreMatrix scores = profile.pos_matrix;
  if (scores.empty()) {
    scores = Q2SCalculatePSSM(search, query, profile.position_freqs);
    // Fitting finer scores gives their K, too.
    const bool is_scaled = search->parameters.scaling_factor != 1;
    if (karlin_k == 0 && is_scaled) karlin_k = block.kbp_gap_psi.front().K;
  }
  if (scores.empty()) {
    return complain(SEV_ERROR,
                    "Q2SPssmSetupSearch: Could not create or obtain PSSM! Please verify "
                    "QUORL_Matrix parameter");
  }
  const auto of_query = [&](const auto& table) {
    return rows == length ? table : rows_from(table, start, length);
  };
  SPsiQuorlScoreMatrix& matrix = block.pssm.emplace();
  matrix.pssm = of_query(scores);
  // Frequencies with another number of rows than the scores can't be trimmed alike and are left
  // out.
  if (profile.position_freqs.row_count() == rows) {
    matrix.freq_ratios = of_query(profile.position_freqs);
  }
  // FittedProfile reads this K and takes 0 as unknown. The gapped statistics below also change
  // only for a known K, as the logarithm of 0 is minus infinity.
  matrix.kbp.K = karlin_k;
  if (karlin_k != 0) {
    Quorl_KarlinBlk& gapped = block.kbp_gap_psi.front();
    gapped.K = karlin_k;
    gapped.logK = std::log(karlin_k);
  }
  return true;
}

FittedProfile::FittedProfile(QuorlSearchBlk* search, std::span<const uint8_t> subject)
    : search_(*search), karlin_(search->score_block->kbp_gap.front()) {
  const double scale = search->parameters.scaling_factor;
  // Leaves scores_ empty, which tells the destructor that there is nothing to undo; a failed fit
  // does the same.
  if (!search->position_based || scale == 1) return;
  QUORL_ScoreBlk& block = *search->score_block;
  SQuorlScoreMatrix& scores = block.pssm->pssm;
  auto fitted = RPSRescalePssm(scale, static_cast<int32_t>(subject.size()), subject.data(),
                               static_cast<int32_t>(scores.row_count()), scores, block);
  if (!fitted) {
    is_possible_ = complain(SEV_ERROR,
                            "RPS2SeqProfscanStatCorrections: Could not calculate ungapped lambda "
                            "for PSSM");
    return;
  }
  scores_ = std::exchange(scores, std::move(*fitted));
  constexpr double kFittedK = 1.2;  // times the K that is known of the profile
  Quorl_KarlinBlk& karlin = block.kbp_gap.front();
  if (const double known = block.pssm->kbp.K; known != 0) {
    karlin.K = kFittedK * known;
    karlin.logK = std::log(karlin.K);
  }
  // Finer scores are `scale` times as large, so Lambda shrinks to keep Lambda times score the
  // same: at a scale of 32, 0.267 becomes about 0.00834, and a score of 3200 counts as 100 did
  // before. A second FittedProfile alive on the same search would divide once more.
  karlin.Lambda /= scale;
}

FittedProfile::~FittedProfile() {
  if (scores_.empty()) return;
  search_.score_block->pssm->pssm = std::move(scores_);
  search_.score_block->kbp_gap.front() = karlin_;
}

std::vector<SeqAlign*> Q2SPssmMultipleQueries(const SeqLoc* query, const QUORL_Matrix& profile,
                                              std::span<const SeqLoc* const> subjects,
                                              const QUORL_OptionsBlk& options) {
  std::vector<SeqAlign*> alignments(subjects.size());
  const OwnedOptions own(QUORLOptionCopy(options));  // the set-up fills in what they leave to it
  const auto search = QUORLSetUpSearchByLoc(query, "quorlp", 0, nullptr, own.get());
  if (search->query_invalid) return alignments;
  // A profile that is refused doesn't end the search, which goes on with ordinary scores. All
  // subjects get null only when the profile was accepted but use_position_scores fails.
  if (Q2SPssmSetupSearch(search.get(), query, profile) &&
      !use_position_scores(search.get(), *own)) {
    return alignments;
  }
  const int32_t query_length = SeqLocLen(query);
  const int64_t db_length =
      options.db_length_override > 0 ? options.db_length_override : query_length;
  for (size_t i = 0; i < subjects.size(); ++i) {
    // Asks the caller's options, since the set-up may have filled in the copy. Without an override
    // each subject gets a search space from its own length, and the query's length stands in for a
    // database length that isn't given.
    if (options.search_space_override <= 0) {
      search->search_space = QUORLCalculateSearchSpace(
          own.get(), std::max(options.db_count_override, 1), db_length, SeqLocLen(subjects[i]));
    }
    alignments[i] = QuorlSequencesOnTheFlyByLoc(search.get(), subjects[i], *own);
  }
  return alignments;
}

}  // namespace quorl
