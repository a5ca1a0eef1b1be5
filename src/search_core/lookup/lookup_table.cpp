/*
 * Builds, measures and frees the word table of a search behind one wrapper, whose kind says what
 * its untyped pointer holds. LookupTableWrapInit makes the wrapper and build_table fills it; for
 * nucleotides the kind is first chosen anew from the extent of the query's ranges. A scan routine
 * is picked after its table is made, because the choice reads the table. The kind must stay true
 * to the pointer, as LookupTableWrapFree and GetOffsetArraySize cast by it. The number helpers at
 * the end keep no state.
 */
#include "search_core/lookup/lookup_table.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <new>
#include <vector>

#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/compressed_words.h"
#include "search_core/lookup/large_words.h"
#include "search_core/lookup/nucleotide_scan.h"
#include "search_core/lookup/profile_words.h"
#include "search_core/lookup/protein_scan.h"
#include "search_core/mask/mask_locations.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

// Queries from this length on have offsets that narrow cells cannot hold.
constexpr int32_t kWideCellsLength = 0xFFFE;

// The matrix and the cell width are settled before the query is indexed, and the scanner is chosen
// last, from the finalized record. Until then the unique_ptr owns the record, so an exception on
// the way doesn't leak it.
QuorlAaLookupTable* protein_table(const LookupTableOptions* options, const QuorlSequenceBlk* query,
                                  const QuorlSeqLoc* segments, const QuorlScoreBlk* sbp) {
  std::unique_ptr<QuorlAaLookupTable> table(QuorlAaLookupTableNew(options));
  table->use_pssm = sbp->pssm.has_value();
  // A query of 65533 letters still gets narrow cells, one of 65534 gets wide ones.
  table->cell_width = query->length < kWideCellsLength ? eNarrowCells : eWideCells;
  const ScoreRows matrix = table->use_pssm ? sbp->pssm->pssm : sbp->matrix;
  QuorlAaLookupIndexQuery(table.get(), matrix, query, segments);
  QuorlAaLookupFinalize(table.get());
  table->scan_routine = QuorlChooseProteinScanSubject(*table);
  return table.release();
}

// Replaces the wrapper's kind by the one chosen for the number of entries and the largest offset,
// then makes that table. The tests follow one another instead of excluding each other, since a
// small table that can't be made gives way to the standard one. If no table results, lut stays
// null and build_table reports it.
void build_nucleotide_table(const LookupTableOptions* options,
                            const QuorlQuerySetUpOptions* query_options,
                            const QuorlSequenceBlk* query, const QuorlSeqLoc* segments,
                            SubjectIndexes* subject_indexes, LookupTableWrap* wrap) {
  int32_t last_offset;
  const int32_t entries = EstimateNumTableEntries(segments, &last_offset);
  int32_t width;
  wrap->kind = QuorlChooseNaLookupTable(options, entries, last_offset, &width);
  if (wrap->kind == eLargeWordNaTable) {
    wrap->lut = QuorlQGLookupTableNew(query, segments, options, query_options, entries, width,
                                      subject_indexes);
  }
  if (wrap->kind == eSmallNaTable) {
    wrap->lut = QuorlSmallNaLookupTableNew(query, segments, options, query_options, width);
    // The kind has to change along with the table: the next test, the choice of the scanner and
    // the later release all go by it.
    if (!wrap->lut) wrap->kind = eStandardNaTable;
  }
  if (wrap->kind == eStandardNaTable) {
    wrap->lut = QuorlNaLookupTableNew(query, segments, options, query_options, width);
  }
  if (!wrap->lut) return;
  // The chooser reads both kind and lut from the wrapper, so both must be final here.
  nucleotide_table(wrap).scan_routine = QuorlChooseNucleotideScanSubject(wrap);
}

int16_t failed(Quorl_Message** messages, const char* text) {
  Quorl_MessageWrite(messages, kMessageError, -1, text);
  return -1;
}

int16_t build_table(QuorlSequenceBlk* query, const LookupTableOptions* options,
                    const QuorlQuerySetUpOptions* query_options, const QuorlSeqLoc* segments,
                    const QuorlScoreBlk* sbp, LookupTableWrap* wrap,
                    const QuorlProfileDbInfo* rps_info, SubjectIndexes* subject_indexes,
                    Quorl_Message** messages) {
  switch (wrap->kind) {
    case eLargeWordNaTable:
    case eSmallNaTable:
    case eStandardNaTable:
      build_nucleotide_table(options, query_options, query, segments, subject_indexes, wrap);
      return wrap->lut ? 0 : failed(messages, "There is no template for these discontiguous words");
    case eProteinTable:
      wrap->lut = protein_table(options, query, segments, sbp);
      return 0;
    case eCompressedProteinTable:
      wrap->lut = QuorlCompressedAaLookupTableNew(query, segments, options, sbp);
      return wrap->lut ? 0 : failed(messages, "The matrix does not support words of this size");
    case eProteinPatternTable:
    case eNaPatternTable: {
      SPHIPatternSearchBlk* pattern = nullptr;
      const int16_t status = SPHIPatternSearchBlkNew(
          options->pattern, wrap->kind == eNaPatternTable, sbp, &pattern, messages);
      // Stored whatever the status is, so that a pattern block handed out by a failed call is
      // still released with the wrapper.
      wrap->lut = pattern;
      return status;
    }
    case eProfileDbTable: {
      RPSLookupTable* table = RPSLookupTableNew(rps_info);
      wrap->lut = table;
      if (!table) return failed(messages, "The profile database is damaged");
      // Profiles with a smaller alphabet than the protein tables' have the query changed in place,
      // which is why it isn't const here.
      if (table->alphabet_size < QuorlAaLookupTable::alphabet_size) {
        Quorl_MaskUnsupportedAA(query, static_cast<uint8_t>(table->alphabet_size));
      }
      return 0;
    }
    // The seeds come through the wrapper's callback, so there is nothing to build.
    case eIndexedDbTable:
      break;
  }
  return 0;
}

}  // namespace

int16_t LookupTableWrapInit(QuorlSequenceBlk* query, const LookupTableOptions* lookup_options,
                            const QuorlQuerySetUpOptions* query_options,
                            const QuorlSeqLoc* lookup_segments, const QuorlScoreBlk* sbp,
                            LookupTableWrap** lookup_wrap_out, const QuorlProfileDbInfo* rps_info,
                            Quorl_Message** error_out, SubjectIndexes* subject_indexes) {
  if (error_out) *error_out = nullptr;
  *lookup_wrap_out = nullptr;
  // Only a lack of memory becomes a status; other exceptions pass on to the caller.
  try {
    // The caller gets the wrapper before its table is built. After a failed build it still owns
    // the wrapper and has to free it; the output stays null only if the wrapper itself can't be
    // allocated.
    auto* wrap =
        new LookupTableWrap{static_cast<ELookupKind>(lookup_options->table_kind), nullptr, nullptr};
    *lookup_wrap_out = wrap;
    return build_table(query, lookup_options, query_options, lookup_segments, sbp, wrap, rps_info,
                       subject_indexes, error_out);
  } catch (const std::bad_alloc&) {
    Quorl_Perror(error_out, kStatusOutOfMemory, -1);
    return kStatusOutOfMemory;
  }
}

LookupTableWrap* LookupTableWrapFree(LookupTableWrap* lookup_wrap) {
  if (!lookup_wrap) return nullptr;
  // Deleting through an untyped pointer would run no destructor, so the kind picks the function
  // that knows the record.
  switch (lookup_wrap->kind) {
    case eLargeWordNaTable:
      QuorlQGLookupTableDestruct(lookup_table<QuorlQGLookupTable>(lookup_wrap));
      break;
    case eSmallNaTable:
      QuorlSmallNaLookupTableDestruct(lookup_table<QuorlSmallNaLookupTable>(lookup_wrap));
      break;
    case eStandardNaTable:
      QuorlNaLookupTableDestruct(lookup_table<QuorlNaLookupTable>(lookup_wrap));
      break;
    case eProteinTable:
      QuorlAaLookupTableDestruct(lookup_table<QuorlAaLookupTable>(lookup_wrap));
      break;
    case eCompressedProteinTable:
      QuorlCompressedAaLookupTableDestruct(lookup_table<QuorlCompressedAaLookupTable>(lookup_wrap));
      break;
    case eProteinPatternTable:
    case eNaPatternTable:
      SPHIPatternSearchBlkFree(lookup_table<SPHIPatternSearchBlk>(lookup_wrap));
      break;
    case eProfileDbTable:
      RPSLookupTableDestruct(lookup_table<RPSLookupTable>(lookup_wrap));
      break;
    case eIndexedDbTable:
      break;
  }
  delete lookup_wrap;
  return nullptr;
}

// A word's hits are copied as a whole, so the buffer needs room for the longest chain on top of
// what has gathered before. With a longest chain of 10 it gets 4106 places: after 4096 hits one
// more full chain fits.
int32_t GetOffsetArraySize(const LookupTableWrap* lookup_wrap) {
  switch (lookup_wrap->kind) {
    case eLargeWordNaTable:
    case eSmallNaTable:
    case eStandardNaTable:
      return nucleotide_table(lookup_wrap).longest_chain + HIT_BUFFER_MARGIN;
    case eProteinTable:
      return lookup_table<QuorlAaLookupTable>(lookup_wrap)->longest_chain + HIT_BUFFER_MARGIN;
    case eCompressedProteinTable:
      return lookup_table<QuorlCompressedAaLookupTable>(lookup_wrap)->longest_chain +
             HIT_BUFFER_MARGIN;
    default:
      return HIT_BUFFER_MARGIN;
  }
}

// Squares the base for each binary digit of n and multiplies in the squares whose digit is 1. For
// 3 to the power of 5 these are 3 and 81, which gives 243. Unsigned arithmetic makes overflow wrap
// around instead of being undefined. An n of 0 or less gives 1.
int32_t iexp(int32_t x, int32_t n) {
  uint32_t result = 1;
  uint32_t power = x;
  for (; n > 0; n /= 2, power *= power) {
    if (n % 2 == 1) result *= power;
  }
  return static_cast<int32_t>(result);
}

// The bit width of 8 is 4, so its logarithm is 3. Negative numbers give 0, too.
int32_t ilog2(int64_t x) { return x <= 0 ? 0 : std::bit_width(static_cast<uint64_t>(x)) - 1; }

// Adds up right minus left without regard to the word length, hence an estimate. An empty list
// gives 0 for both results.
int32_t EstimateNumTableEntries(const QuorlSeqLoc* ranges, int32_t* max_off_out) {
  int32_t entries = 0;
  int32_t last = 0;
  for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
    entries += loc->range.right - loc->range.left;
    last = std::max(last, loc->range.right);
  }
  *max_off_out = last;
  return entries;
}

void debruijn(int32_t n, int32_t k, uint8_t* output, const uint8_t* alphabet) {
  // The Lyndon words whose lengths divide n, in their order, one after the other.
  std::vector<int32_t> word(n + 1);
  // Digits stand in word[1] to word[n]; word[0] is unused, so that a position is also the length
  // of the prefix ending there.
  const auto emit = [&](int32_t length) {
    for (int32_t i = 1; i <= length; ++i) {
      *output++ = alphabet ? alphabet[word[i]] : static_cast<uint8_t>(word[i]);
    }
  };
  // The first Lyndon word is the single digit 0. This needs n to be at least 1.
  emit(1);
  int32_t i = n;
  while (true) {
    while (i > 0 && word[i] == k - 1) --i;
    // Every digit is the highest one, so no word follows. With k = 1 this happens at once, after
    // the one byte that is due.
    if (i == 0) return;
    ++word[i];
    // Repeats the first i digits up to length n. The copy must run upwards, as it may read digits
    // that it has just written.
    for (int32_t j = 1; j <= n - i; ++j) word[i + j] = word[j];
    // For n = 3 and k = 2 the prefixes are 001, 01, 011 and 1. All but 01 have a length that
    // divides 3, so with the leading 0 the output is 00010111.
    if (n % i == 0) emit(i);
    i = n;
  }
}

}  // namespace quorl
