// What a search has to tell its caller: messages, each with the query that it is about. They are
// posted by the program after the search, and the worst one decides how it goes on.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "runtime/connect/mt_lock.h"

namespace quorl {

struct QuorlQueryInfo;
struct Quorl_Message;

struct SQuorlMessage {
  SQuorlMessage* next;
  int32_t severity;    // SEV_...
  char* text;          // owned
  SeqId* query_id;     // owned, null when it is about no query
  bool believe_query;  // the identifier comes from the query file
};

// Appends a message with copies of the text and the identifier.
void SQuorlMessageWrite(SQuorlMessage** list, int32_t severity, const char* text,
                        const SeqId* query_id, bool believe_query);
SQuorlMessage* SQuorlMessageFree(SQuorlMessage* list);
SQuorlMessage* SQuorlMessageDup(const SQuorlMessage* list);
// The core engine's messages, without neighbours that say the same. Locations and query information
// may be null.
SQuorlMessage* Quorl_MessageToSQuorlMessage(const Quorl_Message* messages, const SeqLoc* queries,
                                            const QuorlQueryInfo* query_info, bool believe_query);
// Posts them, perhaps without warnings of single queries. Gives the highest severity of all, 0 for
// none.
int32_t SQuorlMessageErrPost(const SQuorlMessage* list, bool warns_of_queries = true);

// A lock handle over a new mutex, for what search threads share.
MT_LOCK Quorl_MT_LOCKInit();

}  // namespace quorl
