// Which database gave out an accession, and for what kind of sequence, told by its letters and
// digits alone.
//
// The older databases gave each institution prefixes of its own: "X12345" is a nucleotide sequence
// of one, "AAA12345" a protein of another.
#pragma once

#include <cstdint>

namespace quorl {

// The classes that callers ask for by name; accession_class.cpp has the table of them all.
enum : uint32_t {
  ACCN_UNKNOWN = 0,               // no accession
  ACCN_GENOME_PROJECT_PART = 17,  // before such projects had accessions of their own
  // With prefixes that nobody is known to have.
  ACCN_OTHER_PROTEIN = 41,
  ACCN_OTHER_NUCLEOTIDE = 42,
  ACCN_STRUCTURE = 60,
  ACCN_REFERENCE_PROJECT = 69,
  ACCN_UNASSIGNED = 0x10000,  // bit: the shape is known, the prefix isn't given out
};

uint32_t WHICH_db_accession(const char* text);
uint32_t N_accession(const char* text);  // of "N" and five digits, shared out one by one
bool IS_ntdb_accession(const char* text);
bool IS_protdb_accession(const char* text);

// The choice of an identifier with such an accession; 0 for none.
uint8_t seqid_choice_of_class(uint32_t accession_class);

bool AccnIsSWISSPROT(const char* text);  // "P12345"
bool AccnIsUniProt(const char* text);    // "A1BCD2"
bool ACCN_PIR_FORMAT(const char* text);  // "A12345", "S123"
bool ACCN_1_5_FORMAT(const char* text);  // a letter and five digits

// Never true: N_accession tells who gave out an accession of that form.
constexpr bool NAccnIsMARDECK(const char*) { return false; }
constexpr bool NAccnIsEMBL(const char*) { return false; }
constexpr bool NAccnIsDDBJ(const char*) { return false; }

}  // namespace quorl
