// How the programs begin: with their options, the data files, the data model and the messages.
//
//   if (!start_program(with_version("qmain"), myargs)) return 1;
#pragma once

#include <initializer_list>
#include <span>
#include <string>

#include "runtime/settings/arguments.h"
#include "seqdb/reader.h"

namespace quorl {

// What a usage text calls the program.
std::string with_version(const char* program);

// Fills the table of options from the command line and gets ready to read and write records. From
// here on warnings are shown. False when the program has to end, with status 1.
bool start_program(const std::string& banner, std::span<Arg> options);

// The same for programs that make databases: there messages are logged, in the file that an option
// names, and none ends the program by itself.
bool start_logged_program(const std::string& banner, std::span<Arg> options, const Arg& log_file);

// The e-value that an option allows. 0 stands for its default, with a warning: whoever asks for the
// strictest limit gets none.
double evalue_limit(const Arg& option);

// False after a message when writing an output would destroy an input, a database that is read or
// another output. Names may be null.
bool keeps_files(std::initializer_list<const char*> outputs,
                 std::initializer_list<const char*> inputs, const char* databases = nullptr);

// Opens the databases that a search names. Null when that fails, after an explanation.
OwnedReadDB open_searched(const char* names, bool is_protein);
// Warns when it is plain why databases can't be opened: they hold the other molecule, a name with a
// blank was taken for two, or a file for one. The molecule is that of readdb_new_ex2().
void explain_missing_database(const char* names, int molecule);

}  // namespace quorl
