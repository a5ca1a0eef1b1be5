// Brings coordinates that people wrote in their own way into the form that sources have:
// "35 deg 30 min N, 120 deg 15 min W" becomes "35.50 N 120.25 W".
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace quorl {

// None when it isn't clear what is meant. Text behind the coordinates stays.
std::optional<std::string> FixLatLonFormat(std::string_view text);

}  // namespace quorl
