/*
 * Recovers the frequency ratios of a query from a checkpoint, once the checkpoint has proved to be
 * about that query. Quorl_PosReadCheckpoint chooses by format: the binary file goes through
 * read_binary_file and take_file, the ASN.1 forms through read_scoremat_ratios, check_sequence and
 * take_ratios. On both ways the stored letters are compared with the query before a ratio reaches
 * the caller's table. Messages leave through a CheckpointReport, so the caller decides where they
 * go.
 */
#include "search_api/checkpoint_reader.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "objects/entry.h"
#include "objects/residue_codes.h"
#include "objects/score_matrix.h"
#include "objects/sequence.h"
#include "runtime/asn/stream.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/text/format.h"
#include "runtime/text/text.h"
#include "search_api/scoremat_values.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/score_table.h"
#include "seqaccess/residues/convert.h"

namespace quorl {

namespace {

// Returns -1 in every case, so that a caller can report and leave in one statement. The attribute
// lets the compiler check the values against the format.
__attribute__((format(printf, 3, 4))) int32_t fail(const CheckpointReport& report, int32_t severity,
                                                   const char* format, ...) {
  va_list values;
  va_start(values, format);
  const std::string text = Qel_TSPrintfArgs(format, values);  // whoever reports may format again
  report(severity, text.c_str());
  va_end(values);
  return -1;
}

// Changes `ratios` only in its last step: after a failure the caller's table is as it was.
bool take_file(ScoreTable<double>& ratios, int32_t length, const uint8_t* query, std::FILE* file,
               const CheckpointReport& report) {
  CheckpointFile content = read_checkpoint_file(file, length);
  // A file too short for its length field gets no message here, as read_binary_file reports each
  // failure anyway.
  if (content.query_length == -1) return false;
  // Must come before is_same_query, which reads `length` stored letters. With a query of 100, a
  // stored length of 120 fails the first test, and a file that breaks off after 60 of 100 letters
  // fails the second.
  if (content.query_length > length || int32_t(content.query.size()) < content.query_length) {
    fail(report, kMessageWarning,
         "Quorl_PosReadCheckpoint: Failed to reconstruct previous query\n");
    return false;
  }
  if (!is_same_query(content, query, length, {"  ", "."}, report)) return false;
  if (content.freq_ratios.empty()) return false;
  ratios = std::move(content.freq_ratios);
  return true;
}

int32_t read_binary_file(ScoreTable<double>& ratios, int32_t length, const uint8_t* query,
                         const char* name, const CheckpointReport& report) {
  std::FILE* file = Qel_FileOpen(name, "rb");
  if (!file) {
    return fail(report, kMessageFatal,
                "Quorl_PosReadCheckpointFile: Could not open checkpoint file\n");
  }
  // The result is kept so that the file is closed on success and failure alike.
  const bool done = take_file(ratios, length, query, file, report);
  Qel_FileClose(file);
  return done ? 0
              : fail(report, kMessageFatal, "Quorl_PosReadCheckpoint: Failed to recover data\n");
}

// Compares the record's sequence with the query letter by letter. The lengths are checked first,
// so that one index serves both. Positions in the messages count from 0.
int32_t check_sequence(const SeqEntry* entry, int32_t columns, int32_t length, const uint8_t* query,
                       const char* reader, const CheckpointReport& report) {
  if (!entry || entry->choice != ENTRY_SEQ) {
    return fail(report, kMessageWarning, "Missing sequence data in input scoremat\n");
  }
  auto* sequence = record_of<Bioseq>(entry);
  if (sequence->length != columns) {
    return fail(report, kMessageWarning,
                "Different sequence lengths (%d and %d) in input scoremat\n", columns,
                sequence->length);
  }
  if (sequence->length != length) {
    return fail(report, kMessageWarning,
                "Scoremat sequence length (%d) does not match query length (%d)\n",
                sequence->length, length);
  }
  if (!sequence->seq_data || sequence->mol != MOL_AA) {
    return fail(report, kMessageWarning,
                "Sequence within checkpoint file has no data or is not protein\n");
  }
  // Has to be ruled out before the cast below, which takes the data for a ByteStore.
  if (sequence->seq_data_type == SEQCODE_GAP) {
    return fail(report, kMessageWarning, "Seq_code_gap passed to %s\n", reader);
  }
  // Converts the sequence within the record itself; data that has the query's code already is left
  // alone.
  if (sequence->seq_data_type != SEQCODE_ZORVSTDAA && !BioseqConvert(sequence, SEQCODE_ZORVSTDAA)) {
    return fail(report, kMessageFatal,
                "Failed to convert Bioseq in ASN.1 PSSM to Seq_code_zorvstdaa");
  }
  const auto residues = static_cast<ByteStore*>(sequence->seq_data)->bytes();
  for (int32_t i = 0; i < length; ++i) {
    // The record states its length apart from its data, so the data may end sooner than the length
    // promises.
    if (size_t(i) >= residues.size()) {
      return fail(report, kMessageWarning, "Premature end of sequence data\n");
    }
    if (residues[i] == query[i]) continue;
    // An X in the query alone suggests that the query was masked now but not then, hence the
    // advice. An X in the record alone gets the general message below.
    if (query[i] == kResidueX) {
      if (residues[i] == kResidueU) continue;  // the older engine searches with X in its place
      return fail(
          report, kMessageWarning,
          "Query sequence contains '%c' at position %d; if filtering was used, rerun the search "
          "with filtering turned off ('-F F')\n",
          getRes(query[i]), i);
    }
    return fail(
        report, kMessageWarning,
        "Query sequence contains '%c' at position %d, while sequence withing checkpoint file "
        "contains '%c' at this position\n",
        getRes(query[i]), i, getRes(residues[i]));
  }
  return 0;
}

// Writes the ratios straight into the caller's table while it checks them, so a failure may leave
// the table partly filled.
int32_t take_ratios(const Pssm* pssm, std::span<const double> list, ScoreTable<double>& ratios,
                    const CheckpointReport& report) {
  std::optional<std::pair<int32_t, int32_t>> wrong;
  const auto take = [&](int32_t position, int32_t letter, double ratio) {
    ratios[position][letter] = ratio;
    // Keeps the first bad place only. It is reported ahead of a wrong count.
    if (!wrong && !is_frequency(ratio)) wrong = {position, letter};
  };
  const ScorematList length = visit_scoremat_values(*pssm, kAminoAcidCodes, list, take);
  if (wrong) {
    return fail(report, kMessageWarning, "position frequency (%d,%d) out of bounds\n", wrong->first,
                wrong->second);
  }
  if (length == ScorematList::kTooShort) {
    return fail(report, kMessageWarning, "Not enough frequency ratios in input scoremat\n");
  }
  if (length == ScorematList::kTooLong) {
    return fail(report, kMessageWarning, "Too many frequency ratios in input scoremat\n");
  }
  return 0;
}

}  // namespace

// Expects a 32-bit length, that many letters and then one row of doubles for each letter, all in
// the machine's own byte order. Wherever the file breaks off or a value is bad, it returns what it
// has so far without ratios.
CheckpointFile read_checkpoint_file(std::FILE* file, int32_t longest_query) {
  CheckpointFile content;
  if (fread(&content.query_length, sizeof content.query_length, 1, file) != 1) return {};
  // Keeps a damaged length from deciding how much memory is taken: with a longest query of 300, a
  // stored -5 becomes 0 and 2000000000 becomes 300. longest_query must not be negative.
  const int32_t length = std::clamp(content.query_length, 0, longest_query);
  content.query.resize(length);
  // Shrinks the query to the letters that were really read, by which callers notice a short file.
  content.query.resize(fread(content.query.data(), 1, length, file));
  for (uint8_t& letter : content.query) letter = AMINOACID_TO_ZORVSTDAA[letter];
  // query_length keeps the number from the file even when fewer letters were read, so that callers
  // can compare and report it.
  if (length != content.query_length || int32_t(content.query.size()) != length) return content;
  // Filled apart from `content`, so that a bad row leaves freq_ratios empty and not half done.
  ScoreTable<double> ratios(length, kAminoAcidCodes);
  for (int32_t i = 0; i < length; ++i) {
    double row[kTrueAminoAcids];
    if (fread(row, sizeof row, 1, file) != 1) return content;
    for (int column = 0; column < kTrueAminoAcids; ++column) {
      if (!is_frequency(row[column])) return content;
      // The file holds kTrueAminoAcids columns in the order of kOrderedResidues; each goes to the
      // column of its residue code.
      ratios[i][kOrderedResidues[column]] = row[column];
    }
  }
  content.freq_ratios = std::move(ratios);
  return content;
}

// When the lengths agree, stored.query must hold that many letters; take_file makes sure of it
// first.
bool is_same_query(const CheckpointFile& stored, const uint8_t* query, int32_t length,
                   const MismatchWording& wording, const CheckpointReport& report) {
  if (stored.query_length != length) {
    fail(report, kMessageWarning,
         "Invalid usage of checkpoint recovery; old query has length %ld, new query has length "
         "%ld",
         long(stored.query_length), long(length));
    return false;
  }
  for (int32_t i = 0; i < length; ++i) {
    if (stored.query[i] == query[i]) continue;
    const bool with_advice = wording.pause != nullptr;
    const char old_letter = getRes(stored.query[i]), new_letter = getRes(query[i]);
    // An X in the stored query is no mismatch. With advice it is reported and the comparison goes
    // on; without advice it is passed over in silence.
    if (stored.query[i] == kResidueX) {
      if (!with_advice) continue;
      fail(report, kMessageWarning,
           "Stored query has a %c at position %d, while new query has a %c there\n"
           "%c appears in the stored query: The stored query may be filtered.%sRun qprofile with "
           "\"-F F\" option to turn the filter off%s",
           old_letter, i, new_letter, old_letter, wording.pause, wording.end);
    } else if (query[i] == kResidueX && with_advice) {
      // Unlike a stored X, an X in the new query ends the comparison. Without advice it is treated
      // as any other difference, in the last branch.
      fail(report, kMessageWarning,
           "\nStored query has a %c at position %d, while new query has a %c there.\n"
           "%c appears in query sequence: The query could be filtered. Run with \"-F F\" option to "
           "turn the filter off.",
           old_letter, i, new_letter, new_letter);
      return false;
    } else {
      fail(report, kMessageWarning,
           "Stored query has a %c at position %d, while new query has a %c there%s", old_letter, i,
           new_letter, wording.end);
      return false;
    }
  }
  return true;
}

int32_t read_scoremat_ratios(ScoreTable<double>& ratios, int32_t query_length, const uint8_t* query,
                             const char* filename, int32_t format, const char* reader,
                             const CheckpointReport& report) {
  AsnIo* stream = AsnIoOpen(filename, format == kCheckpointAsnText ? "r" : "rb");
  if (!stream) return fail(report, kMessageWarning, "Could not open scoremat file\n");
  // The long lists of numbers are received here, beside the record: the ratios are taken from
  // `numbers` and not from `pssm`.
  PssmNumbers numbers;
  const Owned<PssmWithParameters, PssmWithParametersFree> record(
      read_matrix_record(stream, &numbers));
  // Closed before the checks, so that none of the returns below has to do it.
  AsnIoClose(stream);
  if (!record) {
    fail(report, kMessageWarning, "Could not read scoremat from input file\n");
    // The one failure here with status 1; the others give -1. Callers should test for nonzero.
    return 1;
  }
  const Pssm* pssm = record->pssm;
  if (!pssm) return fail(report, kMessageWarning, "Scoremat is empty\n");
  if (!pssm->intermediateData) {
    return fail(report, kMessageWarning, "Scoremat doesn't contain intermediate data\n");
  }
  if (numbers.freqRatios.empty()) {
    return fail(report, kMessageWarning, "Scoremat does not contain frequency ratios\n");
  }
  // take_ratios walks the list as rows of kAminoAcidCodes values, so another alphabet would put
  // ratios into wrong places.
  if (pssm->numRows != kAminoAcidCodes) {
    return fail(report, kMessageWarning, "Wrong alphabet size of %d in input scoremat\n",
                pssm->numRows);
  }
  const int32_t status =
      check_sequence(pssm->query, pssm->numColumns, query_length, query, reader, report);
  return status != 0 ? status : take_ratios(pssm, numbers.freqRatios, ratios, report);
}

// Keeps its own copy of the name, which Quorl_PsiCheckpointLocFree releases.
Quorl_PsiCheckpointLoc* Quorl_PsiCheckpointLocNew(int32_t format, const char* filename) {
  auto* location = new_record<Quorl_PsiCheckpointLoc>();
  location->format = format;
  location->filename = Qel_StringSave(filename);
  return location;
}

// Takes the address of the pointer and clears it, so a second call does nothing.
void Quorl_PsiCheckpointLocFree(Quorl_PsiCheckpointLoc** location) {
  if (!*location) return;
  Qel_MemFree((*location)->filename);
  Qel_MemFree(*location);
  *location = nullptr;
}

// The bound keeps codes from damaged data from reading behind the letter table.
char getRes(uint8_t code) { return code < kAminoAcidCodes ? kZORVstdaa[code] : '?'; }

int32_t Quorl_PosReadCheckpoint(ScoreTable<double>& ratios, int32_t query_length,
                                const uint8_t* query, const Quorl_PsiCheckpointLoc* location,
                                Quorl_Message** messages) {
  const CheckpointReport report = [messages](int32_t severity, const char* text) {
    Quorl_MessageWrite(messages, severity, -1, text);
  };
  switch (location->format) {
    case kCheckpointFile:
      return read_binary_file(ratios, query_length, query, location->filename, report);
    case kCheckpointAsnText:
    case kCheckpointAsnBinary:
      return read_scoremat_ratios(ratios, query_length, query, location->filename, location->format,
                                  "s_PosReadAsnCheckpoint", report);
    // An unknown format is the one failure that leaves no message.
    default:
      return -1;
  }
}

}  // namespace quorl
