// Names and explanations of error codes, from the message file that a module may ship: its name in
// lower case with the ending ".msg", in the current directory or the configured one ("MsgPath").
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace quorl {

struct ErrorText {
  std::string name;
  int severity = 0;             // replaces that of a post; 0 keeps it
  int64_t start = 0, size = 0;  // where the explanation stands in the file, in bytes
  std::string explanation;      // read on first use
};

struct ErrorCodeText : ErrorText {
  std::map<int32_t, ErrorText> subcodes;
};

// All that one message file defines; empty when there is none.
struct ErrorTextTable {
  std::string module;
  std::map<int32_t, ErrorCodeText> codes;
};

// The calling thread's table for a module, read on first use.
ErrorTextTable* ErrGetMsgRoot(const char* module);
// Null when there is none or it cannot be read.
const char* ErrGetExplanation(const ErrorTextTable* table, ErrorText* entry);
// The explanation of the subcode, or of the code when that has no such subcode.
const char* Qel_GetErrLongText(const char* module, int32_t code, int32_t subcode);
// Reads the directory of message files from the configuration again.
void Qel_ErrPathReset();

}  // namespace quorl
