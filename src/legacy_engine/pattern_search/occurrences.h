// The query side of a pattern search: which patterns the query has, and where.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "legacy_engine/pattern_search/patterns.h"
#include "objects/forward.h"
#include "search_core/extend/pattern/region.h"
#include "search_core/pattern/match.h"

namespace quorl {

// Residue codes, one a byte, with room around them: aligners may read a little past either end.
class SeedResidues {
 public:
  void resize(int32_t length);
  int32_t length() const { return length_; }
  uint8_t* data() { return bytes_.data() + kMargin; }
  const uint8_t* data() const { return bytes_.data() + kMargin; }

 private:
  static constexpr size_t kMargin = 8;
  std::vector<uint8_t> bytes_;
  int32_t length_ = 0;
};

struct SeedQuery {
  SeedResidues residues;                   // masked ones are X
  std::optional<SeedResidues> unfiltered;  // none when nothing was masked
};
// The residues of a sequence, with what the filter (see front/query_filter.h) finds masked.
SeedQuery read_seed_query(Bioseq* sequence, const char* filter, const SeedSearchParams& params);

// The occurrences in a sequence, with a warning when there are too many to keep.
void find_hits(std::vector<PatternHit>* hits, const uint8_t* residues, int32_t length, bool packed,
               const CompiledPattern& pattern);

// A pattern that the query has.
struct SeedQueryPattern {
  SeedPattern source;  // its places are those in the query
  CompiledPattern compiled;
  int32_t effective_places = 0;  // without those that overlap others
};
int32_t countEffectiveOccurrences(std::span<const int32_t> places, const CompiledPattern& pattern);

struct SeedReports {
  QuorlErrorList* errors;
  std::string* text;      // for the search's report
  bool show_diagnostics;  // with remarks about the search itself
};

// Takes patterns from the list until one can be used that the query has. None at the end, and
// after an error when its places need more than `capacity` numbers, two for each.
std::optional<SeedQueryPattern> get_a_pat(std::span<const SeedPattern>* patterns, SeedMode mode,
                                          const SeedQuery& query, const SeedSearchParams& params,
                                          int64_t capacity, const SeedReports& reports);

// The occurrence that begins at a place of the query; none, with a remark, when the first one from
// there on begins later.
std::optional<PatternOccurrence> occurrence_at(const SeedQuery& query, int32_t place,
                                               const CompiledPattern& pattern,
                                               const SeedReports& reports);

}  // namespace quorl
