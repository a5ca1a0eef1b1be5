// Searching a database for the subjects that have the query's pattern too and align with the query
// around it.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "legacy_engine/pattern_search/subject_hits.h"
#include "seqdb/reader.h"

namespace quorl {

struct SeedDatabase {
  const ReadDBFILE* reader = nullptr;
  const OIDList* allowed = nullptr;  // subjects to search; null: those of the database's masks
  int32_t first = 0, end = 0;        // the range to search; 0 as end: to the last
  bool reversed = false;             // subjects read from their last letter to the first

  // The subjects to search from one ordinal id up to another.
  std::vector<int32_t> members(int32_t from, int32_t to) const;
  int32_t last_end() const;  // the end of the range, as a number
  // In the database, or in the buffer when it is reversed.
  SeedSubject subject(int32_t ordinal_id, SeedResidues* buffer) const;
};

// What stays the same for all patterns of a search.
struct SeedSearch {
  SeedDatabase database;
  SeedSearchParams params;
  GapAlignBlk* align = nullptr;  // its costs and scores are used
  double expect_value = 10;      // of the hits to report
  double search_space = 0;       // letters of the database; 0: what it really has
  int32_t threads = 1;
  std::function<void(int32_t)> tick;  // gets the next subject now and then, from any thread
  SeedReports reports{};
};

// Whether the pattern is rare enough for a search; a remark says why not.
bool is_informative(const SeedSearch& search, const SeedQueryPattern& pattern);

// What a search found for one occurrence of a pattern in the query.
struct SeedFindings {
  const SeedQueryPattern* pattern;
  PatternOccurrence query;
  double database_length;                 // less what the pattern itself takes of each subject
  std::vector<SeedSubjectHits> subjects;  // best first
  int64_t occurrences = 0;                // of the pattern in the database

  double evalue_of(const SeedHit& hit, const SeedSearchParams& params) const;
};
SeedFindings do_the_seed_search(SeedSearch* search, const SeedQueryPattern& pattern,
                                const PatternOccurrence& query);

}  // namespace quorl
