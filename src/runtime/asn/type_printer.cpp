/*
 * Prints type trees in two forms: as ASN.1 module definitions on a stream, and as an indented
 * listing of nodes in a file. The first goes from AsnPrintModule to AsnPrintType, which calls
 * itself for elements and shares the indentation and comma flags of the stream with the value
 * writer. The second takes the types that carry an order hint, sorted by it, and follows both
 * references and elements from each.
 */
#include "runtime/asn/type_printer.h"

#include <algorithm>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/asn/stream.h"
#include "runtime/asn/text_writer.h"
#include "runtime/asn/type_tree.h"

namespace quorl {
namespace {

void print(AsnIo* stream, const std::string& text) { AsnPrintCharBlock(text, stream); }
void end_line(AsnIo* stream) { AsnIoPuts(stream); }
void blank_line(AsnIo* stream) {
  end_line(stream);
  end_line(stream);
}

constexpr std::string_view kListBreak = "        ";

// EXPORTS and IMPORTS: names of types, and behind each group of imports its module.
void print_names(AsnIo* stream, const AsnModule* module, uint32_t flag, const char* keyword) {
  const bool are_imports = flag == kAsnImported;
  const char* source = nullptr;
  bool is_first = true;
  for (const AsnType* type = module->first_type; type; type = type->next) {
    if (!(type->flags & flag)) continue;
    // Compares with the source of the type before, so types of one module must be adjacent to
    // share a group. For A and B from M and C from N the text is A , B FROM M C FROM N ; across
    // lines. Exports have no source and get commas only.
    const bool begins_group =
        are_imports && source && std::string_view(source) != type->imported_from;
    if (is_first) {
      print(stream, keyword);
    } else {
      print(stream, begins_group ? std::string(" FROM ") + source : " ,");
      end_line(stream);
      print(stream, std::string(kListBreak));
    }
    print(stream, type->name);
    if (are_imports) source = type->imported_from;
    is_first = false;
  }
  // Without a matching type nothing is printed, not even the keyword.
  if (is_first) return;
  print(stream, source ? std::string(" FROM ") + source + " ;" : " ;");
  blank_line(stream);
}

void open_braces(AsnIo* stream) {
  print(stream, " {");
  AsnPrintIndent(true, stream);
  AsnPrintNewLine(stream);
  // AsnPrintNewLine clears the flag, and begin_item would then put a comma in front of the first
  // item.
  stream->level_first[stream->indent_depth] = true;
}
void begin_item(AsnIo* stream) {
  if (!stream->level_first[stream->indent_depth]) AsnPrintNewLine(stream);
  stream->level_first[stream->indent_depth] = false;
}
void close_braces(AsnIo* stream) {
  print(stream, " }");
  AsnPrintIndent(false, stream);
}

void print_tag(AsnIo* stream, const AsnType* type) {
  if (type->tag_class == kAsnUntagged) return;
  // A class without a word here is printed as the bare number, such as [ 0 ], against [
  // APPLICATION 3 ].
  const char* tag_class = type->tag_class == kAsnUniversal     ? "UNIVERSAL "
                          : type->tag_class == kAsnApplication ? "APPLICATION "
                          : type->tag_class == kAsnPrivate     ? "PRIVATE "
                                                               : "";
  print(stream, std::string("[ ") + tag_class + std::to_string(type->tag_number) + " ] ");
  if (type->flags & kAsnImplicit) print(stream, "IMPLICIT ");
}

std::string default_text(const AsnValueNode* value) {
  while (value && value->value_kind > kAsnDefaultReal) value = value->next;
  // The loop above passes over nodes that hold no default, which relies on the default kinds being
  // numbered up to kAsnDefaultReal. A chain without one gives an empty text.
  if (!value) return "";
  switch (value->value_kind) {
    case kAsnDefaultString:
      return std::string("\"") + value->name + "\"";
    case kAsnDefaultBoolean:
      return value->number ? "TRUE" : "FALSE";
    case kAsnDefaultInteger:
      return std::to_string(value->number);
    default:
      // std::to_string prints six decimals, so 0.5 appears as 0.500000.
      return std::to_string(value->real);
  }
}

void dump(int depth, const AsnType* type, const char* label, FILE* file,
          std::vector<const AsnType*>& open) {
  // `open` holds the nodes from the root down to this one, not all that were visited. A type that
  // contains itself is printed once more with `&>` and not entered again, while one used in two
  // separate branches is expanded in both.
  const bool is_open = std::find(open.begin(), open.end(), type) != open.end();
  // Below the top an annotated type is only mentioned, which keeps its tree from being repeated
  // wherever it is used.
  const bool is_hinted = depth > 0 && type->annotations;
  std::fprintf(
      file, "%s%s%s%s[%lu] %d (%s) |%s| %s %s %s\n",
      std::string(static_cast<size_t>(depth), '.').c_str(), is_hinted ? "#>" : "",
      is_open ? "&>" : "", label, static_cast<unsigned long>(std::hash<const void*>()(type)),
      type->kind, type->name ? type->name : "null", type->xml_name ? type->xml_name : "null",
      type->refers_to ? "type" : "notype", type->flags & kAsnImported ? "import" : "notimport",
      type->members ? "branch" : "nobranch");
  if (is_open || is_hinted) return;
  open.push_back(type);
  if (type->refers_to) dump(depth + 1, type->refers_to, "TYPE=", file, open);
  for (const AsnType* element = asn_own_elements(type); element; element = element->next) {
    dump(depth + 1, element, "Branch=", file, open);
  }
  open.pop_back();
}

}  // namespace

void AsnPrintModule(AsnModule* module, AsnIo* stream) {
  stream->printing_module = true;
  print(stream, std::string(module->module_name) + " DEFINITIONS ::=");
  end_line(stream);
  print(stream, "BEGIN");
  blank_line(stream);
  print_names(stream, module, kAsnExported, "EXPORTS ");
  print_names(stream, module, kAsnImported, "IMPORTS ");
  for (AsnType* type = module->first_type; type; type = type->next) {
    // Imported types appear only in the IMPORTS list, as their definitions belong to another
    // module.
    if (type->flags & kAsnImported) continue;
    print(stream, std::string(type->name) + " ::= ");
    AsnPrintType(type, stream);
    blank_line(stream);
  }
  print(stream, "END");
  end_line(stream);
  stream->printing_module = false;
}

void AsnPrintType(AsnType* type, AsnIo* stream) {
  print_tag(stream, type);
  const AsnType* refers_to = type->refers_to;
  if (refers_to) print(stream, refers_to->name);
  if (AsnType* elements = asn_own_elements(type)) {
    // A type with elements of its own must have `refers_to` set, as it is used here without a
    // check. A list has a single element type, printed on the same line without braces or a name.
    if (asn_is_list(refers_to->kind)) {
      print(stream, " ");
      AsnPrintType(elements, stream);
    } else {
      open_braces(stream);
      for (AsnType* element = elements; element; element = element->next) {
        begin_item(stream);
        print(stream, std::string(element->name) + " ");
        AsnPrintType(element, stream);
      }
      close_braces(stream);
    }
  } else if (refers_to && asn_is_built_in(refers_to) && asn_named_values(type)) {
    // Named values are written out only where the type refers directly to a built-in one. A
    // reference to a defined type prints just its name, and the values stand in that definition.
    open_braces(stream);
    for (const AsnValueNode* value = type->named_values; value; value = value->next) {
      begin_item(stream);
      print(stream, std::string(value->name) + " (" + std::to_string(value->number) + ")");
    }
    close_braces(stream);
  }
  if (type->flags & kAsnOptional) print(stream, " OPTIONAL");
  if (type->flags & kAsnHasDefault) {
    print(stream, " DEFAULT " + default_text(type->default_value));
  }
}

std::vector<AsnType*> asn_types_in_hinted_order(AsnModule* module) {
  std::vector<AsnType*> types;
  for (AsnType* type = module->first_type; type; type = type->next) {
    if (AsnOptionGet(type->annotations, kAsnOrderHint, 0, nullptr)) types.push_back(type);
  }
  const auto place = [](const AsnType* type) {
    // The result is used unchecked because the loop above admits only types that have this hint;
    // both calls must ask for the same one.
    return AsnOptionGet(type->annotations, kAsnOrderHint, 0, nullptr)->data.int_value;
  };
  // Types with equal hints keep their order in the module.
  std::ranges::stable_sort(types, {}, place);
  return types;
}

void AsnPrintTreeModule(AsnModule* module, FILE* file) {
  for (AsnType* type : asn_types_in_hinted_order(module)) {
    AsnPrintTreeType(0, type, "TYPE=", file);
    std::fputc('\n', file);
  }
}

void AsnPrintTreeType(int depth, AsnType* type, const char* label, FILE* file) {
  std::vector<const AsnType*> open;
  dump(depth, type, label, file, open);
}

}  // namespace quorl
