// What a map shows of repeats and of earlier searches: one line for each repeat family, and one for
// each sequence that was aligned.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct MapStretch {
  int32_t left, right;  // 0-based, inclusive, on the map
};

struct RepeatFamily {
  std::string name;
  std::vector<MapStretch> places;
};

struct AlignedSummary {
  int32_t group;           // the annotation that tells of it, from 1; 0 for the sequence's history
  std::string annotation;  // its name
  std::string id;
  MapStretch extremes;
  std::vector<MapStretch> covered;  // in order, apart from each other
  double score, evalue;             // of the best alignment
  uint8_t status;                   // get_alignment_status
};

// 0 for a doubtful score to 4 for a very good one.
uint8_t get_alignment_status(double score);

struct MapSummary {
  std::vector<RepeatFamily> repeats;
  std::vector<AlignedSummary> aligned;  // group by group, the best first
};
MapSummary collect_repeats_and_align(Bioseq* sequence);

// Where the tagged sites of other sequences lie on a stretch of a map, as its annotations align
// them.
struct SiteMark {
  int32_t position;  // counted from the stretch's start, with the offset
  int32_t kind;      // as its annotation says
};
struct MarkedSequence {
  std::string id;
  std::vector<SiteMark> marks;  // from left to right
};
std::vector<MarkedSequence> CollectSegMapSTSAlign(const Bioseq* map, const SeqLoc* stretch,
                                                  int32_t offset);

}  // namespace quorl
