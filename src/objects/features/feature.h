// Features: a gene, a coding region, an RNA, a site and so on, at a location of a sequence.
#pragma once

#include "objects/forward.h"
#include "objects/index_block.h"

namespace quorl {

enum : uint8_t { FEATID_KXBB = 1, FEATID_KXIM, FEATID_LOCAL, FEATID_GENERAL };
enum : uint8_t {
  SEQFEAT_GENE = 1,
  SEQFEAT_ORG,
  SEQFEAT_CDREGION,
  SEQFEAT_PROT,
  SEQFEAT_RNA,
  SEQFEAT_PUB,
  SEQFEAT_SEQ,
  SEQFEAT_IMP,
  SEQFEAT_REGION,
  SEQFEAT_COMMENT,
  SEQFEAT_BOND,
  SEQFEAT_SITE,
  SEQFEAT_RSITE,
  SEQFEAT_USER,
  SEQFEAT_TXINIT,
  SEQFEAT_NUM,
  SEQFEAT_PSEC_STR,
  SEQFEAT_NON_STD_RESIDUE,
  SEQFEAT_HET,
  SEQFEAT_BIOSRC,
  SEQFEAT_CLONE
};
enum : uint8_t {
  BOND_DISULFIDE = 1,
  BOND_THIOLESTER = 2,
  BOND_XLINK = 3,
  BOND_THIOETHER = 4,
  BOND_OTHER = 255
};
enum : uint8_t {
  SITE_ACTIVE = 1,
  SITE_BINDING = 2,
  SITE_CLEAVAGE = 3,
  SITE_INHIBIT = 4,
  SITE_MODIFIED = 5,
  SITE_GLYCOSYLATION = 6,
  SITE_MYRISTOYLATION = 7,
  SITE_MUTAGENIZED = 8,
  SITE_METAL_BINDING = 9,
  SITE_PHOSPHORYLATION = 10,
  SITE_ACETYLATION = 11,
  SITE_AMIDATION = 12,
  SITE_METHYLATION = 13,
  SITE_HYDROXYLATION = 14,
  SITE_SULFATATION = 15,
  SITE_OXIDATIVE_DEAMINATION = 16,
  SITE_PYRROLIDONE_CARBOXYLIC_ACID = 17,
  SITE_GAMMA_CARBOXYGLUTAMIC_ACID = 18,
  SITE_BLOCKED = 19,
  SITE_LIPID_BINDING = 20,
  SITE_NP_BINDING = 21,
  SITE_DNA_BINDING = 22,
  SITE_SIGNAL_PEPTIDE = 23,
  SITE_TRANSIT_PEPTIDE = 24,
  SITE_TRANSMEMBRANE_REGION = 25,
  SITE_NITROSYLATION = 26,
  SITE_OTHER = 255
};
enum : uint8_t { PSEC_HELIX = 1, PSEC_SHEET = 2, PSEC_TURN = 3 };
enum : int32_t {
  CLONEPLACEMENT_END_SEQ = 0,
  CLONEPLACEMENT_INSERT_ALIGNMENT = 1,
  CLONEPLACEMENT_STS = 2,
  CLONEPLACEMENT_FISH = 3,
  CLONEPLACEMENT_FINGERPRINT = 4,
  CLONEPLACEMENT_OTHER = 255
};

struct SeqFeat {
  FeatId id;         // FEATID_...
  SeqFeatData data;  // SEQFEAT_...
  bool partial, except;
  char* comment;
  SeqLoc *product, *location;
  VQQual* qual;
  char* title;
  UserObject* ext;
  PubSet* cit;
  uint8_t exp_ev;  // 0 not set, 1 experimental, 2 not experimental
  SeqFeatXref* xref;
  ValNode* dbxref;  // nodes that hold a Dbtag each
  bool pseudo;
  char* except_text;
  ValNode* ids;      // nodes that hold a FeatId each
  UserObject* exts;  // a chain
  SeqFeat* next;
  IndexBlock index;
};

struct VQQual {
  char *qual, *val;
  VQQual* next;
};

struct SeqFeatXref {
  FeatId id;
  SeqFeatData data;
  SeqFeatXref* next;
};

struct CdRegion {
  bool orf;
  uint8_t frame;  // 1 to 3, 0 when not set
  bool conflict;
  uint8_t gaps, mismatch, stops;  // 255 stands for more, too
  GeneticCode* code;
  CodeBreak* code_break;
};

enum : uint8_t { CODEBREAK_ZORVEAA = 1, CODEBREAK_ZORV8AA, CODEBREAK_ZORVSTDAA };

// An exception to the genetic code at one place.
struct CodeBreak {
  SeqLoc* loc;
  Choice aa;  // CODEBREAK_...: the residue in that alphabet
  CodeBreak* next;
};

// A feature taken over from a flat file.
struct ImpFeat {
  char *key, *loc, *descr;
};

struct CloneSeq {
  CloneSeq* next;
  uint32_t present_bits;  // confidence
  int32_t type, confidence;
  SeqLoc *location, *seq;
  Dbtag* align_id;
};

struct CloneRef {
  uint32_t present_bits;  // placement_method
  char *name, *library;
  bool concordant, unique;
  int32_t placement_method;  // CLONEPLACEMENT_...
  CloneSeq* clone_seq;
};

// Loads this module and those of genes, RNAs, proteins, organisms and their like.
bool SeqFeatAsnLoad();

SeqFeat* SeqFeatNew();
SeqFeat* SeqFeatFree(SeqFeat*);
SeqFeat* SeqFeatAsnRead(AsnIo*, AsnType*);
bool SeqFeatAsnWrite(const SeqFeat*, AsnIo*, AsnType*);
SeqFeat* SeqFeatSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool SeqFeatSetAsnWrite(const SeqFeat*, AsnIo*, AsnType* set, AsnType* element);
// `extra` lists more features, in list nodes.
bool SeqFeatSetAsnWriteExtra(const SeqFeat*, AsnIo*, AsnType* set, AsnType* element,
                             const ValNode* extra);

// These two live inside their owner: freeing them leaves the owner's fields in place.
void SeqFeatDataFree(SeqFeatData*);
bool SeqFeatDataAsnRead(AsnIo*, AsnType*, SeqFeatData*);
bool SeqFeatDataAsnWrite(const SeqFeatData*, AsnIo*, AsnType*);
void SeqFeatIdFree(FeatId*);  // clears it, too
bool SeqFeatIdAsnRead(AsnIo*, AsnType*, FeatId*);
bool SeqFeatIdAsnWrite(const FeatId*, AsnIo*, AsnType*);
bool SeqFeatIdDup(FeatId* to, const FeatId* from);

// VQQualFree, SeqFeatXrefFree and CodeBreakFree free the whole chain.
VQQual* VQQualNew();
VQQual* VQQualFree(VQQual*);
VQQual* VQQualAsnRead(AsnIo*, AsnType*);
bool VQQualAsnWrite(const VQQual*, AsnIo*, AsnType*);
SeqFeatXref* SeqFeatXrefNew();
SeqFeatXref* SeqFeatXrefFree(SeqFeatXref*);
SeqFeatXref* SeqFeatXrefAsnRead(AsnIo*, AsnType*);
bool SeqFeatXrefAsnWrite(const SeqFeatXref*, AsnIo*, AsnType*);
CdRegion* CdRegionNew();
CdRegion* CdRegionFree(CdRegion*);
CdRegion* CdRegionAsnRead(AsnIo*, AsnType*);
bool CdRegionAsnWrite(const CdRegion*, AsnIo*, AsnType*);
CodeBreak* CodeBreakNew();
CodeBreak* CodeBreakFree(CodeBreak*);
CodeBreak* CodeBreakAsnRead(AsnIo*, AsnType*);
bool CodeBreakAsnWrite(const CodeBreak*, AsnIo*, AsnType*);
ImpFeat* ImpFeatNew();
ImpFeat* ImpFeatFree(ImpFeat*);
ImpFeat* ImpFeatAsnRead(AsnIo*, AsnType*);
bool ImpFeatAsnWrite(const ImpFeat*, AsnIo*, AsnType*);
CloneRef* CloneRefNew();
CloneRef* CloneRefFree(CloneRef*);
CloneRef* CloneRefAsnRead(AsnIo*, AsnType*);
bool CloneRefAsnWrite(const CloneRef*, AsnIo*, AsnType*);
CloneSeq* CloneSeqNew();
CloneSeq* CloneSeqFree(CloneSeq*);
CloneSeq* CloneSeqAsnRead(AsnIo*, AsnType*);
bool CloneSeqAsnWrite(const CloneSeq*, AsnIo*, AsnType*);
CloneSeq* CloneSeqSetFree(CloneSeq*);
CloneSeq* CloneSeqSetAsnRead(AsnIo*, AsnType*);
bool CloneSeqSetAsnWrite(const CloneSeq*, AsnIo*, AsnType*);
SeqFeatXref* SeqFeatToXref(const SeqFeat*);  // for a gene or a protein

}  // namespace quorl
