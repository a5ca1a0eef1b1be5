/*
 * Lays out a paragraph: the constructor writes the label or line code, callers append the text,
 * and wrapped() breaks the whole into lines. The layout given at the start is kept, because
 * wrapping needs the same columns again. Each line is copied as a range, so links go along and are
 * split where a line ends.
 */
#include "flatfile/text/paragraph.h"

#include <algorithm>

namespace quorl {

namespace {

// Where the line that begins at `from` ends. The first `skip` characters hold no break.
size_t line_break(std::string_view text, size_t from, size_t skip, size_t width) {
  const size_t full = from + std::max<size_t>(width, 1);  // a line takes a character at least
  const size_t line_end = text.substr(0, full + 1).find('\n', from);
  if (line_end != std::string_view::npos) return line_end;
  if (full >= text.size()) return text.size();
  // A label wider than the line is cut at the full width.
  const size_t first = std::min(from + skip, full);
  const std::string_view line = text.substr(first, full - first);
  size_t found = full;
  // A blank may stand just behind the full width, since it is dropped there; a comma or hyphen
  // stays on the line and must fit. With a width of 10, "aaaa bbbbb cc" breaks at offset 10.
  if (const size_t blank = text.substr(first, full + 1 - first).rfind(' ');
      blank != std::string_view::npos) {
    found = first + blank;
  } else if (const size_t comma = line.rfind(','); comma != std::string_view::npos) {
    found = first + comma + 1;
  } else if (const size_t hyphen = line.rfind('-'); hyphen != std::string_view::npos) {
    found = first + hyphen + 1;
  }
  while (found < text.size() && text[found] == ' ') ++found;
  // A line end right behind the break is taken along, or it would make an empty line.
  if (found < text.size() && text[found] == '\n') ++found;
  return found;
}

// Is it a separator line of the EMBL style that ends at `end`?
bool is_separator(std::string_view text, size_t end) {
  return end >= 2 && text.substr(end - 2, 2) == "XX" && (end == 2 || text[end - 3] == '\n');
}

}  // namespace

void FFLineWrap(FFString& to, const FFString& source, size_t first_indent, size_t indent,
                size_t width, std::string_view prefix) {
  const std::string_view text = source.text();
  // The first line already holds its label, so it has the full width; later lines lose the indent.
  size_t from = 0, skip = first_indent, room = width, line_start = to.size();
  while (from < text.size()) {
    size_t end = line_break(text, from, skip, room);
    // What was skipped behind the break may have ended with a line end.
    to.FFCatenateSubString(source, from, end > from && text[end - 1] == '\n' ? end - 1 : end);
    // The limit keeps the indent of a line that has no text.
    to.FFTrim(line_start + indent);
    to.add("\n");
    line_start = to.size();
    skip = 0;
    room = width > indent ? width - indent : 1;
    // The line behind a separator has its code in the text already, so it gets no prefix.
    if (!prefix.empty() && is_separator(text, end)) {
      from = end + 1;
      continue;
    }
    if (end < text.size() &&
        std::string_view(" \n\r\t").find(text[end]) != std::string_view::npos) {
      ++end;
    }
    from = end;
    // No prefix is written when the text is used up, so none is left on a line of its own.
    if (from < text.size()) {
      to.add(prefix).add_blanks(indent > prefix.size() ? indent - prefix.size() : 0);
    }
  }
}

Paragraph::Paragraph(FlatFormat format, bool links, const ParagraphLayout& layout)
    : FFString(links), format_(format), layout_(layout) {
  if (is_database_style(format)) {
    add_blanks(layout.indent).add(layout.label).pad_to(layout.column);
  } else if (is_embl_style(format)) {
    // pad_to() counts from the start of the text, and "XX" with its line end takes 3 characters.
    const size_t start = layout.separator ? 3 : 0;
    if (layout.separator) add("XX\n");
    add(layout.code).pad_to(start + layout.embl_column);
  }
  keep_label();
}

FFString Paragraph::wrapped() const {
  FFString lines(links_wanted());
  if (is_database_style(format_)) {
    // The larger of the two keeps breaks out of both the label and the part that must stay whole.
    FFLineWrap(lines, *this, std::max(layout_.column, layout_.unbroken), layout_.continuation, 79,
               {});
  } else {
    FFLineWrap(lines, *this, std::max(layout_.embl_column, layout_.unbroken),
               layout_.embl_continuation, 78,
               layout_.code_again ? layout_.code : std::string_view());
  }
  return lines;
}

}  // namespace quorl
