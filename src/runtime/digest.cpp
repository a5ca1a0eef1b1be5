/*
 * Computes MD5 digests piece by piece and a separate 32-bit checksum of short texts. A context
 * goes through Init, any number of Updates and one Final; Update feeds whole blocks of 64 bytes to
 * the transform and keeps the remainder in the context for the next call. The checksum needs no
 * context and shares only the initial state with MD5.
 */
#include "runtime/digest.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "runtime/text/text.h"

namespace quorl {

namespace {

static_assert(std::endian::native == std::endian::little);  // words are read in place

// The start of MD4 and MD5.
constexpr uint32_t kInitialState[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};

// floor(2^32 * |sin(i + 1)|) for step i
constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};
constexpr int kRotations[4][4] = {
    {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

}  // namespace

void Qel_MD5Init(Qel_MD5Context* context) {
  *context = {};
  std::copy_n(kInitialState, 4, context->state);
}

// Pieces may be cut anywhere without changing the digest. With 60 bytes waiting and 10 new ones, 4
// complete the block, which is transformed, and 6 stay behind.
void Qel_MD5Update(Qel_MD5Context* context, const void* bytes, uint32_t length) {
  const auto* from = static_cast<const uint8_t*>(bytes);
  const uint64_t bits = (uint64_t{context->bit_count[1]} << 32) | context->bit_count[0];
  const uint64_t new_bits = bits + uint64_t{length} * 8;
  context->bit_count[0] = static_cast<uint32_t>(new_bits);
  context->bit_count[1] = static_cast<uint32_t>(new_bits >> 32);

  // The fill of the block isn't stored but follows from the count of bits before this call.
  size_t used = (bits / 8) % 64;
  size_t left = length;
  while (used + left >= 64) {
    const size_t taken = 64 - used;
    // Whole blocks are read straight from the input; only a block begun earlier goes through the
    // buffer.
    if (used == 0) {
      Qel_MD5Transform(context->state, from);
    } else {
      std::copy_n(from, taken, context->block + used);
      Qel_MD5Transform(context->state, context->block);
    }
    from += taken;
    left -= taken;
    used = 0;
  }
  // Fewer than 64 - used bytes are left here, so they fit.
  std::copy_n(from, left, context->block + used);
}

void Qel_MD5Final(Qel_MD5Context* context, uint8_t digest[16]) {
  // The count is copied first because the Update with the padding raises it, while the digest
  // needs the length of the message alone.
  uint32_t bit_count[2];
  std::copy_n(context->bit_count, 2, bit_count);
  // A 1 bit and zeros up to 8 bytes before the end of a block, then the length.
  const uint8_t padding[64] = {0x80};
  // With 3 bytes in the block 53 of padding follow, which makes 56. With 60 there is no room for
  // the length, so 60 follow and fill up the next block to 56.
  const uint32_t used = (bit_count[0] / 8) % 64;
  Qel_MD5Update(context, padding, used < 56 ? 56 - used : 120 - used);
  Qel_MD5Update(context, bit_count, sizeof bit_count);
  std::memcpy(digest, context->state, 16);
}

// Runs the 64 steps on a copy of the state and adds the result to the old state. Sums wrap at 32
// bits, as the algorithm requires.
void Qel_MD5Transform(uint32_t state[4], const uint8_t block[64]) {
  uint32_t words[16];
  std::memcpy(words, block, sizeof words);
  uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
  for (int i = 0; i < 64; ++i) {
    const int round = i / 16;
    uint32_t mixed;
    int word;
    if (round == 0) {
      mixed = (b & c) | (~b & d);
      word = i;
    } else if (round == 1) {
      mixed = (b & d) | (c & ~d);
      // The word is taken modulo 16 below, so each round reads all 16 in another order: step 16
      // gives 81, word 1, and step 17 gives 86, word 6.
      word = 5 * i + 1;
    } else if (round == 2) {
      mixed = b ^ c ^ d;
      word = 3 * i + 5;
    } else {
      mixed = c ^ (b | ~d);
      word = 7 * i;
    }
    const uint32_t sum = a + mixed + words[word % 16] + kSines[i];
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, kRotations[round][i % 4]);
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

// Mixes 12 words in three rounds of four steps, much like a shortened MD4. Shorter texts are
// filled up with zeros, and texts that agree in their first 48 bytes have the same checksum. The
// result may be negative.
int32_t Qel_GetChecksum(const char* text) {
  const size_t length = std::min<size_t>(Qel_StringLen(text), 48);
  if (length == 0) return 0;
  uint32_t words[12] = {};
  std::memcpy(words, text, length);

  constexpr uint32_t k2 = 0x5A827999, k3 = 0x6ED9EBA1;
  const auto f = [](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (~x & z); };
  const auto g = [](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (x & z) | (y & z); };
  const auto h = [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; };
  uint32_t a = kInitialState[0], b = kInitialState[1], c = kInitialState[2], d = kInitialState[3];
  a = std::rotl(a + f(b, c, d) + words[0], 3);
  d = std::rotl(d + f(a, b, c) + words[1], 7);
  c = std::rotl(c + f(d, a, b) + words[2], 11);
  b = std::rotl(b + f(c, d, a) + words[3], 19);
  a = std::rotl(a + g(b, c, d) + words[4] + k2, 3);
  d = std::rotl(d + g(a, b, c) + words[5] + k2, 5);
  c = std::rotl(c + g(d, a, b) + words[6] + k2, 9);
  b = std::rotl(b + g(c, d, a) + words[7] + k2, 13);
  // This round begins with b, unlike the two before. The order is part of the value, so changing
  // it changes the checksums.
  b = std::rotl(b + h(c, d, a) + words[8] + k3, 15);
  a = std::rotl(a + h(b, c, d) + words[9] + k3, 3);
  d = std::rotl(d + h(a, b, c) + words[10] + k3, 9);
  c = std::rotl(c + h(d, a, b) + words[11] + k3, 11);
  return static_cast<int32_t>(a + b + c + d);
}

}  // namespace quorl
