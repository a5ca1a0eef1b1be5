// The letters of a sequence or location in large blocks: nucleotides as IUPAC letters, proteins as
// extended amino-acid letters, the minus strand of a nucleotide as the reverse complement.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// How gaps and virtual parts come out. The first four are modes, the others combine with them.
enum StreamFlags : uint32_t {
  STREAM_NO_GAPS = 0,
  STREAM_EXPAND_GAPS = 1,  // as many N or X as the gap is long
  STREAM_GAP_TO_SINGLE_DASH = 2,
  STREAM_EXPAND_GAPS_TO_DASHES = 3,
  STREAM_GAP_MODE = 3,           // the mask of the modes
  STREAM_KNOWN_GAP_AS_PLUS = 4,  // "+" in a gap of known length
  STREAM_SUPPRESS_VIRTUAL = 8,
  STREAM_VIRT_AS_PLUS = 16,
  STREAM_CORRECT_INVAL = 64,   // a value without a letter becomes N or X
  STREAM_ALLOW_NEG_KXS = 128,  // components whose kx number is 0 or less
};

// Gets each block, with a terminator, and the caller's data.
using StreamProc = void (*)(char* text, void* data);

// The number of letters, or minus it (at least -1) when a part could not be had. A single "-" or
// "+" for a gap doesn't count. Without a callback, `data` is a buffer that has room for all.
int32_t SeqPortStream(Bioseq* sequence, uint32_t flags, void* data, StreamProc proc);
int32_t SeqPortStreamInt(Bioseq* sequence, int32_t start, int32_t stop, uint8_t strand,
                         uint32_t flags, void* data, StreamProc proc);  // stop -1: to the end
int32_t SeqPortStreamLoc(const SeqLoc* location, uint32_t flags, void* data, StreamProc proc);
// All letters, without those of missing parts.
std::string streamed_letters(const SeqLoc* location, uint32_t flags);
std::string streamed_letters(Bioseq* sequence, uint32_t flags);
std::string streamed_letters(Bioseq* sequence, int32_t start, int32_t stop, uint8_t strand,
                             uint32_t flags);

// One letter at a time, with the gaps as the flags ask.
struct StreamCache {
  Bioseq* sequence;  // or
  const SeqLoc* location;
  char buffer[4004];
  int16_t index, count;  // next letter, letters held
  int32_t offset;        // position of the first letter held
  int32_t length;
  uint32_t flags;
};
bool StreamCacheSetup(Bioseq* sequence, const SeqLoc* location, uint32_t flags, StreamCache* cache);
char StreamCacheGetResidue(StreamCache* cache);  // 0 at the end
bool StreamCacheSetPosition(StreamCache* cache, int32_t position);

}  // namespace quorl
