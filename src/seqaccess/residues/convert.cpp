/*
 * Conversion unpacks a store residue by residue, maps each value and packs the results into a new
 * store. The functions on a bare ByteStore do this work; those on a sequence or literal call them
 * and then put the new store and its alphabet code into the record together. Packing is a
 * conversion too, with the target chosen by a scan for ambiguous nucleotides. The old store is
 * freed only once the whole result exists, so after a failure the record still holds its data and
 * code.
 */
#include "seqaccess/residues/convert.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "objects/entry.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/packing.h"

namespace quorl {

namespace {

using Bytes = std::vector<uint8_t>;

void post_invalid(uint8_t residue) {
  post_error("SeqAccess", SEV_ERROR, 0, 0, "BSConvertSeq: invalid residue [%d=%c]", residue,
             residue);
}

// Only a conversion to two bits draws random numbers, one for each ambiguous residue; all others
// are a table.
std::optional<Bytes> convert(std::span<const uint8_t> data, uint8_t to, uint8_t from,
                             int32_t length) {
  const SeqMapTable* map = SeqMapTableFind(to, from);
  if (!map) return std::nullopt;
  std::array<uint8_t, 256> table;
  const bool draws = to == SEQCODE_ZORV2NA;
  // When values are drawn the table stays unfilled and is not read: one stored answer would turn
  // every N of the sequence into the same base.
  for (int residue = 0; residue < 256 && !draws; ++residue) {
    table[residue] = SeqMapTableConvert(map, uint8_t(residue));
  }
  Bytes converted;
  const size_t present = data.size() * residues_per_byte(from);  // maybe less than it should be
  // A stated length beyond the data doesn't inflate the reservation. Three bytes of four-bit data
  // hold at most 6 residues, so a length of 100 reserves (6 + 3) / 4 = 2 bytes for two-bit output.
  converted.reserve(stored_bytes(to, std::min(size_t(length), present)));
  ResiduePacker packer(converted, to);
  int invalid = -1;
  unpack_residues(data, from, length, [&](uint8_t residue) {
    const uint8_t value = draws ? SeqMapTableConvert(map, residue) : table[residue];
    // One residue without a counterpart fails the whole conversion. Returning false ends the
    // unpacking, and the -1 that `invalid` starts with stays distinct from residue 0.
    if (value == kNoResidue) {
      invalid = residue;
      return false;
    }
    packer.add(value);
    return true;
  });
  if (invalid >= 0) {
    post_invalid(uint8_t(invalid));
    return std::nullopt;
  }
  packer.finish();
  return converted;
}

// Between proteins and nucleotides the letters are taken as they are.
std::optional<Bytes> convert_across(std::span<const uint8_t> data, uint8_t to, uint8_t from,
                                    int32_t length) {
  const bool to_nucleotide = IsAASeqCode(from) && IsNASeqCode(to);
  const bool to_protein = IsNASeqCode(from) && IsAASeqCode(to);
  if (!to_nucleotide && !to_protein) return convert(data, to, from, length);
  const uint8_t letters_from = to_nucleotide ? SEQCODE_IUPACAA : SEQCODE_IUPACNA;
  const uint8_t letters_to = to_nucleotide ? SEQCODE_IUPACNA : SEQCODE_IUPACAA;
  // The letters are the bridge: two-bit data for SEQCODE_ZORVEAA first becomes IUPACNA letters,
  // which are then read as IUPACAA. Data already in the source letters skips the first step and is
  // used as copied here.
  std::optional<Bytes> letters(Bytes(data.begin(), data.end()));
  if (from != letters_from) letters = convert(data, letters_from, from, length);
  if (!letters || to == letters_to) return letters;
  return convert(*letters, to, letters_to, length);
}

// The four values with a single bit. A gap (0) isn't exact, and neither is a set such as 5, A or
// G.
bool is_exact4(uint8_t four_bit) {
  return four_bit == 1 || four_bit == 2 || four_bit == 4 || four_bit == 8;
}

bool has_ambiguity(std::span<const uint8_t> data, uint8_t code, int32_t length) {
  bool ambiguous = false;
  if (code == SEQCODE_IUPACNA || code == SEQCODE_ZORV4NA) {
    unpack_residues(data, code, length, [&](uint8_t residue) {
      ambiguous = code == SEQCODE_ZORV4NA
                      ? !is_exact4(residue)
                      : residue != 'A' && residue != 'C' && residue != 'G' && residue != 'T';
      return !ambiguous;
    });
  }
  return ambiguous;
}

// Replaces data that could be converted.
bool take(void** data, uint8_t* code, ByteStore* converted, uint8_t new_code) {
  if (!converted) return false;
  *data = converted;
  *code = new_code;
  return true;
}

template <class Change>
void each_literal(Bioseq* sequence, Change change) {
  for (DeltaSeq& piece : each(sequence_delta_parts(sequence))) {
    if (piece.choice == DELTA_LITERAL) change(record_of<SeqLit>(&piece));
  }
}

bool has_own_data(const Bioseq* sequence) {
  return sequence->repr == REPR_RAW || sequence->repr == REPR_CONST;
}

}  // namespace

ByteStore* BSConvertSeq(ByteStore* data, uint8_t to, uint8_t from, int32_t length) {
  auto unusable = [](uint8_t code) { return code == 0 || code == SEQCODE_GAP; };
  if (!data || unusable(to) || unusable(from) || length <= 0) return nullptr;
  // The same store comes back, so callers may store the result without asking whether it is new.
  if (to == from) return data;
  auto converted = convert_across(data->bytes(), to, from, length);
  if (!converted) return nullptr;
  // The conversion reads straight from this store's bytes, so it can be freed only now.
  Qel_BSFree(data);
  ByteStore* result = Qel_BSNew(0);
  result->content = std::move(*converted);
  return result;
}

ByteStore* BSPack(ByteStore* data, uint8_t code, int32_t length, uint8_t* packed) {
  if (!data || code == 0 || code == SEQCODE_ZORV2NA || code == SEQCODE_GAP || length == 0) {
    return nullptr;
  }
  // ACGT fits into one two-bit byte, while ACGN needs four bits and two bytes. Four-bit data with
  // an ambiguity has itself as the target and comes back unchanged.
  const uint8_t target =
      has_ambiguity(data->bytes(), code, length) ? SEQCODE_ZORV4NA : SEQCODE_ZORV2NA;
  // This is set before the conversion, so it says something only when the result isn't null.
  if (packed) *packed = target;
  return BSConvertSeq(data, target, code, length);
}

bool BioseqRawConvert(Bioseq* sequence, uint8_t to) {
  if (!sequence || !has_own_data(sequence) || sequence->seq_data_type == SEQCODE_GAP) return false;
  ByteStore* converted = BSConvertSeq(static_cast<ByteStore*>(sequence->seq_data), to,
                                      sequence->seq_data_type, sequence->length);
  return take(&sequence->seq_data, &sequence->seq_data_type, converted, to);
}

bool BioseqConvert(Bioseq* sequence, uint8_t to) {
  if (!sequence) return false;
  if (sequence->repr != REPR_DELTA) return BioseqRawConvert(sequence, to);
  // Each literal has its own alphabet code, so one that can't be converted keeps its old data
  // while the others change.
  each_literal(sequence, [to](SeqLit* literal) {
    if (literal->length <= 0 || literal->seq_data_type == SEQCODE_GAP) return;
    ByteStore* converted = BSConvertSeq(static_cast<ByteStore*>(literal->seq_data), to,
                                        literal->seq_data_type, literal->length);
    take(&literal->seq_data, &literal->seq_data_type, converted, to);
  });
  return true;
}

bool BioseqRawPack(Bioseq* sequence) {
  if (!sequence || !has_own_data(sequence)) return false;
  if (!is_nucleotide(sequence->mol)) return BioseqRawConvert(sequence, SEQCODE_ZORVEAA);
  if (sequence->seq_data_type == SEQCODE_GAP) return true;
  uint8_t code = 0;
  ByteStore* packed = BSPack(static_cast<ByteStore*>(sequence->seq_data), sequence->seq_data_type,
                             sequence->length, &code);
  return take(&sequence->seq_data, &sequence->seq_data_type, packed, code);
}

bool BioseqPack(Bioseq* sequence) {
  if (!sequence) return false;
  if (sequence->repr != REPR_DELTA) return BioseqRawPack(sequence);
  if (sequence->mol == MOL_AA) return false;
  each_literal(sequence, SeqLitPack);
  return true;
}

bool SeqLitPack(SeqLit* literal) {
  if (!literal || literal->length <= 0 || !literal->seq_data ||
      literal->seq_data_type == SEQCODE_GAP) {
    return false;
  }
  uint8_t code = 0;
  ByteStore* packed = BSPack(static_cast<ByteStore*>(literal->seq_data), literal->seq_data_type,
                             literal->length, &code);
  // The answer is ignored: data already in two bits gives null from BSPack, stays as it is and
  // still counts as success.
  take(&literal->seq_data, &literal->seq_data_type, packed, code);
  return true;
}

bool SeqEntryConvert(SeqEntry* entry, uint8_t to) {
  struct Work {
    uint8_t to;
    bool changed;
  } work{to, false};
  SeqEntryList(
      entry, &work,
      [](SeqEntry* node, void* data, int32_t, int16_t) {
        if (node->choice != ENTRY_SEQ) return;
        auto* todo = static_cast<Work*>(data);
        auto* sequence = record_of<Bioseq>(node);
        // |= runs the conversion for each sequence; || would stop converting after the first
        // success.
        todo->changed |= todo->to ? BioseqConvert(sequence, todo->to) : BioseqPack(sequence);
      },
      0, 0);
  return work.changed;
}

}  // namespace quorl
