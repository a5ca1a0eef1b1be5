// The profiles of ASN.1 score matrix records, as a profile database takes them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "objects/score_matrix.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// What records need not say.
struct ScorematDefaults {
  std::string matrix;
  int32_t gap_open, gap_extend;
  double scale;  // of scores that are computed from frequencies; used as a whole number
};

struct ScorematProfile {
  std::string matrix;  // behind the scores
  int32_t gap_open, gap_extend;
  int32_t scale;           // of the scores
  double K;                // of gapped alignments
  SQuorlScoreMatrix rows;  // 28 scores for each letter of the query

  int32_t length() const { return static_cast<int32_t>(rows.row_count()); }
};

// The sequence that a record's profile was made for; null when it has none.
Bioseq* query_of(const Pssm& pssm);

// The scores of a record, which are computed when it only has frequencies. `numbers` are what was
// read beside it. None after a message.
std::optional<ScorematProfile> make_profile(const PssmWithParameters& record,
                                            const PssmNumbers& numbers,
                                            const ScorematDefaults& defaults);

}  // namespace quorl
