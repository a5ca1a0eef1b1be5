/*
 * Fills the lists of notes and qualifiers of a printed feature, keeping exact repeats out of the
 * qualifiers.
 */
#include "flatfile/legacy/feature_records.h"

#include <algorithm>

namespace quorl {

void add_note(NoteStruct& notes, std::string_view text, std::string_view prefix) {
  notes.push_back({std::string(prefix), std::string(text)});
}

// A qualifier without a value takes the next value of its name: `gene`, then `gene` with "a",
// leaves one; "b" then adds a second. An empty translation is never added.
void AddVQQual(Qualifiers& list, std::string_view name, std::optional<std::string_view> value) {
  if (name == "translation" && value.value_or("").empty()) return;
  for (PrintedQualifier& present : list) {
    if (present.name != name) continue;
    if (!present.value) {
      if (value) present.value = *value;
      return;
    }
    if (present.value == value) return;
  }
  PrintedQualifier& added = list.emplace_back();
  added.name = name;
  if (value) added.value = *value;
}

void AddVQQual(Qualifiers& list, const VQQual& own) {
  AddVQQual(list, own.qual ? own.qual : "",
            own.val ? std::optional<std::string_view>(own.val) : std::nullopt);
}

bool VQQualPresent(std::string_view name, const Qualifiers& list) {
  return std::ranges::any_of(list, [&](const PrintedQualifier& one) { return one.name == name; });
}

}  // namespace quorl
