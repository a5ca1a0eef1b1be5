// Annotations of sequences: one kind of data (features, alignments, graphs, identifiers, locations
// or a table) with a name, a source database and descriptors of its own.
#pragma once

#include "objects/forward.h"
#include "objects/index_block.h"

namespace quorl {

enum : uint8_t {
  ANNOT_FTABLE = 1,
  ANNOT_ALIGN,
  ANNOT_GRAPH,
  ANNOT_IDS,
  ANNOT_LOCS,
  ANNOT_SEQ_TABLE
};
enum : uint8_t {
  ANNOTDB_MARDECK = 1,
  ANNOTDB_EMBL = 2,
  ANNOTDB_DDBJ = 3,
  ANNOTDB_PIR = 4,
  ANNOTDB_SP = 5,
  ANNOTDB_BBONE = 6,
  ANNOTDB_PDB = 7,
  ANNOTDB_OTHER = 255
};
enum : uint8_t { ANNOTID_LOCAL = 1, ANNOTID_ZORV, ANNOTID_GENERAL, ANNOTID_OTHER };
enum : uint8_t {
  ANNOTDESC_NAME = 1,
  ANNOTDESC_TITLE,
  ANNOTDESC_COMMENT,
  ANNOTDESC_PUB,
  ANNOTDESC_USER,
  ANNOTDESC_CREATE_DATE,
  ANNOTDESC_UPDATE_DATE,
  ANNOTDESC_SRC,
  ANNOTDESC_ALIGN,
  ANNOTDESC_REGION
};
enum : uint8_t { ALIGNDEF_REF = 1, ALIGNDEF_ALT = 2, ALIGNDEF_BLOCKS = 3, ALIGNDEF_OTHER = 255 };

struct SeqAnnot {
  AnnotId* id;
  uint8_t db;  // ANNOTDB_..., 0 when not set
  char* name;
  AnnotDesc* desc;
  uint8_t type;  // ANNOT_..., which says what `data` holds
  void* data;    // a chain, for ANNOT_SEQ_TABLE one SeqTable
  SeqAnnot* next;
  IndexBlock index;
};

struct TextAnnotId {
  char *name, *accession, *release;
  int16_t version;  // kNoVersion when there is none
};

struct AlignDef {
  uint8_t align_type;  // ALIGNDEF_...
  SeqId* ids;
};

SeqAnnot* SeqAnnotNew();
SeqAnnot* SeqAnnotFree(SeqAnnot*);
SeqAnnot* SeqAnnotAsnRead(AsnIo*, AsnType*);
bool SeqAnnotAsnWrite(const SeqAnnot*, AsnIo*, AsnType*);
int16_t SeqAnnotLabel(const SeqAnnot*, char* buffer, int16_t length);
// `extra` lists features (in list nodes) that follow the annotation's own.
bool SeqAnnotAsnWriteExtra(const SeqAnnot*, AsnIo*, AsnType*, const ValNode* extra);

SeqAnnot* SeqAnnotSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool SeqAnnotSetAsnWrite(const SeqAnnot*, AsnIo*, AsnType* set, AsnType* element);
// Features may wait on the stream, to go into the first annotation list that is written: the first
// function writes a list made of them alone, if there are any.
bool SeqAnnotSetExtraCheck(AsnIo*, AsnType* set, AsnType* element);
bool SeqAnnotSetAsnWriteExtra(const SeqAnnot*, AsnIo*, AsnType* set, AsnType* element,
                              bool anywritten);

AnnotId* AnnotIdFree(AnnotId*);
AnnotId* AnnotIdAsnRead(AsnIo*, AsnType*);
bool AnnotIdAsnWrite(const AnnotId*, AsnIo*, AsnType*);
AnnotId* AnnotIdSetFree(AnnotId*);
AnnotId* AnnotIdSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool AnnotIdSetAsnWrite(const AnnotId*, AsnIo*, AsnType* set, AsnType* element);
TextAnnotId* TextAnnotIdNew();
TextAnnotId* TextAnnotIdFree(TextAnnotId*);
TextAnnotId* TextAnnotIdAsnRead(AsnIo*, AsnType*);
bool TextAnnotIdAsnWrite(const TextAnnotId*, AsnIo*, AsnType*);
AlignDef* AlignDefNew();
AlignDef* AlignDefFree(AlignDef*);
AlignDef* AlignDefAsnRead(AsnIo*, AsnType*);
bool AlignDefAsnWrite(const AlignDef*, AsnIo*, AsnType*);

AnnotDesc* AnnotDescFree(AnnotDesc*);
AnnotDesc* AnnotDescAsnRead(AsnIo*, AsnType*);
bool AnnotDescAsnWrite(const AnnotDesc*, AsnIo*, AsnType*);
int16_t AnnotDescLabel(const AnnotDesc*, char* buffer, int16_t length, uint8_t kind);
int16_t AnnotDescLabelContent(const AnnotDesc*, char* buffer, int16_t length);
// A whole list.
AnnotDesc* AnnotDescrFree(AnnotDesc*);
AnnotDesc* AnnotDescrAsnRead(AsnIo*, AsnType*);
bool AnnotDescrAsnWrite(const AnnotDesc*, AsnIo*, AsnType*);

}  // namespace quorl
