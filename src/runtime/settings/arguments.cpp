/*
 * Fills a program's table of options from the command line. Qel_GetArgs clears the table, then
 * fill() checks the types, sets the defaults and hands over to parse(), which finds each option by
 * its letter and stores its value through set_value(). Problems are posted where they are found
 * and come back as false, upon which Qel_GetArgs frees the texts again. After success the texts
 * belong to the table until Qel_FreeArgs.
 */
#include "runtime/settings/arguments.h"

#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "runtime/errors/error_post.h"
#include "runtime/memory.h"
#include "runtime/settings/command_line.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

// Indexed by Arg::type, so the order must follow the type constants.
constexpr const char* kTypeNames[] = {"",        "T/F",      "Integer", "Real",    "String",
                                      "File In", "File Out", "Data In", "Data Out"};

// Text after the number is ignored, as are blanks before it.
std::optional<int32_t> read_integer(const char* text) {
  char* end;
  errno = 0;
  const long value = std::strtol(text, &end, 10);
  // No digits, or a value beyond 32 bits such as 3000000000, gives nothing rather than a cut
  // number.
  if (end == text || errno == ERANGE || value != static_cast<int32_t>(value)) return std::nullopt;
  return static_cast<int32_t>(value);
}

std::optional<double> read_real(const char* text) {
  char* end;
  const double value = std::strtod(text, &end);
  // strtod also reads "inf" and "nan", and overflows to infinity; none of these is accepted.
  if (end == text || !std::isfinite(value)) return std::nullopt;
  return value;
}

template <class Number>
bool is_in_range(Number value, std::optional<Number> (*read)(const char*), const Arg& option) {
  // Both bounds are inclusive. One that is absent or unreadable doesn't restrict the value.
  const auto from = option.from ? read(option.from) : std::nullopt;
  const auto to = option.to ? read(option.to) : std::nullopt;
  return !(from && value < *from) && !(to && value > *to);
}

void set_text(Arg& option, const char* text) {
  // A given value replaces the default, whose text is freed here. So strvalue must be null or a
  // block of its own.
  Qel_MemFree(option.strvalue);
  option.strvalue = Qel_StringSave(text);
}

void set_default(Arg& option) {
  const char* text = option.defaultvalue;
  // Defaults are not checked against the range, and a number that can't be read becomes 0.
  switch (option.type) {
    case kArgBoolean:
      option.intvalue = to_upper(text[0]) == 'T';
      break;
    case kArgInteger:
      option.intvalue = read_integer(text).value_or(0);
      break;
    case kArgReal:
      option.floatvalue = read_real(text).value_or(0);
      break;
    default:
      set_text(option, text);
  }
}

// An option such as -v -v -v, whose value is how often it was given.
bool counts_repeats(const Arg& option) {
  // With default "0" and range "0" to "3", -v -v -v gives 3 and a fourth -v is refused. An upper
  // bound of 1 leaves a plain switch.
  return option.defaultvalue && option.from && option.to &&
         read_integer(option.defaultvalue) == 0 && read_integer(option.from) == 0 &&
         read_integer(option.to).value_or(0) >= 2;
}

bool set_boolean(Arg& option, const char* text) {
  const char first = to_upper(text[0]);
  // The first letter alone decides, so "true" and "T" are the same. No text at all means that the
  // option stood by itself.
  if (first == 'T' || first == 'F') {
    option.intvalue = first == 'T';
  } else if (first) {
    post_error("", SEV_ERROR, 0, 0, "%s [%s] must be one of {'T', 't', 'F', 'f'} or omitted",
               option.prompt, text);
    return false;
  } else if (!counts_repeats(option)) {
    // A plain switch may be repeated; it stays 1.
    option.intvalue = 1;
  } else if (option.intvalue < *read_integer(option.to)) {
    // The count starts from the 0 that set_default made of the default "0". counts_repeats has
    // already found `to` readable, so its value is there.
    ++option.intvalue;
  } else {
    post_error("", SEV_ERROR, 0, 0, "%s allowed no more than %s times", option.prompt, option.to);
    return false;
  }
  return true;
}

// What stands behind a number counts for nothing: 0,001 is 0.
void warn_of_rest(const Arg& option, const char* text) {
  char* rest;
  const double value =
      option.type == kArgReal ? std::strtod(text, &rest) : std::strtol(text, &rest, 10);
  // Blanks after the number are no reason for a warning.
  if (Qel_StringHasNoText(rest)) return;
  const int16_t level = ErrSetMessageLevel(SEV_WARNING);  // programs show them a little later
  post_error("", SEV_WARNING, 0, 0, "-%c %s is read as %.15g", option.tag, text, value);
  ErrSetMessageLevel(level);
}

bool set_value(Arg& option, const char* text) {
  bool is_good = true;
  if (option.type == kArgBoolean) {
    return set_boolean(option, text);
  } else if (option.type == kArgInteger) {
    const auto value = read_integer(text);
    is_good = value && is_in_range(*value, read_integer, option);
    // Stored even when it is out of range; the false result then makes Qel_GetArgs reset the
    // table.
    option.intvalue = value.value_or(0);
  } else if (option.type == kArgReal) {
    const auto value = read_real(text);
    is_good = value && is_in_range(*value, read_real, option);
    option.floatvalue = value.value_or(0);
  } else {
    set_text(option, text);
  }
  if (!is_good) {
    post_error("", SEV_ERROR, 0, 0, "%s [%s] is bad or out of range [%s to %s]", option.prompt,
               text, option.from ? option.from : "?", option.to ? option.to : "?");
  } else if (option.type == kArgInteger || option.type == kArgReal) {
    warn_of_rest(option, text);
  }
  return is_good;
}

// An argument after an option is its value unless it looks like the next option. A number may
// begin with a minus.
bool is_value(const Arg& option, const char* argument) {
  if (argument[0] != '-') return true;
  const bool is_number = option.type == kArgInteger || option.type == kArgReal;
  // So -5 and -.5 can follow a numeric option, while after a text option -5 is taken for the next
  // option.
  return is_number && (argument[1] == '.' || is_digit(argument[1]));
}

void print_usage(const char* banner, std::span<const Arg> table) {
  std::printf("\n%s   arguments:\n\n", banner);
  for (const Arg& option : table) {
    std::printf("  -%c  %s [%s]%s\n", option.tag, option.prompt, kTypeNames[option.type],
                option.optional ? "  Optional" : "");
    if (option.defaultvalue) std::printf("    default = %s\n", option.defaultvalue);
    // For the data types `from` holds the name of a type, not a lower bound.
    if (option.type >= kArgDataIn) {
      if (option.from) std::printf("    Data Type = %s\n", option.from);
    } else if (option.type <= kArgReal && (option.from || option.to)) {
      std::printf("    range from %s to %s\n", option.from ? option.from : "?",
                  option.to ? option.to : "?");
    }
  }
  std::printf("\n");
  std::fflush(stdout);
}

bool parse(std::span<char*> arguments, std::span<Arg> table, std::vector<bool>& resolved) {
  // Argument 0 is the program's name.
  for (size_t at = 1; at < arguments.size(); ++at) {
    const char* argument = arguments[at];
    if (argument[0] != '-') {
      post_error("", SEV_ERROR, 0, 0,
                 "Arguments must start with '-' (the offending argument #%d was: '%s')",
                 static_cast<int>(at), argument);
      return false;
    }
    size_t entry = 0;
    while (entry < table.size() && table[entry].tag != argument[1]) ++entry;
    if (entry == table.size()) {
      post_error("", SEV_ERROR, 0, 0, "Invalid argument: %s", argument);
      return false;
    }
    Arg& option = table[entry];
    // The value may be joined to the letter, as in -e10, or be the next argument, as in -e 10,
    // which is then skipped as an option.
    const char* value = argument + 2;
    if (!*value && at + 1 < arguments.size() && is_value(option, arguments[at + 1])) {
      value = arguments[++at];
    }
    // Only a boolean may stand without a value. An empty argument, as in -d "", counts as none.
    if (!*value && option.type != kArgBoolean) {
      post_error("", SEV_ERROR, 0, 0, "No argument value given for %s", option.prompt);
      return false;
    }
    resolved[entry] = true;
    if (!set_value(option, value)) return false;
  }

  bool is_complete = true;
  // Goes on after the first gap, so that one run names every option that is missing.
  for (size_t entry = 0; entry < table.size(); ++entry) {
    if (resolved[entry] || table[entry].optional) continue;
    post_error("", SEV_ERROR, 0, 0, "%s was not given an argument", table[entry].prompt);
    is_complete = false;
  }
  return is_complete;
}

// True when the program may run.
bool fill(const char* banner, std::span<Arg> table) {
  // Marks the entries that have a default or were given, so that parse() can tell what is missing.
  std::vector<bool> resolved(table.size());
  bool needs_arguments = false;
  for (size_t entry = 0; entry < table.size(); ++entry) {
    Arg& option = table[entry];
    // Checked before anything else, because print_usage uses the type as an index.
    if (option.type < kArgBoolean || option.type > kArgDataOut) {
      post_error("", SEV_ERROR, 0, 0, "Invalid Arg->type in %s", option.prompt);
      return false;
    }
    if (option.defaultvalue) {
      set_default(option);
      resolved[entry] = true;
    } else if (!option.optional) {
      needs_arguments = true;
    }
  }

  const std::span arguments(Qel_GetArgv(), static_cast<size_t>(Qel_GetArgc()));
  // Without arguments the program runs on its defaults, unless a required option has none: then
  // the user sees the usage.
  if (arguments.size() < 2) {
    if (needs_arguments) print_usage(banner, table);
    return !needs_arguments;
  }
  // A single character, such as a lone "-", asks for help too, but only as the first argument.
  if (std::strlen(arguments[1]) == 1 || std::strcmp(arguments[1], "--help") == 0) {
    print_usage(banner, table);
    return false;
  }
  return parse(arguments, table, resolved);
}

}  // namespace

bool Qel_GetArgs(const char* banner, int16_t count, Arg* table) {
  if (Qel_StringHasNoText(static_cast<const char*>(Qel_GetAppProperty("ProgramName")))) {
    // A name that is already set is kept. Otherwise the banner takes its place, and the property's
    // former value is freed.
    Qel_MemFree(Qel_SetAppProperty("ProgramName", Qel_StringSave(banner)));
  }
  if (!table || count < 1) return false;
  const std::span options(table, static_cast<size_t>(count));
  // Cleared before anything can fail, since set_text and Qel_FreeArgs free whatever strvalue
  // holds.
  for (Arg& option : options) {
    option.floatvalue = 0;
    option.intvalue = 0;
    option.strvalue = nullptr;
  }
  if (fill(banner, options)) return true;
  Qel_FreeArgs(count, table);
  return false;
}

bool Qel_GetArgsSilent(const char* banner, int16_t count, Arg* table) {
  return Qel_GetArgs(banner, count, table);
}

bool Qel_FreeArgs(int16_t count, Arg* table) {
  for (int16_t i = 0; i < count; ++i) {
    Arg& option = table[i];
    // Stops where fill() stopped too, so after its failure the entries behind this one hold no
    // text yet.
    if (option.type < kArgBoolean || option.type > kArgDataOut) return false;
    option.intvalue = 0;
    option.floatvalue = 0;
    Qel_MemFree(option.strvalue);
    // Null again, so that a second call frees nothing twice.
    option.strvalue = nullptr;
  }
  return true;
}

}  // namespace quorl
