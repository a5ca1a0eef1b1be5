// Genetic codes: which amino acid each of the 64 codons stands for, and which codons may start
// translation.
//
// A GeneticCode is a node (choice GENETIC_CODE) whose data is a list of entries, and whose `next`
// is the next code of the table.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  GENCODE_NAME = 1,
  GENCODE_ID,
  GENCODE_ZORVEAA,  // 64 letters, "*" for a stop, codons in the order TTT, TTC, TTA, TTG, TCT ...
  GENCODE_ZORV8AA,
  GENCODE_ZORVSTDAA,
  GENCODE_SZORVEAA,  // 64 marks, "M" for a start codon
  GENCODE_SZORV8AA,
  GENCODE_SZORVSTDAA,
  GENETIC_CODE = 254
};

GeneticCode* GeneticCodeNew();
// Frees one code, or a bare list of entries, and takes it out of the process's table.
GeneticCode* GeneticCodeFree(GeneticCode*);
GeneticCode* GeneticCodeAsnRead(AsnIo*, AsnType*);
bool GeneticCodeAsnWrite(const GeneticCode*, AsnIo*, AsnType*);

// The codes that are read join the process's table.
GeneticCode* GeneticCodeTableAsnRead(AsnIo*, AsnType*);
bool GeneticCodeTableAsnWrite(const GeneticCode*, AsnIo*, AsnType*);
GeneticCode* GeneticCodeTableLoad();

// By name when one is given, else by number; null when there is none.
GeneticCode* GeneticCodeFind(int32_t id, const char* name);

}  // namespace quorl
