#include "seqaccess/records/feature_tables.h"

#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/free_where.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/coding_data.h"

namespace quorl {

namespace {

bool lies_on(const SeqLoc* location, const Bioseq* sequence) {
  for (const SeqLoc& part : parts_of(location)) {
    const SeqId* id = SeqLocId(&part);
    if (id && SeqIdIn(id, sequence->id)) return true;
  }
  return false;
}

// False when nothing of the location is left.
bool move_location(SeqLoc** location, const SequenceMove& move) {
  if (!lies_on(*location, move.sequence)) return true;
  SeqLoc* moved = moved_location(*location, move).location;
  SeqLocFree(*location);
  *location = moved;
  return moved;
}

void move_code_breaks(CodeBreak** exceptions, const SequenceMove& move) {
  free_where(
      exceptions, [&](CodeBreak& exception) { return !move_location(&exception.loc, move); },
      CodeBreakFree);
}

// Without some of its first bases a coding region goes on in its old frame.
void keep_frame(CdRegion* coding, int64_t lost_bases) {
  const int64_t offset = (bases_before_codons(coding->frame) - lost_bases) % 3;
  coding->frame = uint8_t((offset + 3) % 3 + 1);
}

// False when nothing of the feature is left.
bool move_feature(SeqFeat* feature, const SequenceMove& move) {
  // The copy of a feature has its product, too.
  if (!move.new_id) move_location(&feature->product, move);
  void* data = feature->data.value.pointer_value;
  auto* coding = feature->data.choice == SEQFEAT_CDREGION ? static_cast<CdRegion*>(data) : nullptr;
  auto* rna = feature->data.choice == SEQFEAT_RNA ? static_cast<RnaRef*>(data) : nullptr;
  if (coding) move_code_breaks(&coding->code_break, move);
  if (rna && rna->ext.choice == RNAEXT_TRNA) {
    move_location(&record_of<TrnaExt>(rna->ext)->anticodon, move);
  }

  if (!lies_on(feature->location, move.sequence)) return true;
  const MovedLocation moved = moved_location(feature->location, move);
  SeqLocFree(feature->location);
  feature->location = moved.location;
  if (moved.lost_at_start > 0 || moved.lost_at_stop > 0) feature->partial = true;
  if (coding && moved.lost_at_start > 0) keep_frame(coding, moved.lost_at_start);
  return moved.location;
}

SeqFeat** features_of(SeqAnnot* table) { return reinterpret_cast<SeqFeat**>(&table->data); }

// Tables that lose their last feature go, too.
void move_tables(SeqAnnot** annotations, const SequenceMove& move) {
  const auto loses_all = [&](SeqAnnot& annotation) {
    if (annotation.type != ANNOT_FTABLE || !annotation.data) return false;
    move_features(features_of(&annotation), move);
    return !annotation.data;
  };
  free_where(annotations, loses_all, SeqAnnotFree);
}

void append(SeqFeat** list, SeqFeat* features) {
  while (*list) list = &(*list)->next;
  *list = features;
}

void free_features(SeqFeat* features) {
  for (SeqFeat& feature : each(features)) SeqFeatFree(&feature);
}

}  // namespace

void append_to_table(SeqAnnot** annotations, SeqFeat* features) {
  if (!features) return;
  while (*annotations && (*annotations)->type != ANNOT_FTABLE) annotations = &(*annotations)->next;
  if (!*annotations) {
    *annotations = SeqAnnotNew();
    (*annotations)->type = ANNOT_FTABLE;
  }
  append(features_of(*annotations), features);
}

void add_features(Bioseq* sequence, SeqFeat* features) {
  if (SeqFeat** parts = map_features(sequence)) {
    append(parts, features);
  } else {
    append_to_table(&sequence->annot, features);
  }
}

SeqFeat** map_features(Bioseq* sequence) {
  const bool is_map = sequence->repr == REPR_MAP && (!sequence->seq_ext || sequence_map(sequence));
  if (!is_map) return nullptr;
  sequence->seq_ext_type = SEQEXT_MAP;
  return reinterpret_cast<SeqFeat**>(&sequence->seq_ext);
}

void move_features(SeqFeat** features, const SequenceMove& move) {
  free_where(
      features, [&](SeqFeat& feature) { return !move_feature(&feature, move); }, SeqFeatFree);
}

void move_entity_features(const SequenceMove& move) {
  const auto move_all = [&](auto& record) { move_tables(&record.annot, move); };
  const uint16_t entity = ObjMgrGetEntityIDForPointer(move.sequence);
  for (SeqEntry* entry : top_entries(entity)) walk_entry(entry, move_all, move_all);
}

SeqFeat* copied_features(const SequenceMove& move) {
  const Bioseq* source = move.sequence;
  ListBuilder<free_features, SeqFeat> copies;
  const auto copy = [&](const SeqFeat& feature) {
    if (!lies_on(feature.location, source)) return;
    SeqFeat* copied = AsnIoMemCopy(&feature, SeqFeatAsnRead, SeqFeatAsnWrite);
    if (copied && !move_feature(copied, move)) copied = SeqFeatFree(copied);
    copies.append(copied);
  };
  if (source->repr == REPR_MAP) {
    for (const SeqFeat& feature : each(sequence_map(source))) copy(feature);
    return copies.release();
  }
  each_feature(source->annot, copy);
  // Those of the sets around it may lie on the sequence, too.
  for (const BioseqSet* set = set_around(source->index); set; set = set_around(set->index)) {
    each_feature(set->annot, copy);
  }
  return copies.release();
}

}  // namespace quorl
