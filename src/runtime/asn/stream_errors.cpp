/*
 * Builds the text of a stream error and hands it to the stream's error hook or, without one, to
 * the general error posting. A caller passes a message number and loose values: the number picks a
 * template, the values fill its conversions, and the file name and the path of open types go in
 * front. The stream supplies the line number and the mode, and takes the `failed` mark before the
 * message goes out. The returned AsnFailure lets a caller report and give up in one return
 * statement.
 */
#include "runtime/asn/stream_errors.h"

#include <string>

#include "runtime/asn/stream.h"
#include "runtime/asn/type_stack.h"
#include "runtime/asn/type_tree.h"
#include "runtime/errors/error_post.h"

namespace quorl {
namespace {

// "%s" stands for a text, any other conversion for a number ("%c": for a character). The numbers of
// the messages are the subcodes under which they are posted.
constexpr const char* kMessages[] = {
    "Sorry. Not supported yet",
    "Cannot start AsnDeBinType() with unknown Type",
    "tag mismatch on %s",
    "Expected 00 after tag for %s",
    "Tag mismatch on SET/SEQ OF %s",
    "Unable to match element in %s.",
    "element %s out of order in SEQUENCE %s",
    "Skipped element %s in SEQUENCE %s",
    "AsnDeBinDecr: lenstack[%d] < 0",
    "type [%s]. Unresolved imported type [%s]",
    "type [%s]. Unresolved base type [%s]",
    "Unable to read value of %s.",
    "%ld is an invalid value for %s.",
    "Boolean %s must be one byte",
    "Can't allocate %ld bytes for %s",
    "AsnDeBinReal- not encoded as decimal",
    "NULL value without 0 length for %s",
    "Premature end of file",
    "End Struct too late in value",
    "Unable to write value of %s.",
    "AsnEndStruct with nothing on stack.",
    "AsnEndStruct of %s does not match %s",
    "%s [%s] is not an element of %s",
    "[%s] CHOICE may only have one value [%s]",
    "Cannot duplicate element %s in SEQ or SET %s",
    "Parent type not struct. %s isa=%d",
    "Input value file must start with Defined Type. line %ld",
    "Type Reference not found in module. line %ld",
    "Expected ::= after Type Reference on input. line %ld",
    "Expected to start with %s. line %ld",
    "Expected comma or } in input value. line %ld",
    "Expected identifier. line %ld",
    "Unable to match element in %s. line %ld",
    "element %s out of order in SEQUENCE %s. line number %ld",
    "Skipped element %s in SEQUENCE %s. line %ld",
    "type [%s]. Unresolved imported type [%s]. line %ld",
    "type [%s]. Unresolved base type [%s]. line %ld",
    "Expected { line %ld",
    "Unable to read value of %s. line %ld",
    "Integer value not found for %s. line %ld",
    "Invalid value for %s. line %ld",
    "General defined values not supported yet. %s on line %ld",
    "Invalid value for BOOLEAN %s.  line %ld",
    "No \" on string start for %s. line %ld",
    "No \" on string end for %s. line %ld",
    "No ' on OCTET start for %s. line %ld",
    "AsnLexReadOctets on %s. line %ld",
    "No 'H on OCTETs end for %s. line %ld",
    "Uneven number in OCTETS for %s. line %ld",
    "REAL %s must start with {. line %ld",
    "mantissa error on %s. line %ld",
    "comma missing after mantissa on %s. line %ld",
    "base incorrect on %s. line %ld",
    "only base 2 or 10 allowed. %s on line %ld",
    "comma missing after base on %s. line %ld",
    "exponent error on %s.  line %ld",
    "no } on %s.  line %ld",
    "Expected NULL for %s.  line %ld",
    "Can't identify Bit/Hex string line %ld",
    "Unrecognized token %c. line %ld",
    "ReadModule: Ref or ident required. line %ld but got %s",
    "No ] on tag. line %ld",
    "AsnLexTReadType: defined number not supported. line %ld",
    "No integer tag. line %ld",
    "Sorry. Subtypes not supported yet. line %ld",
    "Enumerated type MUST have values. line %ld",
    "Expected comma around line %ld",
    "%s is an ASN.1 reserved word. line %ld",
    "object identifier not implemented",
    "Module: missing %s. line %ld",
    "Comma out of place. line %ld",
    "IMPORTS: expected typeref before FROM on line %ld",
    "IMPORTS: expected Module on line %ld",
    "Object Indentifier not supported. line %ld",
    "Input line longer than %d. line %ld",
    "AsnIoTell on non-FILE",
    "AsnIoSeek on non-INPUT file",
    "AsnIoSeek on non-FILE",
    "Read Error [%d] in AsnIoReadBlock",
    "AsnIoWriteBlock: too few bytes written [retvalue %d, requested %d]",
    "No file name given on AsnIoOpen",
    "Unrecognized AsnIoOpen mode [%s]",
    "Cannot open file [%s]",
    "Cannot open parse tree load file [%s]",
    "[%s] should be EXPORTED from module [%s]",
    "Cannot find path to parse tree load files",
    "Expected identifier for named integer. line %ld",
    "Missing ( in named integer. line %ld",
    "Missing ) in named integer. line %ld",
    "Expected OF on line %ld",
    "Expected STRING. line %ld",
    "Invalid token after OF. line %ld",
    "Syntax error after OBJECT. line %ld",
    "Sorry. COMPONENTS OF not supported yet. line %ld",
    "Default for %s not supported",
    "Sorry.  Cannot find type def for %s to set DEFAULT. line %ld",
    "IMPORTS: expected Ref line %ld",
    "EXPORTS line after IMPORTS. line %ld",
    "%s is not a valid Type name. line %ld",
    "Redefinition of %s. line %ld",
    "Type %s was not resolved in module %s",
    "IMPORTED Type %s was never referenced in module %s",
    "No IMPORT source for type %s in module %s",
    "Did not AsnReadId before AsnReadVal. line %ld",
    "Did not AsnReadVal before AsnReadId. line %ld",
    "Did not load parse trees for trying to explore them",
    "Invalid value(s) [%d] in VisibleString [%s ...]",
    "Values nested deeper than %d levels",
    "Number out of range for %s",
};

// Fills the template with two cursors over the same list, one that stops at texts and one that
// stops at numbers, so the two kinds needn't stand in the order of the conversions. For number 12,
// "%ld is an invalid value for %s.", the values {type, 7} and {7, type} give the same message.
// `number` must be an index of kMessages.
std::string formatted(int number, std::initializer_list<AsnMessageValue> values, int32_t line) {
  // The next text, or the next number, among the values.
  auto text = values.begin(), digits = values.begin();
  std::string message;
  // The templates have no escape for a percent sign itself, and none may end with one, since the
  // step past it would then reach the terminator.
  for (const char* at = kMessages[number]; *at; ++at) {
    if (*at != '%') {
      message += *at;
    } else if (*++at == 's') {
      while (text != values.end() && !text->text) ++text;
      // A missing text leaves nothing in its place, while a missing number becomes the line.
      if (text != values.end()) message += text++->text;
    } else {
      while (digits != values.end() && digits->text) ++digits;
      // This is why callers leave the line out. For "Unrecognized token %c. line %ld" with just a
      // character given, %c uses up that number, and %ld finds none and falls back to `line`.
      const int64_t value = digits != values.end() ? digits++->number : line;
      if (*at == 'c') {
        message += static_cast<char>(value);
      } else {
        message += std::to_string(value);
        // In "%ld" the pointer stands on the l here. This step moves it to the d, which the loop's
        // own step then passes; for "%d" the loop's step is enough.
        if (*at == 'l') ++at;
      }
    }
  }
  return message;
}

}  // namespace

// `type` must not be null, though its name may be. In `formatted` a `text` that isn't null is what
// marks a value as a text, so an unnamed type has to get one too.
AsnMessageValue::AsnMessageValue(const AsnType* type) : text(AsnErrGetTypeName(type->name)) {}

AsnFailure AsnIoErrorMsg(AsnIo* stream, int number, std::initializer_list<AsnMessageValue> values) {
  constexpr int kErrorCode = 65;
  const std::string message = formatted(number, values, stream ? stream->line_number : 0);
  if (!stream) {
    // The finished message goes in as an argument and not as the format, since a name in it could
    // hold a percent sign.
    post_error("CoreLib", SEV_FATAL, kErrorCode, number, "%s", message.c_str());
    return {};
  }
  // Just one case is not fatal: kErrNonprinting under kAsnNonprintReport. It leaves `failed` as it
  // was and is posted as SEV_ERROR.
  const bool fatal = number != kErrNonprinting || stream->nonprint_mode != kAsnNonprintReport;
  std::string text = stream->file_name;
  if (stream->mode & kAsnInput) {
    text += "Input";
  } else {
    // What was written so far goes out before the message, because posting a fatal one can end the
    // program.
    AsnIoFlush(stream);
    text += "Output";
  }
  // Marked before the message is delivered, so that the mark holds even if a hook throws.
  if (fatal) stream->failed = true;
  // The path shows the type stack as it stands now, so a caller has to report before it changes
  // the level.
  const std::string path = AsnTypeDumpStack(stream);
  text += path.empty() ? " " : "\n" + path + "\n";
  text += message;
  // A hook replaces the post altogether. It gets the number and the text but not the severity, and
  // when it returns, the caller goes on with the failure value.
  if (stream->error_hook) {
    stream->error_hook(number, text.c_str());
  } else {
    post_error("CoreLib", fatal ? SEV_FATAL : SEV_ERROR, kErrorCode, number, "%s", text.c_str());
  }
  return {};
}

// Text input gets message 40, whose "line %ld" is filled from the stream because the type is the
// one value passed. Other input gets message 108, which names no line.
AsnFailure asn_refuse_number(AsnIo* stream, const AsnType* type) {
  const bool has_lines = stream->mode & kAsnText;
  return AsnIoErrorMsg(stream, has_lines ? kErrTextInvalidValue : kErrOutOfRange, {type});
}

// Hands back the given pointer or a literal, so the result is not to be freed and is valid as long
// as the name is.
const char* AsnErrGetTypeName(const char* name) { return name ? name : ".E"; }

}  // namespace quorl
