#include "seqaccess/records/turn_sequence.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "objects/location.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/packing.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

namespace {

bool refuse(const char* text) {
  post_error("SeqAccess", SEV_ERROR, 0, 0, "%s", text);
  return false;
}

template <class... Values>
bool refuse(const char* format, Values... values) {
  post_error("SeqAccess", SEV_ERROR, 0, 0, format, values...);
  return false;
}

// Every byte with the complements of its residues.
std::array<uint8_t, 256> complements(const SeqCodeTable* table, uint8_t alphabet) {
  const int count = residues_per_byte(alphabet), bits = 8 / count;
  std::array<uint8_t, 256> bytes{};
  for (int byte = 0; byte < 256; ++byte) {
    for (int shift = 0; shift < 8; shift += bits) {
      const auto residue = uint8_t(byte >> shift & ((1 << bits) - 1));
      const uint8_t other = SeqCodeTableComp(table, residue);
      bytes[size_t(byte)] |= uint8_t((other == kNoResidue ? residue : other) << shift);
    }
  }
  return bytes;
}

using TurnData = bool (*)(uint8_t alphabet, int32_t length, ByteStore* data);

// Applies `turn` to the residues of each piece of a delta sequence, if they are all its own.
bool turn_literals(Bioseq* sequence, TurnData turn, const char* far_pieces) {
  std::vector<SeqLit*> literals;
  for (DeltaSeq& piece : each(sequence_delta_parts(sequence))) {
    if (piece.choice != DELTA_LITERAL) return refuse(far_pieces);
    if (!IsDeltaSeqGap(&piece)) literals.push_back(record_of<SeqLit>(&piece));
  }
  return std::ranges::all_of(literals, [turn](SeqLit* literal) {
    return turn(literal->seq_data_type, literal->length,
                static_cast<ByteStore*>(literal->seq_data));
  });
}

template <class Node>
Node* reversed_chain(Node* chain) {
  Node* reversed = nullptr;
  for (Node& node : each(chain)) node.next = std::exchange(reversed, &node);
  return reversed;
}

bool DeltaBioseqReverse(Bioseq* sequence) {
  if (!turn_literals(sequence, ReverseSeqData,
                     "Error: Can't reverse delta sequences with far locs\n")) {
    return false;
  }
  sequence->seq_ext = reversed_chain(sequence_delta_parts(sequence));
  return true;
}

bool DeltaBioseqComplement(Bioseq* sequence) {
  return turn_literals(sequence, ComplementSeqData,
                       "Error: Can't complement delta sequences with far locs\n");
}

bool turn_residues(Bioseq* sequence, TurnData turn_raw, bool (*turn_delta)(Bioseq*)) {
  switch (sequence->repr) {
    case REPR_RAW:
      return turn_raw(sequence->seq_data_type, sequence->length,
                      static_cast<ByteStore*>(sequence->seq_data));
    case REPR_DELTA:
      return turn_delta(sequence);
    default:
      return refuse("Error: not a raw or delta sequence\n");
  }
}

// "All of a sequence" has no strand that could be turned, but an interval has. False when the
// length of the sequence isn't known.
bool give_strand(SeqLoc* part) {
  if (part->choice != SEQLOC_WHOLE) return true;
  auto* id = record_of<SeqId>(part);
  const int32_t length = sequence_length(id, true);
  if (length <= 0) return false;
  SeqInt* interval = SeqIntNew();
  interval->to = length - 1;
  interval->id = id;
  part->choice = SEQLOC_INT;
  part->data.pointer_value = interval;
  return true;
}
bool give_strands(SeqLoc* location) {
  for (SeqLoc& part : parts_of(location)) {
    if (!give_strand(&part)) return false;
  }
  return true;
}

bool SegRevComp(Bioseq* sequence) {
  SeqLoc all{};
  all.choice = SEQLOC_MIX;
  all.data.pointer_value = sequence->seq_ext;
  if (!give_strands(&all)) return false;
  SeqLocRevCmp(&all);
  sequence->seq_ext = all.data.pointer_value;
  return true;
}

bool DeltaRevComp(Bioseq* sequence) {
  DeltaSeq* pieces = sequence_delta_parts(sequence);
  for (DeltaSeq& piece : each(pieces)) {
    const bool fits =
        piece.choice == DELTA_LOC ? give_strands(record_of<SeqLoc>(&piece)) : IsDeltaSeqGap(&piece);
    if (!fits) return false;
  }
  for (DeltaSeq& piece : each(pieces)) {
    if (piece.choice == DELTA_LOC) SeqLocRevCmp(record_of<SeqLoc>(&piece));
  }
  sequence->seq_ext = reversed_chain(pieces);
  return true;
}

}  // namespace

bool ComplementSeqData(uint8_t alphabet, int32_t length, ByteStore* data) {
  if (!data) return refuse("Error:  no sequence data\n");
  if (alphabet == SEQCODE_GAP) return false;
  if (alphabet == SEQCODE_ZORVPNA) {
    post_error("SeqAccess", SEV_WARNING, 0, 0, "Error: Don't yet know how to complement profile\n");
    return false;
  }
  if (!IsNASeqCode(alphabet)) {
    return refuse("Error:  cannot complement aa ; No ->mol flag on Bioseq\n");
  }
  const SeqCodeTable* table = SeqCodeTableFind(alphabet);
  if (!table) return refuse("Can't open table\n");
  const std::array<uint8_t, 256> bytes = complements(table, alphabet);
  for (uint8_t& byte : data->content) byte = bytes[byte];
  // What is left over in the last byte is no residue and stays 0.
  const int per_byte = residues_per_byte(alphabet), used = length % per_byte;
  const size_t last = size_t(length / per_byte);
  if (used > 0 && last < data->content.size()) {
    data->content[last] &= uint8_t(0xFF << (8 - used * 8 / per_byte));
  }
  return true;
}

bool ReverseSeqData(uint8_t alphabet, int32_t length, ByteStore* data) {
  if (!data) return refuse("Error:  No sequence data\n");
  switch (alphabet) {
    case SEQCODE_GAP:
      return false;
    case SEQCODE_ZORVPNA:
      post_error("SeqAccess", SEV_WARNING, 0, 0, "Error: Don't yet know how to reverse profile\n");
      return false;
    case SEQCODE_ZORVPAA:
      return refuse("Error:  cannot  reverse %s protein alphabet", "profile");
    case SEQCODE_IUPACAA3:
      return refuse("Error:  cannot  reverse %s protein alphabet", "three-letter");
  }
  if (!SeqCodeTableFind(alphabet)) return refuse("Can't open table\n");
  if (residues_per_byte(alphabet) == 1) {
    std::ranges::reverse(data->content);
    return true;
  }
  std::vector<uint8_t> residues, turned;
  residues.reserve(size_t(length));
  unpack_residues(data->bytes(), alphabet, length, [&](uint8_t residue) {
    residues.push_back(residue);
    return true;
  });
  turned.reserve(data->content.size());
  ResiduePacker packer(turned, alphabet);
  for (auto residue = residues.rbegin(); residue != residues.rend(); ++residue) {
    packer.add(*residue);
  }
  packer.finish();
  data->content = std::move(turned);
  data->position = 0;
  return true;
}

bool BioseqReverse(Bioseq* sequence) {
  if (!sequence) return refuse("Error: not a BioseqPtr\n");
  return turn_residues(sequence, ReverseSeqData, DeltaBioseqReverse);
}

bool BioseqComplement(Bioseq* sequence) {
  if (!sequence) return refuse("Error: not a BioseqPtr\n");
  if (sequence->mol == MOL_AA) return refuse("Error:  cannot complement aa\n");
  return turn_residues(sequence, ComplementSeqData, DeltaBioseqComplement);
}

bool BioseqRevComp(Bioseq* sequence) {
  return BioseqReverse(sequence) && BioseqComplement(sequence);
}

bool ContigRevComp(Bioseq* sequence) {
  if (!sequence) return refuse("ContigRevComp: empty BioseqPtr");
  const bool segmented = sequence->repr == REPR_SEG && sequence->seq_ext_type == SEQEXT_SEG;
  if (!sequence->seq_ext || (!segmented && !sequence_delta_parts(sequence))) {
    return refuse("ContigRevComp: not a segmented or delta BioseqPtr");
  }
  if (!(segmented ? SegRevComp(sequence) : DeltaRevComp(sequence))) return false;
  sequence->hist = SeqHistFree(sequence->hist);
  return true;
}

uint32_t BioseqHash(Bioseq* sequence) {
  if (!sequence) return 0;
  const uint8_t alphabet = is_nucleotide(sequence->mol) ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA;
  const OwnedSeqPort port(SeqPortNew(sequence, 0, -1, STRAND_PLUS, alphabet));
  if (!port || port->is_null) return 0;
  uint32_t hash = 0;
  for (uint8_t residue; (residue = SeqPortGetResidue(port.get())) != SEQPORT_EOF;) {
    hash = residue + hash * 1103515245U + 12345U;
  }
  return hash;
}

}  // namespace quorl
