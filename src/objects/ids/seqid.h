// Sequence identifiers as text, their comparison and the choice of the best one of a chain.
//
// The text form is the FASTA identifier syntax: a tag, then the fields of that kind, separated by
// "|", as in "vq|X00001.1|NAME". A chain of identifiers names one sequence.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "objects/location.h"

namespace quorl {

inline constexpr int kSeqIdKinds = 21;  // the choices of a SeqId, with 0 for "not set"

// What SeqIdWrite writes. A value from 32 to 127 writes the short form with that character as the
// separator; 127 stands for the tab character.
enum SeqIdTextFormat : uint8_t {
  SEQID_TEXT_FASTA_SHORT = 1,         // this identifier: tag and fields
  SEQID_TEXT_FASTA_LONG = 2,          // the chain's kx numbers, then its best other identifier
  SEQID_TEXT_LOCUS = 3,               // name, else accession
  SEQID_TEXT_ACCESSION = 4,           // the same as SEQID_TEXT_ACC_ONLY
  SEQID_TEXT_ACC_VERSION = 5,         // accession.version
  SEQID_TEXT_ACC_ONLY = 6,            // accession
  SEQID_TEXT_REPORT = 7,              // accession.version; a general identifier as db:tag
  SEQID_TEXT_FASTA_LONG_GENERAL = 8,  // the long form that prefers general identifiers
  SEQID_TEXT_FASTA_ALL = 9,           // every identifier of the chain, joined by "|"
};

// Writes into `buffer` and returns the end of the text, never its start, but for format 9. A text
// of more than size - 2 characters is cut and ends with ">".
char* SeqIdWrite(const SeqId* ids, char* buffer, uint8_t format, size_t size);
char* SeqIdPrint(const SeqId* ids, char* buffer, uint8_t format);  // a buffer of 255 bytes
size_t SeqIdLabelLen(const SeqId* ids, uint8_t format);            // a size that surely suffices
char* SeqIdWholeLabel(const SeqId* ids, uint8_t format);           // uncut, owned by the caller
std::string seqid_text(const SeqId* ids, uint8_t format);          // uncut
std::string single_id_text(const SeqId& id, uint8_t format);       // without the rest of its chain

// The chain that a FASTA identifier text names; null when its first identifier is not valid.
// `unread` receives what stands behind the last valid one, or "".
SeqId* SeqIdParse(const char* text, const char** unread = nullptr);
// The same for what a user wrote: a bare name becomes a local identifier. Null for no text.
SeqId* MakeSeqID(const char* text);
SeqId* local_id_make(const char* text);

// The key of an identifier: a number (true), or a new text (false), or neither (false, null).
bool GetAccessionVersionFromSeqId(const SeqId* id, int32_t* number, char** text, bool with_version);
bool GetAccessionFromSeqId(const SeqId* id, int32_t* number, char** text);

// Ranks: one for each choice, lower is better, 255 is never chosen.
uint8_t SeqIdBestRank(uint8_t* ranks, int count);  // copies the usual ranks, returns their number
SeqId* SeqIdSelect(const SeqId* ids, const uint8_t* ranks, int count);
SeqId* SeqIdFindBest(const SeqId* ids, uint8_t preferred);  // `preferred`: a choice, or 0
int32_t kx_number(const SeqId* ids);                        // the chain's kx number, 0 for none
SeqId* SeqIdFindBestAccession(const SeqId* ids);            // a kx number only as the last resort
SeqId* SeqIdFindWorst(const SeqId* ids);

enum SeqIdComparison : uint8_t {
  SEQID_COMP_DIFFERENT = 0,
  SEQID_COMP_UNCERTAIN = 1,  // of different kinds, or not enough data
  SEQID_COMP_SAME = 2,
};
uint8_t SeqIdComp(const SeqId* a, const SeqId* b);
bool SeqIdMatch(const SeqId* a, const SeqId* b);
// The same, but this tells "gene1" from "GENE1", which a database may both have.
bool has_same_spelling(const SeqId* a, const SeqId* b);
// Stops with false at the first identifier of the chain that is surely another one.
bool SeqIdIn(const SeqId* id, const SeqId* chain);
// 1-based place of the first identifier of the list that is the same; 0 when none is.
int32_t SeqIdOrderInList(const SeqId* id, const SeqId* list);

// Drops the name of a text identifier that has an accession; gives the identifier.
SeqId* SeqIdStripLocus(SeqId* id);

// Does a general identifier belong to a database that only tracks submissions? True for null.
bool IsSkippableDbtag(const Dbtag* tag);

// The name and accession of an identifier; null for a kind that has none.
const TextSeqId* text_id(const SeqId* id);

}  // namespace quorl
