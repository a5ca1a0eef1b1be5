// What the data model tells the object manager: the types that it can handle, the records that it
// makes and the records that it frees. The object manager implements these functions; declaring
// them here keeps the rest of it out of the records' modules.
#pragma once

#include "runtime/types.h"

namespace quorl {

// Item types: the kinds of record that the object manager knows.
enum : uint16_t {
  OBJ_ALL = 0,  // in searches: any type
  OBJ_SEQENTRY = 1,
  OBJ_BIOSEQ = 2,
  OBJ_BIOSEQSET = 3,
  OBJ_SEQDESC = 4,
  OBJ_SEQANNOT = 5,
  OBJ_ANNOTDESC = 6,
  OBJ_SEQFEAT = 7,
  OBJ_SEQALIGN = 8,
  OBJ_SEQGRAPH = 9,
  OBJ_SEQSUB = 10,
  OBJ_SUBMIT_BLOCK = 11,
  OBJ_SEQSUB_CONTACT = 12,
  OBJ_BIOSEQ_MAPFEAT = 14,
  OBJ_BIOSEQ_SEG = 15,
  OBJ_SEQHIST = 16,
  OBJ_SEQHIST_ALIGN = 17,
  OBJ_BIOSEQ_DELTA = 18,
  OBJ_PUB = 20,
  OBJ_SEQFEAT_CIT = 21,
  OBJ_SEQSUB_CIT = 22,
  OBJ_PHARLIT_ENTRY = 23,
  OBJ_PUB_SET = 24,
  OBJ_SEQLOC = 25,
  OBJ_SEQID = 26,
  OBJ_SEQCODE = 27,
  OBJ_SEQCODE_SET = 28,
  OBJ_GENETIC_CODE = 29,
  OBJ_GENETIC_CODE_SET = 30,
  OBJ_TEXT_REPORT = 31,
  OBJ_FASTA = 32,
  OBJ_TULMEX_PICTURE = 33,
  OBJ_PROJECT = 34,
  OBJ_MAX = 35,  // one more than the last type
};

// The operations through which the object manager handles a record without knowing its type.
using RecordNew = void* (*)();
using RecordAsnRead = void* (*)(AsnIo*, AsnType*);
using RecordAsnWrite = bool (*)(const void* record, AsnIo*, AsnType*);
using RecordFree = void* (*)(void* record);  // always null
using RecordLabel = int16_t (*)(const void* record, char* buffer, int16_t length, uint8_t kind);
using RecordSubtype = int16_t (*)(const void* record);

// Registers a type; returns its code, 0 on failure.
uint16_t ObjMgrTypeLoad(uint16_t type, const char* asn_name, const char* label, const char* name,
                        AsnType* node, RecordNew, RecordAsnRead, RecordAsnWrite, RecordFree,
                        RecordLabel, RecordSubtype);

// The object manager's lock. A thread may take it again, and unlocks as often.
struct ObjMgr* ObjMgrWriteLock();
bool ObjMgrUnlock();

bool ObjMgrAdd(uint16_t type, void* data);
bool ObjMgrDelete(uint16_t type, void* data);  // false when the record was not registered
bool ObjMgrConnect(uint16_t type, void* data, uint16_t parent_type, void* parent);

// Sequences and sets are also found by identifier, so they register with the sequence manager.
// SeqMgrDelete comes first when one is freed: from then on no thread finds it, nor a set's members.
bool SeqMgrAdd(uint16_t type, void* data);
bool SeqMgrDelete(uint16_t type, void* data);
bool SeqMgrSeqEntry(uint16_t type, void* data, ValNode* entry);  // `entry` wraps the record

// While a thread reads a record, the sequences in it are its own: others would miss what is still
// to come, and a damaged record is freed again.
class ReadingRecord {
 public:
  ReadingRecord();
  ~ReadingRecord();
  ReadingRecord(const ReadingRecord&) = delete;
  ReadingRecord& operator=(const ReadingRecord&) = delete;
};

}  // namespace quorl
