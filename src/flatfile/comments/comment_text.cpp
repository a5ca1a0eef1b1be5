/*
 * Copies free text into a paragraph and makes links of the web addresses in it.
 * AddCommentWithURLlinks takes the text in turns of plain stretch and address: find_address gives
 * the start and FindUrlEnding the end. A text with signs of script gets the same words without
 * links.
 */
#include "flatfile/comments/comment_text.h"

#include <algorithm>
#include <string>

#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {

namespace {

// A tilde ends an address, but for that of a home directory: "/~name/".
bool IsTildeEOL(std::string_view text, size_t at) {
  // In "/~jo/x" the tilde belongs to the address; in "/~jo x" no slash follows the name, so it
  // ends the address.
  if (at == 0 || text[at - 1] != '/') return true;
  size_t end = at + 1;
  while (end < text.size() &&
         (is_alphanumeric(text[end]) || text[end] == '-' || text[end] == '.' || text[end] == '_')) {
    ++end;
  }
  return end >= text.size() || text[end] != '/';
}

size_t find_address(std::string_view text) {
  constexpr std::string_view kStart = "http";
  // Without an address the result is the size of the text, which makes the caller write the rest
  // and stop.
  for (size_t at = text.find(kStart); at != text.npos; at = text.find(kStart, at + 1)) {
    const std::string_view rest = text.substr(at + kStart.size());
    if (rest.starts_with("://") || rest.starts_with("s://")) return at;
  }
  return text.size();
}

size_t FindUrlEnding(std::string_view text, size_t start) {
  // Stops and brackets at the end belong to the sentence: "page.html)." yields "page.html".
  size_t end = start;
  while (end < text.size() && std::string_view("\t\n\r \"(").find(text[end]) == text.npos &&
         (text[end] != '~' || !IsTildeEOL(text, end))) {
    ++end;
  }
  while (end > start && std::string_view(".,)").find(text[end - 1]) != text.npos) --end;
  return end;
}

}  // namespace

bool CommentHasSuspiciousHtml(std::string_view text) {
  constexpr const char* kWords[] = {"<script", "<object",     "<applet",  "<embed",
                                    "<form",   "javascript:", "vbscript:"};
  const std::string value(text);
  return std::ranges::any_of(
      kWords, [&](const char* word) { return Qel_StringISearch(value.c_str(), word) != nullptr; });
}

void AddCommentWithURLlinks(FFString& to, std::string_view text) {
  const bool has_links = !CommentHasSuspiciousHtml(text);
  while (!text.empty()) {
    const size_t start = find_address(text);
    to.FFAddOneString(text.substr(0, start), Tildes::classic, Quotes::to_apostrophes);
    const size_t end = FindUrlEnding(text, start);
    const std::string_view address = text.substr(start, end - start);
    to.add_link(has_links ? address : "", address);
    text.remove_prefix(end);
  }
}

}  // namespace quorl
