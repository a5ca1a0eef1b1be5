/*
 * Wraps the stdio and file system calls so that null arguments, block sizes that overflow and lost
 * output are handled in one place. Both ways of opening go through open_file, which asks the hook
 * first, then the standard names, and only then the file system. Failed writes, and failures that
 * show up only on closing, end in the same message from post_write_error.
 */
#include "runtime/files/files.h"

#include <fcntl.h>
#include <stdio_ext.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <filesystem>
#include <limits>
#include <string>

#include "runtime/errors/error_post.h"
#include "runtime/memory.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

std::atomic<FileOpenHook> open_hook;

bool is_standard(std::FILE* stream) {
  return stream == stdin || stream == stdout || stream == stderr;
}

// Whether the block's size fits; a size that wraps around would read or write too little.
bool fits(size_t size, size_t count, const char* message) {
  // The division avoids the overflow that size * count could have: for a count of 2, sizes above
  // SIZE_MAX / 2 are refused. A count of 0 must be let through first, as it can't be a divisor.
  if (count == 0 || size <= std::numeric_limits<size_t>::max() / count) return true;
  post_error("CoreLib", SEV_WARNING, 999, 0, "%s", message);
  return false;
}

template <class Open>
std::FILE* open_file(const char* name, const char* mode, Open open) {
  // The hook is read once, so that a change by another thread can't come between test and call. It
  // gets standard names and null arguments too, and its null is returned without a message.
  if (const FileOpenHook hook = open_hook) return hook(name, mode);
  if (std::FILE* stream = standard_stream(name)) return stream;
  std::FILE* stream = name && mode ? open(name, mode) : nullptr;
  if (!stream) {
    // Posting the message may change errno, which callers are promised.
    const int reason = errno;
    post_error("CoreLib", SEV_INFO, 2, 3, "FileOpen(\"%s\",\"%s\") failed", name ? name : "",
               mode ? mode : "");
    errno = reason;
  }
  return stream;
}

// Can nobody else, but the administrator, change what lies beside it?
bool is_in_own_directory(const char* path) {
  // The "." makes a bare name work: "log" has an empty parent and gives ".", while "/tmp/log"
  // gives "/tmp/.".
  const std::string directory = std::filesystem::path(path).parent_path() / ".";
  struct stat status;
  // Mode 0755 passes when the owner is root or the effective user; 0775 and 1777 don't. A failed
  // stat also counts as no, which leads open_log to the stricter way of opening.
  return ::stat(directory.c_str(), &status) == 0 && !(status.st_mode & (S_IWGRP | S_IWOTH)) &&
         (status.st_uid == 0 || status.st_uid == ::geteuid());
}

void post_write_error() { post_error("CoreLib", SEV_FATAL, 2, 5, "File write error"); }

}  // namespace

std::FILE* standard_stream(const char* name) {
  if (Qel_StringCmp(name, "stdin") == 0) return stdin;
  if (Qel_StringCmp(name, "stdout") == 0) return stdout;
  return Qel_StringCmp(name, "stderr") == 0 ? stderr : nullptr;
}

void Qel_SetFileOpenHook(FileOpenHook hook) { open_hook = hook; }

std::FILE* Qel_FileOpen(const char* name, const char* mode) {
  return open_file(name, mode, std::fopen);
}

std::FILE* open_log(const char* name, const char* mode) {
  return open_file(name, mode, [](const char* path, const char* how) {
    if (is_in_own_directory(path)) return std::fopen(path, how);
    // Nor does it wait for somebody to read a pipe.
    const int flags = O_RDWR | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    // Appending or emptying has to be chosen here, because fdopen does not truncate, not even for
    // "w".
    const int file = ::open(path, flags | (*how == 'a' ? O_APPEND : O_TRUNC), 0666);
    return file >= 0 ? ::fdopen(file, how) : nullptr;
  });
}

bool Qel_FileClose(std::FILE* stream) {
  if (!stream || stream == stdin) return true;
  // A read error is no lost output, so the error flag counts only for a stream that was being
  // written. It must be looked at before fclose ends the stream.
  bool complete = !(__fwriting(stream) && std::ferror(stream));
  // With &= the flush or close happens even when an error is already known.
  complete &= (is_standard(stream) ? std::fflush(stream) : std::fclose(stream)) == 0;
  if (!complete) post_write_error();
  return complete;
}

size_t Qel_FileRead(void* buffer, size_t size, size_t count, std::FILE* stream) {
  if (!fits(size, count, "FileRead: size > SIZE_MAX")) return 0;
  return buffer && stream ? std::fread(buffer, size, count, stream) : 0;
}

size_t Qel_FileWrite(const void* data, size_t size, size_t count, std::FILE* stream) {
  if (!fits(size, count, "FileWrite:  size > SIZE_MAX")) return 0;
  // For size 0 fwrite returns 0, which would pass for a failed write below.
  if (!data || !stream || size == 0) return 0;
  const size_t written = std::fwrite(data, size, count, stream);
  if (written != count) post_write_error();
  return written;
}

int Qel_FilePuts(const char* text, std::FILE* stream) {
  if (!text || !stream) return -1;
  const int result = std::fputs(text, stream);
  if (result < 0) post_write_error();
  return result;
}

char* Qel_FileGets(char* buffer, size_t size, std::FILE* stream) {
  if (!buffer || size == 0 || !stream) return nullptr;
  return std::fgets(buffer, static_cast<int>(std::min<size_t>(size, INT_MAX)), stream);
}

// Works in place, so the buffer must hold a terminated text, "" for a new path. "/usr" with "/lib"
// and "a.txt" becomes "/usr/lib/a.txt": one slash is added and the directory's own skipped. After
// an empty path that slash stays, and the result is absolute.
char* Qel_FileBuildPath(char* path, const char* directory, const char* name) {
  if (!path) return nullptr;
  char* end = path + std::strlen(path);
  const auto separate = [&] {
    if (end > path && end[-1] != '/') end = Qel_StrMove(end, "/");
  };
  if (end > path) {
    separate();
    if (directory && *directory == '/') ++directory;
  }
  if (directory) {
    end = Qel_StrMove(end, directory);
    separate();
  }
  Qel_StringMove(end, name);
  return path;
}

const char* Qel_FileNameFind(const char* path) {
  const char* separator = Qel_StringRChr(path, '/');
  return separator ? separator + 1 : path;
}

char* Qel_FilePathFind(const char* path) {
  if (!path || !*path) return nullptr;
  // The search starts after the first character, so a leading slash is no separator: "/usr/lib"
  // gives "/usr", but "/file" gives "".
  const char* separator = std::strrchr(path + 1, '/');
  const size_t length = separator ? separator - path : 0;
  return Qel_StringNCpy_0(static_cast<char*>(Qel_MemGet(length + 1, kMemPost)), path, length + 1);
}

int64_t Qel_FileLengthEx(const char* path) {
  struct stat status;
  if (!path || !*path || stat(path, &status) != 0) return -1;
  return status.st_size;
}

int64_t Qel_FileLength(const char* path) { return std::max<int64_t>(Qel_FileLengthEx(path), 0); }

bool is_same_file(const char* path, const char* other) {
  if (!path || !other || standard_stream(path) || standard_stream(other)) return false;
  struct stat first, second;
  // Without a file to compare, only equal spelling counts: "a" and "./a" are then different.
  if (stat(path, &first) != 0) return std::strcmp(path, other) == 0;
  // Device and inode also match through links. Devices such as /dev/null are left out, since
  // writing there empties nothing.
  return stat(other, &second) == 0 && S_ISREG(first.st_mode) && first.st_dev == second.st_dev &&
         first.st_ino == second.st_ino;
}

bool Qel_FileRemove(const char* path) { return path && *path && std::remove(path) == 0; }

bool Qel_FileRename(const char* from, const char* to) {
  return from && *from && to && *to && std::rename(from, to) == 0;
}

void Qel_FileCreate(const char* path) {
  // Qel_FileClose accepts the null of a failed open.
  if (path && *path) Qel_FileClose(Qel_FileOpen(path, "w"));
}

char* Qel_TmpNam(char* buffer, size_t size) {
  if (!buffer || size == 0) return buffer;
  const char* chosen = std::getenv("TMPDIR");
  for (const char* directory : {chosen, P_tmpdir}) {
    if (!directory || !*directory) continue;
    std::string name = std::string(directory) + "/fileXXXXXX";
    // The final NUL needs room too: "/tmp/fileXXXXXX" has 15 characters and takes a buffer of 16.
    // A TMPDIR too long for the buffer gives way to P_tmpdir.
    if (name.size() >= size) continue;
    // mkstemp creates the file and so reserves the name; the file stays until the caller removes
    // it.
    const int file = mkstemp(name.data());
    if (file < 0) continue;
    close(file);
    return Qel_StringCpy(buffer, name.c_str());
  }
  *buffer = '\0';
  return buffer;
}

char* Qel_TmpNam(std::nullptr_t) {
  thread_local char name[PATH_MAX];
  return Qel_TmpNam(name);
}

}  // namespace quorl
