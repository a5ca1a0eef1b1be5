#include "search_api/report/subject_pruning.h"

#include "seqaccess/ids/seqid.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

bool same_subject(const SeqAlign* align, const SeqAlign* next) {
  return SeqIdComp(TxGetSubjectIdFromSeqAlign(align), TxGetSubjectIdFromSeqAlign(next)) ==
         SEQID_COMP_SAME;
}

FirstSubjects::FirstSubjects(SeqAlign* chain, int32_t count) {
  for (; chain && chain->next; chain = chain->next) {
    if (!same_subject(chain, chain->next) && --count <= 0) {
      last_ = chain;
      rest_ = std::exchange(chain->next, nullptr);
      return;
    }
  }
}

}  // namespace quorl
