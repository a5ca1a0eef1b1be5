/*
 * Writes small settings files into a directory made for the test, then checks what the lookups
 * return and what the setters leave on disk. Lookups go through get, whose default "none" makes a
 * miss visible as a plain string. Settings once read are state of the whole process, so the
 * fixture drops them around each test, and a test that changes where files are looked for drops
 * them in between as well. Environment variables outlive a test in the same way and are unset by
 * the tests that set them.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "runtime/settings/config_values.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// Runs in an empty directory, where the settings are then looked for first.
class Settings : public InTestDirectory {
 protected:
  Settings() { Qel_FreeConfigStruct(); }
  ~Settings() override { Qel_FreeConfigStruct(); }

  // The buffer holds more than the 300 letters of the longest value below, so a cut value can only
  // come from the reading of the file.
  static std::string get(const char* section, const char* key, const char* file = "Demo") {
    char value[400];
    Qel_GetAppParam(file, section, key, "none", value, sizeof value);
    return value;
  }
};

TEST_F(Settings, AreFoundWithoutRegardToCase) {
  const std::string long_value(300, 'x');
  write(".demorc",
        "before = any section\n; remark\n[Section]\r\n Key =  Some Value \t\nalone\nlong=" +
            long_value + "\n[open\nkey=2\n");
  // "Demo" leads to .demorc, so the file name is folded too. Blanks around key and value and the
  // carriage return behind the header are dropped, while the blank inside the value stays.
  EXPECT_EQ(get("section", "KEY"), "Some Value");
  // A line without an equals sign has its own text as its value.
  EXPECT_EQ(get("section", "alone"), "alone");
  EXPECT_EQ(get("section", "long"), long_value);
  EXPECT_EQ(get("section", "before"), "none");
  // A header whose bracket is not closed still opens its section.
  EXPECT_EQ(get("open", "key"), "2");

  write(".abc", "[S]\nk=abc\n");
  write(".my.cfg", "[S]\nk=my\n");
  EXPECT_EQ(get("s", "k", "abc"), "abc");
  EXPECT_EQ(get("s", "k", "my.cfg"), "my");
}

TEST_F(Settings, AChangeKeepsEverythingElseInTheFile) {
  write(".demorc", "; first\n[A]\n; of key\nkey=1\ngone=2\n\n; second\n[B]\nkey=3\n; end\n");
  EXPECT_TRUE(Qel_SetAppParam("demo", "a", "KEY", "new"));
  // A null value removes one key, a null key the whole section; the remarks in the file stay.
  EXPECT_TRUE(Qel_SetAppParam("demo", "a", "gone", nullptr));
  EXPECT_TRUE(Qel_SetAppParam("demo", "b", nullptr, nullptr));
  EXPECT_TRUE(SetAppParamBoolean("demo", "C", "flag", true));
  EXPECT_EQ(read(".demorc"),
            "; first\n[A]\n; of key\nkey=new\n\n; second\n[C]\nflag=Yes\n\n; end\n");
  // The result is the former state. While caching is on, changes stay in memory, and turning it
  // off writes them.
  EXPECT_FALSE(Qel_CacheAppParam(true));
  EXPECT_TRUE(SetAppParamLong("demo", "C", "n", 7));
  EXPECT_EQ(read(".demorc").find("n=7"), std::string::npos);
  EXPECT_TRUE(Qel_CacheAppParam(false));
  EXPECT_NE(read(".demorc").find("n=7"), std::string::npos);
  // One entry means that no temporary file is left behind.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator("."), {}), 1);
}

TEST_F(Settings, AFailedChangeIsToldAndLeavesTheFileAlone) {
  write(".demorc", "[A]\nkey=1\n");
  // Stands in the way of the new file that takes the old one's place.
  std::filesystem::create_directory(".demorc." + std::to_string(getpid()));
  EXPECT_FALSE(Qel_SetAppParam("demo", "A", "key", "2"));
  EXPECT_EQ(read(".demorc"), "[A]\nkey=1\n");
}

TEST_F(Settings, ValuesOfThisRunCoverTheFile) {
  write(".demorc", "[S]\na=1\nb=2\n");
  Qel_TransientSetAppParam("demo", "S", "a", "10");
  Qel_TransientSetAppParam("demo", "S", "a", "11");
  EXPECT_EQ(get("S", "a"), "11");
  EXPECT_EQ(get("S", "b"), "2");
  char keys[9];
  // The keys of this run come before those of the file, so "a" is listed twice; a second zero ends
  // the list.
  Qel_GetAppParam("demo", "S", nullptr, nullptr, keys, sizeof keys);
  EXPECT_EQ(std::string(keys, 7), std::string("a\0a\0b\0\0", 7));

  // A null key hides the whole section of the file until a key is set again.
  Qel_TransientSetAppParam("demo", "S", nullptr, nullptr);
  EXPECT_EQ(get("S", "b"), "none");
  Qel_SetAppParam("demo", "S", "b", "3");
  EXPECT_EQ(get("S", "b"), "3");
  EXPECT_EQ(read(".demorc"), "[S]\na=1\nb=3\n\n");
}

TEST_F(Settings, TheEnvironmentComesFirstAndItsFirstAnswerHolds) {
  write(".zorvrc", "[ZORV]\nTEST_VALUE=file\nOTHER=file\n");
  setenv("TEST_VALUE", "environment", 1);
  char value[20];
  EXPECT_EQ(Qel_GetEnvParam(nullptr, nullptr, "TEST_VALUE", value, sizeof value, "none"), 11u);
  unsetenv("TEST_VALUE");
  // The variable is gone by now, so this answer can only be the remembered one.
  Qel_GetEnvParam(nullptr, nullptr, "TEST_VALUE", value, sizeof value, "none");
  EXPECT_STREQ(value, "environment");
  Qel_GetEnvParam(nullptr, nullptr, "OTHER", value, sizeof value, "none");
  EXPECT_STREQ(value, "file");
  Qel_GetEnvParam(nullptr, nullptr, "MISSING", value, sizeof value, "none");
  EXPECT_STREQ(value, "none");
}

TEST_F(Settings, AnotherDirectoryCanTakeThePlaceOfTheUsersOwn) {
  write(".demorc", "[S]\nk=here\n");
  std::filesystem::create_directory("shared");
  write("shared/demorc", "[S]\nk=shared\n");
  setenv("ZORV", "shared", 1);
  EXPECT_EQ(get("S", "k"), "here");
  // Without this the file already found could go on answering after the variable has changed.
  Qel_FreeConfigStruct();
  setenv("ZORV_DONT_USE_LOCAL_CONFIG", "1", 1);
  EXPECT_EQ(get("S", "k"), "shared");
  unsetenv("ZORV_DONT_USE_LOCAL_CONFIG");
  unsetenv("ZORV");
}

TEST_F(Settings, ReadNumbersFlagsAndDirectories) {
  write(".demorc", "[S]\nyes=True\nno=0\nodd=maybe\nn=12\npath=/data\nempty=\n");
  EXPECT_TRUE(GetAppParamBoolean("demo", "S", "yes", false));
  EXPECT_FALSE(GetAppParamBoolean("demo", "S", "no", true));
  EXPECT_TRUE(GetAppParamBoolean("demo", "S", "odd", true));
  EXPECT_EQ(GetAppParamLong("demo", "S", "n", 1), 12);
  EXPECT_EQ(GetAppParamLong("demo", "S", "missing", 1), 1);
  char path[7];
  EXPECT_TRUE(Qel_FindPath("demo", "S", "path", path, sizeof path));
  EXPECT_STREQ(path, "/data/");
  // Five bytes hold four characters, so the path is cut to "/da" to leave room for the closing
  // slash.
  EXPECT_TRUE(Qel_FindPath("demo", "S", "path", path, 5));
  EXPECT_STREQ(path, "/da/");
  EXPECT_FALSE(Qel_FindPath("demo", "S", "empty", path, sizeof path));
}

}  // namespace
}  // namespace quorl
