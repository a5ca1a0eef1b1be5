#include "objects/codec/unit.h"

#include <cstring>

#include "runtime/asn/module_text.h"
#include "runtime/asn/type_tree.h"
#include "runtime/record.h"

namespace quorl {

bool Unit::load() {
  if (loaded) return true;
  loaded = true;
  for (auto loader : needs) {
    if (!loader()) return loaded = false;
  }
  if (!modules) modules = AsnModulesFromText(tree_name, texts);
  if (!modules || !AsnTreeLoad(tree_name, nullptr, nullptr, &modules)) return loaded = false;
  if (register_types) register_types();
  return true;
}

AsnType* Unit::type(const char* name) const {
  for (AsnModule& module : each(modules)) {
    for (AsnType& type : each(module.first_type)) {
      if (!(type.flags & kAsnImported) && !std::strcmp(type.name, name)) return &type;
    }
  }
  return nullptr;
}

ValNode* new_choice_node() { return new_record<ValNode>(); }
int16_t choice_of(const ValNode* node) { return node->choice; }

}  // namespace quorl
