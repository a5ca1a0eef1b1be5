// A sequence record in flat form: one record of plain texts, numbers and lists for each sequence.
//
// Two exchange formats share these records. They differ in the names of their types and elements
// only, so each has its own readers and writers: VQ... and INSD...
#pragma once

#include "objects/forward.h"

namespace quorl {

// `present_bits` has a bit for each optional number or truth value, in the order of the fields: a 0
// or false is written only when its bit is set.

struct VQXref {
  VQXref* next;
  // This record has no number or truth value, so the bits carry nothing here.
  uint32_t present_bits;
  char *dbname, *id;
};

// One citation. It is linked through its own next, so a record can stand in only one chain at a
// time.
struct VQReference {
  VQReference* next;
  uint32_t present_bits;  // lumedo
  char *reference, *position;
  ValNode* authors;  // texts
  char *consortium, *title, *journal;
  VQXref* xref;
  int32_t lumedo;
  char* remark;
};

struct VQTag {
  VQTag* next;
  uint32_t present_bits;
  char *name, *value, *unit;
};

// There is no next: a sequence holds one such record, not a chain, and the list is inside it, in
// tags.
struct VQTagset {
  uint32_t present_bits;
  char *authority, *version, *url;
  VQTag* tags;
};

struct VQInterval {
  VQInterval* next;
  // The five bits follow the order of the fields. A point of 0 with its bit clear means that none
  // was given, and it is not written; with the bit set it is written as 0.
  uint32_t present_bits;  // from, to, point, iscomp, interbp
  int32_t from, to, point;
  bool iscomp, interbp;
  char* accession;
};

struct VQQualifier {
  VQQualifier* next;
  uint32_t present_bits;
  char *name, *value;
};

struct VQFeature {
  VQFeature* next;
  // An explicit false differs from a missing one only by the bit, so code that sets partial5 to
  // false and wants it written must set its bit as well.
  uint32_t present_bits;  // partial5, partial3
  // The location is plain text here, while intervals holds records; nothing in the struct ties the
  // two together, so a change to one does not reach the other.
  char *key, *location;
  VQInterval* intervals;
  char* operator_;
  bool partial5, partial3;
  VQQualifier* quals;
};

// One sequence and what is said about it. Its lists are of two kinds: texts hang in ValNode
// chains, while references and features are records linked through their own next.
struct VQSeq {
  VQSeq* next;
  uint32_t present_bits;
  char* locus;
  int32_t length;
  char *strandedness, *moltype, *topology, *division;
  // Dates are texts like the rest, not Date records, so comparing them as dates needs parsing
  // first.
  char *update_date, *create_date, *update_release, *create_release;
  char *definition, *primary_accession, *entry_version, *accession_version;
  ValNode *other_seqids, *secondary_accessions;  // texts
  char* project;
  ValNode* keywords;  // texts
  char *segment, *source, *organism, *taxonomy;
  VQReference* references;
  char* comment;
  VQTagset* tagset;
  char *primary, *source_db, *database_reference;
  VQFeature* feature_table;
  char *sequence, *contig;
};

// The three tag lists hold texts, not VQTag records, so checking a tagset against them means
// comparing names.
struct VQTagsetRules {
  VQTagsetRules* next;
  uint32_t present_bits;  // extensible
  char *authority, *version;
  ValNode *mandatorytags, *optionaltags, *uniquetags;  // texts
  bool extensible;
};

bool objvqseqAsnLoad();

VQSeq* VQSeqNew();
VQSeq* VQSeqFree(VQSeq*);
VQSeq* VQSeqAsnRead(AsnIo*, AsnType*);
bool VQSeqAsnWrite(const VQSeq*, AsnIo*, AsnType*);
VQReference* VQReferenceNew();
VQReference* VQReferenceFree(VQReference*);
VQReference* VQReferenceAsnRead(AsnIo*, AsnType*);
bool VQReferenceAsnWrite(const VQReference*, AsnIo*, AsnType*);
VQTagset* VQTagsetNew();
VQTagset* VQTagsetFree(VQTagset*);
VQTagset* VQTagsetAsnRead(AsnIo*, AsnType*);
bool VQTagsetAsnWrite(const VQTagset*, AsnIo*, AsnType*);
VQFeature* VQFeatureNew();
VQFeature* VQFeatureFree(VQFeature*);
VQFeature* VQFeatureAsnRead(AsnIo*, AsnType*);
bool VQFeatureAsnWrite(const VQFeature*, AsnIo*, AsnType*);
VQXref* VQXrefNew();
VQXref* VQXrefFree(VQXref*);
VQXref* VQXrefAsnRead(AsnIo*, AsnType*);
bool VQXrefAsnWrite(const VQXref*, AsnIo*, AsnType*);
VQTag* VQTagNew();
VQTag* VQTagFree(VQTag*);
VQTag* VQTagAsnRead(AsnIo*, AsnType*);
bool VQTagAsnWrite(const VQTag*, AsnIo*, AsnType*);
VQInterval* VQIntervalNew();
VQInterval* VQIntervalFree(VQInterval*);
VQInterval* VQIntervalAsnRead(AsnIo*, AsnType*);
bool VQIntervalAsnWrite(const VQInterval*, AsnIo*, AsnType*);
VQQualifier* VQQualifierNew();
VQQualifier* VQQualifierFree(VQQualifier*);
VQQualifier* VQQualifierAsnRead(AsnIo*, AsnType*);
bool VQQualifierAsnWrite(const VQQualifier*, AsnIo*, AsnType*);
VQTagsetRules* VQTagsetRulesNew();
VQTagsetRules* VQTagsetRulesFree(VQTagsetRules*);
VQTagsetRules* VQTagsetRulesAsnRead(AsnIo*, AsnType*);
bool VQTagsetRulesAsnWrite(const VQTagsetRules*, AsnIo*, AsnType*);
// A set has no struct of its own: it is the chain of its VQSeq records, and a set without
// sequences is a null pointer. A null from VQSetAsnRead therefore does not by itself tell an empty
// set from a failed read.
VQSeq* VQSetFree(VQSeq*);
VQSeq* VQSetAsnRead(AsnIo*, AsnType*);
bool VQSetAsnWrite(const VQSeq*, AsnIo*, AsnType*);
// These take the whole chain, yet their argument type is the same as for VQTagFree and its kin, so
// the compiler cannot catch a mix-up of the two.
VQTag* VQTagsFree(VQTag*);
VQTag* VQTagsAsnRead(AsnIo*, AsnType*);
bool VQTagsAsnWrite(const VQTag*, AsnIo*, AsnType*);
VQTagsetRules* VQTagsetRuleSetFree(VQTagsetRules*);
VQTagsetRules* VQTagsetRuleSetAsnRead(AsnIo*, AsnType*);
bool VQTagsetRuleSetAsnWrite(const VQTagsetRules*, AsnIo*, AsnType*);
// Names alone, as texts in a ValNode chain, where the VQTags functions work on whole VQTag
// records.
ValNode* VQTagNamesFree(ValNode*);
ValNode* VQTagNamesAsnRead(AsnIo*, AsnType*);
bool VQTagNamesAsnWrite(const ValNode*, AsnIo*, AsnType*);

using INSDSeq = VQSeq;
using INSDReference = VQReference;
using INSDTagset = VQTagset;
using INSDFeature = VQFeature;
using INSDXref = VQXref;
using INSDTag = VQTag;
using INSDInterval = VQInterval;
using INSDQualifier = VQQualifier;
using INSDTagsetRules = VQTagsetRules;

bool objinsdseqAsnLoad();

// The INSD types are aliases, so a record read with VQSeqAsnRead can go to INSDSeqAsnWrite without
// any conversion. For the same reason the compiler accepts either family of functions for any
// record, and a field added to a VQ struct appears in both formats' records.
INSDSeq* INSDSeqNew();
INSDSeq* INSDSeqFree(INSDSeq*);
INSDSeq* INSDSeqAsnRead(AsnIo*, AsnType*);
bool INSDSeqAsnWrite(const INSDSeq*, AsnIo*, AsnType*);
INSDReference* INSDReferenceNew();
INSDReference* INSDReferenceFree(INSDReference*);
INSDReference* INSDReferenceAsnRead(AsnIo*, AsnType*);
bool INSDReferenceAsnWrite(const INSDReference*, AsnIo*, AsnType*);
INSDTagset* INSDTagsetNew();
INSDTagset* INSDTagsetFree(INSDTagset*);
INSDTagset* INSDTagsetAsnRead(AsnIo*, AsnType*);
bool INSDTagsetAsnWrite(const INSDTagset*, AsnIo*, AsnType*);
INSDFeature* INSDFeatureNew();
INSDFeature* INSDFeatureFree(INSDFeature*);
INSDFeature* INSDFeatureAsnRead(AsnIo*, AsnType*);
bool INSDFeatureAsnWrite(const INSDFeature*, AsnIo*, AsnType*);
INSDXref* INSDXrefNew();
INSDXref* INSDXrefFree(INSDXref*);
INSDXref* INSDXrefAsnRead(AsnIo*, AsnType*);
bool INSDXrefAsnWrite(const INSDXref*, AsnIo*, AsnType*);
INSDTag* INSDTagNew();
INSDTag* INSDTagFree(INSDTag*);
INSDTag* INSDTagAsnRead(AsnIo*, AsnType*);
bool INSDTagAsnWrite(const INSDTag*, AsnIo*, AsnType*);
INSDInterval* INSDIntervalNew();
INSDInterval* INSDIntervalFree(INSDInterval*);
INSDInterval* INSDIntervalAsnRead(AsnIo*, AsnType*);
bool INSDIntervalAsnWrite(const INSDInterval*, AsnIo*, AsnType*);
INSDQualifier* INSDQualifierNew();
INSDQualifier* INSDQualifierFree(INSDQualifier*);
INSDQualifier* INSDQualifierAsnRead(AsnIo*, AsnType*);
bool INSDQualifierAsnWrite(const INSDQualifier*, AsnIo*, AsnType*);
INSDTagsetRules* INSDTagsetRulesNew();
INSDTagsetRules* INSDTagsetRulesFree(INSDTagsetRules*);
INSDTagsetRules* INSDTagsetRulesAsnRead(AsnIo*, AsnType*);
bool INSDTagsetRulesAsnWrite(const INSDTagsetRules*, AsnIo*, AsnType*);
INSDSeq* INSDSetFree(INSDSeq*);
INSDSeq* INSDSetAsnRead(AsnIo*, AsnType*);
bool INSDSetAsnWrite(const INSDSeq*, AsnIo*, AsnType*);
INSDTag* INSDTagsFree(INSDTag*);
INSDTag* INSDTagsAsnRead(AsnIo*, AsnType*);
bool INSDTagsAsnWrite(const INSDTag*, AsnIo*, AsnType*);
INSDTagsetRules* INSDTagsetRuleSetFree(INSDTagsetRules*);
INSDTagsetRules* INSDTagsetRuleSetAsnRead(AsnIo*, AsnType*);
bool INSDTagsetRuleSetAsnWrite(const INSDTagsetRules*, AsnIo*, AsnType*);
// ValNode is common to both formats, so only the function's name says which element names are
// used.
ValNode* INSDTagNamesFree(ValNode*);
ValNode* INSDTagNamesAsnRead(AsnIo*, AsnType*);
bool INSDTagNamesAsnWrite(const ValNode*, AsnIo*, AsnType*);

}  // namespace quorl
