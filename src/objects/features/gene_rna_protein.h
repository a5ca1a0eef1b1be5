// What a feature names: a gene, an RNA, a protein, a restriction site or a transcription start.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  RNA_UNKNOWN = 0,
  RNA_PREMSG = 1,
  RNA_MRNA = 2,
  RNA_TRNA = 3,
  RNA_RRNA = 4,
  RNA_SNRNA = 5,
  RNA_SCRNA = 6,
  RNA_SNORNA = 7,
  RNA_NCRNA = 8,
  RNA_TMRNA = 9,
  RNA_MISCRNA = 10,
  RNA_OTHER = 255
};
enum : uint8_t { RNAEXT_NAME = 1, RNAEXT_TRNA, RNAEXT_GEN };
enum : uint8_t { AATYPE_IUPACAA = 1, AATYPE_ZORVEAA, AATYPE_ZORV8AA, AATYPE_ZORVSTDAA };
enum : uint8_t {
  PROT_NOT_SET = 0,
  PROT_PREPROTEIN = 1,
  PROT_MATURE = 2,
  PROT_SIGNAL_PEPTIDE = 3,
  PROT_TRANSIT_PEPTIDE = 4
};
enum : uint8_t { RSITE_STR = 1, RSITE_DB };

struct GeneNomenclature {
  uint16_t status;  // 0 unknown, 1 official, 2 interim
  char *symbol, *name;
  Dbtag* source;
};

struct GeneRef {
  char *locus, *allele, *desc, *maploc;
  bool pseudo;
  ValNode* db;   // nodes that hold a Dbtag each
  ValNode* syn;  // texts
  char* locus_tag;
  GeneNomenclature* formal_name;
};

struct ProtRef {
  ValNode* name;  // texts, the preferred name first
  char* desc;
  ValNode *ec, *activity;  // texts
  ValNode* db;             // nodes that hold a Dbtag each
  uint8_t processed;       // PROT_...
};

struct RNAQual {
  RNAQual* next;
  char *qual, *val;
};

struct RNAGen {
  char *class_, *product;
  RNAQual* quals;
};

struct TrnaExt {
  uint8_t aatype;    // AATYPE_..., 0 when not set
  uint8_t aa;        // residue in that alphabet
  uint8_t codon[6];  // 0 to 63, 255 for an empty slot
  SeqLoc* anticodon;
};

struct RnaRef {
  uint8_t type;  // RNA_...
  bool pseudo;
  Choice ext;  // RNAEXT_...: a text, a TrnaExt or an RNAGen
};

struct TxEvidence {
  uint8_t exp_code;
  uint8_t expression_system;  // 1 (physiological) unless told otherwise
  bool low_prec_data, from_homolog;
  TxEvidence* next;
};

struct Txinit {
  char* name;
  ValNode* syn;      // texts
  ValNode* gene;     // nodes that hold a GeneRef each
  ValNode* protein;  // nodes that hold a ProtRef each
  ValNode* rna;      // texts
  char* expression;
  uint8_t txsystem;
  char* txdescr;
  OrgRef* txorg;
  bool mapping_precise, location_accurate;
  uint8_t inittype;  // 255 when not set
  TxEvidence* evidence;
};

RsiteRef* RsiteRefFree(RsiteRef*);
RsiteRef* RsiteRefAsnRead(AsnIo*, AsnType*);
bool RsiteRefAsnWrite(const RsiteRef*, AsnIo*, AsnType*);
RnaRef* RnaRefNew();
RnaRef* RnaRefFree(RnaRef*);
RnaRef* RnaRefAsnRead(AsnIo*, AsnType*);
bool RnaRefAsnWrite(const RnaRef*, AsnIo*, AsnType*);
RNAGen* RNAGenNew();
RNAGen* RNAGenFree(RNAGen*);
RNAGen* RNAGenAsnRead(AsnIo*, AsnType*);
bool RNAGenAsnWrite(const RNAGen*, AsnIo*, AsnType*);
RNAQual* RNAQualNew();
RNAQual* RNAQualFree(RNAQual*);
RNAQual* RNAQualAsnRead(AsnIo*, AsnType*);
bool RNAQualAsnWrite(const RNAQual*, AsnIo*, AsnType*);
GeneRef* GeneRefNew();
GeneRef* GeneRefFree(GeneRef*);
GeneRef* GeneRefAsnRead(AsnIo*, AsnType*);
bool GeneRefAsnWrite(const GeneRef*, AsnIo*, AsnType*);
GeneNomenclature* GeneNomenclatureNew();
GeneNomenclature* GeneNomenclatureFree(GeneNomenclature*);
GeneNomenclature* GeneNomenclatureAsnRead(AsnIo*, AsnType*);
bool GeneNomenclatureAsnWrite(const GeneNomenclature*, AsnIo*, AsnType*);
ProtRef* ProtRefNew();
ProtRef* ProtRefFree(ProtRef*);
ProtRef* ProtRefAsnRead(AsnIo*, AsnType*);
bool ProtRefAsnWrite(const ProtRef*, AsnIo*, AsnType*);
Txinit* TxinitNew();
Txinit* TxinitFree(Txinit*);
Txinit* TxinitAsnRead(AsnIo*, AsnType*);
bool TxinitAsnWrite(const Txinit*, AsnIo*, AsnType*);
RNAQual* RNAQualSetFree(RNAQual*);
RNAQual* RNAQualSetAsnRead(AsnIo*, AsnType*);
bool RNAQualSetAsnWrite(const RNAQual*, AsnIo*, AsnType*);

GeneRef* GeneRefDup(const GeneRef*);  // the copy is never pseudo
ProtRef* ProtRefDup(const ProtRef*);

}  // namespace quorl
