// An entry of the bibliographic database: the cited article with its subject headings, substances,
// cross-references and status.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  PHARLITSI_DDBJ = 1,
  PHARLITSI_CARBBANK = 2,
  PHARLITSI_EMBL = 3,
  PHARLITSI_HDB = 4,
  PHARLITSI_MARDECK = 5,
  PHARLITSI_HGML = 6,
  PHARLITSI_MIM = 7,
  PHARLITSI_MSD = 8,
  PHARLITSI_PDB = 9,
  PHARLITSI_PIR = 10,
  PHARLITSI_PRFSEQDB = 11,
  PHARLITSI_PSD = 12,
  PHARLITSI_SWISSPROT = 13,
  PHARLITSI_GDB = 14
};
enum : uint8_t {
  PHARLITSTATUS_PHARLIT = 3,
  PHARLITSTATUS_PUBLISHER = 1,
  PHARLITSTATUS_PREPHARLIT = 2
};

using PharlitSi = ValNode;  // choice PHARLITSI_..., holding a text

struct PharlitDorsk {
  bool mp;  // a main point
  char* term;
  ValNode* qual;  // texts; the choice says whether it is a main point
  PharlitDorsk* next;
};

struct PharlitRn {
  uint8_t type;  // 0 name only, 1 CAS number, 2 enzyme number
  char *cit, *name;
  PharlitRn* next;
};

struct DocRef {
  uint8_t type;  // 1 pharlit, 2 lumedo, 3 zorvkx
  int32_t uid;
  DocRef* next;
};

struct PharlitField {
  uint8_t type;  // 0 other, 1 comment, 2 erratum
  char* str;
  DocRef* ids;
  PharlitField* next;
};

struct PharlitEntry {
  int32_t uid;  // 0 when there is none
  Date* em;
  CitArt* cit;
  char* abstract;
  PharlitDorsk* dorsk;
  PharlitRn* substance;
  PharlitSi* xref;
  ValNode *idnum, *gene;  // texts
  int32_t lmid;           // 0 when there is none
  ValNode* pub_type;      // texts
  PharlitField* plfield;
  uint8_t status;  // PHARLITSTATUS_..., 0 when not set
};

bool PharlitAsnLoad();

PharlitEntry* PharlitEntryNew();
PharlitEntry* PharlitEntryFree(PharlitEntry*);
PharlitEntry* PharlitEntryAsnRead(AsnIo*, AsnType*);
bool PharlitEntryAsnWrite(const PharlitEntry*, AsnIo*, AsnType*);
PharlitDorsk* PharlitDorskNew();
PharlitDorsk* PharlitDorskFree(PharlitDorsk*);
PharlitDorsk* PharlitDorskAsnRead(AsnIo*, AsnType*);
bool PharlitDorskAsnWrite(const PharlitDorsk*, AsnIo*, AsnType*);
PharlitRn* PharlitRnNew();
PharlitRn* PharlitRnFree(PharlitRn*);
PharlitRn* PharlitRnAsnRead(AsnIo*, AsnType*);
bool PharlitRnAsnWrite(const PharlitRn*, AsnIo*, AsnType*);
PharlitField* PharlitFieldNew();
PharlitField* PharlitFieldFree(PharlitField*);
PharlitField* PharlitFieldAsnRead(AsnIo*, AsnType*);
bool PharlitFieldAsnWrite(const PharlitField*, AsnIo*, AsnType*);
DocRef* DocRefNew();
DocRef* DocRefFree(DocRef*);
DocRef* DocRefAsnRead(AsnIo*, AsnType*);
bool DocRefAsnWrite(const DocRef*, AsnIo*, AsnType*);
PharlitSi* PharlitSiFree(PharlitSi*);
PharlitSi* PharlitSiAsnRead(AsnIo*, AsnType*);
bool PharlitSiAsnWrite(const PharlitSi*, AsnIo*, AsnType*);

}  // namespace quorl
