/*
 * Turns single fields of a citation into short pieces of text that the writers of journal lines
 * and remarks join together. Missing fields mostly give an empty string, so that callers can
 * append a piece without testing it first. Page ranges take the longest path: completed_pages
 * reads both sides with read_page, lets complete_range fill in the second from the first, and
 * writes them back in the order they had. FixPages falls back to the original wording when that
 * fails. No state is kept between calls.
 */
#include "flatfile/citation/citation_parts.h"

#include <algorithm>

#include "flatfile/text/flat_text.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// One side of a range of pages: "A123", "123A" or "123".
struct PageNumber {
  // The digits stay text, so a long number can't overflow and its leading zeros survive.
  std::string letters, digits;
};

// Takes one page off the front of the text and leaves the rest to the caller. Blanks are skipped
// while digits are read, so "12 3" gives "123".
PageNumber read_page(std::string_view& text, bool digits_first) {
  PageNumber page;
  const auto read = [&](std::string& to, bool digits) {
    while (!text.empty() &&
           (text.front() == ' ' || (digits ? is_digit(text.front()) : is_letter(text.front())))) {
      if (!digits || text.front() != ' ') to += text.front();
      text.remove_prefix(1);
    }
  };
  read(digits_first ? page.digits : page.letters, digits_first);
  read(digits_first ? page.letters : page.digits, !digits_first);
  return page;
}

bool is_smaller(const std::string& a, const std::string& b) {
  // Compares numbers as text: the shorter one is smaller, so "99" comes before "100", and equal
  // lengths compare digit by digit.
  return a.size() != b.size() ? a.size() < b.size() : a < b;
}

// Completes the second page from the first; false when they don't go together.
bool complete_range(const PageNumber& first, PageNumber& second) {
  // The second page may lack digits only when the first has letters, as in "12A-C", which becomes
  // "12A-12C".
  if (first.digits.empty() || (second.digits.empty() && first.letters.empty())) return false;
  if (second.letters.empty()) {
    second.letters = first.letters;
  } else if (first.letters.empty()) {
    return false;
  } else if (first.letters != second.letters &&
             (first.letters.size() != 1 || second.letters.size() != 1 ||
              second.letters < first.letters)) {
    return false;
  }
  if (second.digits.empty()) second.digits = first.digits;
  if (second.digits.size() < first.digits.size()) {
    // The missing leading digits come from the first page: for "123-45" the "1" is put in front,
    // which gives "145". For "128-5" the result is "125", and the test below refuses it as smaller
    // than "128".
    second.digits.insert(0, first.digits, 0, first.digits.size() - second.digits.size());
  }
  return !is_smaller(second.digits, first.digits);
}

int32_t GetKxbbsqNumber(const SeqId* ids) {  // the last one; 0 for none
  int32_t number = 0;
  for (const SeqId& id : each(ids)) {
    if (id.choice == SEQID_KXBBSQ) number = id.data.int_value;
  }
  return number;
}

}  // namespace

std::string year_of(const Date* date) {
  if (!date) return "";
  // A structured date counts its years from 1900, so 101 gives "2001", and 0 means that there is
  // no year. Other dates give the first four characters of their text.
  if (date->kind == DATE_STD) return date->year ? std::to_string(date->year + 1900) : "";
  return std::string(view(date->str).substr(0, 4));
}
std::string in_parentheses(const std::string& year) { return year.empty() ? "" : "(" + year + ")"; }
std::string with_blank(const std::string& text) { return text.empty() ? "" : " " + text; }

bool is_unpublished(const Imprint& imprint) {
  return imprint.prepub == PREPUB_SUBMITTED || imprint.prepub == PREPUB_OTHER;
}

std::string DoSup(const Imprint& imprint) {
  std::string text;
  if (has_text(view(imprint.part_sup))) text = " " + std::string(imprint.part_sup);
  const bool has_issue = has_text(view(imprint.issue)),
             has_part = has_text(view(imprint.part_supi));
  if (has_issue || has_part) {
    text += " (";
    if (has_issue) text += imprint.issue;
    // Each part brings its own blank: issue "3" with part "Pt 1" gives " (3 Pt 1)".
    if (has_part) text += " " + std::string(imprint.part_supi);
    text += ")";
  }
  return text;
}

std::string upper_title(const CitBook& book) {
  // Works on a copy, because the letters are changed in place and the record must stay as it is.
  std::string title(book.title ? view(record_of<char>(book.title)) : std::string_view());
  Qel_StringUpper(title.data());
  return title;
}

// The text comes in with the names and grows part by part. Without names, street "1 Main St", city
// "Boston", sub "MA" and country "USA" give "1 Main St; Boston, MA;" and then "USA;" on a new
// line.
std::string patent_address(const Affil* affiliation, std::string text, char between) {
  if (!affiliation) return text;
  const auto add = [&](const char* part, const char* end) {
    if (!has_text(view(part))) return false;
    if (!text.empty()) text += between;
    text += part + std::string(end);
    return true;
  };
  const bool is_structured = affiliation->choice != AFFIL_STR;
  if (has_text(view(affiliation->affil))) {
    text += std::string(affiliation->affil) + (is_structured ? ";" : "");
  }
  // An unstructured address is all in the one field, so the others aren't looked at.
  if (!is_structured) return text;
  add(affiliation->street, ";");
  add(affiliation->div, ";");
  const bool has_city = add(affiliation->city, "");
  if (has_text(view(affiliation->sub))) {
    if (has_city) {
      text += ", " + std::string(affiliation->sub);
    } else {
      add(affiliation->sub, "");
    }
  }
  if (has_text(view(affiliation->country))) text += ";\n" + std::string(affiliation->country) + ";";
  return text;
}

bool begins_with(std::string_view text, std::string_view beginning) {
  // The length is tested first so that the comparison can't read past the end of the view.
  return text.size() >= beginning.size() &&
         Qel_StringNICmp(text.data(), beginning.data(), static_cast<ptrdiff_t>(beginning.size())) ==
             0;
}

bool is_not_yet_published(std::string_view text) {
  constexpr std::string_view kStates[] = {"unpublished", "submitted", "in press",
                                          "to be published"};
  return std::ranges::any_of(kStates,
                             [&](std::string_view state) { return begins_with(text, state); });
}

bool is_staff_note(std::string_view comment) {
  constexpr std::string_view kNotes[] = {
      "full automatic",        "full staff_review",        "full staff_entry",
      "simple staff_review",   "simple staff_entry",       "simple automatic",
      "unannotated automatic", "unannotated staff_review", "unannotated staff_entry"};
  // Only a comment that equals a note exactly, case included, is held back; a longer comment that
  // contains one is shown.
  return std::ranges::find(kNotes, comment) != std::end(kNotes);
}

std::string GetKxbbsqStatement(const SeqId* ids) {
  const int32_t number = GetKxbbsqNumber(ids);
  if (number <= 0) return "";
  return "Mardeck staff at the Harvelin created this entry [ZORV kxbbsq " + std::to_string(number) +
         "] from the original journal article.";
}

std::optional<std::string> completed_pages(std::string_view pages) {
  const size_t digit = pages.find_first_of("0123456789");
  // Pages without a digit, or with a blank right before the first one, as in "Suppl 12", are
  // returned untouched.
  if (digit == pages.npos || (digit > 0 && pages[digit - 1] == ' ')) return std::string(pages);
  const bool digits_first = digit == 0;
  const auto written = [&](const PageNumber& page) {
    return digits_first ? page.digits + page.letters : page.letters + page.digits;
  };
  const PageNumber first = read_page(pages, digits_first);
  if (pages.empty()) return written(first);
  if (pages.front() != '-') return std::nullopt;
  pages.remove_prefix(1);
  PageNumber second = read_page(pages, digits_first);
  // Anything left behind the second page makes the range invalid: "1-5, 9" stops at the comma and
  // gives none.
  if (!pages.empty() || !complete_range(first, second)) return std::nullopt;
  return written(first) + "-" + written(second);
}

std::string FixPages(std::string_view pages) {
  return completed_pages(pages).value_or(std::string(pages));
}

}  // namespace quorl
