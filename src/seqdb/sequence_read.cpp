// Residues and lengths, straight from the mapped files.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <new>
#include <ranges>

#include "runtime/errors/error_post.h"
#include "runtime/run_status.h"
#include "search_core/engine/residue_codes.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/two_bit_form.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// Marks the true ends of a sequence in the engine's alphabet. Two packed bits unpack to 0 to 3, so
// a plain base can't be taken for it.
constexpr uint8_t kSentinel = 15;

// The four bases of each packed byte, which have the same values in the engine's alphabet.
constexpr auto kUnpacked = [] {
  std::array<std::array<uint8_t, 4>, 256> table{};
  for (int byte = 0; byte < 256; ++byte) {
    // The first base stands in the highest two bits: byte 0x1B is 00 01 10 11 and gives 0, 1, 2,
    // 3.
    for (int i = 0; i < 4; ++i) table[byte][i] = byte >> (6 - 2 * i) & 3;
  }
  return table;
}();

// The run goes on, but is marked incomplete. The 0 it returns is passed on as a length, which
// callers treat as "no sequence". The number in the message counts from 1 within the volume.
int32_t report_damage(const ReadDBFILE& volume, int32_t oid) {
  post_error("readdb", SEV_ERROR, 0, 0, "Sequence number %d of %s is damaged",
             oid - volume.start_oid + 1, volume.full_path.c_str());
  mark_run_incomplete();
  return 0;
}

// Expands a stretch of packed nucleotides into one byte each, without the ambiguous ones. `out` is
// the place of the sequence's first base.
void unpack(const uint8_t* packed, ResidueRange stretch, bool for_engine, uint8_t* out) {
  const auto unpack_base = [&](int32_t i) {
    const uint8_t base = kUnpacked[packed[i / 4]][i % 4];
    // Outside the engine each base is one bit, so base 2 becomes 4, and an ambiguous letter can be
    // a set of bits.
    out[i] = for_engine ? base : 1 << base;
  };
  int32_t i = stretch.from;
  // Single bases up to a byte boundary, then whole bytes, then the remaining bases. Stretch 2 to
  // 12 takes bases 2 and 3 singly, 4 to 11 from two whole bytes, and 12 singly.
  for (; i <= stretch.to && i % 4 != 0; ++i) unpack_base(i);
  const int32_t whole = (stretch.to + 1 - i) / 4;
  if (whole > 0 && for_engine) {
    for (int32_t k = i / 4; k < i / 4 + whole; ++k)
      std::memcpy(out + 4 * k, &kUnpacked[packed[k]], 4);
  } else if (whole > 0) {
    MapNa2ByteTo4BitString(packed + i / 4, out + i, whole);
  }
  for (i += 4 * std::max(whole, 0); i <= stretch.to; ++i) unpack_base(i);
}

// The stored ambiguity words of a nucleotide; none when it has none. False when they are damaged.
bool find_ambiguities(const ReadDBFILE* reader, int32_t oid, std::span<const uint8_t>* stored) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  *stored = {};
  // A protein has no such words, and an unknown `oid` is no damage here: both give an empty list
  // and true.
  if (!volume || volume->is_protein) return true;
  *stored = volume->stored_ambiguities(oid);
  if (stored->empty()) return true;
  constexpr uint32_t kCount = 0x7FFFFFFF;  // the highest bit tells the form
  const size_t words = stored->size() / 4;
  // The first word holds the count and is itself one of the words, so the count must stay below
  // their number: 32 stored bytes are 8 words and allow at most 7. Without this test a damaged
  // count would lead readers past the entry.
  if (words > 0 && (NumberTable(stored->data())[0] & kCount) < words) return true;
  post_error("readdb", SEV_ERROR, 0, 0, "Failure to read ambiguity information");
  mark_run_incomplete();
  return false;
}

// Writes the ambiguous letters of a stretch. `out` is the place of the sequence's first base. The
// list of a chromosome can be long, and most stretches are short: so it is searched where it lies.
void restore_ambiguities(std::span<const uint8_t> stored, ResidueRange stretch, bool for_engine,
                         uint8_t* out) {
  if (stored.empty()) return;
  const AmbiguityRuns runs(NumberTable(stored.data()));
  const size_t from = stretch.from, end = size_t(stretch.to) + 1;
  const auto indexes = std::views::iota(size_t(0), runs.size());
  const auto is_before = [&](size_t i) { return runs[i].position + runs[i].count <= from; };
  // A binary search for the first run that ends after `from`; it relies on ascending positions.
  // With `from` 100, a run of 5 at 10 is passed over (it ends at 15), and a run of 4 at 98 is the
  // first one used.
  for (size_t i = *std::ranges::partition_point(indexes, is_before); i < runs.size(); ++i) {
    const auto [value, position, count] = runs[i];
    if (position >= end) break;
    // Cut to the stretch, since a run may begin before it or end after it: for 100 to 149, the run
    // of 4 at 98 fills just 100 and 101.
    const size_t first = std::max(position, from);
    const size_t last = std::min(position + count, end);
    // Runs of a damaged list may stand in any order.
    if (first < last) {
      std::memset(out + first, for_engine ? ZORV4NA_TO_QUORLNA[value] : value, last - first);
    }
  }
}

// Unpacks stretches of a nucleotide, each to its place: where the sequence's first base would be.
bool fill_stretches(const ReadDBFILE* reader, int32_t oid, const uint8_t* packed,
                    std::span<const ResidueRange> stretches, bool for_engine,
                    std::span<uint8_t* const> places) {
  std::span<const uint8_t> ambiguities;
  // Looked up once for all stretches, and before anything is written.
  if (!find_ambiguities(reader, oid, &ambiguities)) return false;
  for (size_t i = 0; i < stretches.size(); ++i) {
    unpack(packed, stretches[i], for_engine, places[i]);
    // Must follow `unpack`, which writes a plain base at every position of the stretch, the
    // ambiguous ones too.
    restore_ambiguities(ambiguities, stretches[i], for_engine, places[i]);
  }
  return true;
}

}  // namespace

// Hands out a pointer into the mapped file, not a copy, so it must not be freed. A protein has one
// stored byte beyond its residues; for a nucleotide the last byte helps to tell the length.
// Returns 0 for an unknown `oid`, and then `*residues` isn't set.
int32_t readdb_get_sequence(const ReadDBFILE* reader, int32_t oid, const uint8_t** residues) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  if (!volume) return 0;
  const auto stored = volume->stored_residues(oid);
  // Wraps round for an empty entry; the next line tests for that before the value is used.
  const size_t length = stored.size() - 1;
  if (stored.empty() || (volume->is_protein && !are_amino_acids(stored.data(), length))) {
    *residues = nullptr;
    return report_damage(*volume, oid);
  }
  *residues = stored.data();
  return int32_t(volume->is_protein ? length : two_bit_length(stored.size(), stored.back()));
}

// Unlike `readdb_get_sequence`, it neither examines the residues nor reports damage: an empty
// entry is just 0 long.
int32_t readdb_get_sequence_length(const ReadDBFILE* reader, int32_t oid) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  if (!volume) return 0;
  const auto stored = volume->stored_residues(oid);
  if (stored.empty()) return 0;
  return int32_t(volume->is_protein ? stored.size() - 1
                                    : two_bit_length(stored.size(), stored.back()));
}

int32_t readdb_get_sequence_length_approx(const ReadDBFILE* reader, int32_t oid) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  if (!volume) return 0;
  const auto stored = volume->stored_residues(oid);
  // The last byte isn't read, so a nucleotide counts four bases for each stored byte: 25 bytes
  // make 100. A protein's length is exact.
  return int32_t(volume->is_protein && !stored.empty() ? stored.size() - 1 : stored.size() * 4);
}

// Finds the sequence by a letter's place in the whole database. `guess` is the lower bound of the
// search, so it must not lie beyond the sequence sought. Returns -1 when the letter is negative or
// past the last volume.
int32_t readdb_get_sequence_number(const ReadDBFILE* reader, int32_t guess, int64_t letter) {
  if (letter < 0) return -1;
  for (; reader && uint64_t(letter) >= reader->total_length; reader = reader->next) {
    // Makes the letter relative to the next volume: after a volume of 1000 letters, letter 1200 is
    // letter 200.
    letter -= reader->total_length;
  }
  if (!reader) return -1;
  const int64_t byte = letter / (reader->is_protein ? 1 : 4);
  // The last sequence that begins at the byte or before it.
  int32_t first = std::max(guess - reader->start_oid, 0), last = reader->num_seqs - 1;
  while (first < last) {
    // Rounded up, because `first = middle` must make progress: with 4 and 5 left, rounding down
    // would give 4 again and loop forever.
    const int32_t middle = first + (last - first + 1) / 2;
    if (reader->sequence_offsets[middle] <= byte) {
      first = middle;
    } else {
      last = middle - 1;
    }
  }
  return reader->start_oid + first;
}

bool readdb_ambchar_present(const ReadDBFILE* reader, int32_t oid) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  return volume && !volume->is_protein && !volume->stored_ambiguities(oid).empty();
}

// Copies the words in the machine's byte order with the count still in front. True with no words
// means that there is no ambiguity; false means a damaged list.
bool readdb_get_ambchar(const ReadDBFILE* reader, int32_t oid, std::vector<uint32_t>* words) {
  words->clear();
  std::span<const uint8_t> stored;
  if (!find_ambiguities(reader, oid, &stored)) return false;
  if (stored.empty()) return true;
  const NumberTable table(stored.data());
  words->resize(stored.size() / 4);
  for (size_t i = 0; i < words->size(); ++i) (*words)[i] = table[i];
  return true;
}

int32_t readdb_get_sequence_ex(const ReadDBFILE* reader, int32_t oid, uint8_t** buffer,
                               int32_t* size, bool sentinels) {
  const uint8_t* stored;
  const int32_t length = readdb_get_sequence(reader, oid, &stored);
  if (length <= 0) return -1;
  // The caller's buffer is reused while it is large enough, otherwise freed and replaced, so it
  // must be null or come from malloc. Room for both sentinels is kept even when none are wanted.
  if (!*buffer || *size < length + 2) {
    std::free(*buffer);
    *buffer = static_cast<uint8_t*>(std::malloc(size_t(length) + 2));
    *size = *buffer ? length + 2 : 0;
    // By now the buffer is null and its size 0, so the caller's pair still agrees when this
    // throws.
    if (!*buffer) throw std::bad_alloc();
  }
  if (readdb_get_link(reader, oid)->is_protein) {
    std::memcpy(*buffer, stored, length);
    return length;
  }
  // With sentinels the first base stands in the second byte of the buffer, and the same flag
  // selects the engine's alphabet.
  uint8_t* const out = *buffer + sentinels;
  const ResidueRange all[] = {{0, length - 1}};
  uint8_t* const places[] = {out};
  if (!fill_stretches(reader, oid, stored, all, sentinels, places)) return -1;
  if (sentinels) out[-1] = out[length] = kSentinel;
  return length;
}

int32_t readdb_get_stretches(const ReadDBFILE* reader, int32_t oid,
                             std::span<const ResidueRange> stretches, bool for_engine,
                             ResidueFences fences, uint8_t** buffer) {
  const uint8_t* stored;
  const int32_t length = readdb_get_sequence(reader, oid, &stored);
  if (length <= 0) return -1;
  // Fences stand before, between and after the stretches. With 2 per fence, stretches 0 to 9 and
  // 50 to 54 need 2 + 10 + 2 + 5 + 2 = 21 bytes.
  size_t size = fences.count;
  for (const ResidueRange& stretch : stretches) {
    size += size_t(stretch.to - stretch.from) + 1 + fences.count;
  }
  *buffer = static_cast<uint8_t*>(std::malloc(size));
  if (!*buffer) throw std::bad_alloc();
  uint8_t* next = *buffer;
  std::vector<uint8_t*> places;
  for (const ResidueRange& stretch : stretches) {
    // The sentinel marks the real start of the sequence; the other value marks a cut, where the
    // sequence goes on outside the stretch.
    std::memset(next, stretch.from > 0 ? fences.value : kSentinel, fences.count);
    next += fences.count;
    // Shifted back so that positions in the sequence can serve as indexes: in the example above,
    // base 50 lands in byte 14 of the buffer.
    places.push_back(next - stretch.from);
    next += stretch.to - stretch.from + 1;
  }
  const bool to_the_end = !stretches.empty() && stretches.back().to == length - 1;
  std::memset(next, to_the_end ? kSentinel : fences.value, fences.count);
  // The result is the length of the whole sequence, not of the stretches. The buffer is allocated
  // by now, even when this returns -1, and is left to the caller.
  return fill_stretches(reader, oid, stored, stretches, for_engine, places) ? length : -1;
}

bool readdb_get_bases(const ReadDBFILE* reader, int32_t oid, ResidueRange stretch,
                      std::vector<uint8_t>* bases) {
  const uint8_t* stored;
  const int32_t length = readdb_get_sequence(reader, oid, &stored);
  // Also turns away a sequence that couldn't be read: with length 0 no stretch passes, so `stored`
  // isn't used unset.
  if (stretch.from < 0 || stretch.to >= length || stretch.to < stretch.from) return false;
  // Read from a whole byte on, into a buffer that begins there.
  const int32_t skipped = stretch.from / 4 * 4;
  // For 10 to 20, reading begins at base 8 into 13 bytes; the first two are erased at the end,
  // which leaves 11 bases, one bit set for each plain one.
  bases->resize(size_t(stretch.to - skipped) + 1);
  uint8_t* const place = bases->data() - skipped;
  const ResidueRange read[] = {{skipped, stretch.to}};
  if (!fill_stretches(reader, oid, stored, read, false, std::span(&place, 1))) return false;
  bases->erase(bases->begin(), bases->begin() + (stretch.from - skipped));
  return true;
}

}  // namespace quorl
