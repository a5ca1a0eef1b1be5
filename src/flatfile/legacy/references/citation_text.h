// The texts of a citation: its authors, its title, and where it was published.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "flatfile/legacy/job.h"
#include "objects/forward.h"

namespace quorl {

// What is wrong with a citation that is printed all the same. references.cpp posts it.
struct CitationFault {
  enum Code : int16_t { bad_pages = 1, no_pages = 2, parentheses = 5 };
  Code code;
  std::string detail;  // the pages as written
};

// Each is empty when the citation has no such text.
std::string FlatAuthor(const Awp& run, const Pub& citation);
std::string FlatPubTitle(const Pub& citation);
// `patent_sequence`: the number of the sequence in its patent, 0 for none. Line feeds begin new
// lines. `faults` may be null.
std::string FlatJournal(const Awp& run, const Pub& citation, int32_t patent_sequence,
                        std::vector<CitationFault>* faults);

}  // namespace quorl
