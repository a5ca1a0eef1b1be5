// Locations put together and renamed (seqloc.h).
#include <algorithm>

#include "objects/content_visitors.h"
#include "objects/ids/seqid.h"
#include "runtime/lists/value_node.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Makes an interval longer by the one that follows it on its strand, if there is no uncertainty
// between them.
bool continue_with(SeqLoc* last, SeqLoc* next) {
  if (last->choice != SEQLOC_INT || next->choice != SEQLOC_INT) return false;
  auto *a = record_of<SeqInt>(last), *b = record_of<SeqInt>(next);
  if (a->strand != b->strand || !SeqIdMatch(a->id, b->id)) return false;
  // On the minus strand the following interval lies lower: after 20-29 comes 10-19, whose end 19
  // is 20 - 1, and a becomes 10-29. A limit on either side of the joint prevents the merge.
  if (is_minus(a->strand)) {
    if (b->to != a->from - 1 || a->if_from || b->if_to) return false;
    a->from = b->from;
    // The joint's limit is null here, so the swap hands b's outer limit to a and leaves b nothing
    // of it to free.
    std::swap(a->if_from, b->if_from);
  } else {
    if (b->from != a->to + 1 || a->if_to || b->if_from) return false;
    a->to = b->to;
    std::swap(a->if_to, b->if_to);
  }
  return true;
}

}  // namespace

// After a merge the given location is freed and the older element, now longer, is returned;
// callers must go on with the result.
SeqLoc* SeqLocAdd(SeqLoc** chain, SeqLoc* location, bool merge) {
  if (!location) return nullptr;
  SeqLoc* last = *chain;
  while (last && last->next) last = last->next;
  if (last && merge && continue_with(last, location)) {
    SeqLocFree(location);
    return last;
  }
  (last ? last->next : *chain) = location;
  return location;
}

// The order of from and to gives the strand: from 30 to 11 becomes the interval 11-30 on the minus
// strand.
SeqLoc* AddIntervalToLocation(SeqLoc* location, const SeqId* id, int32_t from, int32_t to,
                              bool partial5, bool partial3) {
  const bool minus = to < from;
  SeqLoc* added =
      SeqLocIntNew(std::min(from, to), std::max(from, to), minus ? STRAND_MINUS : STRAND_PLUS, id);
  if (!added) return location;
  auto* interval = record_of<SeqInt>(added);
  // The 5' end of a minus interval is its high position, so there partial5 marks the upper limit
  // and partial3 the lower one.
  if (minus ? partial3 : partial5) interval->if_from = new_limit(LIM_LT);
  if (minus ? partial5 : partial3) interval->if_to = new_limit(LIM_GT);
  if (!location) return added;
  // A location without a chain that can be extended becomes the first part of a new mix, so
  // callers must keep the returned pointer.
  if (location->choice != SEQLOC_MIX && location->choice != SEQLOC_PACKED_INT) {
    location = ValNodeAddPointer(nullptr, SEQLOC_MIX, location);
  }
  location->choice = SEQLOC_MIX;
  SeqLoc* chain = parts_chain(location);
  SeqLocAdd(&chain, added, false);
  // Written back because SeqLocAdd changes the local head when the chain was empty.
  location->data.pointer_value = chain;
  return location;
}

SeqLoc* SeqLocPackage(SeqLoc* chain) {
  // Points at the link and not at the element, so that a closing null location can be removed even
  // if it is the only one.
  SeqLoc** end = &chain;
  while (*end && (*end)->next) end = &(*end)->next;
  if (*end && (*end)->choice == SEQLOC_NULL) *end = SeqLocFree(*end);
  if (!chain || !chain->next) return chain;
  const bool intervals = std::ranges::all_of(
      each(chain), [](const SeqLoc& part) { return part.choice == SEQLOC_INT; });
  return ValNodeAddPointer(nullptr, intervals ? SEQLOC_PACKED_INT : SEQLOC_MIX, chain);
}

SeqLoc* literal_location(int32_t length, int32_t number, const char* database) {
  ObjectId tag{};
  tag.id = number;
  Dbtag general{};
  general.db = const_cast<char*>(database);
  general.tag = &tag;
  SeqId id{};
  id.choice = SEQID_GENERAL;
  id.data.pointer_value = &general;
  // Positions are 0-based with an inclusive end: length 10 gives 0-9, and a length of 0 or less
  // gives an end of -1.
  return SeqLocIntNew(0, std::max(length, 0) - 1, STRAND_UNKNOWN, &id);
}

SeqLoc* GapToSeqLocEx(int32_t length, bool unknown) {
  if (length < 0) return nullptr;
  if (length == 0) return ValNodeAddPointer(nullptr, SEQLOC_NULL, nullptr);
  return literal_location(length, 0, unknown ? "UnkSeqLit" : "SeqLit");
}

SeqLoc* SeqLocReplaceID(SeqLoc* location, const SeqId* id, const SeqId* old_ids) {
  if (!id) return location;
  struct Names {
    const SeqId *old, *now;
  } names{old_ids, id};
  VisitSeqIdsInSeqLoc(location, &names, [](SeqId* own, void* data) {
    const auto& names = *static_cast<const Names*>(data);
    // Without old identifiers each visited one is replaced.
    if (names.old && !SeqIdIn(own, names.old)) return;
    const Owned<SeqId, SeqIdFree> copy(SeqIdDup(names.now));
    // Swapping the contents keeps the record at its address, where the location refers to it; the
    // former contents are freed with the copy.
    std::swap(own->choice, copy->choice);
    std::swap(own->data, copy->data);
  });
  return location;
}

}  // namespace quorl
