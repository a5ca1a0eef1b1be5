// Reads sequences in FASTA form, one record for each call, from a file or from text in memory.
//
// A record is a definition line (">", identifier, title) and the residues behind it. Lines that
// begin with "#" or "!" in a file are comments.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "objects/forward.h"

namespace quorl {

// Where records come from: an open file, or a text with the position of the next record, which
// becomes null at its end.
struct FastaInput {
  std::FILE* file = nullptr;  // or
  const char* text = nullptr;
};

struct FastaReadOptions {
  bool nucleotide = false;
  bool parse_ids = true;  // take the identifier from the definition line
  // Identifiers that the reader makes up: the next number with the prefix. Trusted ones are not
  // compared with those of loaded sequences.
  bool trusted_ids = false;
  const char* prefix = nullptr;
  int32_t* counter = nullptr;
  // Makes the record known to the object manager, so that it can be found by its identifier.
  bool register_record = true;
};

// What a caller may want to know besides the record. Texts and locations belong to the caller.
struct FastaReadResults {
  char** removed = nullptr;       // what was left out, as text; null when nothing was
  SeqLoc** lower_case = nullptr;  // intervals of lower-case letters; untouched when there are none
  char* ended_by = nullptr;  // the character that ended the record, 255 for the end of the file
};

// The next record, or null when none begins here or reading failed.
SeqEntry* FastaToSeqEntryInternalExEx(FastaInput& input, const FastaReadOptions& options,
                                      const FastaReadResults& results = {});

// The same with made-up identifiers that no loaded sequence has; the outputs may be null.
SeqEntry* FastaToSeqEntryInternal(FastaInput& input, bool nucleotide, char** removed,
                                  bool parse_ids, char* ended_by);
SeqEntry* FastaToSeqEntryInternalEx(FastaInput& input, bool nucleotide, char** removed,
                                    bool parse_ids, char* ended_by, const char* prefix,
                                    int32_t* counter, SeqLoc** lower_case);

// The usual forms. `next` receives the position behind the record, null at the end of the text.
SeqEntry* FastaToSeqEntry(std::FILE* file, bool nucleotide);
SeqEntry* FastaToSeqEntryEx(std::FILE* file, bool nucleotide, char** removed, bool parse_ids);
SeqEntry* FastaToSeqEntryForDb(std::FILE* file, bool nucleotide, char** removed, bool parse_ids,
                               const char* prefix, int32_t* counter, SeqLoc** lower_case);
SeqEntry* FastaToSeqBuff(const char* text, const char** next, bool nucleotide);
SeqEntry* FastaToSeqBuffEx(const char* text, const char** next, bool nucleotide, char** removed,
                           bool parse_ids);
SeqEntry* FastaToSeqBuffForDb(const char* text, const char** next, bool nucleotide, char** removed,
                              bool parse_ids, const char* prefix, int32_t* counter,
                              SeqLoc** lower_case);

// Only the residues up to the next record, as stored data: one byte for each amino acid, four bits
// for each nucleotide. The intervals of lower-case letters lie on the sequence `id`.
bool FastaReadSequenceInternalEx(FastaInput& input, bool nucleotide, int32_t* length,
                                 ByteStore** residues, const FastaReadResults& results,
                                 const SeqId* id);
bool FastaReadSequenceInternal(FastaInput& input, bool nucleotide, int32_t* length,
                               ByteStore** residues, char** removed, char* ended_by);
bool FastaReadSequence(std::FILE* file, bool nucleotide, int32_t* length, ByteStore** residues,
                       char** removed);
bool FastaReadSequenceMem(const char* text, const char** next, bool nucleotide, int32_t* length,
                          ByteStore** residues, char** removed);

// A local identifier made of a number and a prefix: "7_name".
SeqId* MakeTrustedID(const char* prefix, int32_t* counter);

// The identifiers that a definition line begins with, or null. Warns when the text has more behind
// them, which is lost.
SeqId* id_of_definition(const char* text);
// Warns that a sequence got another identifier than the text of its definition line, which was no
// identifier, and tells how to keep such names. Nothing to warn of when there was no text.
void warn_of_replaced_id(const std::string& text, const SeqId* id,
                         const char* advice = "replace the \"|\"");
// Warns that a file begins without a definition line: it may be no FASTA file.
void warn_of_missing_title(const char* file);

}  // namespace quorl
