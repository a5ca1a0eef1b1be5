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
  std::ranges::transform(letters, residues.begin(), [](char letter) {
    const uint8_t residue = AMINOACID_TO_ZORVSTDAA[uint8_t(letter)];
    return residue == kResidueU ? kResidueX : residue;
  });
  const Owned<SeqLoc, SeqLocSetFree> masks(
      QuorlSeqLocFilter(whole.get(), search.parameters.filter_string.c_str()));
  QuorlMaskTheResidues(residues, kResidueX, masks.get(), 0, false);
  const QUORL_SequenceBlk& searched = *search.contexts.front().query;
  std::copy_n(searched.sequence, searched.length, residues.begin() + SeqLocStart(query));
  return residues;
}

// Scores from the frequencies of the profile; empty when they can't be had.
SQuorlScoreMatrix computed_scores(QuorlSearchBlk* search, const SeqLoc* query,
                                  const ScoreTable<double>& frequencies) {
  const std::vector<uint8_t> residues = whole_query(*search, query);
  const bool is_whole = frequencies.row_count() == residues.size();
  const uint8_t* letters = is_whole ? residues.data() : search->contexts.front().query->sequence;
  _PSIInternalPssmData matrix(frequencies.row_count());
  matrix.freq_ratios = frequencies;
  const double scale = search->parameters.scaling_factor;
  const int32_t status = _PSICreateAndScalePssmFromFrequencyRatios(
      &matrix, letters, search->score_block.get(), scale == 1 ? kPSSM_NoProfscanScaling : scale);
  return status == 0 ? std::move(matrix.pssm) : SQuorlScoreMatrix();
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
  const size_t rows = std::max(profile.pos_matrix.row_count(), profile.position_freqs.row_count());
  const auto length = static_cast<size_t>(SeqLocLen(query));
  const auto start = static_cast<size_t>(SeqLocStart(query));
  if (rows != length && rows < start + length) {
    return complain(SEV_WARNING,
                    "Ignoring PSSM because it seems not to correspond to query sequence (query "
                    "length  = " +
                        std::to_string(length) +
                        ", PSSM's number of rows = " + std::to_string(rows) + ")");
  }
  SQuorlScoreMatrix scores = profile.pos_matrix;
  if (scores.empty()) scores = computed_scores(search, query, profile.position_freqs);
  if (scores.empty()) {
    return complain(SEV_ERROR,
                    "Q2SPssmSetupSearch: Could not create or obtain PSSM! Please verify "
                    "QUORL_Matrix parameter");
  }
  if (rows != length) scores = rows_from(scores, start, length);
  QUORL_ScoreBlk& block = *search->score_block;
  block.pssm.emplace().pssm = std::move(scores);
  if (profile.karlin_k != 0) {
    Quorl_KarlinBlk& gapped = block.kbp_gap_psi.front();
    gapped.K = profile.karlin_k;
    gapped.logK = std::log(gapped.K);
  }
  return true;
}

FittedProfile::FittedProfile(QuorlSearchBlk* search, std::span<const uint8_t> subject)
    : search_(*search), karlin_(search->score_block->kbp_gap.front()) {
  const double scale = search->parameters.scaling_factor;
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
  constexpr double kFittedK = 1.2;  // times the K of the profile
  Quorl_KarlinBlk& karlin = block.kbp_gap.front();
  karlin.K *= kFittedK;
  karlin.logK = std::log(karlin.K);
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
  std::vector<SeqAlign*> alignments;
  for (const SeqLoc* subject : subjects) {
    const OwnedOptions own(QUORLOptionCopy(options));  // the search notes the subject's size there
    alignments.push_back(QuorlTwoSequencesByLoc(query, subject, "quorlp", own.get(), nullptr,
                                                nullptr, {}, &profile));
  }
  return alignments;
}

}  // namespace quorl
