/*
 * Makes a chain of selection items from the locations a search found, then selects one of them at
 * a time in the object manager. The chain is built once; the two stepping functions take its head
 * and the item they gave last, move along it and wrap around at the ends. They keep no place of
 * their own, so the caller must hand the returned item back as the current one.
 */
#include "align/editor/pattern_marks.h"

#include <algorithm>

#include "objects/registry_hooks.h"
#include "runtime/errors/messages.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

const SelStruct* last_of(const SelStruct* match) {
  while (match && match->next) match = match->next;
  return match;
}

const SelStruct* select(const SelStruct* match) {
  // An item that fails the test is not selected but still given back, so that the next step can go
  // on from it.
  if (match && checkssp_for_editor(*match)) {
    ObjMgrSelect(match->entityID, match->itemID, OBJ_BIOSEQ, REGION_LOCATION,
                 SeqLocCopy(match->region));
  }
  return match;
}

// One that begins before the position gives way to the next that begins behind it.
const SelStruct* skip_to(const SelStruct* match, int32_t position) {
  if (position < 1 || !match || SeqLocStart(match->region) >= position) return match;
  for (const SelStruct& later : each(match)) {
    if (SeqLocStart(later.region) > position) return &later;
  }
  return match;
}

}  // namespace

SelStruct* SetupMatchPatList(const ValNode* matches, const std::vector<EditedSequence>& sequences) {
  SelStruct *chain = nullptr, *last = nullptr;
  for (const ValNode& node : each(matches)) {
    const auto* match = record_of<SeqLoc>(&node);
    const auto sequence = std::ranges::find_if(sequences, [&](const EditedSequence& one) {
      return SeqIdForSameBioseq(one.id, SeqLocId(match));
    });
    // A match on none of the sequences is left out, so the chain can be shorter than the list, or
    // null.
    if (sequence == sequences.end()) continue;
    SelStruct* item = SelStructNew(
        sequence->entity_id, sequence->item_id, OBJ_BIOSEQ,
        SeqLocIntNew(SeqLocStart(match), SeqLocStop(match), STRAND_PLUS, SeqLocId(match)));
    if (chain) {
      SelStructAdd(last, item);
    } else {
      chain = item;
    }
    last = item;
  }
  return chain;
}

const SelStruct* ShowNextPattern(const SelStruct* matches, const SelStruct* current,
                                 int32_t position) {
  const SelStruct* next = current && current->next ? current->next : matches;
  // With null for current there is no beep; a chain of one beeps on each later step, since it
  // wraps to itself.
  if (current && next == current) Qel_Beep();
  return select(skip_to(next, position));
}

const SelStruct* ShowPrecPattern(const SelStruct* matches, const SelStruct* current) {
  const SelStruct* before = current && current->prev ? current->prev : last_of(matches);
  if (current && before == current) Qel_Beep();
  return select(before);
}

}  // namespace quorl
