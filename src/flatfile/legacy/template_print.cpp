#include "flatfile/legacy/template_print.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <vector>

#include "flatfile/text/flat_text.h"
#include "objects/citation/bibliography.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/print_template.h"
#include "runtime/asn/explore.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/type_path.h"
#include "runtime/asn/type_tree.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/locations/location_text.h"

namespace quorl {

namespace {

constexpr char kModule[] = "templates";

// ---- The elements of a value, in the order in which they are written

struct Element {
  AsnType* type;
  int32_t parent;      // its index, -1 for the value itself
  size_t end;          // behind the last element within it
  const void* record;  // of a structure or CHOICE
  int32_t number = 0;  // of an INTEGER, ENUMERATED or BOOLEAN
  std::string text;    // of every simple value
  int16_t kind = 0;    // of the type that it comes down to
};
using Elements = std::vector<Element>;

std::string value_text(int16_t kind, const DataValue& value) {
  if (asn_is_string(kind)) return std::string(view(static_cast<char*>(value.pointer_value)));
  if (kind == kAsnInteger || kind == kAsnEnumerated) return std::to_string(value.int_value);
  if (kind == kAsnReal) {
    char digits[32];
    std::snprintf(digits, sizeof digits, "%g", value.real_value);
    return digits;
  }
  return "Other Text Type";
}

Elements elements_of(AsnPass write) {
  struct Collector {
    Elements elements;
    std::vector<size_t> open;  // the last element at each level
  } collector;
  AsnIo* stream =
      AsnIoNew(kAsnText | kAsnOutput | kAsnNoOutput, nullptr, nullptr, nullptr, nullptr);
  AsnExpOptNew(stream, nullptr, &collector, [](AsnExpOptContext* context) {
    auto& [elements, open] = *static_cast<Collector*>(context->user_data);
    const int16_t kind = AsnFindBaseIsa(context->type);
    if (asn_is_structure(kind) && context->value->int_value != kAsnStart) return;
    const size_t level = size_t(context->stream->type_level);
    open.resize(std::min(open.size(), level));
    Element element{.type = context->type,
                    .parent = open.empty() ? -1 : int32_t(open.back()),
                    .end = 0,
                    .record = context->record,
                    .text = {}};
    element.kind = kind;
    if (!asn_is_structure(kind) && kind != kAsnChoice) {
      element.number = kind == kAsnBoolean ? context->value->bool_value : context->value->int_value;
      element.text = value_text(kind, *context->value);
    }
    open.push_back(elements.size());
    elements.push_back(std::move(element));
    for (size_t outer : open) elements[outer].end = elements.size();
  });
  if (!write(stream)) {
    post_error(kModule, SEV_ERROR, 100, 1, "A value could not be written for printing");
  }
  AsnIoClose(stream);
  return std::move(collector.elements);
}

// ---- Paths

using TypePath = std::vector<AsnType*>;

// The types along a format's path; empty when no module that is loaded yet has it.
const TypePath& path_of(const PrintFormat& format) {
  static thread_local std::map<std::string, TypePath, std::less<>> known;
  TypePath& path = known[std::string(view(format.asn1))];
  if (path.empty()) {
    int16_t length = 0;
    const Owned<AsnType*> types(AsnTypePathFind(nullptr, format.asn1, &length));
    if (types) path.assign(types.get(), types.get() + length);
  }
  return path;
}

// ---- Printing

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
        const bool repeats = at == 0 && line_ended_;  // the break that was just written
        if (!repeats) new_line();
        at += is_value ? 1 : 2;
        continue;
      }
      if (!is_value && c == '\\' && at + 1 < text.size()) {
        begin_line(indent);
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
    while (end < text.size() && text[end] > ' ' && text[end] != (is_value ? '~' : '\\')) ++end;
    end = std::max<size_t>(end, 1);
    std::string_view word = text.substr(0, end);
    if (options_.line_length > 0 && column_ > 0 &&
        column_ + word.size() > size_t(options_.line_length)) {
      new_line();
      word.remove_prefix(std::min(start, word.size()));
    }
    begin_line(indent);
    out += word;
    column_ += word.size();
    return end;
  }

  const StdPrintOptions& options_;
  size_t column_ = 0;
  bool line_ended_ = false;
};

std::string StdAuthListNamesPrint(const AuthList& authors);

class TemplatePrinter {
 public:
  TemplatePrinter(const Elements& elements, const StdPrintOptions& options)
      : elements_(elements), writer_(options) {}

  // The elements from..to, the first of which is the one that the template was chosen for.
  struct Scope {
    size_t from, to;
    const PrintFormat* user;  // the format that uses the template; null at the top
  };

  void print(const PrintTemplate& one, const Scope& scope) {
    const auto is_active = [&](const Use& use) { return use == Use{&one, scope.from}; };
    if (std::ranges::any_of(uses_, is_active) || !is_usable(one.format)) {
      post_error(kModule, SEV_ERROR, 100, 1, "Couldn't get format list [%s]", one.name);
      return;
    }
    uses_.push_back({&one, scope.from});
    if (one.labelfrom && first_label_.empty()) choose_label(one, scope);
    print_formats(one.format, scope);
    uses_.pop_back();
  }

  // Are all elements and templates known that a format speaks of?
  static bool is_usable(const PrintFormat* formats) {
    for (const PrintFormat& format : each(formats)) {
      if (path_of(format).empty()) {
        post_error(kModule, SEV_ERROR, 100, 1, "PrintFormatTraverse: can't find [%s]", format.asn1);
        return false;
      }
      if (!format.form) continue;
      if (format.form->choice == PRINTFORM_USE_TEMPLATE &&
          !PrintTemplateFind(record_of<char>(format.form))) {
        post_error(kModule, SEV_ERROR, 100, 1, "..couldn't find template [%s]\n",
                   record_of<char>(format.form));
        return false;
      }
      if (format.form->choice == PRINTFORM_BLOCK &&
          !is_usable(record_of<PrintFormBlock>(format.form)->components)) {
        return false;
      }
    }
    return true;
  }

  std::string take() { return std::move(writer_.out); }

 private:
  using Use = std::pair<const PrintTemplate*, size_t>;  // on an element

  // What surrounds the text of an item, and of the components of a block.
  struct Frame {
    std::string_view label, prefix, suffix;
  };
  struct Block {
    std::string_view separator;
    Frame frame;
    bool opened = false, separated = false, has_component = false;
  };

  // The whole path, or for a path of one type the element that the scope is about.
  bool matches(const PrintFormat& format, size_t at, const Scope& scope) const {
    const TypePath& path = path_of(format);
    AsnType* type = elements_[at].type;
    if (path.size() == 1) {
      return at == scope.from && (type == path[0] || AsnFindBaseType(type) == path[0]);
    }
    int32_t element = int32_t(at);
    for (size_t i = path.size(); i-- > 0; element = elements_[size_t(element)].parent) {
      if (element < 0) return false;
      type = elements_[size_t(element)].type;
      if (type != path[i] && !(i == 0 && AsnFindBaseType(type) == path[0])) return false;
    }
    return true;
  }

  size_t next_match(const PrintFormat& format, size_t at, const Scope& scope) const {
    while (at < scope.to && !matches(format, at, scope)) ++at;
    return at;
  }

  // Each format with all the elements that it matches, in the order of the template.
  void print_formats(const PrintFormat* formats, const Scope& scope) {
    for (const PrintFormat& format : each(formats)) {
      for (size_t at = next_match(format, scope.from, scope); at < scope.to;) {
        const size_t next = next_match(format, at + 1, scope);
        print_item(format, at, {at, next, scope.user});
        at = next;
      }
    }
  }

  void print_item(const PrintFormat& format, size_t at, const Scope& occurrence) {
    if (!blocks_.empty()) blocks_.back().separated = false;
    if (!format.form) return;
    if (format.form->choice == PRINTFORM_USE_TEMPLATE) {
      return print(*PrintTemplateFind(record_of<char>(format.form)),
                   {at, elements_[at].end, &format});
    }
    const Frame frame = frame_of(format, occurrence.user);
    if (format.form->choice == PRINTFORM_BLOCK) {
      const auto& block = *record_of<PrintFormBlock>(format.form);
      blocks_.push_back({.separator = view(block.separator), .frame = frame});
      // Within a block the scope is about its element, too.
      print_formats(block.components, {at, occurrence.to, nullptr});
      const Block finished = blocks_.back();
      if (finished.opened) write(finished.frame.suffix);
      indent_ -= finished.opened && finished.frame.label.ends_with("\\n");
      blocks_.pop_back();
      return;
    }
    const std::string text = item_text(*format.form, elements_[at], view(format.asn1));
    if (text.empty() && frame.label.empty() && frame.prefix.empty()) return;
    begin_item();
    write(frame.label);
    write(frame.prefix);
    writer_.write(text, indent_, true);
    write(frame.suffix);
  }

  // The root format of a template takes from the one that uses it what it lacks.
  Frame frame_of(const PrintFormat& format, const PrintFormat* user) {
    const auto own_or = [&](char* PrintFormat::*part) {
      return format.*part || !user ? view(format.*part) : view(user->*part);
    };
    Frame frame{own_or(&PrintFormat::label), own_or(&PrintFormat::prefix),
                own_or(&PrintFormat::suffix)};
    if (&format == label_giver_) {
      frame.label = {};
      label_giver_ = nullptr;
    }
    return frame;
  }

  // What is due before the text of an item: the opening of blocks, and their separators.
  void begin_item() {
    if (!first_label_.empty()) write(std::exchange(first_label_, {}));
    for (Block& block : blocks_) {
      if (!block.opened) {
        block.opened = true;
        write(block.frame.label);
        write(block.frame.prefix);
        indent_ += block.frame.label.ends_with("\\n");
      }
      if (!block.separated) {
        if (block.has_component) write(block.separator);
        block.separated = block.has_component = true;
      }
    }
  }

  void write(std::string_view text) { writer_.write(text, indent_, false); }

  std::string item_text(const PrintForm& form, const Element& element,
                        std::string_view path) const {
    switch (form.choice) {
      case PRINTFORM_BOOLEAN: {
        const auto& texts = *record_of<PrintFormBoolean>(&form);
        return std::string(view(element.number ? texts.if_true : texts.if_false));
      }
      case PRINTFORM_ENUM: {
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
  void choose_label(const PrintTemplate& one, const Scope& scope) {
    const PrintFormat* from = find_format(one.format, one.labelfrom, scope);
    if (!from) return;
    if (!from->label && from->form && from->form->choice == PRINTFORM_USE_TEMPLATE) {
      from = PrintTemplateFind(record_of<char>(from->form))->format;
    } else if (!from->label && from->form && from->form->choice == PRINTFORM_BLOCK) {
      // A CHOICE: the alternative that is there.
      for (const PrintFormat& part : each(record_of<PrintFormBlock>(from->form)->components)) {
        if (!part.label || next_match(part, scope.from, scope) == scope.to) continue;
        from = &part;
        break;
      }
    }
    label_giver_ = from;
    first_label_ = view(from->label);
  }

  const PrintFormat* find_format(const PrintFormat* formats, std::string_view path,
                                 const Scope& scope) const {
    for (const PrintFormat& format : each(formats)) {
      if (view(format.asn1) == path && next_match(format, scope.from, scope) < scope.to) {
        return &format;
      }
      if (!format.form || format.form->choice != PRINTFORM_BLOCK) continue;
      const PrintFormat* inner =
          find_format(record_of<PrintFormBlock>(format.form)->components, path, scope);
      if (inner) return inner;
    }
    return nullptr;
  }

  const Elements& elements_;
  TextWriter writer_;
  std::vector<Use> uses_;  // under way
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
    if (!all.empty()) all += node.next ? ", " : " & ";
    all += authors.choice == AUTHLIST_STD ? PersonIdPrint(record_of<Author>(&node)->name)
           : record_of<char>(&node)       ? record_of<char>(&node)
                                          : "?";
  }
  return all;
}

}  // namespace

std::optional<std::string> print_by_template(AsnPass write, const char* name,
                                             const StdPrintOptions& options) {
  const PrintTemplate* used = PrintTemplateFind(name);
  if (!used || !TemplatePrinter::is_usable(used->format)) return std::nullopt;
  const Elements elements = elements_of(write);
  if (elements.empty()) return "";
  TemplatePrinter printer(elements, options);
  printer.print(*used, {0, elements.size(), nullptr});
  std::string text = printer.take();
  if (!options.file) return text;
  const auto is_unprintable = [](unsigned char c) {
    return c > 126 || (c < 32 && c != '\t' && c != '\n' && c != '\r');
  };
  std::ranges::replace_if(text, is_unprintable, '#');
  const bool written = std::fwrite(text.data(), 1, text.size(), options.file) == text.size() &&
                       std::fflush(options.file) == 0;
  return written ? std::optional<std::string>("") : std::nullopt;
}

}  // namespace quorl
