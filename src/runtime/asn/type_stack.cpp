/*
 * Tracks the structures open on a stream as a stack of levels and tests each element against it
 * before it is written. The slot at type_level holds the current element, and the slots below it
 * hold its open ancestors. AsnTypeValidateOut fills the current slot after asking whether the type
 * fits the parent one level down. AsnTypeSetIndent then turns that slot into a parent by opening
 * an empty one above it, or clears slots on the way back. The end of a structure has to be
 * validated before its level is closed, because the check needs the last element written.
 */
#include "runtime/asn/type_stack.h"

#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_tree.h"

namespace quorl {
namespace {

// What the path shows for the type at a level.
std::string level_name(const AsnIo* stream, int level) {
  const AsnType* type = stream->type_stack[level].type;
  if (!type) return " ";
  if (type->name) return type->name;
  // CHOICE levels are passed over, so an unnamed alternative inside a list element still shows as
  // "E".
  int parent = level - 1;
  while (parent >= 0 && stream->type_stack[parent].kind == kAsnChoice) --parent;
  return parent >= 0 && asn_is_list(stream->type_stack[parent].kind) ? "E" : "?";
}

bool is_text_input(const AsnIo* stream) {
  return (stream->mode & kAsnText) && (stream->mode & kAsnInput);
}

bool is_element(const AsnType* parent_base, const AsnType* type) {
  const AsnType* element = parent_base->members;
  // Members in a row can be tested by address range; linked ones have to be walked.
  if (parent_base->member_row) return type >= element && type < element + parent_base->member_row;
  while (element && element != type) element = element->next;
  return element;
}

// May the type come next in the structure that is open at a level?
bool fits(AsnIo* stream, const AsnLevel& parent, const AsnType* current, AsnType* type) {
  const AsnType* base = AsnFindBaseType(parent.type);
  if (!base) return false;
  if (parent.kind < kAsnSequence || parent.kind > kAsnChoice) {
    return AsnIoErrorMsg(stream, kErrParentNotStructure, {parent.type, parent.kind});
  }
  if (!is_element(base, type)) {
    return AsnIoErrorMsg(stream, kErrNotAnElement, {type, AsnFindBaseName(type), parent.type});
  }
  switch (parent.kind) {
    case kAsnSequence:
    case kAsnSet:
      // This test comes before the order check, which starts behind `current` and would report a
      // repeated element as out of order.
      if (type == current) return AsnIoErrorMsg(stream, kErrDuplicate, {type, parent.type});
      return parent.kind == kAsnSet || asn_check_order(stream, parent.type, current, type);
    case kAsnChoice:
      return !current || AsnIoErrorMsg(stream, kErrChoiceTwice, {parent.type, type});
    // What remains is SEQUENCE OF and SET OF, whose one element may repeat.
    default:
      return true;
  }
}

}  // namespace

bool AsnTypeSetIndent(bool push, AsnIo* stream) {
  auto& stack = stream->type_stack;
  int& level = stream->type_level;
  if (push) {
    if (level + 1 >= kAsnMaxLevel) {
      return AsnIoErrorMsg(stream, kErrTooDeep, {kAsnMaxLevel});
    }
    // An import may have been resolved since the element was identified.
    stack[level].kind = AsnFindBaseIsa(stack[level].type);
    ++level;
    // Growing may move the levels, so no reference to one may be held across a push.
    if (static_cast<size_t>(level) == stack.size()) stack.resize(stack.size() * 2);
    stack[level] = {};
    return true;
  }
  // In value notation and in binary a CHOICE ends with its alternative.
  const bool with_choices = !stream->printing_module && !(stream->mode & kAsnXml);
  // Needs an open level, since it steps down before it tests. With a SEQUENCE at 0, a CHOICE at 1
  // and its alternative at 2, closing from level 3 clears 3 and 2 and stops at 1, where the CHOICE
  // is again the SEQUENCE's current element.
  do {
    stack[level--] = {};
  } while (with_choices && level > 0 && stack[level - 1].kind == kAsnChoice);
  return true;
}

std::string AsnTypeDumpStack(const AsnIo* stream) {
  const int level = stream->type_level;
  if (level == 0 && !stream->type_stack[0].type) return "";
  std::string path;
  for (int i = 0; i < level; ++i) path += level_name(stream, i) + ".";
  // The last name stands bare only on input while id_pending is set; otherwise it is put in angle
  // brackets.
  const bool is_passing = stream->mode & kAsnOutput || !stream->id_pending;
  return path + (is_passing ? "<" + level_name(stream, level) + ">" : level_name(stream, level));
}

bool AsnTypeValidateOut(AsnIo* stream, AsnType* type, const DataValue* value) {
  if (!stream || !type) return false;
  AsnType* base = AsnFindBaseType(type);
  if (!base) {
    return AsnIoErrorMsg(stream, kErrOpenBase, {type, "AsnTypeValidateOut"});
  }
  const int16_t kind = base->refers_to->kind;
  const int level = stream->type_level;
  AsnLevel& current = stream->type_stack[level];
  // Here the current slot holds the structure's last element, so a null `element` makes the order
  // check look for required members still to come.
  if (asn_is_structure(kind) && value->int_value == kAsnEnd) {
    return kind != kAsnSequence || asn_check_order(stream, type, current.type, nullptr);
  }
  if (level > 0 && !fits(stream, stream->type_stack[level - 1], current.type, type)) return false;
  // Set only once the type fits, so a refused one leaves the level unchanged. A bad ENUMERATED
  // number is found after this point.
  current.type = type;
  current.kind = kind;
  if (kind == kAsnEnumerated) {
    const AsnValueNode* named = base->named_values;
    while (named && named->number != value->int_value) named = named->next;
    if (!named) {
      return AsnIoErrorMsg(stream, kErrInvalidEnumerated, {value->int_value, type});
    }
  }
  return true;
}

AsnFailure asn_report_open_type(AsnIo* stream, const AsnType* type) {
  // The node where the chain stops tells an open import from a type without a base.
  const AsnType* last = type;
  while (last->refers_to) last = last->refers_to;
  const bool is_import = last->flags & kAsnImported;
  if (is_text_input(stream)) {
    return AsnIoErrorMsg(stream, is_import ? kErrTextOpenImport : kErrTextOpenBase, {type, last});
  }
  return AsnIoErrorMsg(stream, is_import ? kErrOpenImport : kErrOpenBase, {type, last});
}

bool asn_check_order(AsnIo* stream, AsnType* sequence, const AsnType* current,
                     const AsnType* element) {
  const bool from_text = is_text_input(stream);
  const AsnType* skipped = nullptr;
  const AsnType* next = current ? current->next : asn_elements(sequence);
  // With members a, b OPTIONAL, c and d, going from a to d passes b, remembers c and reports it as
  // skipped. Going from c to a runs off the end and is out of order. With a null `element` the
  // loop ends there normally.
  for (; next != element; next = next->next) {
    if (!next) {
      return AsnIoErrorMsg(stream, from_text ? kErrTextOutOfOrder : kErrOutOfOrder,
                           {element, sequence});
    }
    if (!skipped && !(next->flags & (kAsnOptional | kAsnHasDefault))) skipped = next;
  }
  return !skipped ||
         AsnIoErrorMsg(stream, from_text ? kErrTextSkipped : kErrSkipped, {skipped, sequence});
}

}  // namespace quorl
