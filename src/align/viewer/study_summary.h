// Summaries in HTML of records that hold the sequences of a study with their alignments.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

struct ArticleInfo {
  std::string title, first_author, journal;
  int32_t literature_id = 0;  // 0 for none
};
// From the publications of a set; later ones win.
ArticleInfo OVR_GetArticleInfo(const SeqEntry* entry);
// The heading; studies without a title or author are unpublished.
std::string OVR_PrintStudyName(const ArticleInfo& article);

// The organisms that the sequences come from, and the alignments with their sizes. The record's
// number adds links to the viewer, where that has an address; 0 for none.
std::string OVR_PrintPopSetSummary(SeqEntry* entry, int32_t kx_number);

}  // namespace quorl
