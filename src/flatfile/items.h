// Finding what a record says of a sequence, together with the item that says it.
#pragma once

#include <string>

#include "flatfile/job.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/locked_entity.h"
#include "record_utils/entries.h"
#include "record_utils/id_kinds.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/features/ranges.h"

namespace quorl {

// Keeps an entity in memory, and lets identifiers mean its sequences, for the length of a block.
class EntityInUse {
 public:
  explicit EntityInUse(uint16_t entity) : locked_(entity, true), scope_(locked_.record) {}

 private:
  const LockedEntity locked_;
  const EntityScope scope_;
};

inline ItemRef item_of(const FeatureIndexContext& feature) {
  return {feature.entity_id, OBJ_SEQFEAT, feature.item_id};
}
inline ItemRef item_of(const DescriptorIndexContext& descriptor) {
  return {descriptor.entity_id, OBJ_SEQDESC, descriptor.item_id};
}
ItemRef item_of(const Bioseq* sequence);
// What an item is; null for items of other kinds, and for one that is gone.
const SeqDescr* descriptor_at(const ItemRef& item);
const SeqFeat* feature_at(const ItemRef& item, FeatureIndexContext* context = nullptr);
const BioSource* source_at(const ItemRef& item);  // of a descriptor or a feature

// Calls visit(record, item) for each descriptor of a kind (DESCR_...), from the sequence outward.
template <class T, class Visit>
void each_descriptor(Bioseq* sequence, uint8_t kind, Visit visit) {
  for (const DescriptorIndexContext& at : descriptors_of(sequence, kind)) {
    if (at.descriptor->data.pointer_value) visit(*record_of<T>(at.descriptor), item_of(at));
  }
}

template <class T>
struct FoundItem {
  T* record = nullptr;
  ItemRef item;
  explicit operator bool() const { return record; }
  T* operator->() const { return record; }
};

template <class T>
FoundItem<T> first_descriptor(Bioseq* sequence, uint8_t kind) {
  DescriptorIndexContext context = {};
  const SeqDescr* found = SeqMgrGetNextDescriptor(sequence, nullptr, kind, &context);
  if (!found || !found->data.pointer_value) return {};
  return {record_of<T>(found), item_of(context)};
}

// The source of a sequence: its first descriptor or source feature, else for a protein that of the
// nucleotides that code for it.
FoundItem<BioSource> source_of(Bioseq* sequence);

Bioseq* coding_sequence_of(Bioseq* protein);  // that its coding region lies on; null for none

// The features of a type (SEQFEAT_..., 0 for any) that touch a stretch, or all for null, in
// position order.
std::vector<FeatureIndexContext> features_near(Bioseq* sequence, const SeqLoc* stretch,
                                               uint8_t type);
// Null for a whole sequence, and on a circle: there a feature can have parts beyond its own ends.
Owned<SeqLoc, SeqLocFree> stretch_of(const Bioseq* sequence, int32_t from, int32_t to);

const SeqId* segment_id(const SeqLoc* segment);  // of its sequence, or of the first; may be null
// Where a segment ends in the whole. The lengths of a damaged record can add up to any number.
int32_t segment_end(const SegmentIndexContext& segment);

// A location in the coordinates of the stretch that the job shows; null when it lies outside.
Owned<SeqLoc, SeqLocFree> in_shown_stretch(const FFJob& job, const SeqLoc* location);
// Does anything of the location lie there? It may name parts of the section's sequence.
bool lies_in_shown_stretch(const FFWork& work, const SeqLoc* location);
// For a location that was mapped to a stretch on the minus strand: seen from there, what was cut
// off is missing at the other end.
void turn_partial_ends(SeqLoc* mapped, const SeqLoc* location, const SeqLoc* stretch);
// The frame of a coding region in a stretch that may cut into it: whole codons are counted from the
// first base that is shown.
int32_t frame_in_stretch(int32_t frame, const SeqLoc* coding_region, const SeqLoc* stretch);
// All of a sequence, or as much as the job shows.
Owned<SeqLoc, SeqLocFree> whole_stretch(const FFJob& job, const Bioseq* sequence);

// Moves ends that lie beyond those of the sequence back to it.
void keep_on_sequence(SeqLoc* location, const Bioseq* sequence);

// Is the location, as a single stretch, all of its sequence?
bool covers_all(const SeqLoc* location, const Bioseq* sequence);

// Does the location say itself that it is partial, or that an end is uncertain?
bool LookForFuzz(const SeqLoc* location);

// User objects.
bool is_type(const UserObject& object, const char* type);   // whatever its case
std::string_view label_of(const UserField& field);          // empty for a number
bool has_label(const UserField& field, const char* label);  // whatever its case
std::string_view text_of(const UserField& field);           // of a text field
const UserField* fields_of(const UserField* list);          // that it consists of; null for none
// The text of the last field of that name, and empty for none.
std::string_view field_text(const UserObject& object, const char* label);

// The identifier by which DBSOURCE names a sequence; may be null.
const SeqId* source_id(const SeqId* ids);
bool has_id_of(const Bioseq* sequence, std::initializer_list<uint8_t> choices);

std::string number_text(const ObjectId* id);  // its text, else its number; empty for null

// "05-MAR-2001"; empty for no date. What is missing counts as the first day or month, or shows as
// "??" in a submission's date.
std::string DateToFF(const Date* date, bool for_submission = false);
std::string asn2vq_PrintDate(const Date* date);  // "Mar 5, 2001"; empty for none

}  // namespace quorl
