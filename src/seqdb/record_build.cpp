/*
 * Builds the record of one sequence in memory, as a Bioseq that the caller owns.
 * readdb_get_bioseq_ex allocates it and passes it to build_sequence, which finds the volume of the
 * OID, gets the residues and has describe_sequence fill in type, length, identifiers and title.
 * The residues follow and, for volumes with record headers, the definition lines and the names of
 * organisms, as user objects among the descriptors. What is made on the way is hung on the
 * sequence, so a build that stops halfway is given up by freeing the sequence.
 */
#include "seqdb/record_build.h"

#include <string>

#include "objects/definition_line.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/asn/stream.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/two_bit_form.h"
#include "seqdb/reader.h"
#include "seqdb/tax_names.h"

namespace quorl {

namespace {

void add_user_object(Bioseq* sequence, const char* type, UserField* fields) {
  UserObject* object = UserObjectNew();
  object->type = new_text_id(type);
  object->data = fields;
  SeqDescrAddPointer(&sequence->descr, DESCR_USER, object);
}

// The lines as reports read them back: the stored record, or that of the database's subset.
ByteStore* encoded_lines(const ReadDBFILE& volume, int32_t oid) {
  const auto stored = volume.stored_lines(oid);
  ByteStore* store = Qel_BSNew(int32_t(stored.size()));
  // With a membership bit the lines are read through the reader and encoded anew, so the record
  // holds what SDXReadDeflineAsn gives for this volume. When that gives nothing, the stored bytes
  // are copied as they are.
  if (volume.oid_mask && volume.membership_bit > 0) {
    const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(SDXReadDeflineAsn(&volume, oid));
    if (lines) {
      AsnIoBS* out = AsnIoBSOpen("wb", store);
      QuorlDefLineSetAsnWrite(lines.get(), out->stream, nullptr);
      AsnIoBSClose(out);
      return store;
    }
  }
  Qel_BSWrite(store, stored.data(), int32_t(stored.size()));
  return store;
}

void add_definition_lines(Bioseq* sequence, const ReadDBFILE& volume, int32_t oid) {
  constexpr char kName[] = "ASN1_QuorlDefLine";
  UserField* field = UserFieldNew();
  field->label = new_text_id(kName);
  field->choice = USERFIELD_OSS;
  field->num = 1;
  // The field holds an array of byte stores, with its size in `num`, so even a single store needs
  // an array around it.
  auto** stores = new_array<ByteStore*>(1);
  stores[0] = encoded_lines(volume, oid);
  field->data.pointer_value = stores;
  add_user_object(sequence, kName, field);
}

// Makes one field per definition line whose taxid has names, labelled with that taxid. Lines
// without names are passed over, and when no field is left no user object is added at all.
void add_taxonomy_names(Bioseq* sequence, const ReadDBFILE& volume, int32_t oid) {
  if (!volume.tax_names) return;
  ListBuilder<UserFieldFree, UserField> fields;
  const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(SDXReadDeflineAsn(&volume, oid));
  for (const QuorlDefLine& line : each(lines.get())) {
    const auto names = RDBGetTaxNames(volume.tax_names.get(), line.taxid);
    if (!names) continue;
    UserField* field = fields.append(UserFieldNew());
    field->label = ObjectIdNew();
    field->label->id = line.taxid;
    field->choice = USERFIELD_STRS;
    field->num = 4;
    auto** texts = new_array<char*>(4);
    // Readers can tell the four texts apart by their place alone, so this order must stay.
    texts[0] = Qel_StringSave(names->sci_name.c_str());
    texts[1] = Qel_StringSave(names->common_name.c_str());
    texts[2] = Qel_StringSave(names->quorl_name.c_str());
    texts[3] = Qel_StringSave(names->kingdom.c_str());
    field->data.pointer_value = texts;
  }
  if (!fields.empty()) add_user_object(sequence, "TaxNamesData", fields.release());
}

// Copies the bytes, so the record does not depend on the memory the reader handed out.
void set_residues(Bioseq* sequence, uint8_t alphabet, std::span<const uint8_t> bytes) {
  ByteStore* store = Qel_BSNew(int32_t(bytes.size()));
  store->content.assign(bytes.begin(), bytes.end());
  sequence->seq_data_type = alphabet;
  sequence->seq_data = store;
}

// Two bits a residue where that is exact, else four.
bool add_nucleotides(Bioseq* sequence, const ReadDBFILE& volume, int32_t oid,
                     const uint8_t* packed) {
  const size_t size = stored_bytes(SEQCODE_ZORV2NA, sequence->length);
  std::vector<uint32_t> ambiguities;
  if (!readdb_get_ambchar(&volume, oid, &ambiguities)) return false;
  set_residues(sequence, SEQCODE_ZORV2NA, {packed, size});
  // A reference into the store that the sequence now owns: changes below reach the record without
  // setting it again.
  auto& content = static_cast<ByteStore*>(sequence->seq_data)->content;
  // The last byte may hold the number of its residues.
  if (sequence->length % 4) content.back() &= 0xFC;
  if (ambiguities.empty()) return true;
  // A packed byte holds four residues, which take two bytes at four bits each. Ten residues are 3
  // packed bytes and become 6.
  std::vector<uint8_t> four_bit(2 * size);
  MapNa2ByteToNa4String(content.data(), four_bit.data(), size);
  RebuildDNA_4na(four_bit.data(), four_bit.size(), ambiguities.data());
  // Bytes and type have to change together, or the residues would be decoded by the wrong
  // alphabet.
  content = std::move(four_bit);
  sequence->seq_data_type = SEQCODE_ZORV4NA;
  return true;
}

// A title with two parts "a" and "b" around the separator becomes "a >b".
std::string join_title(const char* title) {
  std::string joined;
  for (; *title; ++title) {
    if (*title == kItemSeparator) {
      joined += " >";
    } else {
      joined += *title;
    }
  }
  return joined;
}

}  // namespace

bool describe_sequence(Bioseq* sequence, const ReadDBFILE* volume, int32_t oid, int32_t length,
                       bool keep_separators) {
  sequence->repr = REPR_RAW;
  sequence->mol = volume->is_protein ? MOL_AA : MOL_NA;
  sequence->length = length;
  char* title;
  const bool described = readdb_get_descriptor(volume, oid, &sequence->id, &title);
  if (title && !keep_separators && std::strchr(title, kItemSeparator)) {
    // Takes over the old title, which is freed at the end of this block, after the joined copy was
    // made from it.
    const Owned<char> stored(title);
    title = Qel_StringSave(join_title(title).c_str());
  }
  if (title) SeqDescrAddPointer(&sequence->descr, DESCR_TITLE, title);
  return described;
}

Bioseq* readdb_get_bioseq(const ReadDBFILE* reader, int32_t oid) {
  return readdb_get_bioseq_ex(reader, oid, false);
}

// An unreadable title or identifier does not stop the build, as the result of describe_sequence is
// not used. Missing residues or ambiguities do, and may leave the sequence partly filled for the
// caller to free.
bool build_sequence(Bioseq* sequence, const ReadDBFILE* reader, int32_t oid, bool keep_separators,
                    bool with_residues) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  const uint8_t* residues;
  const int32_t length = readdb_get_sequence(volume, oid, &residues);
  if (length <= 0) return false;
  describe_sequence(sequence, volume, oid, length, keep_separators);
  if (!with_residues) {
    sequence->seq_data_type = SEQCODE_ZORV2NA;
  } else if (volume->is_protein) {
    set_residues(sequence, SEQCODE_ZORVSTDAA, {residues, size_t(length)});
  } else if (!add_nucleotides(sequence, *volume, oid, residues)) {
    return false;
  }
  if (volume->version == kRecordHeaders) {
    add_definition_lines(sequence, *volume, oid);
    add_taxonomy_names(sequence, *volume, oid);
  }
  return true;
}

// Null when the build fails; what was filled in until then is freed here.
Bioseq* readdb_get_bioseq_ex(const ReadDBFILE* reader, int32_t oid, bool keep_separators,
                             bool with_residues) {
  Owned<Bioseq, BioseqFree> sequence(BioseqNew());
  const bool built = build_sequence(sequence.get(), reader, oid, keep_separators, with_residues);
  return built ? sequence.release() : nullptr;
}

}  // namespace quorl
