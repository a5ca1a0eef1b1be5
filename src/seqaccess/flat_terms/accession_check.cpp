/*
 * Checks the form of accessions, not whether they exist. One scan takes letters, underscores and
 * digits off the front, compares their numbers with the permitted forms, and returns a fault code
 * with the text left over. The check with a version goes on from that rest, and the remaining
 * functions build on these two.
 */
#include "seqaccess/flat_terms/accession_check.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "objects/ids/seqid.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// The length of the run of such characters at the start, which is removed.
template <class Test>
int take_run(std::string_view* text, Test belongs) {
  // Stops at the first character that doesn't belong; the length may be 0, and the text is then
  // unchanged.
  const auto end = std::ranges::find_if_not(*text, belongs);
  const auto length = int(end - text->begin());
  text->remove_prefix(size_t(length));
  return length;
}

bool is_known_prefix(char first, char second) {
  // After N, X or Z the second letter must be in the list; apart from these only "AP" and "YP" are
  // known. "NM" passes, "NA" doesn't.
  if (first == 'N' || first == 'X' || first == 'Z') {
    return std::string_view("CGMPRSTWZ").find(second) != std::string_view::npos;
  }
  return (first == 'A' || first == 'Y') && second == 'P';
}

struct Check {
  int16_t fault;
  std::string_view rest;  // behind the accession
};

Check check_accession(const char* text) {
  constexpr size_t kLongest = 15;
  const std::string_view whole = text ? text : "";
  if (whole.empty()) return {ACCN_EMPTY, {}};
  // The limit is for the whole text, with a version or anything else behind the accession.
  if (whole.size() > kLongest) return {ACCN_TOO_LONG, {}};
  if (whole[0] < 'A' || whole[0] > 'Z') return {ACCN_NO_CAPITAL, {}};

  std::string_view rest = whole;
  // What follows "NZ_" is judged like an accession of its own: "NZ_CP012345" counts as 2 letters
  // and 6 digits.
  if (rest.starts_with("NZ_")) rest.remove_prefix(3);
  const int letters = take_run(&rest, is_letter);
  const int underscores = take_run(&rest, [](char c) { return c == '_'; });
  const int digits = take_run(&rest, is_digit);
  // A blank or a dot may follow the accession; the caller sees it in `rest`.
  const bool ends = rest.empty() || rest[0] == ' ' || rest[0] == '.';
  bool valid = false;
  if (underscores == 0) {
    // Pairs of letters and digits: "U12345" is {1, 5}, while "U123456" fits none.
    static constexpr std::pair<int, int> kForms[] = {{1, 5}, {2, 6}, {3, 5},
                                                     {4, 8}, {4, 9}, {5, 7}};
    valid = std::ranges::find(kForms, std::pair(letters, digits)) != std::end(kForms);
  } else if (underscores == 1 && letters == 2) {
    // "NM_000014" passes with 6 digits, "NM_0001" fails with 4. Two letters guarantee that
    // whole[1] is there.
    valid = (digits == 6 || digits == 8 || digits == 9) && is_known_prefix(whole[0], whole[1]);
  }
  return {ends && valid ? ACCN_VALID : ACCN_PATTERN, rest};
}

}  // namespace

int16_t ValidateAccn(const char* text) { return check_accession(text).fault; }

int16_t ValidateAccnDotVer(const char* text) {
  auto [fault, rest] = check_accession(text);
  if (fault != ACCN_VALID) return fault;
  if (rest.empty() || rest[0] != '.') return ACCN_NO_VERSION;
  rest.remove_prefix(1);
  // At least one digit must follow the dot: "U12345." has no version, and "U12345.2a" fails below
  // for what is behind it.
  if (take_run(&rest, is_digit) == 0) return ACCN_NO_VERSION;
  return rest.empty() || rest[0] == ' ' ? ACCN_VALID : ACCN_BEHIND_VERSION;
}

int16_t ValidateSeqID(const SeqId* id) {
  return id ? ValidateAccn(seqid_text(id, SEQID_TEXT_ACC_ONLY).c_str()) : int16_t{ACCN_EMPTY};
}

bool ValidateCompareQual(const char* text, bool has_international_accession) {
  // Also keeps null from the search below, as null is reported as ACCN_EMPTY.
  if (ValidateAccnDotVer(text) != ACCN_VALID) return false;
  // With the flag set, "NM_000014.1" is refused for its underscore and "U12345.1" passes.
  return !has_international_accession || !Qel_StringChr(text, '_');
}

}  // namespace quorl
