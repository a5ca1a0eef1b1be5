#include "legacy_engine/report/greedy_batch.h"

#include <utility>

#include "legacy_engine/front/engine.h"
#include "legacy_engine/report/legacy_report.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "search_api/mask_locations.h"
#include "search_api/report/report_text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/location_records.h"

namespace quorl {

GreedyBatch::GreedyBatch(std::FILE* file, const QueryBatchOptions& options, bool mask_lower_case,
                         int32_t* next_query)
    : first_number_(*next_query) {
  ValNode* masks = nullptr;
  QUORL_GetQuerySeqLoc(file, options, next_query, &locations_, mask_lower_case ? &masks : nullptr);
  for (const SeqLoc& location : each(locations_)) {
    queries_.push_back(BioseqLockById(SeqLocId(&location)));
  }
  for (ValNode& mask : each(masks)) {
    lower_case_.append(static_cast<SeqLoc*>(std::exchange(mask.data.pointer_value, nullptr)));
  }
  Quorl_ValNodeMaskListFree(masks);
}

GreedyBatch::~GreedyBatch() {
  for (Bioseq* query : queries_) BioseqUnlock(query);
  FreeSeqLocSetComponents(locations_);
  SeqLocSetFree(locations_);
}

void GreedyBatch::visit_masks(const ValNode* masks,
                              const std::function<void(size_t, const ValNode*)>& visit) const {
  for (size_t i = 0; i < queries_.size(); ++i) {
    if (!masks || !SeqIdIn(SeqLocId(record_of<SeqLoc>(masks)), queries_[i]->id)) {
      visit(i, nullptr);
      continue;
    }
    ValNode own = *masks;
    own.next = nullptr;
    visit(i, &own);
    masks = masks->next;
  }
}

void GreedyBatch::report(std::vector<SeqAlign*> alignments, const QuorlOtherReturns& returns,
                         bool believe_query, bool html, LegacyReport* report) const {
  alignments.resize(queries_.size());
  bool any_hits = false;
  visit_masks(returns.masks, [&](size_t i, const ValNode* mask) {
    const Owned<SeqAlign, SeqAlignSetFree> aligns(alignments[i]);
    if (!aligns) return;
    any_hits = true;
    if (report->is_text()) {
      report->begin_lines();
      AcknowledgeQuorlQuery(queries_[i], 70, report->file(), believe_query, html);
    }
    report->add({.query = queries_[i],
                 .aligns = aligns.get(),
                 .masks = mask,
                 .returns = &returns,
                 .query_number = first_number_ + int32_t(i)});
  });
  if (!any_hits) report->add_no_hits({.query = queries_.front(), .returns = &returns});
}

}  // namespace quorl
