// Small questions about records that many checks ask.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>

#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "objmgr/entries.h"
#include "record_utils/entries.h"
#include "record_utils/genes.h"
#include "record_utils/id_kinds.h"
#include "record_utils/sources.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {

inline bool has_text(const char* text) { return Qel_StringDoesHaveText(text); }
inline bool same_text(const char* a, const char* b) { return Qel_StringICmp(a, b) == 0; }
inline bool equal_text(const char* a, const char* b) { return Qel_StringCmp(a, b) == 0; }
inline bool contains(const char* text, const char* phrase) {  // whatever the case
  return Qel_StringISearch(text, phrase) != nullptr;
}
inline bool begins_with(const char* text, const char* start) {  // whatever the case
  return text && (!*start || Qel_StringNICmp(text, start, ptrdiff_t(std::strlen(start))) == 0);
}
template <size_t count>
bool is_one_of(const char* text, const char* const (&list)[count]) {  // whatever the case
  return std::ranges::any_of(list, [&](const char* one) { return same_text(text, one); });
}
// For messages: what has no text is a question mark.
inline const char* shown(const char* text) { return has_text(text) ? text : "?"; }
// Nothing but blanks, control characters and bytes that are not ASCII.
bool EmptyOrNullString(const char* text);

// The first one of a kind that applies to the sequence, or null.
SeqFeat* first_feature(Bioseq* sequence, uint8_t type, uint8_t subtype = 0);  // as in the index
MolInfo* molinfo_of(Bioseq* sequence);
BioSource* source_descriptor_of(Bioseq* sequence);
const char* title_of(Bioseq* sequence);
inline const OrgName* organism_name(const BioSource* source) {
  return source && source->org ? source->org->orgname : nullptr;
}
inline const char* division_of(const BioSource* source) {
  const OrgName* name = organism_name(source);
  return name ? name->div : nullptr;
}
inline bool has_subsource(const BioSource* source, uint8_t subtype) {
  for (const SubSource& one : each(source->subtype)) {
    if (one.subtype == subtype) return true;
  }
  return false;
}
constexpr bool is_partial(uint8_t completeness) {  // tells that something is missing
  return completeness >= COMPLETENESS_PARTIAL && completeness <= COMPLETENESS_NO_ENDS;
}

inline const char* type_of(const UserObject* object) {  // null for none
  return object && object->type ? object->type->str : nullptr;
}

// The loaded sequence that alignments or far locations name: the record's own, else any other. A
// local name means nothing elsewhere.
Bioseq* find_own_first(const SeqId* id);
const SeqId* find_id(const Bioseq* sequence, uint8_t choice);  // SEQID_...
inline bool has_id(const Bioseq* sequence, uint8_t choice) { return find_id(sequence, choice); }
inline std::string short_text(const SeqId* id) { return seqid_text(id, SEQID_TEXT_FASTA_SHORT); }
bool has_submission_id(const Bioseq& sequence);  // by a tool with which people submit
// Does an accession of the reference collection (SEQID_OTHER) begin so, whatever the case?
bool has_curated_accession(const Bioseq* sequence, std::initializer_list<const char*> prefixes);

// Was it put together by others from records of the database?
bool HasTpaUserObject(Bioseq* sequence);

// The nearest set of a class around the sequence, at any distance, or null.
BioseqSet* enclosing_set(const Bioseq* sequence, uint8_t set_class);

// The gene of the sequence with this systematic name or, for one that has none, with this locus.
SeqFeat* gene_named_by(const GeneRef& name, Bioseq* sequence);
// What the feature says of its gene, else the gene that it lies on, says that it doesn't work.
bool OverlappingGeneIsPseudo(const SeqFeat* feature);
// Does the feature claim an exception with this phrase in it, whatever the case?
inline bool is_excepted(const SeqFeat* feature, const char* phrase) {
  return feature->except && contains(feature->except_text, phrase);
}

}  // namespace quorl
