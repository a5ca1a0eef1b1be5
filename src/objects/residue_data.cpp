/*
 * Handles the residues of a sequence, whose type depends on their alphabet: a gap record for
 * SEQCODE_GAP, a byte store otherwise. The alphabet code travels beside the untyped pointer
 * through freeing, copying, reading and writing, so the two must change together. Reading turns
 * the alternative found in the stream into that code; writing looks the code up again to find the
 * alternative. The record descriptions at the end cover gaps, literal pieces and the chain of
 * pieces in a delta sequence.
 */
#include "objects/residue_data.h"

#include <algorithm>

#include "objects/codec/codec.h"
#include "objects/codec/residue_member.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/outside.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/asn/stream.h"
#include "runtime/byte_store.h"

namespace quorl {

namespace {

constexpr Unit& unit = sequence_unit;

// The alphabets of the alternatives of Seq-data, in their order.
constexpr uint8_t kAlphabets[] = {SEQCODE_IUPACNA,   SEQCODE_IUPACAA, SEQCODE_ZORV2NA,
                                  SEQCODE_ZORV4NA,   SEQCODE_ZORV8NA, SEQCODE_ZORVPNA,
                                  SEQCODE_ZORV8AA,   SEQCODE_ZORVEAA, SEQCODE_ZORVPAA,
                                  SEQCODE_ZORVSTDAA, SEQCODE_GAP};

bool has_letters(uint8_t alphabet) {
  return alphabet == SEQCODE_IUPACNA || alphabet == SEQCODE_IUPACAA || alphabet == SEQCODE_ZORVEAA;
}

// Residues that people typed into a text file may hold blanks and line ends.
void keep_capitals(ByteStore* letters) {
  // Lower-case letters, digits and signs go as well as blanks: "AC gT" becomes "ACT".
  std::erase_if(letters->content, [](uint8_t c) { return c < 'A' || c > 'Z'; });
  Qel_BSSeek(letters, 0, kSeekStart);
}

// The alphabet whose letters stand for an alphabet's packed codes.
uint8_t alphabet_for_xml(uint8_t alphabet) {
  switch (alphabet) {
    case SEQCODE_ZORV2NA:
    case SEQCODE_ZORV4NA:
    case SEQCODE_ZORV8NA:
    case SEQCODE_ZORVPNA:
      return SEQCODE_IUPACNA;
    case SEQCODE_ZORV8AA:
    case SEQCODE_ZORVEAA:
    case SEQCODE_ZORVPAA:
    case SEQCODE_ZORVSTDAA:
      return SEQCODE_IUPACAA;
    default:
      // The remaining codes stand for themselves, which tells the XML writer that there is nothing
      // to convert.
      return alphabet;
  }
}

}  // namespace

void* SeqDataFree(void* data, uint8_t alphabet) {
  if (alphabet == SEQCODE_GAP) return SeqGapFree(static_cast<SeqGap*>(data));
  return Qel_BSFree(static_cast<ByteStore*>(data));
}

void* SeqDataDup(const void* data, uint8_t alphabet) {
  if (!data) return nullptr;
  if (alphabet == SEQCODE_GAP) return kSeqGap.copy_one(data);
  return Qel_BSDup(static_cast<const ByteStore*>(data));
}

// `alphabet` is set only when there is data, so a failed read that returns null leaves the
// caller's value as it was.
void* SeqDataAsnRead(AsnIo* in, AsnType* type, uint8_t* alphabet, int32_t expected_length) {
  if (!in || !alphabet || !unit.load()) return nullptr;
  if (!type) type = AsnReadId(in, unit.modules, unit.type("Seq-data"));
  if (!type || AsnReadVal(in, type, nullptr) <= 0) return nullptr;
  AsnType* element = AsnReadId(in, unit.modules, type);
  if (!element) return nullptr;

  // The tag is the index: 2 gives SEQCODE_ZORV2NA, but 9 gives SEQCODE_ZORVSTDAA, whose value is
  // 11, because SEQCODE_IUPACAA3 has no alternative.
  const uint8_t code = kAlphabets[element->tag_number];
  void* data = nullptr;
  if (code == SEQCODE_GAP) {
    data = SeqGapAsnRead(in, element);
  } else if (octets.read(&data, in, element) && has_letters(code)) {
    auto* letters = static_cast<ByteStore*>(data);
    const bool typed = (in->mode & kAsnText) && (in->mode & kAsnFile);
    // Text no longer than the sequence is left alone. With an expected length of 10, a store of 10
    // bytes stays as it is and one of 12 is filtered.
    if (typed && Qel_BSLen(letters) > expected_length) keep_capitals(letters);
  }
  if (data) *alphabet = code;
  return data;
}

bool SeqDataAsnWrite(const void* data, uint8_t alphabet, AsnIo* out, AsnType* type) {
  if (!out || !unit.load()) return false;
  if (!type) type = unit.type("Seq-data");
  if (!data) {
    AsnNullValueMsg(out, type);
    return false;
  }
  // An alphabet without an alternative, such as SEQCODE_IUPACAA3, gives the size of the table, and
  // the write fails before anything goes out.
  const auto place = std::ranges::find(kAlphabets, alphabet) - std::begin(kAlphabets);
  if (place == std::ssize(kAlphabets) || !AsnWriteChoice(out, type, alphabet, nullptr)) {
    return false;
  }
  AsnType* element = asn_elements(type);
  // The elements are a linked list in the order of `kAlphabets`, so SEQCODE_ZORV4NA, at place 3,
  // takes three steps.
  for (auto i = place; i; --i) element = element->next;
  if (alphabet == SEQCODE_GAP) {
    return SeqGapAsnWrite(static_cast<const SeqGap*>(data), out, element);
  }
  return octets.write(&data, out, element);
}

bool SeqDataAsnWriteXML(const void* data, uint8_t alphabet, AsnIo* out, AsnType* type,
                        int32_t length) {
  const uint8_t letters = alphabet_for_xml(alphabet);
  if (!data || !out || !(out->mode & kAsnXml) || letters == alphabet) {
    return SeqDataAsnWrite(data, alphabet, out, type);
  }
  // The conversion gets a copy, so that the caller's residues stay packed. On success its result
  // takes the place of that copy, so exactly one of the two is freed here.
  ByteStore* packed = Qel_BSDup(static_cast<const ByteStore*>(data));
  ByteStore* converted = BSConvertSeq(packed, letters, alphabet, length);
  const bool written = converted && SeqDataAsnWrite(converted, letters, out, type);
  Qel_BSFree(converted ? converted : packed);
  return written;
}

RECORD(SeqGap, "Seq-gap", FIELD(type), FIELD(linkage).always_written())
RECORD(SeqLit, "Seq-literal", FIELD_AS(length, (not_below<int32_t, 0>)), FIELD(fuzz),
       FIELD_AS(seq_data, residues<SeqLit>))
CHOICE(DeltaSeq, "Delta-seq", ALTERNATIVE(loc, one<kSeqLoc>), ALTERNATIVE(literal, one<kSeqLit>))
constinit const List kDeltaSeqSet(kDeltaSeq, List::kRefused, SEV_WARNING,
                                  "Empty SET OF Delta-seq.  line %ld");
SET_FUNCTIONS(DeltaSeq, DeltaSeq, kDeltaSeqSet)

}  // namespace quorl
