/*
 * Resolves dotted paths by recursion over lists of type nodes, one component per step. Modules are
 * searched in chain order and the first hit ends the search. `way` works as a stack: a node is
 * pushed before its elements are searched and popped if they lack the rest, so a failed search
 * leaves it as it was.
 */
#include "runtime/asn/type_path.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_tree.h"
#include "runtime/record.h"

namespace quorl {
namespace {

bool matches(const AsnType* type, std::string_view component) {
  if (!type->name || type->name != component) return false;
  // An imported type is passed over, so that the search reaches the module that defines it. The
  // component must not be empty here, which AsnTypeFindType ensures.
  const bool is_type_reference = component[0] >= 'A' && component[0] <= 'Z';
  return !(is_type_reference && (type->flags & kAsnImported));
}

// Walks all modules, or those given, until one has the path.
AsnType* find_in_modules(AsnModule* modules, const char* path, std::vector<AsnType*>* way) {
  if (!path || !*path) return nullptr;
  if (!modules) modules = AsnAllModPtr();
  if (!modules) AsnIoErrorMsg(nullptr, kErrNoTrees);
  for (AsnModule* module = modules; module; module = module->next) {
    if (AsnType* found = AsnTypeFindType(module->first_type, path, way, false)) return found;
  }
  return nullptr;
}

}  // namespace

AsnType* AsnTypeFindType(AsnType* first, const char* path, std::vector<AsnType*>* way,
                         bool descending) {
  const char* dot = std::strchr(path, '.');
  const std::string_view component = dot ? std::string_view(path, dot - path) : path;
  if (component.empty()) return nullptr;
  const auto descend = [&](AsnType* into, const char* rest, bool matched) -> AsnType* {
    if (way) way->push_back(into);
    AsnType* elements = matched ? asn_elements(into) : asn_own_elements(into);
    AsnType* found = elements ? AsnTypeFindType(elements, rest, way, matched) : nullptr;
    if (!found && way) way->pop_back();
    return found;
  };

  // If the rest of the path fails below a match, later nodes of the same name still get their
  // turn.
  for (AsnType* type = first; type; type = type->next) {
    if (component != "E" && !matches(type, component)) continue;
    if (!dot) {
      if (way) way->push_back(type);
      return type;
    }
    if (AsnType* found = descend(type, dot + 1, true)) return found;
  }
  // Once the head has matched, the next component must stand directly in this list. Otherwise
  // `a.b` may start deeper: inside a type `T` it leaves `T`, `a`, `b` in `way`.
  if (descending) return nullptr;

  // The path may begin inside a structure that stands here. Defined types are not followed: they
  // have their turn in their module, and may contain themselves.
  for (AsnType* type = first; type; type = type->next) {
    if (AsnType* found = descend(type, path, false)) return found;
  }
  return nullptr;
}

AsnType* AsnTypeFind(AsnModule* modules, const char* path) {
  return find_in_modules(modules, path, nullptr);
}

AsnType** AsnTypePathFind(AsnModule* modules, const char* path, int16_t* count) {
  std::vector<AsnType*> way;
  *count = 0;
  if (!find_in_modules(modules, path, &way)) return nullptr;
  *count = static_cast<int16_t>(way.size());
  auto* nodes = new_array<AsnType*>(way.size());
  std::copy(way.begin(), way.end(), nodes);
  return nodes;
}

const char* AsnEnumStr(const char* path, int16_t value) {
  return AsnEnumTypeStr(AsnTypeFind(nullptr, path), value);
}

}  // namespace quorl
