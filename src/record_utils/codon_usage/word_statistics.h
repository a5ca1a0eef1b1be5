// How often coding regions have each word of nine bases, in each frame, against what their six-base
// words let expect: the training of a Markov chain for coding sequence.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Words are numbered with A 0, C 1, G 2, T 3, the first letter highest; other letters count as C.
constexpr size_t words_of(int length) { return size_t{1} << 2 * length; }

struct CodingWordStatistics {
  struct Frame {
    std::vector<int32_t> words = std::vector<int32_t>(words_of(9));
    // Of the same words: their first and last six letters, and the three that both share.
    std::vector<int32_t> first6 = std::vector<int32_t>(words_of(6));
    std::vector<int32_t> last6 = std::vector<int32_t>(words_of(6));
    std::vector<int32_t> middle3 = std::vector<int32_t>(words_of(3));
    std::vector<double> expected = std::vector<double>(words_of(9));
    std::vector<double> deviation = std::vector<double>(words_of(9));  // standardised
  };
  std::array<Frame, 3> frames;
  std::vector<int32_t> codons = std::vector<int32_t>(words_of(3));  // of a whole sequence
};

// Counts the words of a location's parts, each with the three letters before and behind it, one
// array a frame: the first word goes to that of its length's remainder by 3.
void Scan3Frames(Bioseq* sequence, const SeqLoc* location,
                 std::span<std::vector<int32_t>* const, 3> counts, int length);
// Words and their parts.
CodingWordStatistics ConKovCDSNtFreqs(Bioseq* sequence, const SeqLoc* location);
// The codons of both strands in all frames, each counted once at least.
void ConKovCDSGlobalNtFreqs(Bioseq* sequence, CodingWordStatistics* statistics);
// All but the codons.
CodingWordStatistics ConKovTrainCDS(Bioseq* sequence, const SeqLoc* location);

}  // namespace quorl
