// A data submission: who submits, and the entries, annotations or deletions that are submitted.
#pragma once

#include "objects/forward.h"
#include "objects/index_block.h"

namespace quorl {

enum : uint8_t { SUBMIT_ENTRIES = 1, SUBMIT_ANNOTS, SUBMIT_DELETIONS };
enum : uint8_t { SUBTYPE_NEW = 1, SUBTYPE_UPDATE = 2, SUBTYPE_REVISION = 3, SUBTYPE_OTHER = 255 };

struct SeqSubmit {
  SubmitBlock* sub;
  uint8_t datatype;  // SUBMIT_..., 0 when not set
  void* data;        // a SeqEntry, SeqAnnot or SeqId chain
  IndexBlock index;
};

struct SubmitBlock {
  ContactInfo* contact;
  CitSub* cit;
  bool hup;  // hold until published
  Date* reldate;
  uint8_t subtype;  // SUBTYPE_..., 0 when not set
  char *tool, *user_tag, *comment;
};

struct ContactInfo {
  char* name;
  ValNode* address;  // texts, one for each line
  char *phone, *fax, *email, *telex;
  ObjectId* owner_id;
  ByteStore* password;
  char *last_name, *first_name, *middle_initial;
  Author* contact;
};

bool SubmitAsnLoad();

SeqSubmit* SeqSubmitNew();
SeqSubmit* SeqSubmitFree(SeqSubmit*);
SeqSubmit* SeqSubmitAsnRead(AsnIo*, AsnType*);
bool SeqSubmitAsnWrite(const SeqSubmit*, AsnIo*, AsnType*);
SubmitBlock* SubmitBlockNew();
SubmitBlock* SubmitBlockFree(SubmitBlock*);
SubmitBlock* SubmitBlockAsnRead(AsnIo*, AsnType*);
bool SubmitBlockAsnWrite(const SubmitBlock*, AsnIo*, AsnType*);
ContactInfo* ContactInfoNew();
ContactInfo* ContactInfoFree(ContactInfo*);
ContactInfo* ContactInfoAsnRead(AsnIo*, AsnType*);
bool ContactInfoAsnWrite(const ContactInfo*, AsnIo*, AsnType*);

int16_t SeqSubmitLabel(const SeqSubmit*, char* buffer, int16_t length, uint8_t kind);
int16_t SubmitBlockLabel(const SubmitBlock*, char* buffer, int16_t length, uint8_t kind);
int16_t ContactInfoLabel(const ContactInfo*, char* buffer, int16_t length, uint8_t kind);
bool SubmitBlockMatch(const SubmitBlock* a, const SubmitBlock* b);
bool ContactInfoMatch(const ContactInfo* a, const ContactInfo* b);

}  // namespace quorl
