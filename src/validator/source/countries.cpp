/*
 * Looks up country names and finds which country a place lies in. Names are cut at the colon and
 * searched in two sorted lists. Places are tested against boxes of degrees, which load_boxes reads
 * from text lines and files twice: by name, to test a known country, and by cell, to guess an
 * unknown one. Both indexes live in one shared object, reached through GetCtSetLatLonData, and the
 * names in the boxes point into it.
 */
#include "validator/source/countries.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/text/text.h"
#include "validator/data_files.h"
#include "validator/source/country_boxes.h"

namespace quorl {
namespace {

// Both lists are sorted without regard to case.
// clang-format off
constexpr const char* kCountries[] = {
    "Afghanistan", "Albania", "Algeria", "American Samoa", "Andorra", "Angola", "Anguilla",
    "Antarctica", "Antigua and Barbuda", "Arctic Ocean", "Argentina", "Armenia", "Aruba",
    "Ashmore and Cartier Islands", "Atlantic Ocean", "Australia", "Austria", "Azerbaijan",
    "Bahamas", "Bahrain", "Baker Island", "Bangladesh", "Barbados", "Bassas da India", "Belarus",
    "Belgium", "Belize", "Benin", "Bermuda", "Bhutan", "Bolivia", "Bosnia and Herzegovina",
    "Botswana", "Bouvet Island", "Brazil", "British Virgin Islands", "Brunei", "Bulgaria",
    "Burkina Faso", "Burundi", "Cambodia", "Cameroon", "Canada", "Cape Verde", "Cayman Islands",
    "Central African Republic", "Chad", "Chile", "China", "Christmas Island", "Clipperton Island",
    "Cocos Islands", "Colombia", "Comoros", "Cook Islands", "Coral Sea Islands", "Costa Rica",
    "Cote d'Ivoire", "Croatia", "Cuba", "Cyprus", "Czech Republic",
    "Democratic Republic of the Congo", "Denmark", "Djibouti", "Dominica", "Dominican Republic",
    "East Timor", "Ecuador", "Egypt", "El Salvador", "Equatorial Guinea", "Eritrea", "Estonia",
    "Ethiopia", "Europa Island", "Falkland Islands (Islas Malvinas)", "Faroe Islands", "Fiji",
    "Finland", "France", "French Guiana", "French Polynesia", "French Southern and Antarctic Lands",
    "Gabon", "Gambia", "Gaza Strip", "Georgia", "Germany", "Ghana", "Gibraltar", "Glorioso Islands",
    "Greece", "Greenland", "Grenada", "Guadeloupe", "Guam", "Guatemala", "Guernsey", "Guinea",
    "Guinea-Bissau", "Guyana", "Haiti", "Heard Island and McDonald Islands", "Honduras",
    "Hong Kong", "Howland Island", "Hungary", "Iceland", "India", "Indian Ocean", "Indonesia",
    "Iran", "Iraq", "Ireland", "Isle of Man", "Israel", "Italy", "Jamaica", "Jan Mayen", "Japan",
    "Jarvis Island", "Jersey", "Johnston Atoll", "Jordan", "Juan de Nova Island", "Kazakhstan",
    "Kenya", "Kerguelen Archipelago", "Kingman Reef", "Kiribati", "Kosovo", "Kuwait", "Kyrgyzstan",
    "Laos", "Latvia", "Lebanon", "Lesotho", "Liberia", "Libya", "Liechtenstein", "Lithuania",
    "Luxembourg", "Macau", "Macedonia", "Madagascar", "Malawi", "Malaysia", "Maldives", "Mali",
    "Malta", "Marshall Islands", "Martinique", "Mauritania", "Mauritius", "Mayotte", "Mexico",
    "Micronesia", "Midway Islands", "Moldova", "Monaco", "Mongolia", "Montenegro", "Montserrat",
    "Morocco", "Mozambique", "Myanmar", "Namibia", "Nauru", "Navassa Island", "Nepal",
    "Netherlands", "Netherlands Antilles", "New Caledonia", "New Zealand", "Nicaragua", "Niger",
    "Nigeria", "Niue", "Norfolk Island", "North Korea", "North Sea", "Northern Mariana Islands",
    "Norway", "Oman", "Pacific Ocean", "Pakistan", "Palau", "Palmyra Atoll", "Panama",
    "Papua New Guinea", "Paracel Islands", "Paraguay", "Peru", "Philippines", "Pitcairn Islands",
    "Poland", "Portugal", "Puerto Rico", "Qatar", "Republic of the Congo", "Reunion", "Romania",
    "Russia", "Rwanda", "Saint Helena", "Saint Kitts and Nevis", "Saint Lucia",
    "Saint Pierre and Miquelon", "Saint Vincent and the Grenadines", "Samoa", "San Marino",
    "Sao Tome and Principe", "Saudi Arabia", "Senegal", "Serbia", "Seychelles", "Sierra Leone",
    "Singapore", "Slovakia", "Slovenia", "Solomon Islands", "Somalia", "South Africa",
    "South Georgia and the South Sandwich Islands", "South Korea", "Spain", "Spratly Islands",
    "Sri Lanka", "Sudan", "Suriname", "Svalbard", "Swaziland", "Sweden", "Switzerland", "Syria",
    "Taiwan", "Tajikistan", "Tanzania", "Thailand", "Togo", "Tokelau", "Tonga",
    "Trinidad and Tobago", "Tromelin Island", "Tunisia", "Turkey", "Turkmenistan",
    "Turks and Caicos Islands", "Tuvalu", "Uganda", "Ukraine", "United Arab Emirates",
    "United Kingdom", "Uruguay", "USA", "Uzbekistan", "Vanuatu", "Venezuela", "Viet Nam",
    "Virgin Islands", "Wake Island", "Wallis and Futuna", "West Bank", "Western Sahara", "Yemen",
    "Zambia", "Zimbabwe"};
// CountryIsValid returns false for these but sets old_country. A name that also stood in
// kCountries would be found there first and count as current.
constexpr const char* kFormerCountries[] = {
    "Belgian Congo", "British Guiana", "Burma", "Czechoslovakia", "Korea", "Serbia and Montenegro",
    "Siam", "USSR", "Yugoslavia", "Zaire"};
// Matched with case, as the ending of a word. "Seawater" has its own entry because it ends in
// "water", not "Water"; "Chelsea" does not count as "Sea".
constexpr std::string_view kWaters[] = {
    "Bay", "Canal", "Channel", "Coastal", "Cove", "Estuary", "Fjord", "Freshwater", "Gulf",
    "Harbor", "Inlet", "Lagoon", "Lake", "Narrows", "Ocean", "Offshore", "Passage", "River", "Sea",
    "Seawater", "Sound", "Strait", "Water", "Waters"};
// clang-format on

constexpr auto kByName = [](const char* a, const char* b) { return Qel_StringICmp(a, b) < 0; };

// The list's own spelling, or null.
const char* find_name(std::span<const char* const> names, const std::string& name) {
  // lower_bound gives the first entry that does not sort before the name, which may be a different
  // one, hence the second comparison. In plain byte order "USA" would stand before "Uganda" and
  // the search could miss names.
  const auto found = std::lower_bound(names.begin(), names.end(), name.c_str(), kByName);
  return found != names.end() && Qel_StringICmp(*found, name.c_str()) == 0 ? *found : nullptr;
}

// "USA: Texas" gives "USA". Without a colon the text is kept up to 255 characters. Spaces are not
// trimmed, and null gives an empty string.
std::string country_part(const char* text) {
  const std::string_view all(text ? text : "");
  return std::string(all.substr(0, 255).substr(0, all.find(':')));
}

struct Box {
  const char* name;
  double west, south, east, north;
  bool holds(double lat, double lon) const {
    return west <= lon && lon <= east && south <= lat && lat <= north;
  }
};

struct NameOrder {
  bool operator()(const std::string& a, const std::string& b) const {
    return Qel_StringICmp(a.c_str(), b.c_str()) < 0;
  }
};

// The name in each box points at a key of by_name. Map nodes stay put when entries are added or
// the map is moved, but a copied Boxes would still point into the one it was copied from.
struct Boxes {
  std::map<std::string, std::vector<Box>, NameOrder> by_name;
  // By cells of ten degrees. The last box of a cell that holds a place names it, so small ones come
  // last.
  std::map<std::pair<int, int>, std::vector<Box>> by_cell;
};

constexpr int kDegreesPerCell = 10;
// Adding 200 keeps degrees from -180 up positive, so int() rounds down, not toward zero: -5 gives
// int(19.5) - 20 = -1 and 5 gives int(20.5) - 20 = 0. Otherwise both would share cell 0.
int LatLonDegreeToIndex(double degree) { return int((degree + 200) / kDegreesPerCell) - 20; }

bool is_on_earth(const Box& box) {
  return std::abs(box.west) <= 180 && std::abs(box.east) <= 180 && std::abs(box.south) <= 90 &&
         std::abs(box.north) <= 90;
}

void add_line(const std::string& line, Boxes* boxes) {
  std::istringstream fields(line);
  std::string name, code, field;
  if (!std::getline(fields, name, '\t') || !std::getline(fields, code, '\t')) return;
  if (Qel_StringHasNoText(name.c_str())) return;
  std::vector<double> numbers;
  while (std::getline(fields, field, '\t')) {
    char* end;
    const double number = std::strtod(field.c_str(), &end);
    if (end != field.c_str()) numbers.push_back(number);
  }
  // Four numbers make a box, and a shorter remainder is ignored. A name without numbers, such as
  // "Antarctica" in the system's own list, gets no box.
  for (size_t i = 0; i + 4 <= numbers.size(); i += 4) {
    Box box{nullptr, numbers[i], numbers[i + 1], numbers[i + 2], numbers[i + 3]};
    if (!is_on_earth(box)) continue;
    // The name is entered once a box has passed is_on_earth, so an entry has at least one box. A
    // repeated name adds to the same entry.
    const auto entry = boxes->by_name.try_emplace(name).first;
    box.name = entry->first.c_str();
    entry->second.push_back(box);
    // The box goes into each cell it touches, so a lookup needs just one. Afghanistan, 60.4 to
    // 74.9 by 29.3 to 38.5, fills x 6 to 7 and y 2 to 3.
    for (int x = LatLonDegreeToIndex(box.west); x <= LatLonDegreeToIndex(box.east); ++x) {
      for (int y = LatLonDegreeToIndex(box.south); y <= LatLonDegreeToIndex(box.north); ++y) {
        boxes->by_cell[{x, y}].push_back(box);
      }
    }
  }
}

Boxes load_boxes() {
  Boxes boxes;
  // The user's file replaces the system's own list; they are not merged.
  if (const auto lines = data_file_lines("country_lat_lon.txt")) {
    for (const std::string& line : *lines) add_line(line, &boxes);
  } else {
    std::istringstream own(kCountryBoxes);
    for (std::string line; std::getline(own, line);) add_line(line, &boxes);
  }
  for (auto& [cell, held] : boxes.by_cell) {
    // GuessCountryForLatLon takes the last box that holds the place, so the one starting furthest
    // east wins, and among equal west edges the one ending furthest west. "USA" and "USA: Alaska"
    // share a box, and the name, compared last, puts the region after the country.
    std::stable_sort(held.begin(), held.end(), [](const Box& a, const Box& b) {
      if (a.west != b.west) return a.west < b.west;
      if (a.east != b.east) return a.east > b.east;
      if (a.south != b.south) return a.south < b.south;
      if (a.north != b.north) return a.north > b.north;
      return kByName(a.name, b.name);
    });
  }
  return boxes;
}

SharedContents<Boxes> shared_boxes;

const Boxes& GetCtSetLatLonData() { return shared_boxes.get(load_boxes); }

// The span points into the shared boxes. It is empty for null or an unknown name.
std::span<const Box> boxes_of(const char* name) {
  const auto found = GetCtSetLatLonData().by_name.find(name ? name : "");
  return found == GetCtSetLatLonData().by_name.end() ? std::span<const Box>()
                                                     : std::span(found->second);
}

}  // namespace

std::span<const char* const> GetValidCountryList() { return kCountries; }

// "usa: Texas" matches "USA": valid, with bad_capitals set. "zaire" matches a former name: both
// flags are set and the result is false. Either flag pointer may be null.
bool CountryIsValid(const char* text, bool* old_country, bool* bad_capitals) {
  if (Qel_StringHasNoText(text)) return false;
  const std::string name = country_part(text);
  const char* legal = find_name(kCountries, name);
  const char* former = legal ? nullptr : find_name(kFormerCountries, name);
  const char* spelling = legal ? legal : former;
  if (former && old_country) *old_country = true;
  if (spelling && name != spelling && bad_capitals) *bad_capitals = true;
  return legal != nullptr;
}

const char* GetCorrectedCountryCapitalization(const char* text) {
  return find_name(kCountries, country_part(text));
}

bool IsCountryInLatLonList(const char* name) { return !boxes_of(name).empty(); }

bool TestLatLonForCountry(const char* name, double lat, double lon) {
  return std::ranges::any_of(boxes_of(name), [&](const Box& box) { return box.holds(lat, lon); });
}

// The key is longitude, then latitude, as add_line files it. The result points into the shared
// boxes and may be a region, such as "USA: Alaska".
const char* GuessCountryForLatLon(double lat, double lon) {
  const auto cell =
      GetCtSetLatLonData().by_cell.find({LatLonDegreeToIndex(lon), LatLonDegreeToIndex(lat)});
  if (cell == GetCtSetLatLonData().by_cell.end()) return nullptr;
  const char* name = nullptr;
  for (const Box& box : cell->second) {
    if (box.holds(lat, lon)) name = box.name;
  }
  return name;
}

bool CountryBoxesOverlap(const char* name, const char* other) {
  for (const Box& a : boxes_of(name)) {
    for (const Box& b : boxes_of(other)) {
      // Boxes meet when they overlap in both directions; touching edges count.
      if (b.west <= a.east && b.east >= a.west && b.south <= a.north && b.north >= a.south) {
        return true;
      }
    }
  }
  return false;
}

bool StringContainsBodyOfWater(const char* text) {
  std::string_view rest(text ? text : "");
  while (!rest.empty()) {
    const size_t end = std::min(rest.find_first_of(" ,:;"), rest.size());
    const std::string_view word = rest.substr(0, end);
    if (std::ranges::any_of(kWaters, [&](auto water) { return word.ends_with(water); })) {
      return true;
    }
    // The separator goes too, but after the last word end + 1 would pass the end, which
    // remove_prefix does not allow. The empty word between ":" and a space matches nothing.
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return false;
}

void forget_country_boxes() { shared_boxes.forget(); }

}  // namespace quorl
