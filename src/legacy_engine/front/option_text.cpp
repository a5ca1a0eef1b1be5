/*
 * Reads command-line style text into search options in two passes. The first splits the text into
 * one optional value for each known letter and fails on anything malformed; the second applies the
 * values. Nothing is applied unless the whole text could be split, so an error leaves the options
 * as they were.
 */
#include "legacy_engine/front/option_text.h"

#include <algorithm>

#include "legacy_engine/core/options.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr std::string_view kOptionLetters = "GErqeWdyXZPAIvbYzcFsSpfwtgn";

void skip_spaces(std::string_view* text) {
  while (!text->empty() && is_space(text->front())) text->remove_prefix(1);
}

// A value in single quotes, or up to the next blank.
std::string take_value(std::string_view* text) {
  // The text must not be empty here. A quoted value may hold blanks or be empty, but no single
  // quote; without a closing quote it takes all the rest.
  const bool quoted = text->front() == '\'';
  if (quoted) text->remove_prefix(1);
  const auto ends = [quoted](char c) { return quoted ? c == '\'' : is_space(c); };
  const auto end = std::find_if(text->begin(), text->end(), ends);
  const std::string value(text->begin(), end);
  // The closing quote is dropped too, if there is one.
  text->remove_prefix(value.size() + (quoted && end != text->end()));
  return value;
}

template <class Number>
void set_number(Number* option, const std::string& value) {
  *option = number_of<Number>(value.c_str());
}

// Only the first letter counts, and everything else, an empty value included, is false.
bool is_true(const std::string& value) { return value.starts_with('T') || value.starts_with('t'); }

void set_option(QUORL_OptionsBlk* options, char letter, const std::string& value,
                OptionTextExtras* extras) {
  switch (letter) {
    case 'G':
      return set_number(&options->gap_open_cost, value);
    case 'E':
      return set_number(&options->gap_extend_cost, value);
    case 'r':
      return set_number(&options->match_score, value);
    case 'q':
      return set_number(&options->mismatch_score, value);
    case 'e':
      return set_number(&options->expect_value, value);
    case 'W':
      return set_number(&options->word_length, value);
    case 'y':
      return set_number(&options->ungapped_xdrop, value);
    case 'X':
      return set_number(&options->gapped_xdrop, value);
    case 'Z':
      return set_number(&options->final_xdrop, value);
    case 'A':
      return set_number(&options->two_hit_window, value);
    case 'I':
      return set_number(&options->max_subjects, value);
    case 'Y':
      return set_number(&options->search_space_override, value);
    case 'z':
      return set_number(&options->db_length_override, value);
    case 'c':
      return set_number(&options->pseudocount, value);
    case 's':
      return set_number(&options->ungapped_cutoff_s, value);
    case 'S':
      return set_number(&options->strands, value);
    case 'p':
      return set_number(&options->min_identity, value);
    case 'f':
      return set_number(&options->word_threshold, value);
    case 'd':
      extras->database = value;
      return;
    case 'P': {
      int32_t passes = 0;
      set_number(&passes, value);
      // One number sets two flags: 0 gives two_hit_only, 1 gives neither, and other values give
      // two_passes.
      options->two_passes = passes != 0 && passes != 1;
      options->two_hit_only = passes == 0;
      return;
    }
    case 'v':
      set_number(&extras->descriptions, value);
      options->max_subjects = std::max(options->max_subjects, extras->descriptions);
      return;
    case 'b':
      set_number(&extras->alignments, value);
      options->max_subjects = std::max(options->max_subjects, extras->alignments);
      return;
    case 'F':
      // The options own this string, so the old one is freed before a copy of the new one takes
      // its place.
      Qel_MemFree(options->filter_spec);
      options->filter_spec = Qel_StringSave(value.c_str());
      return;
    case 'w':
      set_number(&options->frame_shift_cost, value);
      // Giving a cost also turns the alignment on, even when the cost is 0.
      options->frame_shift_alignment = true;
      return;
    case 't':
      // The meaning depends on the kind of search, so `greedy` must be set before the text is
      // parsed.
      if (options->greedy) return set_number(&options->template_length, value);
      return set_number(&options->max_intron, value);
    case 'g':
      options->template_every_base = is_true(value);
      return;
    case 'n':
      options->greedy_dp_extension = is_true(value);
      return;
  }
}

}  // namespace

bool QuorlParseInputString(std::string_view text, std::string_view letters, OptionValues* values,
                           std::string* error) {
  const auto fail = [error](std::string message) {
    if (error) *error = std::move(message);
    return false;
  };
  // Letters that don't occur stay without a value, and their options keep what they had.
  values->assign(letters.size(), std::nullopt);
  for (skip_spaces(&text); !text.empty(); skip_spaces(&text)) {
    if (text.front() != '-') {
      return fail("Invalid input string started from \"" + std::string(text) + "\"");
    }
    // A lone dash at the end gives an empty letter, which is refused; so two characters are sure
    // to be there when they are removed below.
    const std::string letter(text.substr(1, 1));
    const size_t slot = letter.empty() ? std::string_view::npos : letters.find(letter);
    if (slot == std::string_view::npos) {
      return fail("Character '" + letter + "' is not a valid option");
    }
    text.remove_prefix(2);
    skip_spaces(&text);
    // The blank before a value is optional, so "-e10" equals "-e 10". A value may begin with a
    // dash, as in "-q -3". A repeated letter keeps its last value, and one at the very end of the
    // text without a value changes nothing.
    if (!text.empty()) (*values)[slot] = take_value(&text);
  }
  return true;
}

bool parse_quorl_options(QUORL_OptionsBlk* options, std::string_view text, std::string* error,
                         OptionTextExtras* extras) {
  OptionValues values;
  if (!options || !QuorlParseInputString(text, kOptionLetters, &values, error)) return false;
  // Stands in when the caller wants no extras. The letters v and b still raise the number of
  // subjects then.
  OptionTextExtras ignored;
  for (size_t i = 0; i < values.size(); ++i) {
    if (values[i]) set_option(options, kOptionLetters[i], *values[i], extras ? extras : &ignored);
  }
  return true;
}

}  // namespace quorl
