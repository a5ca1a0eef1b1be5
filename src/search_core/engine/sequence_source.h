// Where subjects come from. The engine asks a QuorlSeqSrc for its size, for the next ordinal ids
// and for one subject after another; a database or a list of sequences stands behind it.
//
// An implementation fills every slot from GetNumSeqs to ResetChunkIterator. Threads share a source:
// only the hand-out of chunks touches shared state, and the implementation locks it.
#pragma once

#include <cstdint>

#include "search_core/engine/sequence_block.h"

namespace quorl {

struct QuorlSeqSrc;

// Answers of a source.
inline constexpr int32_t kSeqSrcSuccess = 0;
inline constexpr int32_t kSeqSrcEnd = -1;  // no more subjects, or an ordinal id beyond the last
inline constexpr int32_t kSeqSrcError = -2;

// How a subject is wanted.
enum : int32_t {
  kEncodingStored = 0,   // proteins as they are, nucleotides packed four a byte
  kEncodingQuorlna = 1,  // a base a byte; `sequence` follows the leading sentinel
  kEncodingZorv4na = 2,  // a base a byte as a set of bases; `sequence` is the buffer's start
  kEncodingPacked = 3,   // names packed nucleotides to the translation routines
};

struct QuorlSeqSrcGetSeqArg {
  int32_t oid;
  int32_t encoding;       // kEncoding...
  bool whole_sequence;    // the traceback asks again because it needs all of the subject
  bool traceback_fetch;   // the traceback asks
  QuorlSequenceBlk* seq;  // made by the source when null, else reused; freed by the caller
  // Of an unpacked nucleotide only these stretches are wanted; all of it when there are none. The
  // source may give the block only these parts, with kFenceCode beside each.
  const SSeqRange* wanted;
  uint32_t wanted_count;
};

enum : int32_t { kOidList = 0, kOidRange = 1 };
inline constexpr uint32_t kFetchNewChunk = UINT32_MAX;

// One thread's share of the ordinal ids.
struct QuorlSeqSrcIterator {
  int32_t kind;         // kOidList or kOidRange, set with each chunk
  int32_t* oid_list;    // chunk_size elements, owned
  int32_t range_start;  // first id of the chunk
  int32_t range_end;    // one past its last
  uint32_t position;    // next index into oid_list, next id of the range, or kFetchNewChunk
  uint32_t chunk_size;  // ids wanted; a list may lower it to what it got
};

using SeqSrcConstructor = QuorlSeqSrc* (*)(QuorlSeqSrc*, void* argument);
using SeqSrcDestructor = QuorlSeqSrc* (*)(QuorlSeqSrc*);
using SeqSrcCopier = QuorlSeqSrc* (*)(QuorlSeqSrc*);
using SeqSrcSetThreads = void (*)(void* data, int32_t count);
using SeqSrcGetInt4 = int32_t (*)(void* data, void*);
using SeqSrcGetInt8 = int64_t (*)(void* data, void*);
using SeqSrcGetText = const char* (*)(void* data, void*);
using SeqSrcGetBool = bool (*)(void* data, void*);
using SeqSrcGetSequenceFn = int16_t (*)(void* data, QuorlSeqSrcGetSeqArg*);
using SeqSrcReleaseSequenceFn = void (*)(void* data, QuorlSeqSrcGetSeqArg*);
using SeqSrcIterNextFn = int32_t (*)(void* data, QuorlSeqSrcIterator*);
using SeqSrcResetFn = void (*)(void* data);

struct QuorlSeqSrc {
  SeqSrcConstructor NewFnPtr;
  SeqSrcDestructor DeleteFnPtr;
  SeqSrcCopier CopyFnPtr;  // gives a copied record data of its own
  SeqSrcSetThreads SetNumberOfThreads;
  SeqSrcGetInt4 GetNumSeqs;
  SeqSrcGetInt4 GetNumSeqsStats;  // for the statistics
  SeqSrcGetInt4 GetMaxSeqLen;
  SeqSrcGetInt4 GetAvgSeqLen;
  SeqSrcGetInt8 GetTotLen;
  SeqSrcGetInt8 GetTotLenStats;  // for the statistics
  SeqSrcGetText GetName;
  SeqSrcGetBool GetIsProt;
  SeqSrcGetSequenceFn GetSequence;
  SeqSrcGetInt4 GetSeqLen;  // its second argument is the address of an ordinal id
  SeqSrcReleaseSequenceFn ReleaseSequence;
  SeqSrcIterNextFn IterNext;
  SeqSrcResetFn ResetChunkIterator;
  void* DataStructure;  // the implementation's, first argument of the slots
  char* InitErrorStr;   // owned; null when the source is usable
};

struct QuorlSeqSrcConstructorInfo {
  SeqSrcConstructor constructor;
  void* constructor_argument;
};

QuorlSeqSrc* QuorlSeqSrcNew(const QuorlSeqSrcConstructorInfo* info);
QuorlSeqSrc* QuorlSeqSrcFree(QuorlSeqSrc* source);
QuorlSeqSrc* QuorlSeqSrcCopy(const QuorlSeqSrc* source);
char* QuorlSeqSrcGetInitError(const QuorlSeqSrc* source);  // a copy that the caller frees, or null

void QuorlSeqSrcSetNumberOfThreads(QuorlSeqSrc* source, int32_t count);
int32_t QuorlSeqSrcGetNumSeqs(const QuorlSeqSrc* source);
int32_t QuorlSeqSrcGetNumSeqsStats(const QuorlSeqSrc* source);
int32_t QuorlSeqSrcGetMaxSeqLen(const QuorlSeqSrc* source);
int32_t QuorlSeqSrcGetAvgSeqLen(const QuorlSeqSrc* source);
int64_t QuorlSeqSrcGetTotLen(const QuorlSeqSrc* source);
int64_t QuorlSeqSrcGetTotLenStats(const QuorlSeqSrc* source);
const char* QuorlSeqSrcGetName(const QuorlSeqSrc* source);
bool QuorlSeqSrcGetIsProt(const QuorlSeqSrc* source);
int16_t QuorlSeqSrcGetSequence(const QuorlSeqSrc* source, QuorlSeqSrcGetSeqArg* arg);
int32_t QuorlSeqSrcGetSeqLen(const QuorlSeqSrc* source, int32_t* oid);
void QuorlSeqSrcReleaseSequence(const QuorlSeqSrc* source, QuorlSeqSrcGetSeqArg* arg);
void QuorlSeqSrcResetChunkIterator(const QuorlSeqSrc* source);

QuorlSeqSrcIterator* QuorlSeqSrcIteratorNew();
QuorlSeqSrcIterator* QuorlSeqSrcIteratorNewEx(uint32_t chunk_size);  // 0: 1024 ids
QuorlSeqSrcIterator* QuorlSeqSrcIteratorFree(QuorlSeqSrcIterator* iterator);
int32_t QuorlSeqSrcIteratorNext(const QuorlSeqSrc* source, QuorlSeqSrcIterator* iterator);

// What an implementation fills its record with: _QuorlSeqSrcImpl_SetGetTotLen(source, function).
#define QUORL_SEQSRC_ACCESSORS(Type, Field)                                  \
  inline Type _QuorlSeqSrcImpl_Get##Field(const QuorlSeqSrc* source) {       \
    return source ? source->Field : nullptr;                                 \
  }                                                                          \
  inline void _QuorlSeqSrcImpl_Set##Field(QuorlSeqSrc* source, Type value) { \
    if (source) source->Field = value;                                       \
  }
QUORL_SEQSRC_ACCESSORS(SeqSrcConstructor, NewFnPtr)
QUORL_SEQSRC_ACCESSORS(SeqSrcDestructor, DeleteFnPtr)
QUORL_SEQSRC_ACCESSORS(SeqSrcCopier, CopyFnPtr)
QUORL_SEQSRC_ACCESSORS(SeqSrcSetThreads, SetNumberOfThreads)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetInt4, GetNumSeqs)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetInt4, GetNumSeqsStats)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetInt4, GetMaxSeqLen)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetInt4, GetAvgSeqLen)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetInt8, GetTotLen)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetInt8, GetTotLenStats)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetText, GetName)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetBool, GetIsProt)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetSequenceFn, GetSequence)
QUORL_SEQSRC_ACCESSORS(SeqSrcGetInt4, GetSeqLen)
QUORL_SEQSRC_ACCESSORS(SeqSrcReleaseSequenceFn, ReleaseSequence)
QUORL_SEQSRC_ACCESSORS(SeqSrcIterNextFn, IterNext)
QUORL_SEQSRC_ACCESSORS(SeqSrcResetFn, ResetChunkIterator)
QUORL_SEQSRC_ACCESSORS(void*, DataStructure)
QUORL_SEQSRC_ACCESSORS(char*, InitErrorStr)
#undef QUORL_SEQSRC_ACCESSORS

}  // namespace quorl
