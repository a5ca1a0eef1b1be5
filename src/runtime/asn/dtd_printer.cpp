/*
 * Turns type trees into element and attribute declarations, and writes the file that joins the
 * modules. For a module, a heading with its exports and imports comes first, then each type with a
 * comment, its declaration and those of the elements inside it. All of this goes through one print
 * function into the stream's output, where the current column is kept. The joining file takes
 * another path: the imports are followed from module to module, and the resulting list is written
 * straight to a file of its own.
 */
#include "runtime/asn/dtd_printer.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <string_view>

#include "runtime/asn/stream.h"
#include "runtime/asn/text_writer.h"
#include "runtime/asn/type_printer.h"
#include "runtime/asn/type_tree.h"
#include "runtime/asn/xml_names.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"

namespace quorl {
namespace {

// All text for the stream has to pass through here: end_line takes a line_pos of 0 to mean that
// nothing stands on the line yet.
void print(AsnIo* stream, std::string_view text) {
  stream->output += text;
  stream->line_pos += static_cast<int64_t>(text.size());
}
// An empty line holds one blank.
void end_line(AsnIo* stream) {
  if (stream->line_pos == 0) print(stream, " ");
  AsnIoPuts(stream);
}

void AsnXMLCommentBegin(AsnIo* stream) { print(stream, "<!-- "); }
void AsnXMLCommentEnd(AsnIo* stream) {
  print(stream, " -->");
  end_line(stream);
}
// The text must not hold two hyphens in a row, which XML forbids inside a comment.
void print_comment(AsnIo* stream, const std::string& text) {
  AsnXMLCommentBegin(stream);
  print(stream, text);
  AsnXMLCommentEnd(stream);
}

// Items of a list stand on lines of their own.
constexpr const char* kReferenceIndent = "          ";
constexpr const char* kItemIndent = "               ";
void AsnXMLElementAdd(AsnIo* stream, const char* separator, const char* indent,
                      const std::string& item) {
  // The separator belongs to the item before, so it still goes on the old line. The caller passes
  // an empty one for the first item.
  print(stream, separator);
  end_line(stream);
  print(stream, indent);
  print(stream, item);
}

// The comment is opened only at the first type with the flag, so a module without such types
// prints nothing. Imported types are grouped by source as they follow each other in the module: A
// and B from M, then C from N, give "A , B FROM M C FROM N", with line breaks between. For
// exported types the source stays null and no FROM is printed.
void print_references(AsnIo* stream, const AsnModule* module, uint32_t flag, const char* heading) {
  bool is_first = true;
  const char* source = nullptr;
  const auto end_group = [&] {
    if (source) print(stream, std::string(" FROM ") + source);
  };
  for (const AsnType* type = module->first_type; type; type = type->next) {
    if (!(type->flags & flag)) continue;
    if (is_first) {
      AsnXMLCommentBegin(stream);
      print(stream, heading);
    }
    const bool begins_group =
        flag == kAsnImported && source && std::string_view(source) != type->imported_from;
    // The old group must be closed before source moves on to the new type, as end_group prints the
    // source it finds there.
    if (begins_group) end_group();
    AsnXMLElementAdd(stream, is_first || begins_group ? "" : " ,", kReferenceIndent,
                     GetXMLname(type));
    if (flag == kAsnImported) source = type->imported_from;
    is_first = false;
  }
  if (is_first) return;
  end_group();
  AsnXMLCommentEnd(stream);
}

// Only a built-in type referred to directly gives its own kind. A type defined by way of another
// named type counts as kAsnElement, even if that one is an INTEGER in the end.
int16_t direct_kind(const AsnType* type) {
  return type->refers_to && asn_is_built_in(type->refers_to) ? type->refers_to->kind
                                                             : int16_t{kAsnElement};
}

void AsnXMLElementStart(const AsnType* type, AsnIo* stream) {
  const AsnOption* comment = AsnOptionGet(type->annotations, kAsnCommentHint, 0, nullptr);
  if (comment) {
    AsnXMLCommentBegin(stream);
    // Passing the last hint makes the search go on behind it, so all hints of the type share one
    // comment, each on a line of its own.
    for (; comment; comment = AsnOptionGet(type->annotations, kAsnCommentHint, 0, comment)) {
      end_line(stream);
      print(stream, static_cast<const char*>(comment->data.pointer_value));
    }
    AsnXMLCommentEnd(stream);
  }
  const int16_t kind = direct_kind(type);
  // These three kinds get no parentheses, and AsnPrintTypeXML closes their declarations itself and
  // returns false. The two places have to agree, or a parenthesis is left over or missing.
  const bool is_empty = kind == kAsnBoolean || kind == kAsnNull || kind == kAsnEnumerated;
  print(stream, std::string("<!ELEMENT ") + GetXMLname(type) + (is_empty ? " " : " ( "));
}

void AsnXMLElementEnd(AsnIo* stream) {
  print(stream, " )>");
  end_line(stream);
}

// The attribute that names a value.
void print_value_list(AsnIo* stream, const AsnType* type, const char* presence) {
  print(stream, std::string("<!ATTLIST ") + GetXMLname(type) + " value ( ");
  for (const AsnValueNode* value = type->named_values; value; value = value->next) {
    // A value without a name is listed by its number.
    AsnXMLElementAdd(stream, value == type->named_values ? "" : " |", kItemIndent,
                     value->name ? value->name : std::to_string(value->number));
  }
  print(stream, " ) ");
  const AsnValueNode* unnamed = type->default_value;
  // Only a default given by name is printed as the attribute's default; with any other, or none,
  // the presence word is used. Values red and green with default green give: value ( red | green )
  // "green".
  if (unnamed && unnamed->value_kind == kAsnDefaultString) {
    print(stream, std::string("\"") + unnamed->name + "\" >");
  } else {
    print(stream, std::string(presence) + " >");
  }
  end_line(stream);
}

// The element's declaration ends here, and the value goes into an attribute. With a default the
// attribute may be left out of a document, without one it is required.
void print_boolean(AsnIo* stream, const AsnType* type) {
  print(stream, "%BOOLEAN; >");
  end_line(stream);
  print(stream, std::string("<!ATTLIST ") + GetXMLname(type) + " value ( true | false ) ");
  const AsnValueNode* value = type->default_value;
  if (value && value->value_kind == kAsnDefaultBoolean) {
    print(stream, value->number ? "\"true\"" : "\"false\"");
  } else {
    print(stream, " #REQUIRED");
  }
  print(stream, " >");
  end_line(stream);
}

// The names between % and ; are parameter entities. XML wants them declared before they are used,
// and the text printed here doesn't declare them.
const char* content_entity(int16_t kind) {
  switch (kind) {
    case kAsnInteger:
    case kAsnBigInt:
      return "%INTEGER;";
    case kAsnOctetString:
      return "%OCTETS;";
    case kAsnReal:
      return "%REAL;";
    default:
      return "#PCDATA";
  }
}

// What an element may contain. True if the declaration is still to be closed.
bool AsnPrintTypeXML(AsnType* type, AsnIo* stream) {
  const int16_t kind = direct_kind(type);
  // The type has another type as its whole content, so the content is a single element with that
  // type's name.
  if (kind == kAsnElement) {
    print(stream, GetXMLname(type->refers_to));
    return true;
  }
  if (const AsnType* elements = asn_own_elements(type)) {
    // The star allows any number of elements, also none, so an empty list is valid.
    if (asn_is_list(kind)) {
      print(stream, std::string(GetXMLname(elements)) + "*");
      return true;
    }
    const bool is_choice = kind == kAsnChoice;
    for (const AsnType* element = elements; element; element = element->next) {
      // An element with a default counts as one that may be missing, like an optional one. With a
      // and an optional b, a SEQUENCE prints "a , b?" but a CHOICE "a | b", since exactly one
      // alternative stands there.
      const bool may_be_missing = element->flags & (kAsnOptional | kAsnHasDefault);
      AsnXMLElementAdd(
          stream,
          element == elements ? ""
          : is_choice         ? " |"
                              : " ,",
          kItemIndent,
          std::string(GetXMLname(element)) + (!is_choice && may_be_missing ? "?" : ""));
    }
    return true;
  }
  switch (kind) {
    case kAsnBoolean:
      print_boolean(stream, type);
      return false;
    case kAsnNull:
      print(stream, "%NULL; >");
      end_line(stream);
      return false;
    case kAsnEnumerated:
      print(stream, "%ENUM; >");
      end_line(stream);
      print_value_list(stream, type, "#REQUIRED");
      return false;
    case kAsnInteger:
      // Without named values an INTEGER leaves the switch and is handled like other plain content.
      // With them the element must be closed before its attribute list begins. The attribute is
      // #IMPLIED, as the number can stand in the content alone.
      if (!type->named_values) break;
      print(stream, "%INTEGER;");
      AsnXMLElementEnd(stream);
      print_value_list(stream, type, "#IMPLIED");
      return false;
  }
  print(stream, content_entity(kind));
  return true;
}

void print_declaration(AsnIo* stream, AsnType* type) {
  AsnXMLElementStart(type, stream);
  if (AsnPrintTypeXML(type, stream)) AsnXMLElementEnd(stream);
}

// The elements that stand inside a type. Those of lists are declared with their own type, unless
// that has no name.
void AsnPrintSubTypeXML(AsnType* type, AsnIo* stream) {
  // Two passes keep one level together: all elements are declared first, then the contents of each
  // follow, level by level down the tree.
  AsnType* elements = asn_own_elements(type);
  if (!elements) return;
  if (asn_is_list(direct_kind(type)) && direct_kind(elements) == kAsnElement) return;
  for (AsnType* element = elements; element; element = element->next) {
    print_declaration(stream, element);
  }
  for (AsnType* element = elements; element; element = element->next) {
    if (!asn_own_elements(element)) continue;
    end_line(stream);
    AsnPrintSubTypeXML(element, stream);
  }
}

void print_entity(FILE* file, const std::string& name, const std::string& public_name) {
  // The first statement declares an external entity for the module, the second refers to it, which
  // makes a parser read the module at that place. With an empty prefix, a name of Seq leads to the
  // file Seq.mod.
  std::fprintf(file, "\n<!ENTITY %% %s_module PUBLIC \"-//ZORV//%s Module//EN\" \"%s%s.mod\">\n",
               name.c_str(), public_name.c_str(), AsnGetXMLmodulePrefix(), name.c_str());
  std::fprintf(file, "%%%s_module;\n", name.c_str());
}

}  // namespace

void AsnPrintModuleXML(AsnModule* module, AsnIo* stream) {
  const std::string ruler(44, '=');
  print_comment(stream, ruler);
  print_comment(stream,
                std::string("This section mapped from ASN.1 module ") + module->module_name);
  print_references(stream, module, kAsnExported, "Elements used by other modules:");
  print_references(stream, module, kAsnImported, "Elements referenced from other modules:  ");
  print_comment(stream, ruler);
  std::vector<AsnType*> types = asn_types_in_hinted_order(module);
  // Without a hinted order the types come as they stand in the module. Imported ones are left out,
  // as they are declared with the module they come from.
  if (types.empty()) {
    for (AsnType* type = module->first_type; type; type = type->next) {
      if (!(type->flags & kAsnImported)) types.push_back(type);
    }
  }
  for (AsnType* type : types) AsnPrintTopTypeXML(stream, type);
  end_line(stream);
}

void AsnPrintTopTypeXML(AsnIo* stream, AsnType* type) {
  print_comment(stream, std::string("Definition of ") + GetXMLname(type));
  end_line(stream);
  print_declaration(stream, type);
  end_line(stream);
  AsnPrintSubTypeXML(type, stream);
  end_line(stream);
  end_line(stream);
}

// Gives null when no module has the name. The name itself must not be null, as it is compared as a
// string.
AsnModule* AsnModuleFind(const char* name) {
  AsnModule* module = AsnAllModPtr();
  while (module && std::string_view(module->module_name) != name) module = module->next;
  return module;
}

void AsnModuleGetList(AsnModule* module, std::vector<AsnModule*>& list) {
  constexpr size_t kMost = 50;
  // This check also ends circular imports, because a module is added before its own imports are
  // followed: if A and B import from each other, the list becomes A, B and the second visit to A
  // returns at once.
  if (std::find(list.begin(), list.end(), module) != list.end()) return;
  if (list.size() >= kMost) {
    post_error("CoreLib", SEV_ERROR, 0, 0, "Exceeded %d amps in AsnModuleGetList",
               static_cast<int>(kMost));
    return;
  }
  list.push_back(module);
  for (const AsnType* type = module->first_type; type; type = type->next) {
    if (!(type->flags & kAsnImported)) continue;
    if (AsnModule* source = AsnModuleFind(type->imported_from)) {
      AsnModuleGetList(source, list);
    } else {
      // A source that isn't registered is reported for each type imported from it, and the search
      // goes on with the rest.
      post_error("CoreLib", SEV_ERROR, 0, 0, "Can't find module %s", type->imported_from);
    }
  }
}

bool AsnPrintModuleXMLInc(AsnModule* module, const char* path) {
  std::vector<AsnModule*> modules;
  AsnModuleGetList(module, modules);
  FILE* file = Qel_FileOpen(path, "w");
  if (!file) return false;
  std::fprintf(file,
               "<!-- %s\n"
               "  This file is built from a series of basic modules.\n"
               "  The actual ELEMENT and ENTITY declarations are in the modules.\n"
               "  This file is used to put them together.\n"
               "-->\n",
               path);
  print_entity(file, "ZORV_Entity", "ZORV Entity");
  for (const AsnModule* one : modules) {
    const std::string name = MakeXMLModuleName(one);
    print_entity(file, name, MakeXMLPublicName(name));
  }
  // Buffered text may fail to reach the disk only at closing, so the result of closing decides.
  return Qel_FileClose(file);
}

}  // namespace quorl
