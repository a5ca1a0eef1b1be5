/*
 * Saves the target frequencies of a query and makes a matrix from saved ones again. The row count
 * of the frequency table serves as the query's length throughout, so a profile must have its table
 * at full size before a checkpoint is read into it. Writers fill the path that `ReplacingFile`
 * gives them and let it take the place of the wanted file after everything has been written.
 * Readers first check and load the frequencies, then derive the matrix, then scale it.
 */
#include "legacy_engine/iterate/checkpoint.h"

#include <algorithm>
#include <array>
#include <string>

#include "legacy_engine/stats/matrix_scaling.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/entry.h"
#include "objects/score_matrix.h"
#include "objects/sequence.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/replacing_file.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "search_core/engine/messages.h"
#include "search_core/stats/alphabet.h"

namespace quorl {
namespace {

// Warnings are posted; what they led to goes to the caller's messages.
void post_report(int32_t severity, const char* text) {
  // The form in which the shared checkpoint code reports. Severities other than fatal are posted
  // as warnings.
  const bool fatal = severity == kMessageFatal;
  post_error("LegacyEngine", fatal ? SEV_FATAL : SEV_WARNING, fatal ? 1 : 0, 0, "%s", text);
}

// Takes the frequencies of a binary file that is whole and about this query. Other files have been
// reported, unless they are cut.
bool take_file(std::FILE* file, const uint8_t* query, const MismatchWording& wording,
               ScoreTable<double>* target_freqs) {
  const auto length = static_cast<int32_t>(target_freqs->row_count());
  CheckpointFile content = read_checkpoint_file(file, length);
  // The letters needed are the smaller of the two lengths. For a table of 250 rows, a file that
  // claims 300 must hold 250 letters and one that claims 100 must hold 100; a negative length is
  // refused.
  const bool has_query = content.query_length >= 0 && static_cast<int32_t>(content.query.size()) ==
                                                          std::min(content.query_length, length);
  if (!has_query) return false;
  // Comes before the check of the frequencies, so a file of another query is reported as such even
  // if its frequencies are missing.
  if (!is_same_query(content, query, length, wording, post_report)) return false;
  // The last check before the caller's table is replaced; a refused file leaves that table as it
  // was.
  if (content.freq_ratios.empty()) return false;
  *target_freqs = std::move(content.freq_ratios);
  return true;
}

void tell(QuorlErrorList* messages, const char* function, const char* text) {
  QuorlConstructErrorMessage(function, text, kQuorlWarning, messages);
}

bool read_binary_file(const char* filename, const uint8_t* query, ScoreTable<double>* target_freqs,
                      QuorlErrorList* messages) {
  constexpr char kFunction[] = "posReadPosFreqsStandard";
  std::FILE* file = Qel_FileOpen(filename, "rb");
  if (!file) {
    tell(messages, kFunction, "Could not open checkpoint file\n");
    return false;
  }
  // The result is kept so that the file is closed on success and failure alike.
  const bool taken = take_file(file, query, {" ", ""}, target_freqs);
  Qel_FileClose(file);
  if (!taken) tell(messages, kFunction, "Failed to recover data\n");
  return taken;
}

bool write_file(std::FILE* file, const ScoreTable<double>& target_freqs, const uint8_t* query) {
  const auto length = static_cast<int32_t>(target_freqs.row_count());
  std::string letters;
  // The file holds printable letters, not the residue codes of `query`.
  for (int32_t i = 0; i < length; ++i) letters += getRes(query[i]);
  // Length and frequencies are written as they lie in memory, in the machine's byte order. A query
  // of 100 letters takes 4 + 100 + 100 * 20 * 8 = 16104 bytes.
  if (std::fwrite(&length, sizeof length, 1, file) != 1) return false;
  if (std::fwrite(letters.data(), 1, letters.size(), file) != letters.size()) return false;
  for (int32_t i = 0; i < length; ++i) {
    std::array<double, kTrueAminoAcids> row;
    // Column k of the file is the residue `kOrderedResidues[k]`, not code k. A reader has to undo
    // the same order.
    for (int k = 0; k < kTrueAminoAcids; ++k) row[k] = target_freqs[i][kOrderedResidues[k]];
    if (std::fwrite(row.data(), sizeof row, 1, file) != 1) return false;
  }
  return true;
}

}  // namespace

bool posTakeCheckpoint(const ScoreTable<double>& target_freqs, const uint8_t* query,
                       const char* filename, QuorlErrorList* messages) {
  constexpr char kFunction[] = "posTakeCheckpoint";
  ReplacingFile new_file(filename);
  std::FILE* file = Qel_FileOpen(new_file.path().c_str(), "wb");
  if (!file) {
    tell(messages, kFunction, "Could not open checkpoint file");
    return false;
  }
  const bool written = write_file(file, target_freqs, query);
  // The order matters: the file is closed even after a failed write, closing may itself fail as it
  // writes out what is buffered, and the new file takes its place last, when both went well.
  if (Qel_FileClose(file) && written && new_file.take_place()) return true;
  tell(messages, kFunction, "Could not write checkpoint file");
  return false;
}

bool posTakeScoremat(const ScoreTable<double>& target_freqs, const char* filename,
                     CheckpointFormat format, Bioseq* query, const char* matrix, int32_t gap_open,
                     int32_t gap_extend, QuorlErrorList* messages) {
  // Owns what is hung into it below, so an early return frees the whole record.
  const Owned<PssmWithParameters, PssmWithParametersFree> record(PssmWithParametersNew());
  Pssm* pssm = record->pssm = PssmNew();
  pssm->isProtein = true;
  pssm->numRows = kAminoAcidCodes;
  pssm->numColumns = static_cast<int32_t>(target_freqs.row_count());
  pssm->intermediateData = PssmIntermediateDataNew();
  // One flat list, position by position: counted from 0, the value for position 2 and letter 3 is
  // number 2 * `kAminoAcidCodes` + 3. Unlike the binary file it has the full alphabet, in the
  // order of the codes.
  ListBuilder<ValNodeFree> ratios;
  for (size_t i = 0; i < target_freqs.row_count(); ++i) {
    for (int letter = 0; letter < kAminoAcidCodes; ++letter) {
      ratios.append(ValNodeAddFloat(nullptr, 0, target_freqs[i][letter]));
    }
  }
  pssm->intermediateData->freqRatios = ratios.release();
  record->params = PssmParametersNew();
  DomdbmakeParameters* search = record->params->rpsdbparams = DomdbmakeParametersNew();
  search->matrixName = Qel_StringSave(matrix);
  search->gapOpen = gap_open;
  search->gapExtend = gap_extend;

  ReplacingFile new_file(filename);
  AsnIo* stream = AsnIoOpen(new_file.path().c_str(), format == kCheckpointAsnText ? "w" : "wb");
  if (!stream) {
    post_error("LegacyEngine", SEV_FATAL, 1, 0, "Unable to open matrix output file %s\n", filename);
    return false;
  }
  // This entry lies on the stack and points to the caller's `query`. It is lent to the record for
  // the write and must be taken out before `record` is freed.
  SeqEntry entry{};
  entry.choice = ENTRY_SEQ;
  entry.data.pointer_value = query;
  pssm->query = &entry;
  const bool written = PssmWithParametersAsnWrite(record.get(), stream, nullptr);
  pssm->query = nullptr;  // the caller's
  // The flush runs even after a failed write. Its result has to be taken here, because that of the
  // close is not looked at.
  const bool flushed = AsnIoFlush(stream) && written;
  AsnIoClose(stream);
  const bool saved = flushed && new_file.take_place();
  if (!saved) tell(messages, "posTakeScoremat", "Could not write checkpoint file");
  return saved;
}

bool posReadCheckpoint(_PSIInternalPssmData* profile, const uint8_t* query, QUORL_ScoreBlk* block,
                       const char* filename, CheckpointFormat format, QuorlErrorList* messages) {
  constexpr char kFunction[] = "posReadCheckpoint";
  tell(messages, kFunction, "Attempting to recover data from previous checkpoint\n");
  ScoreTable<double>& target_freqs = profile->freq_ratios;
  // The two readers tell success differently: `read_binary_file` by true, `read_scoremat_ratios`
  // by 0.
  const bool read = format == kCheckpointFile
                        ? read_binary_file(filename, query, &target_freqs, messages)
                        : read_scoremat_ratios(
                              target_freqs, static_cast<int32_t>(target_freqs.row_count()), query,
                              filename, format, "posReadPosFreqsScoremat", post_report) == 0;
  if (!read) {
    tell(messages, kFunction, "Data recovery failed\n");
    return false;
  }
  // The matrix is made from the frequencies just read, so the scaling can't come before it.
  posFreqsToMatrix(profile, query, *block);
  QuorlScaleMatrix(profile, query, block);
  tell(messages, kFunction, "Data recovered successfully\n");
  return true;
}

bool profscanReadCheckpoint(_PSIInternalPssmData* profile, const uint8_t* query,
                            QUORL_ScoreBlk* block, const char* filename, double scaling_factor) {
  post_error("LegacyEngine", SEV_INFO, 0, 0, "Attempting to recover data from previous checkpoint");
  std::FILE* file = Qel_FileOpen(filename, "rb");
  if (!file) {
    post_error("LegacyEngine", SEV_WARNING, 0, 0, "Could not open checkpoint file");
    return false;
  }
  // There is no message list here, so reports are posted, unlike in `posReadCheckpoint`.
  const bool taken = take_file(file, query, {nullptr, ""}, &profile->freq_ratios);
  Qel_FileClose(file);
  if (!taken) {
    post_error("LegacyEngine", SEV_WARNING, 0, 0, "Failed to recover data");
    return false;
  }
  posFreqsToMatrix(profile, query, *block);
  // When the scaling fails, `profile` already has the new frequencies and matrix, so after false
  // it must not be used as if untouched.
  if (!profscanScaling(profile, query, scaling_factor, true, block)) return false;
  post_error("LegacyEngine", SEV_INFO, 0, 0, "Data recovered successfully");
  return true;
}

}  // namespace quorl
