// Finding one item of the feature index (seqaccess/features/index.h).
#include <algorithm>
#include <string_view>

#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/features/orders.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_context.h"

namespace quorl {

namespace {

// The entity's index, or for 0 the sequence's.
BioseqIndexBlock* block_for(uint16_t entity, Bioseq* sequence) {
  return entity != 0 ? entity_block(entity) : index_block(sequence);
}

// By number, else by position, else by address.
const IndexedDescriptor* find_descriptor(const BioseqIndexBlock& block, uint32_t item_id,
                                         int32_t position, const SeqDescr* descriptor) {
  const std::vector<IndexedDescriptor>& items = block.descriptors;
  if (item_id == 0 && position > 0) {
    // Only those of a sequence have positions.
    return block.bioseq && size_t(position) <= items.size() ? &items[position - 1] : nullptr;
  }
  const bool by_address = item_id == 0;
  if (by_address) item_id = index_of(descriptor) ? index_of(descriptor)->item_id : 0;
  const auto* found =
      find_by_key(items, item_id, [](const IndexedDescriptor& item) { return item.item_id; });
  return found && by_address && found->descriptor != descriptor ? nullptr : found;
}

SeqDescr* find_entity_descriptor(uint16_t entity, uint32_t item_id, int32_t position,
                                 const SeqDescr* descriptor, DescriptorIndexContext* context) {
  const BioseqIndexBlock* block = entity_block(entity);
  const auto* found = block ? find_descriptor(*block, item_id, position, descriptor) : nullptr;
  if (!found || !found->descriptor) return nullptr;
  *context = {.entity_id = entity,
              .item_id = found->item_id,
              .descriptor = found->descriptor,
              .entry = found->entry,
              .level = found->level,
              .descriptor_type = found->descriptor->choice,
              .user_data = nullptr,
              .data_record = SeqMgrGetOmdpForPointer(found->entry->data.pointer_value),
              .position = block->bioseq ? int32_t(found - block->descriptors.data()) + 1 : 0};
  return found->descriptor;
}

// Few descriptors apply to one sequence, so they are looked through.
SeqDescr* find_sequence_descriptor(Bioseq* sequence, uint32_t item_id, int32_t position,
                                   const SeqDescr* descriptor, DescriptorIndexContext* context) {
  if (!index_block(sequence)) return nullptr;
  SeqDescr* next = nullptr;
  while ((next = SeqMgrGetNextDescriptor(sequence, next, 0, context))) {
    const bool found = item_id != 0    ? context->item_id == item_id
                       : position != 0 ? context->position == position
                                       : next == descriptor;
    if (found) return next;
  }
  *context = {};
  return nullptr;
}

SeqFeat* answer_for(SeqFeat* feature, const BioseqIndexBlock& block, FeatureIndexContext* context) {
  const IndexedFeature* item = context ? SeqMgrFindSMFeatItemPtr(feature) : nullptr;
  return item ? hand_out(*item, block, item->position + 1, context) : feature;
}

SeqFeat* feature_of_product(Bioseq* product, uint8_t type, FeatureIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = index_block(product);
  SeqFeat* feature = block ? block->product_of : nullptr;
  return feature && feature->data.choice == type ? answer_for(feature, *block, context) : nullptr;
}

template <class T>
T* cross_reference(const SeqFeat* feature, uint8_t type) {
  for (const SeqFeatXref& reference : each(feature ? feature->xref : nullptr)) {
    if (reference.data.choice == type) return record_of<T>(reference.data);
  }
  return nullptr;
}

// Letters beyond ASCII don't count as text here.
bool HasNoText(const char* text) {
  return !text || std::ranges::all_of(std::string_view(text),
                                      [](char c) { return static_cast<signed char>(c) <= ' '; });
}

}  // namespace

// ---- By number, position or address

SeqFeat* SeqMgrGetDesiredFeature(uint16_t entity, Bioseq* sequence, uint32_t item_id,
                                 int32_t position, const SeqFeat* feature,
                                 FeatureIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = block_for(entity, sequence);
  if (!block) return nullptr;
  const IndexedFeature* item = nullptr;
  if (item_id != 0) {
    const auto* found = find_by_key(block->features_by_item, item_id,
                                    [](const IndexedFeature* other) { return other->item_id; });
    if (found) item = *found;
  } else if (position != 0) {
    const auto& items = block->features_by_position.items;
    if (position > 0 && size_t(position) <= items.size()) item = items[position - 1];
  } else {
    item = SeqMgrFindSMFeatItemPtr(feature);
  }
  if (!item) return nullptr;
  if (!item->feature || item->ignore) return item->feature;
  return hand_out(*item, *block, item->position + 1, context);
}

SeqFeat* SeqMgrGetFeatureInIndex(Bioseq* sequence, const FeatureSelection& selection,
                                 int32_t position, FeatureIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = index_block(sequence);
  if (!block || position < 1 || size_t(position) > selection.items.size()) return nullptr;
  const IndexedFeature& item = *selection.items[position - 1];
  if (!item.feature || item.ignore) return item.feature;
  return hand_out(item, *block, item.position + 1, context);
}

std::vector<FeatureIndexContext> joined_features_on(Bioseq* sequence, bool from_right) {
  std::vector<FeatureIndexContext> found;
  const BioseqIndexBlock* block = index_block(sequence);
  if (!block || block->joined_features.empty()) return found;
  IndexedFeatures items;
  for (const auto& item : block->joined_features) items.push_back(item.get());
  for (const IndexedFeature* item : (from_right ? in_reverse_order : in_position_order)(items)) {
    if (item->feature) hand_out(*item, *block, 0, &found.emplace_back());
  }
  return found;
}

SeqFeat* joined_feature_at(uint16_t entity, uint32_t item_id, FeatureIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = entity_block(entity);
  if (!block) return nullptr;
  const auto* found = find_by_key(block->joined_by_item, item_id,
                                  [](const IndexedFeature* item) { return item->item_id; });
  return found && (*found)->feature ? hand_out(**found, *block, 0, context) : nullptr;
}

SeqFeat* joined_gene_around(const SeqLoc* location) {
  const SeqLoc* last = SeqLocId(location) ? nullptr : last_part_on_page(location);
  const BioseqIndexBlock* block = last ? index_block(BioseqFindFromSeqLoc(last)) : nullptr;
  if (!block) return nullptr;
  SeqFeat* closest = nullptr;
  int32_t least = INT32_MAX;  // bases that the gene has and the location hasn't
  for (const auto& item : block->joined_features) {
    if (!matches(*item, SEQFEAT_GENE, 0)) continue;
    const int32_t more = SeqLocAinB(location, item->feature->location);
    if (more < 0 || more >= least) continue;
    closest = item->feature;
    least = more;
  }
  return closest;
}

SeqDescr* SeqMgrGetDesiredDescriptor(uint16_t entity, Bioseq* sequence, uint32_t item_id,
                                     int32_t position, const SeqDescr* descriptor,
                                     DescriptorIndexContext* context) {
  DescriptorIndexContext own;
  if (!context) context = &own;
  *context = {};
  return entity != 0 ? find_entity_descriptor(entity, item_id, position, descriptor, context)
                     : find_sequence_descriptor(sequence, item_id, position, descriptor, context);
}

AnnotDesc* SeqMgrGetDesiredAnnotDesc(uint16_t entity, Bioseq* sequence, uint32_t item_id,
                                     AnnotDescIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = block_for(entity, sequence);
  if (!block || item_id == 0) return nullptr;
  const auto* found = find_by_key(entity_block(block->entity_id)->annot_descs_by_item, item_id,
                                  [](const AnnotDesc* other) { return index_of(other)->item_id; });
  if (!found) return nullptr;
  if (context) {
    *context = {.entity_id = block->entity_id,
                .item_id = item_id,
                .annot_desc = *found,
                .annot_desc_type = (*found)->choice,
                .user_data = nullptr,
                .data_record = block->data_record,
                .position = int32_t(item_id)};
  }
  return *found;
}

SeqAlign* SeqMgrFindSeqAlignByID(uint16_t entity, uint32_t item_id) {
  const BioseqIndexBlock* block = entity_block(entity);
  const bool exists = block && item_id > 0 && item_id <= block->alignments.size();
  return exists ? block->alignments[item_id - 1] : nullptr;
}

bool SeqMgrGetBioseqContext(Bioseq* sequence, BioseqIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = index_block(sequence);
  if (block && context) *context = context_of(*block);
  return block != nullptr;
}

// ---- Products and proteins

SeqFeat* SeqMgrGetBestProteinFeature(Bioseq* protein, FeatureIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = index_block(protein);
  return block && block->best_protein ? answer_for(block->best_protein, *block, context) : nullptr;
}
SeqFeat* first_protein_feature(Bioseq* protein) {
  const BioseqIndexBlock* block = index_block(protein);
  if (block && block->first_protein) return *block->first_protein;
  const Owned<BioseqContext, BioseqContextFree> context(BioseqContextNew(protein));
  return BioseqContextGetSeqFeat(context.get(), SEQFEAT_PROT, nullptr, nullptr, FEATURE_LOCATION);
}
SeqFeat* SeqMgrGetCDSgivenProduct(Bioseq* product, FeatureIndexContext* context) {
  return feature_of_product(product, SEQFEAT_CDREGION, context);
}
SeqFeat* SeqMgrGetRNAgivenProduct(Bioseq* product, FeatureIndexContext* context) {
  return feature_of_product(product, SEQFEAT_RNA, context);
}
SeqFeat* SeqMgrGetPROTgivenProduct(Bioseq* product, FeatureIndexContext* context) {
  return feature_of_product(product, SEQFEAT_PROT, context);
}
std::span<SeqFeat* const> SeqMgrGetSfpProductList(Bioseq* product) {
  const BioseqIndexBlock* block = index_block(product);
  if (!block) return {};
  return block->product_features;
}

GeneRef* SeqMgrGetGeneXref(const SeqFeat* feature) {
  return cross_reference<GeneRef>(feature, SEQFEAT_GENE);
}
ProtRef* SeqMgrGetProtXref(const SeqFeat* feature) {
  return cross_reference<ProtRef>(feature, SEQFEAT_PROT);
}
bool SeqMgrGeneIsSuppressed(const GeneRef* gene) {
  return gene && HasNoText(gene->locus) && HasNoText(gene->allele) && HasNoText(gene->desc) &&
         HasNoText(gene->maploc) && HasNoText(gene->locus_tag) && !gene->db && !gene->syn;
}

}  // namespace quorl
