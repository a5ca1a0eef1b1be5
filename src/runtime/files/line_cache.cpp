/*
 * Reads a stream in blocks of up to 512 bytes and hands out characters, from which the line
 * functions are built. Qel_FileCacheGetChar turns each line end into one line feed, and
 * Qel_FileCacheReadBlock refills the block when it is used up. The stream's own position runs
 * ahead of the reader, so other reading of it has to wait for Qel_FileCacheFree with `restore`.
 */
#include "runtime/files/line_cache.h"

#include <cstring>

#include "runtime/files/files.h"

namespace quorl {

namespace {

// The next unread character without taking it; 0 at the end of the file.
char peek(FileCache* cache) {
  Qel_FileCacheReadBlock(cache);
  return cache->next_index < cache->block_length ? cache->buffer[cache->next_index] : '\0';
}

}  // namespace

bool Qel_FileCacheSetup(FileCache* cache, std::FILE* stream) {
  if (!cache || !stream) return false;
  *cache = {};
  cache->stream = stream;
  cache->block_offset = ftello(stream);
  return true;
}

bool Qel_FileCacheFree(FileCache* cache, bool restore) {
  if (!cache || !cache->stream) return false;
  if (restore) fseeko(cache->stream, Qel_FileCacheTell(cache), SEEK_SET);
  *cache = {};
  return true;
}

char* Qel_FileCacheReadLine(FileCache* cache, char* buffer, size_t size, bool* unfinished) {
  if (!cache || !buffer || size == 0) return nullptr;
  char* line = Qel_FileCacheGetString(cache, buffer, size);
  // Also works after a null result, for which the buffer was set to "".
  const size_t length = std::strcspn(buffer, "\n\r");
  // With a size of 4, "abcdef" and its line feed come as "abc" and "def", both unfinished, then as
  // "", finished.
  if (unfinished) *unfinished = buffer[length] == '\0';
  buffer[length] = '\0';
  return line;
}

char* Qel_FileCacheGetString(FileCache* cache, char* buffer, size_t size) {
  if (!cache || !buffer || size == 0) return nullptr;
  size_t length = 0;
  bool at_end = false;
  while (length + 1 < size) {
    const char c = Qel_FileCacheGetChar(cache);
    at_end = c == '\0';
    if (at_end) break;
    buffer[length++] = c;
    if (c == '\n') break;
  }
  buffer[length] = '\0';
  return at_end && length == 0 ? nullptr : buffer;
}

char Qel_FileCacheGetChar(FileCache* cache) {
  const char c = cache ? peek(cache) : '\0';
  if (c == '\0') return c;
  ++cache->next_index;
  if (c != '\n' && c != '\r') return c;
  // CR LF and LF CR are one end, LF LF are two. Peeking loads the next block when a pair is split
  // between blocks.
  if (peek(cache) == (c == '\n' ? '\r' : '\n')) ++cache->next_index;
  return '\n';
}

void Qel_FileCacheReadBlock(FileCache* cache) {
  if (!cache || !cache->stream || cache->next_index < cache->block_length) return;
  cache->block_offset += cache->block_length;
  const size_t length = Qel_FileRead(cache->buffer, 1, sizeof cache->buffer - 1, cache->stream);
  cache->buffer[length] = '\0';
  cache->next_index = 0;
  cache->block_length = static_cast<int16_t>(std::strlen(cache->buffer));
}

void Qel_FileCacheSeek(FileCache* cache, int64_t offset) {
  if (!cache || !cache->stream) return;
  // An empty block forces a fresh read, and its length of 0 leaves block_offset unchanged there.
  cache->next_index = cache->block_length = 0;
  cache->block_offset = offset;
  fseeko(cache->stream, offset, SEEK_SET);
}

int64_t Qel_FileCacheTell(const FileCache* cache) {
  if (!cache || !cache->stream) return 0;
  // The stream stands at the end of the block: after 512 bytes read and 100 taken this gives 512 +
  // 100 - 512 = 100.
  return ftello(cache->stream) + cache->next_index - cache->block_length;
}

}  // namespace quorl
