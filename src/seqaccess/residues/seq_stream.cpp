#include "seqaccess/residues/seq_stream.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entity_ids.h"
#include "objmgr/registry.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/sequence_parts.h"

namespace quorl {

namespace {

constexpr int32_t kBlockBytes = 1000;  // stored bytes for one call
constexpr int32_t kGapBlock = 4000;

constexpr std::array<char, 256> kComplement = [] {
  constexpr char kPairs[] = "ATBVCGDHGCHDKMMKNNRYSSTAUAVBWWYR";
  std::array<char, 256> table{};
  for (int i = 0; kPairs[i]; i += 2) {
    table[uint8_t(kPairs[i])] = kPairs[i + 1];
    table[uint8_t(kPairs[i] + 32)] = kPairs[i + 1];
  }
  table['-'] = '-';
  return table;
}();

// How often, and with which pause, a component that is not found is looked for.
struct Retries {
  int attempts, seconds;
};
const Retries& retries() {
  static const Retries settings = [] {
    auto number = [](const char* name) {
      const char* text = getenv(name);
      return text ? atoi(text) : 0;
    };
    return Retries{number("SEQPORT_STREAM_FETCH_ATTEMPTS"), number("SEQPORT_STREAM_RETRY_SLEEP")};
  }();
  return settings;
}

bool is_known_gap(const SeqLit* literal) { return !literal->fuzz; }

class Streamer {
 public:
  Streamer(uint32_t flags, void* data, StreamProc proc) : flags_(flags), data_(data), proc_(proc) {
    if (!proc) *static_cast<char*>(data) = '\0';
  }

  // The letters that came out, negative when some are missing.
  int32_t result(int32_t count) const { return !failed_ ? count : count > 0 ? -count : -1; }

  int32_t sequence(Bioseq* sequence, int32_t start, int32_t stop, uint8_t strand) {
    if (stop < 0) stop = std::max(sequence->length, 0) - 1;
    start = std::max(start, 0);
    if (stop < start || stop >= sequence->length) return 0;
    const Depth depth(*this);
    if (depth_ > kMaxSequenceDepth) {
      post_error("SeqAccess", SEV_ERROR, 0, 0, "SeqPortStreamWork stack depth overflow");
      failed_ = too_deep_ = true;
      return 0;
    }
    const bool nucleotide = is_nucleotide(sequence->mol);
    switch (sequence->repr) {
      case REPR_VIRTUAL:
        return gap(stop - start + 1, nucleotide, true, false);
      case REPR_RAW:
      case REPR_CONST:
        return stored(sequence->seq_data, sequence->seq_data_type, start, stop, strand, nucleotide);
      case REPR_SEG:
      case REPR_DELTA:
        return parts(sequence, start, stop, strand, nucleotide);
      default:
        return 0;
    }
  }

  int32_t component(const SeqLoc* location, int32_t start, int32_t stop, uint8_t strand,
                    const Bioseq* parent) {
    const SeqId* id = SeqLocId(location);
    if (!id || too_deep_) return 0;
    const bool refused = id->choice == SEQID_KX && id->data.int_value <= 0;
    if (refused && !(flags_ & STREAM_ALLOW_NEG_KXS)) {
      complain(SEV_ERROR, "ignoring", id, parent, 0);
      return 0;
    }
    int attempt = 1;
    Bioseq* found = BioseqLockById(id);
    while (!found && attempt < retries().attempts) {
      if (retries().seconds > 0) sleep(unsigned(retries().seconds));
      ++attempt;
      found = BioseqLockById(id);
    }
    if (!found) {
      complain(SEV_ERROR, "failed to load", id, parent, 0);
      return 0;
    }
    if (attempt > 1) complain(SEV_WARNING, "loaded", id, parent, attempt);
    const int32_t count = sequence(found, start, stop, strand);
    BioseqUnlock(found);
    return count;
  }

 private:
  struct Depth {
    explicit Depth(Streamer& streamer) : depth(streamer.depth_) { ++depth; }
    ~Depth() { --depth; }
    int& depth;
  };

  void complain(int severity, const char* what, const SeqId* id, const Bioseq* parent,
                int attempts) {
    char component[64], whole[64];
    SeqIdWrite(id, component, SEQID_TEXT_FASTA_SHORT, sizeof component);
    std::string text = std::string("SeqPortStream ") + what + " Bioseq " + component;
    if (parent) {
      SeqIdWrite(parent->id, whole, SEQID_TEXT_FASTA_LONG, sizeof whole);
      text += std::string(" component of ") + whole;
    }
    if (attempts > 0) text += " after " + std::to_string(attempts) + " attempts";
    post_error("SeqAccess", severity, 0, 0, "%s", text.c_str());
    failed_ |= attempts == 0;
  }

  void emit(char* text, size_t length) {
    text[length] = '\0';
    if (proc_) {
      proc_(text, data_);
    } else {
      memcpy(data_, text, length + 1);
      data_ = static_cast<char*>(data_) + length;
    }
  }

  int32_t gap(int32_t length, bool nucleotide, bool is_virtual, bool known_length) {
    const uint32_t mode = flags_ & STREAM_GAP_MODE;
    if ((is_virtual && flags_ & STREAM_SUPPRESS_VIRTUAL) || mode == STREAM_NO_GAPS) return 0;
    const bool plus = is_virtual ? flags_ & STREAM_VIRT_AS_PLUS
                                 : known_length && flags_ & STREAM_KNOWN_GAP_AS_PLUS;
    const char symbol = plus ? '+' : mode != STREAM_EXPAND_GAPS ? '-' : nucleotide ? 'N' : 'X';
    char text[kGapBlock + 1];
    if (mode == STREAM_GAP_TO_SINGLE_DASH) {
      text[0] = symbol;
      emit(text, 1);
      return 0;
    }
    for (int32_t left = length; left > 0; left -= kGapBlock) {
      const int32_t now = std::min(left, kGapBlock);
      memset(text, symbol, now);
      emit(text, now);
    }
    return length;
  }

  int32_t stored(const void* data, uint8_t code, int32_t start, int32_t stop, uint8_t strand,
                 bool nucleotide) {
    if (code == SEQCODE_GAP) return gap(stop - start + 1, nucleotide, false, false);
    if (!data) return 0;
    const uint8_t target = nucleotide ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA;
    const SeqMapTable* map = code == target ? nullptr : SeqMapTableFind(target, code);
    if (code != target && !map) return 0;
    const auto bytes = static_cast<const ByteStore*>(data)->bytes();
    const int32_t per_block = kBlockBytes * residues_per_byte(code);
    const int32_t first = start / per_block, last = stop / per_block;
    const bool minus = nucleotide && strand == STRAND_MINUS;
    int32_t count = 0;
    for (int32_t i = 0; i <= last - first; ++i) {
      const int32_t at = (minus ? last - i : first + i) * per_block;
      const int32_t end = at <= stop - per_block ? at + per_block - 1 : stop;
      count += block(bytes, code, map, at, std::max(start, at), end, minus, nucleotide);
    }
    return count;
  }

  // Residues start to stop, which lie in the block that begins with residue `begin`.
  int32_t block(std::span<const uint8_t> bytes, uint8_t code, const SeqMapTable* map, int32_t begin,
                int32_t start, int32_t stop, bool minus, bool nucleotide) {
    const int32_t per_byte = residues_per_byte(code);
    if (size_t(begin / per_byte) >= bytes.size()) return 0;
    // Only the bytes that hold them are read; the first one begins with residue `at`.
    const size_t first_byte = std::min<size_t>(start / per_byte, bytes.size());
    const int32_t at = int32_t(first_byte) * per_byte;
    const auto stored =
        bytes.subspan(first_byte, std::min<size_t>(stop / per_byte + 1, bytes.size()) - first_byte);
    char letters[4 * kBlockBytes + 1];
    char* end = letters;
    const bool turned = minus && code == SEQCODE_ZORV2NA;
    if (turned) {
      end = reverse_complement_letters(stored.data(), letters, stored.size());
    } else if (code == SEQCODE_ZORV2NA) {
      end = MapNa2ByteToIUPACString(stored.data(), letters, stored.size());
    } else if (code == SEQCODE_ZORV4NA) {
      end = (flags_ & STREAM_GAP_MODE) >= STREAM_GAP_TO_SINGLE_DASH
                ? MapNa4ByteToIUPACplusGapString(stored.data(), letters, stored.size())
                : MapNa4ByteToIUPACString(stored.data(), letters, stored.size());
    } else {
      const char fill = flags_ & STREAM_CORRECT_INVAL ? nucleotide ? 'N' : 'X' : char(kNoResidue);
      for (uint8_t residue : stored) {
        const uint8_t letter = map ? SeqMapTableConvert(map, residue) : residue;
        *end++ = letter == kNoResidue ? fill : char(letter);
      }
    }
    const auto read = int32_t(end - letters);
    const int32_t first = start - at, last = std::min(stop - at, read - 1);
    if (read <= first) {
      failed_ = true;
      return 0;
    }
    const int32_t count = last - first + 1;
    char* text = letters + (turned ? read - 1 - last : first);
    if (minus && !turned) {
      std::reverse(text, text + count);
      for (char& letter : std::span(text, count)) letter = kComplement[uint8_t(letter)];
    }
    emit(text, count);
    return count;
  }

  int32_t parts(Bioseq* sequence, int32_t start, int32_t stop, uint8_t strand, bool nucleotide) {
    const bool minus = nucleotide && strand == STRAND_MINUS;
    int32_t count = 0;
    for (const SequencePart& part : parts_in_range(sequence, start, stop, minus)) {
      if (part.from < 0 || part.to < part.from) continue;  // without residues
      const uint8_t own = part.backwards ? STRAND_MINUS : STRAND_PLUS;
      count += part.location ? component(part.location, part.from, part.to, own, sequence)
                             : literal(part, own, nucleotide);
    }
    return count;
  }

  int32_t literal(const SequencePart& part, uint8_t strand, bool nucleotide) {
    const SeqLit* literal = part.literal;
    if (!literal->seq_data || literal->seq_data_type == SEQCODE_GAP) {
      return gap(part.to - part.from + 1, nucleotide, false, is_known_gap(literal));
    }
    return stored(literal->seq_data, literal->seq_data_type, part.from, part.to, strand,
                  nucleotide);
  }

  const uint32_t flags_;
  void* data_;
  const StreamProc proc_;
  int depth_ = 0;
  bool failed_ = false;
  bool too_deep_ = false;  // a sequence names itself: each further part would go as deep again
};

// Fills the window at the offset. Every position gives one letter, so that they can be counted.
bool fill(StreamCache* cache) {
  if (cache->index < cache->count) return true;
  cache->offset += cache->count;
  cache->index = cache->count = 0;
  if (cache->offset < 0 || cache->offset >= cache->length) return false;
  uint32_t flags = cache->flags;
  if (!(flags & 1)) flags |= STREAM_EXPAND_GAPS_TO_DASHES;
  if (flags & STREAM_SUPPRESS_VIRTUAL) {
    flags = (flags & ~STREAM_SUPPRESS_VIRTUAL) | STREAM_VIRT_AS_PLUS;
  }
  const int32_t stop = std::min(cache->offset + kGapBlock, cache->length) - 1;
  if (cache->sequence) {
    SeqPortStreamInt(cache->sequence, cache->offset, stop, STRAND_PLUS, flags, cache->buffer,
                     nullptr);
  } else {
    // A sequence on the stack, built of the location's parts.
    SeqLoc alone = *cache->location;
    alone.next = nullptr;
    Bioseq segmented{};
    segmented.repr = REPR_SEG;
    segmented.mol = MOL_NA;
    segmented.length = cache->length;
    segmented.seq_ext_type = SEQEXT_SEG;
    segmented.seq_ext = &alone;
    SeqPortStreamInt(&segmented, cache->offset, stop, STRAND_PLUS, flags, cache->buffer, nullptr);
  }
  cache->count = int16_t(strlen(cache->buffer));
  return cache->count > 0;
}

void append_text(char* text, void* all) { *static_cast<std::string*>(all) += text; }

// An empty text with room for so many letters: a chromosome would be copied each time that it
// grows.
std::string text_for(int64_t length) {
  std::string text;
  text.reserve(size_t(std::max<int64_t>(length, 0)));
  return text;
}

}  // namespace

int32_t SeqPortStreamInt(Bioseq* sequence, int32_t start, int32_t stop, uint8_t strand,
                         uint32_t flags, void* data, StreamProc proc) {
  if (!sequence || (!data && !proc)) return 0;
  std::optional<EntityScope> own_record;  // where components are looked for first
  if (sequence->repr == REPR_SEG || sequence->repr == REPR_DELTA) {
    // One that was only made of a location is in no record: the caller's scope stays.
    const ObjMgrData* record = ObjMgrGetData(ObjMgrGetEntityIDForPointer(sequence));
    if (record) own_record.emplace(record);
  }
  Streamer streamer(flags, data, proc);
  return streamer.result(streamer.sequence(sequence, start, stop, strand));
}

int32_t SeqPortStream(Bioseq* sequence, uint32_t flags, void* data, StreamProc proc) {
  return SeqPortStreamInt(sequence, 0, -1, STRAND_PLUS, flags, data, proc);
}

int32_t SeqPortStreamLoc(const SeqLoc* location, uint32_t flags, void* data, StreamProc proc) {
  if (!location || (!data && !proc)) return 0;
  Streamer streamer(flags, data, proc);
  int32_t count = 0;
  for (const SeqLoc& part : parts_of(location)) {
    count += streamer.component(&part, SeqLocStart(&part), SeqLocStop(&part), SeqLocStrand(&part),
                                nullptr);
  }
  return streamer.result(count);
}

std::string streamed_letters(const SeqLoc* location, uint32_t flags) {
  std::string letters = text_for(SeqLocLen(location));
  SeqPortStreamLoc(location, flags, &letters, append_text);
  return letters;
}

std::string streamed_letters(Bioseq* sequence, uint32_t flags) {
  std::string letters = text_for(sequence ? sequence->length : 0);
  SeqPortStream(sequence, flags, &letters, append_text);
  return letters;
}

std::string streamed_letters(Bioseq* sequence, int32_t start, int32_t stop, uint8_t strand,
                             uint32_t flags) {
  std::string letters = text_for(int64_t(stop) - start + 1);
  SeqPortStreamInt(sequence, start, stop, strand, flags, &letters, append_text);
  return letters;
}

bool StreamCacheSetup(Bioseq* sequence, const SeqLoc* location, uint32_t flags,
                      StreamCache* cache) {
  if (!cache) return false;
  *cache = {};
  if (!sequence && !location) return false;
  cache->sequence = sequence;
  cache->location = sequence ? nullptr : location;
  cache->length = sequence ? sequence->length : SeqLocLen(location);
  cache->flags = flags;
  return true;
}

char StreamCacheGetResidue(StreamCache* cache) {
  if (!cache || !fill(cache)) return '\0';
  auto skip_run = [cache](char symbol) {
    while (fill(cache) && cache->buffer[cache->index] == symbol) ++cache->index;
  };
  const uint32_t mode = cache->flags & STREAM_GAP_MODE;
  const char letter = cache->buffer[cache->index++];
  if (letter == '-' && mode == STREAM_GAP_TO_SINGLE_DASH) {
    skip_run('-');
  } else if ((letter == '-' && mode == STREAM_NO_GAPS) ||
             (letter == '+' && cache->flags & STREAM_SUPPRESS_VIRTUAL)) {
    skip_run(letter);
    return StreamCacheGetResidue(cache);
  }
  return letter;
}

bool StreamCacheSetPosition(StreamCache* cache, int32_t position) {
  if (!cache) return false;
  if (position >= cache->offset && position <= cache->offset + cache->count) {
    cache->index = int16_t(position - cache->offset);
    return position < cache->length;
  }
  const bool inside = position >= 0 && position < cache->length;
  cache->index = cache->count = 0;
  cache->offset = inside ? position : 0;
  return inside;
}

}  // namespace quorl
