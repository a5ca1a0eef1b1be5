// Cuts text input into tokens, and reads the values that are more than one token.
#pragma once

#include <string>
#include <string_view>

#include "runtime/types.h"

namespace quorl {

enum AsnToken : int {
  kAsnTokenEnd = 401,  // of the input
  kAsnTokenError = 402,
  kAsnTokenQuote = 403,       // the start of a string, to be read with AsnLexReadString
  kAsnTokenApostrophe = 406,  // the start of octets, to be read with AsnLexReadOctets
  kAsnTokenComma = 410,
  kAsnTokenOpen = 411,   // {
  kAsnTokenClose = 412,  // }
  kAsnTokenOpenRound = 413,
  kAsnTokenCloseRound = 414,
  kAsnTokenOpenSquare = 415,
  kAsnTokenCloseSquare = 416,
  kAsnTokenAssign = 417,      // ::=
  kAsnTokenReference = 418,   // Type-reference
  kAsnTokenIdentifier = 419,  // element-identifier
  kAsnTokenNumber = 420,
  kAsnTokenSemicolon = 421,
};

// The next token, or the last one again if stream->repeat_last is set. Its text is stream->token.
int AsnLexWord(AsnIo* stream);

// Goes on behind the first "::=" of the input. The word before it must be `name`.
int AsnLexScan(AsnIo* stream, const char* name);

// The rest of a string, whose lines are joined, and of octets in hexadecimal digits. False, after a
// message, when the end is missing.
bool AsnLexReadString(AsnIo* stream, const AsnType* type, std::string& text);
bool AsnLexReadOctets(AsnIo* stream, const AsnType* type, std::string& octets);

// The element whose name the last token is, or null.
AsnType* AsnLexFindElement(const AsnIo* stream, AsnType* first);

}  // namespace quorl
