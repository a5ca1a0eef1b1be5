/*
 * Hands out a range of the subject's letters, straight from `subject_letters` when there is no
 * database, else read into the reused `bases_` and translated there in place.
 */
#include "legacy_engine/greedy/subject_bases.h"

#include "legacy_engine/core/search_block.h"
#include "search_core/engine/residue_codes.h"

namespace quorl {

const uint8_t* SubjectBases::read(const QuorlSearchBlk& search, int32_t start, int32_t length) {
  if (!search.database) return search.subject_letters.data() + start;
  // The range names its last letter: start 10 and length 5 ask for 10 to 14.
  if (!readdb_get_bases(search.database.get(), search.subject_oid, {start, start + length - 1},
                        &bases_)) {
    return nullptr;
  }
  for (uint8_t& base : bases_) base = ZORV4NA_TO_QUORLNA[base];
  return bases_.data();
}

}  // namespace quorl
