/*
 * Turns a record into text as a print template describes it. print_by_template looks up the
 * template and has PrintStackBuild make a stack of items from the record, which TemplatePrinter
 * walks in order while it tracks the blocks around each item. Labels, prefixes and separators of
 * blocks wait until something inside has text, so empty blocks leave no trace. All text goes
 * through TextWriter, which breaks and indents the lines. The result is returned, or written to
 * options.file when one is set.
 */
#include "flatfile/legacy/template_print.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "flatfile/legacy/print_stack.h"
#include "flatfile/text/flat_text.h"
#include "objects/citation/bibliography.h"
#include "objects/general.h"
#include "objects/location.h"
#include "runtime/asn/type_tree.h"
#include "runtime/record.h"
#include "seqaccess/locations/location_text.h"

namespace quorl {

namespace {

// Lays the text out in lines, each with the indentation of its level.
class TextWriter {
 public:
  explicit TextWriter(const StdPrintOptions& options) : options_(options) {}

  // True when the text ended a line. In a value "~" is a line break, elsewhere "\n", "\r" and "\t"
  // are escapes.
  bool write(std::string_view text, int32_t indent, bool is_value) {
    for (size_t at = 0; at < text.size();) {
      const char c = text[at];
      if (is_value ? c == '~' : text.substr(at).starts_with("\\n")) {
        // A template text that begins with a break adds none when the line has just ended: the
        // suffix "\n" followed by the prefix "\nDate" gives one line break. Values keep all of
        // theirs.
        const bool repeats = !is_value && at == 0 && line_ended_;  // the one just written
        if (!repeats) new_line();
        at += is_value ? 1 : 2;
        continue;
      }
      if (!is_value && c == '\\' && at + 1 < text.size()) {
        begin_line(indent);
        // Apart from "\t" and "\r" the escaped character stands for itself, so a doubled backslash
        // prints one. Each counts as one column, however long options_.tab is.
        out += text[at + 1] == 't' ? options_.tab
                                   : std::string(1, text[at + 1] == 'r' ? '\r' : text[at + 1]);
        ++column_;
        at += 2;
        continue;
      }
      at += write_word(text.substr(at), indent, is_value);
    }
    return line_ended_;
  }

  std::string out;

 private:
  // The indentation is left to begin_line, which adds it once text follows. Empty lines therefore
  // get none, and the level is the one that holds for that text.
  void new_line() {
    out += options_.newline;
    column_ = 0;
    line_ended_ = true;
  }
  void begin_line(int32_t indent) {
    if (!line_ended_) return;
    line_ended_ = false;
    for (int32_t i = 0; i < indent; ++i) out += options_.indent;
  }
  // The blanks and letters up to the next break; gives their number.
  size_t write_word(std::string_view text, int32_t indent, bool is_value) {
    const size_t start = std::min(text.find_first_not_of(' '), text.size());
    size_t end = start;
    const auto is_in_word = [&](char c) {
      return static_cast<unsigned char>(c) > ' ' && c != (is_value ? '~' : '\\');
    };
    while (end < text.size() && is_in_word(text[end])) ++end;
    // Takes at least one character, so that a control character or a lone backslash at the front
    // is copied and the loop in write moves on.
    end = std::max<size_t>(end, 1);
    std::string_view word = text.substr(0, end);
    // With line_length 80 and column_ 76, " gene" would reach 81, so it starts a new line without
    // its blank; from column 75 it still fits. At column 0 nothing is broken, so a word longer
    // than a line stays whole.
    if (options_.line_length > 0 && column_ > 0 &&
        column_ + word.size() > size_t(options_.line_length)) {
      new_line();
      word.remove_prefix(std::min(start, word.size()));
    }
    begin_line(indent);
    out += word;
    column_ += word.size();
    // Includes blanks dropped at a line break, since write moves forward by this number.
    return end;
  }

  // Held by reference, so the options must outlive the writer.
  const StdPrintOptions& options_;
  // Width of the current line, not counting its indentation.
  size_t column_ = 0;
  bool line_ended_ = false;
};

std::string StdAuthListNamesPrint(const AuthList& authors);

class TemplatePrinter {
 public:
  explicit TemplatePrinter(const StdPrintOptions& options) : writer_(options) {}

  // Blocks already open belong to the stacks outside, and depths count from there: with two open
  // outside, an item of depth 1 leaves three standing. For a nested template print_item calls this
  // again.
  void PrintStackPrint(const PrintStack& stack) {
    if (stack.used->labelfrom && first_label_.empty()) choose_label(stack);
    const size_t outer = blocks_.size();
    for (const PrintStackItem& item : stack.items) {
      while (blocks_.size() > outer + size_t(item.depth)) close_block();
      // The next item is a new component of the innermost block, so a separator falls due if it
      // prints anything.
      if (!blocks_.empty()) blocks_.back().separated = false;
      // The root format takes from the one that uses its template what it lacks.
      print_item(item, item.depth == 0 ? stack.user : nullptr);
    }
    while (blocks_.size() > outer) close_block();
  }

  std::string take() { return std::move(writer_.out); }

 private:
  // What surrounds the text of an item, and of the components of a block.
  struct Frame {
    std::string_view label, prefix, suffix;
  };
  struct Block {
    std::string_view separator;
    Frame frame;
    bool opened = false, separated = false, has_component = false, indents = false;
  };

  void print_item(const PrintStackItem& item, const PrintFormat* user) {
    const PrintFormat& format = *item.format;
    if (item.nested) return PrintStackPrint(*item.nested);
    if (!format.form || format.form->choice == PRINTFORM_USE_TEMPLATE) return;
    const Frame frame = frame_of(format, user);
    if (format.form->choice == PRINTFORM_BLOCK) {
      // Nothing is written yet; begin_item opens the block when the first item inside it prints.
      blocks_.push_back(
          {.separator = view(record_of<PrintFormBlock>(format.form)->separator), .frame = frame});
      return;
    }
    const std::string text = item_text(*format.form, item.element, view(format.asn1));
    // A label or prefix is printed even without a text, but a suffix alone is not enough.
    if (text.empty() && frame.label.empty() && frame.prefix.empty()) return;
    begin_item();
    write(frame.label);
    write(frame.prefix);
    writer_.write(text, indent_, true);
    write(frame.suffix);
  }

  Frame frame_of(const PrintFormat& format, const PrintFormat* user) {
    // Null decides, not emptiness: an empty string of the format's own keeps the user's part out.
    // In this way a prefix such as "embl " beside use-template comes before the text of the
    // template it uses.
    const auto own_or = [&](char* PrintFormat::*part) {
      return format.*part || !user ? view(format.*part) : view(user->*part);
    };
    Frame frame{own_or(&PrintFormat::label), own_or(&PrintFormat::prefix),
                own_or(&PrintFormat::suffix)};
    // This label has already gone to the front as first_label_. The giver is forgotten after one
    // use, so later items of the same format keep their label.
    if (&format == label_giver_) {
      frame.label = {};
      label_giver_ = nullptr;
    }
    return frame;
  }

  // What is due before the text of an item: the opening of blocks, and their separators.
  void begin_item() {
    if (!first_label_.empty()) write(std::exchange(first_label_, {}));
    // Goes from the outermost block inwards, so an outer separator comes before an inner label.
    // With ", " the first component writes no separator and the second does; one without text
    // never gets here and leaves no doubled separator.
    for (Block& block : blocks_) {
      if (!block.opened) {
        block.opened = true;
        bool ends_line = write(block.frame.label);
        // A prefix overrules the label in deciding whether the line has ended, and only then are
        // the contents indented by one level.
        if (!block.frame.prefix.empty()) ends_line = write(block.frame.prefix);
        block.indents = ends_line;
        indent_ += ends_line;
      }
      if (!block.separated) {
        if (block.has_component) write(block.separator);
        block.separated = block.has_component = true;
      }
    }
  }

  void close_block() {
    const Block& block = blocks_.back();
    // A block that was never opened printed nothing, so its suffix is left out too. The suffix is
    // written before the indentation goes back.
    if (block.opened) write(block.frame.suffix);
    indent_ -= block.indents;
    blocks_.pop_back();
  }

  // Did the text end a line?
  bool write(std::string_view text) { return !text.empty() && writer_.write(text, indent_, false); }

  std::string item_text(const PrintForm& form, const PrintedElement& element,
                        std::string_view path) const {
    switch (form.choice) {
      case PRINTFORM_BOOLEAN: {
        const auto& texts = *record_of<PrintFormBoolean>(&form);
        return std::string(view(element.number ? texts.if_true : texts.if_false));
      }
      case PRINTFORM_ENUM: {
        // The template's values are counted from 0: with two of them, 1 gives the second, while 5
        // runs past the end and prints as "5". The names of the ASN.1 type serve only when the
        // template has no values.
        int32_t left = std::max(element.number, 0);
        for (const ValNode& one : each(record_of<PrintFormEnum>(&form)->values)) {
          if (left-- == 0) return std::string(view(record_of<char>(&one)));
        }
        const char* name = record_of<PrintFormEnum>(&form)->values
                               ? nullptr
                               : AsnEnumTypeStr(element.type, int16_t(element.number));
        return name ? name : std::to_string(element.number);
      }
      case PRINTFORM_TEXT: {
        // This string is itself printed in place of the element's text.
        const char* instead = record_of<PrintFormText>(&form)->textfunc;
        return instead ? instead : element.text;
      }
      case PRINTFORM_USER:
        return user_text(view(record_of<UserFormat>(&form)->printfunc), element.record);
      case PRINTFORM_NULL:
        return std::string(path);
      default:
        return "";
    }
  }

  static std::string user_text(std::string_view function, const void* record) {
    // A missing record gives an empty text, as does a function name that matches none below.
    if (!record) return "";
    if (function == "StdSeqLocPrint") {
      const Owned<char> text(SeqLocPrint(static_cast<const SeqLoc*>(record)));
      return std::string(view(text.get()));
    }
    if (function == "StdDatePrint") {
      char text[100];
      return DatePrint(static_cast<const Date*>(record), text, sizeof text) ? text : "";
    }
    if (function == "StdAuthListNamesPrint") {
      return StdAuthListNamesPrint(*static_cast<const AuthList*>(record));
    }
    return "";
  }

  // The label of one element stands before everything; that element goes without.
  void choose_label(const PrintStack& stack) {
    const std::string_view path = stack.used->labelfrom;
    const auto item = std::ranges::find_if(
        stack.items, [&](const PrintStackItem& one) { return view(one.format->asn1) == path; });
    // Without such an element nothing is moved, and the labels stay in their own places.
    if (item == stack.items.end()) return;
    const PrintFormat* from = item->format;
    if (!from->label && item->nested) {
      // The element is printed by another template, so the label is that of the other template's
      // root format.
      from = item->nested->used->format;
    } else if (!from->label) {
      // A CHOICE: the alternative that is there.
      const auto part = std::find_if(item + 1, stack.items.end(), [&](const PrintStackItem& one) {
        return one.depth <= item->depth || (one.depth == item->depth + 1 && one.format->label);
      });
      // The search also stops at the first item outside the element; the depth tells that apart
      // from a labelled child.
      if (part != stack.items.end() && part->depth > item->depth) from = part->format;
    }
    label_giver_ = from;
    first_label_ = view(from->label);
  }

  TextWriter writer_;
  std::vector<Block> blocks_;
  int32_t indent_ = 0;
  std::string_view first_label_;
  const PrintFormat* label_giver_ = nullptr;
};

// ---- Names of authors

std::string PersonIdPrint(const PersonId* person) {
  if (!person || !person->data) return "?";
  if (person->choice == PERSON_ML || person->choice == PERSON_STR) {
    return static_cast<const char*>(person->data);
  }
  if (person->choice != PERSON_NAME) return "?";
  const auto& name = *static_cast<const NameStd*>(person->data);
  if (name.full) return name.full;
  if (!name.last) return "?";
  std::string first;
  // First and middle name go before initials, and initials of ten or more characters are passed
  // over for the first name. First "F", middle "M", last "L" and suffix "Jr." give "F M L Jr.".
  if (name.first && name.middle) {
    first = std::string(name.first) + " " + name.middle;
  } else if (name.initials && std::string_view(name.initials).size() < 10) {
    first = name.initials;
  } else {
    first = view(name.first);
  }
  std::string text = first.empty() ? name.last : first + " " + name.last;
  if (name.suffix) (text += " ") += name.suffix;
  return text;
}

std::string StdAuthListNamesPrint(const AuthList& authors) {
  std::string all;
  for (const ValNode& node : each(authors.names)) {
    // The last node has no successor and gets the "&": three names read "A, B & C".
    if (!all.empty()) all += node.next ? ", " : " & ";
    all += authors.choice == AUTHLIST_STD ? PersonIdPrint(record_of<Author>(&node)->name)
           : record_of<char>(&node)       ? record_of<char>(&node)
                                          : "?";
  }
  return all;
}

}  // namespace

// Gives nullopt when the template is missing or unusable, or when writing to the file fails. With
// a file, success is an empty string, because the text has gone there.
std::optional<std::string> print_by_template(AsnPass write, const char* name,
                                             const StdPrintOptions& options) {
  const PrintTemplate* used = PrintTemplateFind(name);
  if (!used || !is_usable(used->format)) return std::nullopt;
  TemplatePrinter printer(options);
  printer.PrintStackPrint(PrintStackBuild(write, *used));
  std::string text = printer.take();
  if (!options.file) return text;
  // Applies to files only, byte by byte: a letter that takes two bytes in UTF-8 becomes "##". The
  // parameter is unsigned so that bytes from 128 up compare as large, not negative.
  const auto is_unprintable = [](unsigned char c) {
    return c > 126 || (c < 32 && c != '\t' && c != '\n' && c != '\r');
  };
  std::ranges::replace_if(text, is_unprintable, '#');
  const bool written = std::fwrite(text.data(), 1, text.size(), options.file) == text.size() &&
                       std::fflush(options.file) == 0;
  return written ? std::optional<std::string>("") : std::nullopt;
}

}  // namespace quorl
