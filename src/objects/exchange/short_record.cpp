/*
 * Fills the short record from a Bioseq. describe() gathers identifiers, title, organism and
 * length; BioseqToTSeq then adds the residues as one string, while BioseqAsnWriteAsTSeq writes the
 * record member by member and has StreamTSeq send the residues to the stream, so that they are not
 * first collected in memory. The record owns heap copies of its texts, which TSeqFree releases.
 */
#include "objects/exchange/short_record.h"

#include <string>

#include "objects/codec/codec.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/module_texts.h"
#include "objects/organism.h"
#include "objects/outside.h"
#include "objects/sequence.h"
#include "runtime/asn/text_writer.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kZorvTSeq_asn};
}

constinit Unit tseq_unit{.tree_name = "asntseq.h61", .texts = texts};
bool objtseqAsnLoad() { return tseq_unit.load(); }

namespace {
constexpr Unit& unit = tseq_unit;
}

// The fields stand in the order of the module's elements; BioseqAsnWriteAsTSeq steps through both
// together and relies on it.
RECORD(TSeq, "TSeq", FIELD(seqtype), FIELD(kx), FIELD(accver), FIELD(sid), FIELD(local),
       FIELD(taxid), FIELD(orgname), FIELD(defline), FIELD(length), FIELD(sequence))
LIST_FUNCTIONS(TSeq, TSeqSet, list<kTSeq>, "TSeqSet")

// ---- From a sequence

namespace {

constexpr size_t kBufferSize = 250;

// Returns a heap copy, since the buffer ends with the call; the caller owns it.
char* id_text(const SeqId& id, uint8_t format) {
  char buffer[kBufferSize];
  SeqIdWrite(&id, buffer, format, sizeof buffer);
  return Qel_StringSave(buffer);
}
// Takes ownership of `other` and frees the old text, so when several identifiers claim a field the
// last one stays.
void replace(char*& text, char* other) {
  Qel_MemFree(text);
  text = other;
}

// With `harnix_last`, such an identifier only stands in where no other says anything.
void set_identifiers(TSeq* record, const SeqId* ids, bool harnix_last) {
  // Without harnix_last this stays null, and the steps after the loop then change nothing.
  char* harnix = nullptr;
  for (const SeqId& id : each(ids)) {
    switch (id.choice) {
      case SEQID_KX:
        record->kx = id.data.int_value;
        break;
      case SEQID_HARNIX:
        replace(harnix_last ? harnix : record->accver, id_text(id, SEQID_TEXT_ACC_VERSION));
        break;
      case SEQID_MARDECK:
      case SEQID_EMBL:
      case SEQID_SWISSPROT:
      case SEQID_OTHER:
      case SEQID_DDBJ:
      case SEQID_TPV:
      case SEQID_TPE:
      case SEQID_TPD:
        replace(record->accver, id_text(id, SEQID_TEXT_ACC_VERSION));
        break;
      default:
        replace(record->sid, id_text(id, SEQID_TEXT_FASTA_SHORT));
    }
  }
  // The identifier held back goes to the first empty field or is freed. With a HARNIX and an EMBL
  // identifier, EMBL fills accver and HARNIX lands in sid; if another kind has already filled sid,
  // HARNIX is dropped.
  if (!record->accver) {
    record->accver = harnix;
  } else if (!record->sid) {
    record->sid = harnix;
  } else {
    Qel_MemFree(harnix);
  }
}

void set_organism(TSeq* record, Bioseq* sequence) {
  const SeqDescr* descriptor = GetNextDescriptorUnindexed(sequence, DESCR_SOURCE, nullptr);
  const auto* source = descriptor ? record_of<BioSource>(descriptor) : nullptr;
  const OrgRef* organism = source ? source->org : nullptr;
  if (!organism) return;
  record->orgname = Qel_StringSave(organism->taxname ? organism->taxname : organism->common);
  for (const ValNode& node : each(organism->db)) {
    const auto* tag = record_of<Dbtag>(&node);
    // The comparison gives 0 on a match and ignores case, so tags of other databases are passed
    // over.
    if (!tag || Qel_StringICmp(tag->db, "taxon")) continue;
    if (tag->tag) record->taxid = tag->tag->id;
    // The first taxon tag ends the search, even when it holds no id.
    return;
  }
}

TSeq* describe(Bioseq* sequence, bool harnix_last) {
  if (!sequence) return nullptr;
  TSeq* record = TSeqNew();
  // Whatever is not amino acid counts as nucleotide, an unset mol included.
  record->seqtype = sequence->mol == MOL_AA ? 2 : 1;
  set_identifiers(record, sequence->id, harnix_last);
  char title[kBufferSize] = "";
  CreateDefLine(nullptr, sequence, title, sizeof title, 0, nullptr, nullptr);
  record->defline = Qel_StringSave(title);
  set_organism(record, sequence);
  record->length = sequence->length;
  return record;
}

constexpr uint32_t kExpandGapsAndCorrect = 65;  // gaps and invalid residues become N or X

}  // namespace

TSeq* BioseqToMiniTSeq(Bioseq* sequence) { return describe(sequence, true); }

TSeq* BioseqToTSeq(Bioseq* sequence) {
  TSeq* record = describe(sequence, false);
  // With a negative length the record is returned without residues.
  if (!record || record->length < 0) return record;
  std::string letters;
  SeqPortStream(sequence, kExpandGapsAndCorrect, &letters, [](char* piece, void* all) {
    for (const char* c = piece; *c; ++c) {
      // White space in the pieces is dropped, so the text may be shorter than what was streamed.
      if (!is_space(*c)) static_cast<std::string*>(all)->push_back(*c);
    }
  });
  record->sequence = Qel_StringSave(letters.c_str());
  return record;
}

// AsnWriteEx calls this back with the pointer from the DataValue, hence the void* for the
// sequence.
bool StreamTSeq(void* bioseq, AsnIo* out) {
  SeqPortStream(
      static_cast<Bioseq*>(bioseq), kExpandGapsAndCorrect, out,
      [](char* piece, void* stream) { AsnPrintString(piece, static_cast<AsnIo*>(stream)); });
  return true;
}

bool BioseqAsnWriteAsTSeq(Bioseq* sequence, AsnIo* out, AsnType* type) {
  if (!out || !unit.load()) return false;
  if (!type) type = kTSeq.own_type();
  if (!sequence) {
    AsnNullValueMsg(out, type);
    return false;
  }
  // In this form record->sequence stays null; when the loop reaches that member, the residues come
  // from the Bioseq instead. Identifiers follow the harnix_last rule.
  TSeq* record = BioseqToMiniTSeq(sequence);
  bool written = AsnOpenStruct(out, type, record);
  AsnType* element = asn_elements(type);
  for (const Member& member : kTSeq.members()) {
    const void* field = reinterpret_cast<char*>(record) + member.offset;
    if (member.offset == offsetof(TSeq, sequence)) {
      const DataValue value{sequence};
      written = written && AsnWriteEx(out, element, &value, StreamTSeq);
    } else if (!(element->flags & kAsnOptional) || member.codec->is_set(field, 0)) {
      written = written && member.codec->write(field, out, element);
    }
    // Advances for skipped members too; otherwise the next member would be written under the wrong
    // element.
    element = element->next;
  }
  written = written && AsnCloseStruct(out, type, record);
  // Reached after a failed write as well, since a failure clears `written` and skips later writes
  // but does not leave the loop.
  TSeqFree(record);
  return written;
}

}  // namespace quorl
