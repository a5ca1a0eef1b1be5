/*
 * Checks small text helpers for records: names for sequencing techniques and methods, scientific
 * names for common ones, the range kept in a user object, and the mark of fixed records. Unknown
 * input is tried next to known input, and mostly shows as a null result.
 */
#include "seqaccess/records/record_texts.h"

#include <gtest/gtest.h>

#include "objects/descriptor.h"
#include "objects/general.h"
#include "runtime/record.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

TEST(RecordTexts, NameMethodsAndAnimals) {
  EXPECT_EQ(StringForSeqTech(7), nullptr);
  EXPECT_STREQ(StringForSeqTech(8), "conceptual translation");
  EXPECT_STREQ(StringForSeqMethod(6), "conceptual translation supplied by author");
  EXPECT_EQ(StringForSeqMethod(7), nullptr);
  const std::pair<const char*, const char*> names[] = {
      {"Cat", "Felis sp."}, {"HUMANS", "Homo sapiens"}, {"dog food", ""}, {"", ""}};
  for (auto [common, scientific] : names) {
    // The name found belongs to the caller and is null if there is none. "dog food" shows that a
    // known word inside a longer text is not enough.
    const Owned<char> found(TaxNameFromCommon(common));
    EXPECT_STREQ(found ? found.get() : "", scientific);
  }
}

TEST(RecordTexts, KeepTheRangeOfAQualifier) {
  const Owned<UserObject, UserObjectFree> range(QualLocCreate(9, 19));
  char text[30];
  // Positions 9 and 19 are written counting from one. The result points behind the six characters
  // written.
  EXPECT_EQ(QualLocWrite(range.get(), text), text + 6);
  EXPECT_STREQ(text, "10..20");
  // An object whose type number is changed is no longer taken for a range.
  range->type->id = 2;
  EXPECT_EQ(QualLocWrite(range.get(), text), nullptr);
}

TEST(RecordTexts, FindTheMarkOfFixedRecords) {
  for (const auto& [name, is_mark] : {std::pair("vqfix", true), {"pdbfix", true}, {"fix", false}}) {
    AnnotatedRecord record(4);
    Bioseq* protein = record.add_sequence("lcl|prot", 3, false);
    EXPECT_FALSE(OstrelASN1Detected(record.top()));
    UserObject* object = UserObjectNew();
    object->class_name = Qel_StringSave(name);
    // The mark goes on the added protein while the question is put to the top entry, so the search
    // has to look inside the record.
    SeqDescrAddPointer(&protein->descr, DESCR_USER, object);
    EXPECT_EQ(OstrelASN1Detected(record.top()), is_mark);
  }
}

}  // namespace
}  // namespace quorl
