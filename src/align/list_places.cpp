#include "align/list_places.h"

#include <utility>

namespace quorl {

namespace {

// The link to the node at a place, which is null behind the last one; null further on.
ValNode** link_at(ValNode** list, int32_t place) {
  if (!list || place < 0) return nullptr;
  for (; place > 0; --place) {
    if (!*list) return nullptr;
    list = &(*list)->next;
  }
  return list;
}

}  // namespace

bool SAM_ValNodePut(ValNode** list, ValNode* node, int32_t place) {
  ValNode** link = node ? link_at(list, place) : nullptr;
  if (!link) return false;
  node->next = std::exchange(*link, node);
  return true;
}

ValNode* SAM_ValNodeExtract(ValNode** list, int32_t place) {
  ValNode** link = link_at(list, place);
  if (!link || !*link) return nullptr;
  ValNode* node = *link;
  *link = std::exchange(node->next, nullptr);
  return node;
}

ValNode* SAM_ValNodeByPosition(ValNode* list, int32_t place) {
  ValNode** link = link_at(&list, place);
  return link ? *link : nullptr;
}

}  // namespace quorl
