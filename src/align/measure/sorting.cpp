#include "align/measure/sorting.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "align/alignment_access.h"
#include "align/scores.h"
#include "objects/general.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

struct FoundScores {
  int32_t score;
  double evalue;
};
FoundScores scores_of(const SeqAlign& align) {
  FoundScores found;
  double bits;
  int32_t number;
  GetScoreAndEvalue(&align, &found.score, &bits, &found.evalue, &number);
  return found;
}

struct Keyed {
  SeqAlign* align;
  double key;
};

SeqAlign* linked(const std::vector<Keyed>& order) {
  SeqAlign* head = nullptr;
  SeqAlign** end = &head;
  for (const Keyed& entry : order) {
    *end = entry.align;
    end = &entry.align->next;
  }
  *end = nullptr;
  return head;
}

// The highest key first or, with `ascending`, the lowest.
template <class Key>
SeqAlign* sorted(SeqAlign* aligns, bool ascending, Key key_of) {
  std::vector<Keyed> order;
  for (SeqAlign& align : each(aligns)) order.push_back({&align, double(key_of(align))});
  heap_sort(order,
            [](const Keyed& a, const Keyed& b) { return (a.key < b.key) - (a.key > b.key); });
  if (ascending) std::ranges::reverse(order);
  return linked(order);
}

double bits_of(double score, int32_t scale) {
  constexpr double kLambda = 1.37, kMinusLogK = 0.341082849178896;
  const double bits = (kLambda * score / std::max(scale, 1) + kMinusLogK) / std::numbers::ln2;
  return std::max(bits, 0.0);
}
double evalue_of(double bits, double search_space, double smallest_bits) {
  return bits > smallest_bits ? search_space / std::exp2(bits) : search_space;
}

Score* new_score(const char* name, uint8_t kind) {
  Score* score = ScoreNew();
  score->id = new_text_id(name);
  score->choice = kind;
  return score;
}
Score* integer_score(const char* name, int32_t value) {
  Score* score = new_score(name, SCORE_INT);
  score->value.int_value = value;
  return score;
}
Score* real_score(const char* name, double value) {
  Score* score = new_score(name, SCORE_REAL);
  score->value.real_value = value;
  return score;
}

}  // namespace

SeqAlign* SeqAlignSort(SeqAlign* aligns,
                       const std::function<int(const SeqAlign*, const SeqAlign*)>& compare) {
  std::vector<Keyed> order;
  for (SeqAlign& align : each(aligns)) order.push_back({&align, 0});
  heap_sort(order, [&](const Keyed& a, const Keyed& b) { return compare(a.align, b.align); });
  return linked(order);
}

SeqAlign* SeqAlignSortByLength(SeqAlign* aligns) {
  return sorted(aligns, false, [](const SeqAlign& align) { return SeqAlignLength(&align); });
}

SeqAlign* SeqAlignSortByScore(SeqAlign* aligns) {
  return sorted(aligns, false, [](const SeqAlign& align) { return scores_of(align).score; });
}

SeqAlign* SeqAlignSortByEvalue(SeqAlign* aligns) {
  return sorted(aligns, true, [](const SeqAlign& align) { return scores_of(align).evalue; });
}

SeqAlign* SeqAlignSortByStart(SeqAlign* aligns, int16_t row) {
  return sorted(aligns, true, [row](const SeqAlign& align) { return SeqAlignStart(&align, row); });
}

SeqAlign* SeqAlignSortByRegion(SeqAlign* aligns, int16_t row) {
  return sorted(aligns, true, [row](const SeqAlign& align) {
    const SeqId* id = align.segtype == SEGS_DENSEG ? SeqAlignId(&align, row) : nullptr;
    AlignedRange range;
    uint8_t strand;
    const bool found = id && SeqAlignStartStopById(&align, id, &range, &strand);
    return found ? int32_t((int64_t{range.start} + range.stop) / 2) : -1;
  });
}

SeqAlign* find_best_align(SeqAlign* aligns, int32_t* best_score) {
  SeqAlign* best = nullptr;
  *best_score = 0;
  for (SeqAlign& align : each(aligns)) {
    const int32_t score = scores_of(align).score;
    if (score <= *best_score) continue;
    *best_score = score;
    best = &align;
  }
  return best;
}

Score* MakeQuorlnStyleScore(int32_t score, double search_space, int32_t scale) {
  const double bits = bits_of(score, scale);
  Score* first = integer_score("score", score);
  first->next = real_score("e_value", evalue_of(bits, search_space, 0.0001));
  first->next->next = real_score("bit_score", bits);
  return first;
}

SeqAlign* SeqAlignScoreFix(SeqAlign* align, double score, double search_space, int32_t scale) {
  if (!align) return nullptr;
  if (!align->score) {
    align->score = MakeQuorlnStyleScore(int32_t(score), search_space, scale);
    return align;
  }
  bool has_evalue = false, has_score = false, has_bits = false;
  for (Score& own : each(align->score)) {
    if (!own.id) own.id = ObjectIdNew();
    if (!own.id->str) own.id->str = Qel_StringSave("unknown");
    const std::string_view name = own.id->str;
    has_evalue |= name == "e_value" || name == "sum_e";
    has_bits |= name == "bit_score";
    if (name == "score") {
      has_score = true;
      score = own.value.int_value;
    }
  }
  const double bits = bits_of(score, scale);
  const double evalue = evalue_of(bits, search_space, 0.00001);
  if (!has_score) ScoreAdd(&align->score, integer_score("score", int32_t(score)));
  if (!has_evalue) {
    ScoreAdd(&align->score, real_score("e_value", evalue));
    ScoreAdd(&align->score, real_score("sum_e", evalue));
  }
  if (!has_bits) ScoreAdd(&align->score, real_score("bit_score", bits));
  return align;
}

}  // namespace quorl
