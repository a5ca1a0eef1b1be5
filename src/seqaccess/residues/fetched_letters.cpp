/*
 * Each function settles what to read, refuses what is too long and lets streamed_letters produce
 * the text; lookups by accession end in GetSequenceByBsp. An empty string is the one sign of
 * failure.
 */
#include "seqaccess/residues/fetched_letters.h"

#include "objects/features/feature.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "seqaccess/ids/accession_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

constexpr int32_t kTooLong = 1 << 30;

}  // namespace

std::string GetSequenceByBsp(Bioseq* sequence) {
  if (!sequence || sequence->length >= kTooLong) return "";
  return streamed_letters(sequence, STREAM_EXPAND_GAPS);
}

std::string GetSequenceByFeature(const SeqFeat* feature) {
  if (!feature) return "";
  const EntityScope own(feature);
  const int32_t length = SeqLocLen(feature->location);
  if (length <= 0 || length >= kTooLong) return "";
  return streamed_letters(feature->location, STREAM_EXPAND_GAPS);
}

std::string GetSequenceByIdOrAccnDotVer(const SeqId* id, const char* accession, bool nucleotide) {
  // Only an identifier built here is owned here; the caller's stays the caller's. It is declared
  // before the locked sequence, so it is freed after the unlock.
  const Owned<SeqId, SeqIdSetFree> named(id ? nullptr : SeqIdFromAccessionDotVersion(accession));
  if (!id) id = named.get();
  const Owned<Bioseq, BioseqUnlock> sequence(id ? BioseqLockById(id) : nullptr);
  const bool fits =
      sequence && (nucleotide ? is_nucleotide(sequence->mol) : sequence->mol == MOL_AA);
  // The text is complete before the sequence is unlocked on return.
  return fits ? GetSequenceByBsp(sequence.get()) : "";
}

std::string GetDNAbyAccessionDotVersion(const char* accession) {
  return GetSequenceByIdOrAccnDotVer(nullptr, accession, true);
}

}  // namespace quorl
