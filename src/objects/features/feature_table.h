// A feature table in columns: one column for each field of the features, with a value for every
// row, for some rows, or one for all.
#pragma once

#include "objects/forward.h"

namespace quorl {

// What a column is about, as its header's field_id tells. The product's columns repeat the
// location's ten higher: the strand is 5 for the location and 15 for the product. The numbers are
// stored in the data, so they must not be renumbered.
enum : int32_t {
  COLUMN_LOCATION = 0,
  COLUMN_LOCATION_ID = 1,
  COLUMN_LOCATION_KX = 2,
  COLUMN_LOCATION_FROM = 3,
  COLUMN_LOCATION_TO = 4,
  COLUMN_LOCATION_STRAND = 5,
  COLUMN_LOCATION_FUZZ_FROM_LIM = 6,
  COLUMN_LOCATION_FUZZ_TO_LIM = 7,
  COLUMN_PRODUCT = 10,
  COLUMN_PRODUCT_ID = 11,
  COLUMN_PRODUCT_KX = 12,
  COLUMN_PRODUCT_FROM = 13,
  COLUMN_PRODUCT_TO = 14,
  COLUMN_PRODUCT_STRAND = 15,
  COLUMN_PRODUCT_FUZZ_FROM_LIM = 16,
  COLUMN_PRODUCT_FUZZ_TO_LIM = 17,
  COLUMN_ID_LOCAL = 20,
  COLUMN_XREF_ID_LOCAL = 21,
  COLUMN_PARTIAL = 22,
  COLUMN_COMMENT = 23,
  COLUMN_TITLE = 24,
  COLUMN_EXT = 25,
  COLUMN_QUAL = 26,
  COLUMN_DBXREF = 27,
  COLUMN_DATA_IMP_KEY = 30,
  COLUMN_DATA_REGION = 31,
  COLUMN_DATA_CDREGION_FRAME = 32,
  COLUMN_EXT_TYPE = 40,
  COLUMN_QUAL_QUAL = 41,
  COLUMN_QUAL_VAL = 42,
  COLUMN_DBXREF_DB = 43,
  COLUMN_DBXREF_TAG = 44
};
// The `choice` of a SeqTableMultiData. The values follow the order of the alternatives in its
// description, counted from 1, so a change to one needs the same change to the other.
enum : uint8_t {
  MULTI_INT = 1,
  MULTI_REAL,
  MULTI_STRING,
  MULTI_BYTES,
  MULTI_COMMON_STRING,
  MULTI_COMMON_BYTES,
  MULTI_BIT,
  MULTI_LOC,
  MULTI_ID,
  MULTI_INTERVAL
};
// The `choice` of a SeqTableSingleData. It has no common tables, so the numbers part from the
// MULTI_ ones after 4: a bit is 5 here but 7 there. Don't test one kind with the other's names.
enum : uint8_t {
  SINGLE_INT = 1,
  SINGLE_REAL,
  SINGLE_STRING,
  SINGLE_BYTES,
  SINGLE_BIT,
  SINGLE_LOC,
  SINGLE_ID,
  SINGLE_INTERVAL
};
// A sparse index is either a list of row numbers or a string of bits.
enum : uint8_t { SPARSE_INDEXES = 1, SPARSE_BIT_SET };

using SeqTableMultiData = ValNode;  // lists of list nodes; MULTI_INTERVAL: nodes with a SeqInt each
using SeqTableSingleData = ValNode;
using SeqTableSparseIndex = ValNode;

struct SeqTableColumnInfo {
  // Tells whether field_id is there. Its value can't tell, since 0 is COLUMN_LOCATION.
  uint32_t present_bits;  // field_id
  char* title;
  int32_t field_id;  // COLUMN_...
  char* field_name;
};

// One column, chained to the next by `next`. The values in `data` use the MULTI_ numbers, while
// the two single values below use the SINGLE_ ones.
struct SeqTableColumn {
  SeqTableColumn* next;
  SeqTableColumnInfo* header;
  SeqTableMultiData* data;
  SeqTableSparseIndex* sparse;  // the rows that `data` is about
  SeqTableSingleData* default_value;
  SeqTableSingleData* sparse_other;
};

struct SeqTable {
  // Tells a feat_subtype of 0 that was given from one that is absent.
  uint32_t present_bits;  // feat_subtype
  int32_t feat_type, feat_subtype, num_rows;
  SeqTableColumn* columns;
};

// Texts that several rows share are kept once in `strings`, and the rows refer to them by number.
// Both are linked lists, so reaching a row means walking to it.
struct CommonStringTable {
  ValNode* strings;
  ValNode* indexes;  // for each row the string that it has
};

// The same arrangement as CommonStringTable, with byte strings in place of texts.
struct CommonBytesTable {
  ValNode* bytes;
  ValNode* indexes;
};

bool objtableAsnLoad();

SeqTableColumnInfo* SeqTableColumnInfoNew();
SeqTableColumnInfo* SeqTableColumnInfoFree(SeqTableColumnInfo*);
SeqTableColumnInfo* SeqTableColumnInfoAsnRead(AsnIo*, AsnType*);
bool SeqTableColumnInfoAsnWrite(const SeqTableColumnInfo*, AsnIo*, AsnType*);
SeqTableColumn* SeqTableColumnNew();
SeqTableColumn* SeqTableColumnFree(SeqTableColumn*);
SeqTableColumn* SeqTableColumnAsnRead(AsnIo*, AsnType*);
bool SeqTableColumnAsnWrite(const SeqTableColumn*, AsnIo*, AsnType*);
SeqTable* SeqTableNew();
SeqTable* SeqTableFree(SeqTable*);
SeqTable* SeqTableAsnRead(AsnIo*, AsnType*);
bool SeqTableAsnWrite(const SeqTable*, AsnIo*, AsnType*);
CommonStringTable* CommonStringTableNew();
CommonStringTable* CommonStringTableFree(CommonStringTable*);
CommonStringTable* CommonStringTableAsnRead(AsnIo*, AsnType*);
bool CommonStringTableAsnWrite(const CommonStringTable*, AsnIo*, AsnType*);
CommonBytesTable* CommonBytesTableNew();
CommonBytesTable* CommonBytesTableFree(CommonBytesTable*);
CommonBytesTable* CommonBytesTableAsnRead(AsnIo*, AsnType*);
bool CommonBytesTableAsnWrite(const CommonBytesTable*, AsnIo*, AsnType*);
// The three choices from here on are plain ValNodes, so they have no New function of their own.
SeqTableMultiData* SeqTableMultiDataFree(SeqTableMultiData*);
SeqTableMultiData* SeqTableMultiDataAsnRead(AsnIo*, AsnType*);
bool SeqTableMultiDataAsnWrite(const SeqTableMultiData*, AsnIo*, AsnType*);
SeqTableSingleData* SeqTableSingleDataFree(SeqTableSingleData*);
SeqTableSingleData* SeqTableSingleDataAsnRead(AsnIo*, AsnType*);
bool SeqTableSingleDataAsnWrite(const SeqTableSingleData*, AsnIo*, AsnType*);
SeqTableSparseIndex* SeqTableSparseIndexFree(SeqTableSparseIndex*);
SeqTableSparseIndex* SeqTableSparseIndexAsnRead(AsnIo*, AsnType*);
bool SeqTableSparseIndexAsnWrite(const SeqTableSparseIndex*, AsnIo*, AsnType*);

}  // namespace quorl
