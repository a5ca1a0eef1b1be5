// From coding regions and other stretches of nucleotides to proteins, and single codons.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "objects/forward.h"

namespace quorl {

// How a protein is made. Letters are extended amino-acid letters, "*" a stop.
struct TranslationOptions {
  bool include_stop = false;  // go on behind stops
  bool remove_trailing_x = true;
  bool no_stop_at_complete_end = false;  // leave out the one that ends a complete region
};

// The protein of a location, or null when there is none. `frame` is 1 to 3, 0 for 1.
ByteStore* TransTableTranslateSeqLoc(const SeqLoc* location, int16_t gen_code, uint8_t frame,
                                     const TranslationOptions& options);
// The protein of a coding region, with its genetic code, frame and exceptions. *alternative_start
// tells whether it begins with a start codon other than ATG, and may be null. Products that aren't
// in memory are fetched, to see which of their ends are partial, unless the caller forbids it.
ByteStore* TransTableTranslateCdRegionEx(const SeqFeat* coding_region,
                                         const TranslationOptions& options, bool* alternative_start,
                                         bool fetch_far_products);
ByteStore* TransTableTranslateCdRegion(const SeqFeat* coding_region,
                                       const TranslationOptions& options);
ByteStore* ProteinFromCdRegionExEx(const SeqFeat* coding_region, bool include_stop,
                                   bool remove_trailing_x, bool* alternative_start,
                                   bool fetch_far_products);
ByteStore* ProteinFromCdRegionEx(const SeqFeat* coding_region, bool include_stop,
                                 bool remove_trailing_x);
ByteStore* ProteinFromCdRegion(const SeqFeat* coding_region, bool include_stop);
ByteStore* ProteinFromCdRegionExWithTrailingCodonHandling(const SeqFeat* coding_region,
                                                          bool include_stop, bool remove_trailing_x,
                                                          bool no_stop_at_complete_end);

// What a translation starts from. The bases begin with the first whole codon and are filled up with
// N to whole codons; *count receives their number without those, and may be null.
std::string ReadCodingRegionBases(const SeqLoc* location, uint8_t frame, int32_t* count);
// The letter that an exception puts in the place of a codon; 0 when it names none.
uint8_t letter_of(const CodeBreak& exception);
// The letters of all that cover a codon, by its number from 0.
std::map<int32_t, char> MakeCodeBreakList(const SeqLoc* location, const CodeBreak* exceptions,
                                          uint8_t frame);

// The amino acid of a codon of four-bit bases, in a code of 64 letters; X when its expansions
// disagree, 0 when a base is missing.
uint8_t AAForCodon(const uint8_t* codon, const char* code);
// 0 to 63 in the order TTT, TTC, TTA ...; 255 for a codon that is not exact.
uint8_t IndexForCodon(const uint8_t* codon, uint8_t alphabet);
bool CodonForIndex(uint8_t index, uint8_t alphabet, uint8_t* codon);

// The reading frame that the partial ends of a location suggest; 0 when they don't tell.
uint8_t GetFrameFromLoc(const SeqLoc* location);

}  // namespace quorl
