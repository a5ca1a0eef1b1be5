/*
 * Lays features of a record out under the paragraphs of its sequence and checks which line each
 * one gets, how many lines a paragraph needs and what is printed there. A record must get its
 * features first and be indexed after that; then empty paragraphs are made for a range and filled
 * with the features that touch them.
 */
#include "align/viewer/feature_lines.h"

#include <gtest/gtest.h>

#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

// Joins the line numbers without a separator, which stays readable only while they are below 10.
std::string lines_of(const ParaG& paragraph) {
  std::string lines;
  for (const FeatureOnLine& feature : paragraph.feature_list) lines += std::to_string(feature.line);
  return lines;
}

TEST(FeatureLines, AreSharedByWhatDoesNotOverlap) {
  const AnnotatedRecord record(200);
  record.gene(on_dna(10, 50), "a");
  record.gene(on_dna(40, 70), "b");
  record.coding(on_dna(45, 80));
  record.gene(on_dna(60, 90), "c");
  record.gene(on_dna(95, 120), "d");
  record.index();
  std::vector<ParaG> paragraphs = ZENTIK_CreateParaGList(100, {0, 199}, 2);
  ASSERT_EQ(paragraphs.size(), 2u);
  EXPECT_EQ(ZENTIK_PopParaGFeaturesEx(record.dna, {0, 199}, {}, &paragraphs), 2 + 4 + 2 + 4);
  EXPECT_EQ(lines_of(paragraphs[0]), "12311");
  EXPECT_EQ(lines_of(paragraphs[1]), "1");
  EXPECT_EQ(paragraphs[1].first_line, 6);
}

TEST(FeatureLines, LeaveRoomForTranslations) {
  const AnnotatedRecord record(120);
  // The first region breaks off after 16 bases, inside its sixth codon; the second one, read from
  // the minus strand, breaks after 12 bases, between two codons.
  record.coding(joined(on_dna(5, 20), on_dna(100, 110)));
  record.coding(joined(on_dna(100, 111, STRAND_MINUS), on_dna(6, 20, STRAND_MINUS)));
  record.index();
  std::vector<ParaG> paragraphs = ZENTIK_CreateParaGList(40, {0, 119}, 1);
  ZENTIK_PopParaGFeaturesEx(record.dna, {0, 119}, {.own_lines = true}, &paragraphs);
  EXPECT_EQ(paragraphs[0].feature_lines, 4);
  EXPECT_EQ(paragraphs[1].feature_lines, 3);  // the intron of the first one takes a line
  EXPECT_EQ(paragraphs[1].translation_lines, 1);
}

TEST(FeatureLines, ShowAminoAcidsUnderTheirCodons) {
  const AnnotatedRecord record(60);
  record.coding(joined(on_dna(10, 17), on_dna(25, 28)));
  record.coding(on_dna(31, 36, STRAND_MINUS));
  record.index();
  std::vector<ParaG> paragraphs = ZENTIK_CreateParaGList(40, {0, 59}, 1);
  ZENTIK_PopParaGFeaturesEx(record.dna, {0, 59}, {.own_lines = true}, &paragraphs);
  // Proteins begin with "-" where the first codon starts none.
  EXPECT_EQ(OVR_DispFeaturesForPGP(paragraphs[0], record.dna, 2),
            "\n  ............-..K..K..........K.............."
            "\n  ............................................");
  EXPECT_EQ(OVR_DispFeaturesForPGP(paragraphs[1], record.dna, 2), "");
}

TEST(FeatureLines, EndWithAShortProtein) {
  AnnotatedRecord record(60);
  record.add_sequence("lcl|protein", 4, false);
  record.coding(on_dna(0, 59), "lcl|protein");
  record.index();
  std::vector<ParaG> paragraphs = ZENTIK_CreateParaGList(20, {0, 59}, 1);
  ZENTIK_PopParaGFeaturesEx(record.dna, {0, 59}, {}, &paragraphs);
  // The region has 20 codons but the protein only four residues, so dots fill the rest of this
  // paragraph and the whole next one.
  EXPECT_EQ(OVR_DispFeaturesForPGP(paragraphs[0], record.dna, 0), "\n.A..A..A...A..........");
  EXPECT_EQ(OVR_DispFeaturesForPGP(paragraphs[1], record.dna, 0), "\n......................");
}

}  // namespace
}  // namespace quorl
