#include "objects/codec/unit.h"

#include <cstring>

#include "runtime/asn/module_text.h"
#include "runtime/asn/type_tree.h"
#include "runtime/record.h"

namespace quorl {

namespace {

// The loading of a unit and of those that it needs. A unit registers its types, so it is the object
// manager's lock that keeps other threads waiting: with one of their own they could wait for each
// other.
class Loading {
 public:
  Loading() {
    ObjMgrWriteLock();
    ++depth_;
  }
  ~Loading() {
    --depth_;
    ObjMgrUnlock();
  }
  Loading(const Loading&) = delete;
  Loading& operator=(const Loading&) = delete;

  static bool is_outermost() { return depth_ == 1; }

 private:
  inline static int depth_ = 0;
};

}  // namespace

bool Unit::load_once() {
  const Loading loading;
  if (loaded) {
    if (loading.is_outermost()) ready.store(true, std::memory_order_release);
    return true;
  }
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
