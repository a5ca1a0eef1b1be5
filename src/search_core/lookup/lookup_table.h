// The word lookup table of a search: which words of the query (or of a profile database) occur, and
// where. It is built once before the subjects are scanned and only read from then on, by any number
// of threads; the profile table alone is written by its scan and serves one thread.
#pragma once

#include <cstddef>
#include <cstdint>

#include "search_core/engine/options.h"

namespace quorl {

class SubjectIndexes;       // lookup/subject_index.h
struct QuorlSequenceBlk;    // engine/sequence_block.h
struct QuorlSeqLoc;         // engine/locations.h
struct QuorlScoreBlk;       // stats/score_block.h
struct QuorlProfileDbInfo;  // lookup/profile_file.h
struct QuorlInitHitList;    // extend/hits/diagonals.h
struct Quorl_Message;       // engine/messages.h

// One word that query and subject share: the offsets of its first letter. For a profile table the
// first is an offset into the concatenated profiles and the second one into the query.
struct QuorlWordHit {
  int32_t query_offset;
  int32_t subject_offset;
};

// Fills the list with the seeds that a pre-built index has for one chunk of a subject. Returns the
// word size of the index, 0 when there are none.
using IndexedDbCallback = uint32_t (*)(void* lut, int32_t ordinal_id, int32_t chunk_index,
                                       QuorlInitHitList* init_hits);

struct LookupTableWrap {
  ELookupKind kind;
  void* lut;  // the table record of that kind, owned; null for eIndexedDbTable
  IndexedDbCallback indexed_db_callback;  // eIndexedDbTable only
};

// The table of a wrapper whose kind is known.
template <class Table>
Table* lookup_table(const LookupTableWrap* wrap) {
  return static_cast<Table*>(wrap->lut);
}

// Builds the table that the options ask for, complete with its scanner.
// `lookup_segments` are the unmasked ranges of the concatenated query; without any the table is
// empty and the search finds nothing. `rps_info` is used for a profile table only. A search with
// one-hit extensions of short queries may use the database's indexes. Returns 0, or a status with a
// message in `error_out`.
int16_t LookupTableWrapInit(QuorlSequenceBlk* query, const LookupTableOptions* lookup_options,
                            const QuorlQuerySetUpOptions* query_options,
                            const QuorlSeqLoc* lookup_segments, const QuorlScoreBlk* sbp,
                            LookupTableWrap** lookup_wrap_out, const QuorlProfileDbInfo* rps_info,
                            Quorl_Message** error_out, SubjectIndexes* subject_indexes = nullptr);
LookupTableWrap* LookupTableWrapFree(LookupTableWrap* lookup_wrap);  // always null

// Word hits that a scanner's output buffer must hold: any one word's hits always fit into it.
int32_t GetOffsetArraySize(const LookupTableWrap* lookup_wrap);
inline constexpr int32_t HIT_BUFFER_MARGIN = 4096;

int32_t iexp(int32_t x, int32_t n);  // x to the power of n, modulo 2^32
int32_t ilog2(int64_t x);            // index of the highest set bit; 0 for 0

// About how many words the ranges hold; `max_off_out` receives the largest range end.
int32_t EstimateNumTableEntries(const QuorlSeqLoc* ranges, int32_t* max_off_out);

// The lexicographically least de Bruijn sequence of order n over k digits, k^n bytes, written as
// the alphabet's letters or, without one, as the digits' values.
void debruijn(int32_t n, int32_t k, uint8_t* output, const uint8_t* alphabet);

}  // namespace quorl
