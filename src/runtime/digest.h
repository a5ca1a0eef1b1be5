// The MD5 digest (RFC 1321), and a short checksum of texts.
#pragma once

#include <cstdint>

namespace quorl {

struct Qel_MD5Context {
  uint32_t state[4];
  uint32_t bit_count[2];  // low word first
  uint8_t block[64];      // input that waits for the rest of its block
};

void Qel_MD5Init(Qel_MD5Context* context);
void Qel_MD5Update(Qel_MD5Context* context, const void* bytes, uint32_t length);
void Qel_MD5Final(Qel_MD5Context* context, uint8_t digest[16]);
void Qel_MD5Transform(uint32_t state[4], const uint8_t block[64]);

// Of the first 48 bytes; 0 for null and empty texts.
int32_t Qel_GetChecksum(const char* text);

}  // namespace quorl
