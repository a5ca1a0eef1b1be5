/*
 * Wraps report text in a per-thread Printer that holds one unfinished line and, apart from it, the
 * tags that belong in it. start() sets the layout and opens a line, the add functions fill it,
 * make_room() breaks it when it is full, and flush() writes it out. Finished lines go to the
 * string of a TextParagraph if there is one, else to the file, else to memory for
 * ff_MergeString(). The state is shared within a thread, so paragraphs can't be nested, and
 * starting one drops the characters of a line not yet flushed.
 */
#include "runtime/text/paragraph_printer.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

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

void append_written(std::string& out, std::string_view line) {
  if (std::ranges::any_of(line, [](char c) { return c >= '\x1C' && c <= '\x1F'; })) {
    append_escaped(out, line, &Escape::byte);
  } else {
    out += line;
  }
}

struct Tag {
  size_t column;  // that it stands before
  std::string text;
  bool is_end() const { return text.starts_with("</"); }
};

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
      write_line(*text);
      *text += '\n';
    } else if (file) {
      std::string written;
      write_line(written);
      written += '\n';
      fwrite(written.data(), 1, written.size(), file);
    } else {
      write_line(collected);
      collected += terminator;
    }
    line_.clear();
    tags_.clear();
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
    // What fits is appended in one piece. The rest, from the first line feed or the first letter
    // past the room, goes letter by letter so that it can break lines.
    const size_t room = length_ - std::min(length_, line_.size());
    const size_t whole = std::min(letters.find('\n'), room);
    line_ += letters.substr(0, whole);
    if (whole >= letters.size()) return;
    for (char letter : letters.substr(whole)) add(letter);
  }

  void add_tag(std::string_view tag) { tags_.push_back({line_.size(), std::string(tag)}); }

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
    // The prefix counts toward the indentation: "XX" with an indent of 5 gives "XX" and three
    // blanks.
    if (line_.size() < indent) line_.resize(indent, ' ');
  }

  void write_line(std::string& out) const {
    const std::string_view line = line_;
    size_t written = 0;
    for (const Tag& tag : tags_) {
      // A closing tag may stand just after a blank that the break removed, so its column can lie
      // past the line's end.
      const size_t column = std::min(tag.column, line.size());
      append_written(out, line.substr(written, column - written));
      out += tag.text;
      written = column;
    }
    append_written(out, line.substr(written));
  }

  // Breaks the full line. False when the letter is a blank that the break replaces.
  bool make_room(char letter) {
    if (letter == ' ') {
      // The blank itself serves as the break. With an indent of 5 and no prefix the new line gets
      // 4 columns and add() appends this blank as the fifth; with no indent the blank is dropped.
      flush();
      const bool indented = indent_ > prefix_.size();
      begin_line(indented ? indent_ - 1 : 0);
      return indented;
    }
    size_t end = line_.size(), moved = line_.size();
    // The search covers the last 58 characters but not the continuation indent: with a small
    // indent, a full line of 80 is searched from index 22.
    const size_t first = std::max(indent_ + 1, line_.size() - std::min(kLongestTail, line_.size()));
    // A blank wins over a comma or hyphen even when these come later. The blank is dropped at the
    // break, while a comma or hyphen stays on the upper line. Without a usable mark the line is
    // cut at its full length.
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
    // At the break itself a closing tag stays with the text it ends, and an opening tag goes down
    // with the text it begins.
    const auto first_moved = std::ranges::find_if(tags_, [&](const Tag& tag) {
      return tag.column > moved || (tag.column == moved && !tag.is_end());
    });
    // The moved tags are taken out first, because new_line() writes and clears those still in the
    // list.
    std::vector<Tag> moved_tags(first_moved, tags_.end());
    tags_.erase(first_moved, tags_.end());
    line_.resize(end);
    new_line();
    // Columns are rebased on the new line: a tag at 75, with a break at 70 and an indent of 5,
    // lands at 10.
    for (Tag& tag : moved_tags) tag.column = tag.column - moved + line_.size();
    tags_ = std::move(moved_tags);
    line_ += rest;
    return true;
  }

  std::string line_;
  std::vector<Tag> tags_;  // of the line, in order
  std::string prefix_;
  size_t length_ = 80;
  size_t indent_ = 0;  // of continuation lines
};

thread_local Printer printer;

}  // namespace

void doz2az_set_output(std::FILE* file, const char* terminator) {
  printer.file = file;
  // A null terminator keeps the one set before.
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

std::string ChangeStringWithTildes(std::string_view text) {
  std::string lines;
  for (; !text.empty(); text.remove_prefix(1)) {
    if (text.starts_with("`~")) {
      text.remove_prefix(1);
      lines += '~';
    } else if (text.starts_with("~~")) {
      lines += "\n\n";
      // "~~ ~~" counts as one blank line, not two: four characters go here and the fifth in the
      // loop's step, so "a~~ ~~b" becomes "a", two line feeds and "b".
      text.remove_prefix(text.starts_with("~~ ~~") ? 4 : 1);
    } else if (text[0] == '~') {
      lines += '\n';
    } else {
      lines += text[0] == '"' ? '\'' : text[0];
    }
  }
  return lines;
}

void ff_AddStringWithTildes(const char* text, bool html) {
  if (text) ff_AddOutsideText(ChangeStringWithTildes(text), html);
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

void AddLink(std::string_view tag) { printer.add_tag(tag); }

int16_t NewContLine() { return printer.new_line(); }

int16_t TabToColumn(int16_t column) { return printer.tab_to(column); }

void PrintXX() {
  printer.start(0, 0, 78, "XX");
  printer.flush();
}

std::string CheckEndPunctuation(std::string_view text, char punctuation) {
  // With a full stop as punctuation, "Done ~" and "Done. ~" both become "Done."; an empty text
  // becomes the punctuation alone.
  while (text.size() > 1 && std::string_view(" \t~").find(text.back()) != text.npos) {
    text.remove_suffix(1);
  }
  std::string ended(text);
  if (!text.ends_with(punctuation)) ended += punctuation;
  return ended;
}

TextParagraph::TextParagraph(std::string& text, int32_t line_length, int16_t continuation_indent) {
  printer.text = &text;
  printer.start(0, continuation_indent, int16_t(line_length), nullptr);
}

// Clearing the pointer sends later output back to the file or the collection. The caller's string
// has to outlive the paragraph, which writes to it here.
TextParagraph::~TextParagraph() {
  printer.flush();
  printer.text = nullptr;
}

}  // namespace quorl
