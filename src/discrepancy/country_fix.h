// Brings the countries of sources into the system's form: "Texas, USA" becomes "USA: Texas".
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace quorl {

// None when no country of the list is named, or several are.
std::optional<std::string> GetCountryFix(std::string_view text,
                                         std::span<const char* const> countries);
bool ContainsMultipleCountryNames(std::span<const char* const> countries, std::string_view text);

}  // namespace quorl
