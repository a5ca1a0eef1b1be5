/*
 * Checks the small records that many others are built from: dates, object identifiers, user fields
 * and names of persons. Dates take up most of it: they are made through DateWrite or read from
 * text, then printed, checked and compared. A zero part means unknown, and a date with nothing but
 * text is a kind of its own. The remaining tests cover which of two values is written, counts that
 * must agree with the data, and labels cut to their buffer.
 */
#include "objects/general.h"

#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

using General = RecordTest;
using DateOwner = Owned<Date, DateFree>;

// A date that DateWrite refuses fails the test here, before anything is compared with it. The
// record is returned even so.
DateOwner date(int16_t year, int16_t month, int16_t day, const char* season = nullptr) {
  DateOwner made(DateNew());
  EXPECT_TRUE(DateWrite(made.get(), year, month, day, season));
  return made;
}

TEST_F(General, DatesTakeTheYearsThatFitInAByte) {
  DateOwner d(DateNew());
  // The year is held as its distance from 1900 in one byte: 1901 is 1 and 2155 is 255. 1900 itself
  // would be 0, which means no year, and 2156 would need 256.
  EXPECT_FALSE(DateWrite(d.get(), 1900, 1, 1, nullptr));
  EXPECT_TRUE(DateWrite(d.get(), 1901, 1, 1, nullptr));
  EXPECT_TRUE(DateWrite(d.get(), 2155, 12, 31, nullptr));
  EXPECT_FALSE(DateWrite(d.get(), 2156, 1, 1, nullptr));
  EXPECT_FALSE(DateWrite(d.get(), 2000, 13, 1, nullptr));
  // With no part and no text there is nothing to hold, so this is refused, while zeros with a
  // season are accepted further down.
  EXPECT_FALSE(DateWrite(d.get(), 0, 0, 0, nullptr));
}

TEST_F(General, YearsThatNoStandardDateHoldsStayAsText) {
  // A year outside 1901 to 2155 turns the whole date into text: month 3 is spelled Mar, the season
  // follows a semicolon, and the hour is lost. Year 0 stays a standard date, as it only says that
  // the year is unknown.
  const std::pair<const char*, const char*> rows[] = {
      {"year 1898 , month 3 , day 12 , season \"spring\" , hour 5", "str \"Mar 12, 1898; spring\""},
      {"year 1900", "str \"1900\""},
      {"year 1901", "std { year 1901 }"},
      {"year 2155", "std { year 2155 }"},
      {"year 2156", "str \"2156\""},
      {"year 0", "std { year 0 }"},
  };
  for (const auto& [members, expected] : rows) {
    const Parsed<Date, DateFree> date(DateAsnRead, "Date ::= std { " + std::string(members) + " }");
    ASSERT_TRUE(date) << members;
    EXPECT_EQ(text_of(date.get(), DateAsnWrite), "Date ::= " + std::string(expected));
  }
}

TEST_F(General, DatesPrintWhatTheyKnow) {
  const auto printed = [](const DateOwner& d, size_t size = 100) {
    // The buffer starts full of marks, not zeros, so a missing terminator would show up in the
    // result.
    std::string buffer(size, '~');
    EXPECT_TRUE(DatePrint(d.get(), buffer.data(), size));
    return std::string(buffer.c_str());
  };
  EXPECT_EQ(printed(date(2009, 1, 5)), "Jan 5, 2009");
  EXPECT_EQ(printed(date(2009, 0, 0, "spring")), "2009; spring");
  EXPECT_EQ(printed(date(0, 0, 0, "long ago")), "long ago");
  // Five bytes hold four characters and the terminator, which leaves "long".
  EXPECT_EQ(printed(date(0, 0, 0, "long ago"), 5), "long");
  DateOwner d = date(2009, 1, 5);
  // These values are set behind DateWrite's back, as it would refuse month 13. Printing must still
  // cope: the month becomes inv and the missing year four question marks.
  d->month = 13;
  d->year = 0;
  EXPECT_EQ(printed(d), "inv 5, ????");
}

TEST_F(General, DatesKnowTheirMonths) {
  // 0 is a good date and 1 a wrong one; -2 means that parts are missing, and -3 that there is only
  // text. 2000 is a leap year because 400 divides it, while 2100 is not.
  EXPECT_EQ(DateCheck(date(2000, 2, 29).get()), 0);
  EXPECT_EQ(DateCheck(date(2001, 2, 29).get()), 1);
  EXPECT_EQ(DateCheck(date(2100, 2, 29).get()), 1);
  EXPECT_EQ(DateCheck(date(2001, 0, 0).get()), -2);
  EXPECT_EQ(DateCheck(date(0, 0, 0, "text").get()), -3);
}

TEST_F(General, DatesCompareWhatBothKnow) {
  const auto match = [](const DateOwner& a, const DateOwner& b, bool all) {
    return DateMatch(a.get(), b.get(), all);
  };
  // Without all, a part that one side lacks is passed over and the dates are equal; with it, the
  // date that knows more comes out greater. Results of 2 and -2 mean that the two can't be put in
  // order, because their kinds differ or one is null.
  EXPECT_EQ(match(date(2000, 5, 1), date(2000, 0, 0), false), 0);
  EXPECT_EQ(match(date(2000, 5, 1), date(2000, 0, 0), true), 1);
  EXPECT_EQ(match(date(1999, 5, 1), date(2000, 0, 0), false), -1);
  EXPECT_EQ(match(date(0, 0, 0, "Soon"), date(0, 0, 0, "sOON"), true), 0);
  EXPECT_EQ(match(date(0, 0, 0, "Soon"), date(2000, 1, 1), true), 2);
  EXPECT_EQ(match(date(2000, 1, 1), date(0, 0, 0, "Soon"), true), -2);
  EXPECT_EQ(match(DateOwner(), date(2000, 1, 1), true), -2);
  EXPECT_EQ(match(DateOwner(), date(2000, 1, 1), false), 2);
}

TEST_F(General, AnIdentifierWithATextIsThatText) {
  Owned<ObjectId, ObjectIdFree> id(ObjectIdNew());
  id->id = 5;
  EXPECT_EQ(text_of(id.get(), ObjectIdAsnWrite), "Object-id ::= id 5");
  id->str = Qel_StringSave("five");
  // The number 5 is still in the record but isn't written: the text wins whenever there is one.
  EXPECT_EQ(text_of(id.get(), ObjectIdAsnWrite), "Object-id ::= str \"five\"");
}

TEST_F(General, UserFieldsHoldAsManyValuesAsTheySay) {
  const auto field = [](const char* num, const char* ints) {
    return Parsed<UserField, UserFieldFree>(
        UserFieldAsnRead,
        std::string("User-field ::= { label id 1 , ") + num + " data ints { " + ints + " } }");
  };
  // Without num the count is taken from the values. A given num must fit exactly, and one value
  // too many or too few refuses the field.
  EXPECT_EQ(field("", "4 , 5 , 6")->num, 3);
  EXPECT_EQ(field("num 2 ,", "4 , 5")->num, 2);
  EXPECT_FALSE(field("num 2 ,", "4 , 5 , 6"));
  EXPECT_EQ(messages(), "Too many ints in UserField. line 1\n");
  EXPECT_FALSE(field("num 2 ,", "4"));
  // Messages pile up during a test, so the second one is searched for instead of compared with the
  // whole.
  EXPECT_NE(messages().find("Too few ints in UserField. line 1"), std::string::npos);
}

TEST_F(General, PersonsAreLabelledByTheirKind) {
  const auto label = [](const char* person, int16_t format, int16_t size = 200) {
    Parsed<PersonId, PersonIdFree> id(PersonIdAsnRead, std::string("Person-id ::= ") + person);
    return label_text(
        [&](char* buffer, int16_t room) { return PersonIdLabel(id.get(), buffer, room, format); },
        size);
  };
  const char* name = "name { last \"Alpha\" , initials \"B.\" , suffix \"III\" }";
  // Format 1 puts a comma after the last name where format 0 puts a blank; both labels have 5 + 1
  // + 2 + 1 + 3 = 12 characters.
  EXPECT_EQ(label(name, 1), "Alpha,B. III/12");
  EXPECT_EQ(label(name, 0), "Alpha B. III/12");
  // Six bytes just hold "Alpha" and its terminator, and the rest vanishes without a mark. With
  // five the name itself is cut, and its last place goes to the > sign.
  EXPECT_EQ(label(name, 0, 6), "Alpha/5");
  EXPECT_EQ(label(name, 0, 5), "Alp>/4");
  // In a plain string only the first comma turns into a blank.
  EXPECT_EQ(label("str \"Alpha,B.,III\"", 2), "Alpha B.,III/12");
  EXPECT_EQ(label("dbtag { db \"x\" , tag id 1 }", 1), "Unsupported PersonID/20");
}

}  // namespace
}  // namespace quorl
