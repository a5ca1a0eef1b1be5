// The word table of long nucleotide queries, and of discontiguous words: templates of 16, 18 or 21
// bases of which 11 or 12 are compared.
#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "search_core/lookup/listed_flanks.h"
#include "search_core/lookup/nucleotide_words.h"
#include "search_core/lookup/word_numbers.h"

namespace quorl {

class SubjectIndexes;  // lookup/subject_index.h

struct QuorlQGLookupTable : NucleotideTable {
  int32_t hash_size;  // possible words
  bool discontiguous;
  int32_t template_length;
  int32_t template_type;                     // code 1 to 12, 0 for contiguous words
  bool two_templates;                        // the next type is indexed, too
  std::array<SparseOffsetLists, 2> offsets;  // by word, for each template

  // Of a search that looks its words up in the subjects' indexes; else null and empty. Its table is
  // filled when a subject is scanned after all.
  SubjectIndexes* subject_indexes;
  std::vector<uint8_t> word_starts;  // a bit for each query offset
  std::once_flag filled_late;

  // The bases beside the words, once they pay; see count_hits.
  std::atomic<const ListedFlanks*> flanks;  // null before
  std::unique_ptr<const ListedFlanks> made_flanks;
  std::atomic<int64_t> hits;  // found without them

  bool starts_word(int32_t q) const { return word_starts[q / 8] >> q % 8 & 1; }
  uint32_t word_at(int32_t q) const {
    return static_cast<uint32_t>(packed_query.bases().from(q) >> (64 - 2 * table_word_length));
  }
};

// To be called before a table is scanned that may not have been filled yet.
void fill_late(QuorlQGLookupTable* table);

// Counts hits that a scan found without the words' flanks. Once there are so many that flanks pay,
// it makes them; other threads go on without them meanwhile. Not for templates.
void count_hits(QuorlQGLookupTable* table, int64_t count);

// The templates. Bit i of a mask stands for the base i places before the window's end.
struct WordTemplate {
  int32_t word_size;
  int32_t length;
  uint32_t care;  // the positions compared
};
inline constexpr int32_t kTemplateTypes = 12;
constexpr uint32_t care_positions(const char* picture) {
  uint32_t care = 0;
  for (; *picture; ++picture) care = care << 1 | (*picture == 'X');
  return care;
}
// By type; odd types suit coding regions.
inline constexpr std::array<WordTemplate, kTemplateTypes + 1> kWordTemplates = {{
    {},
    {11, 16, care_positions("XX-XX-XX-XX-XX-X")},
    {11, 16, care_positions("XXX--X-XX-XX-XXX")},
    {12, 16, care_positions("XXXXX-XX-XX-XX-X")},
    {12, 16, care_positions("XXX-XX-XX-XX-XXX")},
    {11, 18, care_positions("X-XX-XX--X-XX-XX-X")},
    {11, 18, care_positions("XXX-X--X-XX--X-XXX")},
    {12, 18, care_positions("X-XX-XX-XX-XX-XX-X")},
    {12, 18, care_positions("XXX-X-XX--X-XX-XXX")},
    {11, 21, care_positions("X--X-XX--X-XX--X-XX-X")},
    {11, 21, care_positions("XXX-X--X-X---X--X-XXX")},
    {12, 21, care_positions("X--X-XX-XX-XX--X-XX-X")},
    {12, 21, care_positions("XXX-X--X-XX--X--X-XXX")},
}};

// The compared bases of a window, whose last base stands in the lowest bits.
template <uint32_t kCare>
constexpr uint32_t template_word(uint64_t window) {
  if constexpr (kCare == 0) {
    return 0;
  } else {
    // One run of neighbouring positions at a time, from the end of the window.
    constexpr int skipped = std::countr_zero(kCare);
    constexpr int run = std::countr_one(kCare >> skipped);
    const uint32_t bases = window >> 2 * skipped & ((1u << 2 * run) - 1);
    return bases | template_word<(kCare >> skipped >> run)>(window >> 2 * (skipped + run))
                       << 2 * run;
  }
}

// 0 for a word size or length without template. Option 0 asks for the coding template, 1 for the
// other, 2 for both.
int32_t s_GetDiscTemplateType(int32_t word_size, int32_t template_length, int32_t template_option);

// Calls use(template_word<...>) of a type known at run time.
template <int32_t kType = 1, class Use>
auto with_template(int32_t type, const Use& use) {
  if constexpr (kType < kTemplateTypes) {
    if (type != kType) return with_template<kType + 1>(type, use);
  }
  return use([](uint64_t window) { return template_word<kWordTemplates[kType].care>(window); });
}

// Without ranges the table is empty. Null for a template that does not exist. `subject_indexes` may
// be null.
QuorlQGLookupTable* QuorlQGLookupTableNew(const QuorlSequenceBlk* query,
                                          const QuorlSeqLoc* lookup_segments,
                                          const LookupTableOptions* lookup_options,
                                          const QuorlQuerySetUpOptions* query_options,
                                          int32_t approx_table_entries, int32_t lut_width,
                                          SubjectIndexes* subject_indexes);
QuorlQGLookupTable* QuorlQGLookupTableDestruct(QuorlQGLookupTable* table);  // always null

}  // namespace quorl
