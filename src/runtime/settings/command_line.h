// The program's command line as it was given, its name and its place.
#pragma once

#include <cstddef>

namespace quorl {

// Records the arguments and sets the property "ProgramName".
void Qel_SetupArguments(int argc, char** argv);
int Qel_GetArgc();
char** Qel_GetArgv();

// The full path of the running program, cut to the buffer; empty before the arguments are known.
void Qel_ProgramPath(char* buffer, size_t size);
void Qel_ProgramPath_ST(char* buffer, size_t size);  // the same without a lock

// Splits a text as a shell does, with the program name first; quotes keep blanks together. The
// vector ends with null and is freed by the second function.
bool Qel_ParseCmdLineArguments(const char* program, const char* command_line, int* argc,
                               char*** argv, bool ignore_quotes);
void Qel_FreeCmdLineArguments(char** argv);

char* Qel_GetOpSysString();  // a new copy

}  // namespace quorl
