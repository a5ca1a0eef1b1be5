/*
 * Describes the Pharlit records field by field to the codec and registers the entry as an object
 * type. The unit ties these together: it names the type definitions, the general and bibliographic
 * modules they need, and the function that registers the entry. What is written depends on the
 * stream's format version: the entry number has a writer of its own for that, and several other
 * fields are marked as stripped for older versions.
 */
#include "objects/citation/pharlit_entry.h"

#include "objects/citation/bibliography.h"
#include "objects/codec/codec.h"
#include "objects/general.h"
#include "objects/label.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvPharlit_asn};
constexpr bool (*needs[])() = {GeneralAsnLoad, BiblioAsnLoad};

void register_types() {
  // The label is the fixed word PharlitEntry whatever the entry holds, and the last function gives
  // 0 for every entry, unlike a Pub, which is registered with choice_of.
  manage<PharlitEntryNew, PharlitEntryAsnRead, PharlitEntryAsnWrite, PharlitEntryFree,
         [](const PharlitEntry*, char* buffer, int16_t length, uint8_t) {
           LabelWriter label(buffer, length);
           label.add("PharlitEntry");
           return label.written();
         },
         [](const PharlitEntry*) { return 0; }>(OBJ_PHARLIT_ENTRY, "Pharlit-entry", "PharlitEntry",
                                                "PHARLIT entry",
                                                pharlit_unit.type("Pharlit-entry"));
}

}  // namespace

constinit Unit pharlit_unit{
    .tree_name = "asnphrlt.h60", .texts = texts, .needs = needs, .register_types = register_types};
bool PharlitAsnLoad() { return pharlit_unit.load(); }

namespace {

constexpr Unit& unit = pharlit_unit;
constexpr auto& text_list = nodes<text>;

// Old versions of the format require the number, newer ones leave out what is not above 0.
class EntryNumber final : public Like<number<int32_t>> {
 public:
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    if (*static_cast<const int32_t*>(field) <= 0) {
      // With a number of 0, versions 1 to 4 post an error and still write the 0, while version 0
      // or 5 writes nothing and reports success. A number above 0 is written in every version.
      if (out->format_version < 1 || out->format_version > 4) return true;
      post_error("zorvobj", SEV_ERROR, 0, 0, "ASN4: PHUID=0 written");
    }
    return number<int32_t>.write(field, out, type);
  }
  // Answers true even for 0, so a 0 doesn't count as missing here; whether it is left out is
  // decided in write().
  bool is_set(const void*, int32_t) const override { return true; }
};
constexpr EntryNumber entry_number;

// A qualifier is a list node whose choice tells whether it is a main point.
DESCRIBE_AS(qualifier, ValNode, "Pharlit-qual", traits_of<ValNode>(), FIELD(choice).called("mp"),
            ALTERNATIVE(subh, text))

}  // namespace

RECORD(PharlitDorsk, "Pharlit-dorsk", FIELD(mp), FIELD(term), FIELD_AS(qual, list<qualifier>))
RECORD(PharlitRn, "Pharlit-rn", FIELD(type), FIELD(cit), FIELD(name))
DESCRIBE(PharlitSi, "Pharlit-si", FIELD(choice).called("type"), ALTERNATIVE(cit, text))
FUNCTIONS(PharlitSi, PharlitSi, kPharlitSi)
RECORD(DocRef, "DocRef", FIELD(type), FIELD(uid))
RECORD(PharlitField, "Pharlit-field", FIELD(type), FIELD(str), FIELD_AS(ids, list<kDocRef>))

RECORD_WITH(PharlitEntry, "Pharlit-entry", managed(OBJ_PHARLIT_ENTRY), FIELD_AS(uid, entry_number),
            FIELD(em), FIELD(cit), FIELD(abstract), FIELD_AS(dorsk, list<kPharlitDorsk>),
            FIELD_AS(substance, list<kPharlitRn>), FIELD_AS(xref, list<kPharlitSi>),
            FIELD_AS(idnum, text_list), FIELD_AS(gene, text_list),
            FIELD_AS(lmid, (at_least<int32_t, 1>)).stripped(1, 4, "ASN4: LumedoId stripped"),
            FIELD_AS(pub_type, text_list).stripped(1, 4),
            FIELD_AS(plfield, list<kPharlitField>).stripped(1, 5), FIELD(status).stripped(1, 5))

}  // namespace quorl
