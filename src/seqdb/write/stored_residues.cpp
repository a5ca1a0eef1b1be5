/*
 * Brings the residues of one sequence into the form of the database and keeps views of the result.
 * Input already in the target alphabet isn't copied: `bytes_` then points into the caller's
 * memory, which must outlive its use. Other input ends up in `converted_` or `packed_`, which
 * later calls overwrite, so spans from an earlier call don't last.
 */
#include "seqdb/write/stored_residues.h"

#include "objects/residue_codes.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/packing.h"
#include "seqaccess/residues/two_bit_form.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

// Empty when that is not possible.
std::vector<uint8_t> converted(std::span<const uint8_t> residues, uint8_t from, uint8_t to,
                               int32_t length) {
  Owned<ByteStore, Qel_BSFree> store(Qel_BSNew(0));
  store->content.assign(residues.begin(), residues.end());
  ByteStore* result = BSConvertSeq(store.get(), to, from, length);  // takes the store over
  if (!result) return {};
  // The conversion has taken the old store over, so `reset` must not free it.
  store.release();
  store.reset(result);
  return std::move(store->content);
}

}  // namespace

bool StoredResidues::set(uint8_t alphabet, std::span<const uint8_t> residues, int32_t length) {
  // Nucleotides that come already packed add nothing here, and must not inherit the list of the
  // sequence before.
  ambiguities_.clear();
  return is_protein_ ? set_protein(alphabet, residues, length)
                     : set_nucleotide(alphabet, residues, length);
}

bool StoredResidues::set_protein(uint8_t alphabet, std::span<const uint8_t> residues,
                                 int32_t length) {
  if (alphabet != SEQCODE_ZORVSTDAA) {
    converted_ = converted(residues, alphabet, SEQCODE_ZORVSTDAA, length);
    residues = converted_;
  }
  // A failed conversion left nothing, so it ends here too, unless the length is 0.
  if (residues.size() < size_t(length)) return false;
  bytes_ = residues.first(length);
  return are_amino_acids(bytes_.data(), bytes_.size());
}

bool StoredResidues::set_nucleotide(uint8_t alphabet, std::span<const uint8_t> residues,
                                    int32_t length) {
  if (alphabet != SEQCODE_ZORV2NA) {
    if (alphabet != SEQCODE_ZORV8NA) {
      if (alphabet != SEQCODE_ZORV4NA) {
        packed_ = converted(residues, alphabet, SEQCODE_ZORV4NA, length);
        residues = packed_;
      }
      converted_.clear();
      // Reads `packed_` to its end before compress_nucleotides overwrites it.
      unpack_residues(residues, SEQCODE_ZORV4NA, length, [this](uint8_t residue) {
        converted_.push_back(residue);
        return true;
      });
      residues = converted_;
    }
    if (residues.size() < size_t(length) ||
        !compress_nucleotides(residues.first(length), long_form_, &packed_, &ambiguities_)) {
      return false;
    }
    residues = packed_;
  }
  const size_t whole = size_t(length) / 4;
  const int left = length % 4;
  if (residues.size() < whole + (left > 0)) return false;
  bytes_ = residues.first(whole);
  // Up to three residues lie in the high six bits, their number in the low two. For length 10,
  // `whole` and `left` are 2, and a third byte 0xB7 becomes 0xB4 + 2 = 0xB6.
  last_byte_ = left ? uint8_t((residues[whole] & 0xFC) + left) : 0;
  return true;
}

}  // namespace quorl
