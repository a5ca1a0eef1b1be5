// The kinds of feature, each with its number (the feature's subtype), its labels and the groups in
// which menus and reports show it.
#pragma once

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  FEATDEF_BAD = 0,
  FEATDEF_GENE = 1,
  FEATDEF_ORG = 2,
  FEATDEF_CDS = 3,
  FEATDEF_PROT = 4,
  FEATDEF_PRERNA = 5,
  FEATDEF_MRNA = 6,
  FEATDEF_TRNA = 7,
  FEATDEF_RRNA = 8,
  FEATDEF_SNRNA = 9,
  FEATDEF_SCRNA = 10,
  FEATDEF_OTHERRNA = 11,
  FEATDEF_PUB = 12,
  FEATDEF_SEQ = 13,
  // 14 to 73 and 91 to 93 are features taken over from flat files, by their key.
  FEATDEF_IMP = 14,
  FEATDEF_ALLELE = 15,
  FEATDEF_ATTENUATOR = 16,
  FEATDEF_C_REGION = 17,
  FEATDEF_CAAT_SIGNAL = 18,
  FEATDEF_IMP_CDS = 19,
  FEATDEF_CONFLICT = 20,
  FEATDEF_D_LOOP = 21,
  FEATDEF_D_SEGMENT = 22,
  FEATDEF_ENHANCER = 23,
  FEATDEF_EXON = 24,
  FEATDEF_GC_SIGNAL = 25,
  FEATDEF_IDNA = 26,
  FEATDEF_INTRON = 27,
  FEATDEF_J_SEGMENT = 28,
  FEATDEF_LTR = 29,
  FEATDEF_MAT_PEPTIDE = 30,
  FEATDEF_MISC_BINDING = 31,
  FEATDEF_MISC_DIFFERENCE = 32,
  FEATDEF_MISC_FEATURE = 33,
  FEATDEF_MISC_RECOMB = 34,
  FEATDEF_MISC_RNA = 35,
  FEATDEF_MISC_SIGNAL = 36,
  FEATDEF_MISC_STRUCTURE = 37,
  FEATDEF_MODIFIED_BASE = 38,
  FEATDEF_MUTATION = 39,
  FEATDEF_N_REGION = 40,
  FEATDEF_OLD_SEQUENCE = 41,
  FEATDEF_POLYA_SIGNAL = 42,
  FEATDEF_POLYA_SITE = 43,
  FEATDEF_PRECURSOR_RNA = 44,
  FEATDEF_PRIM_TRANSCRIPT = 45,
  FEATDEF_PRIMER_BIND = 46,
  FEATDEF_PROMOTER = 47,
  FEATDEF_PROTEIN_BIND = 48,
  FEATDEF_RBS = 49,
  FEATDEF_REPEAT_REGION = 50,
  FEATDEF_REPEAT_UNIT = 51,
  FEATDEF_REP_ORIGIN = 52,
  FEATDEF_S_REGION = 53,
  FEATDEF_SATELLITE = 54,
  FEATDEF_SIG_PEPTIDE = 55,
  FEATDEF_SOURCE = 56,
  FEATDEF_STEM_LOOP = 57,
  FEATDEF_STS = 58,
  FEATDEF_TATA_SIGNAL = 59,
  FEATDEF_TERMINATOR = 60,
  FEATDEF_TRANSIT_PEPTIDE = 61,
  FEATDEF_UNSURE = 62,
  FEATDEF_V_REGION = 63,
  FEATDEF_V_SEGMENT = 64,
  FEATDEF_VARIATION = 65,
  FEATDEF_VIRION = 66,
  FEATDEF_3CLIP = 67,
  FEATDEF_3UTR = 68,
  FEATDEF_5CLIP = 69,
  FEATDEF_5UTR = 70,
  FEATDEF_10_SIGNAL = 71,
  FEATDEF_35_SIGNAL = 72,
  FEATDEF_SITE_REF = 73,
  FEATDEF_REGION = 74,
  FEATDEF_COMMENT = 75,
  FEATDEF_BOND = 76,
  FEATDEF_SITE = 77,
  FEATDEF_RSITE = 78,
  FEATDEF_USER = 79,
  FEATDEF_TXINIT = 80,
  FEATDEF_NUM = 81,
  FEATDEF_PSEC_STR = 82,
  FEATDEF_NON_STD_RESIDUE = 83,
  FEATDEF_HET = 84,
  FEATDEF_BIOSRC = 85,
  // These four annotate a protein.
  FEATDEF_PREPROTEIN = 86,
  FEATDEF_MAT_PEPTIDE_AA = 87,
  FEATDEF_SIG_PEPTIDE_AA = 88,
  FEATDEF_TRANSIT_PEPTIDE_AA = 89,
  FEATDEF_SNORNA = 90,
  FEATDEF_GAP = 91,
  FEATDEF_OPERON = 92,
  FEATDEF_ORIT = 93,
  FEATDEF_NCRNA = 94,
  FEATDEF_TMRNA = 95,
  FEATDEF_CLONE = 96,
  FEATDEF_ANY = 255  // in searches
};

enum : uint8_t { FEATMOL_AA = 1, FEATMOL_NA = 2, FEATMOL_BOTH = 3 };

struct FeatDef {
  char *typelabel, *menulabel;
  uint8_t featdef_key;  // FEATDEF_...
  uint8_t seqfeat_key;  // SEQFEAT_...
  uint8_t entrygroup, displaygroup;
  uint8_t molgroup;  // FEATMOL_...: the molecules that it may annotate
  FeatDef* next;
};

struct FeatDispGroup {
  uint8_t groupkey;
  char* groupname;
  FeatDispGroup* next;
};

bool FeatDefAsnLoad();

FeatDef* FeatDefNew();
FeatDef* FeatDefFree(FeatDef*);
FeatDef* FeatDefAsnRead(AsnIo*, AsnType*);
bool FeatDefAsnWrite(const FeatDef*, AsnIo*, AsnType*);
FeatDispGroup* FeatDispGroupNew();
FeatDispGroup* FeatDispGroupFree(FeatDispGroup*);
FeatDispGroup* FeatDispGroupAsnRead(AsnIo*, AsnType*);
bool FeatDispGroupAsnWrite(const FeatDispGroup*, AsnIo*, AsnType*);
FeatDef* FeatDefSetFree(FeatDef*);
FeatDef* FeatDefSetAsnRead(AsnIo*, AsnType*);
bool FeatDefSetAsnWrite(const FeatDef*, AsnIo*, AsnType*);
FeatDispGroup* FeatDispGroupSetFree(FeatDispGroup*);
FeatDispGroup* FeatDispGroupSetAsnRead(AsnIo*, AsnType*);
bool FeatDispGroupSetAsnWrite(const FeatDispGroup*, AsnIo*, AsnType*);

// The process's table, loaded by the first call. Definition i has the key i.
FeatDef* FeatDefSetLoad();
int16_t FeatDefNum();
int16_t DispGroupNum();
// The next definition of a group (255 for any); `by_display_group` chooses which group is meant.
FeatDef* FeatDefFindNext(const FeatDef* previous, uint8_t* key, const char** menulabel,
                         uint8_t group, bool by_display_group);
FeatDispGroup* DispGroupFindNext(const FeatDispGroup* previous, uint8_t* groupkey,
                                 const char** groupname);
FeatDef* feature_definition(uint8_t key);  // null when there is none

uint8_t FindFeatFromFeatDefType(uint8_t subtype);  // SEQFEAT_... of a FEATDEF_..., 0 for unknown
uint8_t FindFeatDefType(const SeqFeat*);  // FEATDEF_..., 0 when the feature has no definition
// The name of a subtype; with `flat`, the key that it has in flat files.
const char* FindKeyFromFeatDefType(uint8_t subtype, bool flat);

}  // namespace quorl
