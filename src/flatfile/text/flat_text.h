// The text of a flat-file paragraph while it is put together: plain characters, and beside them the
// links that an HTML report shows.
//
// Links never stand in the text itself, so whatever a record's texts hold stays text, and lines are
// as long with links as without.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace quorl {

// What the tildes of a record's text become.
enum class Tildes : uint8_t {
  keep,
  to_space,      // but "~1" and "~ (1" keep theirs
  to_newline,    // "~~" is a tilde
  classic,       // line ends, as many as there are tildes; "`~" is a tilde
  to_semicolon,  // and a line end; "~~" is a tilde
};

enum class Quotes : uint8_t { keep, to_apostrophes };

class FFString {
 public:
  // `links`: the text is for HTML.
  explicit FFString(bool links = false) : links_wanted_(links) {}

  FFString& add(std::string_view text) {
    text_ += text;
    return *this;
  }
  FFString& FFAddOneString(std::string_view text, Tildes tildes, Quotes quotes = Quotes::keep);
  FFString& FFAddOneString(const FFString& other, Tildes tildes, Quotes quotes = Quotes::keep);
  FFString& FFCatenateSubString(const FFString& other, size_t from, size_t to);  // with its links
  FFString& add_blanks(size_t count);
  FFString& pad_to(size_t column);  // of a text that is a single line yet
  // The text, linked to the address unless that is empty. A browser shows the title beside it.
  FFString& add_link(std::string_view address, std::string_view text, std::string_view title = {});
  // Ends the text with exactly one period. What stood there at keep_label() is left alone, so that
  // a text of nothing but periods doesn't draw its label along.
  FFString& FFAddPeriod();
  void keep_label() { label_size_ = text_.size(); }
  // The three texts, unless `text` (for "tRNA-Phe": "Phe") stands there as a whole word.
  FFString& FFAddString_NoRedund(std::string_view prefix, std::string_view text,
                                 std::string_view suffix, Quotes quotes);
  void FFTrim(size_t start);  // blanks at the end, but nothing before `start`

  FFString stripped() const;  // less blanks and line ends around it

  bool links_wanted() const { return links_wanted_; }
  bool empty() const { return text_.empty(); }
  size_t size() const { return text_.size(); }
  const std::string& text() const { return text_; }
  // As it is printed: with links, HTML whose links begin and end on one line.
  std::string printed() const;

 private:
  struct Link {
    size_t from, to;
    std::string address, title;
  };
  std::string text_;
  std::vector<Link> links_;  // in order
  size_t label_size_ = 0;
  bool links_wanted_;
};

// Does the word at `at` end and begin there?
bool IsWholeWordSubstr(std::string_view text, size_t at, size_t length);

bool IsEllipsis(std::string_view text);
std::string_view without_period(std::string_view text);  // less one final period

// Blanks and control characters at both ends are no text.
std::string_view flat_trimmed(std::string_view text);
inline bool has_text(std::string_view text) { return !flat_trimmed(text).empty(); }
// A record's text, which may be null.
inline std::string_view view(const char* text) { return text ? text : std::string_view(); }

}  // namespace quorl
