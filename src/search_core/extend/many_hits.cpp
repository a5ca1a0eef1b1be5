/*
 * Decides by the mean number of hits a word whether a subject's hits are handled in bulk, and how.
 * AVX-512 is tried first, then ManyHits on narrow cells. False leaves the work to the caller.
 */
#include "search_core/extend/many_hits.h"

#include "search_core/engine/instructions.h"
#include "search_core/extend/waiting_hits.h"
#include "search_core/extend/word_lists.h"

namespace quorl {
namespace {

// Up to so many hits a word it is as fast to extend each at once: with AVX-512, and without.
constexpr double kVeryFewHits = 0.5;
constexpr double kFewHits = 1;

}  // namespace

template <class Finder>
bool find_many_hits(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                    std::span<QuorlWordHit> buffer, Finder* finder) {
  if (!finder->diagonals.multiple_hits) return false;
  if (lookup_wrap->kind == eCompressedProteinTable) return false;
  const auto& table = *lookup_table<QuorlAaLookupTable>(lookup_wrap);
  // The mean includes empty cells: 20000 offsets with a backbone_size of 32768 give 0.61, which is
  // enough for the AVX-512 way but not for the other.
  const double hits = static_cast<double>(table.offset_count) / table.backbone_size;
  if (hits < kVeryFewHits) return false;
  if (usable_instructions >= Instructions::kAvx512 &&
      find_many_hits_avx512(lookup_wrap, subject, buffer, finder)) {
    return true;
  }
  if (hits < kFewHits || table.cell_width != eNarrowCells) return false;
  ManyHits<Finder, uint16_t> many(finder);
  // find_in_words adds to the finder's counts, so false can be returned only before it runs.
  if (!many.can_find()) return false;
  find_in_words(table.narrow, table, subject, finder, &many);
  return true;
}
// The template's body is in this file, so a finder type used elsewhere needs its instantiation
// here.
template bool find_many_hits(const LookupTableWrap*, const QuorlSequenceBlk*,
                             std::span<QuorlWordHit>, PlainHitFinder<HitRules::kCore>*);
template bool find_many_hits(const LookupTableWrap*, const QuorlSequenceBlk*,
                             std::span<QuorlWordHit>, PlainHitFinder<HitRules::kOlder>*);
template bool find_many_hits(const LookupTableWrap*, const QuorlSequenceBlk*,
                             std::span<QuorlWordHit>, PositionHitFinder*);

}  // namespace quorl
