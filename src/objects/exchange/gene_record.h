// A gene with its history, source, products, map locations and comments that nest to any depth.
#pragma once

#include "objects/general.h"

namespace quorl {

// Holds a gene as a tree of plain structs, with Ostrelgene at the root and integers that take
// their values from the enums here. A type with a next pointer can form a singly linked chain, and
// the field that holds the chain points to its first record. GeneCommentary points to chains of
// its own type, which is how comments nest. A set of genes is such a chain as well and has no
// struct of its own.
enum : int32_t {
  GENETYPE_UNKNOWN = 0,
  GENETYPE_TRNA = 1,
  GENETYPE_RRNA = 2,
  GENETYPE_SNRNA = 3,
  GENETYPE_SCRNA = 4,
  GENETYPE_SNORNA = 5,
  GENETYPE_PROTEIN_CODING = 6,
  GENETYPE_PSEUDO = 7,
  GENETYPE_TRANSPOSON = 8,
  GENETYPE_MISCRNA = 9,
  GENETYPE_NCRNA = 10,
  GENETYPE_OTHER = 255
};
// LIVE is 0, so a zeroed GeneTrack reads as live.
enum : int32_t {
  GENESTATUS_LIVE = 0,
  GENESTATUS_SECONDARY = 1,
  GENESTATUS_DISCONTINUED = 2,
  GENESTATUS_NEWENTRY = 3
};
// Numbering starts at 1, so a type of 0 matches none of these; 24 to 253 have no name either.
enum : int32_t {
  COMMENTARY_GENOMIC = 1,
  COMMENTARY_PRE_RNA = 2,
  COMMENTARY_MRNA = 3,
  COMMENTARY_RRNA = 4,
  COMMENTARY_TRNA = 5,
  COMMENTARY_SNRNA = 6,
  COMMENTARY_SCRNA = 7,
  COMMENTARY_PEPTIDE = 8,
  COMMENTARY_OTHER_GENETIC = 9,
  COMMENTARY_GENOMIC_MRNA = 10,
  COMMENTARY_CRNA = 11,
  COMMENTARY_MATURE_PEPTIDE = 12,
  COMMENTARY_PRE_PROTEIN = 13,
  COMMENTARY_MISCRNA = 14,
  COMMENTARY_SNORNA = 15,
  COMMENTARY_PROPERTY = 16,
  COMMENTARY_REFERENCE = 17,
  COMMENTARY_FENROW = 18,
  COMMENTARY_PHENOTYPE = 19,
  COMMENTARY_COMPLEX = 20,
  COMMENTARY_COMPOUND = 21,
  COMMENTARY_NCRNA = 22,
  COMMENTARY_GENE_GROUP = 23,
  COMMENTARY_COMMENT = 254,
  COMMENTARY_OTHER = 255
};

// Has no next pointer: a gene has one track or none.
struct GeneTrack {
  int32_t geneid;
  int32_t status;  // GENESTATUS_...
  // A chain, although its type would also fit a single tag: the table handles it with
  // list<kEGDbtag>.
  EGDbtag* current_id;
  Date *create_date, *update_date, *discontinue_date;
};

// The values follow the order of the alternatives in kMapsMethod: 1 goes with a text, 2 with an
// int32_t.
enum : uint8_t { MAPS_PROXY = 1, MAPS_MAP_TYPE };
using MapsMethod = ValNode;

struct Maps {
  Maps* next;
  char* display_str;
  // One node, whose choice is a MAPS_ value.
  MapsMethod* method;
};

struct GeneSource {
  char* src;
  int32_t src_int;
  char *src_str1, *src_str2;
  bool gene_display, locus_display, extra_terms;
};

struct XtraTerms {
  XtraTerms* next;
  char *tag, *value;
};

struct OtherSource {
  OtherSource* next;
  // A single tag, unlike GeneTrack::current_id, which has the same pointer type.
  EGDbtag* src;
  char *pre_text, *anchor, *url, *post_text;
};

struct GeneCommentary {
  GeneCommentary* next;
  int32_t type;  // COMMENTARY_...
  char *heading, *label, *text, *accession;
  int32_t version;
  XtraTerms* xtra_properties;
  // This and the next two lines hold chains, which the table handles with list codecs.
  Pub* refs;
  OtherSource* source;
  SeqLoc *genomic_coords, *seqs;
  // Chains of whole commentaries, which may hold further ones, so code that walks them has to
  // recurse.
  GeneCommentary *products, *properties, *comment;
  Date *create_date, *update_date;
};

struct Ostrelgene {
  Ostrelgene* next;
  GeneTrack* track_info;
  int32_t type;  // GENETYPE_...
  BioSource* source;
  GeneRef* gene;
  ProtRef* prot;
  RnaRef* rna;
  char* summary;
  Maps* location;
  GeneSource* gene_source;
  // Five chains of one type; what a commentary is about follows from the field it hangs from, so
  // moving one changes its meaning.
  GeneCommentary *locus, *properties, *pellorin, *homology, *comments;
  EGDbtag* unique_keys;
  ValNode* xtra_index_terms;  // texts
  XtraTerms *xtra_properties, *xtra_iq;
  EGDbtag* non_unique_keys;
};

bool objostgeneAsnLoad();

Ostrelgene* OstrelgeneNew();
Ostrelgene* OstrelgeneFree(Ostrelgene*);
Ostrelgene* OstrelgeneAsnRead(AsnIo*, AsnType*);
bool OstrelgeneAsnWrite(const Ostrelgene*, AsnIo*, AsnType*);
GeneTrack* GeneTrackNew();
GeneTrack* GeneTrackFree(GeneTrack*);
GeneTrack* GeneTrackAsnRead(AsnIo*, AsnType*);
bool GeneTrackAsnWrite(const GeneTrack*, AsnIo*, AsnType*);
GeneCommentary* GeneCommentaryNew();
GeneCommentary* GeneCommentaryFree(GeneCommentary*);
GeneCommentary* GeneCommentaryAsnRead(AsnIo*, AsnType*);
bool GeneCommentaryAsnWrite(const GeneCommentary*, AsnIo*, AsnType*);
Maps* MapsNew();
Maps* MapsFree(Maps*);
Maps* MapsAsnRead(AsnIo*, AsnType*);
bool MapsAsnWrite(const Maps*, AsnIo*, AsnType*);
GeneSource* GeneSourceNew();
GeneSource* GeneSourceFree(GeneSource*);
GeneSource* GeneSourceAsnRead(AsnIo*, AsnType*);
bool GeneSourceAsnWrite(const GeneSource*, AsnIo*, AsnType*);
XtraTerms* XtraTermsNew();
XtraTerms* XtraTermsFree(XtraTerms*);
XtraTerms* XtraTermsAsnRead(AsnIo*, AsnType*);
bool XtraTermsAsnWrite(const XtraTerms*, AsnIo*, AsnType*);
OtherSource* OtherSourceNew();
OtherSource* OtherSourceFree(OtherSource*);
OtherSource* OtherSourceAsnRead(AsnIo*, AsnType*);
bool OtherSourceAsnWrite(const OtherSource*, AsnIo*, AsnType*);
// These take the first record of a chain linked by next, so no New function is needed: an empty
// set is a null pointer.
Ostrelgene* OstrelgeneSetFree(Ostrelgene*);
Ostrelgene* OstrelgeneSetAsnRead(AsnIo*, AsnType*);
bool OstrelgeneSetAsnWrite(const Ostrelgene*, AsnIo*, AsnType*);
MapsMethod* Method_methodFree(MapsMethod*);
MapsMethod* Method_methodAsnRead(AsnIo*, AsnType*);
bool Method_methodAsnWrite(const MapsMethod*, AsnIo*, AsnType*);

}  // namespace quorl
