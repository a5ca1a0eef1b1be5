/*
 * Checks the table that lists each subject of a search on one line, and the lookup of organism
 * names stored in a sequence's descriptors. The fixture makes subjects as records and alignments
 * as ASN.1 text; the table test parses a chain of these, prints it to a string and compares it
 * blank for blank. Titles come from the records that the alignments name, so the entries have to
 * exist while the table is printed.
 */
#include "search_api/report/description_table.h"

#include <gtest/gtest.h>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "runtime/files/printed.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/report_options.h"
#include "seqdb/tax_names.h"
#include "tests/objects/record_streams.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

class DescriptionTable : public RecordTest {
 protected:
  // An alignment with raw score, bit score and e-value, the latter two as ASN.1 reals.
  static std::string align(const std::string& subject, int score, const std::string& bits,
                           const std::string& evalue) {
    // A real is written as mantissa, base and exponent: { 1503, 10, -1 } is 150.3 and { 2, 10,
    // -150 } is 2e-150. The 3 aligned letters are the whole MKV that subject() stores.
    return R"({ type partial, segs denseg { dim 2, numseg 1, ids { local str "q", )" + subject +
           " }, starts { 0, 0 }, lens { 3 }, scores { { id str \"score\", value int " +
           std::to_string(score) + " }, { id str \"bit_score\", value real " + bits +
           " }, { id str \"e_value\", value real " + evalue + " } } } }\n";
  }
  static OwnedEntry subject(const char* id, const char* title) {
    OwnedEntry entry = make_sequence(id, "MKV", false);
    SeqDescrAddPointer(&sequence_of(entry)->descr, DESCR_TITLE, Qel_StringSave(title));
    return entry;
  }
};

TEST_F(DescriptionTable, HasTheBestScoresOfEachSubject) {
  const OwnedEntry entries[] = {
      subject("kx|7|vq|X1.1|", "one title >vq|X2.1| and another"),
      subject("gnl|QZ_ORD_ID|5",
              "no identifier, and a title that is too long for its line by far, really"),
      subject("lcl|s", "short")};
  // The two alignments with kx 7 share one row, which takes the best of each column: 160 bits from
  // the second and e-150 from the first. The 99.9 bits of the next subject are rounded to 100, and
  // "gone" has no record, so its title reads Unknown.
  const Parsed<SeqAnnot, SeqAnnotFree> annotation(
      SeqAnnotAsnRead,
      "Seq-annot ::= { data align { " + align("kx 7", 90, "{ 1503, 10, -1 }", "{ 2, 10, -150 }") +
          ", " + align("kx 7", 99, "{ 1603, 10, -1 }", "{ 1, 10, -100 }") + ", " +
          align("general { db \"QZ_ORD_ID\", tag id 5 }", 50, "{ 999, 10, -1 }", "{ 0, 10, 0 }") +
          ", " + align("local str \"s\"", 9, "{ 12, 10, 0 }", "{ 5, 10, -2 }") + ", " +
          align("local str \"gone\"", 9, "{ 11, 10, 0 }", "{ 5, 10, 0 }") + " } }");
  ASSERT_TRUE(annotation) << messages();
  const auto* aligns = static_cast<const SeqAlign*>(annotation->data);
  const auto table = [&](const DescriptionSettings& settings) {
    return printed([&](std::FILE* file) { PrintDefLinesFromSeqAlign(aligns, file, settings); });
  };
  EXPECT_EQ(table({}), R"(

                                                                 Score    E
Sequences producing significant alignments:                      (bits) Value

vq|X1.1| one title >vq|X2.1| and another                              160   e-150
no identifier, and a title that is too long for its line by far,...   100   0.0  
s short                                                                12   0.050
gone Unknown                                                           11   5.0  

)");
  // The limit of 2 drops the last two subjects, and the heading is gone. The long title now ends
  // at column 63, dots included, instead of 67, and a last column holds the segment count.
  const std::string two = table({.options = kShowKx | kNoTitle | kShowSegmentCount, .count = 2});
  EXPECT_EQ(
      two,
      "\nkx|7|vq|X1.1| one title >vq|X2.1| and another                     160   e-150  1 \n"
      "no identifier, and a title that is too long for its line by ...   100   0.0    1 \n\n");
}

TEST(TaxonomyNames, AreStoredWithTheSequence) {
  const OwnedEntry entry = make_sequence("lcl|s", "MKV", false);
  UserObject* object = UserObjectNew();
  object->type = new_text_id("TaxNamesData");
  UserField* field = object->data = UserFieldNew();
  field->label = ObjectIdNew();
  // The number in the label is the taxon that the lookup compares: 10090 is found, while 9606
  // gives an empty result.
  field->label->id = 10090;
  field->choice = USERFIELD_STRS;
  // The count has to match the array and the names in the loop below. Their order carries the
  // meaning: the second is read as the common name, the fourth as the kingdom.
  field->num = 4;
  auto** names = new_array<char*>(4);
  for (int i = 0; const char* name : {"Mus musculus", "mouse", "rodents", "E"}) {
    names[i++] = Qel_StringSave(name);
  }
  field->data.pointer_value = names;
  SeqDescrAddPointer(&sequence_of(entry)->descr, DESCR_USER, object);
  const auto mouse = SDXGetTaxNamesFromBioseq(sequence_of(entry), 10090);
  ASSERT_TRUE(mouse);
  EXPECT_EQ(mouse->common_name, "mouse");
  EXPECT_EQ(mouse->kingdom, "E");
  EXPECT_FALSE(SDXGetTaxNamesFromBioseq(sequence_of(entry), 9606));
}

}  // namespace
}  // namespace quorl
