// Where a sequence comes from: the organism with its names, lineage and genetic codes, and the
// source with its compartment, origin and qualifiers.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Selects what OrgName::name holds. The values count up from 1 to 5 in the order in which
// name_by_kind in organism.cpp lists its alternatives, so a new kind goes at the end and needs an
// alternative there.
enum : uint8_t {
  ORGNAME_BINOMIAL = 1,
  ORGNAME_VIRUS,
  ORGNAME_HYBRID,
  ORGNAME_NAMEDHYBRID,
  ORGNAME_PARTIAL
};
// Numbers are given explicitly and are stored as they stand in OrgMod::subtype, so existing ones
// must not move. The sequence starts at 2 and runs without gaps to 37.
enum : uint8_t {
  ORGMOD_STRAIN = 2,
  ORGMOD_SUBSTRAIN = 3,
  ORGMOD_TYPE = 4,
  ORGMOD_SUBTYPE = 5,
  ORGMOD_VARIETY = 6,
  ORGMOD_SEROTYPE = 7,
  ORGMOD_SEROGROUP = 8,
  ORGMOD_SEROVAR = 9,
  ORGMOD_CULTIVAR = 10,
  ORGMOD_PATHOVAR = 11,
  ORGMOD_CHEMOVAR = 12,
  ORGMOD_BIOVAR = 13,
  ORGMOD_BIOTYPE = 14,
  ORGMOD_GROUP = 15,
  ORGMOD_SUBGROUP = 16,
  ORGMOD_ISOLATE = 17,
  ORGMOD_COMMON = 18,
  ORGMOD_ACRONYM = 19,
  ORGMOD_DOSAGE = 20,
  ORGMOD_NAT_HOST = 21,
  ORGMOD_SUB_SPECIES = 22,
  ORGMOD_SPECIMEN_VOUCHER = 23,
  ORGMOD_AUTHORITY = 24,
  ORGMOD_FORMA = 25,
  ORGMOD_FORMA_SPECIALIS = 26,
  ORGMOD_ECOTYPE = 27,
  ORGMOD_SYNONYM = 28,
  ORGMOD_ANAMORPH = 29,
  ORGMOD_TELEOMORPH = 30,
  ORGMOD_BREED = 31,
  ORGMOD_VQ_ACRONYM = 32,
  ORGMOD_VQ_ANAMORPH = 33,
  ORGMOD_VQ_SYNONYM = 34,
  ORGMOD_CULTURE_COLLECTION = 35,
  ORGMOD_BIO_MATERIAL = 36,
  ORGMOD_METAGENOME_SOURCE = 37,
  // From here the values are counted at the top of the byte, which leaves 38 to 252 unused by this
  // list; 255 is the largest that subtype can hold.
  ORGMOD_OLD_LINEAGE = 253,
  ORGMOD_OLD_NAME = 254,
  ORGMOD_OTHER = 255
};
enum : uint8_t { TAXLEVEL_OTHER = 0, TAXLEVEL_FAMILY = 1, TAXLEVEL_ORDER = 2, TAXLEVEL_CLASS = 3 };
enum : uint8_t {
  // BioSourceMatch treats this value as GENOME_GENOMIC, so the two are distinct when stored but
  // equal in comparison.
  GENOME_UNKNOWN = 0,
  GENOME_GENOMIC = 1,
  GENOME_CHLOROPLAST = 2,
  GENOME_CHROMOPLAST = 3,
  GENOME_KINETOPLAST = 4,
  GENOME_MITOCHONDRION = 5,
  GENOME_PLASTID = 6,
  GENOME_MACRONUCLEAR = 7,
  GENOME_EXTRACHROM = 8,
  GENOME_PLASMID = 9,
  GENOME_TRANSPOSON = 10,
  GENOME_INSERTION_SEQ = 11,
  GENOME_CYANELLE = 12,
  GENOME_PROVIRAL = 13,
  // The BioSource table names this value as the bound in newer_values, so the numeric order
  // matters: the values from 15 on lie beyond it, and a new one belongs after the last.
  GENOME_VIRION = 14,
  GENOME_NUCLEOMORPH = 15,
  GENOME_APICOPLAST = 16,
  GENOME_LEUCOPLAST = 17,
  GENOME_PROPLASTID = 18,
  GENOME_ENDOGENOUS_VIRUS = 19,
  GENOME_HYDROGENOSOME = 20,
  GENOME_CHROMOSOME = 21,
  GENOME_CHROMATOPHORE = 22
};
enum : uint8_t {
  // Unlike an unknown genome, an unknown origin gets no special treatment in BioSourceMatch: 0
  // matches only 0.
  ORIGIN_UNKNOWN = 0,
  ORIGIN_NATURAL = 1,
  ORIGIN_NATMUT = 2,
  ORIGIN_MUT = 3,
  ORIGIN_ARTIFICIAL = 4,
  ORIGIN_SYNTHETIC = 5,
  ORIGIN_OTHER = 255
};
// Stored in SubSource::subtype. The numbers run without gaps from 1 to 40, with 255 for whatever
// has no number of its own.
enum : uint8_t {
  SUBSOURCE_CHROMOSOME = 1,
  SUBSOURCE_MAP = 2,
  SUBSOURCE_CLONE = 3,
  SUBSOURCE_SUBCLONE = 4,
  SUBSOURCE_HAPLOTYPE = 5,
  SUBSOURCE_GENOTYPE = 6,
  SUBSOURCE_SEX = 7,
  SUBSOURCE_CELL_LINE = 8,
  SUBSOURCE_CELL_TYPE = 9,
  SUBSOURCE_TISSUE_TYPE = 10,
  SUBSOURCE_CLONE_LIB = 11,
  SUBSOURCE_DEV_STAGE = 12,
  SUBSOURCE_FREQUENCY = 13,
  SUBSOURCE_GERMLINE = 14,
  SUBSOURCE_REARRANGED = 15,
  SUBSOURCE_LAB_HOST = 16,
  SUBSOURCE_POP_VARIANT = 17,
  SUBSOURCE_TISSUE_LIB = 18,
  SUBSOURCE_PLASMID_NAME = 19,
  SUBSOURCE_TRANSPOSON_NAME = 20,
  SUBSOURCE_INSERTION_SEQ_NAME = 21,
  SUBSOURCE_PLASTID_NAME = 22,
  SUBSOURCE_COUNTRY = 23,
  SUBSOURCE_SEGMENT = 24,
  SUBSOURCE_ENDOGENOUS_VIRUS_NAME = 25,
  SUBSOURCE_TRANSGENIC = 26,
  SUBSOURCE_ENVIRONMENTAL_SAMPLE = 27,
  SUBSOURCE_ISOLATION_SOURCE = 28,
  SUBSOURCE_LAT_LON = 29,
  SUBSOURCE_COLLECTION_DATE = 30,
  SUBSOURCE_COLLECTED_BY = 31,
  SUBSOURCE_IDENTIFIED_BY = 32,
  // Primers can be given as these four qualifiers or as records in BioSource::pcr_primers. Only
  // the qualifiers take part in BioSourceMatch, as they stand in the subtype chain.
  SUBSOURCE_FWD_PRIMER_SEQ = 33,
  SUBSOURCE_REV_PRIMER_SEQ = 34,
  SUBSOURCE_FWD_PRIMER_NAME = 35,
  SUBSOURCE_REV_PRIMER_NAME = 36,
  SUBSOURCE_METAGENOMIC = 37,
  SUBSOURCE_MATING_TYPE = 38,
  SUBSOURCE_LINKAGE_GROUP = 39,
  SUBSOURCE_HAPLOGROUP = 40,
  SUBSOURCE_OTHER = 255
};

// One organism. The three ValNode chains are compared or skipped one by one in OrgRefMatch: syn
// and db must agree in order and length, while mod is ignored.
struct OrgRef {
  char *taxname, *common;
  ValNode* mod;  // texts
  ValNode* db;   // nodes that hold a Dbtag each
  ValNode* syn;  // texts
  OrgName* orgname;
};

// It has no next member, as the binomial and namedhybrid kinds of OrgName each hold exactly one.
struct BinomialOrgName {
  char *genus, *species, *subspecies;
};

// Qualifiers form a chain whose order counts in OrgModSetMatch: strain then isolate does not match
// isolate then strain.
struct OrgMod {
  uint8_t subtype;  // ORGMOD_...
  char *subname, *attrib;
  OrgMod* next;
};

// Chained elements of a partial name, reached through OrgName::name when its choice is
// ORGNAME_PARTIAL.
struct TaxElement {
  uint8_t fixed_level;  // TAXLEVEL_...
  char *level, *name;
  TaxElement* next;
};

// An OrgName can stand alone, in a chain through next, or inside another one as part of a hybrid.
// The choice in name must agree with the record it points to, since the codec picks how to read,
// write and free it by that value.
struct OrgName {
  Choice name;  // ORGNAME_...: a BinomialOrgName, a text, an OrgName or a TaxElement chain
  char* attrib;
  OrgMod* mod;
  char* lineage;
  // Both codes, like lineage, are subject to a rule for version 3 of the format in organism.cpp,
  // and div to one for versions 1 to 4, so data passed through those versions can lose them.
  uint8_t gcode, mgcode;  // genetic codes of nucleus and mitochondrion, 0 when not set
  char* div;
  OrgName* next;
};

// Has the same shape as OrgMod, but qualifies the source and not the organism; its subtype numbers
// are a separate series, so 2 is a map here and a strain there.
struct SubSource {
  uint8_t subtype;  // SUBSOURCE_...
  char *name, *attrib;
  SubSource* next;
};

struct PCRPrimer {
  PCRPrimer* next;
  char *seq, *name;
};

// Each direction is a chain of primers, so one reaction can use several forward and several
// reverse primers.
struct PCRReaction {
  PCRReaction* next;
  PCRPrimer *forward, *reverse;
};

// Joins the organism with the place and manner in which the sequence was obtained. The genome
// member is best compared through BioSourceMatch, because 0 and 1 count as the same place there.
struct BioSource {
  uint8_t genome;  // GENOME_...
  uint8_t origin;  // ORIGIN_...
  OrgRef* org;
  SubSource* subtype;
  bool is_focus;
  PCRReaction* pcr_primers;
};

OrgRef* OrgRefNew();
OrgRef* OrgRefFree(OrgRef*);
OrgRef* OrgRefAsnRead(AsnIo*, AsnType*);
bool OrgRefAsnWrite(const OrgRef*, AsnIo*, AsnType*);
OrgName* OrgNameNew();
OrgName* OrgNameFree(OrgName*);
OrgName* OrgNameAsnRead(AsnIo*, AsnType*);
bool OrgNameAsnWrite(const OrgName*, AsnIo*, AsnType*);
BinomialOrgName* BinomialOrgNameNew();
BinomialOrgName* BinomialOrgNameFree(BinomialOrgName*);
BinomialOrgName* BinomialOrgNameAsnRead(AsnIo*, AsnType*);
bool BinomialOrgNameAsnWrite(const BinomialOrgName*, AsnIo*, AsnType*);
OrgMod* OrgModNew();
OrgMod* OrgModFree(OrgMod*);
OrgMod* OrgModAsnRead(AsnIo*, AsnType*);
bool OrgModAsnWrite(const OrgMod*, AsnIo*, AsnType*);
TaxElement* TaxElementNew();
TaxElement* TaxElementFree(TaxElement*);
TaxElement* TaxElementAsnRead(AsnIo*, AsnType*);
bool TaxElementAsnWrite(const TaxElement*, AsnIo*, AsnType*);
BioSource* BioSourceNew();
BioSource* BioSourceFree(BioSource*);
BioSource* BioSourceAsnRead(AsnIo*, AsnType*);
bool BioSourceAsnWrite(const BioSource*, AsnIo*, AsnType*);
SubSource* SubSourceNew();
SubSource* SubSourceFree(SubSource*);
SubSource* SubSourceAsnRead(AsnIo*, AsnType*);
bool SubSourceAsnWrite(const SubSource*, AsnIo*, AsnType*);
PCRReaction* PCRReactionNew();
PCRReaction* PCRReactionFree(PCRReaction*);
PCRReaction* PCRReactionAsnRead(AsnIo*, AsnType*);
bool PCRReactionAsnWrite(const PCRReaction*, AsnIo*, AsnType*);
PCRPrimer* PCRPrimerNew();
PCRPrimer* PCRPrimerFree(PCRPrimer*);
PCRPrimer* PCRPrimerAsnRead(AsnIo*, AsnType*);
bool PCRPrimerAsnWrite(const PCRPrimer*, AsnIo*, AsnType*);
// The Set functions work on a chain linked by next, while the functions above handle a single
// record. Reading and writing take two types, one for the set and one for its elements.
OrgName* OrgNameSetFree(OrgName*);
OrgName* OrgNameSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool OrgNameSetAsnWrite(const OrgName*, AsnIo*, AsnType* set, AsnType* element);
OrgMod* OrgModSetFree(OrgMod*);
OrgMod* OrgModSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool OrgModSetAsnWrite(const OrgMod*, AsnIo*, AsnType* set, AsnType* element);
TaxElement* TaxElementSetFree(TaxElement*);
TaxElement* TaxElementSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool TaxElementSetAsnWrite(const TaxElement*, AsnIo*, AsnType* set, AsnType* element);
SubSource* SubSourceSetFree(SubSource*);
SubSource* SubSourceSetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool SubSourceSetAsnWrite(const SubSource*, AsnIo*, AsnType* set, AsnType* element);
// The PCR chains are generated by LIST_FUNCTIONS and not SET_FUNCTIONS, so their readers and
// writers take one type only.
PCRReaction* PCRReactionSetFree(PCRReaction*);
PCRReaction* PCRReactionSetAsnRead(AsnIo*, AsnType*);
bool PCRReactionSetAsnWrite(const PCRReaction*, AsnIo*, AsnType*);
PCRPrimer* PCRPrimerSetFree(PCRPrimer*);
PCRPrimer* PCRPrimerSetAsnRead(AsnIo*, AsnType*);
bool PCRPrimerSetAsnWrite(const PCRPrimer*, AsnIo*, AsnType*);

// Two null pointers match, and null against a record does not. This holds for all five functions,
// as an empty chain is a null pointer.
bool OrgRefMatch(const OrgRef* a, const OrgRef* b);
bool OrgNameMatch(const OrgName* a, const OrgName* b);  // whole chains
bool OrgModSetMatch(const OrgMod* a, const OrgMod* b);
bool SubSourceSetMatch(const SubSource* a, const SubSource* b);
// Requires equal place, origin, focus, organism and qualifiers.
bool BioSourceMatch(const BioSource* a, const BioSource* b);

}  // namespace quorl
