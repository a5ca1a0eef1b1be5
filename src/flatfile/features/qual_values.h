// The slots of a feature's qualifiers, filled.
#pragma once

#include <array>
#include <deque>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "flatfile/features/slots.h"
#include "objects/forward.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"

namespace quorl {

struct CodeBreak;
struct GeneNomenclature;
struct TrnaExt;
struct VQQual;

using TextList = std::vector<std::string>;

// A text of the record or of this feature, a number or flag, the first of a run of qualifiers, a
// list or location of the record ...
using QualValue = std::variant<std::monostate, const char*, int32_t, const VQQual*, const ValNode*,
                               const TextList*, const CodeBreak*, const TrnaExt*, const UserField*,
                               const UserObject*, const GeneNomenclature*>;

class QualValueArray {
 public:
  QualValueArray() = default;
  QualValueArray(const QualValueArray&) = delete;
  QualValueArray& operator=(const QualValueArray&) = delete;

  QualValue& operator[](Slot slot) { return cells_[static_cast<size_t>(slot)]; }
  const QualValue& operator[](Slot slot) const { return cells_[static_cast<size_t>(slot)]; }
  bool has(Slot slot) const { return (*this)[slot].index() != 0; }
  void clear(Slot slot) { (*this)[slot] = std::monostate(); }

  // The value if it is of that type, else null or 0.
  template <class T>
  T get(Slot slot) const {
    const T* value = std::get_if<T>(&(*this)[slot]);
    return value ? *value : T();
  }
  std::string_view text(Slot slot) const {
    const char* value = get<const char*>(slot);
    return value ? value : std::string_view();
  }
  void set_text(Slot slot, const char* text);   // one that has text
  void keep_text(Slot slot, std::string text);  // made here; nothing for an empty one
  void keep_list(Slot slot, TextList texts);
  TextList texts(Slot slot) const;  // of a list, those that have text

  Owned<Bioseq, BioseqUnlock> fetched;     // for the life of the values
  Bioseq* product = nullptr;               // that the identifiers and the translation come from
  int32_t product_number = 0;              // its kx number
  const ValNode* gene_synonyms = nullptr;  // all of them, also one that serves as the name

 private:
  std::array<QualValue, static_cast<size_t>(Slot::count)> cells_;
  std::deque<std::string> kept_;
  std::deque<TextList> lists_;
};

}  // namespace quorl
