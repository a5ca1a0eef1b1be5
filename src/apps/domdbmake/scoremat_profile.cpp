/*
 * Makes a profile out of a score matrix record, by one of two ways. Final scores are copied with
 * the scale and K that come with them; otherwise RPSUpdateStatistics computes scores from the
 * target frequencies, with the gap costs and matrix chosen before. make_profile checks sizes
 * first, picks the way, and then applies the same last checks to both results. Each refusal posts
 * a message and gives no profile.
 */
#include "apps/domdbmake/scoremat_profile.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "legacy_engine/profile_library/profile_statistics.h"
#include "legacy_engine/stats/matrix_scaling.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/entry.h"
#include "objects/residue_codes.h"
#include "objects/score_matrix.h"
#include "objects/sequence.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/scoremat_values.h"
#include "search_core/engine/numeric.h"
#include "search_core/stats/alphabet.h"
#include "seqaccess/residues/convert.h"

namespace quorl {

namespace {

void report(const char* problem) { post_error("domdbmake", SEV_ERROR, 0, 0, "%s", problem); }

// The letters of a protein; none for any other sequence.
std::vector<uint8_t> residues_of(Bioseq* query) {
  // Gap data is ruled out first because the cast below takes seq_data for a byte store. The
  // conversion changes the query itself, so a caller that stores the sequence later stores the
  // converted one.
  const bool has_letters =
      query->mol == MOL_AA && query->seq_data && query->seq_data_type != SEQCODE_GAP;
  if (!has_letters || !BioseqConvert(query, SEQCODE_ZORVSTDAA)) return {};
  const std::span<const uint8_t> residues = static_cast<ByteStore*>(query->seq_data)->bytes();
  return {residues.begin(), residues.end()};
}

// Marks the letters that the record's alphabet lacks.
void fill_missing_letters(SQuorlScoreMatrix* rows, int32_t letters) {
  for (size_t i = 0; i < rows->row_count(); ++i) {
    // With an alphabet of 26 letters, columns 26 and 27 of the 28 get the lowest score. With 28 or
    // more there is nothing to fill.
    std::fill((*rows)[i] + std::min(letters, kAminoAcidCodes), (*rows)[i] + kAminoAcidCodes,
              kScoreMin);
  }
}

bool take_scores(const Pssm& pssm, std::span<const double> scores, ScorematProfile* profile) {
  bool in_range = true;
  const ScorematList list = visit_scoremat_values(
      pssm, pssm.numRows, scores, [&](int32_t position, int32_t letter, double score) {
        // Written so that a NaN fails as well. The flag is gathered over all values, and a wrong
        // number of values is reported before it.
        in_range &= score >= kScoreMin && score <= kScoreMax;
        // The fraction is dropped: 3.7 is stored as 3. The column index relies on make_profile
        // having refused alphabets of more than 28 letters.
        profile->rows[position][letter] = static_cast<int32_t>(score);
      });
  const char* problem = list == ScorematList::kTooShort  ? "PSSM was truncated early"
                        : list == ScorematList::kTooLong ? "PSSM is too large for this sequence"
                        : !in_range                      ? "PSSM has scores that are out of range"
                                                         : nullptr;
  if (problem) report(problem);
  return !problem;
}

// Computes the scores from the target frequencies. 0, or a negative number that tells what is
// wrong.
int32_t RPSUpdateStatistics(const Pssm& pssm, std::span<const double> ratios,
                            ScorematProfile* profile) {
  const std::vector<uint8_t> query = residues_of(query_of(pssm));
  // A query that isn't a protein comes back empty and ends here too, since the profile has at
  // least one row.
  if (query.size() != profile->rows.row_count()) return -1;
  QUORL_ScoreBlk block(kZorvstdaa, 1);
  const int32_t status = set_up_profile_statistics(query, profile->matrix.c_str(),
                                                   profile->gap_open, profile->gap_extend, &block);
  if (status != 0) return status;

  _PSIInternalPssmData data(query.size());
  bool sound = true;
  const ScorematList list = visit_scoremat_values(
      pssm, pssm.numRows, ratios, [&](int32_t position, int32_t letter, double ratio) {
        sound &= is_frequency(ratio);
        // Larger alphabets are allowed on this way: values past the 28th letter are still checked,
        // but not kept.
        if (letter < kAminoAcidCodes) {
          data.freq_ratios[position][letter] = ratio;
        }
      });
  // A bad value is reported before a wrong count; -5 and -4 tell whether the record lists its
  // values by row.
  if (!sound) return pssm.byRow ? -5 : -4;
  if (list != ScorematList::kComplete) return -6;

  // The scaling works on what the conversion leaves in `data`, and is skipped when the conversion
  // fails.
  if (_PSIConvertFreqRatiosToPSSM(&data, query.data(), block) != 0 ||
      !profscanScaling(&data, query.data(), profile->scale, true, &block)) {
    return -7;
  }
  profile->rows = std::move(data.scaled_pssm);
  // Read after the scaling, which is given the block to change.
  profile->K = block.kbp_gap_psi[0].K;
  return 0;
}

}  // namespace

Bioseq* query_of(const Pssm& pssm) {
  return pssm.query && pssm.query->choice == ENTRY_SEQ ? record_of<Bioseq>(pssm.query) : nullptr;
}

std::optional<ScorematProfile> make_profile(const PssmWithParameters& record,
                                            const PssmNumbers& numbers,
                                            const ScorematDefaults& defaults) {
  const Pssm& pssm = *record.pssm;
  // The caller must have made sure that the record has a matrix and that query_of finds its
  // sequence.
  const int32_t query_length = query_of(pssm)->length;
  if (pssm.numColumns != query_length || query_length < 1) {
    post_error("domdbmake", SEV_ERROR, 0, 0,
               "Number of PSSM rows does not match size of sequence (%d vs %d)", pssm.numColumns,
               query_length);
    return std::nullopt;
  }
  if (pssm.numRows < 1) {
    report("Invalid alphabet size");
    return std::nullopt;
  }

  const DomdbmakeParameters* given = record.params ? record.params->rpsdbparams : nullptr;
  // A gap cost of 0 in the record counts as not given and takes the default. The default scale is
  // rounded, so 99.6 becomes 100.
  ScorematProfile profile{
      .matrix = given && given->matrixName ? given->matrixName : defaults.matrix,
      .gap_open = given && given->gapOpen ? given->gapOpen : defaults.gap_open,
      .gap_extend = given && given->gapExtend ? given->gapExtend : defaults.gap_extend,
      .scale = QUORL_Nint(defaults.scale),
      .K = 0,
      .rows = SQuorlScoreMatrix(static_cast<size_t>(query_length), kAminoAcidCodes)};
  // Final scores win: frequencies in the same record are then not looked at.
  if (pssm.finalData) {
    if (pssm.numRows > kAminoAcidCodes) {
      report("Alphabet is too large");
      return std::nullopt;
    }
    if (!take_scores(pssm, numbers.scores, &profile)) return std::nullopt;
    profile.scale = pssm.finalData->scalingFactor;
    profile.K = pssm.finalData->kappa;
  } else {
    if (!pssm.intermediateData || numbers.freqRatios.empty()) {
      report("No residue frequency data available");
      return std::nullopt;
    }
    // Tested after rounding, so a scale of 0.4 has become 0 and is refused before it is used.
    if (profile.scale < 1) {
      report("The scaling factor must be positive, and leave room for scores");
      return std::nullopt;
    }
    if (const int32_t status = RPSUpdateStatistics(pssm, numbers.freqRatios, &profile)) {
      post_error("domdbmake", SEV_ERROR, 0, 0, "PSSM creation failed with error %d", status);
      return std::nullopt;
    }
  }
  // Done for both ways, so computed scores are also overwritten in columns that the record's
  // alphabet lacks.
  fill_missing_letters(&profile.rows, pssm.numRows);
  // Negated so that a K that is NaN is refused too.
  if (profile.scale < 1 || !(profile.K > 0)) {
    report("The scaling factor and the Karlin parameter K of a PSSM must be positive");
    return std::nullopt;
  }
  return profile;
}

}  // namespace quorl
