/*
 * Writes short labels for sequences into a buffer of the caller. MuskSeqIdWrite picks one
 * identifier, may replace a SEQID_KX number by the identifiers known for it, tries the two special
 * formats and falls back on SeqIdWrite; seqid_name calls it with a fixed size. accession_of_number
 * goes its own way and returns a string.
 */
#include "seqaccess/ids/display_label.h"

#include <algorithm>
#include <string_view>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/kx_cache.h"
#include "objmgr/sequence_hooks.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

const Dbtag* first_general(const SeqId* ids) {
  for (const SeqId& id : each(ids)) {
    if (id.choice == SEQID_GENERAL) return static_cast<const Dbtag*>(id.data.pointer_value);
  }
  return nullptr;
}

}  // namespace

// Passes over general identifiers that don't fit and goes on to the next; format_human_map_id
// looks at the first one only. Both leave the buffer alone when they return false.
bool format_tigr_thc(const SeqId* ids, char* buffer, size_t size) {
  for (const SeqId& id : each(ids)) {
    if (id.choice != SEQID_GENERAL) continue;
    auto* general = static_cast<const Dbtag*>(id.data.pointer_value);
    if (Qel_StringCmp(general->db, "THC") == 0 && general->tag && general->tag->id != 0) {
      Qel_StringNCpy_0(buffer, ("THC" + std::to_string(general->tag->id)).c_str(), size);
      return true;
    }
  }
  return false;
}

bool format_human_map_id(const SeqId* ids, char* buffer, size_t size) {
  static constexpr std::string_view kMaps[] = {"MIT", "GENETHON", "CHLC",
                                               "GDB", "Stanford", "ZORV"};
  const Dbtag* general = first_general(ids);
  // The database must not be null, because the search below compares it as a string_view.
  if (!general || !general->db || !general->tag || !general->tag->str) return false;
  if (std::find(std::begin(kMaps), std::end(kMaps), general->db) == std::end(kMaps)) return false;
  Qel_StringNCpy_0(buffer, general->tag->str, size);
  return true;
}

bool MuskSeqIdWrite(const SeqId* ids, char* buffer, size_t size, uint8_t format, bool use_worst,
                    bool kx_to_accession) {
  if (!ids || !buffer || size == 0) return false;
  const SeqId* id = ids;
  if (use_worst) {
    // A lone identifier may have better company on its loaded sequence; a longer list is used as
    // given.
    const Bioseq* loaded = ids->next ? nullptr : BioseqFindCore(ids);
    id = SeqIdFindWorst(loaded ? loaded->id : ids);
    if (!id) id = ids;
    // With a loaded sequence its own identifiers were there to choose from, so the number isn't
    // looked up.
    kx_to_accession &= !loaded;
  }
  if (kx_to_accession && id->choice == SEQID_KX) {
    // The last argument is false in the inner call, so this goes one level deep at most. The list
    // can be freed afterwards, as the label is already in the buffer.
    Owned<SeqId, SeqIdSetFree> known(GetSeqIdForKX(id->data.int_value));
    if (known) return MuskSeqIdWrite(known.get(), buffer, size, format, true, false);
  }
  if (format_tigr_thc(id, buffer, size) || format_human_map_id(id, buffer, size)) return true;
  SeqIdWrite(id, buffer, format, size);
  if (!*buffer) Qel_StringNCpy_0(buffer, "Unidentified", size);
  return true;
}

// Asks for the finished text first and for the identifiers only if that is empty. Gives an empty
// string when both fail.
std::string accession_of_number(int32_t kx) {
  std::string accession = GetAccnVerFromServer(kx);
  if (!accession.empty()) return accession;
  const Owned<SeqId, SeqIdSetFree> known(GetSeqIdForKX(kx));
  return known ? seqid_text(SeqIdFindBestAccession(known.get()), SEQID_TEXT_ACC_VERSION) : "";
}

// The buffer must have room for 20 bytes. use_worst also turns on the lookup of SEQID_KX numbers.
bool seqid_name(const SeqId* ids, char* buffer, bool locus_first, bool use_worst) {
  return MuskSeqIdWrite(ids, buffer, 20, locus_first ? SEQID_TEXT_LOCUS : SEQID_TEXT_ACCESSION,
                        use_worst, use_worst);
}

}  // namespace quorl
