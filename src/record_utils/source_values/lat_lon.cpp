#include "record_utils/source_values/lat_lon.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string>

#include "runtime/text/text.h"

namespace quorl {
namespace {

// Digits behind the point of the number that the text begins with.
int GetPrecisionFromNumberString(const char* text) {
  text += std::strspn(text, "0123456789");
  return *text == '.' ? int(std::strspn(text + 1, "0123456789")) : 0;
}

}  // namespace

bool ParseLatLon(const char* text, double* lat, double* lon) {
  *lat = *lon = 0;
  double north, east;
  char ns, ew;
  if (Qel_StringHasNoText(text)) return false;
  if (std::sscanf(text, "%lf %c %lf %c", &north, &ns, &east, &ew) < 4) return false;
  if (north != north || east != east) return false;  // "nan"
  *lat = std::clamp(north, -90.0, 90.0) * (ns == 'S' ? -1 : 1);
  *lon = std::clamp(east, -180.0, 180.0) * (ew == 'W' ? -1 : 1);
  return true;
}

LatLonForm IsCorrectLatLonFormat(const char* text) {
  double lat, lon;
  char ns, ew;
  int length = 0;
  if (Qel_StringHasNoText(text)) return {};
  if (std::sscanf(text, "%lf %c %lf %c%n", &lat, &ns, &lon, &ew, &length) < 4) return {};
  if (text[length] || !std::strchr("NS", ns) || !std::strchr("EW", ew)) return {};
  const char* second = std::strchr(text, ' ');
  if (second) second = std::strchr(second + 1, ' ');
  if (!second) return {};

  // Written anew it must look the same: without signs, zeros in front, or other blanks.
  const int lat_precision = GetPrecisionFromNumberString(text),
            lon_precision = GetPrecisionFromNumberString(second + 1);
  char again[128];
  std::snprintf(again, sizeof again, "%.*f %c %.*f %c", lat_precision, lat, ns, lon_precision, lon,
                ew);
  const auto is_number = [](double value) { return value >= 0 && std::isfinite(value); };
  if (!is_number(lat) || !is_number(lon) || std::strcmp(again, text) != 0) return {};
  return {true, lat <= 90, lon <= 180};
}

}  // namespace quorl
