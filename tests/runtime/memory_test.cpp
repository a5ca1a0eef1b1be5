/*
 * Checks the block functions, the policy on failed allocations and the mapping of files into
 * memory. Failures that end the program run in a child process, while the surviving variant
 * changes global error levels and puts them back.
 */
#include "runtime/memory.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <new>
#include <string>

#include "runtime/errors/error_post.h"
#include "runtime/errors/messages.h"
#include "runtime/files/mapped_file.h"
#include "runtime/record.h"

// The sanitizers would stop at the first allocation that is bound to fail.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }
extern "C" const char* __tsan_default_options() { return "allocator_may_return_null=1"; }

namespace quorl {
namespace {

TEST(Memory, BlocksGrowAndKeepTheirContents) {
  EXPECT_EQ(Qel_MemNew(0), nullptr);
  void* block = Qel_MemDup("0123456789", 10);
  // The old size, 10, tells where the new part begins, which comes back zeroed.
  block = Qel_MemExtend(block, 20, 10);
  EXPECT_EQ(std::memcmp(block, "0123456789\0\0\0\0\0\0\0\0\0\0", 20), 0);
  // Source and target overlap by eight bytes, so a simple forward copy would overwrite bytes
  // before reading them.
  Qel_MemMove(static_cast<char*>(block) + 2, block, 10);
  EXPECT_EQ(std::memcmp(block, "010123456789", 12), 0);
  EXPECT_EQ(Qel_MemMore(block, 0), nullptr);
  EXPECT_EQ(Qel_MemMore(nullptr, 10), nullptr);
}

TEST(Memory, ASearchFindsTheFirstPlace) {
  // The attempt at 0 fails on its third character, and the match starts inside the part already
  // compared, so the search must step back.
  EXPECT_EQ(Qel_MemSearch("aXaXb", 5, "aXb", 3), 2);
  EXPECT_EQ(Qel_MemSearch("aaa", 3, "aaa", 3), 0);
  EXPECT_EQ(Qel_MemSearch("aa", 2, "aaa", 3), -1);
  EXPECT_EQ(Qel_MemSearch("aa", 2, "", 0), -1);
}

// Nobody looks for null behind an allocation that posts: it ends the program, or throws where the
// program has chosen to survive fatal posts.
TEST(Memory, RunningOutIsNeverIgnored) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  constexpr size_t kTooMuch = SIZE_MAX / 4;
  EXPECT_EQ(Qel_MemGet(kTooMuch, kMemClear), nullptr);
  EXPECT_EXIT(Qel_MemNew(kTooMuch), testing::ExitedWithCode(1), "Failed to allocate");
  // The count fits size_t, but multiplied by eight bytes it does not.
  EXPECT_EXIT(new_array<int64_t>(SIZE_MAX / 4), testing::ExitedWithCode(1), "Failed to allocate");
  // With both levels at the maximum a fatal post returns silently, and the exception takes its
  // place. The levels outlive the test, hence the restoring.
  const int16_t fatal = ErrSetFatalLevel(SEV_MAX);
  const int16_t shown = ErrSetMessageLevel(SEV_MAX);
  EXPECT_THROW(Qel_MemNew(kTooMuch), std::bad_alloc);
  ErrSetFatalLevel(fatal);
  ErrSetMessageLevel(shown);
}

TEST(MappedFile, HoldsTheWholeFile) {
  const std::string path = testing::TempDir() + "mapped_file_test." + std::to_string(getpid());
  std::ofstream(path) << "contents";
  MemMap* map = Qel_MemMapInit(path.c_str());
  ASSERT_NE(map, nullptr);
  // On POSIX systems a mapping stays valid after its file's name is removed.
  std::filesystem::remove(path);
  EXPECT_EQ(std::string(map->map_start, static_cast<size_t>(map->file_size)), "contents");
  EXPECT_EQ(Qel_MemMapFini(map), nullptr);
  EXPECT_EQ(Qel_MemMapInit(path.c_str()), nullptr);
  EXPECT_EQ(Qel_MemMapInit("/"), nullptr);

  std::ofstream(path).flush();
  map = Qel_MemMapInit(path.c_str());
  ASSERT_NE(map, nullptr);
  // An empty file cannot be mapped, yet it is no failure: the map exists, with size 0 and a null
  // start.
  EXPECT_EQ(map->file_size, 0);
  EXPECT_EQ(map->map_start, nullptr);
  Qel_MemMapFini(map);
  std::filesystem::remove(path);
}

}  // namespace
}  // namespace quorl
