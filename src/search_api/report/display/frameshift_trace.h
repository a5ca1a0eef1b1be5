// How an alignment of a protein with a nucleotide goes from frame to frame, for debugging.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace quorl {

// For each place between two bases, the amino acid of the codon that ends there; blanks for the
// first three places.
std::string OOFTranslateDNAInAllFrames(std::string_view dna, int16_t genetic_code);

// The steps of such an alignment. From 1 to 5 a step aligns a letter of the protein with the codon
// that ends so many bases further on: 3 keeps the frame.
enum FrameStep : uint8_t { kStepNoCodon = 0, kStepSameFrame = 3, kStepNoLetter = 6 };

// Prints the aligned letters to standard output. Both sequences begin where the alignment does.
void OOFDisplayTraceBack1(std::span<const uint8_t> steps, std::string_view all_frames,
                          std::string_view protein);
// The same under the places where the alignment starts, with "/" for every shift.
void OOFDisplayTraceBack2(std::span<const uint8_t> steps, std::string_view all_frames,
                          std::string_view protein, int32_t protein_start, int32_t dna_start);

}  // namespace quorl
