/*
 * Keeps the pieces of features and sequences that the editor shows, and converts them from and to
 * selections and locations. A piece is tied to its item by entity, item id and, in some of the
 * comparisons, type; the searches through the items look at the first piece only, so all pieces of
 * an item have to carry the same ids. Regions are built anew as plain intervals when pieces are
 * copied or converted, so that no two pieces own the same one.
 */
#include "align/editor/edited_items.h"

#include <algorithm>

#include "align/editor/coordinates.h"
#include "align/editor/regions.h"
#include "align/editor/selection_records.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/lists/value_node.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// Gives null when there is no region or when one of its ends has no position. On a minus row the
// first column has the higher position, so the ends are sorted before the interval is made.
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

bool is_item(const SelEdStruct& piece, uint16_t entity, uint32_t item_id) {
  return piece.entity_id == entity && piece.item_id == item_id;
}

// Keeps only the outer ends of the region: parts with space between them become one interval.
SeqLoc* interval_over(const SeqLoc* region, const SeqId* id) {
  return SeqLocIntNew(SeqLocStart(region), SeqLocStop(region), SeqLocStrand(region), id);
}

}  // namespace

bool is_sameses(const SelEdStruct& a, const SelEdStruct& b) {
  return a.item_type == b.item_type && is_item(a, b.entity_id, b.item_id);
}

bool is_samess_ses(const SelStruct& selected, const SelEdStruct& piece) {
  return selected.itemtype == piece.item_type && is_item(piece, selected.entityID, selected.itemID);
}

void SelEdStructCpy(const SelEdStruct& piece, SelEdStruct* copy) {
  const SeqLoc* region = piece.region.get();
  copy->entity_id = piece.entity_id;
  copy->item_type = piece.item_type;
  copy->item_id = piece.item_id;
  // The new interval is built before reset() lets go of the old region. `label` and `visible` of
  // the copy stay as they were.
  copy->region.reset(region ? interval_over(region, SeqLocId(region)) : nullptr);
  copy->data.reset();
}

SelEdStruct SelEdStructDup(const SelEdStruct& piece) {
  SelEdStruct copy;
  SelEdStructCpy(piece, &copy);
  return copy;
}

SelEdStruct ss_to_ses(const SelStruct& selected) {
  SelEdStruct piece;
  piece.entity_id = selected.entityID;
  piece.item_type = selected.itemtype;
  piece.item_id = selected.itemID;
  if (!checkssp_for_editor(selected)) return piece;
  const SeqId* id = SeqLocId(selected.region);
  // `number` points into the sequence, so the lock has to last until the region has been made from
  // it.
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  const SeqId* number = sequence ? SeqIdFindBest(sequence->id, SEQID_KX) : nullptr;
  // The id that was found is used only if it really is a kx number; otherwise the region keeps its
  // own id.
  if (number && number->choice == SEQID_KX) id = number;
  piece.region.reset(interval_over(selected.region, id));
  return piece;
}

SelStruct* ses_to_ss(const SelEdStruct& piece) {
  const SeqLoc* region = piece.region.get();
  return SelStructNew(piece.entity_id, piece.item_id, piece.item_type,
                      region ? interval_over(region, SeqLocId(region)) : nullptr);
}

SeqLoc* sesp_to_slp(const std::vector<SelEdStruct>& pieces, const SeqAlign* aligns,
                    const SeqLoc* locations, bool fuzzy) {
  ListBuilder<SeqLocSetFree> chain;
  std::vector<const SelEdStruct*> order;
  for (const SelEdStruct& piece : pieces) order.push_back(&piece);
  // Pieces are stored by their columns. On the minus strand the location has to begin with the
  // last of them, and the strand of the first piece decides for all.
  if (!order.empty() && order[0]->region && SeqLocStrand(order[0]->region.get()) == STRAND_MINUS) {
    std::ranges::reverse(order);
  }
  for (const SelEdStruct* piece : order) {
    SeqLoc* location = on_sequence(*piece, aligns, locations);
    if (!location) return nullptr;
    if (fuzzy && chain.empty()) SetSeqLocPartial(location, true, true);
    chain.append(location);
  }
  // A single interval is returned bare; only two or more are wrapped in a mix.
  if (chain.empty() || !chain.head()->next) return chain.release();
  return ValNodeAddPointer(nullptr, SEQLOC_MIX, chain.release());
}

const SelEdStruct* get_feat_fromid(const EditedItems& items, uint8_t kind, uint16_t entity,
                                   uint32_t item_id, int32_t position) {
  for (const auto& [item_kind, pieces] : items) {
    if ((kind != 255 && item_kind != kind) || pieces.empty() ||
        !is_item(pieces.front(), entity, item_id)) {
      continue;
    }
    const auto found = std::ranges::find_if(pieces, [&](const SelEdStruct& piece) {
      return position < 0 || (piece.region && SeqLocStart(piece.region.get()) <= position &&
                              SeqLocStop(piece.region.get()) >= position);
    });
    // When no piece of this item holds the position, the search goes on with the next item. The
    // pointer leads into `items` and is valid only until these vectors change.
    if (found != pieces.end()) return &*found;
  }
  return nullptr;
}

bool del_ssp_fromid(EditedItems* items, uint8_t kind, const SelEdStruct& piece) {
  const auto covers = [&](const SelEdStruct& other) {
    return piece.region && other.region && include_ssp(other.region.get(), piece.region.get());
  };
  // One piece that covers the region is enough, and the item then goes with all its pieces. A
  // piece without a region removes nothing.
  const auto found = std::ranges::find_if(*items, [&](const EditedItem& item) {
    return (kind == 255 || item.kind == kind) && !item.pieces.empty() &&
           is_sameses(item.pieces.front(), piece) && std::ranges::any_of(item.pieces, covers);
  });
  if (found == items->end()) return false;
  items->erase(found);
  return true;
}

void SeqfeatlistFree_fromID(EditedItems* items, uint16_t entity) {
  // Items without pieces have no entity to compare and stay.
  std::erase_if(*items, [=](const EditedItem& item) {
    return !item.pieces.empty() && item.pieces.front().entity_id == entity;
  });
}

void set_seqvisible(std::vector<SelEdStruct>* pieces, uint16_t entity, uint32_t item_id,
                    bool visible) {
  for (SelEdStruct& piece : *pieces) {
    if (is_item(piece, entity, item_id)) piece.visible = visible;
  }
}

bool is_seqvisible(const std::vector<SelEdStruct>& pieces, uint16_t entity, uint32_t item_id) {
  // The first piece answers for the whole item, as set_seqvisible sets them all alike. An item
  // that isn't there counts as hidden.
  const auto piece = std::ranges::find_if(
      pieces, [&](const SelEdStruct& one) { return is_item(one, entity, item_id); });
  return piece != pieces.end() && piece->visible;
}

}  // namespace quorl
