/*
 * Holds the palette, the marking of single cells and the ready-made color schemes. A scheme's
 * layout bits tell which kinds of marks it uses, and its styles tell how each kind looks. Letter
 * styles and cell styles number their bits differently, so OVR_SetStyle translates from one to the
 * other.
 */
#include "align/viewer/styles.h"

namespace quorl {

namespace {

// Takes the bytes from the top down: 0xff6600 becomes 255, 102 and 0. The style stays empty.
constexpr OVR_ColorCell color(uint32_t rgb) {
  return {uint8_t(rgb >> 16), uint8_t(rgb >> 8), uint8_t(rgb), 0};
}

// The grey takes effect only because kTakeColor stands beside it; OVR_SetStyle ignores the color
// without that bit.
constexpr MarkStyle kGreyLowerCase{kLowerCase | kTakeColor, color(0x666666)};
constexpr uint8_t kBrowserLayout = 0x34;  // similarity colors, masks and unaligned regions

}  // namespace

// PaletteColor names places in this table, such as 11 for 0xff6600, so the order must stay. Some
// colors stand in it more than once, so a color doesn't lead back to a single number.
const std::array<OVR_ColorCell, 33> OVR_PaletteRGB = {
    color(0xffffff), color(0xff0099), color(0xff00ff), color(0x9933ff), color(0x0000ff),
    color(0x0099ff), color(0x00ffff), color(0x00ff99), color(0x00c000), color(0xffff00),
    color(0xffcc00), color(0xff6600), color(0xff0000), color(0xff9999), color(0xffcccc),
    color(0xffffff), color(0x000000), color(0xccccff), color(0x99ff99), color(0xffff99),
    color(0x666666), color(0x996633), color(0xff0000), color(0x00ff00), color(0xff00ff),
    color(0x0099ff), color(0x9933ff), color(0x00ff00), color(0xffcc00), color(0xff6600),
    color(0x00ffff), color(0xffff00), color(0x000000),
};

void OVR_SetStyle(OVR_ColorCell* cell, uint8_t style, const OVR_ColorCell& color, bool replace) {
  constexpr uint8_t kAll = kItalicCell | kBoldCell | kUnderlinedCell | kLowerCaseCell;
  // Clears just the four style bits. The color is kept unless the new style brings one, even when
  // replacing.
  if (replace) cell->style &= uint8_t(~kAll);
  if (style & kItalic) cell->style |= kItalicCell;
  // The bits must be mapped one by one: kBold is 0x02, but kBoldCell is 0x20.
  if (style & kBold) cell->style |= kBoldCell;
  if (style & kUnderline) cell->style |= kUnderlinedCell;
  if (style & kLowerCase) cell->style |= kLowerCaseCell;
  if (!(style & kTakeColor)) return;
  cell->red = color.red;
  cell->green = color.green;
  cell->blue = color.blue;
}

OvrColorSchema OVR_QuorlGetColorSchema(uint8_t type) {
  switch (type) {
    case 1:
      // 0x0C is 0x04 for regions and 0x08 for gaps.
      return {.use_colors = true, .layout = 0x0C, .unaligned = {kLowerCase}, .gap = {kLowerCase}};
    case 2:
      // 0x16 is kRegionStyles with both bits, and kMaskStyles.
      return {.use_colors = true,
              .layout = 0x16,
              .aligned_style = kBold,
              .unaligned = {kLowerCase | kItalic},
              .mask = kGreyLowerCase};
    // These two differ only in the bold letters that type 6 gives to identical pairs.
    case 3:
    case 6:
      return {.use_colors = true,
              .layout = kBrowserLayout,
              .unaligned = {kLowerCase | kItalic},
              .mask = {kLowerCase},
              .identity = {kPaletteOrange, type == 6 ? uint8_t{kBold} : uint8_t{0}},
              .positive = {kPaletteBlue},
              .other = {kPaletteBlack}};
    case 4:
      return {.use_colors = true,
              .layout = kBrowserLayout,
              .unaligned = {kLowerCase | kItalic},
              .mask = kGreyLowerCase,
              .identity = {kPaletteBlue},
              .positive = {kPaletteBrown},
              .other = {kPaletteRed}};
    case 5:
      return {.use_colors = true,
              .layout = kBrowserLayout,
              .unaligned = {kLowerCase | kItalic},
              .mask = kGreyLowerCase,
              .identity = {kPaletteRed},
              .positive = {kPaletteBlue},
              .other = {kPaletteBlack}};
    // Type 0 and unknown types get no colors and no layout bits, which leaves plain letters.
    default:
      return {};
  }
}

}  // namespace quorl
