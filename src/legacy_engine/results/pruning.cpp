/*
 * Splits a chain of alignments into those kept and those dropped, by the subject's kx number or by
 * e-value. Both parts are built as owned lists, so the dropped ones are freed on return while the
 * kept ones are released to the caller. The order of the alignments is preserved.
 */
#include "legacy_engine/results/pruning.h"

#include <algorithm>
#include <optional>

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "search_api/hit_alignments.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

using Alignments = ListBuilder<SeqAlignSetFree, SeqAlign>;

// The kx of the subject, from its record when the alignment names it by something else.
std::optional<int32_t> subject_kx(const SeqAlign& align) {
  const SeqId* id = SeqAlignId(&align, 1);
  if (!id) return std::nullopt;
  if (id->choice == SEQID_KX) return id->data.int_value;
  const Owned<Bioseq, BioseqUnlock> subject(BioseqLockById(id));
  // The best identifier may be of another kind when the record has no kx, hence the second look at
  // its choice. The number is copied out before the record is unlocked.
  const SeqId* best = subject ? SeqIdFindBest(subject->id, SEQID_KX) : nullptr;
  if (!best || best->choice != SEQID_KX) return std::nullopt;
  return best->data.int_value;
}

}  // namespace

SeqAlign* QuorlPruneSeqAlignByKxList(SeqAlign* aligns, std::vector<int32_t> kxs) {
  // The search in the list is binary and would miss numbers in an unsorted one.
  std::ranges::sort(kxs);
  return QuorlPruneSeqAlignBySortedKxList(aligns, kxs);
}

SeqAlign* QuorlPruneSeqAlignBySortedKxList(SeqAlign* aligns, std::span<const int32_t> kxs) {
  Alignments kept, dropped;
  for (SeqAlign& align : each(aligns)) {
    align.next = nullptr;
    const std::optional<int32_t> kx = subject_kx(align);
    // An alignment whose subject has no kx is dropped too.
    const bool is_listed = kx && std::ranges::binary_search(kxs, *kx);
    (is_listed ? kept : dropped).append(&align);
  }
  return kept.release();
}

SeqAlign* QuorlPruneSeqAlignByEvalueRange(SeqAlign* aligns, double lowest, double highest) {
  Alignments kept, dropped;
  const SeqId* too_good = nullptr;  // subject of the first one dropped since the last one kept
  for (SeqAlign& align : each(aligns)) {
    align.next = nullptr;
    int32_t score, number;
    double bit_score, evalue;
    GetScoreAndEvalue(&align, &score, &bit_score, &evalue, &number);
    const SeqId* subject = SeqAlignId(&align, 1);
    if (evalue < lowest || evalue > highest) {
      // The pointer leads into a dropped alignment, which lives until the function returns. With
      // `lowest` 1e-10 and e-values 1e-50, 1e-20 and 1e-5 for one subject, the first is remembered
      // and the third gets the warning.
      if (evalue < lowest && !too_good) too_good = subject;
      dropped.append(&align);
      continue;
    }
    if (too_good && SeqIdMatch(too_good, subject)) {
      MakeQuorlScore(&align.score, "warning", lowest, 0);
    }
    // Each alignment kept ends the run of dropped ones, so a warning never reaches past it.
    too_good = nullptr;
    kept.append(&align);
  }
  return kept.release();
}

}  // namespace quorl
