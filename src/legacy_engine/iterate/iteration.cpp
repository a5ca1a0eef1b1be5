/*
 * Turns one round's alignments, or a stored checkpoint, into the position-specific matrix that the
 * next round searches with. Alignments are grouped by subject, laid out as rows over the query,
 * weighted and turned into target frequencies, which then become scaled scores. CposComputation
 * and compute_profile leave the matrix in the search's score block and the column data in
 * posSearchItems, while WposComputation hands its scores to the caller. posConvergenceTest reads
 * the ordinal ids behind the current matrix, so it has to run before CposComputation replaces
 * them.
 */
#include "legacy_engine/iterate/iteration.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/iterate/checkpoint.h"
#include "legacy_engine/iterate/included_subjects.h"
#include "legacy_engine/stats/matrix_scaling.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/alignment.h"
#include "search_api/report/description_table.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/pssm/alignment_prep.h"
#include "search_core/pssm/target_freqs.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// Makes the finished profile the matrix of the search.
void take_profile(QuorlSearchBlk* search, _PSIInternalPssmData profile) {
  // The gapped statistics are read from the block, so the scaling or the checkpoint reading that
  // goes with this profile has to come first. The emplace drops the former matrix as a whole, so
  // no field of it survives.
  QUORL_ScoreBlk& block = *search->score_block;
  block.pssm.emplace();
  block.pssm->pssm = std::move(profile.pssm);
  block.pssm->freq_ratios = std::move(profile.freq_ratios);
  block.pssm->kbp = block.kbp_gap_psi.front();
}

// Positions where the query has X show what the standard matrix tells of them.
std::vector<double> information_content(const QUORL_ScoreBlk& block,
                                        const std::vector<uint8_t>& query,
                                        const ScoreTable<double>& target_freqs) {
  std::vector<double> bits = _PSICalculateInformationContentFromFreqRatios(target_freqs, 0);
  if (std::ranges::find(query, kResidueX) == query.end()) return bits;
  // The standard Lambda goes with the standard matrix; the profile's own statistics would not fit
  // these scores.
  const std::vector<double> standard = _PSICalculateInformationContentFromScoreMatrix(
      block, query.data(), static_cast<uint32_t>(query.size()), block.kbp_std.front().Lambda);
  // Positions with X got no sequence weights, so their frequencies say nothing about the
  // alignment.
  for (size_t i = 0; i < query.size(); ++i) {
    if (query[i] == kResidueX) bits[i] = standard[i];
  }
  return bits;
}

// Takes the weights and pseudocounts by value and moves their vectors out, so it has to follow the
// frequency calculation that reads them. posIntervalLength is 0 where the query has X, which a
// reader must check before dividing by it.
ProfileColumns describe_columns(const QUORL_ScoreBlk& scores, const _PSIMsa& msa,
                                const std::vector<PSIAlignedBlock>& blocks,
                                _PSISequenceWeights weights, std::vector<double> pseudocounts,
                                const ScoreTable<double>& target_freqs) {
  ProfileColumns columns;
  columns.posInfoContent = information_content(scores, msa.query, target_freqs);
  columns.posWeightedFreqs = std::move(weights.weighted_freqs);
  columns.posDistinctSums = std::move(weights.sigma);
  for (const PSIAlignedBlock& block : blocks) columns.posIntervalLength.push_back(block.size);
  columns.posRealWeightSum = std::move(weights.gapless_column_weights);
  columns.posRowDepth = msa.num_matching_seqs;
  columns.pseudocount = std::move(pseudocounts);
  return columns;
}

bool write_checkpoint(const CheckpointTarget& checkpoint, const QuorlSearchBlk& search,
                      const ScoreTable<double>& target_freqs, const uint8_t* query,
                      QuorlErrorList* messages) {
  // No filename means nothing to write, which counts as success.
  if (!checkpoint.filename) return true;
  if (checkpoint.format == kCheckpointFile) {
    return posTakeCheckpoint(target_freqs, query, checkpoint.filename, messages);
  }
  // These formats also take the query record and the gap costs, so the target must have them
  // filled in.
  return posTakeScoremat(target_freqs, checkpoint.filename, checkpoint.format, checkpoint.query,
                         search.score_block->matrix_name.c_str(), checkpoint.gap_open,
                         checkpoint.gap_extend, messages);
}

// What an alignment says of each position of the query. None after a message.
std::optional<_PSIInternalPssmData> find_target_freqs(QuorlSearchBlk* search, const _PSIMsa& msa,
                                                      double weight_exponent,
                                                      ProfileColumns* columns) {
  // Both failures leave `columns` as it was, since it is assigned after the last step that can
  // fail.
  const QUORL_ScoreBlk& block = *search->score_block;
  const auto fail = [search](const std::string& text) {
    QuorlConstructErrorMessage("CposComputation", text, kQuorlError, &search->error_list);
    return std::nullopt;
  };
  std::vector<PSIAlignedBlock> blocks = _PSIComputeAlignmentBlocks(msa);
  // Has to stand between the two calls: the sizes come from the block computation and the weights
  // read them.
  for (size_t i = 0; i < blocks.size(); ++i) {
    if (msa.query[i] == kResidueX) blocks[i].size = 0;  // gets no weights
  }
  _PSISequenceWeights weights(msa.query_length());
  if (_PSIComputeSequenceWeights(msa, blocks, false, &weights, weight_exponent) != kPssmSuccess) {
    return fail("ERROR IN WEIGHTS");
  }
  _PSIInternalPssmData profile(msa.query_length());
  std::vector<double> pseudocounts;
  if (_PSIComputeFreqRatios(msa, weights, blocks, block, search->parameters.pseudo_count_const,
                            false, &profile.freq_ratios, &pseudocounts) != kPssmSuccess) {
    return fail("matrix " + block.matrix_name + " is not supported for RE based adjustment");
  }
  *columns = describe_columns(block, msa, blocks, std::move(weights), std::move(pseudocounts),
                              profile.freq_ratios);
  return profile;
}

// Whether the alignment pairs the whole query with the same letters.
bool has_copy_of_query(const QuorlSearchBlk& search, const AlignedSubject& subject) {
  if (subject.first->segtype != SEGS_DENSEG) return false;
  const DenseTable table{*static_cast<const DenseSeg*>(subject.first->segs)};
  // One segment with letters in both rows means that there is no gap. Row 0 is the query, row 1
  // the subject.
  if (table.dense.numseg != 1 || !table.has_letters(0, 0) || !table.has_letters(0, 1)) return false;
  const QUORL_SequenceBlk& query = *search.contexts[search.first_context].query;
  if (table.piece(0, 0).start != 0 || table.length(0) != query.length) return false;
  const int32_t start = table.piece(0, 1).start;
  const int32_t oid = SeqId2OrdinalId(search.database.get(), subject.id);
  const uint8_t* letters = nullptr;
  // An unknown subject gets length 0, so the test below fails before the null `letters` is read.
  const int32_t length = oid < 0 ? 0 : readdb_get_sequence(search.database.get(), oid, &letters);
  // The length test comes first to keep the comparison within the subject: a query of 120 letters
  // and a start of 30 need a subject of at least 150.
  return length - start >= query.length &&
         std::equal(query.sequence, query.sequence + query.length, letters + start);
}

}  // namespace

// Groups the alignments once, for the ids and the rows alike. The ids are stored before the
// profile is computed, so a false result doesn't mean that posThreshOids is unchanged.
bool CposComputation(posSearchItems* pos, QuorlSearchBlk* search, const SeqAlign* alignments,
                     bool included_is_known, const CheckpointTarget& checkpoint,
                     double weight_exponent) {
  const std::vector<AlignedSubject> subjects = aligned_subjects(alignments);
  if (!included_is_known) pos->posThreshOids = findThreshSequences(*search, subjects);
  return compute_profile(pos, search, posDemographics(*search, subjects), checkpoint,
                         weight_exponent);
}

// A failed checkpoint doesn't stop the work: the search still gets its new matrix and only the
// result is false. A failure in the frequencies returns earlier and leaves the old matrix in
// place.
bool compute_profile(posSearchItems* pos, QuorlSearchBlk* search, const PSIMsa& alignment,
                     const CheckpointTarget& checkpoint, double weight_exponent) {
  QUORL_ScoreBlk& block = *search->score_block;
  const _PSIMsa msa(alignment);
  // The query is a row itself, so fewer than 2 rows means that no subject is left. The profile is
  // still built, from the query alone.
  if (msa.row_count() < 2) {
    QuorlConstructErrorMessage("posPurgeMatches",
                               "Due to purging near identical sequences, only the query is used to "
                               "construct the position-specific score matrix\n",
                               kQuorlWarning, &search->error_list);
  }
  std::optional<_PSIInternalPssmData> profile =
      find_target_freqs(search, msa, weight_exponent, &pos->columns);
  if (!profile) return false;
  const bool written = write_checkpoint(checkpoint, *search, profile->freq_ratios, msa.query.data(),
                                        &search->error_list);
  // The order matters: frequencies become scores, the scaling adjusts these, and take_profile then
  // copies the statistics from the block.
  posFreqsToMatrix(&*profile, msa.query.data(), block);
  QuorlScaleMatrix(&*profile, msa.query.data(), &block);
  take_profile(search, std::move(*profile));
  return written;
}

// Goes through the steps of compute_profile but never calls take_profile, so the matrix isn't
// handed to the search. It gives no warning when the query is the only row.
SQuorlScoreMatrix WposComputation(QuorlSearchBlk* search, const SeqAlign* alignments,
                                  ScoreTable<double>* target_freqs) {
  const QUORL_SequenceBlk& query = *search->contexts[search->first_context].query;
  // Sized by the query for the case without alignments; with them it is replaced as a whole.
  std::optional<_PSIInternalPssmData> profile(std::in_place, static_cast<size_t>(query.length));
  if (alignments) {
    ProfileColumns columns;
    const _PSIMsa msa(posDemographics(*search, aligned_subjects(alignments)));
    // The columns are thrown away here. On failure `target_freqs` keeps what it had; on success it
    // gets a copy, as the frequencies are still needed for the scores.
    profile = find_target_freqs(search, msa, 1, &columns);
    if (!profile) return {};
    *target_freqs = profile->freq_ratios;
  } else {
    profile->freq_ratios = *target_freqs;
  }
  posFreqsToMatrix(&*profile, query.sequence, *search->score_block);
  QuorlScaleMatrix(&*profile, query.sequence, search->score_block.get());
  return std::move(profile->pssm);
}

bool restore_profile(QuorlSearchBlk* search, const char* filename, CheckpointFormat format) {
  const QUORL_SequenceBlk& query = *search->contexts[search->first_context].query;
  _PSIInternalPssmData profile(static_cast<size_t>(query.length));
  // Reads into a local profile, so take_profile runs only after the whole checkpoint was accepted.
  if (!posReadCheckpoint(&profile, query.sequence, search->score_block.get(), filename, format,
                         &search->error_list)) {
    return false;
  }
  take_profile(search, std::move(profile));
  return true;
}

// Walks through the whole list even once the answer is no, since later rounds need a mark for each
// alignment. An empty list counts as converged, and an e-value equal to the threshold doesn't
// pass.
bool posConvergenceTest(const posSearchItems& pos, const QuorlSearchBlk& search,
                        const SeqAlign* alignments, int32_t round, std::vector<int16_t>* marks) {
  bool converged = true;
  marks->clear();
  for (const AlignedSubject& subject : aligned_subjects(alignments)) {
    // Marks stay empty in this round. The order of the operands spares database reads: a subject
    // is compared with the query only if it passes the e-value and nothing new was found so far.
    if (round < 2) {
      converged = converged && (subject.best_evalue >= search.parameters.inclusion_evalue ||
                                has_copy_of_query(search, subject));
      continue;
    }
    int16_t mark = 0;
    if (subject.best_evalue < search.parameters.inclusion_evalue) {
      const int32_t oid = SeqId2OrdinalId(search.database.get(), subject.id);
      // The binary search needs posThreshOids in ascending order, so a list that comes from
      // elsewhere has to be sorted too.
      if (std::ranges::binary_search(pos.posThreshOids, oid)) {
        mark = kInModel;
      } else {
        converged = false;
      }
    }
    // Marks keep the order of the alignments. A subject in the model with 3 alignments gives
    // kInModel three times, even if only its best one passes.
    marks->insert(marks->end(), static_cast<size_t>(subject.count), mark);
  }
  return converged;
}

}  // namespace quorl
