/*
 * Runs the DUST filter over nucleotide records and returns what it finds as a location on the same
 * sequence. Each entry point first sets up message codes and random numbers of its own for the
 * length of the call, then collects stretches in one list and packages it at the end. A problem is
 * posted and the part concerned adds nothing, so a result can cover less than was asked for.
 */
#include "legacy_engine/filter/dust_filter.h"

#include <vector>

#include "legacy_engine/filter/message_codes.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/math/random.h"
#include "runtime/record.h"
#include "search_core/mask/dust.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

namespace {

struct DustSettings {
  int32_t level, window, linker;
};

// The text is passed as an argument, not as the format, so a percent sign in it does no harm.
void post(int severity, int code, int subcode, const char* text) {
  post_error("dust", severity, code, subcode, "%s", text);
  Qel_ErrShow();
}

// Appends the stretches of start..stop; false when the residues can't be read. Ambiguous bases are
// drawn: the callers see to it that a sequence gets the same ones whatever was filtered before it.
bool dust(const Bioseq* sequence, const SeqId* id, int32_t start, int32_t stop,
          const DustSettings& settings, ListBuilder<SeqLocSetFree>* stretches) {
  const OwnedSeqPort port(
      SeqPortNew(const_cast<Bioseq*>(sequence), start, stop, STRAND_UNKNOWN, SEQCODE_ZORV2NA));
  if (!port) return false;
  const std::vector<uint8_t> residues = remaining_residues(port.get());
  for (const auto [from, to] :
       DustSegs(residues, settings.level, settings.window, settings.linker)) {
    // The filter counts from the first residue of the port: a stretch of 5 to 20 in a port that
    // starts at 100 becomes 105 to 120.
    stretches->append(SeqLocIntNew(start + from, start + to, STRAND_UNKNOWN, id));
  }
  return true;
}

}  // namespace

SeqLoc* SeqLocDustEx(const SeqLoc* location, int32_t level, int32_t window, int32_t linker,
                     const Bioseq* held) {
  const MessageCodes codes;
  // Has to be there before the first port is read, and stay until the last, since ambiguous bases
  // are drawn on the way.
  const OwnRandomNumbers own_numbers;
  if (!location) {
    post(SEV_ERROR, 2, 1, "no sequence location given for dusting");
    return nullptr;
  }
  // An empty location is reported but not left early: the loop finds no parts, and the empty list
  // is packaged.
  if (!SeqLocFindNext(location, nullptr)) post(SEV_ERROR, 2, 3, "can not find next seq loc");
  ListBuilder<SeqLocSetFree> stretches;
  for (const SeqLoc& part : parts_of(location)) {
    const SeqId* id = SeqLocId(&part);
    if (!id) {
      post(SEV_ERROR, 2, 4, "no bioseq id");
      // A part without an id is passed over, and the rest are still filtered.
      continue;
    }
    // A sequence that the caller holds is neither locked nor unlocked here. It then stands in for
    // every part, whatever the part's id, which is why it must be the only sequence of the
    // location.
    const Owned<Bioseq, BioseqUnlock> locked(held ? nullptr : BioseqLockById(id));
    const Bioseq* sequence = held ? held : locked.get();
    if (!sequence) {
      post(SEV_ERROR, 2, 5, "no bioseq");
    } else if (!is_nucleotide(sequence->mol)) {
      post(SEV_WARNING, 2, 6, "not nucleic acid");
    } else if (!dust(sequence, id, SeqLocStart(&part), SeqLocStop(&part), {level, window, linker},
                     &stretches)) {
      post(SEV_ERROR, 2, 7, "sequence port open failed");
    }
  }
  return SeqLocPackage(stretches.release());
}

SeqLoc* BioseqDustEx(const Bioseq* sequence, int32_t level, int32_t window, int32_t linker) {
  const MessageCodes codes;
  const OwnRandomNumbers own_numbers;
  ListBuilder<SeqLocSetFree> stretches;
  if (!sequence) {
    post(SEV_ERROR, 1, 1, "no bioseq");
  } else if (!is_nucleotide(sequence->mol)) {
    post(SEV_WARNING, 1, 2, "not nucleic acid");
  } else if (!dust(sequence, sequence->id, 0, sequence->length - 1, {level, window, linker},
                   &stretches)) {
    post(SEV_ERROR, 1, 4, "sequence port open failed");
  }
  // Also reached after a message, with the list still empty.
  return SeqLocPackage(stretches.release());
}

}  // namespace quorl
