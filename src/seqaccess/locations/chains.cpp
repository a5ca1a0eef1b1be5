// Locations made of several (seqloc.h).
#include <algorithm>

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
  if (is_minus(a->strand)) {
    if (b->to != a->from - 1 || a->if_from || b->if_to) return false;
    a->from = b->from;
    std::swap(a->if_from, b->if_from);
  } else {
    if (b->from != a->to + 1 || a->if_to || b->if_from) return false;
    a->to = b->to;
    std::swap(a->if_to, b->if_to);
  }
  return true;
}

}  // namespace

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

SeqLoc* SeqLocPackage(SeqLoc* chain) {
  SeqLoc** end = &chain;
  while (*end && (*end)->next) end = &(*end)->next;
  if (*end && (*end)->choice == SEQLOC_NULL) *end = SeqLocFree(*end);
  if (!chain || !chain->next) return chain;
  const bool intervals = std::ranges::all_of(
      each(chain), [](const SeqLoc& part) { return part.choice == SEQLOC_INT; });
  return ValNodeAddPointer(nullptr, intervals ? SEQLOC_PACKED_INT : SEQLOC_MIX, chain);
}

}  // namespace quorl
