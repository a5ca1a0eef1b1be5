/*
 * Reads, writes, copies and frees the tables that describe residue alphabets and the maps between
 * them, and keeps one set of them for the whole process. Record descriptions drive the work; the
 * pairs of symbol and name go through a codec of their own, which fills parallel arrays sized by
 * `num`. The find functions load the process's set on first use, under a lock, and then search its
 * lists. What they return belongs to that shared set, so callers must not free it.
 */
#include "objects/residue_codes.h"

#include <atomic>
#include <mutex>

#include "objects/codec/builtin_values.h"
#include "objects/codec/codec.h"
#include "objects/module_texts.h"
#include "runtime/asn/value_lists.h"
#include "runtime/memory.h"
#include "runtime/record.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kZorvSeqCode_asn};
}

constinit Unit residue_code_unit{.tree_name = "asncode.h60", .texts = texts};
bool SeqCodeAsnLoad() { return residue_code_unit.load(); }

namespace {

constexpr Unit& unit = residue_code_unit;

// The symbols and names of an alphabet. Those of one letter stand side by side.
class Symbols final : public Codec {
 public:
  // The arrays are made before the first pair is read, so `num` and `one_letter` must already be
  // in the record. With `num` 4, a fifth pair is reported as too many before it is stored, and a
  // list that ends after three as too few.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    SeqCodeTable& codes = owner(field);
    prepare_for(codes);
    int count = 0;
    const bool complete = AsnReadList(in, nullptr, type, [&](AsnType* element) {
      if (count == codes.num) return report("many", codes, in);
      char* symbol = nullptr;
      char* name = nullptr;
      const bool good = read_pair(in, element, &symbol, &name);
      // Stored even when the pair is incomplete, so that free() finds the name with the rest of
      // the record.
      codes.names[count] = name;
      if (codes.one_letter) {
        // Only the first character is kept, and a missing symbol becomes a zero byte.
        codes.letters[count] = symbol ? *symbol : '\0';
        Qel_MemFree(symbol);
      } else {
        codes.symbols[count] = symbol;
      }
      ++count;
      return good;
    });
    return complete && (count == codes.num || report("few", codes, in));
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    const SeqCodeTable& codes = owner(field);
    AsnType* element = asn_elements(type);
    AsnType* first = asn_elements(element);
    if (!AsnOpenStruct(out, type, &codes)) return false;
    for (int i = 0; i < codes.num; ++i) {
      // A letter has no string of its own in the table, so one of a single character is built for
      // the text codec.
      const char letter[] = {codes.one_letter ? codes.letters[i] : '\0', '\0'};
      const char* symbol = codes.one_letter ? letter : codes.symbols[i];
      if (!AsnOpenStruct(out, element, &codes) || !text.write(&symbol, out, first) ||
          !text.write(&codes.names[i], out, first->next) || !AsnCloseStruct(out, element, &codes)) {
        return false;
      }
    }
    return AsnCloseStruct(out, type, &codes);
  }
  bool is_set(const void*, int32_t) const override { return true; }
  void copy(void* to, const void* from) const override {
    const SeqCodeTable& original = owner(from);
    SeqCodeTable& codes = owner(to);
    // The copy's own `num` and `one_letter` size its arrays, so they must have been copied before
    // this member.
    prepare_for(codes);
    for (int i = 0; i < codes.num; ++i) {
      text.copy(&codes.names[i], &original.names[i]);
      if (codes.one_letter) {
        codes.letters[i] = original.letters[i];
      } else {
        text.copy(&codes.symbols[i], &original.symbols[i]);
      }
    }
  }
  void free(void* field) const override {
    SeqCodeTable& codes = owner(field);
    // `symbols` is null in a one-letter table, and both arrays are null when reading failed before
    // this member. `num` may be set by then, hence the tests inside the loop.
    for (int i = 0; i < codes.num; ++i) {
      if (codes.symbols) Qel_MemFree(codes.symbols[i]);
      if (codes.names) Qel_MemFree(codes.names[i]);
    }
    Qel_MemFree(codes.letters);
    Qel_MemFree(codes.symbols);
    Qel_MemFree(codes.names);
  }

 private:
  // The codec is handed the address of `names` alone. Stepping back from it to the record reaches
  // `num`, `letters` and `symbols`, so this works for no other member.
  static SeqCodeTable& owner(const void* field) {
    return RECORD_AROUND(SeqCodeTable, names, field);
  }
  static void prepare_for(SeqCodeTable& codes) {
    if (codes.one_letter) {
      codes.letters = new_array<char>(codes.num);
    } else {
      codes.symbols = new_array<char*>(codes.num);
    }
    codes.names = new_array<char*>(codes.num);
  }
  // AsnReadId gives the struct's own type at its end. The elements before it are told apart by
  // tag: 0 is the symbol, anything else the name. Texts read before a failure stay with the
  // caller.
  static bool read_pair(AsnIo* in, AsnType* type, char** symbol, char** name) {
    if (AsnReadVal(in, type, nullptr) <= 0) return false;
    while (AsnType* element = AsnReadId(in, nullptr, type)) {
      if (element == type) return AsnReadVal(in, type, nullptr) > 0;
      if (!text.read(element->tag_number ? name : symbol, in, element)) return false;
    }
    return false;
  }
  static bool report(const char* few_or_many, const SeqCodeTable& codes, const AsnIo* in) {
    const char* name = AsnEnumTypeStr(unit.type("Seq-code-type"), codes.code);
    Qel_ErrPost(67, 1, "Too %s codes in Seq-code-table %s. line %ld", few_or_many, name ? name : "",
                static_cast<long>(in->line_number));
    return false;
  }
};
constexpr Symbols symbols;

// `num` comes before the values in the input, which must have just as many.
template <class Table>
int64_t value_count(const Table& table) {
  return table.num;
}

}  // namespace

DESCRIBE(SeqCodeTable, "Seq-code-table", FIELD(code), FIELD(num), FIELD(one_letter),
         FIELD(start_at), FIELD_AS(names, symbols).called("table"),
         ARRAY(comps, &value_count<SeqCodeTable>, "Too %s comps in Seq-code-table. line %ld"))
NEW_FUNCTION(SeqCodeTable)
FUNCTIONS(SeqCodeTable, SeqCodeTable, kSeqCodeTable)
RECORD(SeqMapTable, "Seq-map-table", FIELD(from), FIELD(to), FIELD(num), FIELD(start_at),
       ARRAY(table, &value_count<SeqMapTable>, "Too %s codes in Seq-map-table. line %ld"))
RECORD(SeqCodeSet, "Seq-code-set", FIELD_AS(codes, list<kSeqCodeTable>),
       FIELD_AS(maps, list<kSeqMapTable>))

// ---- The process's alphabets

namespace {
std::atomic<SeqCodeSet*> loaded_set;
std::mutex loading;
}  // namespace

SeqCodeSet* SeqCodeSetLoad() {
  constexpr BuiltinValues kBuiltin{modules::kResidueCodes_val, "USE_SEQCODE_FILE", "seqcode.val",
                                   "SeqCodeSetLoad", SEV_FATAL};
  if (loaded_set) return loaded_set;
  const std::lock_guard hold(loading);
  // Checked again under the lock, since another thread may have loaded the set while this one
  // waited. After a failure the pointer is still null, so a later call tries again.
  if (!loaded_set && SeqCodeAsnLoad()) {
    load_values(kBuiltin,
                [](AsnIo* in) { return (loaded_set = SeqCodeSetAsnRead(in, nullptr)) != nullptr; });
  }
  return loaded_set;
}

SeqCodeTable* SeqCodeTableFindObj(uint8_t code) {
  const SeqCodeSet* set = SeqCodeSetLoad();
  if (!set) return nullptr;
  for (SeqCodeTable& table : each(set->codes)) {
    if (table.code == code) return &table;
  }
  return nullptr;
}

// A map goes one way: asking for SEQCODE_IUPACNA from SEQCODE_ZORV4NA does not find the map for
// the opposite direction. Null means no such map or no loaded set.
SeqMapTable* SeqMapTableFindObj(uint8_t to, uint8_t from) {
  const SeqCodeSet* set = SeqCodeSetLoad();
  if (!set) return nullptr;
  for (SeqMapTable& map : each(set->maps)) {
    if (map.from == from && map.to == to) return &map;
  }
  return nullptr;
}

}  // namespace quorl
