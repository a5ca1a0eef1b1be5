/*
 * Checks how named colors are taken from the settings, replaced by the usual ones, and found by
 * name or by color.
 */
#include "align/viewer/named_colors.h"

#include <gtest/gtest.h>

#include "runtime/settings/config_values.h"
#include "tests/collected_posts.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class NamedColorsTest : public InTestDirectory {
 protected:
  // Settings already read are dropped before and after the test, so that its own .viewrc is read
  // and nothing of it reaches later tests.
  NamedColorsTest() { Qel_FreeConfigStruct(); }
  ~NamedColorsTest() override { Qel_FreeConfigStruct(); }
};

TEST_F(NamedColorsTest, SettingsComeBeforeTheUsualColors) {
  // 33554176 is 0x1FFFF00. Only the lower 24 bits count, which leaves 0xFFFF00, or 255, 255, 0,
  // and loading stores the value without the extra bit.
  write(".viewrc", "[COLORS]\nHelix=33554176\n");  // 16776960 with a bit too many
  const Owned<OVR_ColorGlobal, OVR_DeleteColorGlobal> colors(OVR_CreateColorGlobal(false, nullptr));
  const auto has_color = [&](const char* name, const OVR_ColorCell& color) {
    const OVR_ColorEntry* entry = OVR_SearchColorbyName(colors->named, name);
    return entry && entry->cell.has_color_of(color);
  };
  ASSERT_TRUE(OVR_LoadSSColor(colors.get(), "view"));
  EXPECT_TRUE(has_color("Helix", {255, 255, 0}));
  EXPECT_EQ(GetAppParamLong("view", "COLORS", "Helix", 0), 16776960);
  EXPECT_TRUE(has_color("Strand", {255, 165, 0}));
  EXPECT_FALSE(has_color("helix", {255, 255, 0}));
  EXPECT_EQ(GetAppParamLong("view", "COLORS", "Turn", 0), 255 << 16 | 69 << 8);
  // The usual colors replace even what the settings said, so Helix turns from yellow to green.
  ASSERT_TRUE(OVR_DefaultSSColor(colors.get(), "view"));
  EXPECT_EQ(GetAppParamLong("view", "COLORS", "Helix", 0), 255 << 8);

  EXPECT_EQ(OVR_SetColorChoice(&colors->named), 7);  // "Highlight" is one of them from the start
  EXPECT_EQ(OVR_ColorIndex(colors->named, {255, 165, 0}), 4);
  EXPECT_EQ(OVR_ColorIndex(colors->named, {9, 9, 9}), 0);

  const CollectedPosts posts;
  EXPECT_FALSE(OVR_LoadSSColor(nullptr, "view"));
  EXPECT_EQ(posts.lines(), "Invalid Call on OVR_DefaultSSColor\n");
}

}  // namespace
}  // namespace quorl
