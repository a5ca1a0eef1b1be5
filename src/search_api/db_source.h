// A sequence database as the core engine's source of subjects.
#pragma once

#include <cstdint>

namespace quorl {

struct QuorlSeqSrc;
struct Quorl_SummaryReturn;
struct ReadDBFILE;

// Opens a database by name. A first or last OID above 0 restricts the search.
QuorlSeqSrc* ReaddbQuorlSeqSrcInit(const char* name, bool is_protein, int32_t first_oid,
                                   int32_t last_oid);
// Over an open database, which stays the caller's.
QuorlSeqSrc* ReaddbQuorlSeqSrcAttach(const ReadDBFILE* database);

// The database behind a source; null for one of another kind.
const ReadDBFILE* source_database(const QuorlSeqSrc* source);

// Of the subjects before this OID at most one thread still has some to search, one after the other:
// what is found in them from now on comes in their order.
int32_t ordered_up_to(const QuorlSeqSrc* source);

// False, after a message in the summary, when the source can't be searched.
bool usable_source(const QuorlSeqSrc* source, int32_t severity, bool believe_query,
                   Quorl_SummaryReturn* summary);

}  // namespace quorl
