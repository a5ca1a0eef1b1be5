// The initial hits of nucleotide queries whose words are looked up in the subject's index. They are
// those that a scan of the subject gives.
#pragma once

#include <cstdint>

#include "search_core/extend/hits/nucleotide_finder.h"
#include "search_core/lookup/subject_index.h"

namespace quorl {

// The index of the finder's subject, or null when the subject must be scanned.
const SubjectIndex* find_subject_index(const NucleotideHits& finder,
                                       const LookupTableWrap* lookup_wrap,
                                       const QuorlSequenceBlk& subject);

// Adds to the finder's hits, to the number of word hits and to that of saved ones.
void look_up_query(const NucleotideHits& finder, const LookupTableWrap* lookup_wrap,
                   const QuorlQueryInfo& query_info, const SubjectIndex& index, int64_t* found,
                   int64_t* extended);

}  // namespace quorl
