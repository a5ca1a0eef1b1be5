/*
 * Asks about and changes the object manager's selection on behalf of the editor. The queries go
 * through selected_regions, which passes only the items that checkssp_for_editor accepts, so other
 * selected items are invisible to them. checkselecttarvixfeature_for_editor walks the whole
 * selection instead and gives such features a region where it can. edited_sequences collects the
 * numbers by which SelectType selects whole stretches, and AfterAlsoSelect joins regions that
 * meet. The selection itself is the only state they share.
 */
#include "align/editor/selection.h"

#include <algorithm>
#include <cstdio>
#include <ranges>

#include "align/alignment_access.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/files/files.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

auto selected_regions() {
  // The filter works while a loop runs, so the selection must not be changed inside one.
  return each<const SelStruct>(ObjMgrGetSelected()) | std::views::filter(checkssp_for_editor);
}

template <class Test>
const SelStruct* find_selected(Test test) {
  for (const SelStruct& item : selected_regions()) {
    // The test may give a pointer instead of a bool: AfterAlsoSelect passes neighbour_of, where
    // anything but null means yes.
    if (test(item)) return &item;
  }
  return nullptr;
}

auto of_type(uint16_t item_type) {
  // The type is captured by value, because the test is used after this function has returned.
  return [=](const SelStruct& item) { return item.itemtype == item_type; };
}

std::vector<const SelEdStruct*> selected_coding_regions(const EditedItems& features,
                                                        const EditedItems& own_features) {
  std::vector<const SelEdStruct*> found;
  for (const SelStruct& item : selected_regions()) {
    // The item type decides which of the two lists is searched; other types cannot be coding
    // regions here.
    if (item.itemtype != OBJ_SEQFEAT && item.itemtype != kOwnFeature) continue;
    const EditedItems& list = item.itemtype == OBJ_SEQFEAT ? features : own_features;
    const SelEdStruct* piece =
        get_feat_fromid(list, SEQFEAT_CDREGION, item.entityID, item.itemID, -1);
    if (piece) found.push_back(piece);
  }
  return found;
}

// Another region of the item, further on in the list, that overlaps or touches this one on the same
// sequence.
const SelStruct* neighbour_of(const SelStruct& item) {
  const int32_t start = SeqLocStart(item.region), stop = SeqLocStop(item.region);
  // Looking only further on finds each pair once, from its earlier member. The 1 added and taken
  // away lets regions that merely touch count: 10-20 and 21-30 are neighbours, 10-20 and 22-30 are
  // not.
  for (const SelStruct* other = item.next; other; other = other->next) {
    if (checkssp_for_editor(*other) && is_samessp(item, *other) &&
        SeqIdForSameBioseq(SeqLocId(item.region), SeqLocId(other->region)) &&
        SeqLocStart(other->region) <= stop + 1 && SeqLocStop(other->region) >= start - 1) {
      return other;
    }
  }
  return nullptr;
}

// From the beginning of the one that begins first to the end of the one that ends last.
SeqLoc* region_over(const SeqLoc* a, const SeqLoc* b) {
  // Strand and id come from the first region, even if the strands differ.
  return SeqLocIntNew(std::min(SeqLocStart(a), SeqLocStart(b)),
                      std::max(SeqLocStop(a), SeqLocStop(b)), SeqLocStrand(a), SeqLocId(a));
}

// Puts one region in the place of both.
void unite(const SelStruct& item, const SelStruct& other) {
  const uint16_t entity = item.entityID, type = item.itemtype;
  const uint32_t number = item.itemID;
  // All that is needed is copied before the first deselection, since both items belong to the
  // selection and may go away with it.
  const Owned<SeqLoc, SeqLocFree> first(SeqLocCopy(item.region)), second(SeqLocCopy(other.region));
  ObjMgrDeSelect(entity, number, type, REGION_LOCATION, first.get());
  ObjMgrDeSelect(entity, number, type, REGION_LOCATION, second.get());
  ObjMgrAlsoSelect(entity, number, type, REGION_LOCATION, region_over(first.get(), second.get()));
}

}  // namespace

int32_t GetNumberObjMgrSelect() { return int32_t(std::ranges::distance(selected_regions())); }

int32_t checkOMss_for_itemtype(uint16_t item_type) {
  return int32_t(std::ranges::count_if(selected_regions(), of_type(item_type)));
}

const SelStruct* getOMselect_for_itemtype(uint16_t item_type) {
  return find_selected(of_type(item_type));
}

const SelStruct* is_selectedbyID(uint16_t entity, uint32_t item_id, uint16_t item_type) {
  // An item selected in several regions gives the first of them in the selection's order.
  return find_selected([&](const SelStruct& item) {
    return is_sameId({item.entityID, item.itemID, item.itemtype}, {entity, item_id, item_type});
  });
}

int32_t getminpos_fromOMselect(uint16_t item_type) {
  int32_t least = -1;
  for (const SelStruct& item : selected_regions()) {
    // Items of another type get -1 and drop out below. Starts of 40, 12 and 25 give 12, and -1 is
    // left when nothing fits.
    const int32_t start = item.itemtype == item_type ? SeqLocStart(item.region) : -1;
    if (start >= 0 && (least < 0 || start < least)) least = start;
  }
  return least;
}

const SelEdStruct* getCDSselect(const EditedItems& features, const EditedItems& own_features) {
  const auto found = selected_coding_regions(features, own_features);
  return found.empty() ? nullptr : found.front();
}

int32_t checkCDSselect_forprotein(const EditedItems& features, const EditedItems& own_features,
                                  bool with_data) {
  return int32_t(std::ranges::count_if(
      selected_coding_regions(features, own_features),
      [=](const SelEdStruct* piece) { return bool(piece->data) == with_data; }));
}

SeqLoc* checkseqlocfeature_for_editor(uint16_t entity, uint32_t item_id,
                                      const EditedItems& features) {
  const auto item = std::ranges::find_if(features, [&](const EditedItem& one) {
    return !one.pieces.empty() && one.pieces[0].entity_id == entity &&
           one.pieces[0].item_id == item_id;
  });
  if (item == features.end()) return nullptr;
  const SeqLoc *first = item->pieces.front().region.get(), *last = item->pieces.back().region.get();
  // One interval covers everything between the pieces too: 10-50 and 100-150 give 10-150. Null
  // comes back if either end piece has no region.
  return first && last ? region_over(first, last) : nullptr;
}

void checkselecttarvixfeature_for_editor(const EditedItems& features) {
  for (SelStruct& item : each(ObjMgrGetSelected())) {
    // Only features that fail the check are filled in; those that pass keep the region they were
    // selected with.
    if (item.itemtype != OBJ_SEQFEAT || checkssp_for_editor(item)) continue;
    item.region = checkseqlocfeature_for_editor(item.entityID, item.itemID, features);
    // The type has to follow the region, so a feature that is not in the list is left without one.
    item.regiontype = item.region ? REGION_LOCATION : REGION_NONE;
  }
}

std::vector<EditedSequence> edited_sequences(const SeqAlign* align) {
  std::vector<EditedSequence> sequences;
  for (const SeqId& id : each(SeqIdPtrFromSeqAlign(align))) {
    const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(&id));
    // A sequence that cannot be locked is skipped, so places in the result need not be those of
    // the alignment's rows. The lock lasts for one round of the loop only.
    if (!sequence) continue;
    const uint16_t entity = ObjMgrGetEntityIDForPointer(sequence.get());
    // The id is stored by address and not copied, so the chain it comes from must outlive the
    // result.
    sequences.push_back({&id, entity, GetItemIDGivenPointer(entity, OBJ_BIOSEQ, sequence.get())});
  }
  return sequences;
}

void SelectType(const std::vector<EditedSequence>& sequences, uint16_t item_type, int32_t stop) {
  const auto is_selected = [=](const EditedSequence& sequence) {
    return find_selected([&](const SelStruct& item) {  // its own numbers, whichever they are
             return item.entityID == sequence.entity_id && item.itemID == sequence.item_id &&
                    item.itemtype == item_type;
           }) != nullptr;
  };
  // The first one takes the place of all that was selected before, unless that was one of them.
  bool replaces = std::ranges::none_of(sequences, is_selected);
  for (const EditedSequence& sequence : sequences) {
    // A sequence that is already selected keeps its present region, even if that does not end at
    // `stop`.
    if (is_selected(sequence)) continue;
    const auto select = replaces ? ObjMgrSelect : ObjMgrAlsoSelect;
    select(sequence.entity_id, sequence.item_id, item_type, REGION_LOCATION,
           SeqLocIntNew(0, stop, STRAND_PLUS, sequence.id));
    // From now on the others are added; otherwise each would displace the one before.
    replaces = false;
  }
}

bool AfterAlsoSelect() {
  bool changed = false;
  // The search starts over after each union, because the chain has changed and the larger region
  // may reach a further one: 1-10, 21-30 and 11-20 first give 1-20, then 1-30. Each round puts one
  // region in the place of two, so the loop ends.
  while (const SelStruct* item = find_selected(neighbour_of)) {
    unite(*item, *neighbour_of(*item));
    changed = true;
  }
  return changed;
}

void ObjMgrSelectPrint() {
  std::FILE* file = Qel_FileOpen("LogFile", "a");
  if (!file) return;
  std::fputs("ObjMgrSelectPrint\n", file);
  // This goes over the whole selection without the filter, so that items the queries pass over are
  // logged as well.
  for (const SelStruct& item : each(ObjMgrGetSelected())) {
    const int entity = item.entityID, number = int(item.itemID), type = item.itemtype;
    if (checkssp_for_editor(item)) {
      std::fprintf(file, "selstruc  %d %d %d  %s %d %d \n", entity, number, type,
                   seqid_text(SeqLocId(item.region), SEQID_TEXT_FASTA_LONG).c_str(),
                   SeqLocStart(item.region), SeqLocStop(item.region));
    } else {
      std::fprintf(file, "selstruc %d %d %d %s\n", entity, number, type,
                   item.regiontype == REGION_LOCATION ? "region=NULL" : "regiontype=0");
    }
  }
  std::fputc('\n', file);
  std::fclose(file);
}

}  // namespace quorl
