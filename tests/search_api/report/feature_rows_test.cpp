/*
 * Checks the rows of features, such as coding regions, genes and sites, that are printed next to
 * the sequence they belong to in a text alignment. Each test builds an annotated record and a
 * plain partner, then has show() wrap a new alignment in an annotation and print it. Expected
 * marks can be derived by walking the sequence offsets of each column and asking whether the
 * feature covers that offset. Both pairwise and anchored layouts are covered, the latter with
 * inserted letters hanging below their row.
 */
#include "search_api/report/display/feature_rows.h"

#include <gtest/gtest.h>

#include <string>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/features/feature_definitions.h"
#include "runtime/files/printed.h"
#include "search_api/report/display/alignment_text.h"
#include "search_api/report/display/annotation_marks.h"
#include "search_api/report/report_options.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/submission.h"

namespace quorl {
namespace {

std::string show(SeqAlign* aligns, uint8_t search, uint32_t options,
                 const FeatureOrder* order = nullptr) {
  const Owned<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotNew());
  // The annotation takes over the alignments and frees them on return, so each call needs newly
  // made ones.
  annotation->type = ANNOT_ALIGN;
  annotation->data = aligns;
  AddAlignInfoToSeqAnnot(annotation.get(), search);
  // The leading line break lets the expected raw strings start on a line of their own.
  return "\n" + printed([&](std::FILE* file) {
           ShowTextAlignFromAnnot(annotation.get(), file,
                                  {.line_len = 20,
                                   .options = options | kCompress | kEndNumbers,
                                   .matrix = &load_default_matrix(),
                                   .feature_order = order});
         });
}

constexpr uint32_t kPairs = kQuerySubjectLabels | kStrandMarks;

// A coding region of two exons below its bases, on both strands and across a gap.
TEST(FeatureRows, FollowTheLettersOfTheirSequence) {
  AnnotatedRecord record(30);
  record.gene(on_dna(0, 25), "catA");
  // The exons cover offsets 2-7 and 12-24, with $ for coding bases and ~ for the intron between
  // them. The first line shows offsets 0-19, giving 6 $, 4 ~ and 8 $; the second shows 20-25, of
  // which 5 are coding. The number on every CDS row is the first base of the feature, 3, not that
  // of the line. The gene gets no row, since no order asks for it.
  record.coding(joined(on_dna(2, 7), on_dna(12, 24)));
  const OwnedEntry other = make_sequence("lcl|other", std::string(30, 'T'));
  const std::vector<int32_t> starts = {0, 20, 10, -1, 13, 7}, lengths = {10, 3, 13};
  const std::vector<uint8_t> strands = {1, 2, 1, 2, 1, 2};
  EXPECT_EQ(show(make_dense({"dna", "other"}, starts, lengths, strands), kSearchQuorln, kPairs), R"(
Query:  > 1  aaaaaaaaaaaaaaaaaaaa 20
CDS     > 3    $$$$$$~~~~$$$$$$$$
Sbjct:  < 30 aaaaaaaaaa---aaaaaaa 14

Query:  > 21 aaaaaa 26
CDS     > 3  $$$$$
Sbjct:  < 13 aaaaaa 8


)");
  // Here the annotated sequence is the subject and is read downwards from offset 19 to 10, so the
  // 8 coding bases come before the 2 of the intron.
  EXPECT_EQ(show(make_dense({"other", "dna"}, {0, 10}, {10}, {1, 2}), kSearchQuorln, kPairs), R"(
Query:  > 1  tttttttttt 10
Sbjct:  < 20 tttttttttt 11
CDS     > 3  $$$$$$$$~~


)");
  // Three bases that the query lacks hang below.
  const std::string anchored =
      show(make_dense({"other", "dna"}, {0, 0, -1, 5, 5, 8}, {5, 3, 10}), kSearchQuorln, kAnchored);
  EXPECT_TRUE(anchored.starts_with(R"(
other 1  ttttttttttttttt 15
dna   1  aaaaaaaaaaaaaaa 18
CDS   3    $$$~~~~$$$$$$
)")) << anchored;
}

// Bars to lower letters pass through them. Of a long text only the ends have marks.
TEST(FeatureRows, FollowInsertedLetters) {
  AnnotatedRecord record(60);
  record.coding(joined(on_dna(4, 6), on_dna(9, 40)));
  const OwnedEntry other = make_sequence("lcl|other", std::string(40, 'T'));
  // The dna has three insertions: offsets 5-7, 9 and 18-43. The main row is left with 0-4, 8,
  // 10-17 and 44, so its marks are $ for 4, ~ for 8 and $ for 10-17. Of the 26 long insertion only
  // 18-22 and 39-43 are spelled out; coding ends at 40, which leaves two marks on the right.
  const std::vector<int32_t> starts = {0, 0, -1, 5, 5, 8, -1, 9, 6, 10, -1, 18, 14, 44};
  const std::vector<int32_t> lengths = {5, 3, 1, 1, 8, 26, 1};
  EXPECT_EQ(show(make_dense({"other", "dna"}, starts, lengths), kSearchQuorln, kAnchored), R"(
other 1  ttttttttttttttt 15
dna   1  aaaaaaaaaaaaaaa 45
CDS   5      $~$$$$$$$$
              \\       \
              ||       |
            aaa|       |
CDS   5     $$~|       |
               |       |
               a       |
CDS   5        $       |
                       |
         aaaaa...aaaaa(length=26)
CDS   5  $$$$$   $$
)");
  // On the minus strand inserted letters are read downwards too: offsets 9, 8, 7, 6 give $~~$, as
  // 7 and 8 lie in the intron.
  EXPECT_EQ(show(make_dense({"other", "dna"}, {0, 10, -1, 6, 5, 5}, {5, 4, 1}, {1, 2, 1, 2, 1, 2}),
                 kSearchQuorln, kAnchored),
            R"(
other 1  tttttt 6
dna   15 tttttt 6
CDS   5  $$$$$$
              \
              |
           tttt
CDS   5    $~~$
)");
}

TEST(FeatureRows, AreFoundInLaterEntriesOfASubmission) {
  AnnotatedRecord record(12);
  record.coding(on_dna(0, 8));
  // The annotated record comes second, so a search that stopped at the first entry would find no
  // features. Both entries are released because the submission takes them over.
  const OwnedSubmission submission =
      submission_of({make_sequence("lcl|other", "AAAAAAAAAAAA").release(), record.release()});
  const std::string text = show(make_dense({"dna", "other"}, {0, 0}, {12}), kSearchQuorln, kPairs);
  EXPECT_NE(text.find("CDS"), text.npos) << text;
}

TEST(FeatureRows, AreThoseThatTheCallerOrTheQueryAsksFor) {
  AnnotatedRecord record(12);
  record.gene(on_dna(0, 9), "catA");
  record.coding(on_dna(2, 7));
  Bioseq* protein = record.add_sequence("lcl|protein", 6, false);
  AnnotatedRecord::protein_name(protein, interval("lcl|protein", 0, 5), "purr");
  SeqFeat* site =
      AnnotatedRecord::add(protein, SEQFEAT_SITE, nullptr, interval("lcl|protein", 2, 3));
  site->data.value.int_value = 1;
  const OwnedEntry other = make_sequence("lcl|other", std::string(12, 'T'));
  const OwnedEntry relative = make_sequence("lcl|relative", "AAAAAA", false);
  FeatureOrder genes;
  // Only the gene has a rank, so the coding region on the same bases gets no row. The gene row is
  // labelled with its name instead of its type.
  genes.rank[FEATDEF_GENE] = 1;
  EXPECT_EQ(show(make_dense({"dna", "other"}, {0, 0}, {12}), kSearchQuorln, kPairs, &genes), R"(
Query:    1  aaaaaaaaaaaa 12
catA    > 1  ++++++++++
Sbjct:    1  tttttttttttt 12


)");
  // Without an order the site of the query protein is shown, at letters 3 and 4, but the feature
  // that names the protein is not.
  EXPECT_EQ(show(make_dense({"protein", "relative"}, {0, 0}, {6}), kSearchQuorlp, kPairs), R"(
Query:    1 AAAAAA 6
active  > 3   **
Sbjct:    1 AAAAAA 6


)");
}

TEST(FeatureRows, ProteinsMayStandAboveTheirCodons) {
  AnnotatedRecord record(20);
  static_cast<ByteStore*>(record.dna->seq_data)->content.assign({'A', 'A', 'T', 'G', 'C', 'C', 'G',
                                                                 'T', 'T', 'T', 'A', 'A', 'A', 'G',
                                                                 'G', 'G', 'T', 'G', 'G', 'A'});
  record.add_sequence("lcl|protein", 6, false);
  // The coding region leaves out the base at offset 4. Its 18 bases form the codons ATG CGT TTA
  // AAG GGT GGA, one for each letter of the protein.
  record.coding(joined(on_dna(1, 3), on_dna(5, 19)), "lcl|protein");
  const OwnedEntry relative = make_sequence("lcl|relative", "AAAAAA", false);
  FeatureOrder codons;
  codons.rank[FEATDEF_CDS] = 1;
  // Each codon is read from top to bottom below its amino acid: ATG, CGT, TTA, then a blank column
  // for the gap, AAG and GGT. The letters of the protein record are all A, so the codons can only
  // come from the bases.
  EXPECT_EQ(show(make_dense({"relative", "protein"}, {0, 0, 3, -1, 4, 3}, {3, 1, 2}), kSearchQuorlp,
                 kQuerySubjectLabels, &codons),
            R"(
Query: 1 AAAAAA 6
Sbjct: 1 AAA-AA 5
dna    1 ACT AG
         TGT AG
         GTA GT


)");
  // So may letters that hang below their row.
  EXPECT_EQ(
      show(make_dense({"relative", "protein"}, {0, 0, -1, 2, 2, 3, -1, 4, 3, 5}, {2, 1, 1, 1, 1}),
           kSearchQuorlp, kAnchored, &codons),
      R"(
relative 1 AAAA 4
protein  1 AAAA 6
dna      1 ACAG
           TGAG
           GTGA
             \\
             ||
             A|
dna      1   T|
             T|
             A|
              |
              A
dna      1    G
              G
              T
)");
}

}  // namespace
}  // namespace quorl
