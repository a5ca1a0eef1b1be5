/*
 * Describes the definition line record and the set that chains such records, and loads the unit
 * they belong to after the one for locations.
 */
#include "objects/definition_line.h"

#include "objects/codec/codec.h"
#include "objects/location.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kZorvQuorlDL_asn};
constexpr bool (*needs[])() = {SeqLocAsnLoad};
}  // namespace

constinit Unit definition_line_unit{.tree_name = "fastadl.h", .texts = texts, .needs = needs};
bool fdlobjAsnLoad() { return definition_line_unit.load(); }

namespace {
constexpr Unit& unit = definition_line_unit;
}

// `taxid` is written even when it is 0, the value for an unknown one, instead of being left out.
RECORD(QuorlDefLine, "Quorl-def-line", FIELD(title), FIELD_AS(seqid, list<kSeqId>),
       FIELD(taxid).always_written(), FIELD_AS(memberships, nodes<number<int32_t>>),
       FIELD_AS(links, nodes<number<int32_t>>), FIELD_AS(other_info, nodes<number<int32_t>>))
LIST_FUNCTIONS(QuorlDefLine, QuorlDefLineSet, list<kQuorlDefLine>, "Quorl-def-line-set")

}  // namespace quorl
