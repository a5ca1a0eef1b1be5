/*
 * Describes the two Lumedo records to the codec and defines the unit that loads their type
 * definitions. The unit lists PharlitAsnLoad as a need because an entry contains a whole
 * PharlitEntry through phrent.
 */
#include "objects/citation/lumedo_entry.h"

#include "objects/citation/pharlit_entry.h"
#include "objects/codec/codec.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvLumedo_asn};
constexpr bool (*needs[])() = {PharlitAsnLoad};

}  // namespace

constinit Unit lumedo_unit{.tree_name = "asnlumdo.h60", .texts = texts, .needs = needs};
bool objlumdoAsnLoad() { return lumedo_unit.load(); }

namespace {
constexpr Unit& unit = lumedo_unit;
}

RECORD(LumedoUrl, "Lumedo-url", FIELD(location), FIELD(url))
RECORD(LumedoEntry, "Lumedo-entry", FIELD(lmid), FIELD(phrent), FIELD(publisher),
       FIELD_AS(urls, list<kLumedoUrl>), FIELD(pubid))

}  // namespace quorl
