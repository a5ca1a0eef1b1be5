/*
 * Builds, merges, checks and frees the records that say which filters are on, and converts them
 * from and to their short text. A filter is on when its pointer in SQuorlFilterOptions is set, and
 * that record owns the sub-records. Parsing starts with an empty record and reads letter by
 * letter; a filter's letter gives it fresh defaults, which the sub-options then replace. Merging
 * builds a separate record and leaves both inputs as they are. Whether a filter suits the program
 * is checked only by SQuorlFilterOptionsValidate, which the parser does not call.
 */
#include "search_core/engine/filter_options.h"

#include <cstdio>
#include <optional>
#include <sstream>
#include <string>
#include <string_view>

#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"

namespace quorl {
namespace {

constexpr char kSeparator = ';';
// Sub-options are cut to this many characters before they are read; what lies beyond, up to the
// separator, is dropped.
constexpr size_t kLongestSubOptions = 128;

std::string_view trimmed(std::string_view text, std::string_view blanks = " ") {
  // For " 10 32 2 " the first character kept is at 1 and the last at 7, which gives "10 32 2".
  // Text of blanks alone comes back empty, and the readers of DUST and SEG take that as a wish for
  // the defaults.
  const size_t first = text.find_first_not_of(blanks);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

// Exactly three numbers, as DUST and SEG take them; anything else is an error.
template <class First, class Rest>
bool read_three(std::string_view text, First& first, Rest& second, Rest& third) {
  std::istringstream in{std::string(text)};
  std::string more;
  // The last read has to fail: "10 32" lacks a number and "10 32 2 5" has one too many, and both
  // are refused. Numbers read before a failure stay in the fields, so the caller must discard the
  // record.
  return in >> first >> second >> third && !(in >> more);
}

// What follows a switch such as -d; none when the switch is not there.
std::optional<std::string_view> after_switch(std::string_view text, std::string_view name) {
  const size_t at = text.find(name);
  if (at == std::string_view::npos) return std::nullopt;
  text.remove_prefix(at + name.size());
  const size_t value = text.find_first_not_of(" \t");
  // The value runs to the end of the text, inner blanks included. A switch with nothing behind it
  // gives an empty value, which differs from a missing switch.
  return value == std::string_view::npos ? std::string_view() : text.substr(value);
}

// Default options for the filter, then the sub-options that follow its letter. False when they
// cannot be read.
bool read_dust(std::string_view text, SQuorlFilterOptions* options) {
  // The old record is freed first because SDustOptionsNew overwrites the pointer. A second D in
  // the same text thus starts from the defaults again, not from the numbers of the first.
  options->dust_options = SDustOptionsFree(options->dust_options);
  SDustOptionsNew(&options->dust_options);
  SDustOptions& dust = *options->dust_options;
  return text.empty() || read_three(text, dust.level, dust.window, dust.linker);
}

// Works like read_dust, but the second and third numbers may have fractions, as in "12 2.2 2.5".
bool read_seg(std::string_view text, SQuorlFilterOptions* options) {
  options->seg_options = SSegOptionsFree(options->seg_options);
  SSegOptionsNew(&options->seg_options);
  SSegOptions& seg = *options->seg_options;
  return text.empty() || read_three(text, seg.window, seg.locut, seg.hicut);
}

// Without -d the default database stays. All that follows the switch is the name, even with blanks
// inside.
void read_repeats(std::string_view text, SQuorlFilterOptions* options) {
  options->repeat_filter_options = SRepeatFilterOptionsFree(options->repeat_filter_options);
  SRepeatFilterOptionsNew(&options->repeat_filter_options);
  if (const auto database = after_switch(text, "-d")) {
    SRepeatFilterOptionsResetDB(&options->repeat_filter_options, std::string(*database).c_str());
  }
}

// A -d wins over a -t, which is then not looked at. With neither, the filter is on but has no
// source.
void read_window_masker(std::string_view text, SQuorlFilterOptions* options) {
  options->window_masker_options = SWindowMaskerOptionsFree(options->window_masker_options);
  SWindowMaskerOptionsNew(&options->window_masker_options);
  if (const auto database = after_switch(text, "-d")) {
    // Unlike for repeats, the name ends at the first blank. Without a blank, find_first_of gives
    // npos and the whole value is kept.
    const std::string name(database->substr(0, database->find_first_of(" \t")));
    SWindowMaskerOptionsResetDB(&options->window_masker_options, name.c_str());
  } else if (const auto taxid = after_switch(text, "-t")) {
    // Text that does not start with a number gives 0, which stands for no taxid.
    options->window_masker_options->taxid = std::atoi(std::string(*taxid).c_str());
  }
}

// Either a database or a taxid is enough. A merge drops a window masker that has neither.
bool has_source(const SWindowMaskerOptions* masker) {
  return masker && (masker->database || masker->taxid != 0);
}

// A value that equals the default counts as not set. With the usual level 20, a first of 20 and a
// second of 30 give 30, while 10 and 30 give 10. A default that was chosen on purpose can't be
// told from an untouched one.
template <class Value>
Value changed_or(Value first, Value second, Value usual) {
  return first == usual ? second : first;
}

// The fields of both, where both have the record; a copy of the only one; else null.
SDustOptions* merged(const SDustOptions* first, const SDustOptions* second) {
  if (!first || !second) return core_copy(first ? first : second, 1);
  SDustOptions* both = core_copy(first, 1);
  both->level = changed_or(first->level, second->level, kDustLevel);
  both->window = changed_or(first->window, second->window, kDustWindow);
  both->linker = changed_or(first->linker, second->linker, kDustLinker);
  return both;
}

// Decides field by field as well, so the window may come from one record and the cutoffs from the
// other.
SSegOptions* merged(const SSegOptions* first, const SSegOptions* second) {
  if (!first || !second) return core_copy(first ? first : second, 1);
  SSegOptions* both = core_copy(first, 1);
  both->window = changed_or(first->window, second->window, kSegWindow);
  both->locut = changed_or(first->locut, second->locut, kSegLocut);
  both->hicut = changed_or(first->hicut, second->hicut, kSegHicut);
  return both;
}

}  // namespace

int16_t SDustOptionsNew(SDustOptions** out) {
  if (!out) return 1;
  *out = core_new<SDustOptions>();
  **out = {kDustLevel, kDustWindow, kDustLinker};
  return 0;
}

SDustOptions* SDustOptionsFree(SDustOptions* options) {
  __sfree(&options);
  return nullptr;
}

int16_t SSegOptionsNew(SSegOptions** out) {
  if (!out) return 1;
  *out = core_new<SSegOptions>();
  **out = {kSegWindow, kSegLocut, kSegHicut};
  return 0;
}

SSegOptions* SSegOptionsFree(SSegOptions* options) {
  __sfree(&options);
  return nullptr;
}

int16_t SRepeatFilterOptionsNew(SRepeatFilterOptions** out) {
  if (!out) return 1;
  *out = core_new<SRepeatFilterOptions>();
  (*out)->database = core_text(kDefaultRepeatDatabase);
  return 0;
}

// The database name goes first, as it can be reached only through the record. Null is accepted,
// hence the test before the member is touched.
SRepeatFilterOptions* SRepeatFilterOptionsFree(SRepeatFilterOptions* options) {
  if (options) __sfree(&options->database);
  __sfree(&options);
  return nullptr;
}

// Creates the record if there is none, then replaces the name with a copy.
int16_t SRepeatFilterOptionsResetDB(SRepeatFilterOptions** options, const char* database) {
  if (!*options) SRepeatFilterOptionsNew(options);
  // The old name is released before the new one is copied, so `database` must not be the name that
  // this record holds already.
  __sfree(&(*options)->database);
  (*options)->database = core_text(database);
  return 0;
}

int16_t SWindowMaskerOptionsNew(SWindowMaskerOptions** out) {
  if (!out) return 1;
  *out = core_new<SWindowMaskerOptions>();
  return 0;
}

SWindowMaskerOptions* SWindowMaskerOptionsFree(SWindowMaskerOptions* options) {
  if (options) __sfree(&options->database);
  __sfree(&options);
  return nullptr;
}

// Follows the same steps as the reset for repeats and the same rule about the record's own name.
// The taxid of an existing record stays.
int16_t SWindowMaskerOptionsResetDB(SWindowMaskerOptions** options, const char* database) {
  if (!*options) SWindowMaskerOptionsNew(options);
  __sfree(&(*options)->database);
  (*options)->database = core_text(database);
  return 0;
}

// eDustRepeats turns on two filters, so the tests for dust and repeats are not exclusive. eEmpty
// matches none of them and leaves a record without filters.
int16_t SQuorlFilterOptionsNew(SQuorlFilterOptions** out, EFilterOptions kind) {
  if (!out) return 1;
  auto* options = *out = core_new<SQuorlFilterOptions>();
  if (kind == eSeg) SSegOptionsNew(&options->seg_options);
  if (kind == eDust || kind == eDustRepeats) SDustOptionsNew(&options->dust_options);
  if (kind == eRepeats || kind == eDustRepeats) {
    SRepeatFilterOptionsNew(&options->repeat_filter_options);
  }
  return 0;
}

SQuorlFilterOptions* SQuorlFilterOptionsFree(SQuorlFilterOptions* options) {
  if (!options) return nullptr;
  SDustOptionsFree(options->dust_options);
  SSegOptionsFree(options->seg_options);
  SRepeatFilterOptionsFree(options->repeat_filter_options);
  SWindowMaskerOptionsFree(options->window_masker_options);
  __sfree(&options);
  return nullptr;
}

int16_t SQuorlFilterOptionsMerge(SQuorlFilterOptions** out, const SQuorlFilterOptions* first,
                                 const SQuorlFilterOptions* second) {
  *out = nullptr;
  if (!first && !second) return 0;
  // Stands in for a missing input, so that the rest need not test for null. Its null pointers read
  // as filters that are off.
  constexpr SQuorlFilterOptions kNone = {};
  const SQuorlFilterOptions& a = first ? *first : kNone;
  const SQuorlFilterOptions& b = second ? *second : kNone;
  auto* both = *out = core_new<SQuorlFilterOptions>();
  both->mask_at_hash = a.mask_at_hash || b.mask_at_hash;
  both->dust_options = merged(a.dust_options, b.dust_options);
  both->seg_options = merged(a.seg_options, b.seg_options);

  // Here the second input wins if it names a database, the reverse of the DUST and SEG fields,
  // where the first one's changes win.
  const SRepeatFilterOptions* repeats = b.repeat_filter_options && b.repeat_filter_options->database
                                            ? b.repeat_filter_options
                                            : a.repeat_filter_options;
  // The second test keeps the filter on when only the second input has it and names no database.
  // The merged record then has none either, and not the default.
  if (repeats || b.repeat_filter_options) {
    SRepeatFilterOptionsResetDB(&both->repeat_filter_options,
                                repeats ? repeats->database : nullptr);
  }
  // The second input wins as a whole if it has a source: database and taxid are taken from one
  // record, never mixed.
  const SWindowMaskerOptions* masker =
      has_source(b.window_masker_options) ? b.window_masker_options : a.window_masker_options;
  if (has_source(masker)) {
    SWindowMaskerOptionsResetDB(&both->window_masker_options, masker->database);
    both->window_masker_options->taxid = masker->taxid;
  }
  return 0;
}

// A record with mask_at_hash alone counts as no filtering, since there is nothing to mask with.
bool SQuorlFilterOptionsNoFiltering(const SQuorlFilterOptions* options) {
  return !options || (!options->dust_options && !options->seg_options &&
                      !options->repeat_filter_options && !options->window_masker_options);
}

bool SQuorlFilterOptionsMaskAtHash(const SQuorlFilterOptions* options) {
  return options && options->mask_at_hash;
}

// Stops at the first objection, so at most one message is written. Null options bring only a
// warning, yet the status is not 0.
int16_t SQuorlFilterOptionsValidate(QuorlProgramNumber program, const SQuorlFilterOptions* options,
                                    Quorl_Message** message_out) {
  const auto refuse = [&](int32_t severity, int16_t status, const char* text) {
    Quorl_MessageWrite(message_out, severity, -1, text);
    return status;
  };
  if (!options) {
    return refuse(kMessageWarning, kStatusInvalidArgument,
                  "SQuorlFilterOptionsValidate: NULL filter_options");
  }
  if (const SRepeatFilterOptions* repeats = options->repeat_filter_options) {
    if (program != kQuorln) {
      return refuse(kMessageError, kStatusOptionNotForProgram,
                    "SQuorlFilterOptionsValidate: Repeat filtering only supported with quorln");
    }
    // An empty name is refused like a missing one. Parsing "R -d" leads here, as the switch
    // replaces the default name with an empty one.
    if (!repeats->database || !*repeats->database) {
      return refuse(
          kMessageError, kStatusInvalidArgument,
          "SQuorlFilterOptionsValidate: No repeat database specified for repeat filtering");
    }
  }
  if (options->dust_options && program != kQuorln) {
    return refuse(kMessageError, kStatusOptionNotForProgram,
                  "SQuorlFilterOptionsValidate: Dust filtering only supported with quorln");
  }
  // SEG and DUST are opposites: quorln refuses the first, and all other programs refuse the
  // second.
  if (options->seg_options && program == kQuorln) {
    return refuse(kMessageError, kStatusOptionNotForProgram,
                  "SQuorlFilterOptionsValidate: SEG filtering is not supported with quorln");
  }
  return 0;
}

int16_t QuorlFilteringOptionsFromString(QuorlProgramNumber program, const char* text,
                                        SQuorlFilterOptions** out, Quorl_Message** message_out) {
  *out = nullptr;
  // Made before the test for "F", so that "F", empty text and null all give the caller a record
  // without filters, which it has to free.
  SQuorlFilterOptionsNew(out, eEmpty);
  std::string_view rest = text ? text : "";
  if (rest == "F" || rest == "f") return 0;

  SQuorlFilterOptions* options = *out;
  // Takes the text up to the separator and moves `rest` behind it. From " 10 32 2;m" it drops 9
  // characters and leaves "m". The last part may lack a separator; the limit then keeps the step
  // within the text.
  const auto take_sub_options = [&rest] {
    const std::string_view part = rest.substr(0, rest.find(kSeparator));
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    return trimmed(part.substr(0, kLongestSubOptions));
  };
  while (!rest.empty()) {
    const char filter = rest.front();
    rest.remove_prefix(1);
    std::string_view sub_options;
    bool readable = true;
    switch (filter) {
      case 'L':
      case 'T':
        // These letters take no sub-options, so reading goes on right behind them and can't fail
        // here. The program decides which filter they mean.
        readable = program == kQuorln ? read_dust("", options) : read_seg("", options);
        break;
      case 'D':
        sub_options = take_sub_options();
        readable = read_dust(sub_options, options);
        break;
      case 'S':
        sub_options = take_sub_options();
        readable = read_seg(sub_options, options);
        break;
      case 'R':
        read_repeats(take_sub_options(), options);
        break;
      case 'W':
        read_window_masker(take_sub_options(), options);
        break;
      case 'm':
        options->mask_at_hash = true;
        break;
      // Skips the separators left behind by L, T and m, along with blanks and unknown letters. An
      // F within longer text ends up here too and turns nothing off.
      default:
        break;
    }
    // Filters read so far are given up as well: the whole record is freed and the caller gets null
    // with status 1. The message quotes the sub-options after trimming and cutting.
    if (!readable) {
      const std::string message = "Error parsing filter string: " + std::string(sub_options);
      Quorl_MessageWrite(message_out, kMessageError, -1, message.c_str());
      *out = SQuorlFilterOptionsFree(options);
      return 1;
    }
  }
  return 0;
}

// Null options and options without any output both give "F".
char* QuorlFilteringOptionsToString(const SQuorlFilterOptions* options) {
  if (!options) return core_text("F");
  std::string text;
  char numbers[64];
  if (const SDustOptions* dust = options->dust_options) {
    const bool usual =
        dust->level == kDustLevel && dust->window == kDustWindow && dust->linker == kDustLinker;
    std::snprintf(numbers, sizeof numbers, "D %d %d %d;", dust->level, dust->window, dust->linker);
    // Usual values shorten to "L;", which SEG uses as well. Reading it back needs the same program
    // to arrive at the same filter.
    text += usual ? "L;" : numbers;
  }
  if (const SSegOptions* seg = options->seg_options) {
    const bool usual =
        seg->window == kSegWindow && seg->locut == kSegLocut && seg->hicut == kSegHicut;
    std::snprintf(numbers, sizeof numbers, "S %d %1.1f %1.1f;", seg->window, seg->locut,
                  seg->hicut);
    text += usual ? "L;" : numbers;
  }
  if (const SRepeatFilterOptions* repeats = options->repeat_filter_options) {
    text += repeats->database ? "R -d " + std::string(repeats->database) + ";" : "R;";
  }
  if (const SWindowMaskerOptions* masker = options->window_masker_options) {
    // The taxid comes before the database here, while the parser prefers -d; a record that holds
    // both is written with its taxid alone. One with neither adds no text.
    if (masker->taxid != 0) {
      text += "W -t " + std::to_string(masker->taxid) + ";";
    } else if (masker->database) {
      text += "W -d " + std::string(masker->database) + ";";
    }
  }
  // Must come before the "m;" is added, so that masking without a filter is written as "F" and not
  // as a lone "m;".
  if (text.empty()) return core_text("F");
  if (options->mask_at_hash) text += "m;";
  return core_text(text.c_str());
}

}  // namespace quorl
