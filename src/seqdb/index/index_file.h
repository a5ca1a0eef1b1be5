// What the numeric and the string index share: the index file's header, and opening for a search.
#pragma once

#include <cstdint>

#include "seqdb/index/output_file.h"
#include "seqdb/index/sorted_index.h"

namespace quorl {

// Nine numbers: version, kind, length of the data file, records, pages, records of a page, size of
// a line buffer, option, 0.
inline constexpr size_t kIndexHeaderSize = 9 * 4;

struct IndexHeader {
  uint32_t data_length, num_terms, num_samples, page_size, line_size, option;
};
void write_index_header(OutputFile& out, ISAMKind kind, const IndexHeader& header);

// An index that can be searched, or null with the reason in *status. A null object is a bad
// argument.
const ISAMFiles* open_index(ISAMObject* object, int32_t* status);

constexpr bool is_numeric(ISAMKind kind) {
  return kind == kNumericIsam || kind == kNumericKeysIsam;
}
constexpr int numbers_per_record(ISAMKind kind) { return kind == kNumericIsam ? 2 : 1; }

int32_t ISAMMakeNumericIndex(ISAMObject* object, uint32_t page_size, uint32_t option);
int32_t ISAMMakeStringIndex(ISAMObject* object, uint32_t page_size, uint32_t option);

}  // namespace quorl
