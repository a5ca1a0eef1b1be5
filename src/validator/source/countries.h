// The names of countries, and the boxes of longitude and latitude that they lie in.
//
// A name may go on with a region: "USA: Texas". Boxes come from the user's file
// "country_lat_lon.txt", else from a list of the system's own. Comparisons ignore the case.
#pragma once

#include <span>

namespace quorl {

std::span<const char* const> GetValidCountryList();  // sorted
// Looks at the part before the first colon. The flags are set, never cleared.
bool CountryIsValid(const char* text, bool* old_country, bool* bad_capitals);
const char* GetCorrectedCountryCapitalization(const char* text);  // null for an unknown name

bool IsCountryInLatLonList(const char* name);
bool TestLatLonForCountry(const char* name, double lat, double lon);
const char* GuessCountryForLatLon(double lat, double lon);  // null when there is none
bool CountryBoxesOverlap(const char* name, const char* other);
// Does a word such as "Gulf" or "Sea" stand in the text?
bool StringContainsBodyOfWater(const char* text);
void forget_country_boxes();

}  // namespace quorl
