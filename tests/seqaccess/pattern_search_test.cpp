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

// "EcoRI@3/1 strand 3, ..." for each match.
std::string found(std::initializer_list<Wanted> patterns, const char* letters,
                  uint8_t topology = TOPOLOGY_LINEAR,
                  SeqSearch::Kind kind = SeqSearch::Kind::nucleotide) {
  std::string text;
  SeqSearch search(kind, [&](const SeqSearch::Match& match) {
    if (!text.empty()) text += ", ";
    text += match.name + "@" + std::to_string(match.start) + "/" + std::to_string(match.cut_site) +
            (match.strand == STRAND_BOTH    ? "="
             : match.strand == STRAND_MINUS ? "-"
                                            : "+");
  });
  for (const Wanted& one : patterns) search.add(one.name, one.pattern, one.cut_site, one.flags);
  const OwnedEntry entry = make_sequence("lcl|a", letters, kind == SeqSearch::Kind::nucleotide);
  sequence_of(entry)->topology = topology;
  search.search(sequence_of(entry));
  return text;
}

TEST(PatternSearch, FindsSitesOnBothStrands) {
  EXPECT_EQ(found({{"BamHI", "ggatcc", 1}}, "AGGATCCA"), "BamHI@1/1=");
  EXPECT_EQ(found({{"PleI", "GAGTC", 4}}, "GAGTCAGACTC"), "PleI@0/4+, PleI@6/1-");
  EXPECT_EQ(found({{"PleI", "GAGTC", 4, SeqSearch::kPlusStrandOnly}}, "GAGTCAGACTC"), "PleI@0/4+");
  EXPECT_EQ(found({{"EcoRI", "GAATTC", 1}}, "TTCAAAAAGAA", TOPOLOGY_CIRCULAR), "EcoRI@8/1=");
  EXPECT_EQ(found({{"EcoRI", "GAATTC", 1}}, "TTCAAAAAGAA"), "");
}

TEST(PatternSearch, AmbiguousLettersMeanWhatTheCallerWants) {
  const char* letters = "AGATCTTGGATCCTRGATCY";
  EXPECT_EQ(found({{"site", "RGATCY"}}, letters), "site@14/0=");
  EXPECT_EQ(found({{"site", "RGATCY", 0, SeqSearch::kExpand}}, letters), "site@0/0=, site@7/0=");
  EXPECT_EQ(found({{"site", "ACGT", 0, SeqSearch::kAllowUnknown}}, "ANGTACGT"),
            "site@0/0=, site@4/0=");
  EXPECT_EQ(found({{"motif", "BK", 0, SeqSearch::kExpand}}, "MNKDK", TOPOLOGY_LINEAR,
                  SeqSearch::Kind::protein),
            "motif@1/0+, motif@3/0+");
}

TEST(PatternSearch, RefusesPatternsThatGrowWithoutEnd) {
  EXPECT_EQ(found({{"any", "NNNNNNNNNNNNNNNNNNNN", 0, SeqSearch::kExpand}}, "ACGT"), "");
}

}  // namespace
}  // namespace quorl
