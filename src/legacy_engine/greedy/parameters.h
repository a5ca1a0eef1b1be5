// What a greedy search has besides the parameters of all searches. Its threads share the record.
#pragma once

#include <cstdint>
#include <memory>

namespace quorl {

struct QUORL_OptionsBlk;
struct QgreedyLookupTable;  // greedy/lookup_table.h

// Near relatives share a stretch of so many bases at least, and 96 of 100.
inline constexpr int32_t kShortestNeighbour = 100;
inline constexpr double kNeighbourIdentity = 0.96;

struct QgreedyParameterBlk {
  explicit QgreedyParameterBlk(const QUORL_OptionsBlk& options);
  ~QgreedyParameterBlk();

  uint8_t traceback_mode;      // kGreedy... of core/options.h; only one of them aligns in the scan
  bool full_ids;               // in the lines that hits are written to
  bool neighbour_mode;         // only near relatives count; the queries' own repeats are masked
  float identity_cutoff;       // percent, of the HSPs to report; 0 for none
  int32_t max_word_positions;  // words with more are left out; 0: none
  int16_t word_size;
  int16_t template_length;   // of discontiguous words; 0 for contiguous ones
  int32_t template_kind;     // 0 coding, 1 optimal, 2 both
  bool every_base;           // such words are looked up at every base of a subject, or each fourth
  bool dynamic_programming;  // extensions are made as other searches make them
  int16_t two_hit_min_step;  // two hits that are closer together don't count as two

  std::unique_ptr<QgreedyLookupTable> words;  // of all queries

  bool makes_alignments() const;  // while it scans
};

}  // namespace quorl
