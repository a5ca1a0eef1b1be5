// Results without gaps as alignment records: one record for each subject, with a segment for each
// HSP.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "objects/forward.h"

namespace quorl {

struct QUORL_HSP;
struct QuorlSearchBlk;
struct QUORLResultHitlist;

struct UngappedAlignmentOptions {
  bool discontinuous = false;  // an alignment for each linked set, all in one record
  bool reverse = false;        // the subject becomes the first row
  bool local_ids = false;      // subjects by their numbers in the database
};

// A chain of new records, in the order of the results.
SeqAlign* GetSeqAlignForResultHitList(const QuorlSearchBlk& search,
                                      std::span<const std::unique_ptr<QUORLResultHitlist>> results,
                                      const UngappedAlignmentOptions& options);

// An HSP of the subject in hand as a segment of such a record, with its places in bases where it is
// a translation. With `reverse` the subject becomes the first row.
StdSeg* QUORLHspToStdSeg(const QuorlSearchBlk& search, QUORL_HSP* hsp, const SeqId* subject_id,
                         bool reverse);

}  // namespace quorl
