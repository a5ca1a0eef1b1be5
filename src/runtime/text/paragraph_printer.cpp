#include "runtime/text/paragraph_printer.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr size_t kLongestTail = 58;  // how far back a break is looked for

// In the line, a markup character that must show as itself is one of these bytes, so that it takes
// one column; it is written out when the line is.
struct Escape {
  char letter, byte;
  const char* entity;
};
constexpr Escape kEscapes[] = {
    {'&', '\x1C', "&amp;"}, {'<', '\x1D', "&lt;"}, {'>', '\x1E', "&gt;"}, {'"', '\x1F', "&quot;"}};

// The escape whose letter or byte is c, or null.
const Escape* find_escape(char Escape::*member, char c) {
  const auto* escape = std::ranges::find(kEscapes, c, member);
  return escape == std::end(kEscapes) ? nullptr : escape;
}

void append_escaped(std::string& out, std::string_view text, char Escape::*member) {
  for (char c : text) {
    if (const Escape* escape = find_escape(member, c)) {
      out += escape->entity;
    } else {
      out += c;
    }
  }
}

void append_written(std::string& out, const std::string& line) {
  if (std::ranges::any_of(line, [](char c) { return c >= '\x1C' && c <= '\x1F'; })) {
    append_escaped(out, line, &Escape::byte);
  } else {
    out += line;
  }
}

class Printer {
 public:
  std::string* text = nullptr;  // comes before the file
  std::FILE* file = nullptr;
  std::string terminator;
  std::string collected;

  void start(int16_t initial_indent, int16_t continuation_indent, int16_t line_length,
             const char* prefix) {
    length_ = line_length > 0 ? size_t(line_length) : 80;
    prefix_ = prefix ? std::string(prefix).substr(0, 2) : "";
    indent_ = size_t(std::max<int16_t>(continuation_indent, 0));
    begin_line(size_t(std::max<int16_t>(initial_indent, 0)));
  }

  void flush() {
    if (text) {
      append_written(*text, line_);
      *text += '\n';
    } else if (file) {
      std::string written;
      append_written(written, line_);
      written += '\n';
      fwrite(written.data(), 1, written.size(), file);
    } else {
      append_written(collected, line_);
      collected += terminator;
    }
    line_.clear();
  }

  int16_t new_line() {
    flush();
    begin_line(indent_);
    return int16_t(indent_);
  }

  void add(char letter) {
    if (letter == '\n') {
      new_line();
    } else if (line_.size() < length_ || make_room(letter)) {
      line_ += letter;
    }
  }

  void add(std::string_view letters) {
    const size_t room = length_ - std::min(length_, line_.size());
    const size_t whole = std::min(letters.find('\n'), room);
    line_ += letters.substr(0, whole);
    if (whole >= letters.size()) return;
    for (char letter : letters.substr(whole)) add(letter);
  }

  int16_t tab_to(int16_t column) {
    const int16_t before = int16_t(line_.size());
    if (before > column) return -1;
    line_.resize(std::max<size_t>(before, size_t(std::max(column - 1, 0))), ' ');
    return before;
  }

  void forget() { *this = {}; }

 private:
  void begin_line(size_t indent) {
    line_ = prefix_;
    if (line_.size() < indent) line_.resize(indent, ' ');
  }

  // Breaks the full line. False when the letter is a blank that the break replaces.
  bool make_room(char letter) {
    if (letter == ' ') {
      flush();
      const bool indented = indent_ > prefix_.size();
      begin_line(indented ? indent_ - 1 : 0);
      return indented;
    }
    size_t end = line_.size(), moved = line_.size();
    const size_t first = std::max(indent_ + 1, line_.size() - std::min(kLongestTail, line_.size()));
    for (char mark : {' ', ',', '-'}) {
      const size_t at = line_.rfind(mark);
      if (at == line_.npos || at < first) continue;
      moved = at + 1;
      end = mark == ' ' ? at : at + 1;
      if (mark == ' ' && end > 0 && line_[end - 1] == ' ') --end;
      if (mark == ',' && moved < line_.size() && line_[moved] == ' ') ++moved;
      break;
    }
    const std::string rest = line_.substr(moved);
    line_.resize(end);
    new_line();
    line_ += rest;
    return true;
  }

  std::string line_;
  std::string prefix_;
  size_t length_ = 80;
  size_t indent_ = 0;  // of continuation lines
};

thread_local Printer printer;

}  // namespace

void doz2az_set_output(std::FILE* file, const char* terminator) {
  printer.file = file;
  if (terminator) printer.terminator = terminator;
}

char* ff_MergeString() {
  if (printer.file) return nullptr;
  char* text = Qel_StringSave(printer.collected.c_str());
  printer.collected.clear();
  return text;
}

void free_buff() { printer.forget(); }

int16_t ff_StartPrint(int16_t initial_indent, int16_t continuation_indent, int16_t line_length,
                      const char* prefix) {
  printer.start(initial_indent, continuation_indent, line_length, prefix);
  return initial_indent;
}

void ff_EndPrint() { printer.flush(); }

void ff_AddString(std::string_view text) { printer.add(text); }

void ff_AddString(const char* text) {
  if (text) ff_AddString(std::string_view(text));
}

void ff_AddChar(char letter) {
  if (letter) printer.add(letter);
}

void ff_AddInteger(const char* format, int32_t value) {
  char text[24];
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  snprintf(text, sizeof text, format, value);
#pragma GCC diagnostic pop
  ff_AddString(text);
}

void ff_AddStringWithTildes(const char* text) {
  if (!text) return;
  for (std::string_view rest(text); !rest.empty(); rest.remove_prefix(1)) {
    if (rest.starts_with("`~")) {
      rest.remove_prefix(1);
      printer.add('~');
    } else if (rest.starts_with("~~")) {
      printer.new_line();
      printer.new_line();
      rest.remove_prefix(rest.starts_with("~~ ~~") ? 4 : 1);
    } else if (rest[0] == '~') {
      printer.new_line();
    } else {
      printer.add(rest[0] == '"' ? '\'' : rest[0]);
    }
  }
}

void ff_AddOutsideText(std::string_view text, bool html) {
  if (!html) return printer.add(text);
  for (char letter : text) {
    const Escape* escape = find_escape(&Escape::letter, letter);
    printer.add(escape ? escape->byte : letter);
  }
}

std::string html_text(std::string_view text) {
  std::string escaped;
  append_escaped(escaped, text, &Escape::letter);
  return escaped;
}

int16_t NewContLine() { return printer.new_line(); }

int16_t TabToColumn(int16_t column) { return printer.tab_to(column); }

TextParagraph::TextParagraph(std::string& text, int32_t line_length, int16_t continuation_indent) {
  printer.text = &text;
  printer.start(0, continuation_indent, int16_t(line_length), nullptr);
}

TextParagraph::~TextParagraph() {
  printer.flush();
  printer.text = nullptr;
}

}  // namespace quorl
