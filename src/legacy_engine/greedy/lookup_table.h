// The words of all queries of a greedy search: 8 or 12 bases in a row, or those that a template
// picks from a window. The table is the core engine's for long queries.
#pragma once

#include <cstdint>

#include "runtime/record.h"
#include "search_core/lookup/lookup_table.h"

namespace quorl {

class PackedQuery;
struct QuorlSearchBlk;

struct QgreedyLookupTable {
  Owned<LookupTableWrap, LookupTableWrapFree> words;
  int32_t matched_bases;  // for which a word hit stands
  int32_t needed_bases;   // of an exact match, to be extended
  int32_t window;         // from a word's first base to the place that its hits name

  const PackedQuery& query() const;
};

// Builds the table from the first context, which holds all queries. False when there is no template
// of the kind, length and word size.
bool QgreedyBuildLookupTable(QuorlSearchBlk* search);

}  // namespace quorl
