/*
 * Turns a sequence of values into nested XML elements. asn_write_xml is called once for each value
 * and once more for the end of each structure; it opens the element, then either goes one level
 * down or prints the content and closes the element again. The type stack in the stream remembers
 * which elements are open, so the closing tags are found there and not passed in. A CHOICE gets no
 * end call of its own: its element closes as soon as the value inside it is complete.
 */
#include "runtime/asn/xml_writer.h"

#include <cstdio>
#include <string>

#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_stack.h"
#include "runtime/asn/type_tree.h"
#include "runtime/asn/xml_names.h"

namespace quorl {
namespace {

// Elements whose value is an attribute, or that have none.
bool may_be_empty(int16_t kind) {
  return kind == kAsnBoolean || kind == kAsnInteger || kind == kAsnEnumerated ||
         kind == kAsnBigInt || kind == kAsnNull;
}

// An element of a defined type has that type's element inside its own, unless the two have one
// name, as in a list.
AsnType* inner_type(AsnType* type) {
  // Null means that one element is enough. The opening and closing functions all ask here, so that
  // they agree on whether there are one or two tags to write.
  AsnType* base = AsnFindBaseType(type);
  return base != type && std::string_view(GetXMLname(base)) != GetXMLname(type) ? base : nullptr;
}

void AsnXMLTag(AsnIo* stream, const char* before, const AsnType* type, const char* behind) {
  const char* name = type->xml_name ? type->xml_name : "NONAME_FOUND";
  AsnPrintCharBlock(std::string(before) + name + behind, stream);
}

// The last opening tag stays open if a value or "/>" is to come in it.
void AsnXMLBegin(AsnIo* stream, AsnType* type) {
  // For an element year of a defined type Year that is an INTEGER, this writes <year>, a deeper
  // line and then <Year without its bracket. print_element adds the rest of that tag.
  const bool stays_open = may_be_empty(AsnFindBaseIsa(type));
  if (AsnType* inner = inner_type(type)) {
    AsnXMLTag(stream, "<", type, ">");
    AsnPrintIndent(true, stream);
    AsnPrintNewLine(stream);
    type = inner;
  }
  AsnXMLTag(stream, "<", type, stays_open ? "" : ">");
}

void close_outer(AsnIo* stream, AsnType* type) {
  AsnPrintIndent(false, stream);
  AsnPrintNewLine(stream);
  AsnXMLTag(stream, "</", type, ">");
}

void AsnXMLTerm(AsnIo* stream, AsnType* type) {
  AsnType* inner = inner_type(type);
  AsnXMLTag(stream, "</", inner ? inner : type, ">");
  if (inner) close_outer(stream, type);
}

// Ends the tag that AsnXMLBegin left open, so it suits only the kinds for which may_be_empty is
// true. The outer element, if there is one, still needs a full closing tag.
void AsnXMLTermEmpty(AsnIo* stream, AsnType* type) {
  AsnPrintCharBlock("/>", stream);
  if (inner_type(type)) close_outer(stream, type);
}

void print_attribute(AsnIo* stream, const std::string& value) {
  AsnPrintCharBlock(" value=\"" + value + "\"", stream);
}

void print_header(AsnIo* stream, AsnType* type) {
  std::string module = GetXMLModuleName(type);
  if (module.empty()) module = "Not_Found";
  AsnPrintCharBlock("<?xml version=\"1.0\"?>", stream);
  AsnPrintNewLine(stream);
  // The public name has spaces where the file name keeps its underscores: module Test_Mod gives
  // "Test Mod" in the first and Test_Mod.dtd in the second.
  AsnPrintCharBlock("<!DOCTYPE " + std::string(GetXMLname(type)) + " PUBLIC \"-//ZORV//" +
                        MakeXMLPublicName(module) + "/EN\" \"" + AsnGetXMLmodulePrefix() + module +
                        ".dtd\">",
                    stream);
  AsnPrintNewLine(stream);
}

// The type whose element stands for the value at a level.
AsnType* shown_at(const AsnIo* stream, int level) {
  AsnType* type = stream->type_stack[level].type;
  // The outermost value has no enclosing element to name it, so its type goes through
  // asn_shown_type first.
  return level == 0 ? asn_shown_type(type) : type;
}

// Closes the elements of the CHOICEs that end with the value just written.
void close_choices(AsnIo* stream) {
  // A CHOICE holds one value, so it ends with that value. The loop goes on upwards because a
  // CHOICE may itself be the value of another CHOICE, and then both end here.
  while (stream->type_level > 0 && stream->type_stack[stream->type_level - 1].kind == kAsnChoice) {
    AsnTypeSetIndent(false, stream);
    AsnPrintIndent(false, stream);
    AsnPrintNewLine(stream);
    AsnXMLTerm(stream, shown_at(stream, stream->type_level));
  }
}

bool open_level(AsnIo* stream) {
  AsnPrintIndent(true, stream);
  if (!AsnTypeSetIndent(true, stream)) return false;
  AsnPrintNewLine(stream);
  // The line break for the first value inside is already written, and this mark keeps
  // asn_write_xml from adding a second one. It is set last because the depth has to be the new
  // one.
  stream->level_first[stream->indent_depth] = true;
  return true;
}

bool print_element(AsnIo* stream, AsnType* type, int16_t kind, const DataValue* value,
                   AsnStreamFunc stream_func) {
  // A named INTEGER shows both forms, as in value="name">5, while a named ENUMERATED shows the
  // name alone and ends with "/>". Without a name both print just the number.
  const char* name = kind == kAsnInteger || kind == kAsnEnumerated
                         ? asn_value_name(type, value->int_value)
                         : nullptr;
  if (name) print_attribute(stream, name);
  if (kind == kAsnBoolean) print_attribute(stream, value->bool_value ? "true" : "false");
  if (kind == kAsnBoolean || kind == kAsnNull || (name && kind == kAsnEnumerated)) {
    AsnXMLTermEmpty(stream, type);
    return true;
  }
  switch (kind) {
    case kAsnInteger:
    case kAsnEnumerated:
    case kAsnBigInt:
      // These kinds had their tag left open for a possible attribute, so the bracket is written
      // here. The kinds below got theirs from AsnXMLBegin.
      AsnPrintChar('>', stream);
      AsnPrintInteger(kind == kAsnBigInt ? value->bigint_value : value->int_value, stream);
      break;
    case kAsnReal: {
      char digits[40];
      // %g keeps six significant digits, so 3.14159265 is written as 3.14159.
      std::snprintf(digits, sizeof digits, "%g", value->real_value);
      AsnPrintCharBlock(digits, stream);
      break;
    }
    default:
      if (!asn_print_content(stream, kind, value, stream_func)) return false;
  }
  AsnXMLTerm(stream, type);
  return true;
}

}  // namespace

bool asn_write_xml(AsnIo* stream, AsnType* type, int16_t kind, const DataValue* value,
                   AsnStreamFunc stream_func, bool is_first) {
  // The end of a structure arrives as a value of its own. The level is left first, so that
  // type_level points at the entry of the structure itself, the same one its opening tag was taken
  // from.
  if (asn_is_structure(kind) && value->int_value == kAsnEnd) {
    AsnTypeSetIndent(false, stream);
    AsnPrintIndent(false, stream);
    AsnPrintNewLine(stream);
    AsnXMLTerm(stream, shown_at(stream, stream->type_level));
    close_choices(stream);
    return true;
  }
  if (!stream->level_first[stream->indent_depth]) AsnPrintNewLine(stream);
  stream->level_first[stream->indent_depth] = false;
  AsnType* shown = shown_at(stream, stream->type_level);
  if (is_first) print_header(stream, shown);
  AsnXMLBegin(stream, shown);

  if (kind == kAsnChoice) return open_level(stream);
  if (asn_is_structure(kind)) {
    // The end was handled above, so here a structure may only start.
    if (value->int_value != kAsnStart) return AsnIoErrorMsg(stream, kErrEndTooLate);
    return open_level(stream);
  }
  if (!asn_is_primitive(kind)) return AsnIoErrorMsg(stream, kErrUnwritableType, {type});
  if (!print_element(stream, shown, kind, value, stream_func)) return false;
  // Reached only after the value is complete. A structure inside a CHOICE closes it from the end
  // branch above instead.
  close_choices(stream);
  return true;
}

void asn_print_escaped(AsnIo* stream, std::string_view text) {
  std::string escaped;
  escaped.reserve(text.size());
  for (char c : text) {
    // Unsigned, because a plain char may be negative for bytes above 127. Byte 233 becomes &#233;
    // and a line feed becomes &#10;.
    const auto code = static_cast<unsigned char>(c);
    switch (c) {
      case '"':
        escaped += "&quot;";
        break;
      case '&':
        escaped += "&amp;";
        break;
      case '\'':
        escaped += "&apos;";
        break;
      case '<':
        escaped += "&lt;";
        break;
      case '>':
        escaped += "&gt;";
        break;
      default:
        if (code < 32 || code > 126) {
          escaped += "&#" + std::to_string(code) + ";";
        } else {
          escaped += c;
        }
    }
  }
  AsnPrintCharBlock(escaped, stream);
}

}  // namespace quorl
