/*
 * Compares MD5 digests and a short text checksum with known results. The helper runs the whole
 * sequence of starting a context, feeding it and finishing it, and cuts the message into pieces of
 * a chosen size, since the digest must not depend on how the input was divided.
 */
#include "runtime/digest.h"

#include <gtest/gtest.h>

#include <string>

namespace quorl {
namespace {

std::string md5(const std::string& message, size_t piece) {
  Qel_MD5Context context;
  Qel_MD5Init(&context);
  // An empty message never enters the loop, so finishing has to work directly after starting.
  for (size_t at = 0; at < message.size(); at += piece) {
    const std::string part = message.substr(at, piece);
    Qel_MD5Update(&context, part.data(), static_cast<uint32_t>(part.size()));
  }
  uint8_t digest[16];
  Qel_MD5Final(&context, digest);
  std::string text;
  for (const uint8_t byte : digest) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

TEST(Digest, Md5OfTheStandardsSuite) {
  const std::string digits = "1234567890";
  std::string eighty;
  for (int i = 0; i < 8; ++i) eighty += digits;
  // With eighty bytes in pieces of 7, the tenth piece runs from byte 63 to 69 and crosses the
  // 64-byte block border. The largest size passes the message in one call.
  for (const size_t piece : {1, 7, 64, 1000}) {
    EXPECT_EQ(md5("", piece), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_EQ(md5("abc", piece), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(md5("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", piece),
              "d174ab98d277d9f5a5611c2c9f419d9f");
    EXPECT_EQ(md5(eighty, piece), "57edf4a22be3c955ac49da2e2107b67a");
  }
  // One byte less fits its padding into one block, one more needs a second.
  EXPECT_EQ(md5(std::string(55, 'a'), 55), "ef1772b6dff9a122358552954ad0df65");
  // Padding adds one marker byte and eight length bytes: 55 + 9 fills 64 exactly, 56 + 9 does not
  // fit.
  EXPECT_EQ(md5(std::string(56, 'a'), 56), "3b0c8ac703f828b04c6c197006d17218");
}

TEST(Digest, ChecksumLooksAtFortyEightBytes) {
  const std::string start(48, 'x');
  EXPECT_EQ(Qel_GetChecksum(nullptr), 0);
  EXPECT_EQ(Qel_GetChecksum(""), 0);
  // The texts differ only in their 49th character, which no longer counts.
  EXPECT_EQ(Qel_GetChecksum((start + "a").c_str()), Qel_GetChecksum((start + "b").c_str()));
  // Worked out with another program.
  EXPECT_EQ(Qel_GetChecksum("a"), 1166777087);
  // The text has 50 characters, so its last two are left out. The result is signed and may be
  // negative.
  EXPECT_EQ(Qel_GetChecksum("The quick brown fox jumps over the lazy dog, twice"), -305125342);
}

}  // namespace
}  // namespace quorl
