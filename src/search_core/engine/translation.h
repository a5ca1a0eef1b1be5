// Nucleotides as proteins: translation of codons, frames and whole subjects, and the packed forms
// in which nucleotides are searched.
//
// Every translation begins and ends with a 0 sentinel. Frames stand in the order 1, 2, 3, -1, -2,
// -3 of the contexts 0 to 5.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "search_core/engine/memory.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlQueryInfo;    // engine/sequence_block.h
struct QuorlSequenceBlk;  // engine/sequence_block.h

inline constexpr int kFrameCount = 6;
inline constexpr int8_t kUnknownFrame = 127;

int8_t QUORL_ContextToFrame(QuorlProgramNumber program, uint32_t context);
int32_t QUORL_FrameToContext(int16_t frame, QuorlProgramNumber program);
int32_t QUORL_GetTranslatedProteinLength(int32_t nucleotide_length, uint32_t context);

// One frame of a zorv4na sequence into `out`, which has room for length / 3 + 2 bytes. Negative
// frames read the reverse complement, which begins with a sentinel. Returns the residue count.
int32_t QUORL_GetTranslation(const uint8_t* sequence, const uint8_t* reverse_complement,
                             int32_t length, int16_t frame, uint8_t* out,
                             const uint8_t* genetic_code);

// All six frames in one new buffer: frame c lies between the sentinels at offsets[c] and
// offsets[c + 1]. The encoding is kEncodingZorv4na or kEncodingPacked. Outputs may be null.
int16_t QUORL_GetAllTranslations(const uint8_t* sequence, int32_t encoding, int32_t length,
                                 const uint8_t* genetic_code, uint8_t** buffer_out,
                                 int32_t** offsets_out, uint8_t** mixed_out);

// One frame of packed nucleotides through a table of 64 codons, for the strand of the frame.
int32_t QUORL_TranslateCompressedSequence(const uint8_t* table, int32_t length,
                                          const uint8_t* packed, int16_t frame, uint8_t* out);

// The six frames of one packed subject after another, in a buffer that is kept between subjects.
class FrameTranslator {
 public:
  // The result lies as QUORL_GetAllTranslations describes it, until the next call.
  void translate(const uint8_t* packed, int32_t length, const uint8_t* genetic_code,
                 int32_t thread_count = 1);
  uint8_t* buffer() const { return buffer_.bytes() + kPadding; }
  // All frames of a long chromosome have more letters than 32 bits count.
  const std::array<int64_t, kFrameCount + 1>& offsets() const { return offsets_; }
  // One frame without its sentinels.
  std::span<const uint8_t> frame(int32_t context) const {
    return {buffer() + offsets_[context] + 1, buffer() + offsets_[context + 1]};
  }

 private:
  static constexpr int kPadding = 16;  // aligners may read a letter past either end
  WorkBuffer buffer_;
  std::array<int64_t, kFrameCount + 1> offsets_{};
  std::array<uint8_t, 64> forward_{}, reverse_{};  // residues by packed codon
  const uint8_t* tables_of_ = nullptr;             // the genetic code that the tables were made for
};

// The frames of a long subject, which all searches share that need them at the same time.
std::shared_ptr<const FrameTranslator> shared_translation(const uint8_t* packed, int32_t length,
                                                          const uint8_t* genetic_code,
                                                          int32_t thread_count);

// The query's frames interleaved, strand by strand, as its mixed_frame_sequence.
int16_t QUORL_CreateMixedFrameDNATranslation(QuorlSequenceBlk* query,
                                             const QuorlQueryInfo* query_info);
// One frame, or with `mixed_out` the interleaved frames of its strand. The caller frees both.
int16_t Quorl_GetPartialTranslation(const uint8_t* sequence, int32_t length, int16_t frame,
                                    const uint8_t* genetic_code, uint8_t** buffer_out,
                                    int32_t* protein_length_out, uint8_t** mixed_out);

// A new buffer: 0, the reverse complement of the zorv4na sequence, 0.
int16_t GetReverseNuclSequence(const uint8_t* sequence, int32_t length, uint8_t** out);
// Builds the query's packed_windows.
int16_t QuorlCompressQuorlnaSequence(QuorlSequenceBlk* query);
// A new buffer with four bases a byte; the last byte also holds the number of bases in it.
int16_t QUORL_PackDNA(const uint8_t* sequence, int32_t length, int32_t encoding, uint8_t** out);

// The six frames of a subject for the traceback, or `partial` set when it is too long for that.
int16_t Quorl_SetUpSubjectTranslation(QuorlSequenceBlk* subject, const uint8_t* genetic_code,
                                      uint8_t** buffer_out, int32_t** offsets_out,
                                      bool* partial_out);

// Nucleotides translated on either side of an HSP that may still grow; a multiple of 3, so that the
// frame is kept.
inline constexpr int32_t kTranslationMargin = 2100;

// The frames of one subject, translated on demand (Quorl_HSPGetTargetTranslation in hsp/hsp.h).
struct QuorlTargetTranslation {
  QuorlProgramNumber program;
  const uint8_t* genetic_code;
  uint8_t** translations;  // kFrameCount owned buffers, null until asked for
  bool partial;            // a buffer may hold a window of its frame
  int32_t margin;          // of the windows, on either side of an HSP; a multiple of 3
  int32_t frame_count;
  int32_t* ranges;  // first and one past the last amino acid held of each frame; owned
  const QuorlSequenceBlk* subject;
};

int16_t QuorlTargetTranslationNew(QuorlSequenceBlk* subject, const uint8_t* genetic_code,
                                  QuorlProgramNumber program, bool out_of_frame,
                                  QuorlTargetTranslation** out);
QuorlTargetTranslation* QuorlTargetTranslationFree(QuorlTargetTranslation* cache);

int32_t BSearchInt4(int32_t value, const int32_t* array, int32_t count);  // last element <= value
char* QUORL_StrToUpper(const char* text);  // a copy that the caller frees

}  // namespace quorl
