#include "search_api/report/subject_pruning.h"

#include "objects/ids/seqid.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

bool same_subject(const SeqAlign* align, const SeqAlign* next) {
  return SeqIdComp(TxGetSubjectIdFromSeqAlign(align), TxGetSubjectIdFromSeqAlign(next)) ==
         SEQID_COMP_SAME;
}

QuorlPruneSapStruct QuorlPruneHitsFromSeqAlign(SeqAlign* chain, int32_t count) {
  QuorlPruneSapStruct first;
  for (; chain && chain->next; chain = chain->next) {
    if (!same_subject(chain, chain->next) && --count <= 0) {
      first.last_ = chain;
      first.rest_ = std::exchange(chain->next, nullptr);
      break;
    }
  }
  return first;
}

}  // namespace quorl
