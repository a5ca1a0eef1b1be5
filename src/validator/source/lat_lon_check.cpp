/*
 * Checks a lat_lon text and compares the place with the named country. ValidateLatLon judges the
 * form and the ranges; compare_place_with_country stays silent on a malformed text and tests the
 * parsed place against the country's boxes. On a mismatch it first looks for a simple slip through
 * explain, and otherwise report_elsewhere may name a likelier country.
 */
#include "validator/source/lat_lon_check.h"

#include <string>

#include "record_utils/source_values/lat_lon.h"
#include "validator/records.h"
#include "validator/source/countries.h"

namespace quorl {
namespace {

// Without any of the delimiters the whole text comes back, since find_first_of then gives npos.
std::string before(const std::string& text, const char* delimiters) {
  return text.substr(0, text.find_first_of(delimiters));
}

struct Place {
  std::string text;
  double lat, lon;
};

// Where else the place could be, in words that depend on what was expected.
void report_elsewhere(ValidStruct* state, const Place& place, const std::string& expected,
                      DescrError kind, const char* expected_kind) {
  const char* text = place.text.c_str();
  const char* guess = GuessCountryForLatLon(place.lat, place.lon);
  if (!guess) {
    ValidErr(state, SEV_INFO, kind, "Lat_lon '%s' does not map to %s'%s'", text, expected_kind,
             expected.c_str());
  } else if (!CountryBoxesOverlap(guess, expected.c_str())) {
    ValidErr(state, SEV_INFO, kind, "Lat_lon '%s' does not map to %s'%s', but may be in '%s'", text,
             expected_kind, expected.c_str(), guess);
  } else if (state->indexerVersion) {
    // The boxes of the guess and the expected place overlap here, so the caller's kind gives way
    // to LatLonAdjacent.
    ValidErr(state, SEV_INFO, DescrError::LatLonAdjacent,
             "Lat_lon '%s' MIGHT be in '%s' instead of adjacent '%s' - SHIFT DOUBLE CLICK TO "
             "LAUNCH GOOGLE EARTH -",
             text, guess, expected.c_str());
  } else {
    ValidErr(state, SEV_INFO, kind, "Lat_lon '%s' MIGHT be in '%s' instead of '%s'", text, guess,
             expected.c_str());
  }
}

// The usual slips: a wrong hemisphere, or the values exchanged.
const char* explain(const std::string& country, const Place& place) {
  const auto fits = [&](double lat, double lon) {
    return TestLatLonForCountry(country.c_str(), lat, lon);
  };
  // Each slip is tried alone, latitude first. For Australia, 35 N 149 E fails as given but fits
  // with -35, so S is advised. The caller has already found that the place as given does not fit.
  if (fits(-place.lat, place.lon)) {
    return place.lat < 0 ? "Latitude should be set to N (northern hemisphere)"
                         : "Latitude should be set to S (southern hemisphere)";
  }
  if (fits(place.lat, -place.lon)) {
    return place.lon < 0 ? "Longitude should be set to E (eastern hemisphere)"
                         : "Longitude should be set to W (western hemisphere)";
  }
  return fits(place.lon, place.lat) ? "Latitude and longitude values appear to be exchanged"
                                    : nullptr;
}

}  // namespace

void ValidateLatLon(ValidStruct* state, const char* text) {
  LatLonForm form = IsCorrectLatLonFormat(text);
  if (!form.is_correct) {
    const std::string all(text ? text : "");
    const std::string start = before(all, ",");
    // Without a comma start equals all, and a second check would give the same answer.
    if (start != all) form = IsCorrectLatLonFormat(start.c_str());
    if (!form.is_correct) {
      ValidErr(state, SEV_WARNING, DescrError::LatLonFormat,
               "lat_lon format is incorrect - should be dd.dd N|S ddd.dd E|W");
      return;
    }
    ValidErr(state, SEV_WARNING, DescrError::LatLonFormat,
             "lat_lon format has extra text after correct dd.dd N|S ddd.dd E|W format");
  }
  // Extra text does not end the checks: form now describes the part before the comma, and its
  // ranges are still judged.
  if (!form.lat_in_range) {
    ValidErr(state, SEV_WARNING, DescrError::LatLonRange,
             "latitude value is out of range - should be between 90.00 N and 90.00 S");
  }
  if (!form.lon_in_range) {
    ValidErr(state, SEV_WARNING, DescrError::LatLonRange,
             "longitude value is out of range - should be between 180.00 E and 180.00 W");
  }
}

void compare_place_with_country(ValidStruct* state, const char* lat_lon, const char* text) {
  if (!has_text(lat_lon) || !has_text(text)) return;
  Place place{lat_lon, 0, 0};
  if (!IsCorrectLatLonFormat(lat_lon).is_correct) place.text = before(place.text, ",");
  if (!IsCorrectLatLonFormat(place.text.c_str()).is_correct) return;
  if (!ParseLatLon(place.text.c_str(), &place.lat, &place.lon)) return;

  const std::string country = before(text, ":");
  if (!IsCountryInLatLonList(country.c_str())) return;
  // A place in "USA: Gulf of Mexico" may lie outside the country's boxes, so a word for water
  // silences the country mismatch unless strictLatLonCountry is set. A slip found by explain is
  // reported even so.
  const bool may_be_at_sea = StringContainsBodyOfWater(text) && !state->strictLatLonCountry;
  if (TestLatLonForCountry(country.c_str(), place.lat, place.lon)) {
    const std::string region = before(text, ",;");
    const bool test_region =
        state->strictLatLonCountry || (state->testLatLonSubregion && !may_be_at_sea);
    // country equals text when there is no colon, and then there is no region to test. "USA:
    // Texas, Austin" gives the region "USA: Texas", the form used in the box list; an unlisted
    // region is passed over.
    if (country != text && test_region && IsCountryInLatLonList(region.c_str()) &&
        !TestLatLonForCountry(region.c_str(), place.lat, place.lon)) {
      report_elsewhere(state, place, region, DescrError::LatLonState, "subregion ");
    }
  } else if (const char* slip = explain(country, place)) {
    ValidErr(state, SEV_WARNING, DescrError::LatLonValue, "%s", slip);
  } else if (!may_be_at_sea) {
    report_elsewhere(state, place, country, DescrError::LatLonCountry, "");
  }
}

}  // namespace quorl
