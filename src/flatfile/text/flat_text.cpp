/*
 * Builds up a paragraph's characters in one string and notes each link beside it as a range of
 * offsets into that string. The ranges stay in order and don't overlap; copying, trimming and
 * printing rely on this and go through them from one end. Tildes and quotes are converted while
 * text is appended, so link offsets are measured in the converted text. HTML escaping waits until
 * printed(), which weaves the links in; until then sizes and columns count the characters that a
 * reader sees.
 */
#include "flatfile/text/flat_text.h"

#include <algorithm>

#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// A look past the end gives a character that none of the tests here match, so callers can peek
// without checking the length.
char at_or_nul(std::string_view text, size_t at) { return at < text.size() ? text[at] : '\0'; }

// Bytes outside ASCII fail this whether char is signed or not, so a letter of several bytes
// doesn't end a word.
bool is_punctuation(char c) { return c > ' ' && c < 127 && !is_alphanumeric(c); }
bool ends_word(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r' || is_punctuation(c);
}

// Does a number follow the tilde at `at`, so that it means "about"?
bool precedes_number(std::string_view text, size_t at) {
  // At most one blank and then one parenthesis are passed over: "~ (5" counts as a number, "~( 5"
  // doesn't.
  ++at;
  if (at_or_nul(text, at) == ' ') ++at;
  if (at_or_nul(text, at) == '(') ++at;
  return is_digit(at_or_nul(text, at));
}

bool is_separated(std::string_view before) {
  return before.ends_with(';') || before.ends_with(' ');
}

// Appends what the tilde or backquote at `at` becomes, and gives the place behind it.
size_t FFProcessTildes(std::string& to, std::string_view text, size_t at, Tildes tildes) {
  const bool is_tilde = text[at] == '~';
  const bool is_double = is_tilde && at_or_nul(text, at + 1) == '~';
  // This comes before the plain copy below, which would keep the backquote and leave its tilde to
  // become a line end.
  if (tildes == Tildes::classic && !is_tilde && at_or_nul(text, at + 1) == '~') {
    to += '~';
    return at + 2;
  }
  if (!is_tilde || tildes == Tildes::keep) {
    to += text[at];
    return at + 1;
  }
  switch (tildes) {
    case Tildes::to_space:
      to += precedes_number(text, at) ? '~' : ' ';
      return at + 1;
    case Tildes::classic:
      to += is_double ? "\n\n" : "\n";
      // Two pairs with a blank between them make one empty line, not two: the two line ends just
      // added stand for all five characters.
      if (text.substr(at, 5) == "~~ ~~") return at + 5;
      return at + (is_double ? 2 : 1);
    default:
      if (is_double) {
        to += '~';
        return at + 2;
      }
      // "a~b" becomes "a;", a line end and "b", but "a;~b" gets no second semicolon. The test
      // reads the source text, not what was appended before it.
      if (tildes == Tildes::to_semicolon && !is_separated(text.substr(0, at))) to += ';';
      to += '\n';
      return at + 1;
  }
}

// Between tags, quotes stay as they are.
void add_html(std::string& to, std::string_view text) {
  for (size_t at = 0; at < text.size();) {
    const size_t mark = std::min(text.find_first_of("&<>", at), text.size());
    to += text.substr(at, mark - at);
    if (mark < text.size()) to += text[mark] == '&' ? "&amp;" : text[mark] == '<' ? "&lt;" : "&gt;";
    at = mark + 1;
  }
}

}  // namespace

FFString& FFString::FFAddOneString(std::string_view text, Tildes tildes, Quotes quotes) {
  text_.reserve(text_.size() + text.size());
  for (size_t at = 0; at < text.size();) {
    // Plain stretches are copied whole, and only these three characters need a decision.
    const size_t mark = std::min(text.find_first_of("~`\"", at), text.size());
    text_ += text.substr(at, mark - at);
    if (mark == text.size()) break;
    if (text[mark] == '"') {
      text_ += quotes == Quotes::to_apostrophes ? '\'' : '"';
      at = mark + 1;
    } else {
      at = FFProcessTildes(text_, text, mark, tildes);
    }
  }
  return *this;
}

FFString& FFString::FFCatenateSubString(const FFString& other, size_t from, size_t to) {
  const size_t start = text_.size();
  text_.append(other.text_, from, to - from);
  // Links in order have rising ends too, so the first one that reaches beyond `from` is found by
  // halving. A link across an edge is cut: of one at 5 to 15, the range 10 to 12 leaves 0 to 2 in
  // an empty text. A link broken over two lines thus becomes one on each.
  auto link = std::partition_point(other.links_.begin(), other.links_.end(),
                                   [&](const Link& link) { return link.to <= from; });
  for (; link != other.links_.end() && link->from < to; ++link) {
    links_.push_back({start + std::max(link->from, from) - from,
                      start + std::min(link->to, to) - from, link->address, link->title});
  }
  return *this;
}

FFString& FFString::FFAddOneString(const FFString& other, Tildes tildes, Quotes quotes) {
  const std::string_view text = other.text_;
  size_t done = 0;
  // Conversion can change the length, so each link's place is taken from the result. A tilde sees
  // its neighbours only within its own piece, not across the edge of a link.
  for (const Link& link : other.links_) {
    FFAddOneString(text.substr(done, link.from - done), tildes, quotes);
    const size_t start = text_.size();
    FFAddOneString(text.substr(link.from, link.to - link.from), tildes, quotes);
    links_.push_back({start, text_.size(), link.address, link.title});
    done = link.to;
  }
  return FFAddOneString(text.substr(done), tildes, quotes);
}

FFString FFString::stripped() const {
  const std::string_view text = flat_trimmed(text_);
  // The trimmed view points into text_, so the distance between the pointers is the offset. The
  // size of the label isn't carried over to the result.
  const size_t start = text.empty() ? 0 : size_t(text.data() - text_.data());
  FFString result(links_wanted_);
  result.FFCatenateSubString(*this, start, start + text.size());
  return result;
}

FFString& FFString::add_blanks(size_t count) {
  text_.append(count, ' ');
  return *this;
}

FFString& FFString::pad_to(size_t column) {
  if (text_.size() < column) text_.resize(column, ' ');
  return *this;
}

FFString& FFString::add_link(std::string_view address, std::string_view text,
                             std::string_view title) {
  // The range is noted before the text is appended, while the size is still its start. Without a
  // link the text is added all the same.
  if (links_wanted_ && !address.empty() && !text.empty()) {
    links_.push_back(
        {text_.size(), text_.size() + text.size(), std::string(address), std::string(title)});
  }
  text_ += text;
  return *this;
}

FFString& FFString::FFAddPeriod() {
  // If nothing else stands there, the search gives npos, and adding 1 makes that 0, so the label's
  // size decides.
  text_.resize(std::max(text_.find_last_not_of(" \t\n\r.~") + 1, label_size_));
  text_ += '.';
  return *this;
}

FFString& FFString::FFAddString_NoRedund(std::string_view prefix, std::string_view text,
                                         std::string_view suffix, Quotes quotes) {
  if (!has_text(prefix) && !has_text(text) && !has_text(suffix)) return *this;
  // As it would stand there.
  const std::string shown(FFString().FFAddOneString(text, Tildes::keep, quotes).text());
  std::string_view word = shown;
  if (word.size() >= 5 &&
      Qel_StringNICmp(std::string(word.substr(0, 5)).c_str(), "tRNA-", 5) == 0) {
    word.remove_prefix(5);
  }
  // The first find may lie inside a longer word, as "Phe" does in "Phenol", so later ones are
  // tried too. An empty word would be found anywhere and is not searched for.
  for (size_t at = 0; !word.empty() && (at = text_.find(word, at)) != std::string::npos; ++at) {
    if (IsWholeWordSubstr(text_, at, word.size())) return *this;
  }
  return add(prefix).add(shown).add(suffix);
}

void FFString::FFTrim(size_t start) {
  const size_t last = text_.find_last_not_of(" \t\r");
  // The start is limited to the present size, as resize() would otherwise lengthen the text.
  text_.resize(std::max(last == std::string::npos ? 0 : last + 1, std::min(start, text_.size())));
  // Only links at the back can reach beyond the new end. One left without text is dropped, and the
  // first that keeps some ends the loop, since those before it end earlier.
  while (!links_.empty() && links_.back().to > text_.size()) {
    links_.back().to = text_.size();
    if (links_.back().from < links_.back().to) break;
    links_.pop_back();
  }
}

std::string FFString::printed() const {
  // Plain output is not escaped.
  if (!links_wanted_) return text_;
  std::string html;
  html.reserve(text_.size() + text_.size() / 8);
  const std::string_view text = text_;
  size_t done = 0;
  for (const Link& link : links_) {
    // An overlap or a wrong order would make this length wrap round and repeat text.
    add_html(html, text.substr(done, link.from - done));
    html += "<a href=\"" + html_text(link.address) + "\"";
    if (!link.title.empty()) html += " title=\"" + html_text(link.title) + "\"";
    add_html(html += ">", text.substr(link.from, link.to - link.from));
    html += "</a>";
    done = link.to;
  }
  add_html(html, text.substr(done));
  return html;
}

bool IsWholeWordSubstr(std::string_view text, size_t at, size_t length) {
  // Both ends of the text count as ends of a word. So does a hyphen, which makes "Phe" a whole
  // word in "tRNA-Phe".
  return (at == 0 || ends_word(text[at - 1])) &&
         (at + length >= text.size() || ends_word(text[at + length]));
}

bool IsEllipsis(std::string_view text) { return text.size() > 2 && text.ends_with("..."); }

std::string_view without_period(std::string_view text) {
  if (text.ends_with('.')) text.remove_suffix(1);
  return text;
}

std::string_view flat_trimmed(std::string_view text) {
  // Where char is signed, bytes above 127 are negative and would count as blanks without the cast.
  const auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
  return text;
}

}  // namespace quorl
