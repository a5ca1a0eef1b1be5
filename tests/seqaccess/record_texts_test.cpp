#include "seqaccess/records/record_texts.h"

#include <gtest/gtest.h>

#include "objects/general.h"
#include "runtime/record.h"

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
    const Owned<char> found(TaxNameFromCommon(common));
    EXPECT_STREQ(found ? found.get() : "", scientific);
  }
}

TEST(RecordTexts, KeepTheRangeOfAQualifier) {
  const Owned<UserObject, UserObjectFree> range(QualLocCreate(9, 19));
  char text[30];
  EXPECT_EQ(QualLocWrite(range.get(), text), text + 6);
  EXPECT_STREQ(text, "10..20");
  range->type->id = 2;
  EXPECT_EQ(QualLocWrite(range.get(), text), nullptr);
}

}  // namespace
}  // namespace quorl
