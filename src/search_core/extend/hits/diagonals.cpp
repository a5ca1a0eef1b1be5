#include "search_core/extend/hits/diagonals.h"

#include <algorithm>

#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/stats/parameters.h"

namespace quorl {
namespace {

// Positions start anew before they reach the 31 bits that a diagonal has for them.
constexpr int32_t kLastOffset = (1 << 29) - 1;

constexpr size_t kFirstHits = 100;
constexpr size_t kFirstCells = 256;

int compare(int32_t a, int32_t b) { return a < b ? -1 : a > b; }

std::unique_ptr<QuorlDiagTable> make_diag_table(int32_t query_length, int32_t window) {
  auto table = std::make_unique<QuorlDiagTable>();
  table->length = 1;
  while (table->length < query_length + window) table->length *= 2;
  table->mask = table->length - 1;
  table->offset = table->window = window;
  table->multiple_hits = window > 0;
  table->hit_levels = large_vector<DiagEntry>(table->length);
  if (window != 0) table->hit_lengths.resize(table->length);
  return table;
}

std::unique_ptr<QuorlDiagHash> make_diag_hash(int32_t window) {
  auto hash = std::make_unique<QuorlDiagHash>();
  hash->offset = hash->window = window;
  hash->backbone.resize(QuorlDiagHash::kBuckets);
  hash->chain.reserve(kFirstCells);
  hash->chain.resize(1);
  return hash;
}

}  // namespace

QuorlInitHitList* QUORL_InitHitListNew() {
  auto* list = new QuorlInitHitList();
  list->hits.reserve(kFirstHits);
  return list;
}

QuorlInitHitList* QUORL_InitHitListFree(QuorlInitHitList* list) {
  delete list;
  return nullptr;
}

void QuorlInitHitListReset(QuorlInitHitList* list) { list->hits.clear(); }

void QuorlInitHitListMove(QuorlInitHitList* destination, QuorlInitHitList* source) {
  destination->hits = std::move(source->hits);
  source->hits.clear();
}

void QUORL_SaveInitialHit(QuorlInitHitList* list, int32_t query_offset, int32_t subject_offset,
                          const std::optional<QuorlUngappedHit>& ungapped) {
  list->hits.push_back({query_offset, subject_offset, ungapped});
}

void QuorlSaveInitHsp(QuorlInitHitList* list, int32_t query_start, int32_t subject_start,
                      int32_t query_offset, int32_t subject_offset, int32_t length, int32_t score) {
  QUORL_SaveInitialHit(list, query_offset, subject_offset,
                       QuorlUngappedHit{query_start, subject_start, length, score});
}

int score_compare_match(const QuorlInitialHit& a, const QuorlInitialHit& b) {
  if (!a.ungapped || !b.ungapped) return compare(!a.ungapped, !b.ungapped);
  if (int order = compare(b.ungapped->score, a.ungapped->score)) return order;
  if (int order = compare(a.ungapped->subject_start, b.ungapped->subject_start)) return order;
  if (int order = compare(b.ungapped->length, a.ungapped->length)) return order;
  return compare(a.ungapped->query_start, b.ungapped->query_start);
}

void Quorl_InitHitListSortByScore(QuorlInitHitList* list) {
  if (Quorl_InitHitListIsSortedByScore(list)) return;
  std::stable_sort(list->hits.begin(), list->hits.end(),
                   [](const auto& a, const auto& b) { return score_compare_match(a, b) < 0; });
}

bool Quorl_InitHitListIsSortedByScore(const QuorlInitHitList* list) {
  return std::is_sorted(list->hits.begin(), list->hits.end(),
                        [](const auto& a, const auto& b) { return score_compare_match(a, b) < 0; });
}

int16_t QuorlExtendWordNew(int32_t query_length, const QuorlInitialWordParameters* word_params,
                           QuorlExtendWord** extend_word_out) {
  auto extend_word = std::make_unique<QuorlExtendWord>();
  const int32_t window = word_params->options->window;
  if (word_params->use_diag_hash) {
    extend_word->diag_hash = make_diag_hash(window);
  } else {
    extend_word->diag_table = make_diag_table(query_length, window);
  }
  *extend_word_out = extend_word.release();
  return 0;
}

QuorlExtendWord* QuorlExtendWordFree(QuorlExtendWord* extend_word) {
  delete extend_word;
  return nullptr;
}

int16_t Quorl_ExtendWordExit(QuorlExtendWord* extend_word, int32_t subject_length) {
  if (!extend_word) return -1;
  if (QuorlDiagTable* table = extend_word->diag_table.get()) {
    if (table->offset < kLastOffset) {
      table->offset += subject_length + table->window;
    } else {
      table->offset = table->window;
      std::fill(table->hit_levels.begin(), table->hit_levels.end(), DiagEntry{});
      std::fill(table->hit_lengths.begin(), table->hit_lengths.end(), uint8_t{0});
      std::fill(table->hsp_ends.begin(), table->hsp_ends.end(), 0);
    }
  }
  if (QuorlDiagHash* hash = extend_word->diag_hash.get()) {
    if (hash->offset < kLastOffset) {
      hash->offset += subject_length + hash->window;
    } else {
      hash->offset = hash->window;
      std::fill(hash->backbone.begin(), hash->backbone.end(), 0);
      hash->chain.resize(1);
    }
  }
  return 0;
}

}  // namespace quorl
