// Residues and their alphabets: symbols, complements, conversion of one residue, and the fast
// expansion of packed nucleotides.
#pragma once

#include <cstddef>
#include <cstdint>

#include "objects/residue_codes.h"

namespace quorl {

SeqCodeTable* SeqCodeTableFind(uint8_t code);
SeqMapTable* SeqMapTableFind(uint8_t to, uint8_t from);  // the target comes first

// Lookups in a code table: 255 or null for a residue or symbol that it doesn't have.
bool OneLetterCode(const SeqCodeTable* table);
uint8_t FirstResidueInCode(const SeqCodeTable* table);
uint8_t LastResidueInCode(const SeqCodeTable* table);
uint8_t GetIndexForResidue(const SeqCodeTable* table, uint8_t residue);
uint8_t GetSymbolForResidue(const SeqCodeTable* table, uint8_t residue);
uint8_t GetResidueForSymbol(const SeqCodeTable* table, uint8_t symbol);
const char* GetLongSymbolForResidue(const SeqCodeTable* table, uint8_t residue);
uint8_t GetResidueForLongSymbol(const SeqCodeTable* table, const char* symbol);
const char* GetNameForResidue(const SeqCodeTable* table, uint8_t residue);
uint8_t SeqCodeTableComp(const SeqCodeTable* table, uint8_t residue);

// The residue in the map's target alphabet, 255 for none. Where the target has two bits, an
// ambiguous nucleotide becomes one of its members, drawn by Qel_RandomNum once for each residue.
uint8_t SeqMapTableConvert(const SeqMapTable* map, uint8_t residue);
// The extended amino-acid letter of a residue, 0 when it has none.
uint8_t extended_letter(uint8_t alphabet, uint8_t residue);
// The two-bit value of a four-bit one; false when it had to be drawn.
bool Convert4NaRandom(uint8_t four_bit, uint8_t* two_bit);

bool IsNASeqCode(uint8_t code);
bool IsAASeqCode(uint8_t code);
uint8_t GetGapCode(uint8_t code);  // what stands for an unknown residue; 255 for none

// How an alphabet is stored: the first residue stands in the highest bits of a byte.
constexpr int residues_per_byte(uint8_t code) {
  return code == SEQCODE_ZORV2NA ? 4 : code == SEQCODE_ZORV4NA ? 2 : 1;
}
constexpr size_t stored_bytes(uint8_t code, size_t length) {
  return (length + residues_per_byte(code) - 1) / residues_per_byte(code);
}

// Expand `count` packed bytes and give the end of the output. Four-bit values keep their meaning:
// a set of A 1, C 2, G 4, T 8. Unless told otherwise, a gap (0) becomes N (15).
char* MapNa2ByteToIUPACString(const uint8_t* packed, char* letters, size_t count);
char* MapNa4ByteToIUPACString(const uint8_t* packed, char* letters, size_t count);
char* MapNa4ByteToIUPACplusGapString(const uint8_t* packed, char* letters, size_t count);
uint8_t* MapNa2ByteToNa4String(const uint8_t* packed, uint8_t* packed4, size_t count);
uint8_t* MapNa2ByteTo4BitString(const uint8_t* packed, uint8_t* values, size_t count);
uint8_t* MapNa4ByteTo4BitString(const uint8_t* packed, uint8_t* values, size_t count);
// The reverse complement of two-bit data.
char* reverse_complement_letters(const uint8_t* packed, char* letters, size_t count);

}  // namespace quorl
