/*
 * Runs the cleanup of features on small annotated records and checks which qualifiers turn into
 * structured data and which stay as text. Qualifiers are appended to a feature, the cleanup runs
 * on that feature or on the whole record, and the remaining values are then read in order. For
 * coding regions the translation before and after shows whether an exception took effect. For
 * transfer RNAs the amino acid and the place of the anticodon are read from the feature's own
 * data.
 */
#include "seqaccess/records/record_cleanup.h"

#include <gtest/gtest.h>

#include <string>

#include "runtime/byte_store.h"
#include "seqaccess/flat_terms/location_parser.h"
#include "seqaccess/residues/translate.h"
#include "tests/objects/record_streams.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

std::string text_of_record(const AnnotatedRecord& record) {
  return text_of(record.top(), SeqEntryAsnWrite);
}

// Walks to the end of the chain, so qualifiers keep the order in which they were added. The
// expected texts depend on that.
void add_qualifier(SeqFeat* feature, const char* name, const char* value) {
  VQQual** end = &feature->qual;
  while (*end) end = &(*end)->next;
  *end = VQQualNew();
  (*end)->qual = Qel_StringSave(name);
  (*end)->val = Qel_StringSave(value);
}

// Gives the values without their names, each followed by a bar, so an empty text means that no
// qualifier is left.
std::string qualifiers_of(const SeqFeat* feature) {
  std::string text;
  for (const VQQual& qualifier : each(feature->qual)) text += std::string(qualifier.val) + "|";
  return text;
}

std::string protein_of(SeqFeat* coding_region) {
  ByteStore* protein = ProteinFromCdRegion(coding_region, true);
  const std::string letters(protein->content.begin(), protein->content.end());
  Qel_BSFree(protein);
  return letters;
}

TEST(RecordCleanup, TranslatesTheExceptionsOfACodingRegion) {
  const AnnotatedRecord record(30);
  // M W * K, the last three codons of the other strand at 10 to 18.
  const std::string coding = "ATGTGGTGAAAA";
  auto* data = static_cast<ByteStore*>(record.dna->seq_data);
  const std::string other = testing::reverse_complement(coding);
  // The coding letters go to 0 to 11 and their reverse complement to 15 to 26, so both strands
  // give the same protein. The store holds one letter per byte here.
  std::copy(coding.begin(), coding.end(), data->content.begin());
  std::copy(other.begin(), other.end(), data->content.begin() + 15);
  struct Case {
    SeqLoc* location;
    const char* exception;
  };
  // Positions in the text count from one: 7..9 is 6 to 8, the codon TGA. On the other strand the
  // third codon is 18 to 20, written 19..21 with or without complement. The last case splits that
  // codon between two intervals.
  const Case cases[] = {
      {on_dna(0, 11), "(pos:7..9,aa:Sec)"},
      {on_dna(0, 11), " ( Pos: join(7,8..9) , AA: sec ) "},
      {on_dna(15, 26, STRAND_MINUS), "(pos:19..21,aa:Sec)"},
      {on_dna(15, 26, STRAND_MINUS), "(pos:complement(19..21),aa:Sec)"},
      {joined(on_dna(0, 6), on_dna(7, 11)), "(pos:7..9,aa:Sec)"},
  };
  for (const Case& test : cases) {
    SeqFeat* feature = record.coding(test.location);
    EXPECT_EQ(protein_of(feature), "MW*K") << test.exception;
    add_qualifier(feature, "transl_except", test.exception);
    CleanUpSeqFeat(feature);
    EXPECT_EQ(protein_of(feature), "MWUK") << test.exception;
    EXPECT_EQ(qualifiers_of(feature), "") << test.exception;
  }
}

TEST(RecordCleanup, LeavesWhatItCannotMove) {
  const AnnotatedRecord record(300);
  SeqFeat* coding = record.coding(on_dna(0, 299));
  // The first value takes the codon at 7..9, and its exact repeat goes too. A different amino acid
  // for the same codon stays, as do an unknown amino acid and forms of the text that are not taken
  // over.
  for (const char* value :
       {"(pos:7..9,aa:Sec)", "(pos:7..9,aa:Trp)", "(pos:7..9,aa:Sec)", "(pos:1..3,aa:Foo)",
        "(pos:one-of(1,2)..3,aa:Met)", "(pos:AB123456:1..3,aa:Met)", "(aa:Met,pos:1..3)",
        "(pos:10..12,aa:Met,seq:aaa)", "pos", "(pos:jion(1..3),aa:Met)"}) {
    add_qualifier(coding, "transl_except", value);
  }
  // Has the form of an exception but another name, so it must stay.
  add_qualifier(coding, "note", "(pos:1..3,aa:Met)");
  const CollectedPosts posts;
  // The cleanup must not call the handler that the caller installed, and must have put it back at
  // the end. Installing null returns the handler that was in place, which is how this is checked.
  const auto own = [](const char*, const char*) { FAIL() << "the reader's own handler"; };
  Qel_install_gbparse_error_handler(own);
  BasicSeqEntryCleanup(record.top());
  EXPECT_EQ(qualifiers_of(coding),
            "(pos:7..9,aa:Trp)|(pos:1..3,aa:Foo)|(pos:one-of(1,2)..3,aa:Met)|"
            "(pos:AB123456:1..3,aa:Met)|(aa:Met,pos:1..3)|(pos:10..12,aa:Met,seq:aaa)|pos|"
            "(pos:jion(1..3),aa:Met)|(pos:1..3,aa:Met)|");
  EXPECT_EQ(CollectedPosts::lines(), "");
  EXPECT_EQ(Qel_install_gbparse_error_handler(nullptr), own);

  // A second cleanup must find nothing more to change.
  const std::string once = text_of_record(record);
  BasicSeqEntryCleanup(record.top());
  EXPECT_EQ(text_of_record(record), once);
}

TEST(RecordCleanup, NamesTheAminoAcidOfTransferRnas) {
  const AnnotatedRecord record(300);
  struct Case {
    const char *name, *product, *anticodon;
    char letter;  // 0: no data
    const char* left;
  };
  // A name or product settles the amino acid before the anticodon does. With product Phe, an
  // anticodon that says Leu stays as text; with the name tRNA-OTHER no letter is set and the
  // anticodon stays too.
  const Case cases[] = {
      {"tRNA-Phe", nullptr, "(pos:34..36,aa:Phe)", 'F', ""},
      {"phe", "tRNA-Phe", nullptr, 'F', "tRNA-Phe|"},
      {nullptr, "tRNA-Phe", nullptr, 'F', ""},
      {nullptr, nullptr, "(pos:34..36,aa:Leu)", 'L', ""},
      {nullptr, "tRNA-Phe", "(pos:34..36,aa:Leu)", 'F', "(pos:34..36,aa:Leu)|"},
      {"tRNA-OTHER", nullptr, "(pos:34..36,aa:Phe)", 0, "(pos:34..36,aa:Phe)|"},
      {nullptr, "tRNA-Phe precursor", nullptr, 0, "tRNA-Phe precursor|"},
      {nullptr, "Xxx", nullptr, 0, "Xxx|"},
  };
  for (const Case& test : cases) {
    SeqFeat* feature = record.rna(on_dna(0, 75), RNA_TRNA);
    auto* rna = record_of<RnaRef>(feature->data);
    if (test.name) {
      rna->ext.choice = RNAEXT_NAME;
      rna->ext.value.pointer_value = Qel_StringSave(test.name);
    }
    if (test.product) add_qualifier(feature, "product", test.product);
    if (test.anticodon) add_qualifier(feature, "anticodon", test.anticodon);
    CleanUpSeqFeat(feature);
    const auto* trna = rna->ext.choice == RNAEXT_TRNA ? record_of<TrnaExt>(rna->ext) : nullptr;
    const auto place = &test - cases;
    EXPECT_EQ(trna ? char(trna->aa) : char(0), test.letter) << place;
    EXPECT_EQ(qualifiers_of(feature), test.left) << place;
    if (!trna) continue;
    EXPECT_EQ(trna->codon[0], 255) << place;
    // An anticodon counts as moved if one was given and no qualifier is left. 34 in the text is
    // then position 33 in the location.
    const bool moved = test.anticodon && !*test.left;
    EXPECT_EQ(trna->anticodon ? SeqLocStart(trna->anticodon) : -1, moved ? 33 : -1) << place;
  }
}

}  // namespace
}  // namespace quorl
