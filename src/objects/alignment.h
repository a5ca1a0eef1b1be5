// The alignment record in which the whole system hands results around: scores, and one of seven
// kinds of segments.
#pragma once

#include "objects/forward.h"
#include "objects/index_block.h"

namespace quorl {

enum : uint8_t {
  ALIGN_NOT_SET = 0,
  ALIGN_GLOBAL = 1,
  ALIGN_DIAGS = 2,
  ALIGN_PARTIAL = 3,
  ALIGN_DISC = 4,
  ALIGN_OTHER = 255
};
enum : uint8_t {
  SEGS_DENDIAG = 1,
  SEGS_DENSEG,
  SEGS_STD,
  SEGS_PACKED,
  SEGS_DISC,
  SEGS_SPLICED,
  SEGS_SPARSE
};

// The head of every index that the alignment utilities hang onto an alignment.
struct AlignIndex {
  uint8_t kind;
  bool (*freefunc)(AlignIndex*);
};

struct SeqAlign {
  uint8_t type;     // ALIGN_...
  uint8_t segtype;  // SEGS_..., which says what `segs` holds
  int16_t dim;      // number of rows, 0 when not set
  Score* score;
  void* segs;  // a DenseDiag, StdSeg or SeqAlign (SEGS_DISC) chain, or one record of the others
  SeqAlign* next;
  SeqLoc* bounds;
  ValNode* id;  // nodes that hold an ObjectId each
  UserObject* ext;
  SeqId* master;     // in memory only
  AlignIndex* saip;  // in memory only, freed by its own freefunc
  IndexBlock index;
  int16_t align_id;  // number given by the object manager, 0 before
};

enum : uint8_t { SCORE_INT = 1, SCORE_REAL = 2 };

struct Score {
  ObjectId* id;     // the score's name
  uint8_t choice;   // SCORE_INT or SCORE_REAL
  DataValue value;  // int_value or real_value
  Score* next;
};

// One ungapped diagonal.
struct DenseDiag {
  int16_t dim;  // 0 stands for 2
  SeqId* id;    // one for each row
  int32_t* starts;
  int32_t len;
  uint8_t* strands;  // one for each row, or null
  Score* scores;
  DenseDiag* next;
};

struct DenseSeg {
  int16_t dim;  // 0 stands for 2
  int32_t numseg;
  SeqId* ids;
  int32_t* starts;   // dim x numseg, segment after segment; -1 is a gap
  int32_t* lens;     // numseg
  uint8_t* strands;  // laid out like starts, or null
  Score* scores;
};

struct StdSeg {
  int16_t dim;
  SeqId* ids;
  SeqLoc* loc;  // one for each row
  Score* scores;
  StdSeg* next;
};

struct PackSeg {
  int16_t dim;  // 0 stands for 2
  int32_t numseg;
  SeqId* ids;
  int32_t* starts;     // one for each row
  ByteStore* present;  // dim x numseg bits
  int32_t* lens;       // numseg
  uint8_t* strands;    // one for each row, or null
  Score* scores;
};

bool SeqAlignAsnLoad();

SeqAlign* SeqAlignNew();
SeqAlign* SeqAlignFree(SeqAlign*);
SeqAlign* SeqAlignAsnRead(AsnIo*, AsnType*);
bool SeqAlignAsnWrite(const SeqAlign*, AsnIo*, AsnType*);
SeqAlign* SeqAlignSetNew();
SeqAlign* SeqAlignSetFree(SeqAlign*);
SeqAlign* SeqAlignSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool SeqAlignSetAsnWrite(const SeqAlign*, AsnIo*, AsnType* set, AsnType* element);
SeqAlign* SpecialSeqAlignSetAsnRead(AsnIo*, AsnType*);  // the set inside a SEGS_DISC alignment
bool SpecialSeqAlignSetAsnWrite(const SeqAlign*, AsnIo*, AsnType*);
bool GenericSeqAlignSetAsnWrite(const SeqAlign*, AsnIo*);
AlignIndex* SeqAlignIndexFree(AlignIndex*);
// "lcl|a,lcl|b,...": the rows of the first segment.
int16_t SeqAlignLabel(const SeqAlign*, char* buffer, int16_t length, uint8_t kind);
int16_t SeqHistAlignLabel(const SeqAlign*, char* buffer, int16_t length, uint8_t kind);

// A score set is the chain.
Score* ScoreNew();
Score* ScoreSetFree(Score*);
Score* ScoreSetAsnRead(AsnIo*, AsnType*);
bool ScoreSetAsnWrite(const Score*, AsnIo*, AsnType*);

DenseDiag* DenseDiagNew();
DenseDiag* DenseDiagFree(DenseDiag*);
DenseDiag* DenseDiagAsnRead(AsnIo*, AsnType*);
bool DenseDiagAsnWrite(const DenseDiag*, AsnIo*, AsnType*);
DenseSeg* DenseSegNew();
DenseSeg* DenseSegFree(DenseSeg*);
DenseSeg* DenseSegAsnRead(AsnIo*, AsnType*);
bool DenseSegAsnWrite(const DenseSeg*, AsnIo*, AsnType*);
StdSeg* StdSegNew();
StdSeg* StdSegFree(StdSeg*);
StdSeg* StdSegAsnRead(AsnIo*, AsnType*);
bool StdSegAsnWrite(const StdSeg*, AsnIo*, AsnType*);
PackSeg* PackSegNew();
PackSeg* PackSegFree(PackSeg*);
PackSeg* PackSegAsnRead(AsnIo*, AsnType*);
bool PackSegAsnWrite(const PackSeg*, AsnIo*, AsnType*);

}  // namespace quorl
