#include "search_api/checkpoint_reader.h"

#include <cstdarg>
#include <cstdio>
#include <string>
#include <vector>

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
#include "search_core/engine/messages.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/score_table.h"
#include "seqaccess/residues/convert.h"

namespace quorl {

namespace {

constexpr char kFileColumns[] = "ARNDCQEGHILKMFPSTWYV";  // of the binary file

__attribute__((format(printf, 3, 4))) int32_t fail(Quorl_Message** messages, int32_t severity,
                                                   const char* format, ...) {
  va_list values;
  va_start(values, format);
  Quorl_MessageWrite(messages, severity, -1, Qel_TSPrintfArgs(format, values));
  va_end(values);
  return -1;
}

char letter_of(uint8_t code) { return code < kAminoAcidCodes ? kZORVstdaa[code] : '?'; }

// The stored query must be the one that is searched; it may have been masked with X then.
bool is_same_query(const std::vector<uint8_t>& stored, const uint8_t* query, int32_t length,
                   Quorl_Message** messages) {
  for (int32_t i = 0; i < length; ++i) {
    if (stored[i] == query[i]) continue;
    const char old_letter = letter_of(stored[i]), new_letter = letter_of(query[i]);
    if (stored[i] == kResidueX) {
      fail(messages, kMessageWarning,
           "Stored query has a %c at position %d, while new query has a %c there\n"
           "%c appears in the stored query: The stored query may be filtered.  Run qprofile with "
           "\"-F F\" option to turn the filter off.",
           old_letter, i, new_letter, old_letter);
    } else if (query[i] == kResidueX) {
      fail(messages, kMessageWarning,
           "\nStored query has a %c at position %d, while new query has a %c there.\n"
           "%c appears in query sequence: The query could be filtered. Run with \"-F F\" option to "
           "turn the filter off.",
           old_letter, i, new_letter, new_letter);
      return false;
    } else {
      fail(messages, kMessageWarning,
           "Stored query has a %c at position %d, while new query has a %c there.", old_letter, i,
           new_letter);
      return false;
    }
  }
  return true;
}

bool read_rows(std::FILE* file, ScoreTable<double>& ratios, int32_t length, const uint8_t* query,
               Quorl_Message** messages) {
  int32_t stored_length = 0;
  if (fread(&stored_length, sizeof stored_length, 1, file) != 1) return false;
  std::vector<uint8_t> stored(length);
  const size_t letters = stored_length > 0 ? std::min(stored_length, length) : 0;
  if (fread(stored.data(), 1, letters, file) != letters || stored_length > length) {
    fail(messages, kMessageWarning,
         "Quorl_PosReadCheckpoint: Failed to reconstruct previous query\n");
    return false;
  }
  if (stored_length != length) {
    fail(messages, kMessageWarning,
         "Invalid usage of checkpoint recovery; old query has length %ld, new query has length "
         "%ld",
         long(stored_length), long(length));
    return false;
  }
  for (uint8_t& letter : stored) letter = AMINOACID_TO_ZORVSTDAA[letter];
  if (!is_same_query(stored, query, length, messages)) return false;
  for (int32_t i = 0; i < length; ++i) {
    double row[20];
    if (fread(row, sizeof row, 1, file) != 1) return false;
    for (int column = 0; column < 20; ++column) {
      ratios[i][AMINOACID_TO_ZORVSTDAA[uint8_t(kFileColumns[column])]] = row[column];
    }
  }
  return true;
}

int32_t read_binary_file(ScoreTable<double>& ratios, int32_t length, const uint8_t* query,
                         const char* name, Quorl_Message** messages) {
  std::FILE* file = Qel_FileOpen(name, "rb");
  if (!file) {
    return fail(messages, kMessageFatal,
                "Quorl_PosReadCheckpointFile: Could not open checkpoint file\n");
  }
  const bool done = read_rows(file, ratios, length, query, messages);
  Qel_FileClose(file);
  return done ? 0
              : fail(messages, kMessageFatal, "Quorl_PosReadCheckpoint: Failed to recover data\n");
}

int32_t check_sequence(const SeqEntry* entry, int32_t columns, int32_t length, const uint8_t* query,
                       Quorl_Message** messages) {
  if (!entry || entry->choice != ENTRY_SEQ) {
    return fail(messages, kMessageWarning, "Missing sequence data in input scoremat\n");
  }
  auto* sequence = record_of<Bioseq>(entry);
  if (sequence->length != columns) {
    return fail(messages, kMessageWarning,
                "Different sequence lengths (%d and %d) in input scoremat\n", columns,
                sequence->length);
  }
  if (sequence->length != length) {
    return fail(messages, kMessageWarning,
                "Scoremat sequence length (%d) does not match query length (%d)\n",
                sequence->length, length);
  }
  if (!sequence->seq_data || sequence->mol != MOL_AA) {
    return fail(messages, kMessageWarning,
                "Sequence within checkpoint file has no data or is not protein\n");
  }
  if (sequence->seq_data_type == SEQCODE_GAP) {
    return fail(messages, kMessageWarning, "Seq_code_gap passed to s_PosReadAsnCheckpoint\n");
  }
  if (sequence->seq_data_type != SEQCODE_ZORVSTDAA && !BioseqConvert(sequence, SEQCODE_ZORVSTDAA)) {
    return fail(messages, kMessageFatal,
                "Failed to convert Bioseq in ASN.1 PSSM to Seq_code_zorvstdaa");
  }
  const auto residues = static_cast<ByteStore*>(sequence->seq_data)->bytes();
  for (int32_t i = 0; i < length; ++i) {
    if (size_t(i) >= residues.size()) {
      return fail(messages, kMessageWarning, "Premature end of sequence data\n");
    }
    if (residues[i] == query[i]) continue;
    if (query[i] == kResidueX) {
      return fail(
          messages, kMessageWarning,
          "Query sequence contains '%c' at position %d; if filtering was used, rerun the search "
          "with filtering turned off ('-F F')\n",
          letter_of(query[i]), i);
    }
    return fail(
        messages, kMessageWarning,
        "Query sequence contains '%c' at position %d, while sequence withing checkpoint file "
        "contains '%c' at this position\n",
        letter_of(query[i]), i, letter_of(residues[i]));
  }
  return 0;
}

int32_t take_ratios(const Pssm* pssm, ScoreTable<double>& ratios, int32_t length,
                    Quorl_Message** messages) {
  const ValNode* value = pssm->intermediateData->freqRatios;
  const int32_t outer = pssm->byRow ? kAminoAcidCodes : length;
  const int32_t inner = pssm->byRow ? length : kAminoAcidCodes;
  for (int32_t i = 0; i < outer; ++i) {
    for (int32_t j = 0; j < inner; ++j, value = value->next) {
      const int32_t position = pssm->byRow ? j : i, letter = pssm->byRow ? i : j;
      if (!value) {
        return fail(messages, kMessageWarning, "Not enough frequency ratios in input scoremat\n");
      }
      if (value->data.real_value < 0) {
        return fail(messages, kMessageWarning, "position frequency (%d,%d) out of bounds\n",
                    position, letter);
      }
      ratios[position][letter] = value->data.real_value;
    }
  }
  if (value) {
    return fail(messages, kMessageWarning, "Too many frequency ratios in input scoremat\n");
  }
  return 0;
}

int32_t read_record(ScoreTable<double>& ratios, int32_t length, const uint8_t* query,
                    const Quorl_PsiCheckpointLoc* location, Quorl_Message** messages) {
  AsnIo* stream =
      AsnIoOpen(location->filename, location->format == kCheckpointAsnText ? "r" : "rb");
  if (!stream) return fail(messages, kMessageWarning, "Could not open scoremat file\n");
  const Owned<PssmWithParameters, PssmWithParametersFree> record(
      PssmWithParametersAsnRead(stream, nullptr));
  AsnIoClose(stream);
  if (!record) {
    fail(messages, kMessageWarning, "Could not read scoremat from input file\n");
    return 1;
  }
  const Pssm* pssm = record->pssm;
  if (!pssm) return fail(messages, kMessageWarning, "Scoremat is empty\n");
  if (!pssm->intermediateData) {
    return fail(messages, kMessageWarning, "Scoremat doesn't contain intermediate data\n");
  }
  if (!pssm->intermediateData->freqRatios) {
    return fail(messages, kMessageWarning, "Scoremat does not contain frequency ratios\n");
  }
  if (pssm->numRows != kAminoAcidCodes) {
    return fail(messages, kMessageWarning, "Wrong alphabet size of %d in input scoremat\n",
                pssm->numRows);
  }
  const int32_t status = check_sequence(pssm->query, pssm->numColumns, length, query, messages);
  return status != 0 ? status : take_ratios(pssm, ratios, length, messages);
}

}  // namespace

Quorl_PsiCheckpointLoc* Quorl_PsiCheckpointLocNew(int32_t format, const char* filename) {
  auto* location = new_record<Quorl_PsiCheckpointLoc>();
  location->format = format;
  location->filename = Qel_StringSave(filename);
  return location;
}

void Quorl_PsiCheckpointLocFree(Quorl_PsiCheckpointLoc** location) {
  if (!*location) return;
  Qel_MemFree((*location)->filename);
  Qel_MemFree(*location);
  *location = nullptr;
}

int32_t Quorl_PosReadCheckpoint(ScoreTable<double>& ratios, int32_t query_length,
                                const uint8_t* query, const Quorl_PsiCheckpointLoc* location,
                                Quorl_Message** messages) {
  switch (location->format) {
    case kCheckpointFile:
      return read_binary_file(ratios, query_length, query, location->filename, messages);
    case kCheckpointAsnText:
    case kCheckpointAsnBinary:
      return read_record(ratios, query_length, query, location, messages);
    default:
      return -1;
  }
}

}  // namespace quorl
