// Writes sequences in FASTA form: ">", identifier, a blank, the definition line, then the residues
// in lines of a fixed length.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "objects/forward.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

// The pieces that an output procedure receives.
enum FastaPiece : int16_t {
  FASTA_ID = 1,
  FASTA_DEFLINE = 2,
  FASTA_SEQLINE = 3,
  FASTA_EOS = 4,       // the end of a sequence
  FASTA_FORMATDB = 5,  // the end of a nucleotide in database mode, in place of its lines
};
using FastaOutputProc = bool (*)(Bioseq* sequence, int16_t piece, const char* text, int32_t length,
                                 void* user_data);

struct FastaWriteState {
  int32_t line_length = 80;   // residues, 0 for one unbroken line
  void* user_data = nullptr;  // for the output procedure: an open file for the built-in ones
  FastaOutputProc output_proc = nullptr;
  Bioseq* current_bioseq = nullptr;
  bool bad_input = false;       // a sequence of unknown kind was met
  std::string accession;        // of the last nucleotide, for the proteins behind it
  std::string organism;         // the last one met
  uint8_t id_order = 0;         // rank of the sequence's identifiers
  uint8_t technique = 0;        // TECH_... of the entry that is being visited
  bool expand_virtual = false;  // gap letters in place of "-"
  bool no_sequence = false;     // identifier and definition line only
  bool database_mode = false;
  bool general_ids = false;          // prefer general identifiers
  uint8_t alphabet = 0;              // of protein residues in database mode
  const SeqLoc* location = nullptr;  // only this part of the sequence
};

// Which sequences of an entry are written.
enum FastaSegmentMode : uint8_t {
  FASTA_RAW = 0,       // those with residues of their own
  FASTA_WHOLE = 1,     // all; a segmented sequence as a whole, without its parts
  FASTA_PARTS = 2,     // only the parts of segmented sequences
  FASTA_EXPANDED = 3,  // as FASTA_WHOLE, with gaps as letters
};

// Whole entries: true when any sequence was written.
bool SeqEntryToFasta(SeqEntry* entry, std::FILE* file, bool nucleotide);
bool SeqEntryToFastaEx(SeqEntry* entry, std::FILE* file, bool nucleotide, bool general_ids);
bool SeqEntrysToFasta(SeqEntry* entry, std::FILE* file, bool nucleotide, uint8_t segment_mode);
bool SeqEntrysToFastaXX(SeqEntry* entry, std::FILE* file, bool nucleotide, uint8_t segment_mode,
                        bool general_ids);
bool SeqEntrysToFastaX(SeqEntry* entry, FastaWriteState* state, bool nucleotide,
                       uint8_t segment_mode);
bool SeqEntrysToDefline(SeqEntry* entry, std::FILE* file, bool nucleotide, uint8_t segment_mode);

// One sequence. The raw forms take only sequences with residues of their own.
bool BioseqToFasta(Bioseq* sequence, std::FILE* file, bool nucleotide);
bool BioseqToFastaDump(Bioseq* sequence, std::FILE* file, bool nucleotide);
bool BioseqRawToFasta(Bioseq* sequence, std::FILE* file, bool nucleotide);
bool BioseqRawToFastaExtra(Bioseq* sequence, std::FILE* file, int32_t line_length);
bool BioseqRawToFastaExtraEx(Bioseq* sequence, std::FILE* file, int32_t line_length,
                             const SeqLoc* location);
bool BioseqToFastaX(Bioseq* sequence, FastaWriteState* state, bool nucleotide);
bool BioseqRawToFastaX(Bioseq* sequence, FastaWriteState* state, bool nucleotide);

bool FastaFileFunc(Bioseq* sequence, int16_t piece, const char* text, int32_t length,
                   void* user_data);
// The same; cuts an overlong definition line at its last Ctrl-A.
bool FastaDumpFileFunc(Bioseq* sequence, int16_t piece, const char* text, int32_t length,
                       void* user_data);

bool FastaId(const Bioseq* sequence, char* buffer, size_t size);
// The same uncut. A location that is only a part of the sequence shows as "vq|X00001.1|:11-20".
std::string FastaIdX(const Bioseq* sequence, bool general_ids, const SeqLoc* location);
bool FastaDefLine(Bioseq* sequence, char* buffer, size_t size, const char* accession,
                  const char* organism, uint8_t technique);
int16_t GetOrderBySeqId(int16_t choice, bool is_protein);  // lower is better; -1 beyond the kinds

// The port that the lines come from, for the whole sequence or a part of it, and the next line;
// false at the end.
SeqPort* FastaSeqPort(Bioseq* sequence, bool expand_virtual, uint8_t alphabet);
SeqPort* FastaSeqPortEx(Bioseq* sequence, bool expand_virtual, uint8_t alphabet,
                        const SeqLoc* location);
bool FastaSeqLine(SeqPort* port, std::string* line, int32_t line_length, bool nucleotide);
bool FastaSeqLineEx(SeqPort* port, std::string* line, int32_t line_length, bool nucleotide,
                    bool expand_virtual);  // else a virtual part shows as "-"

}  // namespace quorl
