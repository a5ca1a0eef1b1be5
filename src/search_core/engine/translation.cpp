/*
 * Translates nucleotides into residues in six frames and converts sequences between codings.
 * Packed bases go through two tables of 64 codons, one for each strand, and all frames are filled
 * in a single pass; sets of bases go codon by codon through codon_residue, which can settle
 * ambiguous ones. Either way the frames lie in one buffer with a sentinel between neighbours, and
 * offsets point at the sentinel before each frame. Interleaved sequences for out-of-frame
 * alignment are woven from these frames.
 */
#include "search_core/engine/translation.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <cstring>
#include <mutex>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/engine/instructions.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/engine/translation_blocks.h"

namespace quorl {
namespace {

constexpr int32_t kMaxFullTranslation = 2100;  // longer subjects are translated on demand
constexpr uint8_t kLastResidue = 250;          // higher values of a genetic code are no residues

// Genetic codes list their codons with the bases in this order, here as zorv4na sets.
constexpr uint8_t kCodonBases[4] = {8, 2, 1, 4};          // T, C, A, G
constexpr uint8_t kCodonPlaceOfPacked[4] = {2, 1, 3, 0};  // of A, C, G, T
// The inverse of kCodonBases: only a set of exactly one base has a place, so T (8) has 0 and G (4)
// has 3. A -1 sends the codon to ambiguous_residue.
constexpr int8_t kCodonPlaceOfSet[16] = {-1, 2,  1,  -1, 3,  -1, -1, -1,
                                         0,  -1, -1, -1, -1, -1, -1, -1};

// The residue that all codons of three base sets agree on, else X.
uint8_t ambiguous_residue(const uint8_t* codon, const uint8_t* genetic_code) {
  if (codon[0] == kFenceCode || codon[1] == kFenceCode || codon[2] == kFenceCode) return kFenceCode;
  // 0 means that no codon was seen yet, and an empty set in the codon leaves it so. With the sets
  // 8, 2 and 15 the loops compare entries 4 to 7 of the genetic code.
  uint8_t residue = 0;
  for (int i = 0; i < 4; ++i) {
    if (!(codon[0] & kCodonBases[i])) continue;
    for (int j = 0; j < 4; ++j) {
      if (!(codon[1] & kCodonBases[j])) continue;
      for (int k = 0; k < 4; ++k) {
        if (!(codon[2] & kCodonBases[k])) continue;
        const uint8_t one = genetic_code[i * 16 + j * 4 + k];
        if (residue == 0) residue = one;
        if (one != residue || residue == kResidueX) return kResidueX;
      }
    }
  }
  return residue;
}

uint8_t codon_residue(const uint8_t* codon, const uint8_t* genetic_code) {
  // The bound keeps values above 15 from indexing the table of 16. A -1 among the places makes the
  // combined value negative, so one test covers all three.
  if ((codon[0] | codon[1] | codon[2]) < 16) {
    const int first = kCodonPlaceOfSet[codon[0]];
    const int second = kCodonPlaceOfSet[codon[1]];
    const int third = kCodonPlaceOfSet[codon[2]];
    if ((first | second | third) >= 0) return genetic_code[first * 16 + second * 4 + third];
  }
  return ambiguous_residue(codon, genetic_code);
}

// Residues by packed codon; the reverse table reads the codon on the other strand.
CodonResidues GetPrivatTranslationTable(const uint8_t* genetic_code, bool reverse) {
  // Packed codes run A, C, G, T, so 3 - base is the complement. ATG is codon 14 and takes entry 35
  // of the genetic code; the reverse table reads it as CAT and takes entry 24.
  CodonResidues table;
  for (int codon = 0; codon < 64; ++codon) {
    int bases[3] = {codon >> 4, codon >> 2 & 3, codon & 3};
    if (reverse) {
      std::swap(bases[0], bases[2]);
      for (int& base : bases) base = 3 - base;
    }
    table[codon] = genetic_code[kCodonPlaceOfPacked[bases[0]] * 16 +
                                kCodonPlaceOfPacked[bases[1]] * 4 + kCodonPlaceOfPacked[bases[2]]];
  }
  return table;
}

int32_t residues_of_frame(int32_t length, int context) {
  return std::max(length - context % 3, 0) / 3;
}

using FrameOffsets = std::array<int64_t, kFrameCount + 1>;

// A frame takes its residues and the sentinel before it; the last offset is the closing sentinel.
// For 10 bases a strand holds 3, 3 and 2 residues, and the offsets are 0, 4, 8, 11, 15, 19 and 22.
// They have 64 bits because the six frames together need about twice the number of bases.
FrameOffsets frame_offsets(int32_t length) {
  FrameOffsets offsets{};
  for (int c = 0; c < kFrameCount; ++c)
    offsets[c + 1] = offsets[c] + residues_of_frame(length, c) + 1;
  return offsets;
}

// Translates the codons of some packed bases, in all phases.
void translate_codons(const uint8_t* packed, int32_t length, const CodonResidues& forward,
                      const CodonResidues& reverse, FrameWriters to) {
  const int32_t codons = length - 2;
  int32_t start = 0;
#ifdef __x86_64__
  // The block routines return the base they reached and move the writers in `to` along. The loops
  // below rely on that base being a multiple of 12, where a byte and phase 0 begin together.
  if (usable_instructions >= Instructions::kAvx512) {
    start = translate_blocks_avx512(packed, length, forward, reverse, &to);
  } else if (usable_instructions >= Instructions::kAvx2) {
    start = translate_blocks_avx2(packed, length, forward, reverse, &to);
  }
#endif
  const int32_t bytes = length / 4;
  // A load brings 16 bases, of which 12 serve as codon starts, so the next load is three bytes on.
  // The first condition keeps the four bytes inside the packed sequence; the loop after this one
  // takes the codons that remain.
  for (int32_t at = start / 4; at + 4 <= bytes && start + 12 <= codons; at += 3, start += 12) {
    uint32_t bases;  // 16 of them, the first one highest
    std::memcpy(&bases, packed + at, sizeof bases);
    if constexpr (std::endian::native == std::endian::little) bases = __builtin_bswap32(bases);
    for (int i = 0; i < 4; ++i, bases <<= 6) {
      for (int phase = 0; phase < 3; ++phase) {
        // Phase 0 has its codon in the top six bits, phases 1 and 2 start one and two bases lower.
        // The shift by 6 then brings up the next codon.
        const uint32_t codon = bases >> (26 - 2 * phase) & 63;
        *to.plus[phase]++ = forward[codon];
        *to.minus[phase]-- = reverse[codon];
      }
    }
  }
  const auto base = [packed](int32_t i) { return packed[i / 4] >> (6 - 2 * (i % 4)) & 3; };
  for (; start < codons; ++start) {
    const int codon = base(start) << 4 | base(start + 1) << 2 | base(start + 2);
    *to.plus[start % 3]++ = forward[codon];
    *to.minus[start % 3]-- = reverse[codon];
  }
}

// All six frames in one pass over the packed bases, of which each thread takes some. The codon that
// starts at base i belongs to forward frame i % 3 and, read backwards, to reverse frame
// (length - 3 - i) % 3.
void translate_six_frames(const uint8_t* packed, int32_t length, const CodonResidues& forward,
                          const CodonResidues& reverse, uint8_t* buffer,
                          const FrameOffsets& offsets, int32_t thread_count = 1) {
  constexpr int32_t kPiece = 12 << 14;  // bases: whole bytes and codons
  for (const int64_t offset : offsets) buffer[offset] = kProtSentinel;
  const int32_t codons = length - 2;
  if (codons < 1) return;
  // Pieces write to separate bytes of the buffer, so the threads need no lock.
  share_work(thread_count, static_cast<size_t>((codons - 1) / kPiece + 1), [&](size_t piece) {
    const int32_t start = static_cast<int32_t>(piece) * kPiece;
    FrameWriters to;
    for (int phase = 0; phase < 3; ++phase) {
      to.plus[phase] = buffer + offsets[phase] + 1 + start / 3;
      // Seen from the other end, the codon at base `phase` has number length - 3 - phase; the
      // reverse writer starts there and moves backwards. For 10 bases, phase 0 gives 7, which is
      // residue 2 of frame -2. The bound at 0 covers a phase without codons, whose writer is not
      // used.
      const int32_t first = std::max(codons - 1 - phase, 0);  // of the phase, from the end
      to.minus[phase] = buffer + offsets[3 + first % 3] + 1 + first / 3 - start / 3;
    }
    // Two bases beyond the piece complete its last codons; the next piece begins with the codon
    // after them.
    translate_codons(packed + start / 4, std::min(kPiece + 2, length - start), forward, reverse,
                     to);
  });
}

// Entry i is the letter i / 3 of frame i % 3, sentinels included: length + 1 entries.
void interleave_frames(const uint8_t* const frames[3], int32_t length, uint8_t* out) {
  for (int32_t i = 0; i <= length; ++i) out[i] = frames[i % 3][i / 3];
}

}  // namespace

int8_t QUORL_ContextToFrame(QuorlProgramNumber program, uint32_t context) {
  constexpr int8_t kFrames[kFrameCount] = {1, 2, 3, -1, -2, -3};
  if (program == kQuorln) return context % 2 == 0 ? 1 : -1;
  if (Quorl_QueryIsProtein(program) || program == kPhiQuorln) return 0;
  if (Quorl_QueryIsTranslated(program)) return kFrames[context % kFrameCount];
  return kUnknownFrame;
}

int32_t QUORL_FrameToContext(int16_t frame, QuorlProgramNumber program) {
  if (Quorl_QueryIsTranslated(program) || Quorl_SubjectIsTranslated(program)) {
    // Frames 1 to 3 become contexts 0 to 2, and -1 to -3 become 3 to 5.
    return frame > 0 ? frame - 1 : 2 - frame;
  }
  if (Quorl_QueryIsNucleotide(program) || Quorl_SubjectIsNucleotide(program)) {
    return frame == 1 ? 0 : 1;
  }
  return 0;
}

int32_t QUORL_GetTranslatedProteinLength(int32_t nucleotide_length, uint32_t context) {
  return residues_of_frame(nucleotide_length, static_cast<int>(context));
}

int32_t QUORL_GetTranslation(const uint8_t* sequence, const uint8_t* reverse_complement,
                             int32_t length, int16_t frame, uint8_t* out,
                             const uint8_t* genetic_code) {
  // The reversed strand has a byte before its first base, `sequence` has none. For forward frames
  // reverse_complement may be null.
  const uint8_t* strand = frame < 0 ? reverse_complement + 1 : sequence;
  int32_t count = 0;
  out[0] = kProtSentinel;
  for (int32_t i = std::abs(frame) - 1; i + 2 < length; i += 3) {
    const uint8_t residue = codon_residue(strand + i, genetic_code);
    // Values above kLastResidue are neither written nor counted, so a frame can come out shorter
    // than residues_of_frame says. That is why QUORL_GetAllTranslations lays its offsets anew from
    // the returned counts.
    if (residue <= kLastResidue) out[++count] = residue;
  }
  out[count + 1] = kProtSentinel;
  return count;
}

int16_t QUORL_GetAllTranslations(const uint8_t* sequence, int32_t encoding, int32_t length,
                                 const uint8_t* genetic_code, uint8_t** buffer_out,
                                 int32_t** offsets_out, uint8_t** mixed_out) {
  if (encoding != kEncodingZorv4na && encoding != kEncodingPacked) return -1;
  uint8_t* buffer = core_array<uint8_t>(2 * static_cast<size_t>(length) + kFrameCount + 1);
  auto offsets = frame_offsets(length);
  if (encoding == kEncodingPacked) {
    translate_six_frames(sequence, length, GetPrivatTranslationTable(genetic_code, false),
                         GetPrivatTranslationTable(genetic_code, true), buffer, offsets);
  } else {
    uint8_t* reverse = nullptr;
    GetReverseNuclSequence(sequence, length, &reverse);
    for (int c = 0; c < kFrameCount; ++c) {
      offsets[c + 1] =
          offsets[c] + 1 +
          QUORL_GetTranslation(sequence, reverse, length, QUORL_ContextToFrame(kQuorlx, c),
                               buffer + offsets[c], genetic_code);
    }
    __sfree(&reverse);
  }

  if (mixed_out) {
    // Three sentinels end it: the aligner looks at the codons after the last one.
    *mixed_out = core_array<uint8_t>(2 * static_cast<size_t>(length) + 5);
    for (int strand = 0; strand < 2; ++strand) {
      const uint8_t* frames[3];
      for (int i = 0; i < 3; ++i) frames[i] = buffer + offsets[3 * strand + i];
      // The second strand starts at entry length + 1, the same shift that nucleotide_position uses
      // for reverse frames.
      interleave_frames(frames, length, *mixed_out + strand * (static_cast<size_t>(length) + 1));
    }
  }
  if (offsets_out) {
    *offsets_out = core_array<int32_t>(offsets.size());
    std::ranges::copy(offsets, *offsets_out);
  }
  if (buffer_out) {
    *buffer_out = buffer;
  } else {
    __sfree(&buffer);
  }
  return 0;
}

int32_t QUORL_TranslateCompressedSequence(const uint8_t* table, int32_t length,
                                          const uint8_t* packed, int16_t frame, uint8_t* out) {
  const int32_t skipped = std::abs(frame);
  if (!packed || !out || length - skipped < 2) return 0;
  const auto base = [packed](int32_t i) { return packed[i / 4] >> (6 - 2 * (i % 4)) & 3; };
  const int32_t count = (length - skipped + 1) / 3;
  out[0] = kProtSentinel;
  for (int32_t k = 0; k < count; ++k) {
    // Bases are read in forward order even for a reverse frame, so `table` must then be the one
    // made for the other strand. For 10 bases and frame -1 the codons start at 7, 4 and 1.
    const int32_t i = frame > 0 ? skipped - 1 + 3 * k : length - skipped - 2 - 3 * k;
    out[k + 1] = table[base(i) << 4 | base(i + 1) << 2 | base(i + 2)];
  }
  out[count + 1] = kProtSentinel;
  return count;
}

void FrameTranslator::translate(const uint8_t* packed, int32_t length, const uint8_t* genetic_code,
                                int32_t thread_count) {
  // The tables are kept by the address of the genetic code, so its contents must not change
  // between calls.
  if (genetic_code != tables_of_) {
    forward_ = GetPrivatTranslationTable(genetic_code, false);
    reverse_ = GetPrivatTranslationTable(genetic_code, true);
    tables_of_ = genetic_code;
  }
  offsets_ = frame_offsets(length);
  const size_t size = offsets_[kFrameCount] + 1;
  buffer_.reserve(size + 2 * kPadding);
  std::fill_n(buffer_.bytes(), kPadding, kProtSentinel);
  std::fill_n(buffer() + size, kPadding, kProtSentinel);
  translate_six_frames(packed, length, forward_, reverse_, buffer(), offsets_, thread_count);
}

std::shared_ptr<const FrameTranslator> shared_translation(const uint8_t* packed, int32_t length,
                                                          const uint8_t* genetic_code,
                                                          int32_t thread_count) {
  struct Entry {
    const uint8_t* packed;
    const uint8_t* genetic_code;
    std::weak_ptr<const FrameTranslator> frames;
  };
  static std::mutex lock;  // held during a translation, for which all others wait
  static std::vector<Entry> entries;
  const std::lock_guard hold(lock);
  // The list holds weak pointers: a translation lives as long as somebody uses it. Entries match
  // by address, so the packed bases must stay in place while anyone holds their frames.
  std::erase_if(entries, [](const Entry& entry) { return entry.frames.expired(); });
  for (const Entry& entry : entries) {
    if (entry.packed != packed || entry.genetic_code != genetic_code) continue;
    if (auto frames = entry.frames.lock()) return frames;
  }
  auto frames = std::make_shared<FrameTranslator>();
  frames->translate(packed, length, genetic_code, thread_count);
  entries.push_back({packed, genetic_code, frames});
  return frames;
}

int16_t QUORL_CreateMixedFrameDNATranslation(QuorlSequenceBlk* query,
                                             const QuorlQueryInfo* query_info) {
  uint8_t* buffer =
      core_array<uint8_t>(static_cast<size_t>(QueryInfo_GetSeqBufLen(query_info)) + 1);
  for (int32_t first = 0; first + 2 <= query_info->last_context; first += 3) {
    const QuorlContextInfo* strand = query_info->contexts + first;
    if (strand[0].query_length == 0) continue;
    // Three sentinels stand before the interleaved residues, as one stands before each frame.
    uint8_t* out = buffer + strand[0].query_offset + 3;
    // Residue r of phase p lands at 3 * r + p after the sentinels, in step with
    // move_hits_to_mixed_frames. The first frame to run out ends the strand: lengths 3, 3 and 2
    // stop at i = 8, after eight residues.
    for (int32_t i = 0; i / 3 < strand[i % 3].query_length; ++i) {
      out[i] = query->sequence[strand[i % 3].query_offset + i / 3];
    }
  }
  query->mixed_frame_sequence = buffer;
  query->owns_mixed_frame = true;
  return 0;
}

int16_t Quorl_GetPartialTranslation(const uint8_t* sequence, int32_t length, int16_t frame,
                                    const uint8_t* genetic_code, uint8_t** buffer_out,
                                    int32_t* protein_length_out, uint8_t** mixed_out) {
  uint8_t* reverse = nullptr;
  if (frame < 0) GetReverseNuclSequence(sequence, length, &reverse);
  // Without mixed_out only the asked frame is made, and buffer_out must not be null. With it, all
  // three frames of the strand are made for weaving, and the reported length is that of the
  // nucleotides.
  if (!mixed_out) {
    uint8_t* buffer = core_array<uint8_t>(length / 3 + 2);
    const int32_t residues =
        QUORL_GetTranslation(sequence, reverse, length, frame, buffer, genetic_code);
    if (protein_length_out) *protein_length_out = residues;
    *buffer_out = buffer;
  } else {
    uint8_t* buffer = core_array<uint8_t>(static_cast<size_t>(length) + 4);
    const uint8_t* frames[3];
    uint8_t* next = buffer;
    for (int16_t i = 0; i < 3; ++i) {
      const int16_t one = static_cast<int16_t>(frame < 0 ? -(i + 1) : i + 1);
      frames[i] = next;
      next += QUORL_GetTranslation(sequence, reverse, length, one, next, genetic_code) + 1;
    }
    *mixed_out = core_array<uint8_t>(static_cast<size_t>(length) + 1);
    interleave_frames(frames, length, *mixed_out);
    if (protein_length_out) *protein_length_out = length;
    if (buffer_out) {
      *buffer_out = buffer;
    } else {
      __sfree(&buffer);
    }
  }
  __sfree(&reverse);
  return 0;
}

int16_t GetReverseNuclSequence(const uint8_t* sequence, int32_t length, uint8_t** out) {
  if (!out) return -1;
  // The complement of a set of bases is the set read from its other end.
  constexpr uint8_t kComplement[16] = {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15};
  uint8_t* reverse = core_array<uint8_t>(static_cast<size_t>(length) + 2);
  for (int32_t i = 0; i < length; ++i) {
    const uint8_t code = sequence[i];
    // Base i lands at length - i, so the result fills places 1 to length with one byte free at
    // each end. Codes above 15 pass unchanged.
    reverse[length - i] = code < 16 ? kComplement[code] : code;
  }
  *out = reverse;
  return 0;
}

int16_t QuorlCompressQuorlnaSequence(QuorlSequenceBlk* query) {
  constexpr int kBefore = 3;
  constexpr int kReadAhead = 8;  // word finders read the windows eight at a time
  uint8_t* buffer = core_array<uint8_t>(static_cast<size_t>(query->length) + kBefore + kReadAhead);
  uint8_t window = 0;
  // packed_windows[i] holds the bases i to i + 3, and indexes -3 to -1 hold windows that begin
  // ahead of the sequence. Places outside it count as base 0. The bases 0, 1, 2, 3 give 27 at
  // index 0.
  for (int32_t i = 0; i < query->length + kBefore; ++i) {
    const uint8_t base = i < query->length ? query->sequence[i] & 3 : 0;
    window = static_cast<uint8_t>(window << 2 | base);
    buffer[i] = window;  // of the bases i - 3 .. i
  }
  __sfree(&query->packed_windows_buffer);
  query->packed_windows_buffer = buffer;
  query->packed_windows = buffer + kBefore;
  return 0;
}

int16_t QUORL_PackDNA(const uint8_t* sequence, int32_t length, int32_t encoding, uint8_t** out) {
  const auto base = [=](int32_t i) {
    return (encoding == kEncodingQuorlna ? sequence[i] : ZORV4NA_TO_QUORLNA[sequence[i] & 15]) & 3;
  };
  uint8_t* packed = core_array<uint8_t>(length / 4 + 1);
  for (int32_t i = 0; i < length; ++i) packed[i / 4] |= base(i) << (6 - 2 * (i % 4));
  // The low two bits of the last byte, which no base uses, tell how many bases it holds. Ten bases
  // take three bytes, and the third holds bases 8 and 9 above a 2; eight bases end with a byte of
  // 0.
  packed[length / 4] |= length % 4;
  *out = packed;
  return 0;
}

int16_t Quorl_SetUpSubjectTranslation(QuorlSequenceBlk* subject, const uint8_t* genetic_code,
                                      uint8_t** buffer_out, int32_t** offsets_out,
                                      bool* partial_out) {
  if (!genetic_code) return -1;
  *partial_out = subject->length > kMaxFullTranslation;
  if (offsets_out) {
    // A long subject is not translated here: the outputs stay as they were, and partial_out tells
    // the caller to translate the parts it needs.
    if (*partial_out) return 0;
    return QUORL_GetAllTranslations(subject->buffer_start, kEncodingZorv4na, subject->length,
                                    genetic_code, buffer_out, offsets_out, nullptr);
  }
  // An interleaved sequence that is already there serves as the complete translation, whatever the
  // subject's length.
  if (subject->mixed_frame_sequence) *partial_out = false;
  if (*partial_out || subject->mixed_frame_sequence) return 0;
  subject->owns_mixed_frame = true;
  return QUORL_GetAllTranslations(subject->buffer_start, kEncodingZorv4na, subject->length,
                                  genetic_code, nullptr, nullptr, &subject->mixed_frame_sequence);
}

int16_t QuorlTargetTranslationNew(QuorlSequenceBlk* subject, const uint8_t* genetic_code,
                                  QuorlProgramNumber program, bool out_of_frame,
                                  QuorlTargetTranslation** out) {
  auto* cache = core_new<QuorlTargetTranslation>();
  cache->program = program;
  cache->genetic_code = genetic_code;
  cache->frame_count = kFrameCount;
  cache->translations = core_array<uint8_t*>(kFrameCount);
  *out = cache;
  // The cache is handed out before anything is translated, so the caller can free it even when the
  // translation fails.
  if (out_of_frame) {
    if (subject->owns_mixed_frame) __sfree(&subject->mixed_frame_sequence);
    subject->owns_mixed_frame = true;
    return QUORL_GetAllTranslations(subject->buffer_start, kEncodingZorv4na, subject->length,
                                    genetic_code, nullptr, nullptr, &subject->mixed_frame_sequence);
  }
  // No frame is translated yet; the pointers stay null, with two range entries for each. The cache
  // borrows the subject and the genetic code, which must outlive it and are not freed with it.
  cache->partial = true;
  cache->margin = kTranslationMargin;
  cache->ranges = core_array<int32_t>(2 * kFrameCount);
  cache->subject = subject;
  return 0;
}

QuorlTargetTranslation* QuorlTargetTranslationFree(QuorlTargetTranslation* cache) {
  if (!cache) return nullptr;
  for (int32_t i = 0; i < cache->frame_count; ++i) __sfree(&cache->translations[i]);
  __sfree(&cache->translations);
  __sfree(&cache->ranges);
  __sfree(&cache);
  return nullptr;
}

int32_t BSearchInt4(int32_t value, const int32_t* array, int32_t count) {
  // Finds the last element not above the value; the array must ascend, and a value below the first
  // element gives 0. In 0, 4, 8 the value 5 gives index 1.
  const int32_t* after = std::upper_bound(array, array + count, value);
  return std::max<int32_t>(static_cast<int32_t>(after - array) - 1, 0);
}

char* QUORL_StrToUpper(const char* text) {
  char* upper = core_text(text);
  // The copy belongs to the caller. The cast is needed because toupper is undefined for negative
  // values other than EOF.
  for (char* c = upper; c && *c; ++c) {
    *c = static_cast<char>(std::toupper(static_cast<unsigned char>(*c)));
  }
  return upper;
}

}  // namespace quorl
