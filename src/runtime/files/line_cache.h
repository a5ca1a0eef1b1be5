// Reading text files by lines, whatever ends them: LF, CR, or both in any order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

namespace quorl {

struct FileCache {
  std::FILE* stream;     // not owned
  char buffer[512 + 1];  // the current block, with a NUL after it
  int16_t next_index;    // of the next unread byte in the block
  int16_t block_length;  // up to the block's first NUL
  int64_t block_offset;  // of the block in the file
};

bool Qel_FileCacheSetup(FileCache* cache, std::FILE* stream);
// With `restore`, ordinary reading of the stream goes on after the last character taken.
bool Qel_FileCacheFree(FileCache* cache, bool restore);

// The next line without its end, or null at the end of the file. `unfinished` tells that no line
// end was seen: the line goes on in the next call, or is the last of the file.
char* Qel_FileCacheReadLine(FileCache* cache, char* buffer, size_t size, bool* unfinished);
// The same with the line end, as one line feed.
char* Qel_FileCacheGetString(FileCache* cache, char* buffer, size_t size);
char Qel_FileCacheGetChar(FileCache* cache);  // 0 at the end

void Qel_FileCacheReadBlock(FileCache* cache);  // loads the next block when this one is used up
void Qel_FileCacheSeek(FileCache* cache, int64_t offset);
int64_t Qel_FileCacheTell(const FileCache* cache);

}  // namespace quorl
