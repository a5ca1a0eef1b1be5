// The top record of every sequence file: one sequence, or a set of entries with a class,
// descriptors and annotations of its own.
#pragma once

#include "objects/forward.h"
#include "objects/index_block.h"

namespace quorl {

enum : uint8_t { ENTRY_SEQ = 1, ENTRY_SET };
enum : uint8_t {
  SETCLASS_NOT_SET = 0,
  SETCLASS_NUC_PROT = 1,
  SETCLASS_SEGSET = 2,
  SETCLASS_CONSET = 3,
  SETCLASS_PARTS = 4,
  SETCLASS_KXBB = 5,
  SETCLASS_KX = 6,
  SETCLASS_MARDECK = 7,
  SETCLASS_PIR = 8,
  SETCLASS_PUB_SET = 9,
  SETCLASS_EQUIV = 10,
  SETCLASS_SWISSPROT = 11,
  SETCLASS_PDB_ENTRY = 12,
  SETCLASS_MUT_SET = 13,
  SETCLASS_POP_SET = 14,
  SETCLASS_PHY_SET = 15,
  SETCLASS_ECO_SET = 16,
  SETCLASS_GEN_PROD_SET = 17,
  SETCLASS_WGS_SET = 18,
  SETCLASS_NAMED_ANNOT = 19,
  SETCLASS_NAMED_ANNOT_PROD = 20,
  SETCLASS_READ_SET = 21,
  SETCLASS_PAIRED_END_READS = 22,
  SETCLASS_OTHER = 255
};

struct BioseqSet {
  ObjectId* id;
  Dbtag* coll;
  int16_t level;   // -32768 when there is none
  uint8_t class_;  // SETCLASS_...
  char* release;
  Date* date;
  SeqDescr* descr;
  SeqEntry* seq_set;  // the members
  SeqAnnot* annot;
  IndexBlock index;
  SeqEntry* entry;  // the node that wraps this set
};

bool SeqSetAsnLoad();
// Loads the sequence types and the residue alphabets; programs call it once at their start.
bool SeqEntryLoad();

BioseqSet* BioseqSetNew();
BioseqSet* BioseqSetFree(BioseqSet*);
BioseqSet* BioseqSetAsnRead(AsnIo*, AsnType*);
bool BioseqSetAsnWrite(const BioseqSet*, AsnIo*, AsnType*);
SeqEntry* SeqEntryNew();
SeqEntry* SeqEntryFree(SeqEntry*);
SeqEntry* SeqEntryAsnRead(AsnIo*, AsnType*);
bool SeqEntryAsnWrite(const SeqEntry*, AsnIo*, AsnType*);
uint16_t entry_item_type(const SeqEntry*);  // OBJ_BIOSEQ or OBJ_BIOSEQSET, by what it wraps
// Reads the entries that a set or a submission holds. They know it as their parent.
bool read_member_entries(AsnIo*, AsnType*, SeqEntry** members, uint16_t parent_type, void* parent);
// With `parts`, the members go too; without, only what they hold.
BioseqSet* BioseqSetFreeComponents(BioseqSet*, bool parts);
SeqEntry* SeqEntryFreeComponents(SeqEntry*);
int16_t BioseqSetLabel(const BioseqSet*, char* buffer, int16_t length, uint8_t kind);
int16_t SeqEntryLabel(const SeqEntry*, char* buffer, int16_t length, uint8_t kind);

}  // namespace quorl
