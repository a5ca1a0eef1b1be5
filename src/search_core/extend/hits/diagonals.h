// What the word finders remember of one subject: where each diagonal was last hit and how far it
// was extended (QuorlExtendWord), and the initial hits they found (QuorlInitHitList). Each search
// thread has one of both for the whole search.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "search_core/lookup/listed_flanks.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/stats/score_table.h"

namespace quorl {

class FlankScores;                  // extend/hits/indexed_words.h
struct QuorlInitialWordParameters;  // stats/parameters.h
struct QuorlQueryInfo;              // engine/sequence_block.h
struct QuorlUngappedStats;          // engine/messages.h

// ---- Initial hits

// The stretch [query_start, query_start + length) of the concatenated query against as many letters
// of the subject.
struct QuorlUngappedHit {
  int32_t query_start;
  int32_t subject_start;
  int32_t length;
  int32_t score;
};

struct QuorlInitialHit {
  int32_t query_offset;  // of the word, in the concatenated query
  int32_t subject_offset;
  std::optional<QuorlUngappedHit> ungapped;  // none when no ungapped extension was done
};

struct QuorlInitHitList {
  std::vector<QuorlInitialHit> hits;
};

QuorlInitHitList* QUORL_InitHitListNew();
QuorlInitHitList* QUORL_InitHitListFree(QuorlInitHitList* list);  // always null
void QuorlInitHitListReset(QuorlInitHitList* list);               // empties it, keeps its memory
void QuorlInitHitListMove(QuorlInitHitList* destination, QuorlInitHitList* source);

void QUORL_SaveInitialHit(QuorlInitHitList* list, int32_t query_offset, int32_t subject_offset,
                          const std::optional<QuorlUngappedHit>& ungapped);
void QuorlSaveInitHsp(QuorlInitHitList* list, int32_t query_start, int32_t subject_start,
                      int32_t query_offset, int32_t subject_offset, int32_t length, int32_t score);

// The order of initial hits: negative when `a` comes first. The best score first, then the smaller
// subject start, the longer one, the smaller query start; hits without ungapped alignment last.
int score_compare_match(const QuorlInitialHit& a, const QuorlInitialHit& b);
void Quorl_InitHitListSortByScore(QuorlInitHitList* list);
bool Quorl_InitHitListIsSortedByScore(const QuorlInitHitList* list);

// ---- Diagonals

// The last event of a diagonal, in one number. Positions are subject offsets plus the table's
// `offset`, which moves on from subject to subject, so that whatever an earlier subject left lies
// out of reach. What position and flag mean is up to the word finder; all zero is a diagonal
// without hits.
struct DiagEntry {
  int32_t value;  // twice the position, plus 1 with the flag

  static DiagEntry at(int32_t position, bool flag) { return {2 * position + flag}; }
  int32_t position() const { return value >> 1; }
  bool flag() const { return value & 1; }
};

struct QuorlDiagTable {
  std::vector<DiagEntry> hit_levels;  // a power of two: at least the query's length + window
  std::vector<uint8_t> hit_lengths;   // length of the last unsaved hit; empty for window 0
  std::vector<int32_t> hsp_ends;      // HitRules::kOlder: words before it lie in the last HSP
  std::vector<uint32_t> extensions;   // counted by query offset, unless it is empty
  int32_t length;                     // entries of hit_levels
  int32_t mask;                       // length - 1: diagonal AND mask is its entry
  int32_t offset;
  int32_t window;      // of the two-hit method, in letters
  bool multiple_hits;  // two hits are needed for an extension

  int32_t index(const QuorlWordHit& hit) const {
    return (hit.query_offset - hit.subject_offset) & mask;
  }
  DiagEntry& at(const QuorlWordHit& hit) { return hit_levels[index(hit)]; }
};

struct DiagChainCell {
  int32_t diag;  // subject offset minus query offset
  int32_t level : 31;
  uint32_t hit_saved : 1;
  int32_t hit_len;  // length of the last unsaved hit, 0 once a hit was saved
  int32_t next;     // index of the next cell of the bucket, 0 at the end
};

// The diagonals of long nucleotide queries: only those that were hit take memory.
struct QuorlDiagHash {
  static constexpr int32_t kBuckets = 8192;
  // Neighbouring diagonals fall into neighbouring buckets.
  static uint32_t bucket(int32_t diag) { return static_cast<uint32_t>(diag) % kBuckets; }

  std::vector<int32_t> backbone;     // index of the first cell of each bucket's chain, 0 for none
  std::vector<DiagChainCell> chain;  // cell 0 is never used
  int32_t offset;
  int32_t window;
};

// What ContextCutoffs has found out about the cutoffs of all contexts. It serves subject after
// subject, for there may be a thousand short queries; whoever changes the cutoffs clears it.
struct ContextIndex {
  // Over the contexts with letters.
  struct Limits {
    int32_t lowest_cutoff = INT32_MAX;
    int32_t lowest_xdrop = INT32_MAX, highest_xdrop = 0;
  };
  std::vector<int32_t> contexts;  // of some query offsets
  std::vector<int8_t> xdrops;     // of each query offset
  std::optional<Limits> limits;

  void clear() {
    contexts.clear();
    xdrops.clear();
    limits.reset();
  }
};

// What the bases beside a nucleotide word must allow.
struct NeededFlanks {
  int32_t gain;  // in score
  PossibleFlanks possible;
};

// Either the table or the hash is there.
struct QuorlExtendWord {
  std::unique_ptr<QuorlDiagTable> diag_table;
  std::unique_ptr<QuorlDiagHash> diag_hash;
  ContextIndex context_index;
  std::shared_ptr<const FlankScores> flank_scores;  // of a nucleotide search, once it needs them
  std::optional<NeededFlanks> needed_flanks;        // that follow from them
  std::vector<QuorlWordHit> late_room;  // for word hits, where the given room is too small
  int32_t thread_count = 1;             // that may search the next subject together
};

// Hits of many diagonals wait together to be extended. With a table for fewer letters most others
// would have to wait for them.
inline constexpr int32_t kFewestTableLetters = 1 << 12;

// `query_length` is that of the concatenated query, or more. Returns 0.
int16_t QuorlExtendWordNew(int32_t query_length, const QuorlInitialWordParameters* word_params,
                           QuorlExtendWord** extend_word_out);
QuorlExtendWord* QuorlExtendWordFree(QuorlExtendWord* extend_word);  // always null

// To be called after the last hit of a subject (or of a chunk of one). -1 for null, else 0.
int16_t Quorl_ExtendWordExit(QuorlExtendWord* extend_word, int32_t subject_length);

// ---- The form of every word finder

// What it looks with.
struct WordFinderInput {
  const QuorlSequenceBlk* query = nullptr;
  const QuorlQueryInfo* query_info = nullptr;
  const LookupTableWrap* lookup_wrap = nullptr;
  ScoreRows matrix = {};
  const QuorlInitialWordParameters* word_params = nullptr;
  QuorlExtendWord* extend_word = nullptr;     // of this thread
  std::span<QuorlWordHit> offset_pairs = {};  // room for as many as GetOffsetArraySize tells
};

// Finds the initial hits of one subject, sorted by score, and adds to the statistics (which may be
// null). Returns 0.
using WordFinderRoutine = int16_t (*)(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                                      QuorlInitHitList* init_hits,
                                      QuorlUngappedStats* ungapped_stats);

}  // namespace quorl
