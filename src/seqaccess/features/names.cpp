// Finding features by label, locus tag or identifier (seqaccess/features/index.h).
#include <algorithm>

#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/features/orders.h"

namespace quorl {

namespace {

// The two kinds of name; null when a feature has none.
using NameOf = const char* (*)(const IndexedFeature&);
const char* label_of(const IndexedFeature& item) { return item.label.c_str(); }
const char* locus_tag_of(const IndexedFeature& item) {
  const bool gene = item.feature && item.feature->data.choice == SEQFEAT_GENE;
  const GeneRef* reference = gene ? record_of<GeneRef>(item.feature->data) : nullptr;
  return reference ? reference->locus_tag : nullptr;
}

// Visits the features of one name, in an array that is sorted by that kind of name. The visitor
// gets their places, and gives true to stop.
template <class Visit>
void visit_namesakes(const IndexedFeatures& items, NameOf name_of, const char* name, uint8_t type,
                     uint8_t subtype, Visit visit) {
  size_t place = search_place(
      items, [&](const IndexedFeature* item) { return Qel_StringICmp(name_of(*item), name) < 0; });
  for (; place < items.size() && !Qel_StringICmp(name_of(*items[place]), name); ++place) {
    if (matches(*items[place], type, subtype) && visit(place)) return;
  }
}

SeqFeat* SeqMgrGetFeatureByLabelEx(Bioseq* sequence, IndexedFeatures BioseqIndexBlock::*order,
                                   NameOf name_of, const char* name, uint8_t type, uint8_t subtype,
                                   FeatureIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = index_block(sequence);
  if (!block || Qel_StringHasNoText(name)) return nullptr;
  const IndexedFeatures& items = block->*order;
  SeqFeat* found = nullptr;
  visit_namesakes(items, name_of, name, type, subtype, [&](size_t place) {
    found = hand_out(*items[place], *block, int32_t(place) + 1, context);
    if (context) context->label = name_of(*items[place]);
    return true;
  });
  return found;
}

}  // namespace

SeqFeat* SeqMgrGetFeatureByLabel(Bioseq* sequence, const char* label, uint8_t type, uint8_t subtype,
                                 FeatureIndexContext* context) {
  return SeqMgrGetFeatureByLabelEx(sequence, &BioseqIndexBlock::features_by_label, label_of, label,
                                   type, subtype, context);
}

SeqFeat* SeqMgrGetGeneByLocusTag(Bioseq* sequence, const char* locus_tag,
                                 FeatureIndexContext* context) {
  return SeqMgrGetFeatureByLabelEx(sequence, &BioseqIndexBlock::genes_by_locus_tag, locus_tag_of,
                                   locus_tag, SEQFEAT_GENE, 0, context);
}

SeqFeat* FindNthGeneOnBspByLabelOrLocusTag(Bioseq* sequence, const char* name, int32_t n,
                                           int32_t* found, FeatureIndexContext* context) {
  clear_context(context);
  if (found) *found = 0;
  const BioseqIndexBlock* block = index_block(sequence);
  if (!block || Qel_StringHasNoText(name) || n < 0) return nullptr;
  struct Namesake {
    const IndexedFeature* gene;
    int32_t place;  // from 1, in the order in which it was found
  };
  std::vector<Namesake> genes;
  const auto collect = [&](const IndexedFeatures& items, NameOf name_of) {
    visit_namesakes(items, name_of, name, SEQFEAT_GENE, FEATDEF_GENE, [&](size_t place) {
      genes.push_back({items[place], int32_t(place) + 1});
      return false;
    });
  };
  collect(block->features_by_label, label_of);
  collect(block->genes_by_locus_tag, locus_tag_of);
  // A gene may have the name in both ways; its place among the labels counts then.
  std::ranges::stable_sort(genes, {}, [](const Namesake& found) { return found.gene->position; });
  const auto doubles = std::ranges::unique(genes, {}, &Namesake::gene);
  genes.erase(doubles.begin(), doubles.end());
  if (found) *found = int32_t(std::min(genes.size(), size_t(n) + 1));
  if (size_t(n) >= genes.size()) return nullptr;
  return hand_out(*genes[n].gene, *block, genes[n].place, context);
}

SeqFeat* SeqMgrGetFeatureByFeatID(uint16_t entity, Bioseq* sequence, const char* text,
                                  const FeatId* id, FeatureIndexContext* context) {
  clear_context(context);
  const BioseqIndexBlock* block = entity != 0 ? entity_block(entity) : index_block(sequence);
  if (!block || block->features_by_feature_id.empty()) return nullptr;
  std::string wanted;
  if (Qel_StringDoesHaveText(text)) {
    wanted = text;
  } else if (id) {
    wanted = local_id_text(*id);
  }
  if (wanted.empty()) return nullptr;
  const std::vector<FeatureWithId>& entries = block->features_by_feature_id;
  const size_t place = search_place(entries, [&](const FeatureWithId& entry) {
    return Qel_StringICmp(entry.text.c_str(), wanted.c_str()) < 0;
  });
  const FeatureWithId& entry = entries[place];
  if (!entry.feature || Qel_StringICmp(entry.text.c_str(), wanted.c_str()) != 0) return nullptr;
  return hand_out(*entry.item, *block, int32_t(place) + 1, context);
}

std::span<const FeatureWithId> SeqMgrGetFeaturesWithIds(uint16_t entity) {
  const BioseqIndexBlock* block = entity_block(entity);
  if (!block) return {};
  return block->features_by_feature_id;
}

}  // namespace quorl
