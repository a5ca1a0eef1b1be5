// Sum statistics where several queries are searched together.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlHitSavingParameters;
struct QuorlInitialWordParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct Quorl_HSPList;

// Links the HSPs of a subject, those of each query by the cutoffs that it has when it is searched
// alone.
struct QueryLinking {
  QuorlProgramNumber program;
  const QuorlQueryInfo* query_info;
  const QuorlScoreBlk* sbp;
  const QuorlInitialWordParameters* word_params;
  QuorlHitSavingParameters* hit_params;  // with linking parameters, whose cutoffs change
  bool gapped;
  int64_t db_length;

  // The length is in nucleotides for a translated subject.
  void link(Quorl_HSPList* list, int32_t subject_length) const;

 private:
  void set_cutoffs(int32_t query, int32_t subject_length) const;
};

}  // namespace quorl
