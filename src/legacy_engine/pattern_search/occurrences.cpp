/*
 * Prepares the query and finds where patterns match it. read_seed_query encodes the letters and
 * masks them, get_a_pat then takes patterns off a span until one has places to offer, and
 * occurrence_at turns such a place into a start and a length. Places count from 1, while the hits
 * of the pattern finder count from 0, so each crossing between them shifts by one.
 */
#include "legacy_engine/pattern_search/occurrences.h"

#include <algorithm>
#include <cstring>

#include "legacy_engine/front/mask_locations.h"
#include "legacy_engine/front/query_filter.h"
#include "objects/location.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/format.h"
#include "search_core/engine/residue_codes.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

// As the reports count them: two numbers for each match.
int64_t value_count(const std::vector<PatternHit>& hits) {
  return 2 * static_cast<int64_t>(hits.size());
}

}  // namespace

// The buffer has 2 * kMargin bytes more than there are residues; length_ leaves them out.
void SeedResidues::resize(int32_t length) {
  bytes_.resize(static_cast<size_t>(length) + 2 * kMargin);
  length_ = length;
}

SeedQuery read_seed_query(Bioseq* sequence, const char* filter, const SeedSearchParams& params) {
  std::string letters;
  // The text arrives in pieces, which the callback appends to `letters`.
  SeqPortStream(sequence, STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL, &letters,
                [](char* text, void* data) { *static_cast<std::string*>(data) += text; });
  SeedQuery query;
  query.residues.resize(static_cast<int32_t>(letters.size()));
  // The cast keeps a negative char from becoming a negative index.
  std::transform(letters.begin(), letters.end(), query.residues.data(), [&params](char letter) {
    return params.letter_codes[static_cast<uint8_t>(letter)];
  });
  const Owned<SeqLoc, SeqLocSetFree> masks(QuorlBioseqFilter(sequence, filter));
  if (masks) {
    // The copy has to be taken before the masking, which overwrites the residues in place. Without
    // masks `unfiltered` stays empty, and get_a_pat then skips its comparison.
    query.unfiltered = query.residues;
    QuorlMaskTheResidues({query.residues.data(), letters.size()}, kResidueX, masks.get(), 0, false);
  }
  return query;
}

void find_hits(std::vector<PatternHit>* hits, const uint8_t* residues, int32_t length, bool packed,
               const CompiledPattern& pattern) {
  FindPatternHits(*hits, residues, length, packed, &pattern);
  // A full list is taken as cut short, so exactly kMaxPatternHits matches give the warning too.
  if (hits->size() == kMaxPatternHits) {
    post_error("", SEV_WARNING, 0, 0, "%ld matches saved, discarding others",
               static_cast<long>(value_count(*hits)));
  }
}

// Skips a place that lies within half the minimum match length of the last one counted. With a
// minimum of 6, the places 1, 4, 5 and 9 give 3: 4 is skipped as 2 * 3 <= 6, while 5 and 9 are
// each 4 behind the last counted. The places have to ascend.
int32_t countEffectiveOccurrences(std::span<const int32_t> places, const CompiledPattern& pattern) {
  int32_t count = 0;
  int64_t last = 0;
  for (const int32_t place : places) {
    if (count > 0 && 2 * (place - last) <= pattern.min_match_length) continue;
    last = place;
    ++count;
  }
  return count;
}

// Takes each pattern off the span before trying it, so the next call goes on behind it. Patterns
// that don't compile or don't match are passed over. None means that the patterns ran out or that
// one had too many matches.
std::optional<SeedQueryPattern> get_a_pat(std::span<const SeedPattern>* patterns, SeedMode mode,
                                          const SeedQuery& query, const SeedSearchParams& params,
                                          int64_t capacity, const SeedReports& reports) {
  std::vector<PatternHit> hits;
  while (!patterns->empty()) {
    SeedQueryPattern found{patterns->front(), {}, 0};
    *patterns = patterns->subspan(1);
    if (!init_pattern(found.source.text, params, &found.compiled, reports.errors)) continue;

    // Patterns from a hit file bring their places along, and these are kept as they are.
    if (mode != SeedMode::kHitFile) {
      size_t unfiltered = 0;
      if (query.unfiltered) {
        // This first pass only serves the count in the warning; the places come from the masked
        // residues.
        find_hits(&hits, query.unfiltered->data(), query.unfiltered->length(), false,
                  found.compiled);
        unfiltered = hits.size();
      }
      find_hits(&hits, query.residues.data(), query.residues.length(), false, found.compiled);
      // Both counts are unsigned, so the comparison also keeps the difference from wrapping: 3
      // before and 1 after gives 2.
      if (reports.show_diagnostics && unfiltered > hits.size()) {
        *reports.text += Qel_TSPrintf(
            "\nWARNING: SEG filtering has wiped out %ld occurrence(s) of this pattern\n",
            static_cast<long>(unfiltered - hits.size()));
      }
      if (reports.show_diagnostics && mode == SeedMode::kSearch) {
        *reports.text += Qel_TSPrintf("\n%ld occurrence(s) of pattern in query\n",
                                      static_cast<long>(hits.size()));
      }
      if (hits.empty()) continue;
      if (value_count(hits) >= capacity) {
        QuorlConstructErrorMessage(
            nullptr,
            Qel_TSPrintf("\nERROR: number of hits %d is larger then hitsArray size: %d ",
                         static_cast<int>(value_count(hits)), static_cast<int>(capacity)),
            kQuorlFatal, reports.errors);
        return std::nullopt;
      }
      found.source.places.clear();
      for (const PatternHit& hit : hits) found.source.places.push_back(hit.start + 1);
    }
    found.effective_places = countEffectiveOccurrences(found.source.places, found.compiled);
    return found;
  }
  return std::nullopt;
}

// The result points into the query's residues, so the query has to outlive it.
std::optional<PatternOccurrence> occurrence_at(const SeedQuery& query, int32_t place,
                                               const CompiledPattern& pattern,
                                               const SeedReports& reports) {
  const int32_t length = query.residues.length();
  std::vector<PatternHit> hits;
  // The range is checked before the pointer is moved, as a place may come from a hit file.
  if (place >= 1 && place <= length) {
    find_hits(&hits, query.residues.data() + place - 1, length - place + 1, false, pattern);
  }
  // The search runs from the place to the end of the query, so a later match can turn up as well;
  // only one that starts right at the place counts.
  if (!hits.empty() && hits.front().start == 0) {
    // The end of a hit is its last letter: at place 5 a hit from 0 to 3 gives start 4 and length
    // 4.
    return PatternOccurrence{query.residues.data(), length, place - 1, hits.front().end + 1};
  }
  *reports.text +=
      Qel_TSPrintf("twiceNumMatches=%ld list[1]=%ld\n", static_cast<long>(value_count(hits)),
                   hits.empty() ? 0L : static_cast<long>(hits.front().start));
  return std::nullopt;
}

}  // namespace quorl
