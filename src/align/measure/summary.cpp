#include "align/measure/summary.h"

#include <algorithm>
#include <climits>

#include "align/alignment_edits.h"
#include "align/measure/selection.h"
#include "align/measure/windows.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"

namespace quorl {

SalpStatsResults SeqAlignStats(const SeqAlign* align, const SalpStatsInputBlock& wanted,
                               Bioseq* query, Bioseq* subject) {
  SalpStatsResults results;
  if (!align) return results;
  const bool is_set = align->segtype == SEGS_DISC;
  const SeqAlign* first = is_set ? static_cast<const SeqAlign*>(align->segs) : align;
  if (!first) return results;
  SeqAlign alone = *first;  // only a set is measured with those behind
  if (!is_set) alone.next = nullptr;
  const SeqAlign* measured = is_set ? first : &alone;

  const int query_row = SeqAlignBioseqsOrder(first, query, subject).first == 1 ? 1 : 0;
  Owned<Bioseq, BioseqUnlock> locked[2];
  const auto lock = [&](int row, Bioseq** sequence, auto* id) {
    id->reset(SeqIdDup(SeqAlignId(first, int16_t(row))));
    if (*sequence) return;
    locked[row].reset(*id ? BioseqLockById(id->get()) : nullptr);
    *sequence = locked[row].get();
    if (!*sequence) {
      post_error("salstat", SEV_WARNING, 0, 0, "Could not Lock %s Bioseq\n",
                 row == query_row ? "query" : "subject");
    }
  };
  lock(query_row, &query, &results.query_id);
  lock(1 - query_row, &subject, &results.subject_id);
  if (query) results.query_length = query->length;
  if (subject) results.subject_length = subject->length;
  SeqAlignListStartStop(&results.query, &results.subject, measured, query, subject);

  if (wanted.count_mismatches) {
    results.identity = SeqAlignListCountMismatches(measured, query, subject);
  }
  if (wanted.gap_list) results.gap_lengths = SeqAlignListGapList(measured);
  if (wanted.longest_identity || wanted.min_window_score) {
    const WindowScores scores = SeqAlignWindowScore(
        &alone, query, subject,
        {.window = wanted.min_window_score ? wanted.window : 0, .gap_open = 5, .gap_extend = 2});
    if (wanted.longest_identity) results.longest_identity = scores.best_run;
    if (wanted.min_window_score) {
      results.min_window_score =
          scores.scores.empty() ? INT_MIN : int32_t(*std::ranges::min_element(scores.scores));
    }
  }
  if (wanted.read_scores) results.scores = SeqAlignScoreRead(first);
  results.overlap = SeqAlignOverlapLen(&alone, query, subject);
  results.reverse =
      query && is_nucleotide(query->mol) &&
      (SeqAlignStrand(first, 0) == STRAND_MINUS) != (SeqAlignStrand(first, 1) == STRAND_MINUS);
  return results;
}

SalpStatsResults SeqAlignListGlobalStats(const SeqAlign* aligns, const SalpStatsInputBlock& wanted,
                                         Bioseq* query, Bioseq* subject) {
  if (!aligns || !aligns->next) return SeqAlignStats(aligns, wanted, query, subject);
  SeqAlign* copies = SeqAlignListDup(aligns);
  const Owned<SeqAlign, SeqAlignSetFree> kept(
      wanted.non_redundant ? SeqAlignNonRedundant(copies, query, subject, nullptr)
                           : SeqAlignNonOverlap(copies, query, subject, nullptr, 1));
  return SeqAlignStats(kept.get(), wanted, query, subject);
}

}  // namespace quorl
