#include "seqaccess/gather/feature_callbacks.h"

#include "objects/features/feature.h"

namespace quorl {

namespace {

SeqFeat* feature_of_kind(const GatherItemContext& item, uint8_t kind) {
  auto* feature = item.this_type == OBJ_SEQFEAT ? static_cast<SeqFeat*>(item.this_item) : nullptr;
  return feature && feature->data.choice == kind ? feature : nullptr;
}

bool append(const GatherItemContext& item, uint8_t kind) {
  if (SeqFeat* feature = feature_of_kind(item, kind)) {
    static_cast<std::vector<SeqFeat*>*>(item.user_data)->push_back(feature);
  }
  return true;
}

}  // namespace

bool GetFeatCDS(GatherItemContext* item) {
  SeqFeat* coding = feature_of_kind(*item, SEQFEAT_CDREGION);
  if (coding) *static_cast<SeqFeat**>(item->user_data) = coding;
  return !coding;
}

bool GetFeatProt(GatherItemContext* item) { return append(*item, SEQFEAT_PROT); }
bool GetFeatGenes(GatherItemContext* item) { return append(*item, SEQFEAT_GENE); }

}  // namespace quorl
