// What particular sequence databases attach to a sequence, each as a descriptor of its own kind.
// Lists of texts are list nodes that own one text each.
#pragma once

#include "objects/forward.h"

namespace quorl {

struct EMBLXref {
  uint8_t code;  // the database, unless it has a name
  char* name;
  ValNode* id;  // nodes that hold an ObjectId each
  EMBLXref* next;
};

struct EMBLBlock {
  uint8_t class_;  // 0 not set, 1 standard, 2 unannotated
  uint8_t div;     // 255 when there is none
  Date *creation_date, *update_date;
  ValNode *extra_acc, *keywords;
  EMBLXref* xref;
};

struct SPBlock {
  uint8_t class_;  // 0 not set, 1 standard, 2 preliminary
  ValNode* extra_acc;
  bool imeth;  // the sequence starts with a methionine
  ValNode* plasnm;
  SeqId* seqref;
  ValNode* dbref;  // nodes that hold a Dbtag each
  ValNode* keywords;
  Date *created, *sequpd, *annotupd;
};

struct PirBlock {
  bool had_punct;
  char *host, *source, *summary, *genetic, *includes, *placement, *superfamily;
  char *cross_reference, *date, *seq_raw;
  ValNode* keywords;
  SeqId* seqref;
};

struct VQBlock {
  ValNode *extra_accessions, *keywords;
  char *source, *origin, *date, *div, *taxonomy;
  Date* entry_date;
};

struct PrfExtraSrc {
  char *host, *part, *state, *strain, *taxon;
};

struct PrfBlock {
  PrfExtraSrc* extra_src;
  ValNode* keywords;
};

struct PdbReplace {
  Date* date;
  ValNode* ids;
};

struct PdbBlock {
  Date* deposition;
  char* class_;
  ValNode *compound, *source;
  char* exp_method;
  PdbReplace* replace;
};

bool SeqBlockAsnLoad();

EMBLBlock* EMBLBlockNew();
EMBLBlock* EMBLBlockFree(EMBLBlock*);
EMBLBlock* EMBLBlockAsnRead(AsnIo*, AsnType*);
bool EMBLBlockAsnWrite(const EMBLBlock*, AsnIo*, AsnType*);
SPBlock* SPBlockNew();
SPBlock* SPBlockFree(SPBlock*);
SPBlock* SPBlockAsnRead(AsnIo*, AsnType*);
bool SPBlockAsnWrite(const SPBlock*, AsnIo*, AsnType*);
PirBlock* PirBlockNew();
PirBlock* PirBlockFree(PirBlock*);
PirBlock* PirBlockAsnRead(AsnIo*, AsnType*);
bool PirBlockAsnWrite(const PirBlock*, AsnIo*, AsnType*);
VQBlock* VQBlockNew();
VQBlock* VQBlockFree(VQBlock*);
VQBlock* VQBlockAsnRead(AsnIo*, AsnType*);
bool VQBlockAsnWrite(const VQBlock*, AsnIo*, AsnType*);
PrfBlock* PrfBlockNew();
PrfBlock* PrfBlockFree(PrfBlock*);
PrfBlock* PrfBlockAsnRead(AsnIo*, AsnType*);
bool PrfBlockAsnWrite(const PrfBlock*, AsnIo*, AsnType*);
PdbBlock* PdbBlockNew();
PdbBlock* PdbBlockFree(PdbBlock*);
PdbBlock* PdbBlockAsnRead(AsnIo*, AsnType*);
bool PdbBlockAsnWrite(const PdbBlock*, AsnIo*, AsnType*);

}  // namespace quorl
