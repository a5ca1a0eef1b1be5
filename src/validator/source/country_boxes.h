// Where the countries and some of their regions lie.
#pragma once

namespace quorl {

extern const char* const kCountryBoxes;  // in the format of the file "country_lat_lon.txt"

}  // namespace quorl
