// Where a work was published, as a JOURNAL line tells it.
#pragma once

#include <string>

#include "flatfile/job.h"

namespace quorl {

struct JournalRules {
  const FFJob& job;
  bool need_iso_title = false;          // of the journal
  const SeqId* sequence_ids = nullptr;  // tell which sequence of a patent it is
};

// The first citation that has something to say, or the submission's. Empty for none.
std::string GetPubJournal(const JournalRules& rules, const Pub* citations,
                          const CitSub* submission);

uint8_t GetJournalPubStatus(const Pub* citations);  // PUBSTATUS_..., 0 for none

}  // namespace quorl
