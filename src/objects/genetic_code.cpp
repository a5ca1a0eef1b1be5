/*
 * Reads, writes, frees and looks up genetic codes, and keeps the codes of the process in one chain
 * behind a mutex. A lookup goes through GeneticCodeTableLoad, which fills the chain from the
 * builtin values while it is empty. Reading a whole table appends its codes to the chain, whereas
 * a code read singly stays outside it. GeneticCodeFree unlinks a code before releasing it, so the
 * chain never keeps a pointer to a freed code.
 */
#include "objects/genetic_code.h"

#include <mutex>

#include "objects/codec/builtin_values.h"
#include "objects/codec/codec.h"
#include "objects/features/feature.h"
#include "objects/module_texts.h"
#include "runtime/asn/value_lists.h"
#include "runtime/lists/value_node.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr Unit& unit = feature_unit;

DESCRIBE_AS(code_entry, ValNode, nullptr, traits_of<ValNode>().chosen_by(offsetof(ValNode, choice)),
            ALTERNATIVE(name, text), ALTERNATIVE(id, number<int32_t>), ALTERNATIVE(zorveaa, text),
            ALTERNATIVE(zorv8aa, octets), ALTERNATIVE(zorvstdaa, octets),
            ALTERNATIVE(szorveaa, text), ALTERNATIVE(szorv8aa, octets),
            ALTERNATIVE(szorvstdaa, octets))
constexpr auto& code_entries = list<code_entry>;

// The process's codes. The first thread that looks one up loads them.
GeneticCode* genetic_codes;
// Recursive because GeneticCodeTableLoad holds it while the read it starts locks it again in
// add_to_table.
std::recursive_mutex genetic_codes_mutex;

void add_to_table(GeneticCode* code) {
  const std::lock_guard hold(genetic_codes_mutex);
  // Walking to the end keeps earlier codes first; `code` may head a whole chain, or be null for an
  // empty table.
  GeneticCode** tail = &genetic_codes;
  while (*tail) tail = &(*tail)->next;
  *tail = code;
}

void take_from_table(GeneticCode* code) {
  const std::lock_guard hold(genetic_codes_mutex);
  for (GeneticCode** link = &genetic_codes; *link; link = &(*link)->next) {
    if (*link != code) continue;
    *link = code->next;
    // Cut off so that the removed code no longer leads into the table. A code that was not in the
    // table keeps its `next`.
    code->next = nullptr;
    return;
  }
}

}  // namespace

GeneticCode* GeneticCodeNew() {
  auto* code = new_record<GeneticCode>();
  code->choice = GENETIC_CODE;
  return code;
}

GeneticCode* GeneticCodeFree(GeneticCode* code) {
  ValNode* entries = code;
  // The choice tells a code from a bare list of entries. For a code, the entries are fetched
  // before its node is freed; null passes through as an empty list.
  if (code && code->choice == GENETIC_CODE) {
    take_from_table(code);
    entries = record_of<ValNode>(code);
    Qel_MemFree(code);
  }
  code_entry.free_list(entries);
  return nullptr;
}

GeneticCode* GeneticCodeAsnRead(AsnIo* in, AsnType* type) {
  if (!in || !unit.load()) return nullptr;
  if (!type) type = AsnReadId(in, unit.modules, unit.type("Genetic-code"));
  if (!type) return nullptr;
  GeneticCode* code = GeneticCodeNew();
  return code_entries.read(&code->data, in, type) ? code : GeneticCodeFree(code);
}

bool GeneticCodeAsnWrite(const GeneticCode* code, AsnIo* out, AsnType* type) {
  if (!out || !unit.load()) return false;
  if (!type) type = unit.type("Genetic-code");
  if (!code) {
    AsnNullValueMsg(out, type);
    return false;
  }
  // All entries are checked before the first is written, so an unsupported choice, such as 0 or 9,
  // leaves no half-written code behind.
  for (const ValNode& entry : each(record_of<ValNode>(code))) {
    if (entry.choice >= GENCODE_NAME && entry.choice <= GENCODE_SZORVSTDAA) continue;
    post_error("zorvobj", SEV_WARNING, 0, 0, "Unsupported GeneticCode Type = %d", entry.choice);
    return false;
  }
  return code_entries.write(&code->data, out, type);
}

GeneticCode* GeneticCodeTableAsnRead(AsnIo* in, AsnType* type) {
  if (!in || !unit.load()) return nullptr;
  if (!type) type = AsnReadId(in, unit.modules, unit.type("Genetic-code-table"));
  if (!type) return nullptr;
  ListBuilder<ValNodeFree> codes;
  const bool complete = AsnReadList(in, nullptr, type, [&](AsnType* element) {
    return codes.append(GeneticCodeAsnRead(in, element)) != nullptr;
  });
  GeneticCode* first = codes.release();
  // Codes join the table only when the whole list was read; after a failure those already read are
  // freed. An empty list also returns null.
  if (complete) {
    add_to_table(first);
    return first;
  }
  for (GeneticCode& code : each(first)) GeneticCodeFree(&code);
  return nullptr;
}

bool GeneticCodeTableAsnWrite(const GeneticCode* first, AsnIo* out, AsnType* type) {
  if (!out || !unit.load()) return false;
  if (!type) type = unit.type("Genetic-code-table");
  if (!first) {
    AsnNullValueMsg(out, type);
    return false;
  }
  if (!AsnOpenStruct(out, type, first)) return false;
  for (const GeneticCode& code : each(first)) {
    if (!GeneticCodeAsnWrite(&code, out, asn_elements(type))) return false;
  }
  return AsnCloseStruct(out, type, first);
}

GeneticCode* GeneticCodeTableLoad() {
  constexpr BuiltinValues kBuiltin{modules::kGeneticCodes_val, "USE_GENCODE_FILE", "gc.val",
                                   "GeneticCodeTableLoad", SEV_WARNING};
  // Held from the test to the end of the load, so two threads cannot both load. After a failed
  // load the table is still null and the next call tries again.
  const std::lock_guard hold(genetic_codes_mutex);
  if (!genetic_codes && SeqFeatAsnLoad()) {
    load_values(kBuiltin, [](AsnIo* in) {
      GeneticCodeTableAsnRead(in, nullptr);
      return genetic_codes != nullptr;
    });
  }
  return genetic_codes;
}

GeneticCode* GeneticCodeFind(int32_t id, const char* name) {
  for (GeneticCode& code : each(GeneticCodeTableLoad())) {
    for (const ValNode& entry : each(record_of<ValNode>(&code))) {
      // A given name decides alone and `id` is ignored. Names compare without regard to case, and
      // one matching name entry is enough; among duplicates the code earliest in the table wins.
      if (name ? entry.choice == GENCODE_NAME && !Qel_StringICmp(record_of<char>(&entry), name)
               : entry.choice == GENCODE_ID && entry.data.int_value == id) {
        return &code;
      }
    }
  }
  return nullptr;
}

}  // namespace quorl
