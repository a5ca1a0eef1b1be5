/*
 * Compares the text of displayed alignments with what a reader should see, for pairs, anchored
 * views, translated searches and shifted frames. Builders turn small tables of runs into
 * alignments whose rows name their sequences by id, so the entries made at the top of a test must
 * live until the text is made. The show helper links the alignments, wraps them in an annotation
 * that names the search and prints them into a string. Later tests call the display directly where
 * they need a range, a profile or several annotations.
 */
#include "search_api/report/display/alignment_text.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <string>
#include <vector>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "runtime/files/printed.h"
#include "runtime/lists/value_node.h"
#include "search_api/hit_alignments.h"
#include "search_api/mask_locations.h"
#include "search_api/report/display/annotation_marks.h"
#include "search_api/report/display/frameshift_trace.h"
#include "search_api/report/report_options.h"
#include "search_api/report/report_view.h"
#include "search_core/engine/residue_codes.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Pairs of rows with a line of matches between them, which is also the first entry of the table
// below.
constexpr uint32_t kPairwise = kCompress | kEndNumbers | kShowMatches | kQuerySubjectLabels;
// The index is the number of the view. Views 1 and 3 put dots for identical letters, 3, 4 and 6
// give insertions columns of their own, and 5 and 6 fill the ends of short rows with dashes.
constexpr uint32_t kView[] = {
    kPairwise,
    kCompress | kEndNumbers | kAnchored | kShowIdentities,
    kCompress | kEndNumbers | kAnchored,
    kCompress | kEndNumbers | kAnchored | kShowIdentities | kFlatInsertions,
    kCompress | kEndNumbers | kAnchored | kFlatInsertions,
    kCompress | kEndNumbers | kAnchored | kBluntEnds,
    kCompress | kEndNumbers | kAnchored | kFlatInsertions | kBluntEnds};

// A stretch of an alignment; -1 starts a gap. Translated sequences have a length of their own.
struct Run {
  // Starts count from 0. In translated_to each length is in the letters of its own row, so {1, 6,
  // 6, 2} pairs six bases with two amino acids; the other builders use the one length for both
  // rows and don't read subject_length.
  int32_t query, subject, length, subject_length = 0;
};

// Takes over segs, whose real type must fit segtype. All alignments get the same scores, which is
// why each header in the expected texts has 20.5 bits (50) and 0.001.
SeqAlign* new_alignment(uint8_t segtype, void* segs) {
  SeqAlign* align = SeqAlignNew();
  align->type = ALIGN_PARTIAL;
  align->dim = 2;
  align->segtype = segtype;
  align->segs = segs;
  MakeQuorlScore(&align->score, "score", 0, 50);
  MakeQuorlScore(&align->score, "bit_score", 20.5, 0);
  MakeQuorlScore(&align->score, "e_value", 0.001, 0);
  return align;
}

// One dense segment list with a column for each run. For a row on its minus strand, start is still
// the lowest position of the run, so the runs of that row are listed from high positions to low
// ones.
SeqAlign* align_to(const char* subject, const std::vector<Run>& runs,
                   uint8_t query_strand = STRAND_UNKNOWN, uint8_t subject_strand = STRAND_UNKNOWN) {
  DenseSeg* segments = DenseSegNew();
  segments->dim = 2;
  segments->numseg = int32_t(runs.size());
  segments->ids = SeqIdParse("lcl|query");
  segments->ids->next = SeqIdParse(subject);
  segments->starts = new_array<int32_t>(2 * runs.size());
  segments->lens = new_array<int32_t>(runs.size());
  segments->strands = new_array<uint8_t>(2 * runs.size());
  for (size_t i = 0; i < runs.size(); ++i) {
    // Starts and strands are stored run by run, query before subject, so run i has its two values
    // at 2i and 2i + 1.
    segments->starts[2 * i] = runs[i].query;
    segments->starts[2 * i + 1] = runs[i].subject;
    segments->lens[i] = runs[i].length;
    segments->strands[2 * i] = query_strand;
    segments->strands[2 * i + 1] = subject_strand;
  }
  return new_alignment(SEGS_DENSEG, segments);
}

// Makes a single alignment with one diagonal for each run. Runs can't have gaps here, since a
// diagonal has no way to store a start of -1 as missing.
SeqAlign* ungapped_to(const char* subject, const std::vector<Run>& runs) {
  DenseDiag* first = nullptr;
  // Always points at the link to fill next, so the first diagonal needs no case of its own and the
  // order of the runs is kept.
  DenseDiag** next = &first;
  for (const Run& run : runs) {
    DenseDiag* diagonal = *next = DenseDiagNew();
    next = &diagonal->next;
    diagonal->dim = 2;
    diagonal->id = SeqIdParse("lcl|query");
    diagonal->id->next = SeqIdParse(subject);
    diagonal->starts = new_array<int32_t>(2);
    diagonal->starts[0] = run.query;
    diagonal->starts[1] = run.subject;
    diagonal->len = run.length;
  }
  return new_alignment(SEGS_DENDIAG, first);
}

// A gap becomes an empty location that still carries the id, so that the row it belongs to remains
// known; length is then ignored.
SeqLoc* stretch(const char* id, int32_t start, int32_t length, uint8_t strand) {
  if (start >= 0) return interval(id, start, start + length - 1, strand);
  return ValNodeAddPointer(nullptr, SEQLOC_EMPTY, SeqIdParse(id));
}

// One standard segment for each run, with a location for either row. This form is needed when the
// rows differ in length, as three bases against one amino acid do.
SeqAlign* translated_to(const char* subject, const std::vector<Run>& runs, uint8_t query_strand,
                        uint8_t subject_strand) {
  StdSeg* first = nullptr;
  StdSeg** next = &first;
  for (const Run& run : runs) {
    StdSeg* segment = StdSegNew();
    segment->dim = 2;
    segment->loc = stretch("lcl|query", run.query, run.length, query_strand);
    // The order of the two locations tells the rows apart: query first, subject behind it.
    segment->loc->next = stretch(subject, run.subject, run.subject_length, subject_strand);
    *next = segment;
    next = &segment->next;
  }
  return new_alignment(SEGS_STD, first);
}

// Blanks at the end of a line as "_".
std::string visible(std::string text) {
  // Stepping past the newline just found keeps the search from finding it again. Text behind the
  // last newline is left as it is.
  for (size_t end = 0; (end = text.find('\n', end)) != text.npos; ++end) {
    // Goes backwards from the newline and stops at the first character that isn't a blank, so
    // blanks inside a line stay.
    for (size_t i = end; i > 0 && text[i - 1] == ' '; --i) text[i - 1] = '_';
  }
  return text;
}

// The masks are borrowed: the caller keeps them alive during the call and frees them afterwards.
struct Settings {
  int16_t line_len = 20;
  const ValNode* masks = nullptr;
  bool score_lines = false;
};

// Takes the chain.
std::string show(uint8_t search, std::vector<SeqAlign*> aligns, uint32_t options,
                 const Settings& settings = {}) {
  // There must be at least one alignment, because the first is used as the head of the chain.
  for (size_t i = 1; i < aligns.size(); ++i) aligns[i - 1]->next = aligns[i];
  const Owned<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotNew());
  annotation->type = ANNOT_ALIGN;
  // From here the annotation owns the chain and frees it at the end. Tests that show the same
  // alignments repeatedly therefore build them anew through a lambda.
  annotation->data = aligns[0];
  // The kind of search isn't among the options of the display; it travels with the annotation, so
  // this has to come before the display.
  AddAlignInfoToSeqAnnot(annotation.get(), search);
  // Nucleotide searches are the one kind shown without a matrix; translated ones compare amino
  // acids and need it.
  const bool is_protein = search != kSearchQuorln;
  return visible(printed([&](std::FILE* stream) {
    ShowTextAlignFromAnnot(annotation.get(), stream,
                           {.line_len = settings.line_len,
                            .options = options,
                            .matrix = is_protein ? &load_default_matrix() : nullptr,
                            .masks = settings.masks,
                            .score_lines = settings.score_lines});
  }));
}

struct Case {
  const char* what;
  std::string text, expected;
};

// The newline in front matches the one that follows the opening of each raw string, which lets the
// expected text start on a line of its own.
void expect_texts(const std::vector<Case>& cases) {
  for (const Case& one : cases) EXPECT_EQ("\n" + one.text, one.expected) << one.what;
}

// Makes one node of a mask list, owned by the caller. The positions count from 0 and both ends
// belong to the mask: 2 to 4 hides the third to the fifth letter. For a translated query the frame
// limits which hits it applies to.
ValNode* mask(uint8_t frame, int32_t from, int32_t to) {
  auto* node = new_record<ValNode>();
  node->choice = frame;
  node->data.pointer_value = several(SEQLOC_PACKED_INT, interval("lcl|query", from, to)).release();
  return node;
}

TEST(AlignmentText, PairsOfProteins) {
  const OwnedEntry query = make_sequence("lcl|query", "MKWVTFISLLFLFSSAYSRGVFRRDBDXAYDTHK", false);
  const OwnedEntry subject = make_sequence("lcl|s", "AAMKWITFISLLFLFSRDDDXA", false);
  const auto aligns = [] {
    // The runs fill 14 + 10 + 4 + 1 + 1 = 30 columns: a gap in the subject at columns 15 to 24 and
    // one in the query at column 29. Lines of 20 cut the first gap in two; lines of 6 give a
    // fourth block that lies wholly inside it, where the subject repeats its last number, 16, at
    // both ends.
    return std::vector{
        align_to("lcl|s", {{0, 2, 14}, {14, -1, 10}, {24, 16, 4}, {-1, 20, 1}, {28, 21, 1}})};
  };
  // Hides W, V and T, which are shown as X and no longer count as matches.
  const Owned<ValNode, Quorl_ValNodeMaskListFree> masks(mask(0, 2, 4));
  expect_texts({
      {"a row of gaps and the next block", show(kSearchQuorlp, aligns(), kPairwise), R"(
Query: 1  MKWVTFISLLFLFSSAYSRG 20
          MKW+TFISLLFLFS______
Sbjct: 3  MKWITFISLLFLFS------ 16

Query: 21 VFRRDBDX-A 29
               +D  A
Sbjct: 17 ----RDDDXA 22


)"},
      {"gaps only", show(kSearchQuorlp, aligns(), kPairwise, {.line_len = 6}), R"(
Query: 1  MKWVTF 6
          MKW+TF
Sbjct: 3  MKWITF 8

Query: 7  ISLLFL 12
          ISLLFL
Sbjct: 9  ISLLFL 14

Query: 13 FSSAYS 18
          FS____
Sbjct: 15 FS---- 16

Query: 19 RGVFRR 24
________________
Sbjct: 16 ------ 16

Query: 25 DBDX-A 29
           +D  A
Sbjct: 17 RDDDXA 22


)"},
      {"masked, wide columns and a ruler",
       show(kSearchQuorlp, {align_to("lcl|s", {{0, 2, 12}})}, kShowMatches | kRuler,
            {.masks = masks.get()}),
       R"(
                                 10__
                             |    |__
query         1          MKXXXFISLLFL
                         MK   FISLLFL
s             3          MKWITFISLLFL


)"},
  });
}

TEST(AlignmentText, PairsOfNucleotides) {
  const OwnedEntry query = make_sequence("lcl|query", "CCAACCGTTTAGNAC");
  // Turning the pair round reverses the subject: its bases 5 to 13 come first as their complement,
  // ccaaccttt, followed by the two gaps and then by agac, numbered from 4 down to 1.
  const OwnedEntry subject = make_sequence("lcl|s", "GTCTAAAGGTTGG");
  // The query is stored on its minus strand and shown on its plus strand.
  EXPECT_EQ("\n" + show(kSearchQuorln,
                        {align_to("lcl|s", {{11, 0, 4}, {9, -1, 2}, {0, 4, 9}}, STRAND_MINUS,
                                  STRAND_PLUS)},
                        kPairwise, {.line_len = 10}),
            R"(
____________________
Query: 1  ccaaccgttt 10
          |||||| ||_
Sbjct: 13 ccaaccttt- 5

_______________
Query: 11 agnac 15
             ||
Sbjct: 4  -agac 1


)");
}

// Each amino acid stands below the middle of its codon.
TEST(AlignmentText, ProteinsUnderTheFramesOfTheQuery) {
  const OwnedEntry query = make_sequence("lcl|query", "CATGAAATGGGTTRATTTTATTC");
  const OwnedEntry protein = make_sequence("lcl|p", "GGDDKBMKWIDFDD", false);
  const OwnedEntry other = make_sequence("lcl|q", "AANKIHFMAA", false);
  // The first hit starts at base 2, hence frame +2. It pairs ATGAAA with MK, hangs W below as an
  // insertion without bases, pairs TGG with I, skips GTT and pairs RATTTT with DF. The second lies
  // on the minus strand, so its letters 3 to 8 appear backwards, from 8 down to 3. Letters that
  // score no better than a mismatch are in lower case.
  const auto aligns = [] {
    return std::vector{
        translated_to("lcl|p",
                      {{1, 6, 6, 2}, {-1, 8, 0, 1}, {7, 9, 3, 1}, {10, -1, 3, 0}, {13, 10, 6, 2}},
                      STRAND_PLUS, STRAND_UNKNOWN),
        translated_to("lcl|q", {{2, 2, 18, 6}}, STRAND_MINUS, STRAND_UNKNOWN)};
  };
  EXPECT_EQ("\n" + show(kSearchQuorlx, aligns(), kView[2], {.line_len = 12}), R"(
query    2  atgaaatgggtt 13
---QUORLX: frame = 2----
frame=+2     M  K  W  V_
p        7   M  K  i --- 10
                  \_____
                  |_____
                  W_____
---QUORLX: frame = 4----
frame=-1      S  I  P  X
q        8    m  F  h  i 5

query    14 ratttta 20
---QUORLX: frame = 2----
frame=+2     B  F__
p        11  D  F   12
---QUORLX: frame = 4----
frame=-1      N  *_
q        4    K  n  3
)");
}

TEST(AlignmentText, PairsOfTranslations) {
  const OwnedEntry query = make_sequence("lcl|query", "CATGAAATGGGTTRATTTTATTC");
  // The reverse complement of the query, so its minus strand spells the same protein: bases 5 to
  // 22 are read from 22 down to 5.
  const OwnedEntry minus = make_sequence("lcl|minus", "GAATAAAATYAACCCATTTCATG");
  const OwnedEntry protein = make_sequence("lcl|p", "GGDDKBMKWIDFDD", false);
  // The hit is in frame 2, where bases 5 to 7, counted from 1, are the codon of K; the text shows
  // X there. The second mask covers nearly the whole query but is for frame 1, so it hides
  // nothing.
  const Owned<ValNode, Quorl_ValNodeMaskListFree> masks(mask(2, 4, 6));
  masks->next = mask(1, 0, 20);
  const auto to_protein = [] {
    return std::vector{translated_to("lcl|p", {{1, 6, 18, 6}}, STRAND_PLUS, STRAND_UNKNOWN)};
  };
  expect_texts({
      {"the query's letters decide which match", show(kSearchQuorlx, to_protein(), kPairwise), R"(
Query: 2  MKWVBF 19
          MKW+BF
Sbjct: 7  MKWIDF 12


)"},
      {"masks of its frame", show(kSearchQuorlx, to_protein(), kPairwise, {.masks = masks.get()}),
       R"(
Query: 2  MXWVBF 19
          M W+BF
Sbjct: 7  MKWIDF 12


)"},
      {"anchored queries stay pairs",
       show(kSearchQuorlx, to_protein(), kView[1] | kTranslatedPairs), R"(
query 2  ...VB. 19
p     7  MKWIDF 12


)"},
      {"both translated",
       show(kSearchTquorlx,
            {translated_to("lcl|minus", {{1, 4, 18, 18}}, STRAND_PLUS, STRAND_MINUS)}, kPairwise),
       R"(
________________
Query: 2  MKWVBF 19
          MKWVBF
Sbjct: 22 MKWVBF 5


)"},
  });
}

// Of two insertions that are close together the second hangs lower.
TEST(AlignmentText, SubjectsUnderTheirQuery) {
  const OwnedEntry query = make_sequence("lcl|query", "MKWVTFISLLFLFSSAYSRGVFRRDCHK", false);
  const OwnedEntry a = make_sequence("lcl|a", "MKWVTGGFICSLLFLFSSAYSRGIFRRDCHK", false);
  const OwnedEntry b = make_sequence("lcl|b", "WVTGGGFISLLFLF", false);
  const OwnedEntry c = make_sequence("lcl|c", "WITFISLLFLFWWWWWWWWWWYYYYYYYYYYYYSSA", false);
  const OwnedEntry d = make_sequence("lcl|d", "HHSRGVFRRDCHK", false);
  // The chain is given as d, c, b, a, but the rows are ordered by where they begin on the query: a
  // at 1, c and b at 3, d at 18. With insertions in columns the width is 28 + 3 + 1 + 22 = 54, so
  // the blocks have 20, 20 and 14 columns. GG and GGG share three columns, the shorter one filled
  // up with a dash.
  const auto all = [](int view) {
    return show(kSearchQuorlp,
                {align_to("lcl|d", {{17, 2, 11}}),
                 align_to("lcl|c", {{2, 0, 11}, {-1, 11, 22}, {13, 33, 3}}),
                 align_to("lcl|b", {{2, 0, 3}, {-1, 3, 3}, {5, 6, 8}}),
                 align_to("lcl|a", {{0, 0, 5}, {-1, 5, 2}, {5, 7, 2}, {-1, 9, 1}, {7, 10, 21}})},
                kView[view]);
  };
  expect_texts({{"view 1", all(1), R"(
query 1  MKWVTFISLLFLFSSAYSRG 20
a     1  .................... 23
              \ \____________
              | |____________
             GG |____________
                |____________
                C____________
c     1    .I............     36
                      \______
                      |______
         WWWWW...YYYYY(length=22)
b     1    ...........        14
              \______________
              |______________
            GGG______________
d     3                   ... 5

query 21 VFRRDCHK 28
a     24 I....... 31
d     6  ........ 13
)"},
                {"view 2", all(2), R"(
query 1  MKWVTFISLLFLFSSAYSRG 20
a     1  MKWVTFISLLFLFSSAYSRG 23
              \ \____________
              | |____________
             GG |____________
                |____________
                C____________
c     1    WITFISLLFLFSSA     36
                      \______
                      |______
         WWWWW...YYYYY(length=22)
b     1    WVTFISLLFLF        14
              \______________
              |______________
            GGG______________
d     3                   SRG 5

query 21 VFRRDCHK 28
a     24 IFRRDCHK 31
d     6  VFRRDCHK 13
)"},
                {"view 3", all(3), R"(
query 1  MKWVT---FI-SLLFLF--- 13
a     1  .....gg-..c......--- 16
c     1    .I.---..-......www 14
b     1    ...ggg..-......    14

query 14 -------------------S 14
a     17 -------------------. 17
c     15 wwwwwwwyyyyyyyyyyyy. 34

query 15 SAYSRGVFRRDCHK 28
a     18 ......I....... 31
c     35 ..             36
d     3     ........... 13
)"},
                {"view 4", all(4), R"(
query 1  MKWVT---FI-SLLFLF--- 13
a     1  MKWVTgg-FIcSLLFLF--- 16
c     1    WIT---FI-SLLFLFwww 14
b     1    WVTgggFI-SLLFLF    14

query 14 -------------------S 14
a     17 -------------------S 17
c     15 wwwwwwwyyyyyyyyyyyyS 34

query 15 SAYSRGVFRRDCHK 28
a     18 SAYSRGIFRRDCHK 31
c     35 SA             36
d     3     SRGVFRRDCHK 13
)"},
                {"view 5", all(5), R"(
query 1  MKWVTFISLLFLFSSAYSRG 20
a     1  MKWVTFISLLFLFSSAYSRG 23
              \ \____________
              | |____________
             GG |____________
                |____________
                C____________
c     1  --WITFISLLFLFSSA---- 36
                      \______
                      |______
         WWWWW...YYYYY(length=22)
b     1  --WVTFISLLFLF------- 14
              \______________
              |______________
            GGG______________
d     3  -----------------SRG 5

query 21 VFRRDCHK 28
a     24 IFRRDCHK 31
c     36 -------- 36
b     14 -------- 14
d     6  VFRRDCHK 13
)"},
                {"view 6", all(6), R"(
query 1  MKWVT---FI-SLLFLF--- 13
a     1  MKWVTgg-FIcSLLFLF--- 16
c     1  --WIT---FI-SLLFLFwww 14
b     1  --WVTgggFI-SLLFLF--- 14
d        --------------------

query 14 -------------------S 14
a     17 -------------------S 17
c     15 wwwwwwwyyyyyyyyyyyyS 34
b     14 -------------------- 14
d        --------------------

query 15 SAYSRGVFRRDCHK 28
a     18 SAYSRGIFRRDCHK 31
c     35 SA------------ 36
b     14 -------------- 14
d     3  ---SRGVFRRDCHK 13
)"}});
}

// Texts that the last block has no room for.
TEST(AlignmentText, InsertionsInANarrowBlock) {
  // The last block has three columns, and both insertions hang behind its first. Four letters are
  // written out in full; eleven are shortened to the first five, the last five and the length, and
  // reach far beyond the block.
  const OwnedEntry query = make_sequence("lcl|query", "MKWVTFISLLFLF", false);
  const OwnedEntry a = make_sequence("lcl|a", "MKWVTFISLLFGAPELF", false);
  const OwnedEntry b = make_sequence("lcl|b", "MKWVTFISLLFGGGGGCCCCCDLF", false);
  EXPECT_EQ("\n" + show(kSearchQuorlp,
                        {align_to("lcl|a", {{0, 0, 11}, {-1, 11, 4}, {11, 15, 2}}),
                         align_to("lcl|b", {{0, 0, 11}, {-1, 11, 11}, {11, 22, 2}})},
                        kView[1], {.line_len = 10}),
            R"(
query 1  MKWVTFISLL 10
b     1  .......... 10
a     1  .......... 10

query 11 FLF 13
b     11 ... 24
          \_
          |_
         GGGGG...CCCCD(length=11)
a     11 ... 17
          \_
          |_
         GAPE
)");
}

TEST(AlignmentText, NucleotidesUnderTheirQuery) {
  const OwnedEntry query = make_sequence("lcl|query", "CCAACCGTTTAGNAC");
  const OwnedEntry subject = make_sequence("lcl|s", "GTCTAAAGGTTGG");
  // Masked bases are shown as n. The subject's letters under them no longer equal the query's, so
  // a, a and c are spelled out where dots would stand otherwise.
  const Owned<ValNode, Quorl_ValNodeMaskListFree> masks(mask(0, 2, 4));
  EXPECT_EQ(
      "\n" + show(kSearchQuorln,
                  {align_to("lcl|s", {{7, 4, 1}, {-1, 5, 1}, {0, 6, 7}}, STRAND_MINUS, STRAND_PLUS),
                   align_to("lcl|s", {{10, 3, 3}}, STRAND_PLUS, STRAND_PLUS)},
                  kView[1], {.masks = masks.get()}),
      R"(
query 1  ccnnncgtttagn 13
s     13 ..aac.t.      5
                \_____
                |_____
                t_____
s     4            taa 6
)");
}

// The positions of a translated subject are those of its bases.
TEST(AlignmentText, TranslatedSubjectsUnderTheirQuery) {
  const OwnedEntry query = make_sequence("lcl|query", "MKVTF", false);
  const OwnedEntry subject = make_sequence("lcl|s", "GAATAAAAGTAACCCATTTCATG");
  // On the minus strand the subject runs from base 22 down to 5. The middle run has no query
  // letters and three bases, which read as W. This view asks for insertions in columns, yet that
  // of a translated subject still hangs below the row.
  EXPECT_EQ("\n" + show(kSearchTquorln,
                        {translated_to("lcl|s", {{0, 16, 2, 6}, {-1, 13, 0, 3}, {2, 4, 3, 9}},
                                       STRAND_UNKNOWN, STRAND_MINUS)},
                        kView[3]),
            R"(
query 1  MKVTF 5
s     22 ..... 5
           \__
           |__
           W__
)");
}

TEST(AlignmentText, ShiftedFrames) {
  // MKWVTF with a base too many behind W and one too few behind T.
  const OwnedEntry query = make_sequence("lcl|query", "CATGAAATGGCGTTACTTTG");
  const OwnedEntry protein = make_sequence("lcl|p", "AMKWVTFX", false);
  // The first run has ten bases for the three letters MKW, one more than their codons need, and
  // the second has five for VT, one fewer. The slash stands for the extra base and the backslash
  // for the missing one; neither counts among the six identities.
  const Owned<SeqAlign, SeqAlignSetFree> align(translated_to(
      "lcl|p", {{1, 1, 10, 3}, {11, 4, 5, 2}, {16, 6, 3, 1}}, STRAND_PLUS, STRAND_UNKNOWN));
  EXPECT_EQ("\n" + visible(printed([&](std::FILE* stream) {
              EXPECT_TRUE(OOFShowQuorlAlignment(align.get(), stream, 0, nullptr));
            })),
            R"(
>p_
          Length = 8
 Score = 20.5 bits (50), Expect = 0.001
 Identities = 6/6 (100%), Positives = 6/6 (100%)
 Frame = +2

Query: 2  MKW/VT\F 19
          MKW VT F
Sbjct: 2  MKW VT F 7


)");
}

TEST(AlignmentText, ASubjectNamesTheOthersOfItsCluster) {
  const OwnedEntry query = make_sequence("lcl|query", "MKWVTF", false);
  const OwnedEntry subject = make_sequence("vq|X1.1|", "MKWVTF", false);
  const OwnedEntry other = make_sequence("kx|7|vq|X2.1|", "MKWVTF", false);
  SeqDescrAddPointer(&sequence_of(other)->descr, DESCR_TITLE,
                     Qel_StringSave("a <relative> whose title is too long for the line"));
  const auto aligns = [] {
    std::vector<SeqAlign*> aligns = {align_to("vq|X1.1|", {{0, 0, 4}}),
                                     align_to("vq|X1.1|", {{4, 4, 2}})};
    // Ids behind the subject's own in the first alignment name the other members of its cluster.
    // They are added to that alignment and not to the second.
    SeqId* ids = static_cast<DenseSeg*>(aligns[0]->segs)->ids->next;
    ids->next = SeqIdParse("kx|7");
    ids->next->next = SeqIdParse("lcl|gone");
    return aligns;
  };
  // The cluster is part of the header, so score_lines must be on. The short line makes the title
  // break off at a word.
  const Settings with_headers = {.line_len = 20, .score_lines = true};
  const std::string text = show(kSearchQuorlp, aligns(), kPairwise, with_headers);
  // The id without an entry is still counted and listed, with nothing behind its name.
  const std::string cluster =
      "\n Other sequences in the cluster (2 total)\n"
      "    + kx|7 a <relative> whose title\n"
      "    + lcl|gone_\n\n\nQuery: 1 MKWV 4\n";
  EXPECT_NE(text.find(cluster), text.npos) << text;
  // From the first pair of rows on the cluster must not come up again, though a second alignment
  // with the same subject follows.
  EXPECT_EQ(text.find("cluster", text.find("Query:")), text.npos);
  // The title breaks at the same word as in plain text, so the longer spelling of the angle
  // brackets doesn't use up room in the line.
  const std::string html = show(kSearchQuorlp, aligns(), kPairwise | kHtml, with_headers);
  EXPECT_NE(html.find(" a &lt;relative&gt; whose title\n"), html.npos) << html;
}

TEST(AlignmentText, SubjectsAreDescribedAndAnchoredOnce) {
  const OwnedEntry query = make_sequence("lcl|query", "MKWVTF", false);
  const OwnedEntry subject = make_sequence("kx|7|vq|X1.1|", "MKWVTF", false);
  // The subject is named by its number here, while the header shows the other id of the same
  // entry.
  const auto two_alignments = [] {
    return std::vector{align_to("kx|7", {{0, 0, 4}}), align_to("kx|7", {{4, 4, 2}})};
  };
  const Settings with_headers = {.line_len = 60, .score_lines = true};
  // The second alignment has score lines of its own but no second name and length, as its subject
  // is that of the first.
  const std::string pairs = R"(
>vq|X1.1|_
          Length = 6
 Score = 20.5 bits (50), Expect = 0.001
 Identities = 4/4 (100%), Positives = 4/4 (100%)

Query: 1 MKWV 4
         MKWV
Sbjct: 1 MKWV 4


 Score = 20.5 bits (50), Expect = 0.001
 Identities = 2/2 (100%), Positives = 2/2 (100%)

Query: 5 TF 6
         TF
Sbjct: 5 TF 6


)";
  expect_texts({
      {"two alignments", show(kSearchQuorlp, two_alignments(), kPairwise, with_headers), pairs},
      {"two hits of one alignment",
       show(kSearchQuorlp, {ungapped_to("kx|7", {{0, 0, 4}, {4, 4, 2}})}, kPairwise, with_headers),
       pairs},
      {"anchors", show(kSearchQuorlp, two_alignments(), kView[2] | kHtml | kShowKx), R"(
<PRE>
query 1 MKWVTF 6
<a name = 7></a>7     1 MKWV   4
7     5     TF 6
</PRE>
)"},
  });
  // Boxes select the subjects that have a number, and the query.
  const std::string boxes =
      show(kSearchQuorlp, two_alignments(), kView[2] | kHtml | kSequenceCheckBoxes);
  // The text name=" has six characters, so the first named box in the output has to be the one of
  // the query.
  EXPECT_EQ(boxes.find("getSeqMaster"), boxes.find("name=") + 6);
  EXPECT_NE(boxes.find("name=\"getSeqKx\" value=\"7\""), boxes.npos);
}

TEST(AlignmentText, LeavesOutWhatIsNoPair) {
  const OwnedEntry query = make_sequence("lcl|query", "MKWVTF", false);
  const OwnedEntry subject = make_sequence("lcl|s", "MKWVTF", false);
  // A packed alignment that has the query's id alone, and a kind of segment that none of the views
  // show.
  const auto packed = [] {
    PackSeg* segments = PackSegNew();
    segments->ids = SeqIdParse("lcl|query");
    return new_alignment(SEGS_PACKED, segments);
  };
  const auto one_row = [] {
    SeqAlign* align = align_to("lcl|s", {{0, 0, 6}});
    auto* dense = static_cast<DenseSeg*>(align->segs);
    // Both the number of rows and the list of ids are cut down, so that they agree. The second id
    // is freed at once, since nothing would lead to it any more.
    dense->dim = 1;
    dense->ids->next = SeqIdSetFree(dense->ids->next);
    return align;
  };
  // The comparison with the good alignment by itself shows that the other two leave no trace, not
  // even an empty row or block.
  for (const uint32_t view : {kView[2], kPairwise}) {
    const std::string alone = show(kSearchQuorlp, {align_to("lcl|s", {{0, 0, 6}})}, view);
    EXPECT_EQ(show(kSearchQuorlp, {packed(), one_row(), align_to("lcl|s", {{0, 0, 6}})}, view),
              alone);
  }
}

// Counts and scores are those of the whole alignment.
TEST(AlignmentText, PartOfTheQuery) {
  const OwnedEntry query = make_sequence("lcl|query", "MKWVTFISLLFLFSSAYSRG", false);
  const OwnedEntry subject = make_sequence("lcl|s", "AAMKWTFISLLFLF", false);
  const Owned<SeqAnnot, SeqAnnotFree> first(SeqAnnotNew()), second(SeqAnnotNew());
  // The subject lacks the query's V at 4, so the cut at either end has to keep the numbers right
  // across a gap.
  first->data = align_to("lcl|s", {{0, 2, 3}, {3, -1, 1}, {4, 5, 9}});
  second->data = align_to("lcl|s", {{15, 0, 3}});
  // The display gets the first annotation and reaches the second through this link.
  first->next = second.get();
  for (SeqAnnot* annotation : {first.get(), second.get()}) {
    annotation->type = ANNOT_ALIGN;
    AddAlignInfoToSeqAnnot(annotation, kSearchQuorlp);
  }
  const auto shown = [&](uint32_t options, int32_t left, int32_t right) {
    return "\n" + visible(printed([&](std::FILE* file) {
             ShowTextAlignFromAnnot(first.get(), file,
                                    {.options = options, .left = left, .right = right});
           }));
  };
  // The bounds count from 0 and include both ends: 2 to 16 are the letters 3 to 17. The second
  // alignment covers 16 to 18 and so loses its last letter, leaving AA.
  EXPECT_EQ(shown(kView[2], 2, 16), R"(
query 3  WVTFISLLFLFSSAY 17
s     5  W-TFISLLFLF     14
s     1               AA 2
)");
  // The range starts on the gap, so the subject's row begins with a dash and its number is that of
  // the first letter behind it, 6. The second alignment lies outside the range and gives no pair.
  EXPECT_EQ(shown(kPairwise, 3, 6), R"(
Query: 4 VTFI 7
          TFI
Sbjct: 6 -TFI 8


)");
}

// Also when it is the first of several.
TEST(AlignmentText, OneAlignmentByItself) {
  const OwnedEntry query = make_sequence("lcl|query", "MKWVTFISLLFLFSSAYSRG", false);
  const OwnedEntry subject = make_sequence("lcl|s", "AAMKWITFISLLFLF", false);
  const Owned<SeqAlign, SeqAlignSetFree> aligns(align_to("lcl|s", {{0, 2, 13}}));
  // This one is linked behind the first and must not appear. No annotation is made here, so the
  // function works from the alignment alone.
  aligns->next = align_to("lcl|s", {{5, 5, 3}});
  const std::string text = printed([&](std::FILE* file) { SeqAlignPrint(aligns.get(), file); });
  EXPECT_EQ("\n" + visible(text), R"(
>s_
          Length = 15
 Score = 20.5 bits (50), Expect = 0.001
 Identities = 12/13 (92%), Positives = 13/13 (100%)

query 1  MKWVTFISLLFLF 13
s     3  ...I......... 15
)");
}

// At its second position this profile likes R and at its third it doesn't like F.
TEST(AlignmentText, AProfileTellsWhichLettersMatch) {
  const OwnedEntry query = make_sequence("lcl|query", "MKWV", false);
  const OwnedEntry subject = make_sequence("lcl|s", "MRFV", false);
  // One row for each query position, one column for each residue code. Letters are worth -1 unless
  // set below.
  std::vector<std::array<int32_t, 28>> scores(4);
  for (auto& row : scores) row.fill(-1);
  // The query's own letter gets 5 at its position; the columns go by the residue code, not by the
  // character.
  for (size_t i = 0; i < 4; ++i) scores[i][AMINOACID_TO_ZORVSTDAA[uint8_t("MKWV"[i])]] = 5;
  scores[1][AMINOACID_TO_ZORVSTDAA['R']] = 3;
  // These pointers reach into the rows of scores, so that vector must neither change its size nor
  // go away while the profile is in use.
  const int32_t* const rows[] = {scores[0].data(), scores[1].data(), scores[2].data(),
                                 scores[3].data()};
  const PositionScores profile(rows);
  const Owned<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotNew());
  annotation->type = ANNOT_ALIGN;
  annotation->data = align_to("lcl|s", {{0, 0, 4}});
  AddAlignInfoToSeqAnnot(annotation.get(), kSearchQuorlp);
  // Both calls use the same annotation: the display leaves it with its owner.
  const auto shown = [&](uint32_t options, bool score_lines) {
    return printed([&](std::FILE* file) {
      ShowTextAlignFromAnnot(annotation.get(), file,
                             {.options = options, .profile = &profile, .score_lines = score_lines});
    });
  };
  const std::string pair = shown(kPairwise, true);
  // M, R and V score above zero in their rows and F gets -1, which makes three of four. For the
  // same reason R has a plus in the pair and stays upper case in the anchored view, while f
  // doesn't.
  EXPECT_NE(pair.find("Positives = 3/4 (75%)"), pair.npos) << pair;
  EXPECT_TRUE(pair.ends_with("\nQuery: 1 MKWV 4\n         M+ V\nSbjct: 1 MRFV 4\n\n\n")) << pair;
  EXPECT_EQ(shown(kView[2], false), "query 1 MKWV 4\ns     1 MRfV 4\n");
}

TEST(AlignmentText, OlderNumbersOfViewsHaveTheirOptions) {
  // The flags are those the call hands back through its three pointers, in the order of its
  // parameters. View 6 gives the same result as view 1.
  const struct {
    int32_t view;
    uint32_t options;
    std::array<bool, 3> flags;
  } cases[] = {{1, 0x8026, {}},
               {2, 0x8022, {}},
               {3, 0xC7, {false, false, true}},
               {4, 0xC3, {false, false, true}},
               {5, 0x18C8, {true, true, true}},
               {6, 0x8026, {}}};
  for (const auto& [view, options, flags] : cases) {
    // Fresh flags for each view, because the call also reads what is passed in, as the last check
    // shows.
    std::array<bool, 3> set = {};
    EXPECT_EQ(GetTxAlignOptionValue(view, &set[0], &set[1], &set[2]), options) << view;
    EXPECT_EQ(set, flags) << view;
  }
  // With the first flag set beforehand, view 2 has one bit more than in the table: 0x8062 instead
  // of 0x8022.
  bool compress = true, other = false;
  EXPECT_EQ(GetTxAlignOptionValue(2, &compress, &other, &other), 0x8062u);
}

TEST(FrameshiftTrace, MarksBasesThatArePassedOver) {
  const std::string frames = OOFTranslateDNAInAllFrames("ATGAAACTGGGTTGG", 1);
  EXPECT_EQ(frames.size(), 16u);
  // Each step tells how many bases it takes: 3 is a plain codon, kStepNoCodon takes none and
  // leaves C without a partner, 4 passes over a base before the codon and 2 uses one base twice.
  // Together 3 + 0 + 3 + 4 + 3 + 2 = 15, the whole sequence.
  const uint8_t steps[] = {3, kStepNoCodon, 3, 4, 3, 2};
  // The trace goes to standard output, so it is captured around each call and fetched before the
  // next capture begins.
  testing::internal::CaptureStdout();
  OOFDisplayTraceBack1(steps, frames, "MCKWVW");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), R"(dna=15 pro=6

    0    .
     M-K/WV\W
     | | || |
     MCK WV W
)");
  testing::internal::CaptureStdout();
  // This form starts with the two numbers it is given instead of the lengths, and it marks both
  // kinds of shift with the same slash.
  OOFDisplayTraceBack2(steps, frames, "MCKWVW", 12, 34);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), R"(12 34

    0    .
     M-K/WV/W
     | | || |
     MCK WV W
)");
}

}  // namespace
}  // namespace quorl
