/*
 * Cuts a stretch of bases out of a nucleotide subject, turns it to the strand of the frame and
 * translates it into the caller's buffers.
 */
#include "legacy_engine/results/translated_stretch.h"

#include <algorithm>
#include <cstdlib>

#include "legacy_engine/core/search_block.h"

namespace quorl {

namespace {

// Of a set of bases, one bit for each.
uint8_t complement(uint8_t base) {
  // The four bits are mirrored, so ambiguity survives: the set 0011 becomes 1100.
  return uint8_t((base & 1) << 3 | (base & 2) << 1 | (base & 4) >> 1 | (base & 8) >> 3);
}

}  // namespace

bool translate_stretch(const QuorlSearchBlk& search, int32_t oid, std::span<const uint8_t> subject,
                       const BaseStretch& stretch, int16_t frame, std::vector<uint8_t>* bases,
                       std::vector<uint8_t>* translation) {
  const bool minus = frame < 0;
  const int32_t count = stretch.to - stretch.from;
  // On the minus strand positions count from the far end: of 100 bases, the stretch 0 to 30 is
  // read from base 70.
  const int32_t first = minus ? stretch.subject_length - stretch.to : stretch.from;
  if (!subject.empty()) {
    bases->assign(subject.begin() + first, subject.begin() + first + count);
  } else if (!readdb_get_bases(search.database.get(), oid, {first, first + count - 1}, bases)) {
    return false;
  }
  // After this the bases read as a plus strand, so the translation gets the frame's absolute value
  // and no reverse sequence.
  if (minus) {
    std::ranges::reverse(*bases);
    for (uint8_t& base : *bases) base = complement(base);
  }
  translation->assign(size_t(count / 3 + 2), 0);
  const int32_t length =
      QUORL_GetTranslation(bases->data(), nullptr, count, int16_t(std::abs(frame)),
                           translation->data(), search.db_genetic_code);
  translation->resize(size_t(length + 2));
  return true;
}

}  // namespace quorl
