// Opening, reading and writing files, their names, lengths and removal.
//
// Everybody opens files here, so that "stdin", "stdout" and "stderr" are file names everywhere and
// a hook can put other streams in their place.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

namespace quorl {

// The stream that has such a name; null for that of a file.
std::FILE* standard_stream(const char* name);

// Null after a message, with errno, when the file can't be opened.
std::FILE* Qel_FileOpen(const char* name, const char* mode);
// The same for a log, which programs write wherever they run. Where others may write, too, a link
// of its name can be theirs, and lead to any file of this user: it isn't followed.
std::FILE* open_log(const char* name, const char* mode);
using FileOpenHook = std::FILE* (*)(const char* name, const char* mode);
void Qel_SetFileOpenHook(FileOpenHook hook);  // null: none

// Closes the stream; the standard streams are flushed and stay open. False when something that was
// written did not reach the file, after the same fatal message as for a failed write.
bool Qel_FileClose(std::FILE* stream);

size_t Qel_FileRead(void* buffer, size_t size, size_t count, std::FILE* stream);
size_t Qel_FileWrite(const void* data, size_t size, size_t count, std::FILE* stream);
int Qel_FilePuts(const char* text, std::FILE* stream);
char* Qel_FileGets(char* buffer, size_t size, std::FILE* stream);  // a line with its line feed

// Appends a directory and a file name, each may be null, to the path in a buffer with enough room.
char* Qel_FileBuildPath(char* path, const char* directory, const char* name);
const char* Qel_FileNameFind(const char* path);  // the part after the last "/"
char* Qel_FilePathFind(const char* path);        // a new text: the part before it, or ""

int64_t Qel_FileLengthEx(const char* path);  // -1 when there is no such file
int64_t Qel_FileLength(const char* path);    // 0 when there is none

// The same regular file, be it there yet or not: writing the one would empty the other.
bool is_same_file(const char* path, const char* other);

bool Qel_FileRemove(const char* path);
bool Qel_FileRename(const char* from, const char* to);
void Qel_FileCreate(const char* path);  // creates or empties it

// Makes an empty temporary file of the user's own, in TMPDIR or the system's directory, and returns
// its name: "" when it can't be made.
char* Qel_TmpNam(char* buffer, size_t size);
template <size_t size>
char* Qel_TmpNam(char (&buffer)[size]) {
  return Qel_TmpNam(buffer, size);
}
char* Qel_TmpNam(std::nullptr_t = nullptr);  // good until this thread's next call

}  // namespace quorl
