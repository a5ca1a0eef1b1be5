/*
 * Counts codons, scores windows and reading frames against a reference table, and checks the
 * chains, word statistics and trees built around such counts. The sequences are drawn from
 * generators with fixed seeds or written out, so the expected counts can be worked out by hand.
 * Rich and poor frames code for the same amino acids and differ in their third bases alone, which
 * is what the bias scores have to pick up. Chains of locations pass from one function to the next,
 * and each call may give back a new head.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <string>

#include "record_utils/codon_usage/codon_table.h"
#include "record_utils/codon_usage/orf_bias.h"
#include "record_utils/codon_usage/usage_tree.h"
#include "record_utils/codon_usage/word_statistics.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using OwnedChain = Owned<SeqLoc, SeqLocSetFree>;

// Takes A, C, G and T only: the place of a letter in ACGT picks its partner in TGCA, so an N would
// have no place to look up.
std::string reverse_complement(std::string letters) {
  std::ranges::reverse(letters);
  for (char& letter : letters) letter = "TGCA"[std::string("ACGT").find(letter)];
  return letters;
}

// Reading frames of 60 codons, drawn from the given ones; all code for glycine, alanine and valine.
std::string frame(std::mt19937* random, const std::vector<std::string>& codons) {
  std::string letters;
  // Sixty codons make 180 letters, the length that the positions in the tests below count on.
  for (int i = 0; i < 60; ++i) letters += codons[(*random)() % codons.size()];
  return letters;
}
// Each amino acid has two codons in either list, ending in G or C here and in A or T in the other.
const std::vector<std::string> kRich = {"GGC", "GGG", "GCC", "GCG", "GTC", "GTG"};
const std::vector<std::string> kPoor = {"GGA", "GGT", "GCA", "GCT", "GTA", "GTT"};

TEST(CodonUsage, CodonsOfTheMinusStrandAreThoseOfTheReverseComplement) {
  const std::string letters = "ATGGCCTTTNGATAA";
  const OwnedEntry plus = make_sequence("lcl|plus", letters);
  const OwnedEntry minus = make_sequence("lcl|minus", "ATGGCCTTTCGATAA");
  const OwnedEntry turned = make_sequence("lcl|turned", reverse_complement("ATGGCCTTTCGATAA"));
  const OwnedLocation there(interval("lcl|turned", 0, 14, STRAND_MINUS));
  const OwnedLocation here(interval("lcl|minus", 0, 14));
  EXPECT_EQ(CodonTableFromSeqLoc(sequence_of(turned), there.get())->counts,
            CodonTableFromSeqLoc(sequence_of(minus), here.get())->counts);

  // The codon that is cut off is the last one, on either strand.
  const OwnedLocation shorter_there(interval("lcl|turned", 2, 14, STRAND_MINUS));
  // Thirteen bases are left, four codons and one base over. On the minus strand reading starts at
  // 14, so leaving out positions 0 and 1 there takes away the same two letters as ending at 12
  // here.
  const OwnedLocation shorter_here(interval("lcl|minus", 0, 12));
  EXPECT_EQ(CodonTableFromSeqLoc(sequence_of(turned), shorter_there.get())->counts,
            CodonTableFromSeqLoc(sequence_of(minus), shorter_here.get())->counts);

  const OwnedLocation with_n(interval("lcl|plus", 0, 14));
  const auto table = CodonTableFromSeqLoc(sequence_of(plus), with_n.get());
  EXPECT_EQ(whattotal(*table), 5);
  // The index is 16, 4 and 1 times the three bases, with A as 0, G as 1 and T as 3: AGA is 4 and
  // ATG is 13.
  EXPECT_EQ((*table)[0 * 16 + 1 * 4 + 0], 1);  // NGA counts as AGA
  EXPECT_EQ((*table)[0 * 16 + 3 * 4 + 1], 1);  // ATG

  // A protein gives no table at all, which differs from a table of zeros.
  const OwnedEntry protein = make_sequence("lcl|protein", "MAFRX", false);
  const OwnedLocation whole(interval("lcl|protein", 0, 4));
  EXPECT_FALSE(CodonTableFromSeqLoc(sequence_of(protein), whole.get()));
}

TEST(CodonUsage, WindowScoresAreThoseOfTheirOwnCodons) {
  std::mt19937 random(7);
  const std::string letters = frame(&random, kRich) + frame(&random, kPoor) + "GG";
  const OwnedEntry entry = make_sequence("lcl|two", letters);
  const OwnedLocation first(interval("lcl|two", 0, 179));
  const CodonTable reference = *CodonTableFromSeqLoc(sequence_of(entry), first.get());
  const auto scores = BiasScoreBioseq(sequence_of(entry), reference, 90, 3, STRAND_PLUS);
  // There are 362 letters, so (362 - 90 - 3 + 3) / 3 gives 90 windows. The last starts at 270 and
  // ends at 359; one more step would need position 362, which is past the end.
  ASSERT_EQ(scores.size(), (letters.size() - 90 - 3 + 3) / 3);
  // The first window lies in the rich frame, the one at 40 covers 123 to 212 and so crosses the
  // border at 180, and the last lies in the poor frame. A running count that drifts would show in
  // the later ones.
  for (size_t i : {size_t{0}, size_t{40}, scores.size() - 1}) {
    const int32_t start = 3 + 3 * int32_t(i);
    const OwnedLocation window(interval("lcl|two", start, start + 89));
    EXPECT_DOUBLE_EQ(scores[i],
                     Confide(*CodonTableFromSeqLoc(sequence_of(entry), window.get()), reference));
  }
  // A low score means close to the reference, which was counted from the rich frame.
  EXPECT_LT(scores.front(), 0.5 * scores.back());
  EXPECT_TRUE(BiasScoreBioseq(sequence_of(entry), reference, 900, 0, STRAND_PLUS).empty());
}

TEST(CodonUsage, CandidatesLikeTheCoreAreFound) {
  std::mt19937 random(11);
  std::string letters;
  for (int i = 0; i < 16; ++i) letters += frame(&random, i % 2 ? kPoor : kRich);
  const OwnedEntry entry = make_sequence("lcl|frames", letters);
  ListBuilder<SeqLocSetFree> core, candidates;
  for (int i = 0; i < 16; ++i) {
    auto* place = interval("lcl|frames", 180 * i, 180 * i + 179);
    // Both lists free their locations, so the core needs a copy of its own. It gets frames 0 and
    // 2, both rich.
    if (i < 4 && i % 2 == 0) core.append(SeqLocCopy(place));
    candidates.append(place);
  }
  const OwnedChain found(
      FindSimilarBiasOrfs(entry.get(), {.multiplier = 0.9}, core.head(), candidates.head()));
  int32_t count = 0;
  for (const SeqLoc& location : each(found.get())) {
    // Start / 180 is the number of the frame, and the even ones are rich.
    EXPECT_EQ(SeqLocStart(&location) / 180 % 2, 0);
    ++count;
  }
  EXPECT_GE(count, 4);
  EXPECT_EQ(FindSimilarBiasOrfs(entry.get(), {}, nullptr, candidates.head()), nullptr);
}

TEST(CodonUsage, ChainsOfFramesAreSortedAndThinnedOut) {
  ListBuilder<SeqLocSetFree> chain;
  for (const auto& [from, to] : {std::pair(50, 90), {10, 100}, {50, 90}, {10, 60}, {90, 120}}) {
    chain.append(interval("lcl|any", from, to));
  }
  const auto places = [](const SeqLoc* locations) {
    std::string text;
    for (const SeqLoc& one : each(locations)) {
      text += std::to_string(SeqLocStart(&one)) + "-" + std::to_string(SeqLocStop(&one)) + " ";
    }
    return text;
  };
  // Each of these calls takes the chain over and may free its first location, as happens to 50-90
  // in the next step, so the returned head must replace the old pointer.
  SeqLoc* locations = UniqueOrfs(chain.release());
  EXPECT_EQ(places(locations), "50-90 10-100 10-60 90-120 ");
  locations = RemoveInternalOrfs(locations);
  // Only 50-90 goes, with both its ends inside 10-100; 10-60 shares its start with 10-100 and
  // stays.
  EXPECT_EQ(places(locations), "10-100 10-60 90-120 ");
  const OwnedLocation removed(interval("lcl|any", 10, 60));
  locations = CullGlobalOrfs(locations, removed.get());
  EXPECT_EQ(places(locations), "10-100 90-120 ");
  const OwnedChain sorted(SortByLocOrfs(locations));
  EXPECT_EQ(places(sorted.get()), "10-100 90-120 ");
}

TEST(CodonUsage, MarkedChainsLeaveTheirList) {
  ValNode* list = nullptr;
  for (const int32_t from : {1, 2, 3, 4}) {
    SeqLoc* location = interval("lcl|any", from, 90);
    if (from % 2 == 1) {  // a mark, without a place
      SeqLocFree(location);
      location = new_record<SeqLoc>();
    }
    ValNodeAddPointer(&list, 0, location);
  }
  // The first node is a marked one, so the head of the list changes here.
  list = ClearNonMetOrfs(list);
  ASSERT_EQ(ValNodeLen(list), 2);
  EXPECT_EQ(SeqLocStart(record_of<SeqLoc>(list)), 2);
  // The locations are freed first, while the nodes still lead to them.
  for (const ValNode& node : each(list)) SeqLocSetFree(record_of<SeqLoc>(&node));
  ValNodeFree(list);
}

TEST(CodonUsage, WordsThatFollowFromTheirPartsAreExpected) {
  std::mt19937 random(3);
  std::string letters;
  for (int i = 0; i < 30000; ++i) letters += "ACGT"[random() % 4];
  // The places 999, 1299 and so on up to 29799 are 97 in number and all multiples of three, so
  // each planted word falls into the first frame.
  for (int i = 999; i + 9 < 30000; i += 300) letters.replace(i, 9, "ACGTACGTA");
  const OwnedEntry entry = make_sequence("lcl|words", letters);
  const OwnedLocation whole(interval("lcl|words", 0, 29999));
  const auto statistics = ConKovTrainCDS(sequence_of(entry), whole.get());
  size_t planted = 0;
  // Words are numbered in base 4 with A, C, G, T as 0 to 3, another order than that of the codon
  // table; this one is 27756.
  for (char letter : std::string("ACGTACGTA"))
    planted = planted * 4 + std::string("ACGT").find(letter);
  const auto& frame = statistics.frames[0];  // the first word, and those a multiple of three behind
  // By chance a given word of nine letters would turn up about 0.04 times among 9998, as there are
  // 262144 different ones.
  EXPECT_GE(frame.words[planted], 96);
  EXPECT_GT(frame.deviation[planted], 5);
  // Words start at 0, 3 and so on up to 29991, which makes 9998.
  EXPECT_EQ(std::accumulate(frame.words.begin(), frame.words.end(), 0), 9998);
}

TEST(CodonUsage, TheNearestAreJoinedFirst) {
  const OwnedTree tree(
      Consort({{0, 9, 1, 8}, {9, 0, 7, 2}, {1, 7, 0, 8}, {8, 2, 8, 0}}, {"a", "b", "c", "d"}));
  EXPECT_EQ(tree->name, "Root Node");
  // First a and c join at 1, then b and d at 2. The root gets the mean of the four distances
  // between the pairs, (9 + 8 + 7 + 8) / 4.
  EXPECT_DOUBLE_EQ(tree->value, 8.0);
  EXPECT_EQ(tree->left->left->name + tree->left->right->name, "ac");
  EXPECT_EQ(tree->right->left->name + tree->right->right->name, "bd");
  EXPECT_EQ(tree->right->value, 2);
  EXPECT_EQ(Consort({}, {}), nullptr);
}

}  // namespace
}  // namespace quorl
