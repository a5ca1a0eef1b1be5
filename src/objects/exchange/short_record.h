// A sequence in its shortest exchange form, and the writer that streams one straight from memory.
#pragma once

#include "objects/forward.h"

namespace quorl {

struct TSeq {
  TSeq* next;
  uint32_t present_bits;  // kx, taxid
  uint16_t seqtype;       // 1 nucleotide, 2 protein
  int32_t kx;
  char *accver, *sid, *local;
  int32_t taxid;
  char *orgname, *defline;
  int32_t length;
  char* sequence;
};

bool objtseqAsnLoad();

TSeq* TSeqNew();
TSeq* TSeqFree(TSeq*);
TSeq* TSeqAsnRead(AsnIo*, AsnType*);
bool TSeqAsnWrite(const TSeq*, AsnIo*, AsnType*);
TSeq* TSeqSetFree(TSeq*);
TSeq* TSeqSetAsnRead(AsnIo*, AsnType*);
bool TSeqSetAsnWrite(const TSeq*, AsnIo*, AsnType*);

TSeq* BioseqToTSeq(Bioseq*);
TSeq* BioseqToMiniTSeq(Bioseq*);  // without residues
// Residues go from the sequence to the stream in pieces; text and XML streams only.
bool BioseqAsnWriteAsTSeq(Bioseq*, AsnIo*, AsnType*);
bool StreamTSeq(void* bioseq, AsnIo*);

}  // namespace quorl
