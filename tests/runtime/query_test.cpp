/*
 * Checks how a CGI request becomes a list of names and values, and how a stream is read into
 * memory. Most tests hand text straight to the parser through parsed; one goes through the
 * server's environment variables instead. Both ways give a WWWInfo whose owner frees it at the end
 * of the scope.
 */
#include "runtime/cgi/query.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "runtime/cgi/read_stream.h"
#include "runtime/memory.h"
#include "runtime/record.h"

namespace quorl {
namespace {

using Info = Owned<WWWInfo, WWWInfoFree>;

// The query is often a temporary that is gone when a test reads the entries, so these must not
// point into it.
Info parsed(const std::string& query) {
  Info info(WWWInfoNew());
  info->entries = WWWGetEntriesEx(info.get(), query.data(), static_cast<int32_t>(query.size()));
  return info;
}

TEST(Query, SplitsUrlEncodedPairs) {
  // A plus means a blank, %21 an exclamation mark and %2B a plus, while %zz is no hexadecimal
  // number and stays as it is.
  const Info info = parsed("a=1&b=x+y%21%2B%zz&a=3&plain");
  EXPECT_EQ(WWWGetNumEntries(info.get()), 4);
  // Names match regardless of case, and of two equal names this gives the first.
  EXPECT_STREQ(WWWGetValueByName(info.get(), "A"), "1");
  EXPECT_STREQ(WWWGetLastValueByName(info.get(), "a"), "3");
  EXPECT_STREQ(WWWGetValueByName(info.get(), "b"), "x y!+%zz");
  EXPECT_STREQ(WWWGetNameByIndex(info.get(), 3), "plain");
  EXPECT_STREQ(WWWGetValueByIndex(info.get(), 3), "");
  EXPECT_EQ(WWWGetNameByIndex(info.get(), 4), nullptr);
  EXPECT_EQ(WWWGetNameByIndex(info.get(), 5), nullptr);
  EXPECT_EQ(WWWGetValueSizeByIndex(info.get(), 5), -1);

  EXPECT_TRUE(WWWSubstituteValue(info.get(), "3", "three"));
  EXPECT_EQ(WWWGetValueSizeByIndex(info.get(), 2), 5);
  // Here the new value comes before the name, while the call above takes the old value before the
  // new one.
  EXPECT_TRUE(WWWSubstituteValueByName(info.get(), "one", "a"));
  EXPECT_STREQ(WWWGetValueByIndex(info.get(), 0), "one");
  EXPECT_FALSE(WWWSubstituteValueByName(info.get(), "one", "none"));
}

TEST(Query, SplitsFormData) {
  // The explicit length keeps the null byte. Form values may contain such bytes, so the stored
  // size counts, not the terminator.
  const std::string binary("v\0w", 3);
  const Info info = parsed(
      "--sep\r\nContent-Disposition: form-data; name=\"f\"\r\n\r\n" + binary +
      "\r\n--sep\r\nContent-Disposition: form-data; name=\"file\"; filename=\"x\"\r\n\r\ntext\r\n"
      "--sep\r\nContent-Disposition: form-data; name=\"empty\"\r\n--sep--\r\n");
  ASSERT_EQ(WWWGetNumEntries(info.get()), 3);
  EXPECT_STREQ(WWWGetNameByIndex(info.get(), 0), "f");
  EXPECT_EQ(std::string(WWWGetValueByIndex(info.get(), 0), 3), binary);
  EXPECT_EQ(WWWGetValueSizeByIndex(info.get(), 0), 3);
  EXPECT_STREQ(WWWGetValueByName(info.get(), "file"), "text");
  // This part has no blank line and no body, yet it still yields an entry with an empty value.
  EXPECT_STREQ(WWWGetValueByName(info.get(), "empty"), "");
}

TEST(Query, DamagedFormDataEndsEarly) {
  const std::string whole =
      "--sep\r\nContent-Disposition: form-data; name=\"f\"\r\n\r\nv\r\n--sep--";
  // Cuts the data at each possible place before its end, including inside the boundary and the
  // header; no cut may yield more than the one entry.
  for (size_t length = 0; length < whole.size(); ++length) {
    EXPECT_LE(WWWGetNumEntries(parsed(whole.substr(0, length)).get()), 1);
  }
}

TEST(Query, ComesFromTheServersEnvironment) {
  setenv("REQUEST_METHOD", "get", 1);
  setenv("QUERY_STRING", "name=value", 1);
  setenv("SERVER_PORT", "0", 1);
  setenv("REMOTE_ADDR", "10.0.0.1", 1);
  WWWInfo* made = nullptr;
  ASSERT_EQ(WWWReadPosting(&made), 0);
  const Info info(made);
  EXPECT_EQ(WWWGetMethod(info.get()), kMethodGet);
  // Port 0 is reported as -1, like a missing number.
  EXPECT_EQ(WWWGetPort(info.get()), -1);
  EXPECT_STREQ(WWWGetProxiedIP(info.get()), "10.0.0.1");
  EXPECT_STREQ(WWWGetHost(info.get()), "Host unknown");
  EXPECT_STREQ(WWWGetValueByName(info.get(), "name"), "value");

  setenv("REQUEST_METHOD", "POST", 1);
  // A body of length zero leaves both the query and the entries null.
  setenv("CONTENT_LENGTH", "0", 1);
  for (const auto read : {WWWReadPosting, WWWGetArgs}) {
    ASSERT_EQ(read(&made), 0);
    const Info bare(made);
    EXPECT_EQ(WWWGetQuery(bare.get()), nullptr);
    EXPECT_EQ(WWWGetWWWEntries(bare.get()), nullptr);
  }
  // The environment belongs to the whole process, so later tests would see these settings.
  for (const char* name :
       {"REQUEST_METHOD", "QUERY_STRING", "SERVER_PORT", "REMOTE_ADDR", "CONTENT_LENGTH"}) {
    unsetenv(name);
  }
}

TEST(ReadStream, ReadsAllOrAsMuchAsAsked) {
  std::string content(10000, 'x');
  content[5000] = '\x07';
  content[5001] = '\n';
  std::FILE* stream = std::tmpfile();
  std::fwrite(content.data(), 1, content.size(), stream);
  // Length 0 asks for the whole stream, and 20000 gets the 10000 bytes there are.
  for (const size_t length : {0, 1, 4028, 6000, 10000, 20000}) {
    std::rewind(stream);
    size_t size = 0;
    char* read = WWWReadFileInMemoryEx(stream, length, length % 2 == 0, &size);
    std::string expected = content.substr(0, length == 0 ? content.npos : length);
    // The control character becomes a blank, but the line feed behind it stays.
    if (expected.size() > 5000) expected[5000] = ' ';
    EXPECT_EQ(std::string(read, size), expected);
    EXPECT_EQ(read[size], '\0');
    Qel_MemFree(read);
  }
  std::fclose(stream);
  EXPECT_EQ(WWWReadFileInMemory(nullptr, 0, true), nullptr);
}

}  // namespace
}  // namespace quorl
