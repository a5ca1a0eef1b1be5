/*
 * Keeps the lists in which notes and qualifiers wait for printing. Additions of qualifiers pass
 * through CheckForQual, so one that is repeated with the same value is stored once, and the list
 * stays in order of arrival. VQQualCopy turns such a list back into a chain of records.
 */
#include "flatfile/legacy/features/records.h"

#include <algorithm>

#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/feature_keys.h"

namespace quorl {

void NoteToCharPtrStack(NoteStruct& notes, std::string_view text, std::string_view prefix) {
  notes.push_back({std::string(prefix), std::string(text)});
}

// The search may change the list: a bare "plasmid" takes the value "pX1" when asked for with it.
// The reverse finds nothing, since an entry with a value doesn't match a request without one.
bool CheckForQual(Qualifiers& list, std::string_view name, std::optional<std::string_view> value) {
  for (PrintedQualifier& present : list) {
    if (present.name != name) continue;
    if (!present.value && value) present.value = *value;
    if (!present.value || present.value == value) return true;
  }
  return false;
}

void AddVQQual(Qualifiers& list, std::string_view name, std::optional<std::string_view> value) {
  if (name == "translation" && value.value_or("").empty()) return;
  if (CheckForQual(list, name, value)) return;
  PrintedQualifier& added = list.emplace_back();
  added.name = name;
  if (value) added.value = *value;
}

void AddVQQual(Qualifiers& list, const VQQual& own) {
  AddVQQual(list, own.qual ? own.qual : "",
            own.val ? std::optional<std::string_view>(own.val) : std::nullopt);
}

void AddVQQualEx(const std::string& key, Qualifiers& list, const char* name,
                 std::string_view value) {
  std::string text = key;
  char* checked = text.data();
  const int16_t number = VQFeatKeyNameValid(&checked, false);
  // The check may point to another string in place of the key; that one has to be freed here,
  // while text frees itself.
  const Owned<char> replaced(checked == text.data() ? nullptr : checked);
  if (VQQualValidToAdd(number, name)) AddVQQual(list, name, value);
}

VQQual* VQQualCopy(const Qualifiers& qualifiers) {
  VQQual* head = nullptr;
  VQQual** end = &head;
  for (const PrintedQualifier& qualifier : qualifiers) {
    *end = VQQualNew();
    (*end)->qual = Qel_StringSave(qualifier.name.c_str());
    if (qualifier.value) (*end)->val = Qel_StringSave(qualifier.value->c_str());
    end = &(*end)->next;
  }
  return head;
}

bool VQQualPresent(std::string_view name, const Qualifiers& list) {
  return std::ranges::any_of(list, [&](const PrintedQualifier& one) { return one.name == name; });
}

}  // namespace quorl
