/*
 * Checks how parts of a query are masked before its words are indexed: the handling of range
 * lists, the seg filter for proteins and the dust filter for nucleotides. Small helpers turn
 * linked lists into vectors of ranges, with both ends included, so that results can be compared
 * directly. Fixed sequences pin down single rules and edge cases. For both filters a slow version
 * that follows the definition works out the expected ranges of random sequences rich in repeats,
 * and the real filter must give the same ones. Other tests follow a mask through query set-up to
 * the masked letters and the ranges left open.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>

#include "search_core/mask/dust.h"
#include "search_core/mask/mask_locations.h"
#include "search_core/mask/seg.h"
#include "tests/random_sequences.h"
#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using Ranges = std::vector<std::pair<int32_t, int32_t>>;

// The list still belongs to the caller; a null list gives no ranges.
Ranges ranges_of(const QuorlSeqLoc* locs) {
  Ranges ranges;
  for (; locs; locs = locs->next) ranges.emplace_back(locs->range.left, locs->range.right);
  return ranges;
}

// The caller must free the list or hand it to a mask. No ranges give a null list.
QuorlSeqLoc* list_of(const Ranges& ranges) {
  QuorlSeqLoc* list = nullptr;
  for (const auto& [from, to] : ranges) QuorlSeqLocNew(&list, from, to);
  return list;
}

// Takes over the list: the ranges are copied out before it is freed, and the caller must not use
// it again.
Ranges taken(QuorlSeqLoc* locs) {
  const Ranges ranges = ranges_of(locs);
  QuorlSeqLocFree(locs);
  return ranges;
}

TEST(MaskLocations, CombineRestrictAndTurn) {
  QuorlSeqLoc* list = list_of({{10, 20}, {1, 5}, {15, 30}, {30, 35}});
  // {10, 20} and {15, 30} overlap and become {10, 30}. {30, 35} only shares place 30 with that and
  // stays a range of its own.
  QuorlSeqLocCombine(&list, 0);
  EXPECT_EQ((Ranges{{1, 5}, {10, 30}, {30, 35}}), ranges_of(list));
  // In a sequence of 40 places, place p becomes 39 - p, so {30, 35} turns into {4, 9}. The ranges
  // are then in falling order, and reversing the list puts them back in rising order.
  QuorlSeqLocReverse(list, 40);
  QuorlSeqLocListReverse(&list);
  EXPECT_EQ((Ranges{{4, 9}, {9, 29}, {34, 38}}), taken(list));
  list = list_of({{0, 50}, {100, 150}});
  // The range that ends before 60 goes away. {100, 150} is cut to {100, 120} and then counted from
  // 60, which gives {40, 60}.
  QuorlSeqLoc_RestrictToInterval(&list, 60, 120);
  EXPECT_EQ((Ranges{{40, 60}}), taken(list));
}

// A codon is masked when one of its bases is; back again all its bases are.
TEST(MaskLocations, GoBetweenNucleotidesAndFrames) {
  constexpr int32_t kLength = 31;
  const testing::QuerySet query({std::string(kLength, 'A')}, kQuorlx);
  // The bounds keep `from` where each of the six frames has a codon that covers it, so no frame
  // ends up without a masked codon. The ranges are one to five bases long.
  for (int32_t from = 3; from < kLength - 4; ++from) {
    const int32_t to = from + from % 5;
    QuorlMaskLoc* mask = QuorlMaskLocNew(6);
    // Only the first context gets the range, in bases; the conversion has to fill all six frames
    // from it.
    mask->context_locs[0] = list_of({{from, to}});
    QuorlMaskLocDNAToProtein(mask, query.info);
    Ranges masked_bases;
    for (int32_t i = 0; i < 6; ++i) {
      const int32_t frame = query.info->contexts[i].frame;
      int32_t first = INT32_MAX, last = -1, first_base = INT32_MAX, last_base = -1;
      for (int32_t codon = 0; codon < query.info->contexts[i].query_length; ++codon) {
        const int32_t start = std::abs(frame) - 1 + 3 * codon;
        // `base` is the lowest plus-strand base of the codon. On the minus strand the codons run
        // from the far end: codon 0 of frame -1 covers bases 28 to 30 of the 31.
        const int32_t base = frame > 0 ? start : kLength - 3 - start;
        if (base > to || base + 2 < from) continue;
        first = std::min(first, codon), last = std::max(last, codon);
        first_base = std::min(first_base, base), last_base = std::max(last_base, base + 2);
      }
      EXPECT_EQ((Ranges{{first, last}}), ranges_of(mask->context_locs[i])) << frame << " " << from;
      // Whole codons are masked, so the way back gives a range that can be wider than the original
      // one. This is what each frame must return in plus-strand bases.
      masked_bases.emplace_back(first_base, last_base);
    }
    QuorlMaskLocProteinToDNA(mask, query.info);
    for (int32_t i = 0; i < 6; ++i) {
      EXPECT_EQ((Ranges{masked_bases[i]}), ranges_of(mask->context_locs[i])) << i << " " << from;
    }
    QuorlMaskLocFree(mask);
  }
}

TEST(MaskLocations, TheComplementIsWhatTheWordTableIndexes) {
  // Each case holds the masked ranges of a 100-letter query and what is left open. No mask leaves
  // the whole query, and a mask over everything leaves an empty list.
  const std::pair<Ranges, Ranges> cases[] = {
      {{}, {{0, 99}}},
      {{{0, 9}, {50, 59}}, {{10, 49}, {60, 99}}},
      {{{90, 99}}, {{0, 89}}},
      {{{0, 99}}, {}},
  };
  testing::QuerySet query({std::string(100, 'A')}, kQuorlp);
  for (const auto& [masked, complement] : cases) {
    QuorlMaskLoc* mask = QuorlMaskLocNew(1);
    mask->context_locs[0] = list_of(masked);
    QuorlSeqLoc* list = nullptr;
    QUORL_ComplementMaskLocations(kQuorlp, query.info, mask, &list);
    EXPECT_EQ(complement, taken(list));
    QuorlMaskLocFree(mask);
  }
}

// Both strands carry their mask in plus-strand positions.
TEST(MaskLocations, MaskedBasesAreTheSameOnBothStrands) {
  testing::QuerySet query({"ACGTACGTAC"}, kQuorln);
  QuorlMaskLoc* lowercase = QuorlMaskLocNew(2);
  for (QuorlSeqLoc*& locs : std::span(lowercase->context_locs, 2)) locs = list_of({{1, 2}, {5, 6}});
  query.block->lowercase_mask = lowercase;
  // From here the mask belongs to the query block, which is why it is not freed at the end with
  // the rest.
  query.block->owns_lowercase_mask = true;

  QuorlMaskLoc* mask = nullptr;
  SQuorlFilterOptions* none = nullptr;
  // No filter is asked for, so the mask that comes back can hold only the lowercase ranges.
  SQuorlFilterOptionsNew(&none, eEmpty);
  ASSERT_EQ(
      0, QuorlSetUp_GetFilteringLocations(query.block, query.info, kQuorln, none, &mask, nullptr));
  QuorlSetUp_MaskQuery(query.block, query.info, mask, kQuorln);
  QuorlSeqLoc* open = nullptr;
  QUORL_ComplementMaskLocations(kQuorln, query.info, mask, &open);
  // The minus strand begins at 11, behind the sentinel at 10, and base p of the plus strand stands
  // there at 20 - p. So bases 1 and 2 are masked at 19 and 18, bases 5 and 6 at 15 and 14.
  EXPECT_EQ((Ranges{{0, 0}, {3, 4}, {7, 9}, {11, 13}, {16, 17}, {20, 20}}), ranges_of(open));
  std::string letters;
  // Place 10 is the sentinel, shown as a dash, and masked letters are shown as N. This checks that
  // the letters agree with the open ranges above.
  for (int i = 0; i < 21; ++i) letters += "ACGTRYMKWSBDHVN-"[query.block->sequence[i]];
  EXPECT_EQ("ANNTANNTAC-GTANNTANNT", letters);
  QuorlSeqLocFree(open);
  QuorlMaskLocFree(mask);
  SQuorlFilterOptionsFree(none);
}

// The parameters are taken by value because the filter wants a pointer to them, and so a caller's
// constants stay as they are.
Ranges seg(const std::string& protein, SegParameters params) {
  const auto residues = testing::encode(protein, AMINOACID_TO_ZORVSTDAA);
  QuorlSeqLoc* locs = nullptr;
  SeqBufferSeg(residues.data(), static_cast<int32_t>(residues.size()), 0, &params, &locs);
  return taken(locs);
}

TEST(Seg, FindsStretchesOfLowComplexity) {
  const std::string head = "MKTAYIAKQRQISFVKSHFSRQLEERLGLIEVQAPILSRVGDGTQDNL";
  const std::string tail = "WDWERVMGDGERQFSTLKSTVEAIWAGIKATEAAVSEEFGLAPFLPDQ";
  const Ranges found = seg(head + std::string(20, 'S') + tail, kSegProteinParameters);
  ASSERT_EQ(1u, found.size());
  // The head has 48 letters, so the run of S covers 48 to 67. The range must contain it but may
  // take in some neighbouring letters.
  EXPECT_LE(found[0].first, 48);
  EXPECT_GE(found[0].second, 67);
  EXPECT_TRUE(seg(head, kSegProteinParameters).empty());
  EXPECT_TRUE(seg("SSSSSSSSSSS", kSegProteinParameters).empty());  // shorter than a window
  std::string gapped;
  for (int i = 0; i < 20; ++i) gapped += "SSX";  // four X in every window
  EXPECT_TRUE(seg(gapped, kSegProteinParameters).empty());
}

TEST(Seg, FindsInOnePhaseWhatTheWholeHides) {
  std::string protein = "MKTAYIAKQRQISFVKSHFSRQLEERLGLIEVQAPILSRVGDGTQDNLWDWERVMGDGERQFSTLKSTV";
  // Every third letter from place 1 becomes A, S or T in turn. Taken alone these letters are
  // simple, but among the others they do not stand out.
  for (size_t i = 1; i < protein.size(); i += 3) protein[i] = "AST"[i / 3 % 3];
  EXPECT_TRUE(seg(protein, kSegProteinParameters).empty());
  const auto phase = [&](int32_t start) {
    const std::vector<uint8_t> letters =
        seq_phase({reinterpret_cast<const uint8_t*>(protein.data()), protein.size()}, start, 3);
    return seg(std::string(letters.begin(), letters.end()), kSegProteinParameters);
  };
  // Phase 1 consists of the 23 replaced letters, and the range is counted in that phase and not in
  // the whole protein. Phase 2 has only unchanged letters.
  EXPECT_EQ(phase(1), (Ranges{{0, 22}}));
  EXPECT_TRUE(phase(2).empty());
}

// The filter by its definition: every window's entropy, and every part of a segment, from scratch.
void plain_seg(const std::string& letters, int32_t offset, const SegParameters& params,
               Ranges* ranges) {
  const auto length = static_cast<int32_t>(letters.size());
  // A window belongs to a centre, with `below` letters before it. For a window of 12 these are 5
  // and 7, so centre c covers c - 5 to c + 6, and the last centre is length - 7.
  const int32_t below = (params.window + 1) / 2 - 1, above = params.window - below;
  const auto counts_of = [&](int32_t begin, int32_t size) {  // of the 20 amino acids, in order
    std::vector<int32_t> counts;
    for (const char letter : std::string("ACDEFGHIKLMNPQRSTVWY")) {
      const auto first = letters.begin() + begin;
      counts.push_back(static_cast<int32_t>(std::count(first, first + size, letter)));
    }
    // Only the sizes of the counts matter, not their letters. In sorted order, equal compositions
    // are summed in the same way and give exactly the same value.
    std::ranges::sort(counts);
    return counts;
  };
  const auto entropy = [&](int32_t centre) {
    const std::vector<int32_t> counts = counts_of(centre - below, params.window);
    const int32_t total = std::accumulate(counts.begin(), counts.end(), 0);
    // A window with too many letters outside the 20 gets a value above any limit, so it can
    // neither begin a segment nor extend one.
    if (params.window - total > params.max_bogus) return HUGE_VAL;
    double bits = 0;
    for (const double count : counts) {
      if (count > 0) bits -= count / total * std::log2(count / total);
    }
    return bits;
  };
  // The natural logarithm of n!, rounded to six decimals.
  const auto factorial = [](int32_t n) { return std::round(std::lgamma(n + 1) * 1e6) / 1e6; };
  const auto chance = [&](int32_t begin, int32_t size) {
    const std::vector<int32_t> counts = counts_of(begin, size);
    // The logarithm of the probability that random letters have such a composition, whichever
    // letters they are. For SS the counts are one 2 and nineteen 0; the sum shrinks to ln 20 - 2
    // ln 20 = -ln 20, as two random letters are alike once in 20 times.
    double sum = factorial(20) + factorial(size) - size * std::log(20);
    for (const int32_t count : counts) sum -= factorial(count);
    for (int32_t count = 0; count <= size; ++count) {
      sum -= factorial(static_cast<int32_t>(std::ranges::count(counts, count)));
    }
    return sum;
  };

  int32_t lower_limit = below;
  for (int32_t i = below; i <= length - above; ++i) {
    // A window at or under `locut` begins a segment. Its neighbours on both sides then join as
    // long as they stay at or under the looser `hicut`.
    if (entropy(i) > params.locut) continue;
    int32_t low = i, high = i;
    while (low > lower_limit && entropy(low - 1) <= params.hicut) --low;
    while (high < length - above && entropy(high + 1) <= params.hicut) ++high;
    // The segment runs from the start of its lowest window to the end of its highest. With a
    // window of 12 and low = high = 5 it is the 12 letters from 0.
    const int32_t begin = low - below, size = high + above - begin;
    int32_t best_begin = begin, best_size = size;
    double lowest = 1;
    // Of the parts that lose fewer than max_trim letters, the least probable one is kept. Long
    // parts come first and then those further left.
    for (int32_t part = size; part > std::max(1, size - params.max_trim); --part) {
      for (int32_t from = begin; from + part <= begin + size; ++from) {
        const double found = chance(from, part);
        // The small margin lets the earlier part win when two values differ only by rounding.
        if (found < lowest - 1e-9) lowest = found, best_begin = from, best_size = part;
      }
    }
    // The best part begins behind the window that started the segment, so that window would be
    // lost. The letters before the part are searched by themselves, and first, which keeps the
    // ranges in order.
    if (best_begin >= i + above) {
      plain_seg(letters.substr(begin, best_begin - begin), offset + begin, params, ranges);
    }
    ranges->emplace_back(offset + best_begin, offset + best_begin + best_size - 1);
    // The search goes on behind the kept part, but not beyond the segment's last centre. The new
    // lower limit stops a later segment from growing back over centres that are done.
    i = std::min(high, best_begin + best_size - 1 + below);
    lower_limit = i + 1;
  }
}

TEST(Seg, FindsWhatThePlainRuleFinds) {
  testing::RandomSequences random;
  size_t found = 0;
  for (int round = 0; round < 60; ++round) {
    std::string protein = random.protein(20);
    for (int i = 0; i < 5; ++i) {
      const std::string few = random.protein(2 + random.below(5)) + (i == 2 ? "X" : "");
      // Stretches drawn from two to six letters are of low complexity. The middle one can also
      // hold X, which tests the limit for letters outside the 20.
      for (int k = 5 + random.below(30); k > 0; --k) protein += few[random.below(few.size())];
      protein += random.protein(random.below(25));
    }
    SegParameters params = kSegProteinParameters;
    // Every third round uses other limits, so that agreement does not depend on the standard ones.
    if (round % 3 == 1) params = {10, 1.8, 2.1, 1, 0, false, 50, 2};
    Ranges expected;
    plain_seg(protein, 0, params, &expected);
    ASSERT_EQ(expected, seg(protein, params)) << protein;
    found += expected.size();

    // Merged ranges hold the same letters, each once.
    const auto letters_in = [&](const Ranges& ranges) {
      std::vector<bool> letters(protein.size());
      for (const auto& [from, to] : ranges)
        std::fill_n(letters.begin() + from, to - from + 1, true);
      return letters;
    };
    // With `overlaps` set, overlapping ranges are joined. The list is then no longer the plain
    // one, so the covered letters are compared, and the ranges must be separate and in rising
    // order.
    params.overlaps = true;
    const Ranges merged = seg(protein, params);
    ASSERT_EQ(letters_in(expected), letters_in(merged)) << protein;
    for (size_t i = 1; i < merged.size(); ++i) ASSERT_GT(merged[i].first, merged[i - 1].second);
  }
  EXPECT_GT(found, 100u);
}

TEST(Seg, FiltersEachQueryWithTheLimitsThatWereAskedFor) {
  testing::RandomSequences random;
  const std::string first = random.protein(100);
  const std::string second = random.protein(80) + "SASSAASTSSATSSASTASS" + random.protein(40);
  const testing::QuerySet query({first, second}, kQuorlp);
  for (const SegParameters& limits :
       {kSegProteinParameters, SegParameters{20, 2.6, 3.0, 1, 0, false, 50, 2}}) {
    SQuorlFilterOptions* options = nullptr;
    SQuorlFilterOptionsNew(&options, eSeg);
    options->seg_options->window = limits.window;
    options->seg_options->locut = limits.locut;
    options->seg_options->hicut = limits.hicut;
    QuorlMaskLoc* mask = nullptr;
    ASSERT_EQ(
        QuorlSetUp_GetFilteringLocations(query.block, query.info, kQuorlp, options, &mask, nullptr),
        0);
    // Query set-up returns merged ranges, so the direct call must merge as well before the two can
    // be compared.
    SegParameters merged = limits;
    merged.overlaps = true;
    EXPECT_EQ(seg(first, merged), ranges_of(mask->context_locs[0]));
    EXPECT_EQ(seg(second, merged), ranges_of(mask->context_locs[1]));
    // The second query has a planted stretch of A, S and T. Without this check, empty lists from a
    // filter that did not run could pass.
    EXPECT_FALSE(ranges_of(mask->context_locs[1]).empty());
    QuorlMaskLocFree(mask);
    SQuorlFilterOptionsFree(options);
  }
}

Ranges dust(const std::string& bases, int32_t level = 20, int32_t window = 64, int32_t linker = 1) {
  const auto codes = testing::encode(bases, IUPACNA_TO_QUORLNA);
  Ranges ranges;
  for (const auto [from, to] : DustSegs(codes, level, window, linker)) {
    ranges.emplace_back(from, to);
  }
  return ranges;
}

// The rule by itself: of a window the stretch counts whose triplets repeat most for its length.
Ranges plain_dust(const std::vector<uint8_t>& codes, int32_t level) {
  Ranges ranges;
  // Two bits for each base give the triplets numbers from 0 to 63. A sequence of n bases has n - 2
  // triplets; if that is 0 or less, the loops at the end do not run.
  const auto triplet = [&](int32_t i) { return codes[i] << 4 | codes[i + 1] << 2 | codes[i + 2]; };
  const int32_t count = static_cast<int32_t>(codes.size()) - 2;
  const auto look_at = [&](int32_t begin, int32_t end) {
    int32_t score = 0, length = 1, first = 0, last = 0;
    for (int32_t from = begin; from < end; ++from) {
      std::array<int32_t, 64> seen{};
      int32_t repeats = 0;
      for (int32_t i = from; i < end; ++i) {
        const int32_t before = seen[triplet(i)]++;
        // Each triplet adds the number of equal ones before it, so `repeats` counts equal pairs:
        // three equal triplets give 0 + 1 + 2 = 3.
        repeats += before;
        if (before > 0 && repeats >= level * (i - from) / 10 &&
            score * (i - from) < length * repeats) {
          score = repeats, length = i - from, first = from, last = i + 2;
        }
      }
      // The window counts only if its best part from the first triplet on has more than level / 10
      // pairs per length. At level 20, six A give 6 pairs over length 3, exactly 2, and are left
      // alone; seven A give 10 over 4 and pass.
      if (from == begin && score * 10 <= level * length) return;
      // Later starts look only inside the part that was found. As `last` is a base, two behind the
      // start of its triplet, last - 1 is the end just after that triplet.
      if (from == begin) end = last - 1;
    }
    // A stretch that overlaps the last range or directly follows it is joined with it. It may also
    // begin before that range, so both ends are taken anew.
    if (!ranges.empty() && ranges.back().second + 1 >= first && last + 1 >= ranges.back().first) {
      ranges.back() = {std::min(ranges.back().first, first), std::max(ranges.back().second, last)};
    } else {
      ranges.emplace_back(first, last);
    }
  };
  // A window of 64 bases has 62 triplets. The windows first grow from the beginning of the
  // sequence, then move along it and shrink again at its end.
  for (int32_t end = 1; end <= std::min(count, 62); ++end) look_at(0, end);
  for (int32_t begin = 1; begin < count; ++begin) look_at(begin, std::min(begin + 62, count));
  return ranges;
}

TEST(Dust, FindsRepeatedTriplets) {
  const std::string varied = "GATCGTACCTTGAGCAATCCGATTGCACGGTTAACATCGGCTATGCCAGTTCGAAGCT";
  EXPECT_EQ((Ranges{{0, 99}}), dust(std::string(100, 'A')));
  EXPECT_TRUE(dust("AAA").empty());
  EXPECT_TRUE(dust("").empty());
  EXPECT_TRUE(dust(varied).empty());
  const Ranges found = dust(varied + std::string(30, 'T') + varied);
  ASSERT_EQ(1u, found.size());
  // The first part has 58 bases, so the run of T covers 58 to 87. It may grow by a base or two, as
  // the part before it already ends in T.
  EXPECT_NEAR(58, found[0].first, 2);
  EXPECT_NEAR(87, found[0].second, 2);
  // Level 1, window 100 and linker 0 must give the same result as the default values 20, 64 and 1.
  EXPECT_EQ(dust(varied + std::string(30, 'T'), 1, 100, 0), dust(varied + std::string(30, 'T')));
}

TEST(Dust, ABaseBetweenGapsIsNotTheSameAsOneBehindABase) {
  // The ten triplets are of three kinds, 4, 3 and 3 of them. That makes 6 + 3 + 3 = 12 pairs over
  // length 9, less than the 2 per length that level 20 asks to be exceeded.
  EXPECT_TRUE(dust("AC-AC-AC-AC-").empty());  // AC-, C-A and -AC: three that differ
  EXPECT_EQ((Ranges{{0, 11}}), dust("AA-AA-AA-AA-"));
}

TEST(Dust, FindsWhatThePlainRuleFinds) {
  testing::RandomSequences random;
  for (int round = 0; round < 100; ++round) {
    std::string bases = random.dna(random.below(150));
    for (int i = 0; i < 4; ++i) {
      // Units of one to six bases, repeated up to eleven times and then changed here and there,
      // give stretches on both sides of the limit.
      const std::string unit = random.dna(1 + random.below(6));
      std::string repeat;
      for (int copies = random.below(12); copies > 0; --copies) repeat += unit;
      bases += random.mutate(repeat, 8) + random.dna(random.below(100));
    }
    // Odd rounds use the usual level and even ones a random level from 5 to 44.
    const int32_t level = round % 2 ? 20 : 5 + random.below(40);
    const auto codes = testing::encode(bases, IUPACNA_TO_QUORLNA);
    EXPECT_EQ(dust(bases, level), plain_dust(codes, level)) << bases;
  }
}

}  // namespace
}  // namespace quorl
