/*
 * Searches a vector database with a nucleotide query and sorts the alignments into strong,
 * moderate and weak matches by score and by nearness to an end of the query. The alignments are
 * regrouped by strength and may be thinned by coverage, then their query ranges are merged so that
 * a weaker range inside a stronger one disappears. Short uncovered stretches beside the matches
 * become the suspect kind. The alignments left over go back through the caller's chain pointer,
 * while the locations are returned apart from them.
 */
#include "legacy_engine/filter/vector_screen.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "align/alignment_access.h"
#include "align/coverage_filter.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/mask_locations.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/text/text.h"
#include "search_core/engine/sequence_block.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

constexpr char kVectorDatabase[] = "Kestrel_Core";

using Ranges = std::vector<SSeqRange>;

// The query's side of an alignment.
SSeqRange query_range(const SeqAlign& align) {
  // The list form of minmax returns values; the form with two arguments would leave references to
  // temporaries that are gone.
  const auto [from, to] = std::minmax({SeqAlignStart(&align, 0), SeqAlignStop(&align, 0)});
  return {from, to};
}

// This has the same number as kSuspectOrigin, so a result of match_of must be compared with
// kNoMatch and not be read as a VectorMatch.
constexpr int kNoMatch = kWeakMatch + 1;  // of an alignment

int match_of(const SeqAlign& align, int32_t query_length, const ZELPHOptions& options) {
  int32_t score, number;
  double bit_score, evalue;
  GetScoreAndEvalue(&align, &score, &bit_score, &evalue, &number);
  const auto [from, to] = query_range(align);
  // Both distances count the bases outside the alignment. In a query of 1000 bases a match that
  // stops at 975 leaves 24 and is still terminal by default.
  const bool is_terminal = std::min(from, query_length - to - 1) <= options.terminal_distance;
  int match = kStrongMatch;
  // The scores run from strong to weak, and passing all three ends at kNoMatch. By default a score
  // of 24 is strong at an end of the query, but inside it fails 30 and 25 and is weak by 23.
  for (const ZELPHOptions::Scores& lowest : options.scores) {
    if (score >= lowest.internal || (is_terminal && score >= lowest.terminal)) break;
    ++match;
  }
  return match;
}

// Sorted, and joined where no base lies between them.
Ranges merged(Ranges ranges) { return QuorlIntervalSort(std::move(ranges), 1); }

Ranges both(Ranges a, const Ranges& b) {
  a.insert(a.end(), b.begin(), b.end());
  return merged(std::move(a));
}

// Of ranges, those that do not lie within one that is known.
Ranges new_ranges(Ranges ranges, const Ranges& known) {
  // A range that only overlaps a known one stays whole: beside 10 to 50, 20 to 40 goes but 40 to
  // 60 stays. The known ranges must be merged, or one that spans two neighbours would be missed.
  std::erase_if(ranges, [&known](const SSeqRange& range) {
    return std::ranges::any_of(known, [&range](const SSeqRange& other) {
      return other.left <= range.left && range.right <= other.right;
    });
  });
  return merged(std::move(ranges));
}

// The short stretches that merged matches leave.
Ranges suspect_ranges(const Ranges& matches, int32_t query_length, int32_t suspect_gap) {
  Ranges suspects;
  int32_t start = 0;
  // Takes the stretch from `start` up to but without `end`. With matches at 30 to 100 and 140 to
  // 300, a query of 320 and a gap of 50, the suspects are 0 to 29, 101 to 139 and 301 to 319.
  const auto look_at = [&](int32_t end) {
    if (start < end && end - start < suspect_gap) suspects.push_back({start, end - 1});
  };
  for (const SSeqRange& match : matches) {
    look_at(match.left);
    start = match.right + 1;
  }
  // Without this test a short query with no match at all would be suspect from end to end.
  if (!matches.empty()) look_at(query_length);
  return suspects;
}

Owned<SeqLoc, SeqLocFree> packed_location(const Ranges& ranges, const SeqId* id) {
  ListBuilder<SeqLocSetFree> intervals;
  for (const auto [from, to] : ranges) {
    intervals.append(SeqLocIntNew(from, to, STRAND_PLUS, id));
  }
  Owned<SeqLoc, SeqLocFree> location;
  // No ranges give null rather than an empty location, as the printers take null for "no such
  // match".
  if (!intervals.empty()) {
    location.reset(new_record<SeqLoc>());
    location->choice = SEQLOC_PACKED_INT;
    location->data.pointer_value = intervals.release();
  }
  return location;
}

// What the query meets in the vectors.
struct VectorRanges {
  Owned<SeqId, SeqIdFree> query;       // null without matches
  std::array<Ranges, kNoMatch> found;  // by match
};

// Leaves those alignments in the chain that are matches, the strong ones first.
VectorRanges ZELPHMakeSeqLoc(SeqAlign** aligns, int32_t query_length, const ZELPHOptions& options) {
  // The extra slot takes the alignments that are no match; it is never released into the kept
  // chain.
  std::array<ListBuilder<SeqAlignSetFree, SeqAlign>, kNoMatch + 1> by_match;
  for (SeqAlign& align : each(std::exchange(*aligns, nullptr))) {
    // The node is cut loose first, or appending it would bring the rest of the old chain along.
    align.next = nullptr;
    by_match[match_of(align, query_length, options)].append(&align);
  }
  // One coverage goes through all three filter calls from strong to weak, so the kinds are not
  // filtered each by itself.
  Coverage coverage;
  VectorRanges ranges;
  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  for (const int match : {kStrongMatch, kModerateMatch, kWeakMatch}) {
    SeqAlign* matches = by_match[match].release();
    if (options.filter_by_coverage) {
      matches = SeqAlignFilterByCoverage(matches, nullptr, 1, &coverage);
    }
    // Ranges are read after the filter, so alignments it dropped leave no trace in the locations.
    for (const SeqAlign& align : each(matches)) ranges.found[match].push_back(query_range(align));
    kept.append(matches);
  }
  // The id is a copy because the alignments go to the caller, who may free them before the ranges.
  if (!kept.empty()) ranges.query.reset(SeqIdDup(SeqAlignId(kept.head(), 0)));
  *aligns = kept.release();
  return ranges;
}

VectorMatches ZELPHCombineSeqLoc(const VectorRanges& ranges, int32_t query_length,
                                 int32_t suspect_gap) {
  const Ranges strong = merged(ranges.found[kStrongMatch]);
  const Ranges moderate = new_ranges(ranges.found[kModerateMatch], strong);
  const Ranges known = both(strong, moderate);
  const Ranges weak = new_ranges(ranges.found[kWeakMatch], known);
  // Weak matches count here too: they can close a gap or make a new one beside them.
  const Ranges suspect = suspect_ranges(both(known, weak), query_length, suspect_gap);
  const SeqId* query = ranges.query.get();
  // The order must be that of VectorMatch, by which callers index the array.
  return {packed_location(strong, query), packed_location(moderate, query),
          packed_location(weak, query), packed_location(suspect, query)};
}

}  // namespace

OwnedOptions ZELPHQuorlOptionNew() {
  OwnedOptions options(QUORLOptionNew("quorln", true));
  options->gap_open_cost = 3;
  options->gap_extend_cost = 3;
  options->mismatch_score = -5;
  options->expect_value = 700.0;
  options->search_space_override = 1.75e12;
  options->filter_spec = Qel_StringSave("m D");
  return options;
}

// The chain is rebuilt in place, so a caller must go on with the new value of `*aligns`; an old
// copy of the pointer may name a dropped alignment.
VectorMatches ZELPHMakeCombinedSeqLoc(SeqAlign** aligns, int32_t query_length,
                                      const ZELPHOptions& options) {
  return ZELPHCombineSeqLoc(ZELPHMakeSeqLoc(aligns, query_length, options), query_length,
                            options.suspect_gap);
}

VectorMatches ZELPHScreenSequence(const Bioseq* sequence, const ZELPHOptions& options,
                                  const char* database, QuorlErrorList* errors,
                                  SeqAlign** aligns_out) {
  if (!database || !*database) database = kVectorDatabase;
  SeqAlign* aligns =
      BioseqQuorlEngine(sequence, {.program = "quorln", .database = database, .allowed = {}},
                        ZELPHQuorlOptionNew().get(), nullptr, errors);
  VectorMatches matches = ZELPHMakeCombinedSeqLoc(&aligns, sequence->length, options);
  // Ownership of the chain passes to a caller who asks for it; otherwise it ends here.
  if (aligns_out) {
    *aligns_out = aligns;
  } else {
    SeqAlignSetFree(aligns);
  }
  return matches;
}

VectorMatches ZELPHScreenSequenceByLoc(const SeqLoc* location, const ZELPHOptions& options,
                                       const char* database, QuorlErrorList* errors,
                                       SeqAlign** aligns_out) {
  // Set before the lookup, so that a sequence that can't be locked leaves null and not an old
  // pointer.
  if (aligns_out) *aligns_out = nullptr;
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(SeqLocId(location)));
  if (!sequence) return {};
  return ZELPHScreenSequence(sequence.get(), options, database, errors, aligns_out);
}

}  // namespace quorl
