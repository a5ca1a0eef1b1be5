/*
 * Reads four-bit residues from a port into two-bit data with a separate list of ambiguities, and
 * puts the two together again. SPCompressDNA hands SPCompressRead to the compressor as its source
 * of input; SPRebuildDNA first widens the bases and then restores the ambiguous ones from the
 * list.
 */
#include "seqaccess/residues/packed_port.h"

#include <algorithm>

#include "runtime/errors/error_post.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/seq_port.h"
#include "seqaccess/residues/two_bit_form.h"

namespace quorl {

namespace {

int32_t SPCompressRead(void* port, uint8_t* buffer, int32_t bytes) {
  // Residues are merged in with |=, so the buffer must start as zeros. Residues 1, 2 and 4 give
  // the bytes 0x12 and 0x40, and the count returned is 3, in residues and not bytes.
  std::fill_n(buffer, bytes, uint8_t(0));
  int32_t count = 0;
  while (count < 2 * bytes) {
    const uint8_t residue = SeqPortGetResidue(static_cast<SeqPort*>(port));
    if (residue == SEQPORT_EOF) break;
    if (residue == SEQPORT_VIRT) continue;
    if (residue > 15) {
      post_error("SeqAccess", SEV_WARNING, 0, 0, "[Bad residue]\n");
      return -1;
    }
    buffer[count / 2] |= uint8_t(count % 2 ? residue : residue << 4);
    ++count;
  }
  return count;
}

}  // namespace

SPCompress SPCompressDNA(SeqPort* port) {
  SPCompress packed;
  if (!port || port->new_code != SEQCODE_ZORV4NA) return packed;
  const int32_t length = port->length - port->cur_pos;
  packed.buffer.reset(Qel_BSNew(length / 4 + 1));
  uint32_t* ambiguities;
  if (!GenericCompressDNAEx(port, packed.buffer.get(), uint32_t(length), SPCompressRead,
                            BSCompressWrite, &ambiguities, true)) {
    packed.buffer.reset();
  }
  packed.ambiguities.reset(ambiguities);
  return packed;
}

bool SPRebuildDNA(SPCompress* packed) {
  if (!packed || packed->type != SEQCODE_ZORV2NA || Qel_BSLen(packed->buffer.get()) == 0) {
    return false;
  }
  const auto bytes = packed->buffer->bytes();
  const auto length = int32_t(two_bit_length(int64_t(bytes.size()), bytes.back()));
  ByteStore* four_bit =
      BSConvertSeq(packed->buffer.get(), SEQCODE_ZORV4NA, SEQCODE_ZORV2NA, length);
  // Up to here nothing in *packed has changed. After a success the old store is gone, and a reset
  // without the release would free it a second time.
  if (!four_bit) return false;
  packed->buffer.release();  // it went into the conversion
  packed->buffer.reset(BSRebuildDNA_4na(four_bit, packed->ambiguities.get()));
  packed->type = SEQCODE_ZORV4NA;
  packed->residues = length;
  return true;
}

}  // namespace quorl
