/*
 * Expands the shared flat record tables with the prefix INSD and ties them to a unit of their own.
 */
#include "objects/exchange/flat_record_tables.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kINSDINSDSeq_asn};
}

constinit Unit insd_unit{.tree_name = "asninsdseq.h17", .texts = texts};
bool objinsdseqAsnLoad() { return insd_unit.load(); }

namespace {
constexpr Unit& unit = insd_unit;
}

FLAT_RECORDS(INSD)

}  // namespace quorl
