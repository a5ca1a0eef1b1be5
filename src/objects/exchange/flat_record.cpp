/*
 * Defines the VQ unit with its module text and load function, and expands FLAT_RECORDS for the VQ
 * names.
 */
#include "objects/exchange/flat_record_tables.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kZorvVQSeq_asn};
}

constinit Unit vq_unit{.tree_name = "asnvqseq.h67", .texts = texts};
bool objvqseqAsnLoad() { return vq_unit.load(); }

namespace {
constexpr Unit& unit = vq_unit;
}

FLAT_RECORDS(VQ)

}  // namespace quorl
