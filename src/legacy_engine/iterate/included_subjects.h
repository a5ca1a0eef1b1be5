// The subjects of an alignment list, and which of them belong to the family that an iterated search
// builds its profile from.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "objects/forward.h"
#include "search_core/pssm/pssm.h"

namespace quorl {

struct QuorlSearchBlk;

// The alignments with one subject, which follow each other in the list.
struct AlignedSubject {
  const SeqId* id;  // of the first one
  const SeqAlign* first;
  int32_t count;
  double best_evalue;
};
std::vector<AlignedSubject> aligned_subjects(const SeqAlign* alignments);

// 10 when the alignment has none.
double getEvalueFromSeqAlign(const SeqAlign& alignment);

// The ordinal ids of the subjects whose best e-value lies below the search's inclusion e-value, in
// order.
std::vector<int32_t> findThreshSequences(const QuorlSearchBlk& search,
                                         const std::vector<AlignedSubject>& subjects);

// The query and the included subjects as rows over the query's positions. Where alignments of one
// subject overlap the first one counts.
PSIMsa posDemographics(const QuorlSearchBlk& search, const std::vector<AlignedSubject>& subjects);

}  // namespace quorl
