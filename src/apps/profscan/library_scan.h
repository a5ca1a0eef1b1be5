// Aligns a protein with every profile of a matrix library.
#pragma once

#include <cstdint>
#include <span>

#include "apps/profscan/scan_statistics.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/profile_library/matrix_library.h"
#include "objects/forward.h"

namespace quorl {

struct LibraryScan {
  const MatrixLibraryNames& names;
  const ProfileParameters& library;
  std::span<const uint8_t> query;  // residues, masked ones as X
  const SeqId* query_id;
  int32_t gap_open, gap_extend;  // without the library's scale
  int32_t initial_xdrop;         // bits
  double expect_value;
  int32_t threads;
  QuorlTickCallback tick;  // progress; may be empty
};

// A chain of new alignments, best profile first; null for none. Their profiles are loaded under
// their titles as identifiers. `demographics` has the search space. Files that are missing or don't
// fit together end the program with a message.
SeqAlign* findMatchingProfiles(const LibraryScan& scan, ScanDemographics* demographics);

}  // namespace quorl
