#include "record_utils/source_values/lat_lon_fix.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {
namespace {

enum class Word { axis, degree, minute, direction };
struct Replacement {
  std::string_view word, text;
  Word kind;
};
// In the order in which they are tried: longer ones before their beginnings.
constexpr Replacement kWords[] = {
    {"LONGITUDE", "LONG", Word::axis}, {"LONG.", "LONG", Word::axis},
    {"LONG", "LONG", Word::axis},      {"LON.", "LONG", Word::axis},
    {"LATITUDE", "LAT", Word::axis},   {"LAT.", "LAT", Word::axis},
    {"LAT", "LAT", Word::axis},        {"DEGREES", " ", Word::degree},
    {"DEGREE", " ", Word::degree},     {"DEG.", " ", Word::degree},
    {"DEG", " ", Word::degree},        {"MIN.", "'", Word::minute},
    {"MIN", "'", Word::minute},        {"SEC.", "''", Word::minute},
    {"SEC", "''", Word::minute},       {"NORTH", "N", Word::direction},
    {"SOUTH", "S", Word::direction},   {"EAST", "E", Word::direction},
    {"WEST", "W", Word::direction},    {"N", "N", Word::direction},
    {"S", "S", Word::direction},       {"E", "E", Word::direction},
    {"W", "W", Word::direction},
};

bool is_direction(char c) { return c == 'N' || c == 'S' || c == 'E' || c == 'W'; }

// "35,12" has a decimal comma, "35.1,120" has not.
bool CommaShouldBePeriod(std::string_view text, size_t comma) {
  if (comma == 0 || comma + 1 == text.size() || !is_digit(text[comma - 1]) ||
      !is_digit(text[comma + 1])) {
    return false;
  }
  size_t start = comma;
  while (start > 0 && is_digit(text[start - 1])) --start;
  return start == 0 || text[start - 1] != '.';
}

// In capitals, with letters that stand for digits and signs exchanged.
std::string clean_characters(std::string_view text) {
  std::string clean(text);
  for (size_t i = 0; i < text.size(); ++i) {
    const bool after_letter = i > 0 && is_letter(text[i - 1]);
    const bool before_letter = i + 1 < text.size() && is_letter(text[i + 1]);
    if (text[i] == 'O' && !after_letter) {
      clean[i] = '0';
    } else if ((text[i] == 'o' && i > 0 && !after_letter && !before_letter) || text[i] == '#') {
      clean[i] = ' ';
    } else if (text[i] == ',' && CommaShouldBePeriod(clean, i)) {
      clean[i] = '.';
    } else {
      clean[i] = to_upper(text[i]);
    }
  }
  return clean;
}

// The text with one spelling of everything, and the places where it may fall into two parts.
struct Normalised {
  std::string text;
  std::string_view behind;  // what follows the coordinates
  std::string::size_type axes[2], degrees[2], directions[2];
  int axis_count = 0, degree_count = 0, direction_count = 0;
  size_t comma = std::string::npos;  // splits the text
  bool comma_is_first = false;       // nothing before it told the axis

  void write_blank() {
    if (!text.empty() && text.back() != ' ') text += ' ';
  }
  bool note(size_t (&places)[2], int* count) {
    if (*count == 2) return false;
    places[(*count)++] = text.size();
    return true;
  }
  bool add_word(const Replacement& word) {
    switch (word.kind) {
      case Word::axis:
        if (!note(axes, &axis_count)) return false;
        break;
      case Word::direction:
        if (!note(directions, &direction_count)) return false;
        break;
      case Word::degree:
        if (text.ends_with(' ')) text.pop_back();
        if (!note(degrees, &degree_count)) return false;
        write_blank();
        return true;
      case Word::minute:
        if (text.ends_with(' ')) text.pop_back();
        break;
    }
    text += word.text;
    return true;
  }
};

std::optional<Normalised> normalise(std::string_view original) {
  const std::string clean = clean_characters(original);
  Normalised result;
  for (size_t at = 0; at < clean.size();) {
    const char c = clean[at];
    if (is_letter(c)) {
      const std::string_view rest = std::string_view(clean).substr(at);
      const auto* word = std::find_if(std::begin(kWords), std::end(kWords),
                                      [&](const auto& one) { return rest.starts_with(one.word); });
      if (word == std::end(kWords) || !result.add_word(*word)) return std::nullopt;
      at += word->word.size();
      continue;
    }
    if (c == ',') {
      if (result.axis_count == 2 || result.direction_count == 2) {
        result.behind = original.substr(at);
        break;
      }
      result.write_blank();
      const bool is_between = result.direction_count == 1 || result.axis_count == 0;
      if (is_between && result.comma == std::string::npos) {
        result.comma = result.text.size();
        result.comma_is_first = result.direction_count == 0;
      }
    } else if (c == ';' && at > 0 && at + 1 < clean.size() && is_digit(clean[at - 1]) &&
               is_digit(clean[at + 1])) {
      result.text += ':';
    } else if (is_space(c)) {
      result.write_blank();
    } else {
      if (c == '\'' && result.text.ends_with(' ')) result.text.pop_back();
      result.text += c;
    }
    ++at;
  }
  while (result.text.ends_with(' ')) result.text.pop_back();
  return result;
}

struct Part {
  double value = 0;
  char letter = 0;  // N, S, E, W, or 0 for none
  int precision = 0;
};

// Without blanks and punctuation around it, but for a sign.
std::string_view MakeToken(std::string_view text) {
  const auto is_junk = [](char c) { return !is_alphanumeric(c); };
  while (!text.empty() && is_junk(text.front()) && text.front() != '-') text.remove_prefix(1);
  while (text.size() > 1 && is_junk(text.back()) && text.back() != '\'') text.remove_suffix(1);
  return text;
}

std::optional<Part> parse_number(std::string_view part) {
  constexpr size_t kLongest = 60;
  if (part.empty() || part.size() > kLongest) return std::nullopt;
  if (std::ranges::any_of(part, is_letter)) return std::nullopt;  // "1E5" is no number here
  const std::string text(part);
  // Only degrees have a sign, and it is that of their minutes and seconds. A "-" before those
  // stands between two numbers.
  const double sign = text.front() == '-' ? -1 : 1;
  const auto is_sixtieth = [](double number) { return number >= 0 && number <= 60; };
  const auto is_right = [&](int end, double minutes, double seconds = 0) {
    return end == int(text.size()) && is_sixtieth(minutes) && is_sixtieth(seconds);
  };

  int a, b, c;
  for (const char* form : {"%d.%d.%d%n", "%d.%d.%d'%n"}) {
    int end = 0;
    if (std::sscanf(text.c_str(), form, &a, &b, &c, &end) == 3 && is_right(end, b, c)) {
      return Part{a + sign * b / 60.0 + sign * c / 3600.0, 0, 4};
    }
  }
  float x, y, z;
  for (const char* form :
       {"%f:%f:%f%n", "%f %f:%f%n", "%f %f %f%n", "%f %f'%f''%n", "%f %f'%f\"%n", "%f %f'%f%n",
        "%f %f'%f'%n", "%f'%f'%f%n", "%f'%f'%f'%n", "%f-%f-%f%n", "%f %f-%f%n"}) {
    int end = 0;
    if (std::sscanf(text.c_str(), form, &x, &y, &z, &end) == 3 && is_right(end, y, z)) {
      return Part{x + sign * y / 60.0 + sign * z / 3600.0, 0, 4};
    }
  }
  const size_t point = text.find('.');
  const int decimals = point == text.npos ? 0 : int(text.size() - point - 1);
  for (const char* form : {"%f %f%n", "%f:%f%n", "%f %f'%n", "%f'%f'%n", "%f'%f%n"}) {
    int end = 0;
    if (std::sscanf(text.c_str(), form, &x, &y, &end) == 2 && is_right(end, y)) {
      const int precision = 2 + decimals - (decimals > 0 && text.back() == '\'');
      return Part{x + sign * y / 60.0, 0, precision};
    }
  }
  double value;
  for (const char* form : {"%lf%n", "%lf'%n"}) {
    int end = 0;
    if (std::sscanf(text.c_str(), form, &value, &end) == 1 && end == int(text.size())) {
      return Part{value, 0, std::max(2, decimals)};
    }
  }
  return std::nullopt;
}

// A number with its direction before or behind it.
std::optional<Part> ParseFromDToken(std::string_view part) {
  part = MakeToken(part);
  char letter = 0;
  if (!part.empty() && is_direction(part.front())) {
    letter = part.front();
    part.remove_prefix(1);
  } else if (!part.empty() && is_direction(part.back())) {
    letter = part.back();
    part.remove_suffix(1);
  }
  auto number = parse_number(trimmed(part));
  if (number) number->letter = letter;
  return number;
}

// The same with the name of its axis.
std::optional<Part> ParseFromLToken(std::string_view part, bool is_latitude) {
  part = MakeToken(part);
  for (const std::string_view name : {"LAT", "LONG"}) {
    if (part.starts_with(name)) {
      part.remove_prefix(name.size());
    } else if (part.size() > name.size() && part.ends_with(name)) {
      part.remove_suffix(name.size());
    } else {
      continue;
    }
    is_latitude = name == "LAT";
    break;
  }
  auto number = ParseFromDToken(part);
  if (!number) return number;
  const char plus = is_latitude ? 'N' : 'E', minus = is_latitude ? 'S' : 'W';
  if (number->letter && number->letter != plus && number->letter != minus) return std::nullopt;
  if (!number->letter) number->letter = number->value < 0 ? minus : plus;
  number->value = std::abs(number->value);
  return number;
}

std::string MakeLatLonFromParts(Part first, Part second) {
  const auto is_latitude = [](char letter) { return letter == 'N' || letter == 'S'; };
  if (!first.letter) first.letter = is_latitude(second.letter) ? 'E' : 'N';
  if (!second.letter) second.letter = is_latitude(first.letter) ? 'E' : 'N';
  for (Part* part : {&first, &second}) {
    if (part->value < 0 && part->letter == 'N') part->letter = 'S';
    if (part->value < 0 && part->letter == 'E') part->letter = 'W';
    part->value = std::abs(part->value);
  }
  if (!is_latitude(first.letter)) std::swap(first, second);
  char text[200];
  std::snprintf(text, sizeof text, "%.*f %c %.*f %c", first.precision, first.value, first.letter,
                second.precision, second.value, second.letter);
  return text;
}

// Where the second part begins, and whether parts go by the names of axes.
struct Split {
  size_t place;
  bool by_axis;
};

std::optional<Split> find_split(const Normalised& found) {
  const std::string_view text = found.text;
  if (found.axis_count == 2) {
    // The names stand before their numbers, or behind.
    const size_t behind = found.axes[0] + (text.substr(found.axes[0]).starts_with("LONG") ? 4 : 3);
    return Split{found.axes[0] == 0 ? found.axes[1] : behind, true};
  }
  if (found.axis_count == 1) return std::nullopt;
  if (found.direction_count == 2) {
    return Split{found.directions[0] == 0 ? found.directions[1] : found.directions[0] + 1, false};
  }
  if (found.comma != std::string::npos) {
    // The blank in place of the last comma is gone.
    return Split{std::min(found.comma, text.size()), found.comma_is_first};
  }
  if (found.degree_count == 2) {
    const size_t blank = text.substr(0, found.degrees[1]).rfind(' ');
    // The first degrees must be what the text begins with.
    if (blank == text.npos || text.find(' ') != found.degrees[0]) return std::nullopt;
    return Split{blank + 1, false};
  }
  if (std::count(text.begin(), text.end(), ' ') == 1) return Split{text.find(' '), true};
  if (found.direction_count == 1 && found.directions[0] > 0 &&
      found.directions[0] + 1 < text.size()) {
    return Split{found.directions[0] + 1, false};
  }
  if (std::count(text.begin(), text.end(), ' ') == 0 &&
      std::count(text.begin(), text.end(), '-') == 1 && text.front() != '-') {
    return Split{text.find('-') + 1, true};
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> FixLatLonFormat(std::string_view text) {
  const auto normalised = normalise(text);
  const auto split = normalised ? find_split(*normalised) : std::nullopt;
  if (!split) return std::nullopt;
  const std::string_view whole = normalised->text;
  const std::string_view first = whole.substr(0, split->place), second = whole.substr(split->place);
  const auto a = split->by_axis ? ParseFromLToken(first, true) : ParseFromDToken(first);
  const auto b = split->by_axis ? ParseFromLToken(second, false) : ParseFromDToken(second);
  if (!a || !b) return std::nullopt;
  const auto is_latitude = [](const Part& part) {
    return part.letter == 'N' || part.letter == 'S';
  };
  if (a->letter && b->letter && is_latitude(*a) == is_latitude(*b)) return std::nullopt;
  return MakeLatLonFromParts(*a, *b) + std::string(normalised->behind);
}

}  // namespace quorl
