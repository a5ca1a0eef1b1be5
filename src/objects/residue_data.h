// The residues of a sequence in one of the alphabets, gaps, and the pieces of a delta sequence.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : int32_t {
  GAP_UNKNOWN = 0,
  GAP_FRAGMENT = 1,
  GAP_CLONE = 2,
  GAP_SHORT_ARM = 3,
  GAP_HETEROCHROMATIN = 4,
  GAP_CENTROMERE = 5,
  GAP_TELOMERE = 6,
  GAP_REPEAT = 7,
  GAP_CONTIG = 8,
  GAP_OTHER = 255
};
enum : int32_t { LINKAGE_UNLINKED = 0, LINKAGE_LINKED = 1, LINKAGE_OTHER = 255 };

struct SeqGap {
  int32_t type;     // GAP_...
  int32_t linkage;  // LINKAGE_...
};

struct SeqLit {
  int32_t length;
  IntFuzz* fuzz;
  uint8_t seq_data_type;  // SEQCODE_...
  void* seq_data;         // a ByteStore, or a SeqGap for SEQCODE_GAP; null for a gap
};

enum : uint8_t { DELTA_LOC = 1, DELTA_LITERAL };

// `alphabet` is a SEQCODE_ constant; the data is a ByteStore, or a SeqGap for SEQCODE_GAP.
void* SeqDataFree(void* data, uint8_t alphabet);
void* SeqDataDup(const void* data, uint8_t alphabet);
void* SeqDataAsnRead(AsnIo*, AsnType*, uint8_t* alphabet, int32_t expected_length);
bool SeqDataAsnWrite(const void* data, uint8_t alphabet, AsnIo*, AsnType*);
// To an XML stream, packed residues go as letters.
bool SeqDataAsnWriteXML(const void* data, uint8_t alphabet, AsnIo*, AsnType*, int32_t length);

SeqGap* SeqGapNew();
SeqGap* SeqGapFree(SeqGap*);
SeqGap* SeqGapAsnRead(AsnIo*, AsnType*);
bool SeqGapAsnWrite(const SeqGap*, AsnIo*, AsnType*);
SeqLit* SeqLitNew();
SeqLit* SeqLitFree(SeqLit*);
SeqLit* SeqLitAsnRead(AsnIo*, AsnType*);
bool SeqLitAsnWrite(const SeqLit*, AsnIo*, AsnType*);
DeltaSeq* DeltaSeqFree(DeltaSeq*);
DeltaSeq* DeltaSeqAsnRead(AsnIo*, AsnType*);
bool DeltaSeqAsnWrite(const DeltaSeq*, AsnIo*, AsnType*);
DeltaSeq* DeltaSeqSetFree(DeltaSeq*);
DeltaSeq* DeltaSeqSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool DeltaSeqSetAsnWrite(const DeltaSeq*, AsnIo*, AsnType* set, AsnType* element);

}  // namespace quorl
