// Coordinates as sources have them: "35.12 N 120.5 W".
#pragma once

namespace quorl {

// Out of range values count as the nearest pole or as 180 degrees; south and west are negative.
// False, and 0, for other texts.
bool ParseLatLon(const char* text, double* lat, double* lon);

struct LatLonForm {
  bool is_correct = false;  // exactly as it should be written
  bool lat_in_range = false, lon_in_range = false;
};
LatLonForm IsCorrectLatLonFormat(const char* text);

}  // namespace quorl
