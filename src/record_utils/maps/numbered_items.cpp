/*
 * Finds and removes list items by number. Lookup and deletion go through the same two helpers, so
 * a number means the same item in both. After a deletion the later items move down by one, and
 * numbers taken before it no longer hold. The sequence must not be null.
 */
#include "record_utils/maps/numbered_items.h"

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "seqaccess/features/index.h"

namespace quorl {

namespace {

SeqAnnot* first_annotation(const Bioseq* sequence, uint8_t type) {
  for (SeqAnnot& annotation : each(sequence->annot)) {
    // Annotations without data are passed over. Once the last item of one is deleted, place 0
    // therefore means the first item of the next annotation of that type.
    if (annotation.type == type && annotation.data) return &annotation;
  }
  return nullptr;
}

template <class T>
T* item_at(const SeqAnnot* annotation, int32_t place) {
  // A negative place gives null, which delete_item relies on to recognize the head of the list. A
  // place behind the end gives null as well.
  if (!annotation || place < 0) return nullptr;
  auto* item = static_cast<T*>(annotation->data);
  while (item && place-- > 0) item = item->next;
  return item;
}

template <class T, auto Free>
bool delete_item(Bioseq* sequence, uint8_t type, int32_t place) {
  SeqAnnot* annotation = first_annotation(sequence, type);
  T* item = item_at<T>(annotation, place);
  if (!item) return false;
  SeqMgrClearFeatureIndexes(0, sequence);  // which would still know it
  if (T* before = item_at<T>(annotation, place - 1)) {
    before->next = item->next;
  } else {
    annotation->data = item->next;
  }
  // Cut off from the list first, so that freeing the item can't reach those that stay.
  item->next = nullptr;
  Free(item);
  return true;
}

}  // namespace

SeqFeat* get_bsp_feat(const Bioseq* sequence, int32_t place) {
  return item_at<SeqFeat>(first_annotation(sequence, ANNOT_FTABLE), place);
}

SeqAlign* get_bsp_align(const Bioseq* sequence, int32_t place) {
  return item_at<SeqAlign>(first_annotation(sequence, ANNOT_ALIGN), place);
}

bool DelNthFeat(Bioseq* sequence, int32_t place) {
  return delete_item<SeqFeat, SeqFeatFree>(sequence, ANNOT_FTABLE, place);
}

bool DeleteNthAlign(Bioseq* sequence, int32_t place) {
  return delete_item<SeqAlign, SeqAlignFree>(sequence, ANNOT_ALIGN, place);
}

}  // namespace quorl
