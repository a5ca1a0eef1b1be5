// The definition lines that a sequence database stores with each entry: one for every record that
// was merged into it, chained through `next`.
#pragma once

#include "objects/forward.h"

namespace quorl {

struct QuorlDefLine {
  QuorlDefLine* next;
  char* title;
  SeqId* seqid;
  int32_t taxid;         // 0 when unknown
  ValNode* memberships;  // 32-bit words: bit n, from 1, is bit (n-1) % 32 of word (n-1) / 32
  ValNode* links;        // the same
  ValNode* other_info;   // integers; a protein's identity group comes first
};

bool fdlobjAsnLoad();

QuorlDefLine* QuorlDefLineNew();
QuorlDefLine* QuorlDefLineFree(QuorlDefLine*);
QuorlDefLine* QuorlDefLineAsnRead(AsnIo*, AsnType*);
bool QuorlDefLineAsnWrite(const QuorlDefLine*, AsnIo*, AsnType*);
QuorlDefLine* QuorlDefLineSetFree(QuorlDefLine*);
QuorlDefLine* QuorlDefLineSetAsnRead(AsnIo*, AsnType*);
bool QuorlDefLineSetAsnWrite(const QuorlDefLine*, AsnIo*, AsnType*);

}  // namespace quorl
