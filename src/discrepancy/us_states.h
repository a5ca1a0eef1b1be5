// The postal codes of the United States.
#pragma once

#include <array>

namespace quorl {

struct UsState {
  const char *code, *name;
};
inline constexpr std::array<UsState, 51> us_state_abbrev_fixes = {{
    {"AL", "Alabama"},        {"AK", "Alaska"},       {"AZ", "Arizona"},     {"AR", "Arkansas"},
    {"CA", "California"},     {"CO", "Colorado"},     {"CT", "Connecticut"}, {"DE", "Delaware"},
    {"FL", "Florida"},        {"GA", "Georgia"},      {"HI", "Hawaii"},      {"ID", "Idaho"},
    {"IL", "Illinois"},       {"IN", "Indiana"},      {"IA", "Iowa"},        {"KS", "Kansas"},
    {"KY", "Kentucky"},       {"LA", "Louisiana"},    {"ME", "Maine"},       {"MD", "Maryland"},
    {"MA", "Massachusetts"},  {"MI", "Michigan"},     {"MN", "Minnesota"},   {"MS", "Mississippi"},
    {"MO", "Missouri"},       {"MT", "Montana"},      {"NE", "Nebraska"},    {"NV", "Nevada"},
    {"NH", "New Hampshire"},  {"NJ", "New Jersey"},   {"NM", "New Mexico"},  {"NY", "New York"},
    {"NC", "North Carolina"}, {"ND", "North Dakota"}, {"OH", "Ohio"},        {"OK", "Oklahoma"},
    {"OR", "Oregon"},         {"PA", "Pennsylvania"}, {"PR", "Puerto Rico"}, {"RI", "Rhode Island"},
    {"SC", "South Carolina"}, {"SD", "South Dakota"}, {"TN", "Tennessee"},   {"TX", "Texas"},
    {"UT", "Utah"},           {"VT", "Vermont"},      {"VA", "Virginia"},    {"WA", "Washington"},
    {"WV", "West Virginia"},  {"WI", "Wisconsin"},    {"WY", "Wyoming"},
}};

const char* GetStateAbbreviation(const char* name);  // whatever its case; null for an unknown one

}  // namespace quorl
