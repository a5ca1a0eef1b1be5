// The small languages that texts of records are written in.
#include <gtest/gtest.h>

#include <string>

#include "objects/organism.h"
#include "record_utils/feature_terms.h"
#include "record_utils/source_values/lat_lon.h"
#include "validator/ec_numbers.h"
#include "validator/source/collection_date.h"
#include "validator/source/countries.h"
#include "validator/source/source_texts.h"

namespace quorl {
namespace {

// Checks one predicate against a list of texts that must all give the same answer. A failure
// doesn't stop the loop, and the streamed text tells which entry failed, since the line number is
// the same for all of them.
void expect_each(bool expected, bool (*test)(const char*), std::initializer_list<const char*> all) {
  for (const char* text : all) EXPECT_EQ(test(text), expected) << text;
}

TEST(EnzymeNumbers, HaveFourFieldsOfWhichTheLastMayBeOpen) {
  // Dashes may only run on to the end: "3.4.-.-" passes, while "1.-.1.1" fails because numbers
  // follow the dash.
  expect_each(true, ValidateECnumber,
              {"1.1.1.1", "3.4.-.-", "2.7.1.n", "3.5.1.n", "1.-.-.-", "1.1.1.1a"});
  expect_each(false, ValidateECnumber,
              {"", "1.1.1", "1.1.1.1.1", "1..1.1", "1.-.1.1", "1.1.--.-", "1.-1.1.1"});
  // Here the number may stand inside longer text, but its four fields must be unbroken: "1.2 and
  // 3.4" has four numbers and still fails.
  expect_each(true, LookForECnumberPattern, {"EC 3.4.21.5 activity", "(3.4.21.-)"});
  expect_each(false, LookForECnumberPattern, {"version 1.2.3", "", "1.2 and 3.4"});
}

TEST(CollectionDates, HaveOneOfThreeForms) {
  // 1700 and 2099 are the outermost years accepted; 1699 and 2100 below fall just outside.
  expect_each(true, CollectionDateIsValid, {"12-Mar-2005", "Mar-2005", "2005", "1700", "2099"});
  expect_each(false, CollectionDateIsValid,
              {"2005-03-12", "12-mar-2005", "12-March-2005", "1-Mar-2005", "Mar 2005", "1699",
               "2100", "", "32-Mar-2005"});
  EXPECT_TRUE(CollectionDateIsInTheFuture("2099"));
  EXPECT_FALSE(CollectionDateIsInTheFuture("12-Mar-2005"));
}

TEST(Countries, AreKnownWhateverTheirCase) {
  struct Row {
    const char* text;
    bool valid, old, bad_capitals;
  };
  for (const Row& row : {Row{"USA: Texas", true, false, false}, Row{"usa", true, false, true},
                         Row{"Burma", false, true, false}, Row{"burma", false, true, true},
                         Row{"Atlantis", false, false, false}, Row{"", false, false, false}}) {
    // Reset for each row, so that a flag raised by one text can't pass for the answer to the next.
    bool old = false, bad_capitals = false;
    EXPECT_EQ(CountryIsValid(row.text, &old, &bad_capitals), row.valid) << row.text;
    EXPECT_EQ(old, row.old) << row.text;
    EXPECT_EQ(bad_capitals, row.bad_capitals) << row.text;
  }
  // Only the country comes back; the part from the colon on is dropped.
  EXPECT_STREQ(GetCorrectedCountryCapitalization("viet nam: Hue"), "Viet Nam");
}

TEST(Countries, LieInBoxesWhoseEdgesBelongToThem) {
  EXPECT_TRUE(IsCountryInLatLonList("usa: texas"));
  EXPECT_FALSE(IsCountryInLatLonList("Antarctica"));
  // At the same longitude 29.3 is inside and 29.2 outside, which pins the southern limit.
  EXPECT_TRUE(TestLatLonForCountry("Afghanistan", 29.3, 60.4));
  EXPECT_FALSE(TestLatLonForCountry("Afghanistan", 29.2, 60.4));
  EXPECT_STREQ(GuessCountryForLatLon(60.39, 5.32), "Norway");
  // A point in no country's box gives null, so a caller must test the result before using it.
  EXPECT_EQ(GuessCountryForLatLon(0, -150), nullptr);
}

TEST(Countries, MayBeNamedForTheirWaters) {
  expect_each(true, StringContainsBodyOfWater, {"Gulf of Mexico", "Red Sea", "Lake,Ontario"});
  expect_each(false, StringContainsBodyOfWater, {"Seaside", "Norway: Bergen", ""});
}

TEST(Coordinates, HaveOneCorrectForm) {
  for (const char* text : {"5 N 6 E", "90.000 N 180.000 W", "60.39 N 5.32 E"}) {
    EXPECT_TRUE(IsCorrectLatLonFormat(text).is_correct) << text;
  }
  // Number parsers such as strtod accept "+5", "nan" and "inf", so the format has to refuse them
  // itself.
  for (const char* text : {"+5 N 6 E", "05.0 N 6.0 E", "5.0N 6.0E", "-5 N 6 E", "5 N 6 E ",
                           "5 E 6 N", "", "nan N 6 E", "inf N 5 E"}) {
    EXPECT_FALSE(IsCorrectLatLonFormat(text).is_correct) << text;
  }
  EXPECT_FALSE(IsCorrectLatLonFormat("95 N 6 E").lat_in_range);
  double lat, lon;
  // Parsing is more lenient than the format check: south and west turn negative, and 200 W is held
  // at -180 while the call still succeeds.
  EXPECT_TRUE(ParseLatLon("10 S 200 W", &lat, &lon));
  EXPECT_EQ(lat, -10);
  EXPECT_EQ(lon, -180);
}

TEST(Primers, TellTheirFirstBadCharacter) {
  struct Row {
    const char* text;
    bool valid;
    char bad;
  };
  for (const Row& row :
       {Row{"(acgt,ggcc)", true, 0}, Row{"acg<m6a>t", true, 0}, Row{"acgu", false, 'u'},
        Row{"acg<zz>t", false, '>'}, Row{"acgt;", false, 0}, Row{"acgt,gg", false, 0},
        Row{"acg<m6a", false, 0}, Row{"ac-gt", false, '-'}}) {
    // The mark '!' is expected in no row, so the comparison fails unless the function writes its
    // answer every time, even 0 for a valid primer.
    char bad = '!';
    EXPECT_EQ(PrimerSeqIsValid(row.text, &bad), row.valid) << row.text;
    EXPECT_EQ(bad, row.bad) << row.text;
  }
}

}  // namespace
}  // namespace quorl
