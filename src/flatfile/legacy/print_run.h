// Prints the report of a job, paragraph by paragraph.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "flatfile/legacy/job.h"

namespace quorl {

// A job with its usual options, for the first of the three sources that is given. None when its
// record isn't in memory.
std::optional<Doz2azJob> Doz2azJobCreate(SeqEntry* entry, SeqSubmit* submission,
                                         const SeqLoc* location, std::FILE* output, uint8_t format,
                                         uint8_t mode);

// To the job's output file and callback. False when nothing was printed, or a write failed.
bool doz2az_print(const Doz2azJob& job);
// Appends the text of each paragraph.
void doz2az_print_to_mem(const Doz2azJob& job, std::vector<std::string>& paragraphs);

}  // namespace quorl
