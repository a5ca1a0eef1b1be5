/*
 * Describes a feature table stored in columns to the codec, from the innermost parts outwards. The
 * two tables of shared values come first, then the choices that hold a column's values, then the
 * column with its header, and last the table that owns the list of columns. Each description
 * refers to the ones above it by its k-name, so the order of definitions matters. The unit at the
 * top ties them to the module's text and its loader.
 */
#include "objects/features/feature_table.h"

#include "objects/codec/codec.h"
#include "objects/location.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kZorvSeqTable_asn};
// Columns can hold locations, ids and intervals, whose descriptions belong to the location module,
// so its loader is named here as a need.
constexpr bool (*needs[])() = {SeqLocAsnLoad};
}  // namespace

constinit Unit table_unit{.tree_name = "asntable.h15", .texts = texts, .needs = needs};
bool objtableAsnLoad() { return table_unit.load(); }

namespace {

constexpr Unit& unit = table_unit;
// One list node for each number; the common tables, the integer columns and the sparse indexes
// share this.
constexpr auto& integers = nodes<number<int32_t>>;

}  // namespace

RECORD(CommonStringTable, "CommonString-table", FIELD_AS(strings, nodes<text>),
       FIELD_AS(indexes, integers))
RECORD(CommonBytesTable, "CommonBytes-table", FIELD_AS(bytes, nodes<octets>),
       FIELD_AS(indexes, integers))

CHOICE(SeqTableMultiData, "SeqTable-multi-data", ALTERNATIVE(int, integers),
       ALTERNATIVE(real, nodes<number<double>>), ALTERNATIVE(string, nodes<text>),
       ALTERNATIVE(bytes, nodes<octets>), ALTERNATIVE(common_string, one<kCommonStringTable>),
       ALTERNATIVE(common_bytes, one<kCommonBytesTable>), ALTERNATIVE(bit, octets),
       ALTERNATIVE(loc, list<kSeqLoc>), ALTERNATIVE(id, list<kSeqId>),
       ALTERNATIVE(interval, nodes<one<kSeqInt>>))
CHOICE(SeqTableSingleData, "SeqTable-single-data", ALTERNATIVE(int, number<int32_t>),
       ALTERNATIVE(real, number<double>), ALTERNATIVE(string, text), ALTERNATIVE(bytes, octets),
       ALTERNATIVE(bit, number<bool>), ALTERNATIVE(loc, one<kSeqLoc>), ALTERNATIVE(id, one<kSeqId>),
       ALTERNATIVE(interval, one<kSeqInt>))
CHOICE(SeqTableSparseIndex, "SeqTable-sparse-index", ALTERNATIVE(indexes, integers),
       ALTERNATIVE(bit_set, octets))

RECORD(SeqTableColumnInfo, "SeqTable-column-info", FIELD(title), FIELD(field_id), FIELD(field_name))
RECORD(SeqTableColumn, "SeqTable-column", FIELD(header), FIELD_AS(data, one<kSeqTableMultiData>),
       FIELD_AS(sparse, one<kSeqTableSparseIndex>),
       FIELD_AS(default_value, one<kSeqTableSingleData>).called("default"),
       FIELD_AS(sparse_other, one<kSeqTableSingleData>))
RECORD(SeqTable, "Seq-table", FIELD(feat_type), FIELD(feat_subtype), FIELD(num_rows),
       FIELD_AS(columns, list<kSeqTableColumn>))

}  // namespace quorl
