#include "seqaccess/residues/seq_port.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <map>
#include <span>
#include <string>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/threads/locks.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/sequence_parts.h"

namespace quorl {

namespace {

// How stored bytes are read in an output alphabet.
struct Expansion {
  uint8_t from, to;           // `to` 0 for no conversion
  bool backwards;             // as complements, the last residue of a byte first
  const SeqMapTable* map;     // null when nothing is converted
  const SeqCodeTable* table;  // of the output alphabet
  uint8_t residues[256][4];   // of every byte, in reading order

  int per_byte() const { return residues_per_byte(from); }
  // Residues are drawn when two bits can't tell all of them. Each counts in the sequence of random
  // numbers, so that none may be read ahead.
  bool is_drawn() const { return map && map->to == SEQCODE_ZORV2NA; }

  uint8_t convert(uint8_t residue) const {
    // Four-bit data that is asked for as letters or four-bit values shows gaps as unknown bases.
    if (from == SEQCODE_ZORV4NA && residue == 0 &&
        (to == SEQCODE_IUPACNA || to == SEQCODE_ZORV4NA)) {
      residue = 15;
    }
    if (map) {
      residue = SeqMapTableConvert(map, residue);
    } else if (Qel_StringHasNoText(GetNameForResidue(table, residue))) {
      residue = INVALID_RESIDUE;
    }
    return backwards ? SeqCodeTableComp(table, residue) : residue;
  }
  // The stored residue at a place of a byte, counted in reading order.
  uint8_t stored_residue(uint8_t byte, int place) const {
    const int bits = 8 / per_byte();
    if (!backwards) place = per_byte() - 1 - place;
    return uint8_t(byte >> (place * bits) & ((1 << bits) - 1));
  }
};

void SeqPortSetUpAlphabet(Expansion* expansion, uint8_t stored, uint8_t wanted) {
  expansion->from = stored;
  expansion->to = wanted;
  expansion->map = wanted != 0 && wanted != stored ? SeqMapTableFind(wanted, stored) : nullptr;
  expansion->table = SeqCodeTableFind(expansion->map ? wanted : stored);
}

// The expansion from one alphabet to another, made on first use and shared by all threads.
const Expansion* find_expansion(uint8_t from, uint8_t to, bool backwards) {
  static QelMutex mutex;
  static auto& expansions = *new std::map<std::array<uint8_t, 3>, std::unique_ptr<Expansion>>;
  MutexGuard hold(mutex);
  auto& expansion = expansions[{from, to, backwards}];
  if (expansion) return expansion.get();
  expansion = std::make_unique<Expansion>();
  SeqPortSetUpAlphabet(expansion.get(), from, to);
  expansion->backwards = backwards;
  if (expansion->is_drawn()) return expansion.get();
  for (int byte = 0; byte < 256; ++byte) {
    for (int place = 0; place < expansion->per_byte(); ++place) {
      expansion->residues[byte][place] =
          expansion->convert(expansion->stored_residue(uint8_t(byte), place));
    }
  }
  return expansion.get();
}

}  // namespace

struct SeqPortPiece {
  enum Kind : uint8_t { stored, gap, nothing } kind = nothing;
  bool do_virtual = false;         // a gap yields its length in gap residues
  int32_t segment = 0;             // which segment of the whole it belongs to
  int32_t from = 0, size = 0;      // stored positions
  std::span<const uint8_t> bytes;  // the stored data
  const Expansion* expansion = nullptr;

  int32_t length() const { return kind == stored || (kind == gap && do_virtual) ? size : 0; }
};

SeqPort::SeqPort() = default;
SeqPort::~SeqPort() {
  for (Bioseq* sequence : locked) BioseqUnlock(sequence);
}

namespace {

__attribute__((format(printf, 1, 2))) bool fail(const char* format, ...) {
  char text[1024];
  va_list values;
  va_start(values, format);
  vsnprintf(text, sizeof text, format, values);
  va_end(values);
  post_error("SeqAccess", SEV_ERROR, 0, 0, "%s", text);
  return false;
}

std::string id_text(const SeqId* id) {
  if (!id) return "seqid=NULL";
  char text[41];
  SeqIdWrite(id, text, SEQID_TEXT_FASTA_SHORT, sizeof text);
  return text;
}

// Lays the pieces of sequences and locations out in reading order.
class PieceBuilder {
 public:
  PieceBuilder(SeqPort& port, uint8_t code) : port_(port), code_(code) {}

  bool add_sequence(Bioseq* sequence, int32_t start, int32_t stop, bool backwards, int depth) {
    const std::string name = id_text(SeqIdFindBest(sequence->id, 0));
    const int32_t length = BioseqGetLen(sequence);
    if (start < 0) return fail("SeqPortNew: %s start (%ld)< 0", name.c_str(), long(start));
    if (start >= length) {
      return fail("SeqPortNew: %s start(%ld) >= len(%ld)", name.c_str(), long(start), long(length));
    }
    if (stop == -1) stop = length - 1;
    if (stop < start) {
      return fail("SeqPortNew: %s stop(%ld) < start(%ld)", name.c_str(), long(stop), long(start));
    }
    if (stop >= length) {
      return fail("SeqPortNew: %s stop(%ld) >= len(%ld)", name.c_str(), long(stop), long(length));
    }
    switch (sequence->repr) {
      case REPR_VIRTUAL:
      case REPR_MAP:
        add_gap(stop - start + 1, port_.do_virtual);
        return true;
      case REPR_RAW:
      case REPR_CONST:
        add_stored(sequence->seq_data, sequence->seq_data_type, start, stop, backwards);
        return true;
      case REPR_SEG:
      case REPR_REF:
      case REPR_DELTA: {
        const EntityScope own(sequence);
        return add_parts(parts_in_range(sequence, start, stop, backwards), name, depth);
      }
      default:
        return true;
    }
  }

  void add_nothing() { append({}); }

  void next_segment() { ++segment_; }

 private:
  SeqPortPiece& append(const SeqPortPiece& piece) {
    port_.pieces.push_back(piece);
    port_.pieces.back().segment = segment_;
    return port_.pieces.back();
  }

  void add_gap(int32_t size, bool do_virtual) {
    SeqPortPiece& piece = append({});
    piece.kind = SeqPortPiece::gap;
    piece.size = size;
    piece.do_virtual = do_virtual;
  }

  void add_stored(const void* data, uint8_t stored, int32_t from, int32_t to, bool backwards) {
    if (stored == SEQCODE_GAP) {
      add_gap(to - from + 1, true);
      return;
    }
    SeqPortPiece& piece = append({});
    piece.kind = SeqPortPiece::stored;
    piece.from = from;
    piece.size = to - from + 1;
    if (data) piece.bytes = static_cast<const ByteStore*>(data)->bytes();
    piece.expansion = find_expansion(stored, code_, backwards);
  }

  bool add_parts(const std::vector<SequencePart>& parts, const std::string& name, int depth) {
    if (parts.empty()) return fail("SeqPortNew: no data found for %s", name.c_str());
    for (const SequencePart& part : parts) {
      if (depth == 0) next_segment();
      if (part.literal) {
        const SeqLit* literal = part.literal;
        if (literal->seq_data) {
          add_stored(literal->seq_data, literal->seq_data_type, part.from, part.to, part.backwards);
        } else {
          add_gap(part.to - part.from + 1, true);
        }
      } else if (part.location->choice == SEQLOC_NULL) {
        add_nothing();
      } else if (!add_component(part, name, depth)) {
        return false;
      }
    }
    return true;
  }

  bool add_component(const SequencePart& part, const std::string& name, int depth) {
    const SeqId* id = SeqLocId(part.location);
    Bioseq* component = id && depth < kMaxSequenceDepth ? BioseqLockById(id) : nullptr;
    if (!component) {
      return fail("SeqPortNew: %s could not find component %s", name.c_str(), id_text(id).c_str());
    }
    port_.locked.push_back(component);
    return add_sequence(component, part.from, part.to, part.backwards, depth + 1) ||
           fail("SeqPortNew: %s unexpected null during recursion", name.c_str());
  }

  SeqPort& port_;
  const uint8_t code_;
  int32_t segment_ = 0;
};

template <int PerByte>
void expand(const Expansion& expansion, const uint8_t* bytes, int step, int count, uint8_t* out) {
  for (int i = 0; i < count; ++i) {
    memcpy(out + i * PerByte, expansion.residues[bytes[i * step]], PerByte);
  }
}

// Reads whole bytes into the cache, from the one that holds the next residue on.
void read_stored(SeqPort& port, const SeqPortPiece& piece) {
  const Expansion& expansion = *piece.expansion;
  const bool backwards = expansion.backwards;
  const int32_t position =
      backwards ? piece.from + piece.size - 1 - port.in_piece : piece.from + port.in_piece;
  const int per_byte = expansion.per_byte();
  const size_t byte = position / per_byte;
  if (byte >= piece.bytes.size()) return;  // shorter than stated
  const int place = position % per_byte, skipped = backwards ? per_byte - 1 - place : place;
  if (expansion.is_drawn()) {
    port.cache[0] = expansion.convert(expansion.stored_residue(piece.bytes[byte], skipped));
    port.cached = 1;
    return;
  }
  const int left =
      int(std::min<int64_t>(int64_t(skipped) + piece.size - port.in_piece, sizeof port.cache));
  const size_t held = backwards ? byte + 1 : piece.bytes.size() - byte;
  const int count = int(std::min<size_t>(held, (left + per_byte - 1) / per_byte));
  const uint8_t* bytes = &piece.bytes[byte];
  const int step = backwards ? -1 : 1;
  switch (per_byte) {
    case 4:
      expand<4>(expansion, bytes, step, count, port.cache);
      break;
    case 2:
      expand<2>(expansion, bytes, step, count, port.cache);
      break;
    default:
      expand<1>(expansion, bytes, step, count, port.cache);
      break;
  }
  port.used = int16_t(skipped);
  port.cached = int16_t(std::min(left, count * per_byte));
}

void read_gap(SeqPort& port, int32_t left) {
  const bool zero = port.gap_is_zero && port.new_code == SEQCODE_ZORV4NA;
  port.cached = int16_t(std::min<int32_t>(left, sizeof port.cache));
  std::fill_n(port.cache, port.cached, zero ? uint8_t(0) : GetGapCode(port.new_code));
}

// Fills the cache at the position, or gives the special code that comes first.
uint8_t fill_cache(SeqPort& port) {
  for (;;) {
    if (port.cur_pos < 0) {
      if (!port.is_circle || port.length == 0) return SEQPORT_EOF;
      SeqPortSeek(&port, -1, 2);
      if (port.is_seg) return SEQPORT_EOS;
    }
    if (port.cur_pos >= port.length) {
      if (port.is_null && !std::exchange(port.null_told, true)) return SEQPORT_VIRT;
      if (!port.is_circle || port.length == 0) return SEQPORT_EOF;
      SeqPortSeek(&port, 0, 0);
      if (port.is_seg) return SEQPORT_EOS;
    }
    const SeqPortPiece& piece = port.pieces[port.piece];
    const int32_t left = piece.length() - port.in_piece;
    if (left > 0) {
      port.used = port.cached = 0;
      if (piece.kind == SeqPortPiece::gap) {
        read_gap(port, left);
      } else {
        read_stored(port, piece);
      }
      return port.cached > 0 ? 0 : uint8_t(SEQPORT_EOF);
    }
    const bool passed_nothing = piece.length() == 0;
    const bool segment_ends = port.pieces[port.piece + 1].segment != piece.segment;
    ++port.piece;
    port.in_piece = 0;
    if (port.is_seg && segment_ends) return SEQPORT_EOS;
    if (passed_nothing) return SEQPORT_VIRT;
  }
}

void advance(SeqPort& port, int count) {
  port.used = int16_t(port.used + count);
  port.in_piece += count;
  port.cur_pos += count;
}

void SeqPortSetUpFields(SeqPort& port, Bioseq* sequence, int32_t start, int32_t stop,
                        uint8_t strand, uint8_t code) {
  port.bioseq = sequence;
  port.start = start;
  port.stop = stop == -1 ? BioseqGetLen(sequence) - 1 : stop;
  port.strand = strand;
  port.new_code = code;
}

// The sequence of a simple location; locked for as long as the port lives. `depth` is 1 when the
// location is itself a segment of the whole.
bool add_simple_location(SeqPort& port, PieceBuilder& builder, const SeqLoc* location, int depth) {
  if (location->choice == SEQLOC_NULL) {
    builder.add_nothing();
    return true;
  }
  const SeqId* id = SeqLocId(location);
  Bioseq* sequence = id ? BioseqLockById(id) : nullptr;
  if (!sequence) return false;
  port.locked.push_back(sequence);
  const bool whole = location->choice == SEQLOC_WHOLE;
  const int32_t start = whole ? 0 : SeqLocStart(location);
  const int32_t stop = whole ? -1 : SeqLocStop(location);
  const uint8_t strand = whole ? uint8_t(STRAND_UNKNOWN) : SeqLocStrand(location);
  SeqPortSetUpFields(port, sequence, start, stop, strand, port.new_code);
  return builder.add_sequence(sequence, start, stop, strand == STRAND_MINUS, depth);
}

}  // namespace

SeqPort* SeqPortNew(Bioseq* sequence, int32_t start, int32_t stop, uint8_t strand, uint8_t code) {
  OwnedSeqPort port(new SeqPort);
  if (!sequence) return port.release();
  SeqPortSetUpFields(*port, sequence, start, stop, strand, code);
  PieceBuilder builder(*port, code);
  if (!builder.add_sequence(sequence, start, stop, strand == STRAND_MINUS, 0)) return nullptr;
  SeqPortAdjustLength(port.get());
  SeqPortSeek(port.get(), 0, 0);
  return port.release();
}

SeqPort* SeqPortNewByLoc(const SeqLoc* location, uint8_t code) {
  if (!location) return nullptr;
  OwnedSeqPort port(new SeqPort);
  port->new_code = code;
  PieceBuilder builder(*port, code);
  switch (location->choice) {
    case SEQLOC_NULL:
    case SEQLOC_WHOLE:
    case SEQLOC_INT:
    case SEQLOC_PNT:
    case SEQLOC_PACKED_PNT:
      if (!add_simple_location(*port, builder, location, 0)) return nullptr;
      break;
    case SEQLOC_PACKED_INT:
    case SEQLOC_MIX:
      for (const SeqLoc& part : parts_of(location)) {
        if (!add_simple_location(*port, builder, &part, 1)) {
          fail("SeqPortNewByLoc unexpected null during recursion [loc=%s][curr=%s]",
               location_text(location).c_str(), location_text(&part).c_str());
          return nullptr;
        }
        builder.next_segment();
      }
      port->bioseq = nullptr;
      port->start = 0;
      port->strand = STRAND_UNKNOWN;
      break;
    case SEQLOC_FEAT:
      fail("SeqLocNewByLoc: Seq-loc.feat not supported");
      return nullptr;
    default:
      return nullptr;
  }
  SeqPortAdjustLength(port.get());
  SeqPortSeek(port.get(), 0, 0);
  if (!port->bioseq) port->stop = port->length - 1;
  return port.release();
}

SeqPort* SeqPortFree(SeqPort* port) {
  delete port;
  return nullptr;
}

int16_t SeqPortSeek(SeqPort* port, int32_t offset, int16_t origin) {
  if (!port) return 1;
  port->cached = port->used = 0;
  int64_t target = offset;
  switch (origin) {
    case 0:
      break;
    case 1:
      target += port->cur_pos;
      break;
    case 2:
      if (offset > 0) return 1;
      target += port->length;
      break;
    default:
      return 1;
  }
  if (port->is_circle && port->length > 0 && origin == 1) {
    target = (target % port->length + port->length) % port->length;
  }
  if (target < 0 || target > port->length) return 1;
  port->cur_pos = int32_t(target);
  port->null_told = false;
  port->pending = 0;  // that told of the place that the port leaves
  // The piece that holds the target; pieces without residues hold none.
  port->piece = 0;
  port->in_piece = int32_t(target);
  while (port->piece + 1 < port->pieces.size() &&
         port->in_piece >= port->pieces[port->piece].length()) {
    port->in_piece -= port->pieces[port->piece++].length();
  }
  return 0;
}

int32_t SeqPortTell(const SeqPort* port) { return port ? port->cur_pos : -1; }

uint8_t SeqPortGetResidue(SeqPort* port) {
  if (!port) return SEQPORT_EOF;
  if (port->used >= port->cached) {
    if (const uint8_t code = fill_cache(*port)) return code;
  }
  const uint8_t residue = port->cache[port->used];
  advance(*port, 1);
  return residue;
}

int16_t SeqPortRead(SeqPort* port, uint8_t* buffer, int16_t count) {
  if (!port || !buffer || count < 1) return 0;
  if (port->pending) return int16_t(-std::exchange(port->pending, uint8_t(0)));
  int read = 0;
  while (read < count) {
    if (port->used >= port->cached) {
      if (const uint8_t code = fill_cache(*port)) {
        if (read == 0) return int16_t(-code);
        port->pending = code;
        break;
      }
    }
    int held = std::min<int>(count - read, port->cached - port->used);
    const uint8_t* residues = port->cache + port->used;
    const auto* invalid = static_cast<const uint8_t*>(memchr(residues, INVALID_RESIDUE, held));
    if (invalid) held = int(invalid - residues);
    std::copy_n(residues, held, buffer + read);
    advance(*port, held + (invalid != nullptr));
    read += held;
    if (invalid) {
      if (read == 0) return -INVALID_RESIDUE;
      port->pending = INVALID_RESIDUE;
      break;
    }
  }
  return int16_t(read);
}

std::vector<uint8_t> remaining_residues(SeqPort* port) {
  std::vector<uint8_t> residues;
  residues.reserve(size_t(std::max(port->length - port->cur_pos, 0)));
  for (uint8_t residue; (residue = SeqPortGetResidue(port)) != SEQPORT_EOF;) {
    if (residue < SEQPORT_VIRT) residues.push_back(residue);
  }
  return residues;
}

bool SeqPortAdjustLength(SeqPort* port) {
  if (!port) return false;
  port->length = 0;
  for (const SeqPortPiece& piece : port->pieces) port->length += piece.length();
  if (!port->pieces.empty()) {
    port->is_null = port->pieces.size() == 1 && port->pieces[0].kind != SeqPortPiece::stored &&
                    port->length == 0;
  }
  port->cur_pos = -1;
  port->cached = port->used = 0;
  return true;
}

bool SeqPortSetValues(SeqPort* port) {
  if (!port) return false;
  bool has_gaps = false;
  for (SeqPortPiece& piece : port->pieces) {
    if (piece.kind != SeqPortPiece::gap) continue;
    has_gaps = true;
    piece.do_virtual = port->do_virtual;
  }
  if (!has_gaps) return true;
  SeqPortAdjustLength(port);
  return SeqPortSeek(port, 0, 0) == 0;
}

bool SeqPortSet_do_virtualEx(SeqPort* port, bool do_virtual, bool gap_is_zero) {
  if (!port) return false;
  const bool is_set = port->do_virtual == do_virtual && port->gap_is_zero == gap_is_zero &&
                      std::ranges::all_of(port->pieces, [do_virtual](const SeqPortPiece& piece) {
                        return piece.kind != SeqPortPiece::gap || piece.do_virtual == do_virtual;
                      });
  if (is_set) return true;  // and stays where it is
  port->do_virtual = do_virtual;
  port->gap_is_zero = gap_is_zero;
  return SeqPortSetValues(port);
}

bool SeqPortSet_do_virtual(SeqPort* port, bool do_virtual) {
  return SeqPortSet_do_virtualEx(port, do_virtual, false);
}

bool SeqPortSet_is_circle(SeqPort* port, bool is_circle) {
  if (port) port->is_circle = is_circle;
  return port;
}

bool SeqPortSet_is_seg(SeqPort* port, bool is_seg) {
  if (port) port->is_seg = is_seg;
  return port;
}

}  // namespace quorl
