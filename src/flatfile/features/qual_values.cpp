/*
 * Stores texts and lists in the slots: set_text keeps only the pointer, while the keep methods own
 * what they are given.
 */
#include "flatfile/features/qual_values.h"

#include <utility>

#include "flatfile/text/flat_text.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

void QualValueArray::set_text(Slot slot, const char* text) {
  if (Qel_StringDoesHaveText(text)) (*this)[slot] = text;
}

void QualValueArray::keep_text(Slot slot, std::string text) {
  // The slot points into the kept string. A deque does not move its elements when it grows at the
  // end, so earlier pointers stay valid.
  if (has_text(text)) (*this)[slot] = kept_.emplace_back(std::move(text)).c_str();
}

void QualValueArray::keep_list(Slot slot, TextList texts) {
  if (!texts.empty()) {
    (*this)[slot] = static_cast<const TextList*>(&lists_.emplace_back(std::move(texts)));
  }
}

TextList QualValueArray::texts(Slot slot) const {
  if (const TextList* kept = get<const TextList*>(slot)) return *kept;
  TextList found;
  for (const ValNode& node : each(get<const ValNode*>(slot))) {
    const std::string_view text = view(record_of<char>(&node));
    if (has_text(text)) found.emplace_back(text);
  }
  return found;
}

}  // namespace quorl
