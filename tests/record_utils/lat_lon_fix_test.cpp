/*
 * Rewrites latitude and longitude from many spellings into one form, or gives nothing back where
 * the text doesn't clearly hold one of each.
 */
#include "record_utils/source_values/lat_lon_fix.h"

#include <gtest/gtest.h>

namespace quorl {
namespace {

// Minutes count as sixtieths and seconds as 3600ths: 35:30:36 is 35 + 0.5 + 0.01 = 35.51. Seconds
// bring four decimals, the other rewritten forms two. Without letters a minus means S or W, even
// before 0 degrees with 30 minutes.
TEST(LatLonFix, BringsWhatIsClearIntoOneForm) {
  const std::pair<const char*, const char*> cases[] = {
      {"35 deg 30 min N, 120 deg 15 min W", "35.50 N 120.25 W"},
      {"LAT 35.5 LONG -120.25", "35.50 N 120.25 W"},
      {"latitude: 35.5, longitude: 120.25", "35.50 N 120.25 E"},
      {"35.5 lat. 120.25 long.", "35.50 N 120.25 E"},
      {"35.1234 N 120.5678 W, inside the park", "35.1234 N 120.5678 W, inside the park"},
      {"120.5 W 35.25 N", "35.25 N 120.50 W"},
      {"N35.5 W120.25", "35.50 N 120.25 W"},
      {"35.5, -120.25", "35.50 N 120.25 W"},
      {"35,5 N 120,25 E", "35.50 N 120.25 E"},
      {"35:30:36 N 120:15:00 E", "35.5100 N 120.2500 E"},
      {"35.5 120.25", "35.50 N 120.25 E"},
      {"-35.5 -120.25", "35.50 S 120.25 W"},
      {"35 degrees north 120 degrees east", "35.00 N 120.00 E"},
      {"35-30-36 N 120 15-36 W", "35.5100 N 120.2600 W"},
      {"-35:30:36, -0.15.36", "35.5100 S 0.2600 W"},
      {"lat -0 30' long 120 15'", "0.50 S 120.25 E"},
      {"-0.0 N 5 E", "0.00 N 5.00 E"},
      {"35 deg 30 min 120 deg 15 min", "35.50 N 120.25 E"},
  };
  for (const auto& [text, fixed] : cases) EXPECT_EQ(FixLatLonFormat(text), fixed) << text;
}

// Among these are two latitudes, a missing longitude, 75 minutes and four bare numbers; an empty
// result tells them from text already in order.
TEST(LatLonFix, LeavesWhatIsNot) {
  for (const char* text :
       {"", " ", "approx 35 N 120 W", "35.5 N", "35 N 36 S", "N S E W", "1 2 3 4", "35, 20 N",
        "LAT", "LAT LAT LAT", ",,,,", "-", "35 N 120 W 7 E", "35-30 N 120-15 W", "35 75 N 120 15 W",
        "35.5 N,", "35,", "1E2, 30"}) {
    EXPECT_EQ(FixLatLonFormat(text), std::nullopt) << text;
  }
}

}  // namespace
}  // namespace quorl
