/*
 * Replaces a stretch by inserting the new one right behind it and then deleting the old one. In
 * this order `from` and `to` still name the old stretch when it is deleted, as the insertion only
 * moves what follows it.
 */
#include "record_utils/maps/replaced_stretch.h"

#include "objects/descriptor.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/records/map_records.h"
#include "seqaccess/records/sequence_edit.h"

namespace quorl {

bool SeqLocReplace(const SeqId* target, int32_t from, int32_t to, const SeqId* source,
                   int32_t source_from, int32_t source_to, uint8_t strand) {
  const Bioseq *changed = BioseqFind(target), *other = BioseqFind(source);
  if (!changed || !other || from < 0 || to < from || to >= changed->length) return false;
  if (other->repr == REPR_MAP && changed->repr != REPR_MAP) {
    post_error("Maps", SEV_ERROR, 0, 0, "Incorrect type of bioseq for map insertion");
    return false;
  }
  // Kept before the edits change the length, and as a double so that the division below keeps its
  // fraction.
  const double old_length = changed->length;
  // The new stretch comes first: only what could be inserted replaces anything.
  if (!BioseqInsert(source, source_from, source_to, strand, target, to + 1, true, true, false)) {
    return false;
  }
  const bool replaced = BioseqDelete(target, from, to, true, false);
  auto* numbering = const_cast<NumReal*>(getBioseqNumbering(changed));
  // From 1000 to 2000 residues the factor halves, so the number at the far end stays the same; the
  // start depends only on the constant part.
  if (numbering && changed->length > 0) numbering->a *= old_length / changed->length;
  return replaced;
}

}  // namespace quorl
