#include "search_core/extend/hits/many_hits.h"

#include "search_core/engine/instructions.h"
#include "search_core/extend/hits/few_hits.h"
#include "search_core/extend/hits/waiting_hits.h"
#include "search_core/extend/hits/word_lists.h"

namespace quorl {
namespace {

// With fewer hits a cell it is as fast to extend each at once, unless many can be laid out
// together.
constexpr double kVeryFewHits = 0.5;

}  // namespace

template <class Finder>
bool find_many_hits(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                    Finder* finder) {
  if (!finder->diagonals.multiple_hits) return false;
  if (lookup_wrap->kind == eCompressedProteinTable) return false;
  // There letters of the word that are counted already pass as steps worth nothing, which must not
  // end an extension.
  const bool counts_words_first = Finder::kRules == HitRules::kOlder;
  if (counts_words_first && finder->cutoffs.limits().lowest_xdrop <= 0) return false;
  const auto& table = *lookup_table<QuorlAaLookupTable>(lookup_wrap);
  if (table.hits_of_cell() < kVeryFewHits &&
      !(has_few_hits(table) && usable_instructions >= Instructions::kAvx2)) {
    return false;
  }
  if (usable_instructions >= Instructions::kAvx512 &&
      find_many_hits_avx512(lookup_wrap, subject, finder)) {
    return true;
  }
  if (table.cell_width != eNarrowCells) return false;
  ManyHits<Finder, uint16_t> many(finder);
  if (!many.can_find()) return false;
  if (has_few_hits(table)) {
    find_few_hits(table, subject, finder, &many);
  } else {
    find_in_words(table, subject, finder, &many);
  }
  return true;
}
template bool find_many_hits(const LookupTableWrap*, const QuorlSequenceBlk*,
                             PlainHitFinder<HitRules::kCore>*);
template bool find_many_hits(const LookupTableWrap*, const QuorlSequenceBlk*,
                             PlainHitFinder<HitRules::kOlder>*);
template bool find_many_hits(const LookupTableWrap*, const QuorlSequenceBlk*, PositionHitFinder*);

}  // namespace quorl
