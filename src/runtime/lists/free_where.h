// Weeding out any chain that is linked through `next`.
#pragma once

#include <utility>

namespace quorl {

// Unlinks and frees the elements for which is_unwanted(element) is true. The test may change them.
template <class T, class Test, class Free>
void free_where(T** chain, Test is_unwanted, Free free_element) {
  while (T* element = *chain) {
    if (is_unwanted(*element)) {
      *chain = std::exchange(element->next, nullptr);
      free_element(element);
    } else {
      chain = &element->next;
    }
  }
}

}  // namespace quorl
