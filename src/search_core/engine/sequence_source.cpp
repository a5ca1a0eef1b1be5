/*
 * Gives the search one interface to sequences wherever they come from: a source is a record of
 * function pointers plus a `DataStructure` that these functions receive. The constructor function
 * supplied by the caller sets the record up, and the access functions then pass each request on to
 * the matching pointer. Subjects are walked with an iterator, which holds a list of ordinal ids
 * and a position in it.
 */
#include "search_core/engine/sequence_source.h"

#include "search_core/engine/memory.h"

namespace quorl {
namespace {

constexpr uint32_t kDefaultChunkSize = 1024;

}  // namespace

QuorlSeqSrc* QuorlSeqSrcNew(const QuorlSeqSrcConstructorInfo* info) {
  if (!info || !info->constructor) return nullptr;
  auto* source = core_new<QuorlSeqSrc>();
  source->NewFnPtr = info->constructor;
  // The caller gets what the constructor function returns, not necessarily the record made here.
  return source->NewFnPtr(source, info->constructor_argument);
}

QuorlSeqSrc* QuorlSeqSrcFree(QuorlSeqSrc* source) {
  if (!source) return nullptr;
  __sfree(&source->InitErrorStr);
  // The record itself is freed below, so the delete function must leave it alone, and it can no
  // longer read the error text.
  QuorlSeqSrc* result = source->DeleteFnPtr ? source->DeleteFnPtr(source) : nullptr;
  __sfree(&source);
  return result;
}

QuorlSeqSrc* QuorlSeqSrcCopy(const QuorlSeqSrc* source) {
  if (!source) return nullptr;
  QuorlSeqSrc* copy = core_copy(source, 1);
  // Each record frees its own text, so the copy needs a separate one.
  copy->InitErrorStr = core_text(source->InitErrorStr);
  // Without a copy function both records go on sharing the same `DataStructure`.
  return copy->CopyFnPtr ? copy->CopyFnPtr(copy) : copy;
}

char* QuorlSeqSrcGetInitError(const QuorlSeqSrc* source) {
  return source ? core_text(source->InitErrorStr) : nullptr;
}

void QuorlSeqSrcSetNumberOfThreads(QuorlSeqSrc* source, int32_t count) {
  // This function is optional for a source; one without it ignores the thread count.
  if (source && source->SetNumberOfThreads)
    source->SetNumberOfThreads(source->DataStructure, count);
}

// Here and in the access functions below, neither the source nor its function pointer is checked:
// both must be there.
int32_t QuorlSeqSrcGetNumSeqs(const QuorlSeqSrc* source) {
  return source->GetNumSeqs(source->DataStructure, nullptr);
}

int32_t QuorlSeqSrcGetNumSeqsStats(const QuorlSeqSrc* source) {
  return source->GetNumSeqsStats(source->DataStructure, nullptr);
}

int32_t QuorlSeqSrcGetMaxSeqLen(const QuorlSeqSrc* source) {
  return source->GetMaxSeqLen(source->DataStructure, nullptr);
}

int32_t QuorlSeqSrcGetAvgSeqLen(const QuorlSeqSrc* source) {
  return source->GetAvgSeqLen(source->DataStructure, nullptr);
}

int64_t QuorlSeqSrcGetTotLen(const QuorlSeqSrc* source) {
  return source->GetTotLen(source->DataStructure, nullptr);
}

int64_t QuorlSeqSrcGetTotLenStats(const QuorlSeqSrc* source) {
  return source->GetTotLenStats(source->DataStructure, nullptr);
}

const char* QuorlSeqSrcGetName(const QuorlSeqSrc* source) {
  return source->GetName(source->DataStructure, nullptr);
}

bool QuorlSeqSrcGetIsProt(const QuorlSeqSrc* source) {
  return source->GetIsProt(source->DataStructure, nullptr);
}

int16_t QuorlSeqSrcGetSequence(const QuorlSeqSrc* source, QuorlSeqSrcGetSeqArg* arg) {
  return source->GetSequence(source->DataStructure, arg);
}

int32_t QuorlSeqSrcGetSeqLen(const QuorlSeqSrc* source, int32_t* oid) {
  // The ordinal id goes by address, in the argument slot that the getters for the whole source
  // fill with null.
  return source->GetSeqLen(source->DataStructure, oid);
}

void QuorlSeqSrcReleaseSequence(const QuorlSeqSrc* source, QuorlSeqSrcGetSeqArg* arg) {
  source->ReleaseSequence(source->DataStructure, arg);
}

void QuorlSeqSrcResetChunkIterator(const QuorlSeqSrc* source) {
  source->ResetChunkIterator(source->DataStructure);
}

QuorlSeqSrcIterator* QuorlSeqSrcIteratorNew() { return QuorlSeqSrcIteratorNewEx(0); }

QuorlSeqSrcIterator* QuorlSeqSrcIteratorNewEx(uint32_t chunk_size) {
  auto* iterator = core_new<QuorlSeqSrcIterator>();
  // A size of 0 asks for the default, so the list has room for 1024 ids.
  iterator->chunk_size = chunk_size != 0 ? chunk_size : kDefaultChunkSize;
  iterator->oid_list = core_array<int32_t>(iterator->chunk_size);
  // The list is still empty; this marker takes the place of an index into it.
  iterator->position = kFetchNewChunk;
  return iterator;
}

QuorlSeqSrcIterator* QuorlSeqSrcIteratorFree(QuorlSeqSrcIterator* iterator) {
  // Only the list needs the check, since reaching it reads the iterator.
  if (iterator) __sfree(&iterator->oid_list);
  __sfree(&iterator);
  return nullptr;
}

int32_t QuorlSeqSrcIteratorNext(const QuorlSeqSrc* source, QuorlSeqSrcIterator* iterator) {
  return source->IterNext(source->DataStructure, iterator);
}

}  // namespace quorl
