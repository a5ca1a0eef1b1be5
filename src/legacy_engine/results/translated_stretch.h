// Part of a nucleotide subject as one of its reading frames.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace quorl {

struct QuorlSearchBlk;

// The bases that are translated, counted along the strand of the frame.
struct BaseStretch {
  int32_t from, to;        // the first one and the end
  int32_t subject_length;  // in bases
};

// Translates the stretch, which begins where the first frame of its strand has a codon. The bases
// are four-bit codes of the whole subject, or are read from the database when none are given.
// `translation` has a spare byte at either end; `bases` is working memory. False when the bases
// can't be read.
bool translate_stretch(const QuorlSearchBlk& search, int32_t oid, std::span<const uint8_t> subject,
                       const BaseStretch& stretch, int16_t frame, std::vector<uint8_t>* bases,
                       std::vector<uint8_t>* translation);

}  // namespace quorl
