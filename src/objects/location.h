// How the system names a sequence (SeqId) and a place on one or more sequences (SeqLoc).
// Positions are 0-based, and both ends of an interval belong to it.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  SEQID_LOCAL = 1,
  SEQID_KXBBSQ,
  SEQID_KXBBMT,
  SEQID_KXIM,
  SEQID_MARDECK,
  SEQID_EMBL,
  SEQID_PIR,
  SEQID_SWISSPROT,
  SEQID_PATENT,
  SEQID_OTHER,
  SEQID_GENERAL,
  SEQID_KX,
  SEQID_DDBJ,
  SEQID_PRF,
  SEQID_PDB,
  SEQID_TPV,
  SEQID_TPE,
  SEQID_TPD,
  SEQID_HARNIX,
  SEQID_NAMED_ANNOT_TRACK
};
enum : uint8_t {
  SEQLOC_NULL = 1,
  SEQLOC_EMPTY,
  SEQLOC_WHOLE,
  SEQLOC_INT,
  SEQLOC_PACKED_INT,
  SEQLOC_PNT,
  SEQLOC_PACKED_PNT,
  SEQLOC_MIX,
  SEQLOC_EQUIV,
  SEQLOC_BOND,
  SEQLOC_FEAT
};
enum : uint8_t {
  STRAND_UNKNOWN = 0,
  STRAND_PLUS = 1,
  STRAND_MINUS = 2,
  STRAND_BOTH = 3,
  STRAND_BOTH_REV = 4,
  STRAND_OTHER = 255
};

struct SeqInt {
  int32_t from, to;
  uint8_t strand;  // STRAND_...
  SeqId* id;
  IntFuzz *if_from, *if_to;  // null when the end is exact
};

struct SeqPnt {
  int32_t point;
  uint8_t strand;
  SeqId* id;
  IntFuzz* fuzz;
};

// Up to 100 points; more stand in further blocks. Only the first block has id, fuzz and strand.
struct PackSeqPnt {
  SeqId* id;
  IntFuzz* fuzz;
  uint8_t strand;
  uint8_t used;  // points in this block
  int32_t pnts[100];
  PackSeqPnt* next;
};

struct SeqBond {
  SeqPnt *a, *b;
};

struct TextSeqId {
  char *name, *accession, *release;
  int16_t version;  // kNoVersion when there is none
};
inline constexpr int16_t kNoVersion = -32768;

struct PatentSeqId {
  int32_t seqid;  // number of the sequence in the patent
  IdPat* cit;
};

struct Kxim {
  int32_t id;
  char *db, *release;
};

struct PDBSeqId {
  char* mol;
  uint8_t chain;  // a blank when there is none
  Date* rel;
};

bool SeqLocAsnLoad();

// SeqIdFree and SeqLocFree free one node; the ...SetFree functions free a chain.
SeqId* SeqIdFree(SeqId*);
SeqId* SeqIdAsnRead(AsnIo*, AsnType*);
bool SeqIdAsnWrite(const SeqId*, AsnIo*, AsnType*);
SeqLoc* SeqLocFree(SeqLoc*);
SeqLoc* SeqLocAsnRead(AsnIo*, AsnType*);
bool SeqLocAsnWrite(const SeqLoc*, AsnIo*, AsnType*);
SeqId* SeqIdSetFree(SeqId*);
SeqId* SeqIdSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool SeqIdSetAsnWrite(const SeqId*, AsnIo*, AsnType* set, AsnType* element);
SeqLoc* SeqLocSetFree(SeqLoc*);
SeqLoc* SeqLocSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool SeqLocSetAsnWrite(const SeqLoc*, AsnIo*, AsnType* set, AsnType* element);
SeqInt* SeqIntNew();
SeqInt* SeqIntFree(SeqInt*);
SeqInt* SeqIntAsnRead(AsnIo*, AsnType*);
bool SeqIntAsnWrite(const SeqInt*, AsnIo*, AsnType*);
SeqPnt* SeqPntNew();
SeqPnt* SeqPntFree(SeqPnt*);
SeqPnt* SeqPntAsnRead(AsnIo*, AsnType*);
bool SeqPntAsnWrite(const SeqPnt*, AsnIo*, AsnType*);
PackSeqPnt* PackSeqPntNew();
PackSeqPnt* PackSeqPntFree(PackSeqPnt*);
PackSeqPnt* PackSeqPntAsnRead(AsnIo*, AsnType*);
bool PackSeqPntAsnWrite(const PackSeqPnt*, AsnIo*, AsnType*);
SeqBond* SeqBondNew();
SeqBond* SeqBondFree(SeqBond*);
SeqBond* SeqBondAsnRead(AsnIo*, AsnType*);
bool SeqBondAsnWrite(const SeqBond*, AsnIo*, AsnType*);
TextSeqId* TextSeqIdNew();
TextSeqId* TextSeqIdFree(TextSeqId*);
TextSeqId* TextSeqIdAsnRead(AsnIo*, AsnType*);
bool TextSeqIdAsnWrite(const TextSeqId*, AsnIo*, AsnType*);
PatentSeqId* PatentSeqIdNew();
PatentSeqId* PatentSeqIdFree(PatentSeqId*);
PatentSeqId* PatentSeqIdAsnRead(AsnIo*, AsnType*);
bool PatentSeqIdAsnWrite(const PatentSeqId*, AsnIo*, AsnType*);
Kxim* KximNew();
Kxim* KximFree(Kxim*);
Kxim* KximAsnRead(AsnIo*, AsnType*);
bool KximAsnWrite(const Kxim*, AsnIo*, AsnType*);
PDBSeqId* PDBSeqIdNew();
PDBSeqId* PDBSeqIdFree(PDBSeqId*);
PDBSeqId* PDBSeqIdAsnRead(AsnIo*, AsnType*);
bool PDBSeqIdAsnWrite(const PDBSeqId*, AsnIo*, AsnType*);

SeqId* SeqIdDup(const SeqId*);     // one identifier
SeqId* SeqIdSetDup(const SeqId*);  // a chain
int16_t SeqIdLabel(const SeqId*, char* buffer, int16_t length, uint8_t kind);

SeqLoc* SeqLocCopy(const SeqLoc*);
int16_t SeqLocLabel(const SeqLoc*, char* buffer, int16_t length, uint8_t kind);
SeqLoc* SeqLocMixAsnRead(AsnIo*, AsnType*);
bool SeqLocMixAsnWrite(const SeqLoc*, AsnIo*, AsnType*);
SeqLoc* SeqLocEquivAsnRead(AsnIo*, AsnType*);
bool SeqLocEquivAsnWrite(const SeqLoc*, AsnIo*, AsnType*);
// Packed intervals are a chain of SEQLOC_INT nodes.
SeqLoc* PackSeqIntAsnRead(AsnIo*, AsnType*);
bool PackSeqIntAsnWrite(const SeqLoc*, AsnIo*, AsnType*);

int32_t PackSeqPntNum(const PackSeqPnt*);
int32_t PackSeqPntGet(const PackSeqPnt*, int32_t index);  // -1 outside
bool PackSeqPntPut(PackSeqPnt*, int32_t point);

}  // namespace quorl
