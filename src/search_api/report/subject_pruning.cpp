#include "search_api/report/subject_pruning.h"

#include "align/alignment_edits.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

bool same_subject(const SeqAlign* align, const SeqAlign* next) {
  return has_same_spelling(TxGetSubjectIdFromSeqAlign(align), TxGetSubjectIdFromSeqAlign(next));
}

QuorlPruneSapStruct QuorlPruneHitsFromSeqAlign(SeqAlign* chain, int32_t count) {
  QuorlPruneSapStruct first;
  for (; chain && chain->next; chain = chain->next) {
    if (!same_subject(chain, chain->next) && --count <= 0) {
      first.end_behind(chain);
      break;
    }
  }
  return first;
}

QuorlPruneSapStruct first_query(SeqAlign* chain) {
  QuorlPruneSapStruct first;
  const SeqId* query = TxGetQueryIdFromSeqAlign(chain);
  const auto is_other = [query](const SeqAlign* next) {
    return !SeqIdMatch(query, TxGetQueryIdFromSeqAlign(next));
  };
  while (chain->next && !is_other(chain->next)) chain = chain->next;
  if (chain->next) first.end_behind(chain);
  return first;
}

int32_t GetSeqAlignCount(const SeqAlign* chain) {
  int32_t subjects = 0;
  for (const SeqAlign* previous = nullptr; chain; previous = chain, chain = chain->next) {
    subjects += !previous || !same_subject(previous, chain);
  }
  return subjects;
}

SeqAlign* GetPrivateSeqAlign(const SeqAlign* chain, int32_t count, int32_t* copied) {
  ListBuilder<SeqAlignSetFree, SeqAlign> copies;
  *copied = 0;
  for (const SeqAlign* previous = nullptr; chain; previous = chain, chain = chain->next) {
    const bool is_next_subject = !previous || !same_subject(previous, chain);
    if (is_next_subject && *copied == count) break;
    *copied += is_next_subject;
    copies.append(SeqAlignDup(chain));
  }
  return copies.release();
}

}  // namespace quorl
