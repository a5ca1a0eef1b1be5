/*
 * Turns the core engine's messages into a list that the program can keep, copy and post. The
 * conversion maps the severity, finds the query behind a message's context and drops a message
 * equal to the one kept just before it. Conversion and duplication both build their lists through
 * SQuorlMessageWrite, which copies text and identifier, so each list is freed on its own. The lock
 * handle at the end stands apart from the messages.
 */
#include "search_api/search_messages.h"

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/threads/locks.h"
#include "search_api/report/report_text.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

int32_t severity_of(const Quorl_Message& message) {
  switch (message.severity) {
    case kMessageInfo:
      return SEV_INFO;
    case kMessageWarning:
      return SEV_WARNING;
    case kMessageError:
      return SEV_ERROR;
    case kMessageFatal:
      return SEV_FATAL;
    default:
      return SEV_NONE;
  }
}

// The context's query_index counts locations from 0: with index 2 the loop passes two and gives
// the third one's identifier. A context out of range, no query information or too short a list
// gives null, and the message is then about no query.
const SeqId* query_of(const Quorl_Message& message, const SeqLoc* queries,
                      const QuorlQueryInfo* query_info) {
  if (message.context < 0 || !query_info || message.context > query_info->last_context) {
    return nullptr;
  }
  int32_t index = query_info->contexts[message.context].query_index;
  for (const SeqLoc& query : each(queries)) {
    if (index-- == 0) return SeqLocId(&query);
  }
  return nullptr;
}

bool says_the_same(const SQuorlMessage* a, const SQuorlMessage* b) {
  // Identifiers are compared by content only when both exist; otherwise the pointers are equal
  // only if both are null.
  const bool same_query = a->query_id && b->query_id ? SeqIdMatch(a->query_id, b->query_id)
                                                     : a->query_id == b->query_id;
  return a->severity == b->severity && a->text && b->text && Qel_StringCmp(a->text, b->text) == 0 &&
         same_query && a->believe_query == b->believe_query;
}

SQuorlMessage* free_one(SQuorlMessage* message) {
  Qel_MemFree(message->text);
  SeqIdSetFree(message->query_id);
  Qel_MemFree(message);
  return nullptr;
}

// The only actions that the stream and the counters ask for.
int handle_lock(void* mutex, int action) {
  switch (action) {
    case kLockWrite:
      return QelMutexLock(static_cast<QelMutex>(mutex)) == 0;
    case kUnlock:
      return QelMutexUnlock(static_cast<QelMutex>(mutex)) == 0;
    default:
      return false;
  }
}

void destroy_lock(void* mutex) { QelMutexDestroy(static_cast<QelMutex>(mutex)); }

}  // namespace

void SQuorlMessageWrite(SQuorlMessage** list, int32_t severity, const char* text,
                        const SeqId* query_id, bool believe_query) {
  // next is not set here, so the search for the list's end below needs a zeroed record from
  // new_record.
  auto* message = new_record<SQuorlMessage>();
  message->severity = severity;
  message->text = Qel_StringSave(text);
  message->query_id = SeqIdDup(query_id);
  // Without an identifier the flag is false whatever was asked, so it cannot keep two such
  // messages apart in says_the_same.
  message->believe_query = query_id && believe_query;
  while (*list) list = &(*list)->next;
  *list = message;
}

SQuorlMessage* SQuorlMessageFree(SQuorlMessage* list) {
  for (SQuorlMessage& message : each(list)) free_one(&message);
  return nullptr;
}

SQuorlMessage* SQuorlMessageDup(const SQuorlMessage* list) {
  SQuorlMessage* copy = nullptr;
  for (const SQuorlMessage& message : each(list)) {
    SQuorlMessageWrite(&copy, message.severity, message.text, message.query_id,
                       message.believe_query);
  }
  return copy;
}

SQuorlMessage* Quorl_MessageToSQuorlMessage(const Quorl_Message* messages, const SeqLoc* queries,
                                            const QuorlQueryInfo* query_info, bool believe_query) {
  SQuorlMessage* list = nullptr;
  SQuorlMessage** last = &list;
  for (const Quorl_Message& message : each(messages)) {
    SQuorlMessage* next = nullptr;
    SQuorlMessageWrite(&next, severity_of(message), message.message,
                       query_of(message, queries, query_info), believe_query);
    // Compared after conversion, so equal messages from two contexts of one query merge. A, A, B
    // becomes A, B, while A, B, A stays whole, as only the last kept message is looked at.
    if (*last && says_the_same(*last, next)) {
      free_one(next);
      continue;
    }
    if (*last) last = &(*last)->next;
    *last = next;
  }
  return list;
}

int32_t SQuorlMessageErrPost(const SQuorlMessage* list, bool warns_of_queries) {
  int32_t worst = SEV_NONE;
  for (const SQuorlMessage& message : each(list)) {
    // Counted before the skip below, so a warning that is not posted still raises the result.
    worst = std::max(worst, message.severity);
    if (!warns_of_queries && message.query_id && message.severity <= SEV_WARNING) continue;
    // Set for this one post and deleted after it, or the next message would carry this query's
    // name.
    const int32_t prefix =
        QuorlSetUserErrorString(nullptr, message.query_id, message.believe_query);
    post_error("", message.severity, 0, 0, "%s", message.text ? message.text : "");
    QuorlDeleteUserErrorString(prefix);
  }
  return worst;
}

MT_LOCK Quorl_MT_LOCKInit() {
  QelMutex mutex = nullptr;
  return MT_LOCK_Create(QelMutexInit(&mutex), handle_lock, destroy_lock);
}

}  // namespace quorl
