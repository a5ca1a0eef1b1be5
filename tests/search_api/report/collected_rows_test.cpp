/*
 * Checks how alignments are collected into rows under a master sequence and how those rows look as
 * text. The helpers build annotations by hand and turn rows, blocks and positions into short
 * strings or maps, which the tests compare with expected values. One group of tests passes an
 * annotation straight to CollAlignFromSeqAnnot. The other hangs annotations on a record and
 * searches it through collect_anpnode_with_option, so there everything must be attached before the
 * rows are collected. Sequences are found by id, so the entries of a test must stay alive while it
 * collects.
 */
#include "search_api/report/display/collected_rows.h"

#include <gtest/gtest.h>

#include <map>
#include <regex>
#include <set>
#include <string>

#include "align/row_letters.h"
#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/organism.h"
#include "runtime/files/printed.h"
#include "search_api/report/display/alignment_text.h"
#include "search_api/report/display/row_access.h"
#include "search_api/report/report_options.h"
#include "tests/align/random_alignments.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

using OwnedAnnotation = Owned<SeqAnnot, SeqAnnotFree>;

// Hands the list of alignments over to the annotation. The caller must own the result or link it
// into a record.
SeqAnnot* annotation_of(const std::vector<SeqAlign*>& aligns) {
  SeqAnnot* annotation = SeqAnnotNew();
  annotation->type = ANNOT_ALIGN;
  annotation->data = list_of(aligns).release();
  return annotation;
}

// A mark with a Boolean, or else a number.
void mark(SeqAnnot* annotation, const char* type, const char* label, int32_t number = -1) {
  // A negative number selects the Boolean, which is then true, so a negative number cannot itself
  // be stored in a mark.
  UserObject* object = UserObjectNew();
  object->type = new_text_id(type);
  object->data = UserFieldNew();
  object->data->label = new_text_id(label);
  object->data->choice = number < 0 ? USERFIELD_BOOL : USERFIELD_INT;
  if (number < 0) {
    object->data->data.bool_value = true;
  } else {
    object->data->data.int_value = number;
  }
  SeqDescrAddPointer(&annotation->desc, ANNOTDESC_USER, object);
}

// Rows count from 0. The names given to make_dense stand for local ids, so a row that needs an id
// of another kind gets it here afterwards.
SeqAlign* with_id(SeqAlign* align, int16_t row, const char* id) {
  return SeqAlignIdReplace(align, row, parse_id(id).get());
}

// Layout and printing must get the same options, or the columns would not fit the text. The
// leading newline lets an expected raw string start on its own line, and blanks at line ends are
// dropped so that expected text need not carry them.
std::string shown(const AlignNodes& nodes, uint32_t options = 0) {
  options |= kCompress | kEndNumbers;
  std::string text = "\n";
  add_rows({&nodes, 1}, layout_of({&nodes, 1}, options), 60, options, text);
  return std::regex_replace(text, std::regex(" +\n"), "\n");
}

// "left-right" for each, with its number before and the mark of its edge behind.
std::string blocks_of(const AlignNode& row) {
  std::string text;
  for (const RowBlock& block : row.record.blocks) {
    // The edge picks its mark by index: 0 is a blank, 1 is '>' and 2 is '<', so it must lie in 0
    // to 2. Block 2 over columns 10 to 19 with edge 1 becomes "2:10-19>".
    text += std::to_string(block.number) + ":" + std::to_string(block.left) + "-" +
            std::to_string(block.right) + " ><"[block.edge];
  }
  return text;
}

// Letters 2 to 9 of m match a apart from the CC inserted at 4 and 5 of a. Letters 10 to 19 of m
// match b read backwards, GTACGNACCC, apart from its N and its last two letters.
struct ThreeSequences {
  OwnedEntry m = make_sequence("lcl|m", "ACGTACGTACGTACGTACGT");
  OwnedEntry a = make_sequence("lcl|a", "GTACCCGTAC"), b = make_sequence("lcl|b", "GGGTNCGTAC");
};

TEST(CollectedRows, LieUnderTheirMasterOrInPairs) {
  const ThreeSequences sequences;
  // The master is the second row in two of the alignments. No sequence is made for "gone", so its
  // letters appear as question marks. The fourth alignment would need positions 5 to 13 of a,
  // which has only ten letters, and it yields no row.
  const OwnedAnnotation annotation(
      annotation_of({make_dense({"b", "m"}, {0, 10}, {10}, {STRAND_MINUS, STRAND_PLUS}),
                     make_dense({"m", "a"}, {2, 0, -1, 4, 6, 6}, {4, 2, 4}),
                     make_dense({"gone", "m"}, {0, 0}, {3}), make_dense({"m", "a"}, {0, 5}, {9})}));
  const OwnedLocation all(interval("lcl|m", 0, 19));
  const auto rows = CollAlignFromSeqAnnot(annotation.get(), all.get(), {});
  ASSERT_TRUE(rows);
  EXPECT_EQ(shown(rows->nodes), R"(
m    1  acgtacgtacgtacgtacgt 20
gone 1  ???                  3
a    1    gtacgtac           10
              \
              |
             cc
b    10           gtacgnaccc 1
)");
  // The last row is b, since rows come by their left column. Under GTACGTACGT from column 10 it
  // has GTACGNACCC: the N in column 15 is ambiguous, while the C's in 18 and 19 differ outright.
  std::string mismatches;
  for (const Mismatch& one : rows->nodes.others.back().record.mismatches) {
    mismatches += std::to_string(one.column) + (one.is_ambiguous ? "? " : " ");
  }
  EXPECT_EQ(mismatches, "15? 18 19 ");

  // Flat insertions get columns of their own. The CC of a opens two dashes in the master, and b
  // moves two columns to the right.
  const auto flat = CollAlignFromSeqAnnot(annotation.get(), all.get(), {.flat_insertions = true});
  EXPECT_EQ(shown(flat->nodes, kShowIdentities), R"(
m    1  acgtac--gtacgtacgtacgt 20
gone 1  ???                    3
a    1    ....cc....           10
b    10             .....n..cc 1
)");
  // In pairs each alignment stands alone and keeps its own order of rows. So b comes before m
  // here, still read backwards because its alignment puts it on the minus strand.
  auto pairs = CollAlignFromSeqAnnot(annotation.get(), all.get(), {.style = RowStyle::kPairs});
  const std::vector<AlignNodes> alignments = ExtractAlignNodes(*pairs);
  ASSERT_EQ(alignments.size(), 3u);
  EXPECT_EQ(shown(alignments[0]), "\nb 10 gtacgnaccc 1\nm 11 gtacgtacgt 20\n");
  EXPECT_EQ(shown(alignments[1]), "\nm 3  gtac--gtac 10\na 1  gtacccgtac 10\n");
  EXPECT_FALSE(CollAlignFromSeqAnnot(annotation.get(), all.get(), {.style = RowStyle::kHistory}));
}

TEST(CollectedRows, AreTheSameAsInReports) {
  const ThreeSequences sequences;
  const OwnedAnnotation annotation(
      annotation_of({make_dense({"m", "b"}, {10, 0}, {10}, {STRAND_PLUS, STRAND_MINUS}),
                     make_dense({"m", "a"}, {0, 0, -1, 4, 4, 6, 6, -1, 8, 8}, {4, 2, 2, 2, 2})}));
  const OwnedLocation all(interval("lcl|m", 0, 19));
  // The flag is needed twice, once in the printing options and once for the collection, and both
  // must agree. The row of a has an insertion as well as a gap, so both forms are compared in each
  // round.
  for (const uint32_t flat : {uint32_t{0}, uint32_t{kFlatInsertions}}) {
    const uint32_t options = kAnchored | kShowIdentities | kCompress | kEndNumbers | flat;
    const std::string report = printed([&](std::FILE* file) {
      ShowTextAlignFromAnnot(annotation.get(), file, {.options = options});
    });
    const auto rows =
        CollAlignFromSeqAnnot(annotation.get(), all.get(), {.flat_insertions = flat != 0});
    std::string text;
    add_rows({&rows->nodes, 1}, layout_of({&rows->nodes, 1}, options), 60, options, text);
    EXPECT_EQ(text, report);
  }
}

// The position of each column with a letter.
std::map<int32_t, int32_t> positions_of(const AlignNode& row) {
  // Only aligned segments give a letter to a column. In a reversed row the highest position stands
  // on the left: positions 4 to 8 from column 10 on put 8 in column 10 and 4 in column 14.
  std::map<int32_t, int32_t> positions;
  for (const AlignSeg& segment : segments_of(row)) {
    if (segment.kind != AlignSeg::kAligned) continue;
    for (int32_t i = 0; i <= segment.right - segment.left; ++i) {
      positions[segment.left + i] = row.sequence.reversed() ? segment.to - i : segment.from + i;
    }
  }
  return positions;
}

// Whatever is passed over, turned round or inserted.
TEST(CollectedRows, StandUnderThePositionsThatTheyAreAlignedTo) {
  // A fixed seed makes each run draw the same numbers, so a failing round can be repeated.
  std::mt19937 random(1);
  std::vector<OwnedEntry> entries;
  for (const char* id : {"lcl|row1", "lcl|row2", "lcl|row3"}) {
    std::string letters(4000, ' ');
    for (char& letter : letters) letter = "ACGT"[up_to(random, 3)];
    entries.push_back(make_sequence(id, letters));
  }
  for (int round = 0; round < 200; ++round) {
    const SegmentTable table = random_table(random, 3, 7);
    const OwnedAnnotation annotation(annotation_of({align_of(table)}));
    // Holds the pairs that the table itself aligns, worked out without the collector. Halving
    // drops the lowest bit of a column's entry and leaves the position.
    std::set<std::array<int32_t, 3>> aligned;  // positions of the first row, and of one below it
    for (const auto& column : columns_of(table)) {
      for (int32_t row : {1, 2}) {
        if (column[0] == kGap || column[row] == kGap) continue;
        aligned.insert({int32_t(column[0] / 2), row, int32_t(column[row] / 2)});
      }
    }
    const uint8_t strand = up_to(random, 1) ? STRAND_MINUS : STRAND_PLUS;
    // The stretch begins at 1950 to 2049 and is at most 101 letters long, so it stays well inside
    // the 4000 letters.
    const int32_t from = 1950 + up_to(random, 100);
    const OwnedLocation stretch(interval("lcl|row1", from, from + up_to(random, 100), strand));
    const auto rows = CollAlignFromSeqAnnot(annotation.get(), stretch.get(),
                                            {.flat_insertions = up_to(random, 1) == 1});
    const auto master = positions_of(rows->nodes.master);
    for (const AlignNode& row : rows->nodes.others) {
      // With a single alignment, the order of a row is its index in the table. It therefore finds
      // the row's sequence in entries as well as its pairs in the set.
      const int32_t number = row.record.order;
      for (const auto& [column, position] : positions_of(row)) {
        // Letters are stored from the row's first column on, so the column must be made relative
        // to it.
        const char letter = row.sequence.letters[column - row.column];
        const uint8_t own_strand = row.sequence.strand;
        EXPECT_EQ(read_letters(sequence_of(entries[number]), position, position, own_strand),
                  std::string(1, letter));
        const auto above = master.find(column);
        // Over an insertion the master has no letter. There only the letter of the row is checked,
        // not its partner.
        if (above != master.end()) {
          EXPECT_TRUE(aligned.contains({above->second, number, position})) << round;
        }
      }
    }
  }
}

// Numbers go on where the next stretch begins.
TEST(CollectedRows, LieUnderSeveralStretchesOfTheMaster) {
  const OwnedEntry master = make_sequence("lcl|m", "AAAAACCCCCGGGGGTTTTT");
  const OwnedEntry a = make_sequence("lcl|a", "TTTTTAAAAACC");
  const OwnedAnnotation annotation(
      annotation_of({make_dense({"m", "a"}, {0, 5}, {7}), make_dense({"m", "a"}, {15, 0}, {5})}));
  const auto collect = [&](SeqLoc* first, SeqLoc* second) {
    // The chain takes over both locations, so the second is freed together with the first.
    const Owned<SeqLoc, SeqLocSetFree> chain(first);
    first->next = second;
    const auto rows = CollAlignFromSeqAnnot(annotation.get(), chain.get(), {});
    return rows ? shown(rows->nodes) : "";
  };
  // The stretch 15 to 19 fills columns 0 to 4, and 0 to 9 follows in columns 5 to 14. The end
  // numbers of the master thus run from 16 to 10 although both stretches lie on the plus strand.
  EXPECT_EQ(collect(interval("lcl|m", 15, 19), interval("lcl|m", 0, 9)),
            "\nm 16 tttttaaaaaccccc 10\na 1  ttttt           5\na 6       aaaaacc    12\n");
  // One alignment gives two rows here, because the stretches leave out positions 3 and 4 of the
  // master. Positions 6 and 5 face 11 and 10 of a, and 2 to 0 face 7 to 5, printed counting from
  // 1.
  EXPECT_EQ(collect(interval("lcl|m", 5, 9, STRAND_MINUS), interval("lcl|m", 0, 2, STRAND_MINUS)),
            "\nm 10 gggggttt 1\na 12    gg    11\na 8       ttt 6\n");
}

TEST(CollectedRows, OfTranslatedSequencesFollowTheMaster) {
  const OwnedEntry protein = make_sequence("lcl|p", "MKWV", false);
  const OwnedEntry bases = make_sequence("lcl|n", "CATGAAATGGGTT");
  const auto translation = [] {
    return annotation_of({make_standard({{interval("lcl|p", 0, 3), interval("lcl|n", 1, 12)}})});
  };
  const OwnedAnnotation annotation(translation()), same(translation());
  const OwnedLocation on_protein(interval("lcl|p", 1, 3)), on_bases(interval("lcl|n", 2, 12));
  const auto under_protein = CollAlignFromSeqAnnot(annotation.get(), on_protein.get(), {});
  // The stretch starts at the second residue, so the bases start one codon later, at position 4,
  // which prints as 5.
  EXPECT_EQ(shown(under_protein->nodes), "\np 2  KWV 4\nn 5  KWV 13\n");
  const auto under_bases = CollAlignFromSeqAnnot(same.get(), on_bases.get(), {});
  // Each residue stands under the middle base of its codon: K belongs to bases 4 to 6, and with
  // the master starting at 2 it falls in column 3. The codon of M loses its first base to the
  // stretch, so M is left out.
  EXPECT_EQ(shown(under_bases->nodes), "\nn 3  tgaaatgggtt 13\np 2     k  w  v  4\n");
  // A base that belongs to no codon is passed over.
  const OwnedAnnotation shifted(
      annotation_of({make_standard({{interval("lcl|p", 0, 1), interval("lcl|n", 1, 6)},
                                    {interval("lcl|p", 2, 2), interval("lcl|n", 8, 10)}})}));
  const OwnedLocation all(interval("lcl|p", 0, 3));
  const auto frames = CollAlignFromSeqAnnot(shifted.get(), all.get(), {});
  // The third codon is read from 8 to 10, GGG, and gives G. Reading straight on from 7 would have
  // given TGG, a W.
  EXPECT_EQ(shown(frames->nodes), "\np 1  MKWV 4\nn 2  MKG  11\n");
}

// A record whose DNA has 40 letters, and a clone of 30 with id 7 whose source names it K12. Tests
// attach features and annotations first and search afterwards.
class RecordRows : public testing::Test {
 protected:
  RecordRows() : record_(40) {
    clone_ = record_.add_sequence("kx|7", 30, true);
    BioSource* source = BioSourceNew();
    source->subtype = SubSourceNew();
    source->subtype->subtype = SUBSOURCE_CLONE;
    source->subtype->name = Qel_StringSave("K12");
    SeqDescrAddPointer(&clone_->descr, DESCR_SOURCE, source);
  }
  void annotate(SeqAnnot* annotation) {
    // Puts the annotation in front, so the last one attached is met first. Its own next pointer is
    // overwritten, so pass a single annotation and not a chain.
    annotation->next = record_.dna->annot;
    record_.dna->annot = annotation;
  }
  CollectedRows collect(const CollectOption& option = {}) {
    // Searches the whole DNA and dereferences the result unchecked. Tests that expect no result
    // must call collect_anpnode_with_option themselves.
    const OwnedLocation all(on_dna(0, 39));
    return *collect_anpnode_with_option(all.get(), record_.entity(), option);
  }

  AnnotatedRecord record_;
  // Points into record_, which holds the clone.
  Bioseq* clone_;
};

TEST_F(RecordRows, TellWhatTheirRecordsSay) {
  SeqAnnot* status =
      annotation_of({with_id(make_dense({"dna", "x"}, {5, 0}, {10}), 1, "gnl|lab|12")});
  mark(status, "Hist Seqalign", "Mapping Status");
  SeqAnnot* elsewhere = annotation_of({make_dense({"other", "map"}, {5, 0}, {10})});
  mark(elsewhere, "Align Consist?", "elsewhere", 3);
  SeqAnnot* here = annotation_of({make_dense({"dna", "map"}, {5, 0}, {10})});
  mark(here, "Align Consist?", "here", 3);
  // Since each goes in front, "here" ends up first in the chain. The one marked "elsewhere" aligns
  // no row to the DNA and is not counted among the annotations found.
  for (SeqAnnot* annotation : {status, elsewhere, here}) annotate(annotation);
  record_.dna->hist = new_record<SeqHist>();
  record_.dna->hist->assembly = with_id(make_dense({"dna", "x"}, {0, 3}, {20}), 1, "kx|7");

  const CollectedRows rows = collect();
  ASSERT_EQ(rows.annotations.size(), 2u);
  EXPECT_EQ(rows.annotations[0].mark.label, "here");  // named, but without rows
  ASSERT_EQ(rows.nodes.others.size(), 2u);
  // The test does not rely on which of the two rows comes first, so it tells them apart by their
  // status.
  const bool status_first = rows.nodes.others[0].record.status == RowStatus::kMapping;
  const AlignNode& work = rows.nodes.others[status_first ? 0 : 1];
  EXPECT_EQ(work.label, "lab");
  // Both values come from the id gnl|lab|12: the label is its database, and the block is numbered
  // by its tag.
  EXPECT_EQ(blocks_of(work), "12:5-14 ");
  const AlignNode& part = rows.nodes.others[status_first ? 1 : 0];
  EXPECT_EQ(part.record.clone_name, "K12");
  EXPECT_EQ(part.record.alignment.item_type, OBJ_SEQHIST_ALIGN);
  // The assembly uses letters 3 to 22 of the clone's 30, so some are left over at either end.
  EXPECT_TRUE(part.record.goes_on_left && part.record.goes_on_right);
  EXPECT_TRUE(rows.nodes.master.record.has_history);
  EXPECT_FALSE(part.record.has_history);
  // Of the two rows, only the one from the assembly in the history remains.
  EXPECT_EQ(collect({.histories_only = true}).nodes.others.size(), 1u);
}

// A feature over a gap has a part in each segment, in columns that pass over it.
TEST_F(RecordRows, HaveTheirFeaturesSegmentBySegment) {
  record_.gene(on_dna(2, 30), "catA");
  record_.coding(on_dna(4, 12));
  // The annotation hangs on the DNA, but the clone is the master in this search. Letters 10 to 14
  // of the clone face a gap in the DNA.
  annotate(annotation_of(
      {with_id(make_dense({"x", "dna"}, {0, 0, 10, -1, 15, 10}, {10, 5, 10}), 0, "kx|7")}));
  FeatureOrder order;
  // With equal ranks neither type goes first as such, and the two change places from one segment
  // to the other.
  order.rank[FEATDEF_GENE] = order.rank[FEATDEF_CDS] = 1;
  const OwnedLocation clone(whole_location(clone_->id));
  const auto rows =
      collect_anpnode_with_option(clone.get(), record_.entity(), {.feature_order = &order});
  ASSERT_TRUE(rows && rows->nodes.others.size() == 1);
  // A copy, since it gets new labels below. The lambda holds it by reference and so shows the
  // change on its second call.
  AlignNode row = rows->nodes.others[0];
  const auto places = [&] {
    std::vector<AlignSeg> segments = segments_of(row);
    SortAlignmentFeature(segments, order);
    std::string text;
    for (const AlignSeg& segment : segments) {
      text += std::to_string(segment.left) + "-" + std::to_string(segment.right);
      for (const FeatNode& feature : segment.features) {
        text += " " + feature.label + ":" + std::to_string(feature.parts[0].from) + "-" +
                std::to_string(feature.parts[0].to);
      }
      text += "\n";
    }
    return text;
  };
  // After the gap, DNA position 10 stands in column 15. The gene therefore fills columns 15 to 24,
  // and the coding region, which ends at 12, reaches column 17.
  EXPECT_EQ(places(), "0-9 CDS:4-9 catA:2-9\n10-14\n15-24 catA:15-24 CDS:15-17\n");
  std::array<uint8_t, 256> labels = {};
  // The entry for a feature type chooses the form of its label. Here 4 leaves the label of the
  // coding region empty, while the 0 of the gene gives the name of its type.
  labels[FEATDEF_CDS] = 4;
  EXPECT_TRUE(CollectAlignFeature(row, order, labels));
  EXPECT_EQ(places(), "0-9 :4-9 Gene:2-9\n10-14\n15-24 Gene:15-24 :15-17\n");
  // An order without ranks selects no features, and the call reports that.
  EXPECT_FALSE(CollectFeatureForAlign(row, {}));
}

// Those of the same place come in the caller's order, also when an earlier search shows repeats.
TEST_F(RecordRows, HaveTheirFeaturesAlsoWithoutMismatches) {
  ImpFeat* repeat = ImpFeatNew();
  repeat->key = Qel_StringSave("repeat_region");
  AnnotatedRecord::add(record_.dna, SEQFEAT_IMP, repeat, on_dna(2, 30));
  record_.gene(on_dna(2, 30), "catalase-peroxidase of the membrane");
  SeqAnnot* hits = annotation_of({with_id(make_dense({"x", "dna"}, {0, 0}, {20}), 0, "kx|7")});
  AddAlignInfoToSeqAnnot(hits, kSearchQuorln);
  hits->next = record_.dna->annot;
  record_.dna->annot = hits;
  FeatureOrder order;
  // Both features cover 2 to 30, so only the rank can part them, and the lower one comes first.
  order.rank[FEATDEF_GENE] = 2;
  order.rank[FEATDEF_REPEAT_REGION] = 3;
  const CollectedRows rows = collect({.mismatches = false, .feature_order = &order});
  ASSERT_EQ(rows.nodes.master.features.size(), 2u);
  // A long label is cut after 30 letters, and '>' shows that something is missing.
  EXPECT_EQ(rows.nodes.master.features[0].label, "catalase-peroxidase of the mem>");

  const OwnedLocation clone(whole_location(clone_->id));
  const auto below = collect_anpnode_with_option(clone.get(), record_.entity(),
                                                 {.mismatches = false, .feature_order = &order});
  ASSERT_TRUE(below && below->nodes.others.size() == 1);
  AlignNode row = below->nodes.others[0];
  EXPECT_EQ(row.features.size(), 2u);
  EXPECT_TRUE(CollectFeatureForAlign(row, order));
  // Collecting the features again for a single row cuts the label after eight letters instead.
  EXPECT_EQ(row.features.at(0).label, "catalase>");
}

TEST_F(RecordRows, NeedAStretchOfTheMaster) {
  annotate(annotation_of({with_id(make_dense({"dna", "x"}, {0, 0}, {20}), 1, "kx|7")}));
  // The stretches run backwards, lie before the start, or end one past the last position, 39. The
  // last is refused as a whole and not shortened to fit.
  for (const auto& [from, to] : {std::pair(10, 2), {-5, -3}, {30, 40}}) {
    const OwnedLocation outside(on_dna(from, to));
    EXPECT_FALSE(collect_anpnode_with_option(outside.get(), record_.entity(), {})) << from;
  }
  EXPECT_EQ(read_letters(record_.dna, -5, -3, STRAND_PLUS), "");
}

TEST_F(RecordRows, AreFoundByTheItemsThatTheyShow) {
  record_.coding(on_dna(4, 12));
  // The clone runs backwards: DNA 10 to 14 faces 24 down to 20, 15 to 17 faces a gap, and 18 to 22
  // faces 19 down to 15.
  annotate(annotation_of({with_id(
      make_dense({"dna", "x"}, {10, 20, 15, -1, 18, 15}, {5, 3, 5},
                 {STRAND_PLUS, STRAND_MINUS, STRAND_PLUS, STRAND_MINUS, STRAND_PLUS, STRAND_MINUS}),
      1, "kx|7")}));
  const CollectedRows rows = collect();
  const ItemNumbers clone = {record_.entity(), clone_->index.item_id, OBJ_BIOSEQ};
  const AlignNode* row = AlignNodeFind(rows.nodes.others, clone);
  ASSERT_NE(row, nullptr);
  EXPECT_EQ(AlignNodeIndex(rows.nodes.others, clone), 0u);
  EXPECT_EQ(SeqIdFromAlignNode(rows.nodes.others, clone)->data.int_value, 7);
  EXPECT_EQ(StrandFromAlignNode(rows.nodes.others, clone), STRAND_MINUS);
  // The master is not one of the rows below it, so searching them for its item finds nothing.
  EXPECT_EQ(AlignNodeFind(rows.nodes.others, rows.nodes.master.record.sequence), nullptr);
  // The gap counts too: 5 + 3 + 5. The location below covers only the clone's own letters, 15 to
  // 24.
  EXPECT_EQ(GetAlignLengthFromAlignNode(*row), 13);
  const OwnedLocation aligned(CollectSeqLocFromAlignNode(*row));
  EXPECT_EQ(SeqLocStart(aligned.get()), 15);
  EXPECT_EQ(SeqLocStop(aligned.get()), 24);

  std::string text;
  std::vector<TextAlignBuf> lines;
  // At 30 columns a line, the 40 letters of the master need two blocks.
  add_rows({&rows.nodes, 1}, layout_of({&rows.nodes, 1}, kCompress), 30, kCompress, text, &lines);
  const TextAlignBuf* marks = TextAlignBufFind(lines, rows.nodes.master.features.at(0).item);
  ASSERT_NE(marks, nullptr);
  // The coding region covers 4 to 12: four blanks, then nine marks.
  EXPECT_EQ(marks->letters, "    $$$$$$$$$");
  EXPECT_EQ(TextAlignBufFind(lines, clone)->letters, "          ttttt---ttttt       ");
  EXPECT_EQ(buf2array(lines, 1, 9).size(), 2u);  // the master goes on in a second block
  EXPECT_TRUE(buf2array(lines, 1, 1).empty());
}

TEST_F(RecordRows, OfAmbiguousClonesCanBeLeftOut) {
  // Both annotations place the same clone in the same stretch with the same number, so only the
  // label tells them apart.
  for (const char* label : {"Ambiguous", "other"}) {
    SeqAnnot* annotation =
        annotation_of({with_id(make_dense({"dna", "x"}, {0, 0}, {10}), 1, "kx|7")});
    mark(annotation, "Align Consist?", label, 2);
    annotate(annotation);
  }
  CollectedRows rows = collect();
  EXPECT_EQ(rows.nodes.others.size(), 2u);
  // Changes the rows in place and drops the annotation together with its row. The milder choice
  // must come first, since kAll leaves nothing behind.
  CleanUpAmbiguousYAC(rows, AmbiguousClones::kLabelled);
  ASSERT_EQ(rows.nodes.others.size(), 1u);
  EXPECT_EQ(rows.annotations.at(0).mark.label, "other");
  CleanUpAmbiguousYAC(rows, AmbiguousClones::kAll);
  EXPECT_TRUE(rows.nodes.others.empty() && rows.annotations.empty());
}

// Each part of a segmented master has a number, also in rows that part it with their insertions.
TEST(CollectedRows, KnowTheSegmentsOfTheirMaster) {
  const OwnedEntry a = make_sequence("lcl|a", std::string(10, 'A'));
  const OwnedEntry b = make_sequence("lcl|b", std::string(20, 'C'));
  SeqLoc* parts = interval("lcl|a", 0, 9);
  // The second part is only letters 5 to 14 of b, and it forms positions 10 to 19 of the master.
  parts->next = interval("lcl|b", 5, 14);
  const OwnedEntry master = make_assembled("lcl|m", REPR_SEG, parts, 20);
  const OwnedAnnotation annotation(
      annotation_of({make_dense({"m", "b"}, {10, 5, -1, 9, 14, 11}, {4, 2, 6})}));
  const OwnedLocation all(interval("lcl|m", 0, 19));
  const auto rows = CollAlignFromSeqAnnot(annotation.get(), all.get(), {});
  EXPECT_EQ(blocks_of(rows->nodes.master), "1:0-9 2:10-19>");
  // The alignment runs on to 19, but there it uses letters 15 and 16 of b, which lie outside the
  // part. Letter 14 stands in column 17, so the block ends there.
  EXPECT_EQ(blocks_of(rows->nodes.others.at(0)), "2:10-17 ");
  const auto flat = CollAlignFromSeqAnnot(annotation.get(), all.get(), {.flat_insertions = true});
  // The insertion takes columns 14 and 15, so the second part falls into two blocks with the same
  // number, and its end moves from 19 to 21.
  EXPECT_EQ(blocks_of(flat->nodes.master), "1:0-9 2:10-13 2:16-21>");
}

TEST(CollectedRows, HaveFourStyles) {
  // The styles are chosen by number, and a number past 4 gives no option at all instead of a
  // default.
  EXPECT_TRUE(set_option_for_collect_align(1)->histories_only);
  EXPECT_EQ(set_option_for_collect_align(4)->style, RowStyle::kPairs);
  EXPECT_FALSE(set_option_for_collect_align(5));
}

}  // namespace
}  // namespace quorl
