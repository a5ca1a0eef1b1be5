/*
 * Feeds patterns and sequences to the nucleotide and protein searches and compares the matches,
 * which callbacks write into one string. A search is created with a callback and a pointer to that
 * string, is given its patterns, and then reads a whole sequence or single letters. Because the
 * callbacks append in the order of the calls, the expected texts also fix the order in which
 * matches are reported.
 */
#include "seqaccess/residues/pattern_search.h"

#include <gtest/gtest.h>

#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

struct Wanted {
  const char *name, *pattern;
  int32_t cut_site = 0;
  uint16_t flags = 0;
};

// "EcoRI@3/1=, ..." for each match: its position, cut site and strand.
void tell_site(int32_t position, const char* name, const char*, int32_t cut_site, uint8_t strand,
               void* text) {
  // The pointer given to SeqSearchNew comes back here, so it must be the address of a std::string.
  auto& found = *static_cast<std::string*>(text);
  if (!found.empty()) found += ", ";
  found += name + ("@" + std::to_string(position)) + "/" + std::to_string(cut_site) +
           (strand == STRAND_BOTH    ? "="
            : strand == STRAND_MINUS ? "-"
                                     : "+");
}

void tell_motif(int32_t position, const char* name, const char* pattern, void* text) {
  *static_cast<std::string*>(text) +=
      name + (":" + std::string(pattern)) + "@" + std::to_string(position) + " ";
}

std::string sites(std::initializer_list<Wanted> patterns, const char* letters,
                  uint8_t topology = TOPOLOGY_LINEAR) {
  std::string text;
  // The search holds the address of text, which therefore has to be declared first and outlive it.
  const Owned<SeqSearch, SeqSearchFree> search(SeqSearchNew(tell_site, &text));
  for (const Wanted& one : patterns) {
    SeqSearchAddNucleotidePattern(search.get(), one.name, one.pattern, one.cut_site, one.flags);
  }
  const OwnedEntry entry = make_sequence("lcl|a", letters);
  sequence_of(entry)->topology = topology;
  SeqSearchProcessBioseq(search.get(), sequence_of(entry));
  return text;
}

TEST(PatternSearch, FindsSitesOnBothStrands) {
  // GGATCC is its own reverse complement, so one match stands for both strands. The pattern may be
  // in lower case.
  EXPECT_EQ(sites({{"BamHI", "ggatcc", 1}}, "AGGATCCA"), "BamHI@1/1=");
  // The reverse complement GACTC lies at 6. Its cut site is counted from the other side: 5 - 4 =
  // 1.
  EXPECT_EQ(sites({{"PleI", "GAGTC", 4}}, "GAGTCAGACTC"), "PleI@0/4+, PleI@6/1-");
  EXPECT_EQ(sites({{"PleI", "GAGTC", 4, PATTERN_PLUS_STRAND_ONLY}}, "GAGTCAGACTC"), "PleI@0/4+");
  // The match starts with GAA at 8 to 10 and goes on across the origin with TTC at 0 to 2.
  EXPECT_EQ(sites({{"EcoRI", "GAATTC", 1}}, "TTCAAAAAGAA", TOPOLOGY_CIRCULAR), "EcoRI@8/1=");
  EXPECT_EQ(sites({{"EcoRI", "GAATTC", 1}}, "TTCAAAAAGAA"), "");
}

TEST(PatternSearch, AmbiguousLettersMeanWhatTheCallerWants) {
  const char* letters = "AGATCTTGGATCCTRGATCY";
  // Unexpanded, R and Y match just the same letters in the sequence, at 14. Expanded, they match
  // AGATCT at 0 and GGATCC at 7 but no longer the literal R and Y.
  EXPECT_EQ(sites({{"site", "RGATCY"}}, letters), "site@14/0=");
  EXPECT_EQ(sites({{"site", "RGATCY", 0, PATTERN_EXPAND}}, letters), "site@0/0=, site@7/0=");
  EXPECT_EQ(sites({{"site", "ACGT", 0, PATTERN_ALLOW_UNKNOWN}}, "ANGTACGT"),
            "site@0/0=, site@4/0=");
}

TEST(PatternSearch, FindsMotifsInProteinsOnly) {
  std::string text;
  const Owned<ProtSearch, ProtSearchFree> search(ProtSearchNew(tell_motif, &text));
  // Blanks and case don't matter. B stands for D or N, so NK and DK match, and the callback gets
  // the expanded pattern. X also covers O.
  ProtSearchAddProteinPattern(search.get(), "motif", " bk ", PATTERN_EXPAND);
  ProtSearchAddProteinPattern(search.get(), "rare", "XK", PATTERN_EXPAND);
  const OwnedEntry protein = make_sequence("lcl|a", "MNKDKOK", false);
  const OwnedEntry nucleotide = make_sequence("lcl|b", "NKDK");
  ProtSearchProcessBioseq(search.get(), sequence_of(protein));
  ProtSearchProcessBioseq(search.get(), sequence_of(nucleotide));
  EXPECT_EQ(text, "rare:NK@1 motif:NK@1 rare:DK@3 motif:DK@3 rare:OK@5 ");
}

TEST(PatternSearch, TakesLettersOneByOne) {
  std::string text;
  const Owned<SeqSearch, SeqSearchFree> search(SeqSearchNew(tell_site, &text));
  SeqSearchAddNucleotidePattern(search.get(), "site", "acgu", 0, 0);
  // Without the reset the following t would complete a match at 0. Afterwards positions start
  // again, which puts the match at 1.
  for (const char letter : {'a', 'c', 'g'}) SeqSearchProcessCharacter(search.get(), letter);
  SeqSearchReset(search.get());
  for (const char letter : {'t', 'A', 'C', 'G', 'U'}) {
    SeqSearchProcessCharacter(search.get(), letter);
  }
  EXPECT_EQ(text, "site@1/0=");
  EXPECT_EQ(SeqSearchNew(nullptr, nullptr), nullptr);
}

TEST(PatternSearch, RefusesPatternsThatGrowWithoutEnd) {
  // Twenty N would expand to 4^20 patterns, over a million million, so the test can end only if
  // they are not all written out.
  EXPECT_EQ(sites({{"any", "NNNNNNNNNNNNNNNNNNNN", 0, PATTERN_EXPAND}}, "ACGT"), "");
}

}  // namespace
}  // namespace quorl
