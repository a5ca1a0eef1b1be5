// Does the place where a sample was taken lie in the country that it names?
#pragma once

#include "validator/state.h"

namespace quorl {

void ValidateLatLon(ValidStruct* state, const char* text);  // its form and range
void compare_place_with_country(ValidStruct* state, const char* lat_lon, const char* country);

}  // namespace quorl
