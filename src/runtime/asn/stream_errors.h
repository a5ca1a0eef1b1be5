// The messages of ASN.1 streams. They are fatal, and so end the program, unless the stream has an
// error hook.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>

#include "runtime/types.h"

namespace quorl {

// Messages that this folder reports, as numbers in the table of stream_errors.cpp.
enum AsnError : int {
  kErrNoType = 1,
  kErrTagMismatch = 2,
  kErrEndMissing = 3,
  kErrListTagMismatch = 4,
  kErrNoSuchElement = 5,
  kErrOutOfOrder = 6,
  kErrSkipped = 7,
  kErrLengthExceeded = 8,
  kErrOpenImport = 9,
  kErrOpenBase = 10,
  kErrUnreadableType = 11,
  kErrInvalidEnumerated = 12,
  kErrBooleanLength = 13,
  kErrRealNotDecimal = 15,
  kErrNullLength = 16,
  kErrPrematureEnd = 17,
  kErrEndTooLate = 18,
  kErrUnwritableType = 19,
  kErrNothingOpen = 20,
  kErrCloseMismatch = 21,
  kErrNotAnElement = 22,
  kErrChoiceTwice = 23,
  kErrDuplicate = 24,
  kErrParentNotStructure = 25,
  kErrTextNoDefinedType = 26,
  kErrTextTypeNotFound = 27,
  kErrTextNoAssignment = 28,
  kErrTextWrongStart = 29,
  kErrTextNoComma = 30,
  kErrTextNoIdentifier = 31,
  kErrTextNoSuchElement = 32,
  kErrTextOutOfOrder = 33,
  kErrTextSkipped = 34,
  kErrTextOpenImport = 35,
  kErrTextOpenBase = 36,
  kErrTextNoBrace = 37,
  kErrTextUnreadableType = 38,
  kErrTextNoInteger = 39,
  kErrTextInvalidValue = 40,
  kErrTextDefinedValue = 41,
  kErrTextNoBoolean = 42,
  kErrTextNoQuote = 43,
  kErrTextNoEndQuote = 44,
  kErrTextNoApostrophe = 45,
  kErrTextNoHexDigit = 46,
  kErrTextNoEndOfOctets = 47,
  kErrTextUnevenOctets = 48,
  kErrTextReal = 49,
  kErrTextNoNull = 57,
  kErrTextNotHex = 58,
  kErrTextUnrecognized = 59,
  kErrNameRequired = 60,
  kErrModuleMissing = 69,
  kErrLineTooLong = 74,
  kErrTellNoFile = 75,
  kErrSeekOnOutput = 76,
  kErrSeekNoFile = 77,
  kErrReadFailed = 78,
  kErrWriteFailed = 79,
  kErrNoFileName = 80,
  kErrUnknownMode = 81,
  kErrNoTreeFile = 83,
  kErrShouldBeExported = 84,
  kErrNoTreePath = 85,
  kErrDefaultNotSupported = 94,
  kErrRedefinition = 99,
  kErrNotResolved = 100,
  kErrNoIdBeforeValue = 103,
  kErrNoValueBeforeId = 104,
  kErrNoTrees = 105,
  kErrNonprinting = 106,
  kErrTooDeep = 107,
  kErrOutOfRange = 108,
};

// A value for a message: a text (null counts as empty), the name of a type, or a number.
struct AsnMessageValue {
  AsnMessageValue(const char* text) : text(text ? text : "") {}
  AsnMessageValue(const AsnType* type);
  AsnMessageValue(std::integral auto number) : number(static_cast<int64_t>(number)) {}
  const char* text = nullptr;
  int64_t number = 0;
};

// What a function returns after an error: false, 0 or null.
struct AsnFailure {
  operator bool() const { return false; }
  template <class T>
  operator T*() const {
    return nullptr;
  }
};

// Reports a message, filled with the texts and the numbers among the values in their order, and
// marks the stream as failed. A number beyond those given is the line of text input. The stream may
// be null.
AsnFailure AsnIoErrorMsg(AsnIo* stream, int number,
                         std::initializer_list<AsnMessageValue> values = {});

// Reports a number in the input that the element can't have, or can't be kept.
AsnFailure asn_refuse_number(AsnIo* stream, const AsnType* type);

const char* AsnErrGetTypeName(const char* name);  // ".E" for an unnamed type

}  // namespace quorl
