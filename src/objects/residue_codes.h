// The residue alphabets, described as data: a table gives each value its symbol, name and
// complement, a map converts the values of one alphabet into another.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  SEQCODE_IUPACNA = 1,
  SEQCODE_IUPACAA = 2,
  SEQCODE_ZORV2NA = 3,
  SEQCODE_ZORV4NA = 4,
  SEQCODE_ZORV8NA = 5,
  SEQCODE_ZORVPNA = 6,
  SEQCODE_ZORV8AA = 7,
  SEQCODE_ZORVEAA = 8,
  SEQCODE_ZORVPAA = 9,
  SEQCODE_IUPACAA3 = 10,
  SEQCODE_ZORVSTDAA = 11,
  SEQCODE_GAP = 12  // not an alphabet: the data is a SeqGap
};

struct SeqCodeTable {
  uint8_t code;  // SEQCODE_...
  uint8_t num;   // number of values
  bool one_letter;
  uint8_t start_at;  // the value of index 0
  char* letters;     // when one_letter
  char** symbols;    // when not one_letter
  char** names;
  uint8_t* comps;  // complements, or null
  SeqCodeTable* next;
};

struct SeqMapTable {
  uint8_t from, to;  // SEQCODE_...
  uint8_t num, start_at;
  uint8_t* table;  // kNoResidue where `to` has no value
  SeqMapTable* next;
};
inline constexpr uint8_t kNoResidue = 255;

struct SeqCodeSet {
  SeqCodeTable* codes;
  SeqMapTable* maps;
};

bool SeqCodeAsnLoad();

SeqCodeTable* SeqCodeTableNew();
SeqCodeTable* SeqCodeTableFree(SeqCodeTable*);
SeqCodeTable* SeqCodeTableAsnRead(AsnIo*, AsnType*);
bool SeqCodeTableAsnWrite(const SeqCodeTable*, AsnIo*, AsnType*);
SeqMapTable* SeqMapTableNew();
SeqMapTable* SeqMapTableFree(SeqMapTable*);
SeqMapTable* SeqMapTableAsnRead(AsnIo*, AsnType*);
bool SeqMapTableAsnWrite(const SeqMapTable*, AsnIo*, AsnType*);
SeqCodeSet* SeqCodeSetNew();
SeqCodeSet* SeqCodeSetFree(SeqCodeSet*);
SeqCodeSet* SeqCodeSetAsnRead(AsnIo*, AsnType*);
bool SeqCodeSetAsnWrite(const SeqCodeSet*, AsnIo*, AsnType*);

// The process's alphabets and maps, loaded by the first call.
SeqCodeSet* SeqCodeSetLoad();
SeqCodeTable* SeqCodeTableFindObj(uint8_t code);
SeqMapTable* SeqMapTableFindObj(uint8_t to, uint8_t from);  // the target comes first

}  // namespace quorl
