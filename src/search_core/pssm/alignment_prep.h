// Prepares a multiple alignment for the construction of a position-specific matrix: rows that only
// repeat others are removed, and each position learns which stretch of columns it is judged by.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/pssm/pssm.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// The columns whose sequences are those of one position.
struct PSIAlignedBlock {
  int32_t left, right;  // inclusive; -1 and the query length where no sequence is aligned
  uint32_t size;        // columns without those where the query has X
};

// The alignment without its redundant parts. Row 0 is the query.
struct _PSIMsa {
  explicit _PSIMsa(const PSIMsa& alignment);

  uint32_t query_length() const { return cells.query_length(); }
  uint32_t row_count() const { return cells.num_seqs() + 1; }

  PSIMsa cells;
  std::vector<uint8_t> query;               // its letters, also when its row is cleared
  ScoreTable<uint32_t> residue_counts;      // sequences with each letter at each position
  std::vector<uint32_t> num_matching_seqs;  // rows aligned at each position
};

// The first fault of the alignment as a PssmStatus.
int32_t _PSIValidateMSA(const _PSIMsa& msa, bool allow_unaligned_columns);
// Takes the query out of the counts, for alignments of structures.
void _PSIStructureGroupCustomization(_PSIMsa* msa);
std::vector<PSIAlignedBlock> _PSIComputeAlignmentBlocks(const _PSIMsa& msa);

}  // namespace quorl
