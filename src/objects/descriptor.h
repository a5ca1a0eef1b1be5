// Descriptors: what is said about a whole sequence or set. A list of them is a chain of extended
// list nodes, made by SeqDescrNew.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  DESCR_MOL_TYPE = 1,
  DESCR_MODIF,
  DESCR_METHOD,
  DESCR_NAME,
  DESCR_TITLE,
  DESCR_ORG,
  DESCR_COMMENT,
  DESCR_NUM,
  DESCR_MAPLOC,
  DESCR_PIR,
  DESCR_MARDECK,
  DESCR_PUB,
  DESCR_REGION,
  DESCR_USER,
  DESCR_SP,
  DESCR_DBXREF,
  DESCR_EMBL,
  DESCR_CREATE_DATE,
  DESCR_UPDATE_DATE,
  DESCR_PRF,
  DESCR_PDB,
  DESCR_HET,
  DESCR_SOURCE,
  DESCR_MOLINFO
};
enum : uint8_t {
  KXBBMOL_UNKNOWN = 0,
  KXBBMOL_GENOMIC = 1,
  KXBBMOL_PRE_MRNA = 2,
  KXBBMOL_MRNA = 3,
  KXBBMOL_RRNA = 4,
  KXBBMOL_TRNA = 5,
  KXBBMOL_SNRNA = 6,
  KXBBMOL_SCRNA = 7,
  KXBBMOL_PEPTIDE = 8,
  KXBBMOL_OTHER_GENETIC = 9,
  KXBBMOL_GENOMIC_MRNA = 10,
  KXBBMOL_OTHER = 255
};
enum : uint8_t {
  KXBBMOD_DNA = 0,
  KXBBMOD_RNA = 1,
  KXBBMOD_EXTRACHROM = 2,
  KXBBMOD_PLASMID = 3,
  KXBBMOD_MITOCHONDRIAL = 4,
  KXBBMOD_CHLOROPLAST = 5,
  KXBBMOD_KINETOPLAST = 6,
  KXBBMOD_CYANELLE = 7,
  KXBBMOD_SYNTHETIC = 8,
  KXBBMOD_RECOMBINANT = 9,
  KXBBMOD_PARTIAL = 10,
  KXBBMOD_COMPLETE = 11,
  KXBBMOD_MUTAGEN = 12,
  KXBBMOD_NATMUT = 13,
  KXBBMOD_TRANSPOSON = 14,
  KXBBMOD_INSERTION_SEQ = 15,
  KXBBMOD_NO_LEFT = 16,
  KXBBMOD_NO_RIGHT = 17,
  KXBBMOD_MACRONUCLEAR = 18,
  KXBBMOD_PROVIRAL = 19,
  KXBBMOD_EST = 20,
  KXBBMOD_STS = 21,
  KXBBMOD_SURVEY = 22,
  KXBBMOD_CHROMOPLAST = 23,
  KXBBMOD_GENEMAP = 24,
  KXBBMOD_RESTMAP = 25,
  KXBBMOD_PHYSMAP = 26,
  KXBBMOD_OTHER = 255
};
enum : uint8_t {
  KXBBMETHOD_CONCEPT_TRANS = 1,
  KXBBMETHOD_SEQ_PEPT = 2,
  KXBBMETHOD_BOTH = 3,
  KXBBMETHOD_SEQ_PEPT_OVERLAP = 4,
  KXBBMETHOD_SEQ_PEPT_HOMOL = 5,
  KXBBMETHOD_CONCEPT_TRANS_A = 6,
  KXBBMETHOD_OTHER = 255
};
enum : uint8_t {
  BIOMOL_UNKNOWN = 0,
  BIOMOL_GENOMIC = 1,
  BIOMOL_PRE_RNA = 2,
  BIOMOL_MRNA = 3,
  BIOMOL_RRNA = 4,
  BIOMOL_TRNA = 5,
  BIOMOL_SNRNA = 6,
  BIOMOL_SCRNA = 7,
  BIOMOL_PEPTIDE = 8,
  BIOMOL_OTHER_GENETIC = 9,
  BIOMOL_GENOMIC_MRNA = 10,
  BIOMOL_CRNA = 11,
  BIOMOL_SNORNA = 12,
  BIOMOL_TRANSCRIBED_RNA = 13,
  BIOMOL_NCRNA = 14,
  BIOMOL_TMRNA = 15,
  BIOMOL_OTHER = 255
};
enum : uint8_t {
  TECH_UNKNOWN = 0,
  TECH_STANDARD = 1,
  TECH_EST = 2,
  TECH_STS = 3,
  TECH_SURVEY = 4,
  TECH_GENEMAP = 5,
  TECH_PHYSMAP = 6,
  TECH_DERIVED = 7,
  TECH_CONCEPT_TRANS = 8,
  TECH_SEQ_PEPT = 9,
  TECH_BOTH = 10,
  TECH_SEQ_PEPT_OVERLAP = 11,
  TECH_SEQ_PEPT_HOMOL = 12,
  TECH_CONCEPT_TRANS_A = 13,
  TECH_HTGS_1 = 14,
  TECH_HTGS_2 = 15,
  TECH_HTGS_3 = 16,
  TECH_FLI_CDNA = 17,
  TECH_HTGS_0 = 18,
  TECH_HTC = 19,
  TECH_WGS = 20,
  TECH_BARCODE = 21,
  TECH_COMPOSITE_WGS_HTGS = 22,
  TECH_TSA = 23,
  TECH_OTHER = 255
};
enum : uint8_t {
  COMPLETENESS_UNKNOWN = 0,
  COMPLETENESS_COMPLETE = 1,
  COMPLETENESS_PARTIAL = 2,
  COMPLETENESS_NO_LEFT = 3,
  COMPLETENESS_NO_RIGHT = 4,
  COMPLETENESS_NO_ENDS = 5,
  COMPLETENESS_HAS_LEFT = 6,
  COMPLETENESS_HAS_RIGHT = 7,
  COMPLETENESS_OTHER = 255
};
enum : uint8_t { REFTYPE_SEQ = 0, REFTYPE_SITES = 1, REFTYPE_FEATS = 2, REFTYPE_NO_TARGET = 3 };

struct MolInfo {
  uint8_t biomol;  // BIOMOL_...
  uint8_t tech;    // TECH_...
  char* techexp;
  uint8_t completeness;  // COMPLETENESS_...
  char* vqmoltype;
};

// A reference to other sequences has three numbers: by its sources, by an alignment (its data,
// which may be missing), or without saying how.
enum : uint8_t {
  NUMBERING_REF_NOT_SET,
  NUMBERING_CONT,
  NUMBERING_ENUM,
  NUMBERING_REF_SOURCES,
  NUMBERING_REF_ALIGNS,
  NUMBERING_REAL
};

struct NumCont {
  int32_t refnum;  // number of the first residue
  bool has_zero, ascending;
};

struct NumEnum {
  int32_t num;
  char* buf;     // all names, one after the other
  char** names;  // `num` pointers into buf
};

struct NumReal {
  double a, b;  // number = a x position + b
  char* units;
};

struct Pubdesc {
  Pub* pub;  // chain of equivalent citations
  char *name, *fig;
  Numbering* num;
  bool numexc, poly_a;
  uint8_t align_group;
  char *maploc, *seq_raw, *comment;
  uint8_t reftype;  // REFTYPE_...
};

// A new descriptor, appended to the chain when one is given.
SeqDescr* SeqDescrNew(SeqDescr* chain);
// The same, storing it at `head` when the chain is still empty.
SeqDescr* SeqDescrAdd(SeqDescr** head);
SeqDescr* SeqDescrAddPointer(SeqDescr** head, uint8_t choice, void* value);

SeqDescr* SeqDescFree(SeqDescr*);
SeqDescr* SeqDescAsnRead(AsnIo*, AsnType*);
bool SeqDescAsnWrite(const SeqDescr*, AsnIo*, AsnType*);
int16_t SeqDescLabel(const SeqDescr*, char* buffer, int16_t length, uint8_t kind);
int16_t SeqDescLabelContent(const SeqDescr*, char* buffer, int16_t length);

// A whole list.
SeqDescr* SeqDescrFree(SeqDescr*);
SeqDescr* SeqDescrAsnRead(AsnIo*, AsnType*);
bool SeqDescrAsnWrite(const SeqDescr*, AsnIo*, AsnType*);
// Descriptors may wait on the stream, to go into the first list that is written: the first function
// writes a list made of them alone, if there are any.
bool SeqDescrExtraCheck(AsnIo*, AsnType*);
bool SeqDescrAsnWriteExtra(const SeqDescr*, AsnIo*, AsnType*, bool anywritten);

Numbering* NumberingFree(Numbering*);
Numbering* NumberingAsnRead(AsnIo*, AsnType*);
bool NumberingAsnWrite(const Numbering*, AsnIo*, AsnType*);
NumCont* NumContNew();
NumCont* NumContFree(NumCont*);
NumCont* NumContAsnRead(AsnIo*, AsnType*);
bool NumContAsnWrite(const NumCont*, AsnIo*, AsnType*);
NumEnum* NumEnumNew();
NumEnum* NumEnumFree(NumEnum*);
NumEnum* NumEnumAsnRead(AsnIo*, AsnType*);
bool NumEnumAsnWrite(const NumEnum*, AsnIo*, AsnType*);
NumReal* NumRealNew();
NumReal* NumRealFree(NumReal*);
NumReal* NumRealAsnRead(AsnIo*, AsnType*);
bool NumRealAsnWrite(const NumReal*, AsnIo*, AsnType*);
Pubdesc* PubdescNew();
Pubdesc* PubdescFree(Pubdesc*);
Pubdesc* PubdescAsnRead(AsnIo*, AsnType*);
bool PubdescAsnWrite(const Pubdesc*, AsnIo*, AsnType*);
MolInfo* MolInfoNew();
MolInfo* MolInfoFree(MolInfo*);
MolInfo* MolInfoAsnRead(AsnIo*, AsnType*);
bool MolInfoAsnWrite(const MolInfo*, AsnIo*, AsnType*);

}  // namespace quorl
