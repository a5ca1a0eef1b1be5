// Units of the data model: groups of ASN.1 modules that are made from their text and registered
// together when one of their types is first needed.
#pragma once

#include <atomic>
#include <span>
#include <string_view>
#include <type_traits>

#include "objects/registry_hooks.h"
#include "runtime/types.h"

namespace quorl {

struct Unit {
  const char* tree_name;                    // its key among all trees; there is no such file
  std::span<const std::string_view> texts;  // of the modules
  std::span<bool (*const)()> needs = {};    // loaders of the units whose types it imports
  void (*register_types)() = nullptr;       // tells the object manager about its records

  // Units import from each other in circles, so a unit counts as loaded while it is still loading
  // what it needs. It is ready when they all are; then threads need no lock to see it.
  bool loaded = false;
  std::atomic<bool> ready = false;
  AsnModule* modules = nullptr;

  bool load() { return ready.load(std::memory_order_acquire) || load_once(); }
  bool load_once();
  AsnType* type(const char* name) const;  // one of its own types
};

extern Unit general_unit, location_unit, alignment_unit, sequence_unit, entry_unit, feature_unit;
extern Unit residue_code_unit, database_block_unit, graph_unit, table_unit, matrix_unit;
extern Unit feature_definition_unit, definition_line_unit;
extern Unit biblio_unit, pub_unit, pharlit_unit, lumedo_unit;
extern Unit vq_unit, insd_unit, tseq_unit, submit_unit, project_unit, gene_unit;
extern Unit print_template_unit;

// Registers a type with the object manager, which will handle its records by these functions.
template <auto New, auto Read, auto Write, auto Free, auto Label, auto Subtype>
void manage(uint16_t item_type, const char* asn_name, const char* label, const char* name,
            AsnType* node) {
  using T = std::remove_pointer_t<decltype(Read(nullptr, nullptr))>;
  ObjMgrTypeLoad(
      item_type, asn_name, label, name, node, []() -> void* { return New(); },
      [](AsnIo* in, AsnType* type) -> void* { return Read(in, type); },
      [](const void* record, AsnIo* out, AsnType* type) {
        return Write(static_cast<const T*>(record), out, type);
      },
      [](void* record) -> void* { return Free(static_cast<T*>(record)); },
      [](const void* record, char* buffer, int16_t length, uint8_t kind) -> int16_t {
        return Label(static_cast<const T*>(record), buffer, length, kind);
      },
      [](const void* record) -> int16_t {
        return record ? Subtype(static_cast<const T*>(record)) : 0;
      });
}

// The functions of a choice that `manage` can't take from its record.
ValNode* new_choice_node();
int16_t choice_of(const ValNode* node);

}  // namespace quorl
