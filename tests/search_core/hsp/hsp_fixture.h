// Short ways to make HSPs and lists of them.
#pragma once

#include <vector>

#include "search_core/hsp/hsp_list.h"

namespace quorl::testing {

// Tests fill this in by position: score, query range, subject range, then context and frame where
// they matter.
struct Box {
  int32_t score;
  int32_t q_start, q_end;
  int32_t s_start, s_end;
  int32_t context = 0;
  int16_t subject_frame = 0;
};

// The start of both ranges also serves as the seed, which tests can use to see whose seed survives
// a merge.
inline Quorl_HSP* new_hsp(const Box& box) {
  Quorl_HSP* hsp = nullptr;
  Quorl_HSPInit(box.q_start, box.q_end, box.s_start, box.s_end, box.q_start, box.s_start,
                box.context, 0, box.subject_frame, box.score, nullptr, &hsp);
  return hsp;
}

// The list takes over the HSPs; with a limit it may keep fewer than it was given.
inline Quorl_HSPList* new_list(int32_t oid, const std::vector<Box>& boxes, int32_t max_hsps = 0) {
  Quorl_HSPList* list = Quorl_HSPListNew(max_hsps);
  list->oid = oid;
  for (const Box& box : boxes) Quorl_HSPListSaveHSP(list, new_hsp(box));
  return list;
}

// A null list gives no scores.
inline std::vector<int32_t> scores(const Quorl_HSPList* list) {
  std::vector<int32_t> result;
  for (int32_t i = 0; list && i < list->hsp_count; ++i) result.push_back(list->hsps[i]->score);
  return result;
}

}  // namespace quorl::testing
