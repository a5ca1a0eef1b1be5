#include "align/viewer/named_colors.h"

#include <gtest/gtest.h>

#include "runtime/settings/config_values.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class NamedColorsTest : public InTestDirectory {
 protected:
  NamedColorsTest() { Qel_FreeConfigStruct(); }
  ~NamedColorsTest() override { Qel_FreeConfigStruct(); }
};

TEST_F(NamedColorsTest, SettingsComeBeforeTheUsualColors) {
  write(".viewrc", "[COLORS]\nHelix=16776960\n");
  NamedColors colors("view");
  ASSERT_TRUE(colors.OVR_LoadSSColor());
  EXPECT_TRUE(colors.OVR_SearchColorbyName("Helix")->has_color_of({255, 255, 0}));
  EXPECT_TRUE(colors.OVR_SearchColorbyName("Strand")->has_color_of({255, 165, 0}));
  EXPECT_EQ(colors.OVR_SearchColorbyName("helix"), nullptr);
  EXPECT_EQ(GetAppParamLong("view", "COLORS", "Turn", 0), 255 << 16 | 69 << 8);
  ASSERT_TRUE(colors.OVR_DefaultSSColor());
  EXPECT_EQ(GetAppParamLong("view", "COLORS", "Helix", 0), 255 << 8);
}

}  // namespace
}  // namespace quorl
