#include "align/editor/selection.h"

#include <algorithm>
#include <ranges>

#include "align/editor/coordinates.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/registry_hooks.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

bool has_region(const SelStruct& item) { return item.regiontype == REGION_LOCATION && item.region; }
bool same_item(const SelStruct& a, const SelStruct& b) {
  return a.entityID == b.entityID && a.itemID == b.itemID && a.itemtype == b.itemtype;
}
bool same_item(const SelEdStruct& a, const SelEdStruct& b) {
  return a.entity_id == b.entity_id && a.item_id == b.item_id && a.item_type == b.item_type;
}

auto selected_regions() {
  return each<const SelStruct>(ObjMgrGetSelected()) | std::views::filter(has_region);
}

template <class Test>
const SelStruct* find_selected(Test test) {
  for (const SelStruct& item : selected_regions()) {
    if (test(item)) return &item;
  }
  return nullptr;
}

// Another region of the item, further on in the list, that overlaps or touches this one.
const SelStruct* neighbour_of(const SelStruct& item) {
  const int32_t start = SeqLocStart(item.region), stop = SeqLocStop(item.region);
  for (const SelStruct* other = item.next; other; other = other->next) {
    if (has_region(*other) && same_item(item, *other) && SeqLocStart(other->region) <= stop + 1 &&
        SeqLocStop(other->region) >= start - 1) {
      return other;
    }
  }
  return nullptr;
}

// Puts one region in the place of both.
void unite(const SelStruct& item, const SelStruct& other) {
  const uint16_t entity = item.entityID, type = item.itemtype;
  const uint32_t number = item.itemID;
  const Owned<SeqLoc, SeqLocFree> first(SeqLocCopy(item.region)), second(SeqLocCopy(other.region));
  SeqLoc* both = SeqLocIntNew(std::min(SeqLocStart(first.get()), SeqLocStart(second.get())),
                              std::max(SeqLocStop(first.get()), SeqLocStop(second.get())),
                              SeqLocStrand(first.get()), SeqLocId(first.get()));
  ObjMgrDeSelect(entity, number, type, REGION_LOCATION, first.get());
  ObjMgrDeSelect(entity, number, type, REGION_LOCATION, second.get());
  ObjMgrAlsoSelect(entity, number, type, REGION_LOCATION, both);
}

SeqLoc* on_sequence(const SelEdStruct& piece, const SeqAlign* aligns, const SeqLoc* locations) {
  if (!piece.region) return nullptr;
  const SeqId* id = SeqLocId(piece.region.get());
  const auto position = [&](int32_t column) {
    return AlignCoordToSeqCoord(column, id, aligns, locations);
  };
  const int32_t from = position(SeqLocStart(piece.region.get()));
  const int32_t to = position(SeqLocStop(piece.region.get()));
  if (from < 0 || to < 0) return nullptr;
  return SeqLocIntNew(std::min(from, to), std::max(from, to), SeqLocStrand(piece.region.get()), id);
}

}  // namespace

SeqLoc* sesp_to_slp(const std::vector<SelEdStruct>& pieces, const SeqAlign* aligns,
                    const SeqLoc* locations, bool fuzzy) {
  ListBuilder<SeqLocSetFree> chain;
  std::vector<const SelEdStruct*> order;
  for (const SelEdStruct& piece : pieces) order.push_back(&piece);
  if (!order.empty() && order[0]->region && SeqLocStrand(order[0]->region.get()) == STRAND_MINUS) {
    std::ranges::reverse(order);
  }
  for (const SelEdStruct* piece : order) {
    SeqLoc* location = on_sequence(*piece, aligns, locations);
    if (!location) return nullptr;
    if (fuzzy && chain.empty()) SetSeqLocPartial(location, true, true);
    chain.append(location);
  }
  if (chain.empty() || !chain.head()->next) return chain.release();
  auto* mix = new_record<SeqLoc>();
  mix->choice = SEQLOC_MIX;
  mix->data.pointer_value = chain.release();
  return mix;
}

const SelEdStruct* get_feat_fromid(const EditedItems& items, uint8_t kind, uint16_t entity,
                                   uint32_t item_id, int32_t position) {
  for (const auto& [item_kind, pieces] : items) {
    if ((kind != 255 && item_kind != kind) || pieces.empty() ||
        pieces.front().entity_id != entity || pieces.front().item_id != item_id) {
      continue;
    }
    const auto found = std::ranges::find_if(pieces, [&](const SelEdStruct& piece) {
      return position < 0 || (piece.region && SeqLocStart(piece.region.get()) <= position &&
                              SeqLocStop(piece.region.get()) >= position);
    });
    if (found != pieces.end()) return &*found;
  }
  return nullptr;
}

bool del_ssp_fromid(EditedItems* items, uint8_t kind, const SelEdStruct& piece) {
  const auto covers = [&](const SelEdStruct& other) {
    return piece.region && other.region &&
           SeqLocStart(other.region.get()) <= SeqLocStart(piece.region.get()) &&
           SeqLocStop(other.region.get()) >= SeqLocStop(piece.region.get());
  };
  const auto found = std::ranges::find_if(*items, [&](const EditedItem& item) {
    return (kind == 255 || item.kind == kind) && !item.pieces.empty() &&
           same_item(item.pieces.front(), piece) && std::ranges::any_of(item.pieces, covers);
  });
  if (found == items->end()) return false;
  items->erase(found);
  return true;
}

int32_t GetNumberObjMgrSelect(uint16_t item_type) {
  return int32_t(std::ranges::count_if(selected_regions(), [&](const SelStruct& item) {
    return item_type == 0 || item.itemtype == item_type;
  }));
}

const SelStruct* getOMselect_for_itemtype(uint16_t item_type) {
  return find_selected([&](const SelStruct& item) { return item.itemtype == item_type; });
}

const SelStruct* is_selectedbyID(uint16_t entity, uint32_t item_id, uint16_t item_type) {
  return find_selected([&](const SelStruct& item) {
    return item.entityID == entity && item.itemID == item_id && item.itemtype == item_type;
  });
}

int32_t getminpos_fromOMselect(uint16_t item_type) {
  int32_t least = -1;
  for (const SelStruct& item : selected_regions()) {
    const int32_t start = item.itemtype == item_type ? SeqLocStart(item.region) : -1;
    if (start >= 0 && (least < 0 || start < least)) least = start;
  }
  return least;
}

const SelEdStruct* getCDSselect(const EditedItems& features) {
  for (const SelStruct& item : selected_regions()) {
    if (item.itemtype != OBJ_SEQFEAT) continue;
    const SelEdStruct* found =
        get_feat_fromid(features, SEQFEAT_CDREGION, item.entityID, item.itemID, -1);
    if (found) return found;
  }
  return nullptr;
}

bool AfterAlsoSelect() {
  bool changed = false;
  while (const SelStruct* item = find_selected(neighbour_of)) {
    unite(*item, *neighbour_of(*item));
    changed = true;
  }
  return changed;
}

}  // namespace quorl
