// Reads the residues of a sequence or location one after the other, in the alphabet that the caller
// wants, however the sequence is stored or put together. The minus strand comes out as the reverse
// complement.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"
#include "runtime/record.h"

namespace quorl {

// What a read gives in place of a residue (0 to 250).
enum : uint8_t {
  SEQPORT_VIRT = 251,     // a part without residues was passed
  SEQPORT_EOS = 252,      // the end of a segment, when is_seg is set
  SEQPORT_EOF = 253,      // no more data
  INVALID_RESIDUE = 255,  // a value that the output alphabet doesn't name
};

// One stretch of stored data, or of nothing, that a port reads in one go.
struct SeqPortPiece;

struct SeqPort {
  SeqPort();
  ~SeqPort();
  SeqPort(const SeqPort&) = delete;
  SeqPort& operator=(const SeqPort&) = delete;

  Bioseq* bioseq = nullptr;     // null for a port over a location with several parts
  int32_t start = 0, stop = 0;  // the positions covered, inclusive
  int32_t length = 0;           // residues that the port yields
  int32_t cur_pos = 0;          // in reading order; -1 until a seek, when the length was adjusted
  uint8_t strand = 0;
  uint8_t new_code = 0;      // the output alphabet, 0 for the stored one
  bool is_circle = false;    // reading goes on at the start
  bool is_seg = false;       // report the ends of segments
  bool is_null = false;      // nothing to read
  bool do_virtual = false;   // virtual parts yield gap residues
  bool gap_is_zero = false;  // as 0 in the four-bit alphabet

  // The work of the functions below.
  std::vector<SeqPortPiece> pieces;  // in reading order
  std::vector<Bioseq*> locked;
  size_t piece = 0;        // being read
  int32_t in_piece = 0;    // residues of it that are read
  bool null_told = false;  // that there is nothing to read
  uint8_t pending = 0;     // a code that SeqPortRead holds back for its next call
  uint8_t cache[1024];     // residues that are read ahead
  int16_t cached = 0, used = 0;
};

// Positions start to stop of the sequence; stop -1 means its end. Null after a message.
SeqPort* SeqPortNew(Bioseq* sequence, int32_t start, int32_t stop, uint8_t strand, uint8_t code);
SeqPort* SeqPortNewByLoc(const SeqLoc* location, uint8_t code);
SeqPort* SeqPortFree(SeqPort* port);

using OwnedSeqPort = Owned<SeqPort, SeqPortFree>;

// Where SeqPortSeek counts from: 0 the start, 1 the position, 2 the end. 0 on success, else 1.
int16_t SeqPortSeek(SeqPort* port, int32_t offset, int16_t origin);
int32_t SeqPortTell(const SeqPort* port);
uint8_t SeqPortGetResidue(SeqPort* port);
// Reads up to `count` residues; their number, or minus a special code when there was none.
int16_t SeqPortRead(SeqPort* port, uint8_t* buffer, int16_t count);
std::vector<uint8_t> remaining_residues(SeqPort* port);  // without special codes

bool SeqPortSet_do_virtual(SeqPort* port, bool do_virtual);
bool SeqPortSet_do_virtualEx(SeqPort* port, bool do_virtual, bool gap_is_zero);
bool SeqPortSet_is_circle(SeqPort* port, bool is_circle);
bool SeqPortSet_is_seg(SeqPort* port, bool is_seg);
// Makes an open port follow `do_virtual` and `gap_is_zero` when the caller has changed the fields
// themselves. One that has gaps starts anew.
bool SeqPortSetValues(SeqPort* port);
// Measures the port anew. It has no position then: seek before you read.
bool SeqPortAdjustLength(SeqPort* port);

}  // namespace quorl
