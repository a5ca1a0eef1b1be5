/*
 * Keeps the registered type trees of the process and answers questions about single types.
 * AsnTreeLoad looks a tree up by name, takes the caller's modules or reads a dump, and passes new
 * ones to AsnStoreTree. That copies the module records, has the Linker connect imports and then
 * appends the copies to the chain that AsnAllModPtr hands out. The type nodes themselves are not
 * copied, so they must outlive the registry. Neither the list of trees nor the Linker has a lock,
 * so two registrations must not overlap.
 */
#include "runtime/asn/type_tree.h"

#include <atomic>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "runtime/asn/stream_errors.h"
#include "runtime/asn/tree_dump.h"
#include "runtime/asn/xml_names.h"
#include "runtime/byte_store.h"
#include "runtime/errors/progress_monitor.h"
#include "runtime/memory.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// Resolves imports among the modules that it has been given. Units import from each other in
// circles, so an import may stay open until a later unit comes.
class Linker {
 public:
  // Imports are resolved only after the whole chain has been entered, because a module may import
  // from one behind it. Those left open by earlier calls are tried again.
  void add(AsnModule* modules) {
    for (AsnModule* module = modules; module; module = module->next) {
      // The first module or exported type of a name wins. The keys are views, so the names must
      // live as long as the Linker.
      modules_.try_emplace(module->module_name, module);
      for (AsnType* type = module->first_type; type; type = type->next) {
        if (type->flags & kAsnImported) {
          if (!type->refers_to) open_.push_back(type);
        } else if (type->flags & kAsnExported) {
          exported_.try_emplace(type->name, type);
        }
        AddXMLname(type, nullptr);
      }
    }
    std::erase_if(open_, [this](AsnType* type) { return resolve(type); });
  }

 private:
  bool resolve(AsnType* type) {
    // The lookup goes by type name alone; the module named in the import matters only for the
    // message below.
    if (auto found = exported_.find(type->name); found != exported_.end()) {
      type->refers_to = found->second;
      return true;
    }
    // An open import comes by here on each later add, and `reported_` keeps its message from being
    // repeated.
    if (withheld(type) && reported_.insert(type).second) {
      AsnIoErrorMsg(nullptr, kErrShouldBeExported, {type->name, type->imported_from});
    }
    return false;
  }

  // Does the source module have the type without exporting it?
  bool withheld(const AsnType* import) const {
    if (!import->imported_from) return false;
    auto source = modules_.find(import->imported_from);
    if (source == modules_.end()) return false;
    const AsnType* type = source->second->first_type;
    // A type of that name which the source module itself imports is no definition and does not
    // count.
    while (type && (type->flags & kAsnImported || std::string_view(type->name) != import->name)) {
      type = type->next;
    }
    return type;
  }

  std::unordered_map<std::string_view, AsnModule*> modules_;
  std::unordered_map<std::string_view, AsnType*> exported_;
  std::vector<AsnType*> open_;
  std::unordered_set<const AsnType*> reported_;
};

// The array stays at its address when `trees` grows, so pointers to modules remain valid although
// Tree objects move.
struct Tree {
  std::string_view name;
  std::unique_ptr<AsnModule[]> modules;  // copies, because the last is linked to the next tree
  size_t count;
};

struct Registry {
  std::vector<Tree> trees;
  // Where all walks over the modules begin. Other threads may be on their way while a unit that is
  // first needed late joins the chain, so they never look at `trees`.
  std::atomic<AsnModule*> first = nullptr;
  Linker linker;

  Tree* find(std::string_view name) {
    for (Tree& tree : trees) {
      if (tree.name == name) return &tree;
    }
    return nullptr;
  }
};

// Never destroyed: threads may still read when the program ends.
Registry& registry() {
  static Registry& all = *new Registry;
  return all;
}

}  // namespace

bool AsnTreeLoad(const char* name, AsnValueNode** value_nodes, AsnType** type_nodes,
                 AsnModule** modules) {
  if (Tree* tree = registry().find(name)) {
    if (!*modules) {
      *modules = tree->modules.get();
      if (type_nodes) *type_nodes = (*modules)->first_type;
    }
    return true;
  }
  if (!Qel_ProgMon("Load ASN.1 Trees")) return false;
  // The caller's pointer keeps pointing to its own modules, not to the registry's copies.
  if (*modules) return AsnStoreTree(name, *modules);

  const AsnTreeDump dump = asn_read_tree_dump(name);
  if (!dump.modules || !AsnStoreTree(name, dump.modules)) return false;
  // Frees only the module records; the copies still point to the types and values of the dump.
  Qel_MemFree(dump.modules);  // the registry has its own
  *modules = registry().find(name)->modules.get();
  if (type_nodes) *type_nodes = dump.type_nodes;
  if (value_nodes) *value_nodes = dump.value_nodes;
  return true;
}

bool AsnStoreTree(const char* name, AsnModule* modules) {
  Registry& all = registry();
  if (all.find(name)) return false;
  size_t count = 0;
  for (const AsnModule* module = modules; module; module = module->next) ++count;
  if (!count) return false;

  auto copies = std::make_unique<AsnModule[]>(count);
  size_t i = 0;
  for (const AsnModule* module = modules; module; module = module->next) {
    copies[i] = *module;
    // The links must lead through the copies, or a walk would leave the array after its first
    // module.
    copies[i].next = module->next ? &copies[i + 1] : nullptr;
    ++i;
  }
  // Linking comes before publishing, so that a thread which finds the new modules also finds their
  // imports connected and XML names set.
  all.linker.add(copies.get());
  if (all.trees.empty()) {
    all.first.store(copies.get(), std::memory_order_release);
  } else {
    const Tree& last = all.trees.back();
    // The chain runs on from tree to tree: a walk from one tree's first module also reaches the
    // trees registered after it.
    std::atomic_ref(last.modules[last.count - 1].next)
        .store(copies.get(), std::memory_order_release);
  }
  all.trees.push_back({Qel_StringSave(name), std::move(copies), count});
  return true;
}

// A temporary Linker sees just this chain, so imports from registered trees stay open.
void AsnModuleLink(AsnModule* modules) { Linker().add(modules); }

AsnModule* AsnAllModPtr() { return registry().first.load(std::memory_order_acquire); }

bool asn_is_primitive(int16_t kind) {
  switch (kind) {
    case kAsnBoolean:
    case kAsnInteger:
    case kAsnOctetString:
    case kAsnNull:
    case kAsnReal:
    case kAsnEnumerated:
    case kAsnStringStore:
    case kAsnBigInt:
      return true;
    default:
      return asn_is_string(kind);
  }
}

const char* AsnFindPrimName(const AsnType* type) {
  while (type && !asn_is_built_in(type)) type = type->refers_to;
  return type ? type->name : nullptr;
}

const char* AsnFindBaseName(AsnType* type) {
  const AsnType* base = AsnFindBaseType(type);
  // Type references start with a capital, element identifiers do not. An element that spells out
  // its own SEQUENCE is its own base, and its lower-case name gives null.
  return base && base->name && *base->name >= 'A' && *base->name <= 'Z' ? base->name : nullptr;
}

// Takes one step at most. For an element x of type A, with A ::= B and B ::= INTEGER, this gives A
// where AsnFindBaseType gives B.
AsnType* AsnFindBaseTypeDTD(AsnType* type) {
  if (!type || !type->refers_to) return nullptr;
  return asn_is_built_in(type->refers_to) ? type : type->refers_to;
}

const AsnValueNode* asn_named_values(AsnType* type) {
  const AsnType* base = AsnFindBaseType(type);
  if (!base) return nullptr;
  const int16_t kind = base->refers_to->kind;
  // `named_values` shares its storage with `members`, so it may be read only for these kinds.
  return kind == kAsnInteger || kind == kAsnEnumerated ? base->named_values : nullptr;
}

const char* AsnEnumTypeStr(AsnType* type, int16_t value) {
  for (const AsnValueNode* node = asn_named_values(type); node; node = node->next) {
    // Compared in 16 bits: a named number 65535 is found as -1.
    if (static_cast<int16_t>(node->number) == value) return node->name;
  }
  return nullptr;
}

void AsnKillValue(const AsnType* type, DataValue* value) {
  const int16_t kind = AsnFindBaseIsa(type);
  if (asn_is_string(kind)) {
    // kAsnStringStore lies outside the range of string kinds, so its ByteStore goes to the branch
    // below.
    Qel_MemFree(value->pointer_value);
  } else if (kind == kAsnOctetString || kind == kAsnStringStore) {
    Qel_BSFree(static_cast<ByteStore*>(value->pointer_value));
  }
}

int64_t AsnTypeStringToHex(const void* text, size_t length, void* out, size_t* left) {
  const auto digit = [](char c) {
    if (is_digit(c)) return c - '0';
    const char upper = to_upper(c);
    return upper >= 'A' && upper <= 'F' ? upper - 'A' + 10 : -1;
  };
  const char* from = static_cast<const char*>(text);
  auto* to = static_cast<uint8_t*>(out);
  int64_t count = 0;
  int high = -1;  // the first digit of an unfinished pair
  size_t high_at = length;
  for (size_t i = 0; i < length; ++i) {
    if (from[i] == ' ' || from[i] == '\t' || from[i] == '\n' || from[i] == '\r') continue;
    const int value = digit(from[i]);
    // Bytes decoded so far have already been written to `out`, and `left` is not set.
    if (value < 0) return -1;
    if (high < 0) {
      high = value;
      high_at = i;
    } else {
      // A byte is written only after two digits have been read, so in-place output never overtakes
      // the input.
      to[count++] = static_cast<uint8_t>(high * 16 + value);
      high = -1;
      high_at = length;
    }
  }
  // "4A 6" gives the byte 0x4A and a `left` of 1. White space after the lone digit counts too: "4A
  // 6" with a newline gives 2.
  if (left) *left = length - high_at;
  return count;
}

}  // namespace quorl
