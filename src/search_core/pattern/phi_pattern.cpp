/*
 * Turns the text of a pattern into a compiled search block for one alphabet, and collects where
 * that pattern occurs in a query. The alphabet's letter sets, probabilities and limits are
 * gathered first, the compiler fills the block from them, and a fault becomes a warning in the
 * caller's message list. The finished block then drives the search of each query stretch, whose
 * hits are shifted to query offsets and appended to the list in the query information.
 */
#include "search_core/pattern/phi_pattern.h"

#include <algorithm>
#include <cstdio>

#include "search_core/engine/locations.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/pattern/match.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"

namespace quorl {

namespace {

// Both alphabets reach the compiler as bit sets: a protein letter with code 3 becomes 1 << 3 = 8,
// a set of one.
PatternLanguage language_of(const QuorlScoreBlk& sbp, bool is_nucleotide) {
  PatternLanguage language{};
  for (size_t letter = 0; letter < language.letter_sets.size(); ++letter) {
    // The set of bases that a nucleotide letter stands for is its own code.
    language.letter_sets[letter] =
        is_nucleotide ? IUPACNA_TO_ZORV4NA[letter] : 1 << AMINOACID_TO_ZORVSTDAA[letter];
  }
  language.probabilities = Quorl_ResFreqStdComp(sbp.alphabet_code).prob;
  language.code_count = kAminoAcidCodes;
  language.packed_bases = is_nucleotide;
  language.max_expansion = kMaxPatternPositions;
  language.gaps_reach_forward = true;
  return language;
}

const char* describe(PatternFault fault) {
  switch (fault) {
    case PatternFault::kNone:
      break;
    case PatternFault::kBadBracket:
      return "pattern description has a non-alphabeticcharacter inside a bracket";
    case PatternFault::kRangeTooLong:
      return "Pattern too long";
    case PatternFault::kTooLong:
      return "Pattern is too long";
    case PatternFault::kNoLetters:
      return "Pattern has no letters";
  }
  return "";
}

}  // namespace

int16_t SPHIPatternSearchBlkNew(const char* pattern, bool is_nucleotide, const QuorlScoreBlk* sbp,
                                SPHIPatternSearchBlk** pattern_blk, Quorl_Message** messages) {
  // Handed over before the first check, so that a failing return also leaves the caller a block to
  // free.
  auto* blk = new SPHIPatternSearchBlk{};
  *pattern_blk = blk;
  const auto warn = [messages](const char* text) {
    if (messages) Quorl_MessageWrite(messages, kMessageWarning, -1, text);
    return int16_t{-1};
  };

  blk->pattern = pattern;
  if (blk->pattern.size() >= kMaxPatternPositions) {
    char text[100];
    std::snprintf(text, sizeof text, "Pattern is too long (%ld but only %ld supported)",
                  static_cast<long>(blk->pattern.size()), long{kMaxPatternPositions});
    return warn(text);
  }
  // Works on the block's own copy. Only a to z are changed; brackets, digits and other signs reach
  // the compiler as they were.
  for (char& letter : blk->pattern) {
    if (letter >= 'a' && letter <= 'z') letter = static_cast<char>(letter - 'a' + 'A');
  }
  const PatternFault fault = compile_pattern(blk->pattern, language_of(*sbp, is_nucleotide), *blk);
  if (fault != PatternFault::kNone) return warn(describe(fault));
  // The result of warn is dropped here: the pattern stays usable, and the caller gets 0 along with
  // the message.
  if (blk->kind == kPatternOneWord && blk->wildcard_product > kPatternWordBits) {
    warn(
        "Due to variable wildcards pattern is likely to occur too many times in a single "
        "sequence\n");
  }
  return 0;
}

SPHIPatternSearchBlk* SPHIPatternSearchBlkFree(SPHIPatternSearchBlk* pattern_blk) {
  delete pattern_blk;
  return nullptr;
}

int32_t PHIGetPatternOccurrences(const SPHIPatternSearchBlk* pattern_blk,
                                 const QuorlSequenceBlk* query, const QuorlSeqLoc* locations,
                                 bool is_nucleotide, QuorlQueryInfo* query_info) {
  const int32_t query_length =
      QuorlQueryInfoGetQueryLength(query_info, is_nucleotide ? kPhiQuorln : kPhiQuorlp, 0);
  SPHIQueryInfo* info = query_info->pattern_info;
  std::vector<PatternHit> hits;
  for (const QuorlSeqLoc* location = locations; location; location = location->next) {
    const int32_t from = location->range.left;
    if (from >= query_length) continue;  // another query or strand
    // The right end is inclusive, hence the + 1. Each call replaces the hits of the stretch
    // before, so they must be stored before the next one.
    FindPatternHits(hits, query->sequence + from, location->range.right - from + 1, false,
                    pattern_blk);
    for (const PatternHit& hit : hits) {
      // With from = 10, a hit from 3 to 7 becomes offset 13 and length 5.
      const SPHIPatternInfo occurrence{from + hit.start, hit.end - hit.start + 1};
      // Leaves before this occurrence is stored; those found earlier stay in the list.
      if (occurrence.offset == 0 && occurrence.length == query_length) return kPatternCoversQuery;
      if (info->count == info->capacity) {
        // Room grows from 0 to 8, then 16, 32 and so on.
        const int32_t capacity = std::max(2 * info->capacity, 8);
        info->occurrences = core_resize(info->occurrences, static_cast<size_t>(capacity));
        info->capacity = capacity;
      }
      info->occurrences[info->count++] = occurrence;
    }
  }
  return info->count;
}

}  // namespace quorl
