/*
 * Gives the fetch procedures their common steps: turning an identifier into text, opening and
 * reading a file, and answering the request. A procedure first asks for a kept note, else makes
 * the text from the identifier; it reads an entry, passes it to answer_with, and then keeps a note
 * for the next load. The note is attached to the entity, under the number of the procedure.
 */
#include "seqaccess/fetch/local_files.h"

#include "objects/entry.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objmgr/entries.h"
#include "objmgr/user_data.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text_scan.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

std::string text_or_number(const ObjectId* id) {
  if (!id) return "";
  // A text goes before the number, which is used only when there is none.
  return id->str ? id->str : std::to_string(id->id);
}

}  // namespace

OwnedFile open_if_there(const std::string& path, const char* mode) {
  // A negative length means that the file isn't there, and opening is not tried.
  return OwnedFile(Qel_FileLengthEx(path.c_str()) < 0 ? nullptr : Qel_FileOpen(path.c_str(), mode));
}

std::string seqid_to_string(const SeqId* id, bool use_locus) {
  if (!id) return "";
  switch (id->choice) {
    case SEQID_LOCAL:
      return text_or_number(record_of<ObjectId>(id));
    case SEQID_KXBBSQ:
    case SEQID_KXBBMT:
    case SEQID_KX:
      // These choices hold their number in the identifier itself, not in a record it points to.
      return std::to_string(id->data.int_value);
    case SEQID_KXIM:
      return std::to_string(record_of<Kxim>(id)->id);
    case SEQID_GENERAL:
      return text_or_number(record_of<Dbtag>(id)->tag);
    case SEQID_PDB: {
      const char* molecule = record_of<PDBSeqId>(id)->mol;
      return molecule ? molecule : "";
    }
    case SEQID_MARDECK:
    case SEQID_EMBL:
    case SEQID_PIR:
    case SEQID_SWISSPROT:
    case SEQID_OTHER:
    case SEQID_DDBJ:
    case SEQID_PRF: {
      const auto* text = record_of<TextSeqId>(id);
      // The accession is preferred unless the locus is asked for; either stands in when the other
      // is missing. With name "HSXYZ" and accession "U12345", use_locus decides between them.
      const char* wanted =
          text->name && (use_locus || !text->accession) ? text->name : text->accession;
      return wanted ? wanted : "";
    }
    default:
      return "";
  }
}

bool is_plain_file_name(std::string_view name) {
  // A zero byte is refused because a path passed as a C string would end there.
  return !name.empty() && name.find('/') == name.npos && name.find('\0') == name.npos;
}

std::string directory_path(std::string_view directory) {
  std::string path(trimmed(directory));
  // An empty path stays empty; with a "/" it would mean the root directory.
  if (!path.empty() && path.back() != '/') path += '/';
  return path;
}

SeqEntry* read_asn_entry(std::FILE* file, bool is_binary, int64_t offset) {
  AsnIo* stream = AsnIoNew(kAsnInput | kAsnFile | (is_binary ? kAsnBinary : kAsnText), file,
                           nullptr, nullptr, nullptr);
  // A file may be damaged, or have changed since it was indexed: its record is missing, no more.
  AsnIoSetErrorMsg(stream, [](int, const char* text) {
    post_error("SeqAccess", SEV_WARNING, 0, 0, "%s", text);
  });
  // Nothing is read when the seek fails, and the caller gets null as for a damaged record.
  SeqEntry* entry = AsnIoSeek(stream, offset) == 0 ? SeqEntryAsnRead(stream, nullptr) : nullptr;
  AsnIoFree(stream, false);
  return entry;
}

int16_t answer_with(ObjMgrProcControl* request, SeqEntry* entry, bool any_sequence) {
  if (!entry) return OMRET_OK;
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry);
  const auto* id = static_cast<const SeqId*>(request->input_data);
  // The wanted identifier goes first; the longest sequence is a fallback for callers that allow
  // it.
  Bioseq* sequence = BioseqFindInSeqEntry(id, entry);
  if (!sequence && any_sequence) sequence = find_big_bioseq(entry);
  if (!sequence) {
    // Frees the entry with its entity, so the caller must not use `entry` afterwards. The output
    // fields stay as they were.
    ObjMgrFreeByEntityID(entity);
    return OMRET_OK;
  }
  request->output_data = sequence;
  request->output_entityID = entity;
  return OMRET_DONE;
}

void keep_note(const ObjMgrProcControl* request, const std::string& text) {
  // No entity was handed over, so there is nothing to attach a note to.
  if (request->output_entityID == 0) return;
  ObjMgrUserData* note =
      ObjMgrAddUserData(request->output_entityID, request->proc->procid, OMPROC_FETCH, 0);
  if (!note) return;
  // The note owns this copy, which the function below it releases.
  note->data.pointer_value = Qel_StringSave(text.c_str());
  note->freefunc = Qel_MemFree;
}

std::string kept_note(const ObjMgrProcControl* request) {
  if (request->input_entityID == 0) return "";
  // Held until the text has been copied into the returned string, as the note belongs to the
  // entity.
  const Hold manager;
  const ObjMgrUserData* note =
      ObjMgrGetUserData(request->input_entityID, request->proc->procid, OMPROC_FETCH, 0);
  return note && note->data.pointer_value ? static_cast<const char*>(note->data.pointer_value) : "";
}

}  // namespace quorl
